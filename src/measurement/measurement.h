#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "measurement/instrument.h"
#include "measurement/sample.h"

namespace zel::measurement {

/// What one instrument measured of a material at one time. Immutable once it is made.
struct Measurement
{
    std::wstring name;
    DevicePointer device;
    int64_t time = 0; ///< in units of 100 ns since 1970, UTC
    std::vector<SamplePointer> samples = {};

    /// Those that were taken in that geometry, or else the best of those whose geometries answer to its name.
    std::vector<SamplePointer> findSamplesByGeometry(const Geometry& geometry) const;
    /// The samples that show the material: those of the instrument's preview geometry where there are any.
    std::vector<SamplePointer> getPreviewSamples() const;
};

} // namespace zel::measurement
