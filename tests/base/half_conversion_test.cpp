/*
 * Compares the bulk conversions between half and float, bit for bit, with the conversions of
 * single values by Imath's half type. The 65536 halves of makeAllHalves are the input for
 * widening, and makeFloats derives the floats for narrowing from them. The last test runs both
 * directions on one block of memory, where source and destination overlap.
 */
#include "base/half_conversion.h"

#include <bit>
#include <cmath>
#include <cstring>
#include <limits>
#include <vector>

#include <gtest/gtest.h>

namespace zel::base {
namespace {

std::vector<half> makeAllHalves()
{
    // A half has 16 bits, so index and bit pattern are the same number, and the "half" in a
    // failure message is the pattern itself.
    std::vector<half> halves(65536);
    for (size_t i = 0; i < halves.size(); ++i)
        halves[i].setBits(static_cast<uint16_t>(i));
    return halves;
}

// Every half, the points midway between neighbours, and the floats next to all of these: each way to round.
std::vector<float> makeFloats()
{
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    // 65520 lies midway between 65504, the largest finite half, and 65536: it rounds to infinity,
    // while the float just below it rounds to 65504.
    std::vector<float> floats = {1e-45f, 1e-40f, 65520.0f, std::nextafter(65520.0f, 0.0f), 1e38f};
    for (const half value : makeAllHalves()) {
        const float exact = value;
        const float midway = value.isFinite() ? exact * (1 + 0x1p-11f) : exact;
        // Denormal halves are 2^-24 apart, so half a step is 2^-25; copysign moves away from zero
        // on either side.
        const float denormalMidway = exact + std::copysign(0x1p-25f, exact);
        // nextafter from a center towards itself yields the center, so each one gives three
        // floats: the one below, itself and the one above.
        for (const float center : {exact, midway, denormalMidway})
            for (const float neighbour : {-kInfinity, center, kInfinity})
                floats.push_back(std::nextafter(center, neighbour));
    }
    // Signalling and quiet NaN, with payloads that fit a half and payloads that don't.
    for (const uint32_t bits : {0x7f800001u, 0x7f802000u, 0x7fc00000u, 0xff801fffu, 0xffffffffu})
        floats.push_back(std::bit_cast<float>(bits));
    return floats;
}

TEST(HalfConversion, WidensEveryHalfAsImathDoes)
{
    const std::vector<half> halves = makeAllHalves();
    std::vector<float> floats(halves.size());
    convertHalfToFloat(halves.data(), floats.data(), halves.size());
    // Bits are compared because a NaN equals nothing, and because 0 and -0 would pass as equal.
    for (size_t i = 0; i < halves.size(); ++i)
        ASSERT_EQ(std::bit_cast<uint32_t>(floats[i]), std::bit_cast<uint32_t>(float(halves[i])))
            << "half " << i;
}

TEST(HalfConversion, NarrowsFloatsAsImathDoes)
{
    const std::vector<float> floats = makeFloats();
    std::vector<half> halves(floats.size());
    convertFloatToHalf(floats.data(), halves.data(), floats.size());
    for (size_t i = 0; i < floats.size(); ++i)
        ASSERT_EQ(halves[i].bits(), half(floats[i]).bits())
            << "float with the bits " << std::bit_cast<uint32_t>(floats[i]);
}

TEST(HalfConversion, ConvertsWithinOneBlock)
{
    for (size_t count = 1; count < 40; ++count) {
        std::vector<half> halves(count);
        for (size_t i = 0; i < count; ++i)
            halves[i] = i % 11 == 9 ? half::qNan() : half(static_cast<float>(i) - 7.5f);

        std::vector<float> block(count);
        // The halves lie in the block that also receives the floats, so widening must not
        // overwrite a half it has yet to read.
        half* stored = halvesAtEnd(block.data(), count);
        std::memcpy(static_cast<void*>(stored), halves.data(), count * sizeof(half));
        convertHalfToFloat(stored, block.data(), count);
        const std::vector<float> expected(halves.begin(), halves.end());
        EXPECT_EQ(std::memcmp(block.data(), expected.data(), count * sizeof(float)), 0)
            << count << " widened";

        // Half i ends at byte 2i + 2 and float i + 1 starts at 4i + 4, so writing in ascending
        // order spares the floats still to be read.
        convertFloatToHalf(block.data(), reinterpret_cast<half*>(block.data()), count);
        EXPECT_EQ(std::memcmp(block.data(), halves.data(), count * sizeof(half)), 0) << count << " narrowed";
    }
}

} // namespace
} // namespace zel::base
