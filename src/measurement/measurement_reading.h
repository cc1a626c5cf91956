#pragma once

#include <variant>

#include "container/node_classes.h"
#include "measurement/measurement.h"

namespace zel::measurement {

/// A measurement that the library can't represent. Hosts list it by its name all the same.
struct UnsupportedMeasurement
{
    std::wstring name;
    std::string reason;
};

using AnyMeasurement = std::variant<Measurement, UnsupportedMeasurement>;

/// One sample or geometry that can't be read makes the whole measurement unsupported.
AnyMeasurement readMeasurement(const container::ZelMeasurementNode& node);

} // namespace zel::measurement
