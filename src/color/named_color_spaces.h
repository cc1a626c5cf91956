#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "color/chromaticities.h"

namespace zel::color {

// Names such as "sRGB" for primaries, and "D65" or "E" for white points, in any case.
std::optional<Primaries> findPrimariesByName(std::string_view name);
std::optional<Chromaticity> findWhitePointByName(std::string_view name);

/// "sRGB,D65", or "sRGB" for the primaries with their own white point. Throws std::invalid_argument or
/// std::runtime_error for a text that names no colour space.
ColorSpaceChromaticities lookupColorSpace(std::string_view text);
/// "sRGB,D65" where both the primaries and the white point have a name.
std::optional<std::string> colorSpaceToString(const ColorSpaceChromaticities& space);

} // namespace zel::color
