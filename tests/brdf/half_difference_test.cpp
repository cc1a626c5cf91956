#include <gtest/gtest.h>

#include "brdf/half_difference.h"

namespace zel::brdf {
namespace {

constexpr Vector3 kUp{0, 0, 1};

void expectNear(const Vector3& actual, const Vector3& expected)
{
    EXPECT_NEAR(actual.x, expected.x, 1e-6f);
    EXPECT_NEAR(actual.y, expected.y, 1e-6f);
    EXPECT_NEAR(actual.z, expected.z, 1e-6f);
}

TEST(HalfDifference, CountsTheSecondDirectionFromThePlaneOfNormalAndHalfVector)
{
    // Halfway between z and x. The tangent leans away from z, towards (1, 0, -1): the second direction, x, is
    // 45 degrees from the half vector on that side, and the first one on the other.
    const float c = std::sqrt(0.5f);
    const auto [half, difference] = halfDifferenceFrame(kUp, {1, 0, 0}, kUp);
    expectNear(half, {c, 0, c});
    expectNear(difference, {c, 0, c});
    expectNear(halfDifferenceFrame({1, 0, 0}, kUp, kUp).difference, {-c, 0, c});
}

TEST(HalfDifference, LeadsBackToBothDirections)
{
    const struct
    {
        const char* name;
        Vector3 first, second;
    } cases[] = {
        {"apart", {0.6f, 0, 0.8f}, {0, -0.8f, 0.6f}},
        {"around the normal, along x", {0.6f, 0, 0.8f}, {-0.6f, 0, 0.8f}},
        {"around the normal, along y", {0, 0.6f, 0.8f}, {0, -0.6f, 0.8f}},
        {"the normal itself", kUp, kUp},
        {"the same twice", {0.6f, 0, 0.8f}, {0.6f, 0, 0.8f}},
    };
    for (const auto& [name, first, second] : cases) {
        SCOPED_TRACE(name);
        const auto [a, b] = directionsFromHalfDifference(halfDifferenceFrame(first, second, kUp), kUp);
        expectNear(a, first);
        expectNear(b, second);
    }
}

} // namespace
} // namespace zel::brdf
