#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <vector>

#include "color/color_spec.h"

namespace zel::fitting {

/// Samples with the same key belong together.
using BrdfSampleKey = std::array<uint64_t, 2>;

/// Names one sample of a source.
struct BrdfSampleDescriptor
{
    enum Kind : uint32_t { MultiChannel = 2, Trichromatic = 3, SingleChannel = 4 };
    enum LightType : uint32_t { PointLight = 2, ExtendedLight = 3 };

    BrdfSampleKey key;
    std::array<uint64_t, 2> id;
    Kind kind;
    LightType lightType;

    /// The brightness that was measured for the same directions.
    BrdfSampleDescriptor companion() const { return {key, id, SingleChannel, lightType}; }
};

template <class Real>
using SourceVector = std::array<Real, 3>;

/// What a source tells of the lamp that lit a sample.
template <class Real>
struct LightSampleSet
{
    std::vector<SourceVector<Real>> directions;
    std::vector<Real> weights;
    std::vector<SourceVector<Real>> segment = {}; ///< the two ends of a line light
    SourceVector<Real> referenceNormal{0, 0, 1};
};

template <class Real>
struct SourceSample
{
    SourceVector<Real> view;
    LightSampleSet<Real> lights;
    std::vector<Real> values;
    Real scale = 1; ///< the sample's weight
};

/// Where fits find measured samples, in single or double precision.
template <class Real>
class BrdfSampleSource
{
public:
    virtual ~BrdfSampleSource() = default;

    virtual bool hasSample(const BrdfSampleDescriptor& descriptor) const = 0;
    virtual std::vector<Real> getValues(const BrdfSampleDescriptor& descriptor) const = 0;
    /// Of a trichromatic sample; null when it is unknown.
    virtual color::ColorSpecPointer getColorSpace(const BrdfSampleDescriptor& descriptor) const = 0;
    virtual SourceSample<Real> getSample(const BrdfSampleDescriptor& descriptor) const = 0;
    /// Whether the samples of the key count for the second range of roughnesses.
    virtual bool testKey(const BrdfSampleKey& key) const = 0;
};

} // namespace zel::fitting
