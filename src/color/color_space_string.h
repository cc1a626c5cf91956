#pragma once

#include <optional>
#include <string_view>

#include "base/matrix3.h"
#include "color/chromaticities.h"

namespace zel::color {

/// A colour space of three channels, with their matrix to CIE XYZ.
struct TrichromaticDefinition
{
    base::Matrix3 matrix;
    ColorSpaceChromaticities chromaticities;
};

/// Reads "sRGB,E", "E, srgb" or "sRGB", which has the white point D65. Nothing when the text names no colour
/// space. Other words in it are refused when `strict`, and ignored with a warning otherwise.
std::optional<TrichromaticDefinition> parseColorSpaceString(std::string_view text, bool strict);

/// The sRGB primaries with the equal-energy white point.
const TrichromaticDefinition& defaultSrgbProjection();

} // namespace zel::color
