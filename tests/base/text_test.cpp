/*
 * Fixes the rules for converting between wide text, narrow text and UTF-8. Narrow text is replaced
 * character by character where it can't hold something, whereas EncodedString switches to UTF-8
 * and loses nothing. Malformed input to the strict conversions throws instead of being replaced.
 */
#include "base/text.h"

#include <limits>
#include <stdexcept>

#include <gtest/gtest.h>

namespace zel::base {
namespace {

TEST(Text, NarrowTextIsLatin1WithTheCharactersOfWindows1252)
{
    // Byte 0x80 becomes the euro sign, 0x81 has no character and becomes U+FFFD, while 0xA0 and
    // above keep their number.
    EXPECT_EQ(narrowToWide("\x80\x81\x9F\xA0\xE4z"), L"\u20AC\uFFFD\u0178\u00A0\u00E4z");
}

TEST(Text, CharactersThatNarrowTextLacksAreReplaced)
{
    const std::wstring wide = L"a\u00E4\u0085\u20AC\U0001F600";
    // Even the umlaut is replaced here, while wideToLatin1 below keeps it as 0xE4. The last
    // character gives one underscore, also where wchar_t has 16 bits and it takes two units.
    EXPECT_EQ(wideToNarrow(wide, '_'), "a____");
    EXPECT_EQ(narrowWithReplacement(L"\xD83D\xDE00"), "?") << "a surrogate pair is one character";
    EXPECT_EQ(wideToLatin1(L"a\u00E4\u0085\u20AC"), "a\xE4??");

    std::string narrow;
    // Conversion stops at the first character that doesn't fit, and the output keeps what came
    // before it.
    EXPECT_FALSE(isLatin1(L"ab\u0100c", narrow));
    EXPECT_EQ(narrow, "ab");
}

TEST(Text, StoredTextIsLatin1WhereThatHoldsIt)
{
    const struct
    {
        const char* name;
        std::wstring wide;
        // The flag tells whether the bytes are UTF-8. One character outside Latin-1 turns the
        // whole text into UTF-8, so the umlaut beside the euro sign takes two bytes.
        EncodedString stored;
    } cases[] = {
        {"ASCII", L"Zel", {"Zel", false}},
        {"u umlaut", L"Gr\u00FCn", {"Gr\xFCn", false}},
        {"control character", L"\u0085", {"\xC2\x85", true}},
        {"euro sign beside an umlaut", L"\u00FC\u20AC", {"\xC3\xBC\xE2\x82\xAC", true}},
        {"beyond 16 bits", L"\U0001F600!", {"\xF0\x9F\x98\x80!", true}},
        {"last code point", L"\U0010FFFF", {"\xF4\x8F\xBF\xBF", true}},
        {"zero inside", {L'a', L'\0', L'b'}, {{'a', '\0', 'b'}, false}},
    };
    for (const auto& [name, wide, stored] : cases) {
        EXPECT_EQ(EncodedString::fromWide(wide), stored) << name;
        EXPECT_EQ(stored.toWide(), wide) << name;
    }

    const EncodedString utf8{"\xC3\xBC\xE2\x82\xAC", true};
    // Replacement counts characters, not bytes: five bytes of UTF-8 give two question marks.
    EXPECT_EQ(utf8.toAscii(), "??");
    EXPECT_EQ(utf8.toLatin1(), "\xFC?");
    // Without the UTF-8 flag the bytes come back as they are, even those above 0x7F.
    EXPECT_EQ((EncodedString{"\xFC\x80", false}.toAscii()), "\xFC\x80");
    EXPECT_EQ(decodeStringList(std::vector<std::string>{"\xC3\xBC", "b"}, true),
              (std::vector<std::wstring>{L"\u00FC", L"b"}));
}

TEST(Text, MalformedTextIsNotConverted)
{
    const struct
    {
        const char* name;
        const char* utf8;
    } cases[] = {
        {"byte that continues nothing", "a\x80"},           {"cut off at the end", "\xE2\x82"},
        {"cut off by the next character", "\xE2\x82z"},     {"longer than needed", "\xC0\xAF"},
        {"longer than needed, 3 bytes", "\xE0\x9F\xBF"},    {"surrogate", "\xED\xA0\x80"},
        {"beyond the last code point", "\xF4\x90\x80\x80"}, {"byte of no encoding", "\xFF"},
    };
    for (const auto& [name, utf8] : cases)
        EXPECT_THROW(utf8ToWide(utf8), std::range_error) << name;

    // 0x20AC keeps these texts out of Latin-1.
    for (const wchar_t* lone : {L"\u20AC\xD83D", L"\u20AC\xD83Dz", L"\u20AC\xDE00"})
        EXPECT_THROW(EncodedString::fromWide(lone), std::range_error);
}

TEST(Text, CharactersAreListedInBrackets)
{
    EXPECT_EQ(writeBracketedList("abc"), "[a b c]");
    EXPECT_EQ(writeBracketedList("a"), "[a]");
    EXPECT_EQ(writeBracketedList(""), "");
}

TEST(Text, NumbersAreDecimal)
{
    EXPECT_EQ(toDecimalString(std::numeric_limits<uint64_t>::max()), "18446744073709551615");
    EXPECT_EQ(toDecimalString(std::numeric_limits<int32_t>::min()), "-2147483648");
}

} // namespace
} // namespace zel::base
