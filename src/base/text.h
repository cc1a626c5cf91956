#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace zel::base {

// Wide text is UTF-16 where wchar_t has two bytes and UTF-32 where it has four. Whatever must see whole
// characters reads and writes them through these two functions, which serve both.

/// The code point at `position`, which moves past it. A lone surrogate is returned as itself and takes one
/// unit.
char32_t nextCodePoint(std::wstring_view text, size_t& position);
void appendCodePoint(std::wstring& text, char32_t codePoint);

/// Whether the number is a character's: neither a surrogate nor beyond Unicode's last.
constexpr bool isUnicodeScalar(char32_t codePoint)
{
    return codePoint < 0xD800 || (codePoint > 0xDFFF && codePoint <= 0x10FFFF);
}

// Narrow text without a UTF-8 flag is Latin-1, but with Windows-1252's characters at 0x80 to 0x9F.

/// Appends characters to `narrow` up to the first that Latin-1 doesn't hold; whether all were appended.
bool isLatin1(std::wstring_view wide, std::string& narrow);
/// ASCII stays; every other character becomes `replacement`, a surrogate pair only one.
std::string wideToNarrow(std::wstring_view wide, char replacement);
std::string narrowWithReplacement(std::wstring_view wide);
std::string wideToLatin1(std::wstring_view wide);
std::wstring narrowToWide(std::string_view narrow);
/// The inverse of narrowToWide; nothing when a character has no byte.
std::optional<std::string> wideToWindows1252(std::wstring_view wide);

/// UTF-8 both ways; text that can't be converted throws std::range_error "bad conversion".
std::string wideToUtf8(std::wstring_view wide);
std::wstring utf8ToWide(std::string_view utf8);

/// Narrow text as attributes and string datasets hold it: UTF-8, or else Latin-1 as above.
struct EncodedString
{
    std::string bytes;
    bool isUtf8 = false;

    /// Latin-1 where that holds the text, UTF-8 otherwise.
    static EncodedString fromWide(std::wstring_view wide);
    std::wstring toWide() const;
    std::string toAscii() const;
    std::string toLatin1() const;

    bool operator==(const EncodedString&) const = default;
};

std::vector<std::wstring> decodeStringList(std::span<const std::string> texts, bool isUtf8);

/// Folds the case of ASCII letters only, whatever the host's locale.
bool equalsIgnoringCase(std::string_view a, std::string_view b);
bool equalsIgnoringCase(std::wstring_view a, std::wstring_view b);

/// "[a b c]" for "abc", and nothing for nothing: how some messages spell a name.
std::string writeBracketedList(std::string_view characters);

std::string toDecimalString(uint64_t value);
std::string toDecimalString(int32_t value);

} // namespace zel::base
