/*
 * Converts text between wide strings and narrow ones in ASCII, Latin-1 with Windows-1252's extra
 * characters, or UTF-8. The UTF-8 paths go through whole code points: nextCodePoint and
 * appendCodePoint deal with surrogate pairs, and nextUtf8CodePoint checks the bytes. The
 * single-byte paths go unit by unit and rest on isAscii, isInLatin1 and the table kWindows1252.
 * EncodedString chooses between the two by its flag. Malformed UTF-8, or a lone surrogate on its
 * way to UTF-8, ends in an exception.
 */
#include "base/text.h"

#include <algorithm>
#include <iterator>
#include <stdexcept>

namespace zel::base {

namespace {

// Indexed by the byte minus 0x80. 0xFFFD fills the places of bytes without a character.
constexpr wchar_t kWindows1252[] = {
    0x20AC, 0xFFFD, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, // 0x80
    0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0xFFFD, 0x017D, 0xFFFD, // 0x88
    0xFFFD, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014, // 0x90
    0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0xFFFD, 0x017E, 0x0178, // 0x98
};

// Where wchar_t is signed, a negative unit would pass the upper test alone.
bool isAscii(wchar_t unit)
{
    return unit >= 0 && unit < 0x80;
}

// 0x80 to 0x9F are left out because narrowToWide reads those bytes through the table: U+0085
// stored as one byte would come back as 0x2026.
bool isInLatin1(wchar_t unit)
{
    return isAscii(unit) || (unit >= 0xA0 && unit <= 0xFF);
}

[[noreturn]] void throwBadConversion()
{
    throw std::range_error("bad conversion");
}

/// The code point whose UTF-8 form starts at `position`, which moves past it.
char32_t nextUtf8CodePoint(std::string_view text, size_t& position)
{
    const auto first = static_cast<unsigned char>(text[position++]);
    if (first < 0x80)
        return first;
    const int numFollowing = first >= 0xF0 ? 3 : first >= 0xE0 ? 2 : 1;
    // Refuses a continuation byte, or 0xF8 and above, as the first byte, and makes sure that the
    // bytes read below exist.
    if (first < 0xC0 || first >= 0xF8 || text.size() - position < static_cast<size_t>(numFollowing))
        throwBadConversion();

    // The first byte keeps 5, 4 or 3 payload bits. For 0xE2 0x82 0xAC the value grows from 0x2 to
    // 0x82 to 0x20AC.
    char32_t codePoint = first & (0x3F >> numFollowing);
    for (int i = 0; i < numFollowing; ++i) {
        const auto byte = static_cast<unsigned char>(text[position++]);
        if ((byte & 0xC0) != 0x80)
            throwBadConversion();
        codePoint = codePoint << 6 | (byte & 0x3F);
    }
    // A longer form than needed would let one text have several encodings.
    constexpr char32_t smallest[] = {0, 0x80, 0x800, 0x10000};
    // The scalar test catches encoded surrogates, such as 0xED 0xA0 0x80 for 0xD800, and numbers
    // beyond 0x10FFFF.
    if (codePoint < smallest[numFollowing] || !isUnicodeScalar(codePoint))
        throwBadConversion();
    return codePoint;
}

} // namespace

char32_t nextCodePoint(std::wstring_view text, size_t& position)
{
    const auto unit = static_cast<char32_t>(text[position++]);
    if (unit < 0xD800 || unit > 0xDBFF || position == text.size())
        return unit;
    const auto next = static_cast<char32_t>(text[position]);
    if (next < 0xDC00 || next > 0xDFFF)
        return unit;
    ++position;
    // 0xD83D and 0xDE00 give 0x10000 + (0x3D << 10 | 0x200) = 0x1F600.
    return 0x10000 + ((unit & 0x3FF) << 10 | (next & 0x3FF));
}

void appendCodePoint(std::wstring& text, char32_t codePoint)
{
    if (sizeof(wchar_t) == 2 && codePoint > 0xFFFF) {
        text += static_cast<wchar_t>(0xD800 + ((codePoint - 0x10000) >> 10));
        // The low ten bits of 0x10000 are 0, so only the high half needs it subtracted.
        text += static_cast<wchar_t>(0xDC00 + (codePoint & 0x3FF));
    } else {
        text += static_cast<wchar_t>(codePoint);
    }
}

bool isLatin1(std::wstring_view wide, std::string& narrow)
{
    const auto end = std::find_if_not(wide.begin(), wide.end(), isInLatin1);
    std::transform(wide.begin(), end, std::back_inserter(narrow),
                   [](wchar_t unit) { return static_cast<char>(unit); });
    return end == wide.end();
}

std::string wideToNarrow(std::wstring_view wide, char replacement)
{
    std::string narrow;
    narrow.reserve(wide.size());
    for (wchar_t unit : wide) {
        // Of a surrogate pair only the high half writes the replacement, which keeps it to one.
        const bool isLowSurrogate = unit >= 0xDC00 && unit <= 0xDFFF;
        if (!isLowSurrogate)
            narrow += isAscii(unit) ? static_cast<char>(unit) : replacement;
    }
    return narrow;
}

std::string narrowWithReplacement(std::wstring_view wide)
{
    return wideToNarrow(wide, '?');
}

// Works unit by unit, so a surrogate pair becomes two question marks, unlike in wideToNarrow.
std::string wideToLatin1(std::wstring_view wide)
{
    std::string narrow(wide.size(), '?');
    std::transform(wide.begin(), wide.end(), narrow.begin(),
                   [](wchar_t unit) { return isInLatin1(unit) ? static_cast<char>(unit) : '?'; });
    return narrow;
}

std::wstring narrowToWide(std::string_view narrow)
{
    std::wstring wide(narrow.size(), L'\0');
    // Taking the byte as unsigned keeps 0xE9 from turning negative where char is signed.
    std::transform(narrow.begin(), narrow.end(), wide.begin(), [](unsigned char byte) {
        return byte >= 0x80 && byte <= 0x9F ? kWindows1252[byte - 0x80] : static_cast<wchar_t>(byte);
    });
    return wide;
}

std::optional<std::string> wideToWindows1252(std::wstring_view wide)
{
    std::string narrow;
    for (const wchar_t unit : wide) {
        const auto found = std::find(std::begin(kWindows1252), std::end(kWindows1252), unit);
        // Latin-1 units keep their number. Others take that of their place in the table, so 0x20AC
        // at index 0 becomes 0x80.
        if (isInLatin1(unit))
            narrow += static_cast<char>(unit);
        else if (found != std::end(kWindows1252))
            narrow += static_cast<char>(0x80 + (found - std::begin(kWindows1252)));
        else
            return std::nullopt;
    }
    return narrow;
}

std::string wideToUtf8(std::wstring_view wide)
{
    std::string utf8;
    utf8.reserve(wide.size());
    for (size_t position = 0; position < wide.size();) {
        const char32_t codePoint = nextCodePoint(wide, position);
        // nextCodePoint hands back a lone surrogate as it is, and UTF-8 has no form for it.
        if (!isUnicodeScalar(codePoint))
            throwBadConversion();
        const auto appendFollowing = [&](int shift) {
            utf8 += static_cast<char>(0x80 | (codePoint >> shift & 0x3F));
        };
        if (codePoint < 0x80) {
            utf8 += static_cast<char>(codePoint);
        } else if (codePoint < 0x800) {
            utf8 += static_cast<char>(0xC0 | codePoint >> 6);
            appendFollowing(0);
        } else if (codePoint < 0x10000) {
            utf8 += static_cast<char>(0xE0 | codePoint >> 12);
            appendFollowing(6);
            appendFollowing(0);
        } else {
            utf8 += static_cast<char>(0xF0 | codePoint >> 18);
            appendFollowing(12);
            appendFollowing(6);
            appendFollowing(0);
        }
    }
    return utf8;
}

std::wstring utf8ToWide(std::string_view utf8)
{
    std::wstring wide;
    // A UTF-8 sequence never has fewer bytes than its wide form has units, so this is enough.
    wide.reserve(utf8.size());
    for (size_t position = 0; position < utf8.size();)
        appendCodePoint(wide, nextUtf8CodePoint(utf8, position));
    return wide;
}

EncodedString EncodedString::fromWide(std::wstring_view wide)
{
    EncodedString result;
    // The assignment replaces whatever isLatin1 had appended before it met a character that
    // doesn't fit.
    if (!isLatin1(wide, result.bytes))
        result = {wideToUtf8(wide), true};
    return result;
}

std::wstring EncodedString::toWide() const
{
    return isUtf8 ? utf8ToWide(bytes) : narrowToWide(bytes);
}

std::string EncodedString::toAscii() const
{
    return isUtf8 ? narrowWithReplacement(utf8ToWide(bytes)) : bytes;
}

std::string EncodedString::toLatin1() const
{
    return isUtf8 ? wideToLatin1(utf8ToWide(bytes)) : bytes;
}

std::vector<std::wstring> decodeStringList(std::span<const std::string> texts, bool isUtf8)
{
    std::vector<std::wstring> wide;
    wide.reserve(texts.size());
    for (const std::string& text : texts)
        wide.push_back(isUtf8 ? utf8ToWide(text) : narrowToWide(text));
    return wide;
}

template <class Text>
static bool areEqualIgnoringCase(Text a, Text b)
{
    const auto lower = [](auto c) { return c >= 'A' && c <= 'Z' ? c + ('a' - 'A') : c; };
    return std::ranges::equal(a, b, {}, lower, lower);
}

bool equalsIgnoringCase(std::string_view a, std::string_view b)
{
    return areEqualIgnoringCase(a, b);
}

bool equalsIgnoringCase(std::wstring_view a, std::wstring_view b)
{
    return areEqualIgnoringCase(a, b);
}

std::string writeBracketedList(std::string_view characters)
{
    std::string list;
    for (const char c : characters) {
        // The list is empty only before the first character, which therefore gets the bracket
        // instead of a space.
        list += list.empty() ? '[' : ' ';
        list += c;
    }
    return list.empty() ? list : list + ']';
}

std::string toDecimalString(uint64_t value)
{
    return std::to_string(value);
}

std::string toDecimalString(int32_t value)
{
    return std::to_string(value);
}

} // namespace zel::base
