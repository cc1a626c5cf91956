#pragma once

#include <optional>
#include <span>

#include "fitting/brdf_sample_source.h"
#include "fitting/fitting_color_space.h"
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
    /// Samples come in `colorSpace`. Without one, sources may have colours with any number of channels, which
    /// stay as they are. Each channel adds its weight to a colour's brightness; without weights that is the
    /// mean.
    explicit BrdfInputSamples(const SampleCutOffs& cutOffs = {},
                              std::optional<FittingColorSpace> colorSpace = FittingColorSpace(),
                              std::vector<float> channelWeights = {});

    const std::vector<BrdfSampleRecord>& brightnesses() const { return brightnesses_; }
    const std::vector<BrdfSampleRecord>& colors() const { return colors_; }
    /// Of each colour; 1 when there are only samples of brightness.
    size_t maxChannels() const;
    /// Whether the colours are those that fits compare by default.
    bool hasDefaultColorSpace() const { return colorSpace_ && colorSpace_->isDefault(); }
    /// Whether most samples ask for the second range of roughnesses.
    bool majorityFlag() const { return majorityFlag_; }
    /// Whether fits keep the mean of the specular colour.
    bool callerFlag() const { return callerFlag_; }

    /// The brightness of a colour.
    float toScalar(std::span<const float> color) const;
    std::vector<float> channelWeights() const;

    void clear();
    /// Replaces all samples: each tuple becomes one of brightness and, with more than one channel, one of
    /// colour. Throws std::runtime_error when their numbers of channels differ.
    void buildSpectralTuples(const BrdfSampleTuples& tuples);
    /// Replaces all samples by those of a source; with a colour space, by its trichromatic ones and those of
    /// brightness. Throws std::runtime_error when a sample has no light or no value, another number of
    /// channels than the others, or no colour space that leads here.
    template <class Real>
    void fillFromSource(const BrdfSampleSource<Real>& source,
                        std::span<const BrdfSampleDescriptor> descriptors, bool callerFlag);

    /// The weights that are multiplied with the samples' own ones.
    const BrdfSampleWeightingScheme& getWeightingScheme() const { return weightingScheme_; }
    /// `data` is for weights that ask how the fit stands.
    void setWeightingScheme(BrdfSampleWeightingScheme scheme, const FittingData* data = nullptr);

private:
    void updateWeights(const FittingData* data = nullptr);

    std::optional<FittingColorSpace> colorSpace_;
    std::vector<float> channelWeights_;
    BrdfSampleWeightingScheme defaultScheme_;
    BrdfSampleWeightingScheme weightingScheme_;
    std::vector<BrdfSampleRecord> brightnesses_;
    std::vector<BrdfSampleRecord> colors_;
    WeightingContext context_;
    bool majorityFlag_ = false;
    bool callerFlag_ = false;
};

} // namespace zel::fitting
