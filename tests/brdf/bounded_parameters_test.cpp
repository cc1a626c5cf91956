/*
 * Checks how a free variable is mapped into an interval and how a value outside its bounds is
 * penalised. The mapping is meant for variables that may take any value, so the cases include
 * one-sided intervals, empty ones and input that isn't finite. The penalty leaves the value alone
 * and only returns a cost.
 */
#include <gtest/gtest.h>

#include "brdf/bounded_parameters.h"

namespace zel::brdf {
namespace {

constexpr float kInfinity = std::numeric_limits<float>::infinity();
constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();

TEST(BoundedParameters, MapFreeVariablesIntoTheirInterval)
{
    using enum BoundMapping;
    // Reflect folds at the bounds: 1.5 is 0.5 beyond 1 and returns to 0.5, and with 1 as the only
    // bound, -1 is 2 below and becomes 3. Periodic wraps instead, so 1.25 becomes 0.25. Equal
    // bounds give that bound even for NaN.
    const struct
    {
        float x, lower, upper;
        BoundMapping mapping;
        float expected;
    } cases[] = {
        {0.3f, 0, 1, Reflect, 0.3f},      {1.5f, 0, 1, Reflect, 0.5f},
        {-0.25f, 0, 1, Reflect, 0.25f},   {2.25f, 0, 1, Reflect, 0.25f},
        {3e30f, 0, 1, Reflect, 0.0f},     {3, 1, kInfinity, Reflect, 3},
        {-1, 1, kInfinity, Reflect, 3},   {5, -kInfinity, 2, Reflect, -1},
        {0, 0, 1, Smooth, 0.5f},          {0, 1, kInfinity, Smooth, 1},
        {0, -kInfinity, 1, Smooth, 1},    {2, 0, 1, Quadratic, 1},
        {0.5f, 0, 1, Quadratic, 0.25f},   {1.25f, 0, 1, Periodic, 0.25f},
        {-0.25f, 0, 1, Periodic, 0.75f},  {9, 2, 2, Reflect, 2},
        {kNaN, 2, 2, Reflect, 2},         {kInfinity, 0, 1, Smooth, 1},
        {-kInfinity, 0, 1, Quadratic, 0}, {1.25f, 0, 1, Limit, 1},
    };
    for (const auto& c : cases)
        EXPECT_NEAR(transformBoundedParameter(c.x, c.lower, c.upper, c.mapping), c.expected, 1e-6f)
            << c.x << " into " << c.lower << " to " << c.upper << " by mapping "
            << static_cast<int>(c.mapping);
    EXPECT_TRUE(std::isnan(transformBoundedParameter(kNaN, 0, 1, Reflect)));
    EXPECT_THROW(transformBoundedParameter(1, 0, kInfinity, Quadratic), std::runtime_error);
}

TEST(BoundedParameters, LeavingARangeCostsMoreAndMoreUpToTwiceItsWidth)
{
    const Bounds bounds{1.0f, 2.0f};
    EXPECT_EQ(outOfBoundsPenalty(1.0f, bounds), 0.0f);
    EXPECT_EQ(outOfBoundsPenalty(2.0f, bounds), 0.0f);
    EXPECT_NEAR(outOfBoundsPenalty(0.5f, bounds), (std::exp(0.5f) - 1.0f) * 10000.0f, 0.01f);
    EXPECT_NEAR(outOfBoundsPenalty(2.5f, bounds), (std::exp(0.5f) - 1.0f) * 10000.0f, 0.01f);
    // The value lies 98 above the upper bound but counts as 2, so the exponential can't overflow.
    EXPECT_NEAR(outOfBoundsPenalty(100.0f, bounds), (std::exp(2.0f) - 1.0f) * 10000.0f, 0.1f);
}

} // namespace
} // namespace zel::brdf
