#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>

#include "items/resource.h"
#include "measurement/geometry.h"
#include "measurement/sample_color_spec.h"
#include "measurement/transform_cache.h"

namespace zel::measurement {

/// What an instrument saw in one geometry. Immutable once it is made, and shared.
struct Sample
{
    enum class Kind { Reflectance, Transmittance, Gloss };

    Kind kind;
    GeometryPointer geometry;
    SampleColorSpec colorSpec;
    items::TexturePointer values; ///< a pixel for each position, from the top left one on
    std::optional<std::wstring> name = {};
    TransformCache toColorSpaces = {}, toWavelengths = {}; ///< for findTransform

    /// The measured channels at one position. Throws std::out_of_range where there is none, and
    /// std::runtime_error where the file has fewer channels than the specification.
    std::span<const float> getValue(uint64_t row, uint64_t column) const
    {
        const uint64_t numChannels = getNumChannels(colorSpec);
        if (row >= values->height() || column >= values->width() || values->channels() < numChannels)
            refuseValue(row, column);
        return {values->pixel(column, row), numChannels};
    }
    /// What a value is multiplied by to become a reflectance factor. Throws std::runtime_error where the
    /// light doesn't reach the sample's face.
    float getReflectanceFactorScale() const;

    /// Whether the channels are those of a spectrum or of a colour, and not the response of a sensor.
    bool isColor() const { return !std::holds_alternative<color::SampledSpectrum>(colorSpec); }

    [[noreturn]] void refuseValue(uint64_t row, uint64_t column) const; ///< for getValue
};

using SamplePointer = std::shared_ptr<const Sample>;

} // namespace zel::measurement
