/*
 * Pins down how text and counts reach the buffers and ints of hosts: the narrow and wide writers
 * cut what doesn't fit and answer the size needed, writeStringToBuffer() throws and writes
 * nothing, and checkedCount() throws for what an int can't hold.
 */
#include <gtest/gtest.h>

#include <climits>

#include "interface/text_output.h"

namespace zel::interface {
namespace {

// wchar_t has 2 or 4 bytes depending on the platform, so the expected sizes are multiples of this.
constexpr int kWide = sizeof(wchar_t);

// Buffers are shown as text: '#' stands for what was there before, '0' for a zero character.
template <class Char>
std::string shown(const Char (&buffer)[6])
{
    std::string result;
    for (Char character : buffer)
        result += character ? static_cast<char>(character) : '0';
    return result;
}

TEST(TextOutput, NarrowGettersCutTheTextAndAnswerItsWholeSize)
{
    // Whatever room is given ends in a zero and is filled up with zeros; the answer is the length
    // plus 1. Text with a zero inside is copied up to it, yet counted whole: 5 + 1 = 6.
    const struct
    {
        int size;
        std::string_view text;
        const char* buffer;
        int result;
    } cases[] = {
        {6, "abc", "abc000", 4}, {4, "abc", "abc0##", 4},         {3, "abc", "ab0###", 4},
        {1, "abc", "0#####", 4}, {0, "abc", "######", 4},         {-1, "abc", "######", 4},
        {6, "", "000000", 1},    {6, {"ab\0cd", 5}, "ab0000", 6},
    };
    for (const auto& c : cases) {
        char buffer[] = {'#', '#', '#', '#', '#', '#'};
        EXPECT_EQ(writeNarrowStringToBuffer(buffer, c.size, c.text), c.result) << c.size << ' ' << c.text;
        EXPECT_EQ(shown(buffer), c.buffer) << c.size << ' ' << c.text;
    }
    // Without a buffer the answer tells a host how much room to get.
    EXPECT_EQ(writeNarrowStringToBuffer(nullptr, 100, "abc"), 4);
}

TEST(TextOutput, SizesOfWideBuffersCountBytes)
{
    // 2 * kWide - 1 bytes hold one whole character, which has to be the zero.
    const struct
    {
        int size;
        const char* buffer;
    } cases[] = {
        {6 * kWide, "abc000"}, {3 * kWide, "ab0###"}, {2 * kWide - 1, "0#####"},
        {kWide - 1, "######"}, {-kWide, "######"},    {INT_MIN, "######"},
    };
    for (const auto& c : cases) {
        wchar_t buffer[] = {L'#', L'#', L'#', L'#', L'#', L'#'};
        EXPECT_EQ(writeWideStringToBuffer(buffer, c.size, L"abc"), 4 * kWide) << c.size;
        EXPECT_EQ(shown(buffer), c.buffer) << c.size;
    }
}

TEST(TextOutput, BooleanGettersCopyAllOrNothing)
{
    char buffer[] = {'#', '#', '#', '#', '#', '#'};
    EXPECT_THROW(writeStringToBuffer(buffer, 3, "abc"), std::runtime_error);
    EXPECT_THROW(writeStringToBuffer(buffer, -1, ""), std::runtime_error);
    EXPECT_THROW(writeStringToBuffer(nullptr, 6, "abc"), std::runtime_error);
    EXPECT_EQ(shown(buffer), "######");
    EXPECT_TRUE(writeStringToBuffer(buffer, 4, "abc"));
    EXPECT_EQ(shown(buffer), "abc0##");
}

TEST(TextOutput, CountsBeyondIntAreErrors)
{
    EXPECT_EQ(checkedCount(INT_MAX), INT_MAX);
    EXPECT_THROW(checkedCount(uint64_t{INT_MAX} + 1), std::runtime_error);
    // Cut to 32 bits this would become 0 and pass for a valid count.
    EXPECT_THROW(checkedCount(uint64_t{1} << 32), std::runtime_error);
}

} // namespace
} // namespace zel::interface
