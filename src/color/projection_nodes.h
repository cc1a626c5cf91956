#pragma once

#include <optional>

#include "color/spectral_projection.h"
#include "container/node_classes.h"

namespace zel::color {

/// The projection that a colour-specification node describes. What contradicts itself or is incomplete is
/// ignored, and what has no meaning gives an invalid projection; both are logged. `xyzMatrix` leads from the
/// channels to XYZ, if the node has such a matrix.
ProjectionPointer readProjectionFromNode(const container::ZelColorSpecNode& node,
                                         const std::optional<base::Matrix3>& xyzMatrix);

/// Whether all of it was written. A matrix that doesn't follow from chromaticities isn't part of it.
bool writeProjectionToNode(const SpectralProjectionSpec& projection, container::ZelColorSpecNode& node);

} // namespace zel::color
