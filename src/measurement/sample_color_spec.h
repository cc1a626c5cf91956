#pragma once

#include <variant>
#include <vector>

#include "base/matrix3.h"
#include "color/color_spec.h"

namespace zel::measurement {

/// What the channels of measured values mean: spectra at these wavelengths in nanometres, colours that the
/// matrix turns into CIE XYZ with the white point E, or the response of a single sensor.
using SampleColorSpec = std::variant<std::vector<float>, base::Matrix3, color::SampledSpectrum>;

inline uint64_t getNumChannels(const SampleColorSpec& colorSpec)
{
    if (const auto* wavelengths = std::get_if<std::vector<float>>(&colorSpec))
        return wavelengths->size();
    return std::holds_alternative<base::Matrix3>(colorSpec) ? 3 : 1;
}

/// Throws std::runtime_error "unsupported sample color spec" for what isn't one of the three.
SampleColorSpec toSampleColorSpec(const color::ColorSpec& colorSpec);
color::ColorSpecPointer createColorSpec(const SampleColorSpec& colorSpec);

} // namespace zel::measurement
