/*
 * Computes how much a sample counts, as a product of weights that each judge one record with the
 * help of the context. The weights here keep no state between calls, so the light counts and the
 * largest ratio have to be in the context before computeWeight() runs.
 */
#include "fitting/sample_weights.h"

#include <algorithm>
#include <cmath>
#include <iostream>

#include "brdf/half_difference.h"

namespace zel::fitting {
namespace {

template <class Kind>
bool areSameKind(const BrdfSampleWeight& a, const BrdfSampleWeight& b)
{
    // target() is null unless the function holds exactly this type, so a lambda isn't even equal
    // to itself.
    const auto* own = a.target<Kind>();
    const auto* other = b.target<Kind>();
    return own && other && *own == *other;
}

} // namespace

bool areEqual(const BrdfSampleWeight& a, const BrdfSampleWeight& b)
{
    // A new type of weight has to join this list; until then, two equal ones count as different.
    return areSameKind<BrdfSampleWeightPointVsAreaLight>(a, b) ||
           areSameKind<BrdfSampleWeightPointLightCutOff>(a, b) ||
           areSameKind<BrdfSampleWeightThresholdViewAngle>(a, b) || areSameKind<BrdfSampleWeightLLS>(a, b);
}

float computeWeight(const BrdfSampleWeightingScheme& scheme, const BrdfSampleRecord& record,
                    const WeightingContext& context)
{
    double product = 1.0;
    for (const BrdfSampleWeight& weight : scheme)
        product *= weight(record, context);
    return static_cast<float>(product);
}

float BrdfSampleWeightPointVsAreaLight::operator()(const BrdfSampleRecord& record,
                                                   const WeightingContext& context) const
{
    if (context.numPointLights == 0 || context.numExtendedLights == 0)
        return 1.0f;
    const auto numAll = static_cast<double>(context.numPointLights + context.numExtendedLights);
    // With 100 point and 25 extended lights the roots are 1.118 and 2.236, and the weights 2/3 and
    // 4/3. The squared weight times the count is then 44.4 for both kinds.
    const auto point = static_cast<float>(std::sqrt(numAll / static_cast<double>(context.numPointLights)));
    const auto area = static_cast<float>(std::sqrt(numAll / static_cast<double>(context.numExtendedLights)));
    return (record.hasPointLight() ? point : area) * 2.0f / (point + area);
}

float BrdfSampleWeightPointLightCutOff::operator()(const BrdfSampleRecord& record,
                                                   const WeightingContext& context) const
{
    if (context.numExtendedLights == 0 || !record.hasPointLight())
        return 1.0f;
    const bool cutsValues = valueCutOff > 0.0f;
    if (record.channels.size() <= 1)
        return cutsValues && record.channels.front() > valueCutOff ? 0.0f : 1.0f;
    const bool cutsRatios = ratioCutOff > 0.0f;
    // For a colour, passing one of the two tests is enough. With cut-offs of 0.5 and 2 and a
    // largest ratio of 0.4, a brightness of 0.6 under a cosine of 0.8 isn't dim, but its 0.75 is
    // within 0.8, so it counts. A brightness of 0.7 gives 0.875 and doesn't.
    const bool isDim = cutsValues && valueCutOff >= record.scalarValue;
    const bool isLikeExtended = cutsRatios && ratioCutOff * context.largestExtendedRatio >=
                                                  record.scalarValue / record.lights.front().direction.z;
    return isDim || isLikeExtended || !(cutsValues || cutsRatios) ? 1.0f : 0.0f;
}

float BrdfSampleWeightThresholdViewAngle::operator()(const BrdfSampleRecord& record,
                                                     const WeightingContext&) const
{
    // A view exactly at the threshold is left out, but counts with `invert`.
    return (threshold > brdf::angleOf(record.view.z)) != invert ? 1.0f : 0.0f;
}

BrdfSampleWeightLLS::BrdfSampleWeightLLS(float thresholdAngle) : thresholdAngle_(thresholdAngle)
{
    constexpr float kLeast = 1.0f;
    constexpr float kMost = 90.0f;

    if (thresholdAngle < kLeast || thresholdAngle >= kMost)
        std::cout << "WARNING: BrdfSampleWeightLLS() received an out of range threshold angle ("
                  << thresholdAngle << ") that is clamped to a reasonable range [" << kLeast << "," << kMost
                  << "]!\n";
    thresholdAngle_ = std::clamp(thresholdAngle, kLeast, kMost);
}

float BrdfSampleWeightLLS::operator()(const BrdfSampleRecord& record, const WeightingContext&) const
{
    if (record.hasPointLight())
        return 1.0f;
    const brdf::Vector3 light = normalizeVector3(record.line.middle());
    const brdf::Vector3 half = normalizeVector3(light + record.view);
    // Solved for the angle, this keeps half vectors that tilt by less than twice the threshold. At
    // 30 degrees the right side is 0.667, so a tilt of 50 degrees (0.722) counts and one of 65
    // (0.639) doesn't.
    return 1.0f - brdf::angleOf(half.z) / brdf::kPi > (90.0f - thresholdAngle_) / 90.0f ? 1.0f : 0.0f;
}

} // namespace zel::fitting
