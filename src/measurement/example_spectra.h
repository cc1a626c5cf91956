#pragma once

#include <optional>
#include <span>

#include "color/spectrum.h"
#include "container/node_classes.h"

namespace zel::measurement {

/// What an instrument would see at a few places of the material, the same ones in each call. Nothing when no
/// CPU decoder takes the representation.
std::optional<color::SpectrumArray> computeExampleSpectra(container::ZelRepresentationNode& representation,
                                                          std::span<const float> wavelengths);

} // namespace zel::measurement
