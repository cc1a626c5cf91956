#include <limits>

#include <gtest/gtest.h>

#include "brdf/brdf_model_factory.h"
#include "brdf/directions.h"
#include "fitting/uniform_svbrdf_fit.h"

namespace zel::fitting {
namespace {

using decode::RepresentationParameter;

/// A uniform GGX surface, and how it reflects below a coat.
struct Surface
{
    Xyz diffuse;
    Xyz specular;
    std::vector<float> lobe;
    float f0;
    FittingCoat coat{};

    Xyz reflect(brdf::Vector3 light, brdf::Vector3 view) const
    {
        brdf::BrdfModelInfo info;
        info.model = base::SpecularModelTypeWords::GGX;
        info.hasFresnel = true;
        info.fresnelVariant = base::FresnelVariantWords::Schlick1994;
        info.numLobes = lobe.size() > 1 ? static_cast<int32_t>(lobe.size()) / 2 : 1;
        const auto model = brdf::createBrdfModelFromInfo(info);

        const brdf::CoatingSpec spec = coat.spec();
        const float transmitted =
            brdf::createClearCoatTransmissionModel(spec.transmissionModel, spec.transmissionVariant)
                ->evaluate({0, 0, 1}, coat.ior, light, view);
        brdf::TexelParameters texel;
        texel.diffuse = diffuse.data();
        texel.specular = specular.data();
        texel.lobe = lobe.data();
        texel.fresnel = &f0;
        Xyz color;
        model->evaluateBrdfTermsBatch(texel, light, view, color.data(), 3);
        for (float& channel : color)
            channel *= transmitted;
        return color;
    }
};

/// Samples of a surface, from all sides up to `largestAngle` from the normal.
BrdfInputSamples measure(const Surface& surface, double largestAngle)
{
    BrdfInputSamples samples;
    for (double light = 0; light <= largestAngle; light += 15)
        for (double view = 0; view <= largestAngle; view += 7.5)
            for (double around = 0; around <= 180; around += 30) {
                const brdf::Vector3 l = brdf::direction(light);
                const brdf::Vector3 v = brdf::direction(view, around);
                samples.push_back({l, v, surface.reflect(l, v)});
            }
    return samples;
}

Surface fit(const BrdfInputSamples& samples, const FittingCoat& coat, const SvbrdfFitStartValues& start)
{
    decode::Svbrdf svbrdf;
    fitUniformSvbrdf(samples, coat, start, color::defaultXyzColorSpec(), svbrdf);
    const auto texel = [&](RepresentationParameter parameter) {
        return svbrdf.parameters[parameter]->planes.at(0).levels->at(0).data();
    };
    const float* d = texel(RepresentationParameter::DiffuseColor);
    const float* s = texel(RepresentationParameter::SpecularColor);
    return {{d[0], d[1], d[2]},
            {s[0], s[1], s[2]},
            {texel(RepresentationParameter::SpecularLobes)[0]},
            texel(RepresentationParameter::SpecularFresnel)[0],
            coat};
}

/// The sum of the differences over the sum.
float difference(const BrdfInputSamples& a, const BrdfInputSamples& b)
{
    float differences = 0.0f;
    float sum = 0.0f;
    for (size_t i = 0; i < a.size(); ++i)
        for (int c = 0; c < 3; ++c) {
            differences += std::abs(a[i].color[c] - b[i].color[c]);
            sum += a[i].color[c];
        }
    return differences / sum;
}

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
            EXPECT_NEAR(fitted.diffuse[channel], diffuse, c.tolerance * diffuse + 1e-3f) << c.name;
            // Inside a coat no light grazes the surface, so F0 alone changes nothing that is seen.
            const float specular = c.surface.specular[channel] * c.surface.f0;
            EXPECT_NEAR(fitted.specular[channel] * fitted.f0, specular, c.tolerance * specular) << c.name;
        }
        EXPECT_TRUE(c.surface.specular == black ||
                    std::abs(fitted.lobe[0] / c.surface.lobe[0] - 1) < c.tolerance)
            << c.name << ": " << fitted.lobe[0];
    }
}

TEST(UniformSvbrdfFit, OneLobeReflectsLikeTheTwoThatItWasFittedTo)
{
    const Surface paint{
        {0.1f, 0.05f, 0.02f}, {0.8f, 0.5f, 0.4f}, {0.15f, 0.6f, 0.4f, 0.4f}, 0.3f, kRefractive};
    const Surface fitted =
        fit(measure(paint, 75), paint.coat, {paint.diffuse, paint.specular, paint.lobe[0], paint.f0});
    EXPECT_LT(difference(measure(paint, 60), measure(fitted, 60)), 0.03f);
}

TEST(UniformSvbrdfFit, LeavesOutSamplesThatNoSurfaceReflects)
{
    const Surface paint{{0.3f, 0.2f, 0.05f}, {0.5f, 0.6f, 0.7f}, {0.2f}, 0.3f, kRefractive};
    const SvbrdfFitStartValues start{paint.diffuse, paint.specular, 0.3f, paint.f0};
    const BrdfInputSamples good = measure(paint, 75);
    const Xyz expected = fit(good, paint.coat, start).diffuse;

    BrdfInputSamples bad(good.begin(), good.begin() + 3);
    bad[0].color[1] = std::numeric_limits<float>::quiet_NaN();
    bad[1].view.x = std::numeric_limits<float>::infinity();
    bad[2].color = {20, 20, 20};
    BrdfInputSamples mixed = bad;
    mixed.insert(mixed.end(), good.begin(), good.end());
    EXPECT_EQ(fit(mixed, paint.coat, start).diffuse, expected);
    EXPECT_THROW(fit(bad, paint.coat, start), std::runtime_error);
}

TEST(UniformSvbrdfFit, StoresOneTexelAParameterInTheColoursOfTheTarget)
{
    using enum RepresentationParameter;

    // White stays white in every space with the white point E.
    const Surface white{{0.5f, 0.5f, 0.5f}, {1, 1, 1}, {0.3f}, 0.04f, {1.0f, true}};
    decode::Svbrdf svbrdf;
    fitUniformSvbrdf(measure(white, 75), white.coat, {white.diffuse, white.specular, 0.3f, 0.04f},
                     color::defaultSrgbColorSpec(), svbrdf);
    EXPECT_EQ(svbrdf.modelInfo().fresnelVariant, base::FresnelVariantWords::Schlick1994);
    EXPECT_EQ(svbrdf.colorSpec(), color::defaultSrgbColorSpec());
    EXPECT_EQ(svbrdf.parameters[DiffuseColor]->colorSpec(), color::defaultSrgbColorSpec());
    EXPECT_FALSE(svbrdf.hasClearcoat());
    for (const auto parameter : {DiffuseNormal, DiffuseColor, SpecularColor, SpecularLobes, SpecularFresnel})
        EXPECT_EQ(svbrdf.parameters[parameter]->planes.at(0).levels->at(0).numPixels(), 1);
    const float* color = svbrdf.parameters[DiffuseColor]->planes[0].levels->front().data();
    for (int c = 0; c < 3; ++c)
        EXPECT_NEAR(color[c], 0.5f, 0.005f) << c;

    fitUniformSvbrdf(measure(white, 75), kRefractive, {white.diffuse, white.specular, 0.3f, 0.04f},
                     color::defaultSrgbColorSpec(), svbrdf);
    EXPECT_EQ(svbrdf.coatingSpec(), kRefractive.spec());
    EXPECT_EQ(svbrdf.parameters[ClearCoatIor]->planes.at(0).levels->at(0).data()[0], 1.5f);
}

} // namespace
} // namespace zel::fitting
