#pragma once

#include "support/material_builder.h"

namespace zel::test {

/// How a directional light and a view are stored; by default lit from 45 degrees and seen from above.
struct TestGeometry
{
    std::vector<double> light = {0.70710678118654752, 0, 0.70710678118654752}, view = {0, 0, 1};
    uint32_t columns = 1, rows = 1;
    std::string_view standard = "", illumination = "M1_Daylight";
};

/// A material and its only measurement, as real files hold them:
///
///     ZelFileBuilder file;
///     MeasurementBuilder measurement(file);
///     measurement.addGeometry("45as45", {});
///     measurement.addSample("45as45", {.values = {0.5f, 0.25f, 0.125f}, .colorSpec = "sRGB,E"});
class MeasurementBuilder
{
public:
    explicit MeasurementBuilder(const ZelFileBuilder& file,
                                std::string_view deviceTypeKey = "MultiAngleDeviceSpec");

    const GroupBuilder& device() const { return device_; }
    const GroupBuilder& measurement() const { return measurement_; }
    /// One of the instrument's.
    GroupBuilder addGeometry(std::string_view name, const TestGeometry& geometry) const;
    GroupBuilder addSample(std::string_view geometry, const TestTexture& values,
                           std::string_view typeKey = "ReflectanceSample");

private:
    MaterialBuilder material_;
    GroupBuilder device_, measurement_;
    int numSamples_ = 0;
};

} // namespace zel::test
