/*
 * Fills two lists of records, brightnesses and colours, and gives the records their weights. Input
 * comes either as ready tuples, whose brightness is computed from the channels, or from a source
 * that is asked for each descriptor and checked against it. Both ways start with clear(), which
 * also drops the extra weighting scheme, so setWeightingScheme() belongs after them.
 * updateWeights() works from the light counts in context_, which must be complete by then.
 */
#include "fitting/samples.h"

#include <algorithm>
#include <map>
#include <numeric>
#include <stdexcept>

namespace zel::fitting {

namespace {

using brdf::Vector3;

constexpr char kDifferentChannels[] = "all tuples must have the same number of spectral samples";

template <class Real>
Vector3 toVector3(const SourceVector<Real>& v)
{
    return {static_cast<float>(v[0]), static_cast<float>(v[1]), static_cast<float>(v[2])};
}

/// In degrees, from the normal of the surface towards the light's middle, seen along the reference normal.
float computeAzimuth(const Vector3& middle, const Vector3& referenceNormal)
{
    const auto project = [&](const Vector3& v) {
        // Removes the part along the reference normal, which has to be of unit length. Neither
        // vector may be parallel to it, or nothing is left to normalize.
        return normalizeVector3(v - dotVector3(referenceNormal, v) * referenceNormal);
    };
    const Vector3 u = project(middle);
    const Vector3 v = project({0.0f, 0.0f, 1.0f});
    // With a reference normal along y, a middle at (-1, 0, 1) gives +45 degrees and one at (1, 0,
    // 1) gives -45.
    const float sign = dotVector3(crossVector3(v, referenceNormal), u) >= 0.0f ? 1.0f : -1.0f;
    // Rounding can push the dot product just past 1, where acos() would give NaN.
    return sign * std::acos(std::clamp(dotVector3(v, u), -1.0f, 1.0f)) * 180.0f * brdf::kInversePi;
}

template <class Real>
LineLight makeLineLight(const LightSampleSet<Real>& lights)
{
    if (lights.segment.size() != 2)
        return {};
    const auto& [start, end] = std::tie(lights.segment[0], lights.segment[1]);
    // The difference is taken in the source's own precision and only then narrowed to float.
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
    const auto lightType = lights.directions.size() == 1 ? BrdfSampleDescriptor::PointLight
                                                         : BrdfSampleDescriptor::ExtendedLight;
    const bool hasOneChannel = descriptor.kind == BrdfSampleDescriptor::SingleChannel;
    const bool hasThreeChannels = descriptor.kind == BrdfSampleDescriptor::Trichromatic;
    if (lights.weights.size() != lights.directions.size() || descriptor.lightType != lightType ||
        (hasOneChannel && sample.values.size() != 1) || (hasThreeChannels && sample.values.size() != 3))
        throw std::runtime_error("a sample isn't what its descriptor says");

    BrdfSampleRecord record{.view = toVector3(sample.view),
                            .lights = {},
                            .channels = {sample.values.begin(), sample.values.end()},
                            .baseWeight = static_cast<float>(sample.scale),
                            .line = makeLineLight(lights)};
    for (size_t i = 0; i < lights.directions.size(); ++i)
        record.lights.push_back({toVector3(lights.directions[i]), static_cast<float>(lights.weights[i])});
    // Without a companion, or with an empty one, scalarValue stays -1, which the cut-off weight
    // takes as dim whenever it has a value cut-off.
    if (const auto companion = descriptor.companion(); !hasOneChannel && source.hasSample(companion))
        if (const std::vector<Real> values = source.getValues(companion); !values.empty())
            record.scalarValue = static_cast<float>(values.front());
    return record;
}

/// From the colour space of the source.
template <class Real>
void convertTrichromaticSample(const BrdfSampleSource<Real>& source, const BrdfSampleDescriptor& descriptor,
                               const color::ColorSpec& target, std::vector<float>& channels)
{
    const color::ColorSpecPointer colorSpace = source.getColorSpace(descriptor);
    if (!colorSpace)
        throw std::runtime_error("no proper input colorspace set!");
    const Xyz converted = base::multiplyVector3({channels[0], channels[1], channels[2]},
                                                getTrichromaticTransformMatrix(*colorSpace, target));
    channels.assign(converted.begin(), converted.end());
}

/// The largest brightness over the cosine of its light, of the samples that count.
float findLargestExtendedRatio(const std::vector<BrdfSampleRecord>& brightnesses)
{
    // Stays at minus infinity when no extended sample counts; a ratio cut-off then finds no colour
    // like the extended ones.
    float largest = -std::numeric_limits<float>::infinity();
    for (const BrdfSampleRecord& record : brightnesses) {
        if (record.hasPointLight() || !(record.weight > 0.0f))
            continue;
        const Vector3 middle = record.line.middle();
        // Lights without a line have a zero middle, so their first direction stands in. A
        // brightness of 0.3 under a cosine of 0.6 gives 0.5.
        const float cosine = dotVector3(middle, middle) > 0.0f ? normalizeVector3(middle).z
                                                               : record.lights.front().direction.z;
        largest = std::max(largest, record.channels.front() / cosine);
    }
    return largest;
}

} // namespace

BrdfInputSamples::BrdfInputSamples(const SampleCutOffs& cutOffs, std::optional<FittingColorSpace> colorSpace,
                                   std::vector<float> channelWeights)
    : colorSpace_(std::move(colorSpace)),
      channelWeights_(std::move(channelWeights)), defaultScheme_{BrdfSampleWeightPointVsAreaLight{},
                                                                 BrdfSampleWeightPointLightCutOff{
                                                                     cutOffs.value, cutOffs.ratio}}
{
    // Angles of 0 or less, and of 90 or more, mean no such weight. One between 0 and 1 is added,
    // and raised to 1 by the weight's constructor.
    if (cutOffs.llsThresholdAngle > 0.0f && cutOffs.llsThresholdAngle < 90.0f)
        defaultScheme_.push_back(BrdfSampleWeightLLS(cutOffs.llsThresholdAngle));
}

size_t BrdfInputSamples::maxChannels() const
{
    // The first colour speaks for all, since both ways of filling refuse colours with differing
    // numbers of channels.
    return colors_.empty() ? 1 : colors_.front().channels.size();
}

float BrdfInputSamples::toScalar(std::span<const float> color) const
{
    if (channelWeights_.empty() || color.size() <= 1)
        return meanOfChannels(color);
    if (color.size() != channelWeights_.size())
        throw std::runtime_error("each channel needs a weight");
    // The weights are used as given, not divided by their sum: a colour of {0.5, 0.4, 0.3} with
    // weights of {0.2, 0.7, 0.1} gives 0.41, against a plain mean of 0.4.
    return std::inner_product(color.begin(), color.end(), channelWeights_.begin(), 0.0f);
}

std::vector<float> BrdfInputSamples::channelWeights() const
{
    const size_t numChannels = maxChannels();
    // Equal shares match the plain mean of toScalar(): four channels get 0.25 each.
    return channelWeights_.empty() || numChannels == 1
               ? std::vector(numChannels, 1.0f / static_cast<float>(numChannels))
               : channelWeights_;
}

void BrdfInputSamples::clear()
{
    weightingScheme_.clear();
    brightnesses_.clear();
    colors_.clear();
    // Puts the largest ratio back to infinity as well, which the first weights of the next filling
    // rely on.
    context_ = {};
    majorityFlag_ = callerFlag_ = false;
}

void BrdfInputSamples::buildSpectralTuples(const BrdfSampleTuples& tuples)
{
    clear();
    if (std::ranges::any_of(tuples, [&](const BrdfSampleTuple& tuple) {
            return tuple.color.size() != tuples.front().color.size();
        }))
        throw std::runtime_error(kDifferentChannels);
    for (const auto& [light, view, color] : tuples) {
        const float brightness = toScalar(color);
        const BrdfSampleRecord record{
            .view = view, .lights = {{light}}, .channels = {brightness}, .scalarValue = brightness};
        brightnesses_.push_back(record);
        if (color.size() > 1) {
            // A copy of the brightness record whose channels are then replaced, so both lists run
            // in the same order and scalarValue keeps the brightness.
            colors_.push_back(record);
            colors_.back().channels = color;
        }
    }
    // Each colour counts beside its brightness, as it does in fillFromSource(): 10 spectral tuples
    // make 20 point lights. The records keep their weight of 1 until a scheme is set.
    context_.numPointLights = brightnesses_.size() + colors_.size();
}

template <class Real>
void BrdfInputSamples::fillFromSource(const BrdfSampleSource<Real>& source,
                                      std::span<const BrdfSampleDescriptor> descriptors, bool callerFlag)
{
    clear();
    std::map<BrdfSampleKey, uint32_t> groups;
    // Numbers the keys in the order in which they first appear: A, B, A gives the groups 0, 1, 0.
    for (const BrdfSampleDescriptor& descriptor : descriptors)
        groups.try_emplace(descriptor.key, static_cast<uint32_t>(groups.size()));
    const auto numTested =
        std::ranges::count_if(groups, [&](const auto& group) { return source.testKey(group.first); });
    // More than half is needed: 2 of 3 groups are enough, 2 of 4 aren't.
    majorityFlag_ = static_cast<size_t>(numTested) > groups.size() / 2;
    callerFlag_ = callerFlag;

    for (const BrdfSampleDescriptor& descriptor : descriptors) {
        if (colorSpace_ && descriptor.kind == BrdfSampleDescriptor::MultiChannel)
            continue;
        BrdfSampleRecord record = makeRecord(source, descriptor);
        record.group = groups[descriptor.key];
        if (colorSpace_ && descriptor.kind == BrdfSampleDescriptor::Trichromatic)
            convertTrichromaticSample(source, descriptor, *colorSpace_->colorSpec, record.channels);
        const bool isColor = record.channels.size() > 1;
        if (isColor && !colors_.empty() && record.channels.size() != maxChannels())
            throw std::runtime_error(kDifferentChannels);
        ++(record.hasPointLight() ? context_.numPointLights : context_.numExtendedLights);
        (isColor ? colors_ : brightnesses_).push_back(std::move(record));
    }
    // Moves point lights to the front of each list and keeps the order within each kind.
    for (auto* records : {&brightnesses_, &colors_})
        std::ranges::stable_partition(*records, &BrdfSampleRecord::hasPointLight);

    // In this pass the largest ratio is still infinite, so the ratio cut-off rules out no colour
    // yet.
    updateWeights();
    // What extended lights show bounds what point lights may: once the first weights tell which of them
    // count.
    const auto isExtended = std::not_fn(&BrdfSampleRecord::hasPointLight);
    if (std::ranges::any_of(brightnesses_, isExtended)) {
        context_.largestExtendedRatio = findLargestExtendedRatio(brightnesses_);
        updateWeights();
    }
}

// The template is defined in this file, so each number type of a source needs its instantiation
// here.
template void BrdfInputSamples::fillFromSource(const BrdfSampleSource<float>&,
                                               std::span<const BrdfSampleDescriptor>, bool);
template void BrdfInputSamples::fillFromSource(const BrdfSampleSource<double>&,
                                               std::span<const BrdfSampleDescriptor>, bool);

void BrdfInputSamples::setWeightingScheme(BrdfSampleWeightingScheme scheme, const FittingData* data)
{
    // None of the weights that areEqual() recognizes reads context.data, so new data alone can't
    // change their result. A weight that does read it must not be recognized there, or this return
    // would keep outdated weights.
    if (std::ranges::equal(scheme, weightingScheme_, areEqual))
        return; // so are the samples' weights
    weightingScheme_ = std::move(scheme);
    updateWeights(data);
}

void BrdfInputSamples::updateWeights(const FittingData* data)
{
    // A copy, so that the pointer to the fit isn't kept after the call. The weights below start
    // from baseWeight and not from the last weight, so repeated updates don't pile up.
    WeightingContext context = context_;
    context.data = data;
    for (auto* records : {&brightnesses_, &colors_})
        for (BrdfSampleRecord& record : *records)
            record.weight = computeWeight(defaultScheme_, record, context) * record.baseWeight *
                            computeWeight(weightingScheme_, record, context);
}

} // namespace zel::fitting
