/*
 * Makes samples of a surface whose parameters are known, and reads back what a fit has stored. A
 * Surface goes through measure, which asks its reflect for a grid of directions. Once a fit has
 * filled a Svbrdf, readSurface turns the texel into a Surface again, which can be compared by its
 * parameters or, through measure and difference, by what it reflects.
 */
#pragma once

#include "brdf/brdf_model_factory.h"
#include "brdf/directions.h"
#include "fitting/uniform_svbrdf_fit.h"

namespace zel::fitting {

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
        // A single value is one lobe; otherwise two values count as one, so {0.2} gives 1 and
        // {0.15, 0.6, 0.4, 0.4} gives 4 / 2 = 2.
        info.numLobes = lobe.size() > 1 ? static_cast<int32_t>(lobe.size()) / 2 : 1;
        const auto model = brdf::createBrdfModelFromInfo(info);

        const brdf::CoatingSpec spec = coat.spec();
        const float transmitted =
            brdf::createClearCoatTransmissionModel(spec.transmissionModel, spec.transmissionVariant)
                ->evaluate({0, 0, 1}, coat.ior, light, view);
        // The texel borrows pointers to members of this surface, so it must not outlive the call.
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

/// Samples of anything that reflects, in any number of channels, from all sides up to `largestAngle` from the
/// normal.
template <class Reflector>
BrdfSampleTuples measure(const Reflector& surface, double largestAngle)
{
    BrdfSampleTuples samples;
    // The steps are exact in binary, so the last angle is included: 75 gives 6 lights x 11 views x
    // 7 turns = 462 samples. The light keeps one azimuth while the view turns half way round.
    for (double light = 0; light <= largestAngle; light += 15)
        for (double view = 0; view <= largestAngle; view += 7.5)
            for (double around = 0; around <= 180; around += 30) {
                const brdf::Vector3 l = brdf::direction(light);
                const brdf::Vector3 v = brdf::direction(view, around);
                const auto color = surface.reflect(l, v);
                samples.push_back({l, v, {color.begin(), color.end()}});
            }
    return samples;
}

/// The texel that a fit has stored.
inline Surface readSurface(const decode::Svbrdf& svbrdf, const FittingCoat& coat)
{
    using enum decode::RepresentationParameter;

    const auto texel = [&](decode::RepresentationParameter parameter) {
        return svbrdf.parameters[parameter]->planes.at(0).levels->at(0).data();
    };
    const float* d = texel(DiffuseColor);
    const float* s = texel(SpecularColor);
    return {
        {d[0], d[1], d[2]}, {s[0], s[1], s[2]}, {texel(SpecularLobes)[0]}, texel(SpecularFresnel)[0], coat};
}

/// The sum of the differences over the sum.
inline float difference(const BrdfSampleTuples& a, const BrdfSampleTuples& b)
{
    float differences = 0.0f;
    float sum = 0.0f;
    // Samples are paired by index, so both sides must come from the same grid. Dividing by the sum
    // of `a` alone makes the result relative to `a`, which must not be black: {1, 3} against {1.1,
    // 2.8} gives 0.3 / 4 = 0.075.
    for (size_t i = 0; i < a.size(); ++i)
        for (size_t c = 0; c < a[i].color.size(); ++c) {
            differences += std::abs(a[i].color[c] - b[i].color[c]);
            sum += a[i].color[c];
        }
    return differences / sum;
}

} // namespace zel::fitting
