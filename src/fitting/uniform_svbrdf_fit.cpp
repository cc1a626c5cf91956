#include "fitting/uniform_svbrdf_fit.h"

#include <algorithm>
#include <limits>
#include <span>
#include <stdexcept>

#include "base/logging.h"
#include "fitting/brdf_fitter.h"
#include "fitting/color_fitting_steps.h"
#include "fitting/delta_e_metric.h"
#include "fitting/lobe_search.h"
#include "fitting/model_presets.h"
#include "minimizer/normal_equations.h"

namespace zel::fitting {
namespace {

using base::TextureChannelWords;
using decode::RepresentationParameter;

std::wstring writeFloatVector(std::span<const float> values)
{
    base::LogText text;
    for (const float value : values)
        text << (text.text().empty() ? "[" : " ") << value;
    return values.empty() ? L"" : text.text() + L"]";
}

bool areFinite(std::initializer_list<float> values)
{
    return std::all_of(values.begin(), values.end(), [](float value) { return std::isfinite(value); });
}

bool isFinite(const BrdfSampleTuple& sample)
{
    const auto& [light, view, color] = sample;
    return areFinite({light.x, light.y, light.z, view.x, view.y, view.z, meanOfChannels(color)});
}

/// In a highlight that is seen so bright, a small error would outweigh all colours.
bool isGlaring(const BrdfSampleTuple& sample)
{
    constexpr float kBrightest = 10.0f;
    return meanOfChannels(sample.color) > kBrightest;
}

bool isFinite(const FittingData& data)
{
    return areFinite({meanOfChannels(data.diffuseColor), meanOfChannels(data.specularColor), data.lobe[0],
                      data.fresnel[0]});
}

/// Just inside the limits: on one of them a fit sees no way to go, and stays. NaN starts at the upper one.
float limitStart(float value, const brdf::Bounds& limits)
{
    return std::max(1.01f * limits.lower, std::min(0.99f * limits.upper, value));
}

FittingData makeStartValues(const SvbrdfFitStartValues& start)
{
    constexpr brdf::Bounds kF0{0.015f, 1.0f}; // of the model
    constexpr brdf::Bounds kScale{0.0f, 1.0f};

    FittingData data;
    data.lobe = {limitStart(start.roughness, brdf::kRoughnessRanges[0])};
    data.fresnel = {kF0.limit(start.f0)};
    data.diffuseColor.assign(start.diffuse.begin(), start.diffuse.end());
    for (const float channel : start.specular)
        data.specularColor.push_back(channel * data.fresnel[0]);
    data.diffuseScale = limitStart(meanOfChannels(data.diffuseColor), kScale);
    data.specularScale = limitStart(meanOfChannels(data.specularColor), kScale);
    return data;
}

/// None is below 0: a shader would subtract light there.
std::vector<float> convertColor(std::span<const float> color, const color::ColorTransform& transform)
{
    std::vector<float> converted(transform.getNumOutputChannels());
    transform.apply({color.data(), color.data() + color.size(), color.size()},
                    {converted.data(), converted.size()});
    for (float& channel : converted)
        channel = std::max(channel, 0.0f);
    return converted;
}

/// How much of the light a sample stands for, where samples lie evenly in the angles of half vector and
/// difference.
float getShareOfLight(const BrdfSampleRecord& sample)
{
    const brdf::Vector3 half = normalizeVector3(sample.lights.front().direction + sample.view);
    const float cosDifference = dotVector3(half, sample.view);
    const float sines = (1.0f - half.z * half.z) * (1.0f - cosDifference * cosDifference);
    return std::sqrt(std::max(sines, 0.0f)) * cosDifference * sample.view.z;
}

/// Finds the colours anew in those of the target, below the lobe that was found: a colour of the fit may lie
/// where the target has none, and would lose a channel there. The lobe reflects all light that the diffuse
/// colour leaves. Where its shape isn't that of the samples, another brightness may look closer, but then the
/// whole material would be darker or brighter.
void fitColorsOfTarget(const brdf::FittableBrdfModel& model, const std::vector<BrdfSampleRecord>& samples,
                       const color::ColorTransform& toTarget, FittingData& data)
{
    struct Channel
    {
        minimizer::TwoUnknownsSums<float> colors; ///< the diffuse and the specular one
        float light = 0.0f;
    };
    std::vector<Channel> channels(toTarget.getNumOutputChannels());
    float diffuseLight = 0.0f, specularLight = 0.0f; // of white
    const PackedSamples directions(model, samples, data);
    for (size_t i = 0; i < samples.size(); ++i) {
        const BrdfTerms terms = computeBrdfTerms(model, directions[i], data);
        const std::vector<float> color = convertColor(samples[i].channels, toTarget);
        const float share = getShareOfLight(samples[i]);
        // In the dark an error is seen most, and the diffuse colour shows alone: both count.
        const float slope = lightnessSlope(samples[i].channels[1]);
        const float weight = share * slope * slope * slope * slope;
        diffuseLight += share * terms.diffuse;
        specularLight += share * terms.specular;
        for (size_t c = 0; c < channels.size(); ++c) {
            channels[c].colors.add(terms.diffuse, terms.specular, color[c], weight);
            channels[c].light += share * color[c];
        }
    }

    data.diffuseColor.clear();
    data.specularColor.clear();
    for (const auto& [colors, light] : channels) {
        const float diffuse =
            std::min(colors.solveNonNegative().x, minimizer::solveOneUnknown(diffuseLight, light));
        data.diffuseColor.push_back(diffuse);
        data.specularColor.push_back(
            std::max(minimizer::solveOneUnknown(specularLight, light - diffuse * diffuseLight), 0.0f));
    }
}

/// The same reflectance for a model whose specular colour doesn't hold F0.
void separateF0(FittingData& data)
{
    data.fresnel[0] = std::clamp(data.fresnel[0], 0.005f, 1.0f);
    for (float& channel : data.specularColor)
        channel /= data.fresnel[0];
}

void storeValues(decode::Svbrdf& svbrdf, RepresentationParameter parameter, base::TextureChannel channel,
                 std::span<const float> values, const color::ColorSpecPointer& colorSpec = nullptr)
{
    auto levels = std::make_shared<items::MipChain>(1);
    levels->front().setSizeAndCopy({1, 1, 1, values.size()}, values.data());
    svbrdf.setParameterResource(parameter, {channel, colorSpec, {}, base::TextureOriginWords::BottomLeft},
                                std::move(levels), true);
}

void writeSvbrdfFitResultMaps(decode::Svbrdf& svbrdf, const FittingData& data, const FittingCoat& coat,
                              const color::ColorSpecPointer& target)
{
    using enum RepresentationParameter;

    const brdf::Vector3& normal = data.normal;
    ZEL_LOG(base::engineLogger, Debug, "Normal: " << normal.x << " " << normal.y << " " << normal.z);
    ZEL_LOG(base::engineLogger, Debug, "Lobe: " << writeFloatVector(data.lobe));
    ZEL_LOG(base::engineLogger, Debug, "Fresnel: " << writeFloatVector(data.fresnel));
    svbrdf.setBrdfModelInfo(brdfModelInfoFromPreset(kGgxPreset));
    svbrdf.setTargetColorSpec(target, false);
    storeValues(svbrdf, DiffuseNormal, TextureChannelWords::Normal, std::array{normal.x, normal.y, normal.z});
    storeValues(svbrdf, DiffuseColor, TextureChannelWords::Color, data.diffuseColor, target);
    storeValues(svbrdf, SpecularColor, TextureChannelWords::Color, data.specularColor, target);
    storeValues(svbrdf, SpecularLobes, TextureChannelWords::Lobe, data.lobe);
    storeValues(svbrdf, SpecularFresnel, TextureChannelWords::Fresnel, data.fresnel);
    if (coat.isVisible()) {
        ZEL_LOG(base::engineLogger, Debug, "ClearcoatIOR: " << coat.ior);
        storeValues(svbrdf, ClearCoatIor, TextureChannelWords::SpecularAmount, std::array{coat.ior});
        svbrdf.setClearcoatFilter(coat.spec());
    }
}

} // namespace

brdf::CoatingSpec FittingCoat::spec() const
{
    using enum base::TransmissionModelTypeWords::Value;

    brdf::CoatingSpec spec{};
    spec.transmissionModel = isRefractive ? RefractiveDirac : NonRefractiveDirac;
    if (isRefractive)
        spec.transmissionVariant = base::TransmissionModelVariantWords::NoSolidAngleCompression;
    spec.fresnelVariant = base::FresnelVariantWords::SimpleFresnel;
    return spec;
}

BrdfSampleTuples removeCoat(const BrdfSampleTuples& samples, const FittingCoat& coat)
{
    // Hardly any grazing light enters a coat. Divided by less, rounding errors would shine.
    constexpr float kLeastTransmission = 0.05f * 0.05f;

    if (!coat.isVisible())
        return samples;
    const brdf::CoatingSpec spec = coat.spec();
    const auto transmission =
        brdf::createClearCoatTransmissionModel(spec.transmissionModel, spec.transmissionVariant);
    BrdfSampleTuples below = samples;
    for (BrdfSampleTuple& sample : below) {
        const float transmitted =
            transmission->evaluate({0.0f, 0.0f, 1.0f}, coat.ior, sample.light, sample.view);
        for (float& channel : sample.color)
            channel /= std::max(transmitted, kLeastTransmission);
    }
    return below;
}

void fitUniformSvbrdf(const BrdfSampleTuples& samples, const FittingCoat& coat,
                      const SvbrdfFitStartValues& start, const color::ColorSpecPointer& target,
                      decode::Svbrdf& svbrdf)
{
    const auto toTarget = FittingColorSpace{target}.backwardTransform();
    if (!toTarget)
        throw std::runtime_error("fitted colours have no way to \"" + target->name() + "\"");
    BrdfSampleTuples below = removeCoat(samples, coat);
    std::erase_if(below, [](const BrdfSampleTuple& sample) { return !isFinite(sample); });
    BrdfInputSamples all;
    all.buildSpectralTuples(below);
    std::erase_if(below, isGlaring);
    if (below.empty())
        throw std::runtime_error("there are no finite samples to fit a material to");
    BrdfInputSamples input;
    input.buildSpectralTuples(below);

    // Its specular colour holds F0: the two can hardly be told apart before the fit is done.
    const auto model = makeModelFromPreset(kNormalizedGgxPreset);
    ZEL_LOG(base::engineLogger, Debug,
            "Start fitting: diffuse init=" << writeFloatVector(start.diffuse)
                                           << " ;specular init=" << writeFloatVector(start.specular));
    DeltaEMetric metric;
    FittingData data;
    float error = std::numeric_limits<float>::infinity();
    const auto consider = [&](BrdfFitter& fitter, FittingData candidate) {
        const float candidateError = fitter.fit(input, candidate);
        if (candidateError < error && isFinite(candidate)) {
            data = std::move(candidate);
            error = candidateError;
        }
    };
    SimpleSingleBrdfFitter fitter(*model, metric);
    consider(fitter, makeStartValues(start));
    // From a highlight that is far too bright or too sharp, or none at all, that fit doesn't find its way.
    BrdfFitter colorFitter;
    colorFitter.addStep(std::make_shared<ColorFittingStep>(*model, metric));
    colorFitter.addStep(std::make_shared<ComputeFittingErrorStep>(*model, metric));
    FittingData searched = searchLobe(*model, metric, all.brightnesses());
    searched.diffuseColor.assign(3, searched.diffuseScale);
    searched.specularColor.assign(3, searched.specularScale);
    consider(colorFitter, std::move(searched));
    ZEL_LOG(base::engineLogger, Debug, "Error: " << error);
    if (!std::isfinite(error))
        throw std::runtime_error("the fit of a material to its samples failed");
    fitColorsOfTarget(*model, all.colors(), *toTarget, data);
    separateF0(data);
    writeSvbrdfFitResultMaps(svbrdf, data, coat, target);
}

} // namespace zel::fitting
