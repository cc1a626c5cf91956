/*
 * Checks the reordering of the axes of a dense array against a slow calculation of where each
 * value belongs. Extents are listed from the slowest to the fastest axis, and an entry of the
 * order names the source axis that takes that place in the destination. Refused input must leave
 * the destination untouched.
 */
#include "nodes/axis_permutation.h"

#include <numeric>
#include <vector>

#include <gtest/gtest.h>

namespace zel::nodes {
namespace {

using Extents = std::vector<uint64_t>;

// The 64-bit start value keeps the whole product in 64 bits, and makes it 1 when there are no
// extents.
uint64_t product(const Extents& extents)
{
    return std::accumulate(extents.begin(), extents.end(), uint64_t{1}, std::multiplies());
}

TEST(AxisPermutation, EachValueKeepsItsCoordinates)
{
    // Some extents are no multiples of what a cache holds.
    const struct
    {
        const char* name;
        Extents extents, order;
        bool isSameInMemory;
    } cases[] = {
        {"as stored", {5, 7, 3}, {0, 1, 2}, true},
        {"a matrix", {2, 3}, {1, 0}, false},
        {"pixels of three values", {70, 131, 3}, {1, 0, 2}, false},
        {"pixels of five values", {70, 9, 5}, {1, 0, 2}, false},
        {"planes to pixels", {3, 70, 131}, {1, 2, 0}, false},
        {"pixels to planes", {70, 131, 4}, {2, 0, 1}, false},
        {"slices into pixels", {4, 9, 70, 3}, {1, 2, 0, 3}, false},
        {"one slice into pixels", {1, 9, 70, 3}, {1, 2, 0, 3}, true},
        {"all reversed", {5, 70, 3, 9}, {3, 2, 1, 0}, false},
        {"six axes", {2, 3, 4, 5, 2, 3}, {4, 0, 5, 2, 1, 3}, false},
        {"one axis", {4}, {0}, true},
        {"a single value", {1, 1}, {1, 0}, true},
    };
    for (const auto& [name, extents, order, same] : cases) {
        SCOPED_TRACE(name);
        // No source value is negative, so a destination cell that was never written counts as
        // misplaced.
        std::vector<float> source(product(extents)), destination(source.size(), -1);
        // The largest case has 36680 values, few enough for a float to hold each position exactly.
        std::iota(source.begin(), source.end(), 0.0f);
        ASSERT_TRUE(permuteAxes(source.data(), destination.data(), extents, order));

        // A source value is its own position. Read as a number whose digits are its coordinates, it tells
        // where it has to be.
        uint64_t numMisplaced = 0;
        for (uint64_t position = 0; position < source.size(); ++position) {
            Extents coordinates(extents.size());
            uint64_t rest = position;
            // The last axis varies fastest, so its digit comes off first. With extents {2, 3},
            // position 4 gives 4 % 3 = 1 and then 1 % 2 = 1, the coordinates (1, 1).
            for (size_t axis = extents.size(); axis-- > 0; rest /= extents[axis])
                coordinates[axis] = rest % extents[axis];
            uint64_t expected = 0;
            // The same digits are put together in the new order. For {1, 0}, the coordinates (1,
            // 1) of position 4 give 1 and then 1 * 2 + 1 = 3.
            for (const uint64_t axis : order)
                expected = expected * extents[axis] + coordinates[axis];
            numMisplaced += destination[expected] != static_cast<float>(position);
        }
        EXPECT_EQ(numMisplaced, 0);
        // Moving an axis of extent 1 changes no position, which is why "one slice into pixels" is
        // the same in memory although its order isn't sorted.
        EXPECT_EQ(isSameInMemory(extents, order), same);
    }
}

TEST(AxisPermutation, RefusesOrdersAndExtentsThatMakeNoSense)
{
    const struct
    {
        const char* name;
        Extents extents, order;
    } cases[] = {
        {"repeated axis", {2, 3}, {0, 0}},
        {"unknown axis", {2, 3}, {0, 2}},
        {"too few axes", {2, 3}, {0}},
        {"empty axis", {2, 0}, {1, 0}},
        {"no axes", {}, {}},
    };
    for (const auto& [name, extents, order] : cases) {
        const std::vector<float> source(6, 1.0f);
        // Six cells would fit a 2 by 3 array, and the -1 in them shows whether a refused call
        // wrote anything.
        std::vector<float> destination(6, -1.0f);
        EXPECT_FALSE(permuteAxes(source.data(), destination.data(), extents, order)) << name;
        EXPECT_EQ(destination, std::vector<float>(6, -1.0f)) << name;
    }
}

} // namespace
} // namespace zel::nodes
