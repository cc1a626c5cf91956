/*
 * Tests a table that gives each cell of a grid over the disk of directions three samples and their
 * weights. The samples are mostly rings of points, from which build() makes a table that is then
 * looked up at chosen points. Inside the samples' hull the blend has to return the point itself,
 * and outside it an edge of the hull decides. Further tests cover invalid directions, progress and
 * sample sets that are refused.
 */
#include "decode/directions/hemisphere_lerp_lut.h"

#include <algorithm>
#include <limits>
#include <numbers>

#include <gtest/gtest.h>

#include "support/recording_listener.h"

namespace zel::decode {
namespace {

constexpr float kPi = std::numbers::pi_v<float>;
constexpr float kNan = std::numeric_limits<float>::quiet_NaN();

/// At this distance from the centre of the disk, the first one at an angle of `phi`.
std::vector<DiskPoint> makeRing(int count, float radius, float phi = 0.0f)
{
    std::vector<DiskPoint> points;
    for (int i = 0; i < count; ++i, phi += 2.0f * kPi / static_cast<float>(count))
        points.push_back({0.5f + radius * std::cos(phi), 0.5f + radius * std::sin(phi)});
    return points;
}

std::vector<DiskPoint> operator+(std::vector<DiskPoint> a, const std::vector<DiskPoint>& b)
{
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

HemisphereLerpLUT build(std::vector<DiskPoint> samples, bool interpolationToZero = false)
{
    // The resolution keeps its default, which the loops over 512 rows and columns below depend on.
    HemisphereLerpLUT table{.interpolationToZero = interpolationToZero, .samples = std::move(samples)};
    buildHemisphereLerpLUT(table, nullptr);
    return table;
}

float sumOfWeights(const LerpRecord& record)
{
    return record.weights[0] + record.weights[1] + record.weights[2];
}

TEST(HemisphereLerpLut, RecordsInsideTheHullGiveBackTheCentreOfTheirCell)
{
    const std::vector<DiskPoint> zenith{{}};
    const struct
    {
        const char* name;
        std::vector<DiskPoint> samples;
        // With n points on a circle of radius r, the hull comes closest to the centre in the
        // middle of an edge, at r * cos(pi / n). For the square that is 0.35 * cos(45 degrees) =
        // 0.2475, rounded down to stay inside.
        float innerRadius; ///< of the hull
    } cases[] = {
        {"a square, whose diagonal goes through cells' centres", makeRing(4, 0.35f, kPi / 4), 0.247f},
        {"one circle", makeRing(24, 0.4f), 0.396f},
        {"rings around the zenith",
         zenith + makeRing(6, 0.1f) + makeRing(15, 0.3f) + makeRing(30, 0.45f, 1.0f), 0.447f},
        {"every direction twice", makeRing(8, 0.3f) + makeRing(8, 0.3f) + zenith + zenith, 0.277f},
    };
    for (const auto& [name, samples, innerRadius] : cases) {
        const HemisphereLerpLUT table = build(samples);
        for (int row = 0; row < 512; ++row)
            for (int column = 0; column < 512; ++column) {
                const DiskPoint center{(column + 0.5f) / 512, (row + 0.5f) / 512};
                const auto& [indices, weights] = lookupDiskGridCell(table, center);
                // Holds for all cells, even those beyond the hull or off the disk, so it is
                // checked before the distance rules a cell out.
                for (const float weight : weights)
                    ASSERT_TRUE(weight >= -1e-6f && weight <= 1.000001f) << name << row << ", " << column;
                if (std::hypot(center.u - 0.5f, center.v - 0.5f) > innerRadius)
                    continue;
                // Inside the hull the weights are barycentric coordinates: the three samples,
                // blended by them, land on the centre of the cell. The sum has to start from zero
                // in both coordinates.
                DiskPoint blended{0.0f, 0.0f};
                for (int i = 0; i < 3; ++i) {
                    blended.u += weights[i] * samples[indices[i]].u;
                    blended.v += weights[i] * samples[indices[i]].v;
                }
                ASSERT_NEAR(blended.u, center.u, 1e-6f) << name << ": " << row << ", " << column;
                ASSERT_NEAR(blended.v, center.v, 1e-6f) << name << ": " << row << ", " << column;
            }
    }
}

TEST(HemisphereLerpLut, OutsideTheHullTheEdgeInFrontCountsAndMayFadeToTheHorizon)
{
    // Corners of a square, of which the first and the last lie on both sides of azimuth 0.
    const auto corners = makeRing(4, 0.3f, kPi / 4);
    const auto fading = build(corners, true), constant = build(corners, false);
    // The edge between the corners at 45 and 315 degrees crosses azimuth 0 at 0.3 * 0.707 = 0.212,
    // so the three distances below are all outside the hull.
    const float edge = 0.3f * std::cos(kPi / 4);
    // At 0.35, for example, the fading table has (0.5 - 0.35) / (0.5 - 0.212) = 0.52 of the full
    // weight left, while the constant one keeps all of it.
    for (const float distance : {0.25f, 0.35f, 0.49f}) {
        const DiskPoint point{0.5f + distance, 0.5f};
        const LerpRecord& record = lookupDiskGridCell(constant, point);
        // The corners on both sides are numbers 0 and 3; their sum is the same whichever comes
        // first.
        EXPECT_EQ(record.indices[0] + record.indices[1], 3) << distance;
        EXPECT_NEAR(record.weights[0], 0.5f, 0.01f) << distance;
        EXPECT_NEAR(sumOfWeights(record), 1.0f, 1e-6f) << distance;
        // Linear from the edge to the rim; a cell is 1/512 wide.
        EXPECT_NEAR(sumOfWeights(lookupDiskGridCell(fading, point)), (0.5f - distance) / (0.5f - edge),
                    0.005f)
            << distance;
    }
}

TEST(HemisphereLerpLut, LooksUpAnyDirection)
{
    // Five samples on the rim have a hull that reaches only 0.5 * cos(36 degrees) = 0.40 between
    // them. As nothing fades here, weights near the horizon still add up to 1.
    const HemisphereLerpLUT table = build(makeRing(5, 0.5f), false);
    EXPECT_NEAR(sumOfWeights(lookupDiskGridCell(table, projectToUnitDisk({0, 0, 1}))), 1.0f, 1e-6f);
    EXPECT_NEAR(sumOfWeights(lookupDiskGridCell(table, projectToUnitDisk(1.5f, 4.0f))), 1.0f, 1e-6f);
    // Below the horizon, and no direction at all.
    for (const brdf::Vector3& direction :
         {brdf::Vector3{0.8f, 0, -0.6f}, {0, 0, -1}, {1e-20f, 0, -1}, {kNan, 0, 1}, {0, 0, kNan}})
        EXPECT_EQ(sumOfWeights(lookupDiskGridCell(table, projectToUnitDisk(direction))), 0.0f)
            << direction.x << ", " << direction.z;

    // Two samples span no triangle, yet building succeeds. Each lookup then gives the first sample
    // in full, even for coordinates that are NaN or off the disk.
    const HemisphereLerpLUT two = build(makeRing(2, 0.3f));
    for (const DiskPoint point : {DiskPoint{}, {0.5f, 0.9f}, {kNan, 7.0f}}) {
        EXPECT_EQ(lookupDiskGridCell(two, point).indices[0], 0);
        EXPECT_EQ(lookupDiskGridCell(two, point).weights, (std::array{1.0f, 0.0f, 0.0f}));
    }
}

TEST(HemisphereLerpLut, TellsHowFarItHasCome)
{
    HemisphereLerpLUT table{.samples = makeRing(5, 0.4f)};
    test::RecordingListener listener;
    buildHemisphereLerpLUT(table, &listener);
    EXPECT_GT(listener.fractions.size(), 5u);
    // Equal neighbours count as sorted, so a fraction may be reported twice but can't go back.
    EXPECT_TRUE(std::ranges::is_sorted(listener.fractions));
    EXPECT_EQ(listener.fractions.back(), 1.0);
}

TEST(HemisphereLerpLut, RefusesDirectionsThatLeaveGaps)
{
    // Three points are refused, although the two above are accepted. The last set has u >= 0.6
    // throughout, so its hull doesn't enclose the centre of the disk, and some cells get no
    // record.
    const std::pair<std::vector<DiskPoint>, const char*> cases[] = {
        {makeRing(3, 0.4f), "invalid point set"},
        {makeRing(5, 0.4f) + std::vector<DiskPoint>{{0.5f, kNan}}, "invalid point set"},
        {makeRing(5, 0.4f) + std::vector<DiskPoint>{{INFINITY, 0.5f}}, "invalid point set"},
        {{{0.6f, 0.5f}, {0.9f, 0.5f}, {0.8f, 0.6f}, {0.8f, 0.4f}}, "Lowinterp not completely filled"},
    };
    for (const auto& [samples, message] : cases)
        try {
            build(samples);
            // Reached only if building didn't throw. It records the failure without ending the
            // loop, so the remaining cases still run.
            ADD_FAILURE() << "no \"" << message << "\"";
        } catch (const std::exception& failure) {
            EXPECT_STREQ(failure.what(), message);
        }
}

} // namespace
} // namespace zel::decode
