#pragma once

#include <functional>
#include <limits>
#include <vector>

#include "fitting/sample_records.h"

namespace zel::fitting {

struct FittingData;

/// What a weight may know beside the sample.
struct WeightingContext
{
    size_t numPointLights = 0;
    size_t numExtendedLights = 0;
    /// The largest brightness over the cosine of its light, seen under an extended one.
    float largestExtendedRatio = std::numeric_limits<float>::infinity();
    /// The fit so far, for the weights of its steps. Null for those of the samples.
    const FittingData* data = nullptr;
};

/// How much a sample counts in a fit, from 0 on.
using BrdfSampleWeight = std::function<float(const BrdfSampleRecord&, const WeightingContext&)>;
/// Whether both are the same one of the weights below. Nobody can tell that of other functions.
bool areEqual(const BrdfSampleWeight& a, const BrdfSampleWeight& b);

/// Their product counts; an empty one is 1.
using BrdfSampleWeightingScheme = std::vector<BrdfSampleWeight>;

float computeWeight(const BrdfSampleWeightingScheme& scheme, const BrdfSampleRecord& record,
                    const WeightingContext& context);

/// Gives the samples of point lights, and those of extended ones, the same say, however many there are.
struct BrdfSampleWeightPointVsAreaLight
{
    float operator()(const BrdfSampleRecord& record, const WeightingContext& context) const;
    bool operator==(const BrdfSampleWeightPointVsAreaLight&) const = default;
};

/// Beside extended lights, leaves out what point lights show too brightly. A cut-off of 0 is none.
struct BrdfSampleWeightPointLightCutOff
{
    float valueCutOff;
    float ratioCutOff; ///< in terms of what the extended lights show

    float operator()(const BrdfSampleRecord& record, const WeightingContext& context) const;
    bool operator==(const BrdfSampleWeightPointLightCutOff&) const = default;
};

/// Leaves out views from this angle to the normal on, or with `invert` those before it.
struct BrdfSampleWeightThresholdViewAngle
{
    float threshold; ///< in radians
    bool invert = false;

    float operator()(const BrdfSampleRecord& record, const WeightingContext& context) const;
    bool operator==(const BrdfSampleWeightThresholdViewAngle&) const = default;
};

/// Leaves out line lights whose highlight lies too far from the normal.
class BrdfSampleWeightLLS
{
public:
    /// In degrees from 1 to 90. Warns on standard output of an angle that it has to change.
    explicit BrdfSampleWeightLLS(float thresholdAngle);

    float operator()(const BrdfSampleRecord& record, const WeightingContext& context) const;
    bool operator==(const BrdfSampleWeightLLS&) const = default;

private:
    float thresholdAngle_;
};

} // namespace zel::fitting
