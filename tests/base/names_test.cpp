/*
 * Checks how names are made printable and read back, and how paths are quoted and split and names
 * made unique. Characters that cannot stand as they are become runs such as <U+003A>, and decoding
 * has to turn these into the same name again. Input that is no valid text or no valid run ends in
 * replacement marks, without the text after it being lost.
 */
#include "base/names.h"

#include <set>

#include <gtest/gtest.h>

namespace zel::base {
namespace {

// Of "$(" just the first character is escaped, and a "$" alone is left. The dot is escaped at the
// end of "a.b." but not within it.
constexpr std::wstring_view kSequences[] = {L"$(", L"."};

TEST(PrintableName, CharactersThatLinksMayNotHoldBecomeRuns)
{
    // Neighbouring characters share one run. Angle brackets are escaped too, or a name that looks
    // like a run would decode to something else.
    const struct
    {
        std::wstring name;
        const char* printable;
    } cases[] = {
        {L"a:b", "a<U+003A>b"},
        {L"\u00E4\u20AC", "<U+00E4+20AC>"},
        {L"\U0001F600/", "<U+1F600+002F>"},
        {L"a.b.", "a.b<U+002E>"},
        {L"x$(y$", "x<U+0024>(y$"},
        {L"<U+0041>", "<U+003C>U+0041<U+003E>"},
        {L"", ""},
    };
    for (const auto& [name, printable] : cases) {
        EXPECT_EQ(printableFileName(name, kSequences), printable);
        EXPECT_EQ(decodePrintableName(printable), name) << printable;
    }
    EXPECT_EQ(printableFileName(L"$(."), "$(.") << "without sequences";
}

TEST(PrintableName, WhatIsNoCharacterBecomesAQuestionMarkAndSwallowsNothing)
{
    // The length is given because a plain literal would end at the null character.
    EXPECT_EQ(printableFileName({L"a\0b", 3}), "a<U?>b");
    EXPECT_EQ(printableFileName(L"\xD83Dz"), "<U?>z") << "a lone high surrogate before a plain character";
    EXPECT_EQ(printableFileName(L"\xD83D\u00E4"), "<U?+00E4>") << "the same before an escaped one";
    EXPECT_EQ(printableFileName(L"\xDE00\xD83D"), "<U?\?>") << "surrogates the wrong way round";
}

TEST(PrintableName, MalformedRunsDecodeWithoutLosingWhatFollows)
{
    // A run needs "+" or "?" after "<U", so "<Uxyz" is plain text. Leading zeros do no harm, and a
    // number of 20 digits must not wrap round to some valid character. In "<U+0041+0042xyz>" the
    // first character survives, the broken second is replaced, and the rest is text. The byte 0x80
    // is not valid UTF-8 and is read as the euro sign of Windows-1252.
    const struct
    {
        std::string_view printable;
        std::wstring name;
    } cases[] = {
        {"<U?>", L"\uFFFD"},
        {"<U+0000>", L"\uFFFD"},
        {"<U+110000>", L"\uFFFD"},
        {"<U+D83D>", L"\uFFFD"},
        {"<U+00000000041>", L"A"},
        {"<U+1234567890ABCDEF1234>z", L"\uFFFDz"},
        {"<U+>z", L"\uFFFDz"},
        {"<Uxyz", L"<Uxyz"},
        {"<U+0041", L"\uFFFD"},
        {"<U+0041>b<U", L"Ab<U"},
        {"<U+0041+0042xyz>", L"A\uFFFDxyz>"},
        {"<U?<U+0041>", L"\uFFFDA"},
        {"<U?\x80", L"\uFFFD\u20AC"},
        {{"a\0b", 3}, L"a"},
    };
    for (const auto& [printable, name] : cases)
        EXPECT_EQ(decodePrintableName(printable), name) << printable;
}

TEST(Names, PathsInMessagesAreQuoted)
{
    EXPECT_EQ(pathFromWide(L"folder/gr\u00FCn.zel"), "folder/gr\xC3\xBCn.zel");
    // The flag decides whether the folder is kept. The leading space belongs to the result, which
    // is empty for a path that cannot be decoded.
    EXPECT_EQ(quotePathForMessage("folder/gr\xC3\xBCn.zel", true), L" \"folder/gr\u00FCn.zel\"");
    EXPECT_EQ(quotePathForMessage("folder/gr\xC3\xBCn.zel", false), L" \"gr\u00FCn.zel\"");
    EXPECT_EQ(quotePathForMessage("gr\xFCn.zel", false), L"") << "a path that is no text";
}

TEST(Names, NodePathsSplitAtEitherSlash)
{
    EXPECT_EQ(splitNodePath("/a//b\\c/"), (std::vector<std::string>{"a", "b", "c"}));
    EXPECT_TRUE(splitNodePath("//").empty());
    EXPECT_TRUE(isAbsoluteNodePath("\\a"));
    EXPECT_FALSE(isAbsoluteNodePath("a/"));
    EXPECT_FALSE(isAbsoluteNodePath(""));
}

TEST(Names, ATakenNameGetsTheSmallestFreeNumber)
{
    const std::set<std::string> names = {"a", "a/1", "a/3"};
    const auto isTaken = [&](const std::string& name) { return names.count(name) != 0; };
    // The number 2 fills the gap between 1 and 3; a free name gets no number.
    EXPECT_EQ(makeUniqueChildName("a", isTaken, "/"), "a/2");
    EXPECT_EQ(makeUniqueChildName("b", isTaken, "/"), "b");
}

} // namespace
} // namespace zel::base
