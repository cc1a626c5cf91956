/*
 * Checks how pairs of light and view directions become bidirectional angles and come back, and how
 * geometries are named and recognised by such angles. The aspecular angle counts from the mirror
 * direction of the light, positive towards the light, so 45as15 looks from 30 degrees on the far
 * side of the normal. Angles come back in one normal form, which the names made for unnamed
 * geometries use too.
 */
#include "measurement/named_geometries.h"

#include <gtest/gtest.h>

namespace zel::measurement {
namespace {

/// Turned about the normal.
Direction turned(const Direction& d, double degrees)
{
    const double c = std::cos(toRadians(degrees)), s = std::sin(toRadians(degrees));
    return {c * d.x() - s * d.y(), s * d.x() + c * d.y(), d.z()};
}

TEST(GeometryNamesTest, AnglesBecomeDirectionsAndComeBackWhereverTheLightIs)
{
    const struct
    {
        // Several triples describe one pair of directions, and readBack holds the one that is
        // returned: 15 at azimuth 270 comes back as -15 at azimuth 90.
        BidirectionalAngles angles, readBack;
        Direction emitter, pickup; ///< by polar angle and azimuth, or by hand
    } cases[] = {
        {{45, 15, 0}, {45, 15, 0}, makeDirection(45, 0), makeDirection(30, 180)},
        {{45, -15, 0}, {45, -15, 0}, makeDirection(45, 0), makeDirection(60, 180)},
        {{45, 110, 0}, {45, 110, 0}, makeDirection(45, 0), makeDirection(65, 0)},
        {{45, 15, 90},
         {45, 15, 90},
         makeDirection(45, 0),
         {-std::cos(toRadians(15)) * std::sqrt(0.5), std::sin(toRadians(15)),
          std::cos(toRadians(15)) * std::sqrt(0.5)}},
        {{45, 15, 180}, {45, 15, 0}, makeDirection(45, 0), makeDirection(30, 180)},
        {{45, 15, 270},
         {45, -15, 90},
         makeDirection(45, 0),
         {-std::cos(toRadians(15)) * std::sqrt(0.5), -std::sin(toRadians(15)),
          std::cos(toRadians(15)) * std::sqrt(0.5)}},
        {{-45, 15, 0}, {-45, 15, 0}, makeDirection(45, 180), makeDirection(30, 0)},
        {{60, 0, 0}, {60, 0, 0}, makeDirection(60, 0), makeDirection(60, 180)}, // a mirror pair
    };
    for (const auto& [angles, readBack, emitter, pickup] : cases) {
        SCOPED_TRACE(testing::Message()
                     << angles.illumination << "as" << angles.aspecular << "az" << angles.azimuth);
        const Directions directions = directionsFromAngles(angles);
        EXPECT_LT((directions.emitter - emitter).norm(), 1e-12);
        EXPECT_LT((directions.pickup - pickup).norm(), 1e-12);
        // Turns below 90 degrees leave the light on its side of the normal. A half turn would not:
        // it makes the pair of the row with 45 into that of the row with -45.
        for (const double turn : {0, 30, -80}) {
            const auto found =
                anglesFromDirections({turned(directions.emitter, turn), turned(directions.pickup, turn)});
            EXPECT_NEAR(found.illumination, readBack.illumination, 1e-9) << turn;
            EXPECT_NEAR(found.aspecular, readBack.aspecular, 1e-9) << turn;
            EXPECT_NEAR(found.azimuth, readBack.azimuth, 1e-9) << turn;
        }
    }
}

TEST(GeometryNamesTest, LightAlongTheNormalIsNotTurned)
{
    // Rounding alone decides on which side such a light is.
    const auto angles = anglesFromDirections({{-1e-9, 1e-9, 1}, makeDirection(45, 180)});
    // The tilt is about 8e-8 degrees, more than the tolerance here, so it must not show in the
    // result. Turning the pair by the azimuth of this light, 135 degrees, would swing the pickup
    // out of its plane.
    EXPECT_NEAR(angles.illumination, 0, 1e-9);
    EXPECT_NEAR(angles.aspecular, -45, 1e-9);
    EXPECT_NEAR(angles.azimuth, 0, 1e-9);
}

TEST(GeometryNamesTest, GeometriesAnswerToTheirNamesAndAngles)
{
    const Aperture aperture = makeDiscAperture(6);
    const Geometry named = makeMultiAngleGeometry({45, 15, 0}, aperture, L"Nah am Glanz \u00c4");
    const Geometry azimuth = makeMultiAngleGeometry({45, -15, 90}, aperture, L"a");
    const Geometry retro = makeMultiAngleGeometry({45, 45, 0}, aperture, L"b");
    Geometry reversed = makeMultiAngleGeometry({45, 15, 0}, aperture, L"c");
    // The exchange stores the pickup in the emitter and hands back the old emitter direction,
    // which becomes the pickup. This swapped pair answers to the angles with a leading r.
    reversed.pickup = std::exchange(std::get<SingleDirection>(reversed.emitter).direction, reversed.pickup);
    const Geometry gloss = makeGlossGeometry(makeDirection(60, 0), aperture, L"d");
    const Geometry ring = makeAnnularGeometry(45, 0, aperture, L"e");
    const Geometry sphere = makeSphereGeometry(makeDirection(8, 0), aperture, L"d8");
    const struct
    {
        const Geometry& geometry;
        std::vector<std::wstring> accepted, refused;
    } cases[] = {
        {named,
         {L"nah AM glanz \u00c4", L"45as15", L"+45as15", L"45.05as15", L"45as15az0"},
         {L"nah am glanz \u00e4", L"45 as 15", L"45As15", L"45as15as5", L"as15", L"45as15az", L"45as1.5x",
          L"r45as15", L"45as15.2", L"", L"45"}},
        {azimuth, {L"45as-15az90", L"45as15az270"}, {L"45as-15"}},
        {retro, {L"0,0,0.7853981634,0"}, {L"0,0,0.7853981634", L"0,0,0.7853981634,0x"}},
        {reversed, {L"r45as15"}, {L"45as15"}},
        {gloss, {L"60", L"60\u00b0", L" + 60 degrees", L"60as0"}, {L"60.2", L"20", L"x60"}},
        {ring, {L"45\u00b0/0\u00b0", L"45 / 0", L"45.09/0.09"}, {L"45.2/0", L"45/0/0", L"45", L"45/x"}},
        {sphere, {L"D8", L"d8/SPIN"}, {L"d8/spex", L"d", L"d8/"}},
    };
    for (const auto& [geometry, accepted, refused] : cases) {
        for (const std::wstring& text : accepted)
            EXPECT_TRUE(matchesName(geometry, text)) << testing::PrintToString(text);
        for (const std::wstring& text : refused)
            EXPECT_FALSE(matchesName(geometry, text)) << testing::PrintToString(text);
    }
}

TEST(GeometryNamesTest, GeometriesWithoutANameAreCalledByTheirAngles)
{
    const Aperture aperture = makeDiscAperture(6);
    // A sphere keeps the name it is given and gets a suffix: spex when an apex angle such as 10 is
    // passed, otherwise spin.
    const std::pair<Geometry, std::wstring> cases[] = {
        {makeMultiAngleGeometry({45, 15, 0}, aperture), L"45as15"},
        {makeMultiAngleGeometry({45, 15, 270}, aperture), L"45as-15az90"},
        {makeGlossGeometry(makeDirection(60, 0), aperture), L"60\u00b0"},
        {makeAnnularGeometry(45, 0, aperture), L"45\u00b0/0\u00b0"},
        {makeSphereGeometry(makeDirection(8, 0), aperture, L"d8"), L"d8/spin"},
        {makeSphereGeometry(makeDirection(8, 0), aperture, L"d8", 10), L"d8/spex"},
    };
    for (const auto& [geometry, name] : cases) {
        EXPECT_EQ(geometry.name, name);
        EXPECT_TRUE(matchesName(geometry, name)) << testing::PrintToString(name);
    }
}

} // namespace
} // namespace zel::measurement
