#include "fitting/samples.h"

#include <algorithm>
#include <map>
#include <stdexcept>

namespace zel::fitting {

namespace {

using brdf::Vector3;

base::Matrix3 getTrichromaticTransformMatrix(const color::ColorSpec& from, const color::ColorSpec& to)
{
    const auto transform = from.createTransformTo(to);
    const auto matrix = transform ? transform->getTrichromaticMatrix() : std::nullopt;
    if (!matrix)
        throw std::runtime_error("not a trichromatic transform");
    return *matrix;
}

template <class Real>
Vector3 toVector3(const SourceVector<Real>& v)
{
    return {static_cast<float>(v[0]), static_cast<float>(v[1]), static_cast<float>(v[2])};
}

/// In degrees, from the normal of the surface towards the light's middle, seen along the reference normal.
float computeAzimuth(const Vector3& middle, const Vector3& referenceNormal)
{
    const auto project = [&](const Vector3& v) {
        return normalizeVector3(v - dotVector3(referenceNormal, v) * referenceNormal);
    };
    const Vector3 u = project(middle);
    const Vector3 v = project({0.0f, 0.0f, 1.0f});
    const float sign = dotVector3(crossVector3(v, referenceNormal), u) >= 0.0f ? 1.0f : -1.0f;
    return sign * std::acos(std::clamp(dotVector3(v, u), -1.0f, 1.0f)) * 180.0f * brdf::kInversePi;
}

template <class Real>
LineLight makeLineLight(const LightSampleSet<Real>& lights)
{
    if (lights.segment.size() != 2)
        return {};
    const auto& [start, end] = std::tie(lights.segment[0], lights.segment[1]);
    LineLight line{toVector3(start),
                   toVector3(SourceVector<Real>{end[0] - start[0], end[1] - start[1], end[2] - start[2]})};
    line.azimuth = computeAzimuth(line.middle(), toVector3(lights.referenceNormal));
    return line;
}

template <class Real>
BrdfSampleRecord makeRecord(const BrdfSampleSource<Real>& source, const BrdfSampleDescriptor& descriptor)
{
    const SourceSample<Real> sample = source.getSample(descriptor);
    const auto& lights = sample.lights;
    if (lights.directions.empty())
        throw std::runtime_error("insufficient number of light samples!");
    if (sample.values.empty())
        throw std::runtime_error("insufficient number of color channels!");
    const bool hasPointLight = descriptor.lightType == BrdfSampleDescriptor::PointLight;
    const bool hasOneChannel = descriptor.kind == BrdfSampleDescriptor::SingleChannel;
    if (lights.weights.size() != lights.directions.size() ||
        hasPointLight != (lights.directions.size() == 1) || sample.values.size() != (hasOneChannel ? 1u : 3u))
        throw std::runtime_error("a sample isn't what its descriptor says");

    BrdfSampleRecord record{.view = toVector3(sample.view),
                            .lights = {},
                            .channels = {sample.values.begin(), sample.values.end()},
                            .baseWeight = static_cast<float>(sample.scale),
                            .line = makeLineLight(lights)};
    for (size_t i = 0; i < lights.directions.size(); ++i)
        record.lights.push_back({toVector3(lights.directions[i]), static_cast<float>(lights.weights[i])});
    if (const auto companion = descriptor.companion(); !hasOneChannel && source.hasSample(companion))
        if (const std::vector<Real> values = source.getValues(companion); !values.empty())
            record.scalarValue = static_cast<float>(values.front());
    return record;
}

/// The largest brightness over the cosine of its light, of the samples that count.
float findLargestExtendedRatio(const std::vector<BrdfSampleRecord>& brightnesses)
{
    float largest = -std::numeric_limits<float>::infinity();
    for (const BrdfSampleRecord& record : brightnesses) {
        if (record.hasPointLight() || !(record.weight > 0.0f))
            continue;
        const Vector3 middle = record.line.middle();
        const float cosine = dotVector3(middle, middle) > 0.0f ? normalizeVector3(middle).z
                                                               : record.lights.front().direction.z;
        largest = std::max(largest, record.channels.front() / cosine);
    }
    return largest;
}

} // namespace

BrdfInputSamples::BrdfInputSamples(const SampleCutOffs& cutOffs, color::ColorSpecPointer colorSpec)
    : colorSpec_(std::move(colorSpec)), defaultScheme_{
                                            BrdfSampleWeightPointVsAreaLight{},
                                            BrdfSampleWeightPointLightCutOff{cutOffs.value, cutOffs.ratio}}
{
    if (cutOffs.llsThresholdAngle > 0.0f && cutOffs.llsThresholdAngle < 90.0f)
        defaultScheme_.push_back(BrdfSampleWeightLLS(cutOffs.llsThresholdAngle));
}

void BrdfInputSamples::clear()
{
    weightingScheme_.clear();
    brightnesses_.clear();
    colors_.clear();
    totals_ = {};
    majorityFlag_ = callerFlag_ = false;
}

void BrdfInputSamples::buildSpectralTuples(const BrdfSampleTuples& tuples)
{
    clear();
    totals_.numPointLights = 2 * tuples.size();
    for (const auto& [light, view, color] : tuples) {
        const float brightness = meanOfChannels(color);
        const BrdfSampleRecord record{
            .view = view, .lights = {{light}}, .channels = {brightness}, .scalarValue = brightness};
        brightnesses_.push_back(record);
        colors_.push_back(record);
        colors_.back().channels.assign(color.begin(), color.end());
    }
}

template <class Real>
void BrdfInputSamples::fillFromSource(const BrdfSampleSource<Real>& source,
                                      std::span<const BrdfSampleDescriptor> descriptors, bool callerFlag)
{
    clear();
    std::map<BrdfSampleKey, uint32_t> groups;
    for (const BrdfSampleDescriptor& descriptor : descriptors)
        groups.try_emplace(descriptor.key, static_cast<uint32_t>(groups.size()));
    const auto numTested =
        std::ranges::count_if(groups, [&](const auto& group) { return source.testKey(group.first); });
    majorityFlag_ = static_cast<size_t>(numTested) > groups.size() / 2;
    callerFlag_ = callerFlag;

    for (const BrdfSampleDescriptor& descriptor : descriptors) {
        const bool isColor = descriptor.kind == BrdfSampleDescriptor::Trichromatic;
        if (!isColor && descriptor.kind != BrdfSampleDescriptor::SingleChannel)
            continue;
        BrdfSampleRecord record = makeRecord(source, descriptor);
        record.group = groups[descriptor.key];
        if (isColor) {
            const color::ColorSpecPointer colorSpace = source.getColorSpace(descriptor);
            if (!colorSpace)
                throw std::runtime_error("no proper input colorspace set!");
            const std::vector<float>& stored = record.channels;
            const Xyz converted = base::multiplyVector3(
                {stored[0], stored[1], stored[2]}, getTrichromaticTransformMatrix(*colorSpace, *colorSpec_));
            record.channels.assign(converted.begin(), converted.end());
        }
        ++(record.hasPointLight() ? totals_.numPointLights : totals_.numExtendedLights);
        (isColor ? colors_ : brightnesses_).push_back(std::move(record));
    }
    for (auto* records : {&brightnesses_, &colors_})
        std::ranges::stable_partition(*records, &BrdfSampleRecord::hasPointLight);

    updateWeights();
    // What extended lights show bounds what point lights may: once the first weights tell which of them
    // count.
    const auto isExtended = std::not_fn(&BrdfSampleRecord::hasPointLight);
    if (std::ranges::any_of(brightnesses_, isExtended)) {
        totals_.largestExtendedRatio = findLargestExtendedRatio(brightnesses_);
        updateWeights();
    }
}

template void BrdfInputSamples::fillFromSource(const BrdfSampleSource<float>&,
                                               std::span<const BrdfSampleDescriptor>, bool);
template void BrdfInputSamples::fillFromSource(const BrdfSampleSource<double>&,
                                               std::span<const BrdfSampleDescriptor>, bool);

void BrdfInputSamples::setWeightingScheme(BrdfSampleWeightingScheme scheme)
{
    weightingScheme_ = std::move(scheme);
    updateWeights();
}

void BrdfInputSamples::updateWeights()
{
    for (auto* records : {&brightnesses_, &colors_})
        for (BrdfSampleRecord& record : *records)
            record.weight = computeWeight(defaultScheme_, record, totals_) * record.baseWeight *
                            computeWeight(weightingScheme_, record, totals_);
}

} // namespace zel::fitting
