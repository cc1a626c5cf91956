/*
 * Checks the optics of a clear coat: what it transmits, what it mirrors and what its rough surface
 * reflects. Transmission models take the light and view directions by reference and may replace
 * them by the refracted ones, so the tests set the directions again before reusing them. Results
 * are compared with values worked out from Snell's law and the Fresnel reflectance of glass.
 * Damaged or meaningless input has to give exact neutral values and not NaN. The last test
 * compares which specifications are supported.
 */
#include <cmath>
#include <stdexcept>

#include <gtest/gtest.h>

#include "brdf/clear_coat.h"

namespace zel::brdf {
namespace {

using base::FresnelVariant;
using base::SpecularModelType;
using base::SpecularModelVariant;
using base::TransmissionModelType;
using base::TransmissionModelVariant;

constexpr Vector3 kNormal{0.0f, 0.0f, 1.0f};

// Directions lie in the x-z plane, at an angle from kNormal. Negative angles lean to the other
// side, and those above 90 degrees point below the surface.
Vector3 directionAt(float degrees)
{
    const float angle = degrees * kPi / 180.0f;
    return {std::sin(angle), 0.0f, std::cos(angle)};
}

struct TransmissionCase
{
    const char* name;
    TransmissionModelType type;
    TransmissionModelVariant variant;
    float alongNormal; ///< for a refractive index of 1.5, whose reflectance along the normal is 0.04
};

// The reflectance is ((1.5 - 1) / (1.5 + 1))^2 = 0.04, so 0.96 passes on the way in and 0.96 again
// on the way out. Solid-angle compression divides by 1.5^2 = 2.25, and the simple variant counts
// just one passage.
const TransmissionCase kTransmissions[] = {
    {"refractive", TransmissionModelType::RefractiveDirac, TransmissionModelVariant::NoSolidAngleCompression,
     0.96f * 0.96f},
    {"refractive with solid-angle compression",
     TransmissionModelType::RefractiveDirac,
     {},
     0.96f * 0.96f / 2.25f},
    {"non-refractive", TransmissionModelType::NonRefractiveDirac, {}, 0.96f * 0.96f},
    {"simple", TransmissionModelType::NonRefractiveDirac, TransmissionModelVariant::DSPBR2020x, 0.96f},
};

TEST(ClearCoat, TransmitsWhatItDoesNotReflect)
{
    for (const auto& test : kTransmissions) {
        const auto coat = createClearCoatTransmissionModel(test.type, test.variant);
        Vector3 light = kNormal;
        Vector3 view = kNormal;
        EXPECT_NEAR(coat->evaluate(kNormal, 1.5f, light, view), test.alongNormal, 1e-6f) << test.name;
        // A single direction crosses the coat once, so all four models give 0.96 here, whatever
        // evaluate makes of two passages.
        EXPECT_NEAR(coat->evaluateDirection(kNormal, 1.5f, kNormal), 0.96f, 1e-6f) << test.name;
        light = directionAt(60.0f);
        // An index of 1 bends and reflects nothing. Indices that are zero, negative, extreme or
        // not finite are treated in the same way: all light passes and none is mirrored.
        for (const float matched : {1.0f, 0.0f, 1e-30f, -1.0f, 1e30f, INFINITY, NAN}) {
            EXPECT_EQ(coat->evaluate(kNormal, matched, light, view), 1.0f) << test.name;
            EXPECT_EQ(reflectSmoothCoat(0.001f, matched), 0.0f);
        }
        // Nothing was refracted in the loop above, so the light still has its old direction.
        EXPECT_FLOAT_EQ(light.x, directionAt(60.0f).x) << test.name;
        EXPECT_EQ(coat->evaluate({NAN, NAN, NAN}, 1.5f, light, view), 0.0f) << test.name;
    }
}

TEST(ClearCoat, MirrorsLightAboutItsNormal)
{
    const Vector3 tilted = directionAt(10.0f);
    // The light is 40 - 10 = 30 degrees from the tilted normal, so its mirror image lies at 10 -
    // 30 = -20 degrees.
    const MirroredLight mirrored = mirrorInSmoothCoat(tilted, 1.5f, directionAt(40.0f));
    EXPECT_NEAR(mirrored.direction.x, directionAt(-20.0f).x, 1e-6f);
    EXPECT_NEAR(mirrored.share, 0.0415f, 1e-4f); // glass at 30 degrees
    for (const float damaged : {NAN, INFINITY}) {
        const MirroredLight nothing = mirrorInSmoothCoat({0.0f, 0.0f, damaged}, 1.5f, tilted);
        EXPECT_EQ(nothing.direction.z, 0.0f);
        EXPECT_EQ(nothing.share, 0.0f);
    }
}

TEST(ClearCoat, RefractsTheLightAndCountsItsCosineOnly)
{
    const auto coat = createClearCoatTransmissionModel(TransmissionModelType::RefractiveDirac,
                                                       TransmissionModelVariant::NoSolidAngleCompression);
    Vector3 light = directionAt(60.0f);
    Vector3 view = directionAt(-30.0f);
    const float transmitted = coat->evaluate(kNormal, 1.5f, light, view);
    // Snell: the sines shrink by 1.5. The reflectances of glass at 60 and 30 degrees are 0.0892 and 0.0415.
    EXPECT_NEAR(light.x, std::sin(kPi / 3) / 1.5f, 1e-6f);
    EXPECT_NEAR(view.x, -0.5f / 1.5f, 1e-6f);
    // The last factor is the light's cosine outside, 0.5, over its cosine inside the coat, 0.816.
    // The view adds its reflectance but no such ratio. Together this gives about 0.535.
    EXPECT_NEAR(transmitted, (1 - 0.0892f) * (1 - 0.0415f) * 0.5f / std::sqrt(1 - 0.75f / 2.25f), 1e-4f);

    // The view can't enter, but the light has.
    light = directionAt(60.0f);
    view = directionAt(120.0f);
    // A result of 0 doesn't mean that the directions are unchanged, so callers who still need the
    // old ones must keep copies.
    EXPECT_EQ(coat->evaluate(kNormal, 1.5f, light, view), 0.0f);
    EXPECT_NEAR(light.x, std::sin(kPi / 3) / 1.5f, 1e-6f);
}

TEST(ClearCoat, RoughReflectionIsReciprocalUpToTheCosineAndEmptyWhereNothingShines)
{
    const auto coat = createClearCoatReflectionModel(SpecularModelType::GGX, SpecularModelVariant::Ross2005,
                                                     FresnelVariant::SimpleFresnel);
    const Vector3 light = directionAt(50.0f);
    const Vector3 view = directionAt(-20.0f);
    // The result contains the cosine of the light. Once that is divided out, swapping light and
    // view must change nothing.
    EXPECT_NEAR(coat->evaluate(kNormal, 1.5f, 0.3f, light, view) / light.z,
                coat->evaluate(kNormal, 1.5f, 0.3f, view, light) / view.z, 1e-5f);
    // Along the normal F D G / 4 with F = 0.04, D = 1 / (pi a^2) and G = 1.
    EXPECT_NEAR(coat->evaluate(kNormal, 1.5f, 0.3f, kNormal, kNormal), 0.04f / (4 * kPi * 0.09f), 1e-6f);
    EXPECT_EQ(coat->evaluate(kNormal, 1.0f, 0.3f, light, view), 0.0f);
    EXPECT_EQ(coat->evaluate(kNormal, 1.5f, 0.0f, light, view), 0.0f);
    EXPECT_EQ(coat->evaluate(kNormal, 1.5f, 0.3f, directionAt(95.0f), view), 0.0f);
    // What hosts get for 90 degrees on both sides.
    const float cosine = static_cast<float>(std::cos(std::acos(0.0)));
    // The cosine of a computed 90 degrees is about 6e-17 and not 0, so a mere test for a positive
    // cosine lets it through.
    EXPECT_EQ(coat->evaluate(kNormal, 1.5f, 0.3f, {1, 0, cosine}, {-1, 0, cosine}), 0.0f);
    // The square of 1e-30 is 0 in single precision, so products of such cosines can vanish
    // although each is positive.
    EXPECT_EQ(coat->evaluate(kNormal, 1.5f, 0.3f, {1, 0, 1e-30f}, {-1, 1e-4f, 1e-30f}), 0.0f);
}

TEST(ClearCoat, DescriptionsLeadToModelsOrToTheReason)
{
    // Returns an empty text if nothing is thrown, which matches none of the expected messages.
    const auto messageOf = [](auto create) -> std::string {
        try {
            create();
        } catch (const std::runtime_error& failure) {
            return failure.what();
        }
        return "";
    };
    EXPECT_EQ(messageOf([] {
                  createClearCoatReflectionModel(SpecularModelType::GGX, SpecularModelVariant::Ross2005, {});
              }),
              "Invalid reflection model specification for coating layer");
    EXPECT_EQ(messageOf([] { createClearCoatTransmissionModel(TransmissionModelType::GGX, {}); }),
              "GGX transmission not supported");
    EXPECT_EQ(messageOf([] { createClearCoatTransmissionModel({}, {}); }),
              "Invalid transmission model specification for coating layer");

    using T = TransmissionModelType;
    using V = TransmissionModelVariant;
    const CoatingSpec rough{{}, {}, SpecularModelType::GGX, SpecularModelVariant::Ross2005, {}};
    // Each row is tried with the rough reflection and without any. GGX transmission is supported
    // only with the rough one, and a variant has to belong to its type.
    const struct
    {
        T type;
        V variant;
        bool smooth, rough;
    } kSpecs[] = {
        {{}, {}, false, false},
        {T::GGX, {}, false, true},
        {T::GGX, V::DSPBR2020x, false, false},
        {T::RefractiveDirac, {}, true, true},
        {T::RefractiveDirac, V::DSPBR2020x, false, false},
        {T::NonRefractiveDirac, V::DSPBR2020x, true, true},
        {T::NonRefractiveDirac, V::NoSolidAngleCompression, false, false},
    };
    for (const auto& test : kSpecs) {
        CoatingSpec spec = rough;
        spec.transmissionModel = test.type;
        spec.transmissionVariant = test.variant;
        EXPECT_EQ(isSupportedCoatingSpec(spec), test.rough)
            << test.type.narrowName() << test.variant.narrowName();
        // Clearing the reflection turns the same specification into the smooth case, so this must
        // follow the check of the rough one.
        spec.reflectionModel = {};
        spec.reflectionVariant = {};
        EXPECT_EQ(isSupportedCoatingSpec(spec), test.smooth)
            << test.type.narrowName() << test.variant.narrowName();
    }
}

} // namespace
} // namespace zel::brdf
