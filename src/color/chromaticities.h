#pragma once

#include <array>

#include "base/matrix3.h"

namespace zel::color {

/// CIE 1931 x and y.
struct Chromaticity
{
    float x, y;

    bool operator==(const Chromaticity&) const = default;
};

/// Red, green and blue.
using Primaries = std::array<Chromaticity, 3>;

struct ColorSpaceChromaticities
{
    Primaries primaries;
    Chromaticity whitePoint;

    bool operator==(const ColorSpaceChromaticities&) const = default;
};

inline constexpr Chromaticity kEqualEnergyWhitePoint = {1.0f / 3.0f, 1.0f / 3.0f};
inline constexpr Primaries kXyzPrimaries = {{{1, 0}, {0, 1}, {0, 0}}};
inline constexpr Primaries kSrgbPrimaries = {{{0.64f, 0.33f}, {0.30f, 0.60f}, {0.15f, 0.06f}}};
inline constexpr ColorSpaceChromaticities kXyzWithE = {kXyzPrimaries, kEqualEnergyWhitePoint};
inline constexpr ColorSpaceChromaticities kSrgbWithE = {kSrgbPrimaries, kEqualEnergyWhitePoint};

// Equal up to the rounding of published values, which have four decimals.
bool approxEqual(const Chromaticity& a, const Chromaticity& b);
bool approxEqual(const Primaries& a, const Primaries& b);
bool colorSpacesApproxEqual(const ColorSpaceChromaticities& a, const ColorSpaceChromaticities& b);

/// The matrix from the channels to CIE XYZ, where a unit value in all channels is the white point. Nine zeros
/// where there is none: the primaries lie on a line, the white point has no luminance, or a value isn't
/// finite.
base::Matrix3 rgbToXyzMatrix(const ColorSpaceChromaticities& space);
/// The inverse of rgbToXyzMatrix.
ColorSpaceChromaticities chromaticitiesFromXyzMatrix(const base::Matrix3& matrix);

} // namespace zel::color
