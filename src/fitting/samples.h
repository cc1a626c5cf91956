#pragma once

#include <vector>

#include "brdf/vector3.h"
#include "fitting/delta_e_metric.h"

namespace zel::fitting {

/// What was seen from one direction under one light: reflectance times the cosine of the light. Normals are
/// along z.
struct BrdfSampleRecord
{
    brdf::Vector3 light;
    brdf::Vector3 view;
    Xyz color;
};

/// The brightness by which steps fit that know no colours.
constexpr float meanOfChannels(const Xyz& color)
{
    return (color[0] + color[1] + color[2]) / 3.0f;
}

/// What a fit is to reproduce.
using BrdfInputSamples = std::vector<BrdfSampleRecord>;

} // namespace zel::fitting
