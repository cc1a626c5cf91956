#include <cmath>
#include <limits>

#include <gtest/gtest.h>

#include "brdf/albedo_tables.h"
#include "brdf/ggx_model.h"
#include "directions.h"

namespace zel::brdf {
namespace {

TEST(AlbedoTables, InterpolateBetweenEntriesAndEndAtTheEdges)
{
    EXPECT_EQ(lookupTable32x32(0.0f, 0.0f), 0.96359f);
    EXPECT_EQ(lookupTable32x32(1.0f, 1.2f), 0.32575f);
    EXPECT_FLOAT_EQ(lookupTable32x32(1.0f, 0.5f / 31.0f), (0.93716f + 0.85788f) / 2.0f);
    EXPECT_EQ(lookupTable32(1.7f), 0.42276f);
    EXPECT_EQ(lookupTable32(-2.0f), 0.99988f);
    EXPECT_FLOAT_EQ(lookupTable16x16(1.0f, 0.5f / 15.0f), (0.97031f + 0.97025f) / 2.0f);
    EXPECT_FLOAT_EQ(lookupTable16x16x16(0.0f, 0.0f, 0.25f / 15.0f), 0.75f * 0.84219f + 0.25f * 0.62126f);
    EXPECT_EQ(lookupTable32(std::numeric_limits<float>::quiet_NaN()), 0.99988f);
}

TEST(AlbedoTables, SheenKeepsTheFractionBeyondItsEdges)
{
    EXPECT_FLOAT_EQ(lookupCharlieSheenAlbedo(8.0f / 15.0f, 1.0f), 0.10593f);
    // Both columns are the last one there, so the fraction changes nothing.
    EXPECT_FLOAT_EQ(lookupCharlieSheenAlbedo(1.0f, 1.5f), 0.170142666f);
    // At r = -0.5 / 15 the lower index is limited to 0 and the upper one is 0 as well.
    EXPECT_FLOAT_EQ(lookupCharlieSheenAlbedo(-0.5f / 15.0f, 0.0f), 0.612733305f);
    for (float input :
         {std::numeric_limits<float>::quiet_NaN(), std::numeric_limits<float>::infinity(), 1e30f})
        lookupCharlieSheenAlbedo(input, input); // must not index outside the table
}

TEST(AlbedoTables, HoldWhatMirrorsReflectUpToTheHorizon)
{
    const auto model = makeGgxModel({.isHeightCorrelated = true});
    for (int i : {14, 19, 28})
        for (int j : {0, 1, 20}) {
            // Entries stand for the middles of 32 cells.
            const float sqrtAlpha = (static_cast<float>(i) + 0.5f) / 32.0f;
            const float alpha = sqrtAlpha * sqrtAlpha;
            const double theta = std::acos((j + 0.5) / 32.0) * 180.0 / std::numbers::pi;
            const double reflected = integrateHemisphere(400, [&](const Vector3& light) {
                return evaluate(*model, light, direction(theta), 0, 1, &alpha);
            });
            EXPECT_NEAR(kGgxAlbedo[i * 32 + j], reflected, 1e-3) << "entry " << i << ", " << j;
        }
}

/// A smoother surface loses less light between its facets, and no lobe reflects more than it gets.
TEST(AlbedoTables, AlbedosAreOrderedLikeTheLobes)
{
    for (int alpha = 0; alpha < 32; ++alpha) {
        EXPECT_LE(kGgxAverageAlbedo[alpha], 1.0f);
        if (alpha > 0) {
            EXPECT_LE(kGgxAverageAlbedo[alpha], kGgxAverageAlbedo[alpha - 1]) << alpha;
        }
    }
    for (float albedo : kGgxAlbedoWithFresnel) {
        EXPECT_GT(albedo, 0.0f);
        EXPECT_LE(albedo, 1.0f);
    }
}

} // namespace
} // namespace zel::brdf
