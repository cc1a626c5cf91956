/*
 * Checks the conversion of colour spaces, given as primaries and a white point, to RGB-to-XYZ
 * matrices and back, and the lookup and writing of their names. A name consists of a colour space
 * and an optional white point after a comma; without one, the space's own white point applies. The
 * matrix tests get most of their spaces from the lookup, so a fault there shows up in them as
 * well.
 */
#include "color/chromaticities.h"

#include <cmath>

#include <gtest/gtest.h>

#include "color/named_color_spaces.h"

namespace zel::color {
namespace {

using base::Matrix3;

// Matrices are stored by columns: the first three values are the XYZ of red.
void expectNear(const Matrix3& actual, const Matrix3& expected, float tolerance, const std::string& name)
{
    for (int i = 0; i < 9; ++i)
        EXPECT_NEAR(actual[i], expected[i], tolerance) << name << ", value " << i;
}

TEST(RgbToXyz, HoldsThePublishedMatrices)
{
    // IEC 61966-2-1 for sRGB. The white point D65 is XYZ (0.3127, 0.3290, 0.3583) / 0.3290.
    expectNear(rgbToXyzMatrix(lookupColorSpace("sRGB,D65")),
               {0.4124f, 0.2126f, 0.0193f, 0.3576f, 0.7152f, 0.1192f, 0.1805f, 0.0722f, 0.9505f}, 1e-4f,
               "sRGB,D65");
    expectNear(rgbToXyzMatrix(lookupColorSpace("XYZ,D65")), {0.9505f, 0, 0, 0, 1, 0, 0, 0, 1.0891f}, 1e-4f,
               "XYZ,D65");
    // Compared exactly, unlike the others: with equal-energy white the conversion must not change
    // any value.
    EXPECT_EQ(rgbToXyzMatrix(kXyzWithE), base::kIdentityMatrix3);
}

TEST(RgbToXyz, HasAWayBack)
{
    for (const char* name : {"XYZ", "XYZ,D65", "sRGB,E", "AdobeRGB", "ProPhotoRGB", "Rec2020,A", "ACEScg"}) {
        const ColorSpaceChromaticities space = lookupColorSpace(name);
        EXPECT_TRUE(colorSpacesApproxEqual(chromaticitiesFromXyzMatrix(rgbToXyzMatrix(space)), space))
            << name;
    }
}

// The result is a matrix of exact zeros, not of NaN, which would fail this comparison. Primaries
// on one line span no triangle, and a white point with y = 0 cannot be scaled to luminance 1.
TEST(RgbToXyz, IsZeroWhereThereIsNoMatrix)
{
    const float nan = std::nanf("");
    const struct
    {
        const char* name;
        ColorSpaceChromaticities space;
    } cases[] = {
        {"collinear primaries", {{{{0.1f, 0.1f}, {0.2f, 0.2f}, {0.4f, 0.4f}}}, {0.3127f, 0.329f}}},
        {"white without luminance", {kSrgbPrimaries, {0.3f, 0}}},
        {"primary not a number", {{{{nan, 0.33f}, {0.3f, 0.6f}, {0.15f, 0.06f}}}, {0.3127f, 0.329f}}},
        {"white infinite", {kSrgbPrimaries, {INFINITY, 0.3f}}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(rgbToXyzMatrix(c.space), Matrix3{}) << c.name;
}

TEST(ColorSpaceNames, AreFoundInAnyCase)
{
    EXPECT_EQ(findPrimariesByName("rec709"), kSrgbPrimaries);
    EXPECT_EQ(findWhitePointByName("equalenergy"), kEqualEnergyWhitePoint);
    EXPECT_EQ(findWhitePointByName("f11"), (Chromaticity{0.3805f, 0.3771f}));
    // Case is ignored but spaces are not trimmed.
    EXPECT_FALSE(findPrimariesByName(" sRGB"));

    // A doubled comma counts as one, and what follows the first white point is ignored, so
    // "sRGB,D50,D65" has D50.
    const struct
    {
        const char* text;
        Chromaticity whitePoint;
    } cases[] = {
        {"sRGB", {0.3127f, 0.3290f}},        {"XYZ", kEqualEnergyWhitePoint},
        {"ProPhotoRGB", {0.3457f, 0.3585f}}, {"ACEScg", {0.32168f, 0.33767f}},
        {"sRGB,,D50", {0.3457f, 0.3585f}},   {"sRGB,D50,D65", {0.3457f, 0.3585f}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(lookupColorSpace(c.text).whitePoint, c.whitePoint) << c.text;
}

// A comma at the end is not the same as no white point: "sRGB," is refused for its empty name,
// whereas "sRGB" is valid. The message quotes the part that was not found.
TEST(ColorSpaceNames, RefuseWhatTheyDoNotKnow)
{
    const struct
    {
        const char *text, *message;
    } cases[] = {
        {"", "Empty color space string"},      {"RGB", "Unknown color space \"RGB\""},
        {",sRGB", "Unknown color space \"\""}, {"sRGB,D51", "Unknown white point \"D51\""},
        {"sRGB,", "Unknown white point \"\""},
    };
    for (const auto& c : cases) {
        try {
            lookupColorSpace(c.text);
            ADD_FAILURE() << c.text;
        } catch (const std::exception& failure) {
            EXPECT_STREQ(failure.what(), c.message);
        }
    }
}

// White points match a named one within a small tolerance: 0.32896 still counts as D65's 0.3290,
// but 0.3291 is too far off. Without a match there is no text at all, rather than one with the
// nearest name.
TEST(ColorSpaceNames, AreWrittenWhereBothPartsHaveOne)
{
    const struct
    {
        Chromaticity whitePoint;
        std::optional<std::string> text;
    } cases[] = {
        {{0.3127f, 0.3290f}, "sRGB,D65"},   {{0.31274f, 0.32896f}, "sRGB,D65"},
        {{0.3127f, 0.3291f}, std::nullopt}, {{0.3721f, 0.3753f}, "sRGB,FL2"},
        {kEqualEnergyWhitePoint, "sRGB,E"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(colorSpaceToString({kSrgbPrimaries, c.whitePoint}), c.text) << c.whitePoint.y;
}

} // namespace
} // namespace zel::color
