#pragma once

#include <span>

#include "fitting/brdf_sample_source.h"
#include "fitting/sample_weights.h"

namespace zel::fitting {

/// What the samples' own weights leave out, as sample_weights.h tells.
struct SampleCutOffs
{
    float value = 0.0f;
    float ratio = 0.0f;
    float llsThresholdAngle = -1.0f; ///< outside of (0, 90) there is none
};

/// What a fit is to reproduce: samples of brightness, and of colour. Samples of point lights come before
/// those of extended ones.
class BrdfInputSamples
{
public:
    explicit BrdfInputSamples(const SampleCutOffs& cutOffs = {},
                              color::ColorSpecPointer colorSpec = color::defaultXyzColorSpec());

    const std::vector<BrdfSampleRecord>& brightnesses() const { return brightnesses_; }
    const std::vector<BrdfSampleRecord>& colors() const { return colors_; }
    const color::ColorSpecPointer& colorSpec() const { return colorSpec_; }
    /// Whether most samples ask for the second range of roughnesses.
    bool majorityFlag() const { return majorityFlag_; }
    /// Whether fits keep the mean of the specular colour.
    bool callerFlag() const { return callerFlag_; }

    void clear();
    /// Replaces all samples: each tuple becomes one of brightness and one of colour.
    void buildSpectralTuples(const BrdfSampleTuples& tuples);
    /// Replaces all samples by those of a source, without any that have neither one nor three channels.
    /// Throws std::runtime_error when a sample has no light or no value, or no colour space that leads here.
    template <class Real>
    void fillFromSource(const BrdfSampleSource<Real>& source,
                        std::span<const BrdfSampleDescriptor> descriptors, bool callerFlag);

    /// The weights that are multiplied with the samples' own ones.
    const BrdfSampleWeightingScheme& getWeightingScheme() const { return weightingScheme_; }
    void setWeightingScheme(BrdfSampleWeightingScheme scheme);

private:
    void updateWeights();

    color::ColorSpecPointer colorSpec_;
    BrdfSampleWeightingScheme defaultScheme_;
    BrdfSampleWeightingScheme weightingScheme_;
    std::vector<BrdfSampleRecord> brightnesses_;
    std::vector<BrdfSampleRecord> colors_;
    SampleTotals totals_;
    bool majorityFlag_ = false;
    bool callerFlag_ = false;
};

} // namespace zel::fitting
