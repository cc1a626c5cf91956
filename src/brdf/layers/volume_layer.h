#pragma once

#include <string>

#include "brdf/layers/layered_representation.h"
#include "items/uniform_color.h"

namespace zel::brdf {

/// A medium that absorbs and scatters light, the same everywhere, and the coat above it.
struct VolumeLayer
{
    double ior = 1.0; ///< of the medium and of its coat
    items::UniformColor absorption{color::defaultXyzColorSpec(), 0.0f};
    items::UniformColor scattering{color::defaultXyzColorSpec(), 0.0f};
    /// The mean cosine of the angle by which light is scattered.
    double phaseFunctionAsymmetry = 0.0;
    std::string phaseFunction = "HenyeyGreenstein"; ///< empty where the file names none

    CoatingSpec coatingSpec{
        base::TransmissionModelType::RefractiveDirac, {}, {}, {}, base::FresnelVariant::SimpleFresnel};
    /// What the coat has of them, as its texture cache hands them out. Its IOR is the one above, and what it
    /// reflects inside doesn't reach a volume.
    CoatResources coat = {};
};

/// Throws std::runtime_error with the reason for a refusal.
VolumeLayer loadVolumeLayer(const LayeredRepresentation& stack);

} // namespace zel::brdf
