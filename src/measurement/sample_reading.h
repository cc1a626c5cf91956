#pragma once

#include "container/node_classes.h"
#include "measurement/sample.h"

namespace zel::measurement {

/// Throws std::runtime_error for a sample that the library doesn't know.
Sample readSample(const container::ZelMeasurementSampleNode& node, GeometryPointer geometry);

} // namespace zel::measurement
