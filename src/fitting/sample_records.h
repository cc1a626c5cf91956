#pragma once

#include <cstdint>
#include <numeric>
#include <span>
#include <vector>

#include "brdf/vector3.h"

namespace zel::fitting {

/// What was seen from one direction under one light: reflectance times the cosine of the light. Normals are
/// along z.
struct BrdfSampleTuple
{
    brdf::Vector3 light;
    brdf::Vector3 view;
    std::vector<float> color; ///< of any number of channels, such as those of a spectrum
};
using BrdfSampleTuples = std::vector<BrdfSampleTuple>;

inline float meanOfChannels(std::span<const float> color)
{
    return std::accumulate(color.begin(), color.end(), 0.0f) / static_cast<float>(color.size());
}

/// A point of a lamp.
struct LightSample
{
    brdf::Vector3 direction;
    float weight = 1.0f;
};

/// Where a tube's light comes from, without a length for other lamps.
struct LineLight
{
    brdf::Vector3 start;
    brdf::Vector3 vector;
    float azimuth = 0.0f; ///< of the middle about the instrument's reference normal, in degrees

    brdf::Vector3 middle() const { return start + 0.5f * vector; }
};

/// An observation as fits use it: of a brightness, or of a colour.
struct BrdfSampleRecord
{
    brdf::Vector3 view;
    std::vector<LightSample> lights;
    std::vector<float> channels = {}; ///< one, or those of a colour
    float baseWeight = 1.0f;
    float weight = 1.0f; ///< the base weight times those of the weighting schemes

    uint32_t group = 0;        ///< of the samples that belong together
    float scalarValue = -1.0f; ///< the brightness that was measured beside a colour; -1 when there is none
    LineLight line = {};

    bool hasPointLight() const { return lights.size() <= 1; }
};

} // namespace zel::fitting
