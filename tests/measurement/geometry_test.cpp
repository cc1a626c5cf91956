/*
 * Checks what is worked out from the fields of a geometry: the aperture of a single pixel, the
 * factor that turns readings into gloss units, and equality. The image tests start from makeImage,
 * 40 by 20 split into 4 columns and 2 rows, and most equality cases change one field of it or of a
 * simple sphere. Equality allows for rounding, but not for a missing illumination.
 */
#include "measurement/geometry.h"

#include <gtest/gtest.h>

#include "measurement/named_geometries.h"

namespace zel::measurement {
namespace {

using nodes::MeasurementCondition;

Geometry makeImage()
{
    return {.emitter = SingleDirection{makeDirection(45, 0)},
            .pickup = makeDirection(0, 0),
            .aperture = makeRectangularAperture(40, 20),
            .illumination = MeasurementCondition(MeasurementCondition::Daylight),
            .grid = {4, 2}};
}

TEST(GeometryTest, PixelsCoverTheirPartOfTheAperture)
{
    const Geometry image = makeImage();
    // getAperture takes the row first, whereas getPixelSpotGeometry and the name of the pixel put
    // the column first. Pixels are 40 / 4 = 10 wide and y points up, so the first centre is at x =
    // -20 + 5 = -15 and y = 10 - 5 = 5.
    const Aperture topLeft = image.getAperture(0, 0), bottomRight = image.getAperture(1, 3);
    EXPECT_EQ(topLeft.width, 10);
    EXPECT_EQ(topLeft.height, 10);
    EXPECT_EQ(topLeft.center.x, -15);
    EXPECT_EQ(topLeft.center.y, 5);
    EXPECT_EQ(bottomRight.center.x, 15);
    EXPECT_EQ(bottomRight.center.y, -5);
    EXPECT_EQ(bottomRight.name, L"Pixel 3, 1");
    const Geometry spot = image.getPixelSpotGeometry(3, 1);
    EXPECT_FALSE(spot.isImage());
    EXPECT_TRUE(spot.aperture.equals(bottomRight));
    EXPECT_THROW(image.getAperture(2, 0), std::out_of_range);
    EXPECT_THROW(image.getAperture(0, 4), std::out_of_range);
}

TEST(GeometryTest, GlossIsMeasuredAgainstBlackGlass)
{
    // ASTM D523: 0.04907, 0.1001 and 0.6191 are the reflectances of glass with the refractive index 1.567.
    const struct
    {
        double polarAngle;
        float reflectance;
    } cases[] = {{20, 0.04907f}, {60, 0.10006f}, {85, 0.61912f}, {89.6, 1.0f}};
    for (const auto& [polarAngle, reflectance] : cases) {
        const Geometry gloss = makeGlossGeometry(makeDirection(polarAngle, 0), makeDiscAperture(6));
        // The factor is 100 over the reflectance of the glass, about 999.4 at 60 degrees, where
        // the reflectance is 0.10006.
        EXPECT_NEAR(gloss.getGlossFactor() * reflectance, 100, 0.05) << polarAngle;
        EXPECT_LT((gloss.pickup - makeDirection(polarAngle, 180)).norm(), 1e-12) << polarAngle;
    }
}

TEST(GeometryTest, EqualityIgnoresNamesAndRoundingButNothingElse)
{
    // The second value is near zero to probe the tolerance: 1e-9 and 2e-9 count as equal, whereas
    // 0.50000006, the next float after 0.5, already differs from 0.5.
    const color::SampledSpectrum light{{400, 500}, {0.5f, 1e-9f}};
    const auto withLight = [&](color::SampledSpectrum spectrum) {
        Geometry geometry = makeImage();
        geometry.illumination = std::move(spectrum);
        return geometry;
    };
    const auto changed = [](auto change) {
        Geometry geometry = makeImage();
        change(geometry);
        return geometry;
    };
    const auto makeSphere = [](std::optional<double> apexAngle) {
        IdealDiffuseIllumination sphere;
        // The cone lies in the mirror direction of the pickup. Its size does not matter for
        // equality, but its presence does.
        if (apexAngle)
            sphere.excludedCone = {makeDirection(8, 180), *apexAngle};
        return Geometry{.emitter = sphere,
                        .pickup = makeDirection(8, 0),
                        .aperture = makeDiscAperture(6),
                        .illumination = MeasurementCondition(MeasurementCondition::Daylight)};
    };
    const struct
    {
        const char* name;
        // A pickup that is off by 0.05 degrees is still equal, one that is off by 0.1 is not. Two
        // geometries without illumination are unequal even when all else agrees.
        bool areEqual;
        Geometry a, b;
    } cases[] = {
        {"name", true, makeImage(), changed([](Geometry& g) { g.name = L"other"; })},
        {"rounding", true, makeImage(), changed([](Geometry& g) { g.pickup = makeDirection(0.05, 0); })},
        {"pickup", false, makeImage(), changed([](Geometry& g) { g.pickup = makeDirection(0.1, 0); })},
        {"exchanged", false, makeImage(),
         changed([](Geometry& g) { std::swap(g.pickup, std::get<SingleDirection>(g.emitter).direction); })},
        {"grid", false, makeImage(), changed([](Geometry& g) {
             // Still 8 pixels, so comparing their number would not notice the change.
             g.grid = {2, 4};
         })},
        {"aperture", false, makeImage(),
         changed([](Geometry& g) { g.aperture = makeRectangularAperture(40, 20.001); })},
        {"condition", false, makeImage(),
         changed([](Geometry& g) { g.illumination = MeasurementCondition(MeasurementCondition::Led); })},
        {"no illumination", false, changed([](Geometry& g) { g.illumination = {}; }),
         changed([](Geometry& g) { g.illumination = {}; })},
        {"spectra", true, withLight(light), withLight({{400, 500.04f}, {0.5f, 2e-9f}})},
        {"other value", false, withLight(light), withLight({{400, 500}, {0.50000006f, 1e-9f}})},
        {"other wavelength", false, withLight(light), withLight({{400, 500.1f}, {0.5f, 1e-9f}})},
        // As integers these would all be undefined.
        {"huge values", false, withLight({{400}, {1e30f}}), withLight({{400}, {-1e30f}})},
        {"traps of two sizes", true, makeSphere(10), makeSphere(5)},
        {"no trap", false, makeSphere(10), makeSphere({})},
    };
    for (const auto& [name, areEqual, a, b] : cases) {
        EXPECT_EQ(a.equals(b), areEqual) << name;
        EXPECT_EQ(b.equals(a), areEqual) << name;
    }
    const Geometry image = makeImage();
    EXPECT_TRUE(image.equalsIgnoringLayout(changed([](Geometry& g) { g.grid = {8, 8}; })));
    // The pixel has its own 10 by 10 part of the aperture, so more than the layout differs.
    EXPECT_FALSE(image.equalsIgnoringLayout(image.getPixelSpotGeometry(0, 0)));
}

} // namespace
} // namespace zel::measurement
