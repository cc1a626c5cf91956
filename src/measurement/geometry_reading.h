#pragma once

#include "measurement/geometry.h"

namespace zel::measurement {

/// What is newer is refused as a whole.
inline constexpr container::Version kHighestMeasurementVersion{1, 8, 0};

/// Throws std::runtime_error for a geometry that the library doesn't know.
Geometry readGeometry(const container::ZelMeasurementGeometryNode& node);

} // namespace zel::measurement
