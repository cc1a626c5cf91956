/*
 * Checks the fit of a uniform SVBRDF by round trips: a known surface is measured, the samples are
 * fitted from start values that are more or less wrong, and the stored texel is read back. Where
 * one lobe can match exactly, parameters are compared; where it can't, reflections are. Other
 * tests cover samples that have to be ignored, and the colour space and coat of the stored result.
 */
#include <limits>

#include <gtest/gtest.h>

#include "fitting/surface.h"

namespace zel::fitting {
namespace {

using decode::RepresentationParameter;

// Fits in XYZ, the space in which a Surface reflects, so that the result can be compared with the
// original number by number.
Surface fit(const BrdfSampleTuples& samples, const FittingCoat& coat, const SvbrdfFitStartValues& start)
{
    decode::Svbrdf svbrdf;
    fitUniformSvbrdf(samples, coat, start, color::defaultXyzColorSpec(), svbrdf);
    return readSurface(svbrdf, coat);
}

// Both coats have the index 1.5 and differ only in the flag, which decides whether light is
// refracted on its way through.
constexpr FittingCoat kRefractive{1.5f, true};
constexpr FittingCoat kNonRefractive{1.5f, false};

TEST(UniformSvbrdfFit, ASurfaceWithOneLobeFitsItself)
{
    const SvbrdfFitStartValues grey{{0.2f, 0.2f, 0.2f}, {0.4f, 0.4f, 0.4f}, 0.35f, 0.2f};
    SvbrdfFitStartValues withoutF0 = grey;
    withoutF0.f0 = 0.0f;
    const Xyz color = {0.3f, 0.2f, 0.05f};
    const Xyz light = {0.5f, 0.6f, 0.7f};
    const Xyz black = {};
    const struct
    {
        const char* name;
        Surface surface;
        SvbrdfFitStartValues start;
        float tolerance;
    } cases[] = {
        {"paint", {color, light, {0.2f}, 0.3f, kRefractive}, grey, 0.01f},
        {"paint, from an F0 that no model has", {color, light, {0.2f}, 0.3f, kRefractive}, withoutF0, 0.01f},
        {"paint, from a highlight that is far too bright",
         {color, light, {0.1f}, 0.1f, kRefractive},
         {color, {1, 1, 1}, 0.2f, 0.3f},
         0.01f},
        {"paint under a coat that doesn't refract",
         {color, light, {0.2f}, 0.3f, kNonRefractive},
         grey,
         0.03f},
        {"bare paint", {color, light, {0.2f}, 0.3f}, grey, 0.03f},
        {"plastic", {color, {1, 1, 1}, {0.3f}, 0.04f, kRefractive}, {color, {1, 1, 1}, 0.3f, 0.04f}, 0.01f},
        {"metal", {black, light, {0.25f}, 0.8f, kRefractive}, {black, light, 0.3f, 0.8f}, 0.01f},
        {"chalk",
         {color, black, {0.3f}, 0.04f, kRefractive},
         {{0.2f, 0.2f, 0.2f}, black, 0.3f, 0.04f},
         0.01f},
    };
    for (const auto& c : cases) {
        const Surface fitted = fit(measure(c.surface, 75), c.surface.coat, c.start);
        for (int channel = 0; channel < 3; ++channel) {
            const float diffuse = c.surface.diffuse[channel];
            // The absolute part keeps the bound above zero where diffuse is black, as for metal.
            // For 0.3 and a tolerance of 0.01 the bound is 0.003 + 0.001 = 0.004.
            EXPECT_NEAR(fitted.diffuse[channel], diffuse, c.tolerance * diffuse + 1e-3f) << c.name;
            // Inside a coat no light grazes the surface, so F0 alone changes nothing that is seen.
            const float specular = c.surface.specular[channel] * c.surface.f0;
            // Colour and F0 are compared as a product, because a brighter colour can make up for a
            // lower F0: 0.5 x 0.3 and 0.3 x 0.5 both pass as 0.15.
            EXPECT_NEAR(fitted.specular[channel] * fitted.f0, specular, c.tolerance * specular + 1e-5f)
                << c.name;
        }
        // Without a highlight the samples say nothing about the lobe, so chalk may keep whatever
        // value the fit leaves. Elsewhere the error is relative: 0.2 with a tolerance of 0.01
        // allows about 0.198 to 0.202.
        EXPECT_TRUE(c.surface.specular == black ||
                    std::abs(fitted.lobe[0] / c.surface.lobe[0] - 1) < c.tolerance)
            << c.name << ": " << fitted.lobe[0];
    }
}

TEST(UniformSvbrdfFit, OneLobeReflectsLikeTheTwoThatItWasFittedTo)
{
    const Surface paint{
        {0.1f, 0.05f, 0.02f}, {0.8f, 0.5f, 0.4f}, {0.15f, 0.6f, 0.4f, 0.4f}, 0.3f, kRefractive};
    // One lobe can't have the parameters of two, so the fit starts from the first value of the
    // paint's lobes and is judged by reflections alone.
    const Surface fitted =
        fit(measure(paint, 75), paint.coat, {paint.diffuse, paint.specular, paint.lobe[0], paint.f0});
    // The fit sees angles up to 75 degrees, but the comparison stops at 60 and so leaves out the
    // most grazing ones.
    EXPECT_LT(difference(measure(paint, 60), measure(fitted, 60)), 0.03f);
}

TEST(UniformSvbrdfFit, LeavesOutSamplesThatNoSurfaceReflects)
{
    const Surface paint{{0.3f, 0.2f, 0.05f}, {0.5f, 0.6f, 0.7f}, {0.2f}, 0.3f, kRefractive};
    const SvbrdfFitStartValues start{paint.diffuse, paint.specular, 0.3f, paint.f0};
    const BrdfSampleTuples good = measure(paint, 75);
    const Xyz expected = fit(good, paint.coat, start).diffuse;

    // Three good samples are each spoiled in another way: a colour that is no number, an infinite
    // direction, and a finite colour that is far too bright.
    BrdfSampleTuples bad(good.begin(), good.begin() + 3);
    bad[0].color[1] = std::numeric_limits<float>::quiet_NaN();
    bad[1].view.x = std::numeric_limits<float>::infinity();
    bad[2].color = {20, 20, 20};
    BrdfSampleTuples mixed = bad;
    mixed.insert(mixed.end(), good.begin(), good.end());
    // The comparison is exact: a bad sample must not even change the rounding, so it has to be
    // dropped before it enters any sum. The bad ones stand first, ahead of the good.
    EXPECT_EQ(fit(mixed, paint.coat, start).diffuse, expected);
    // With no usable sample left, the fit has to throw instead of storing its start values.
    EXPECT_THROW(fit(bad, paint.coat, start), std::runtime_error);
}

TEST(UniformSvbrdfFit, StoresOneTexelAParameterInTheColoursOfTheTarget)
{
    using enum RepresentationParameter;

    // White stays white in every space with the white point E.
    const Surface white{{0.5f, 0.5f, 0.5f}, {1, 1, 1}, {0.3f}, 0.04f, {1.0f, true}};
    // The three fits below write to this same object, so each one also has to replace what the one
    // before it stored.
    decode::Svbrdf svbrdf;
    fitUniformSvbrdf(measure(white, 75), white.coat, {white.diffuse, white.specular, 0.3f, 0.04f},
                     color::defaultSrgbColorSpec(), svbrdf);
    EXPECT_EQ(svbrdf.modelInfo().fresnelVariant, base::FresnelVariantWords::Schlick1994);
    EXPECT_EQ(svbrdf.colorSpec(), color::defaultSrgbColorSpec());
    EXPECT_EQ(svbrdf.parameters[DiffuseColor]->colorSpec(), color::defaultSrgbColorSpec());
    // A coat with the index 1 doesn't bend or reflect light, and the fit is expected to store
    // none.
    EXPECT_FALSE(svbrdf.hasClearcoat());
    for (const auto parameter : {DiffuseNormal, DiffuseColor, SpecularColor, SpecularLobes, SpecularFresnel})
        EXPECT_EQ(svbrdf.parameters[parameter]->planes.at(0).levels->at(0).numPixels(), 1);
    const float* color = svbrdf.parameters[DiffuseColor]->planes[0].levels->front().data();
    for (int c = 0; c < 3; ++c)
        EXPECT_NEAR(color[c], 0.5f, 0.005f) << c;

    // The samples are still those of the surface without a visible coat. That doesn't matter here,
    // as only the stored description of the coat is checked, not the colours.
    fitUniformSvbrdf(measure(white, 75), kRefractive, {white.diffuse, white.specular, 0.3f, 0.04f},
                     color::defaultSrgbColorSpec(), svbrdf);
    EXPECT_EQ(svbrdf.coatingSpec(), kRefractive.spec());
    // The index is given and not fitted, so it must come back exactly.
    EXPECT_EQ(svbrdf.parameters[ClearCoatIor]->planes.at(0).levels->at(0).data()[0], 1.5f);

    const Surface green{{0.1f, 0.3f, 0.1f}, {1, 1, 1}, {0.3f}, 0.04f}; // has less than no red in sRGB
    fitUniformSvbrdf(measure(green, 75), green.coat, {green.diffuse, green.specular, 0.3f, 0.04f},
                     color::defaultSrgbColorSpec(), svbrdf);
    // The negative red has to be stored as exactly zero.
    EXPECT_EQ(svbrdf.parameters[DiffuseColor]->planes[0].levels->front().data()[0], 0.0f);
}

} // namespace
} // namespace zel::fitting
