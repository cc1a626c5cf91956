/*
 * Converts between chromaticities and the 3x3 matrices that lead to CIE XYZ. A matrix holds one
 * primary per row, so channels multiply it as a row vector from the left. The tolerant comparison
 * also serves the matrix builder, which uses it to give an equal-energy white point exact ones
 * instead of rounded quotients.
 */
#include "color/chromaticities.h"

#include <algorithm>
#include <cmath>

namespace zel::color {

namespace {

Chromaticity chromaticityOf(float x, float y, float z)
{
    const float sum = x + y + z;
    // Black has no chromaticity; (0, 0) avoids the division by zero.
    return sum == 0.0f ? Chromaticity{0, 0} : Chromaticity{x / sum, y / sum};
}

} // namespace

bool approxEqual(const Chromaticity& a, const Chromaticity& b)
{
    // Half a unit of the fourth decimal: 0.3127 matches 0.31274 but not 0.3128.
    constexpr float kTolerance = 5e-5f;
    return std::abs(a.x - b.x) < kTolerance && std::abs(a.y - b.y) < kTolerance;
}

bool approxEqual(const Primaries& a, const Primaries& b)
{
    return approxEqual(a[0], b[0]) && approxEqual(a[1], b[1]) && approxEqual(a[2], b[2]);
}

bool colorSpacesApproxEqual(const ColorSpaceChromaticities& a, const ColorSpaceChromaticities& b)
{
    return approxEqual(a.primaries, b.primaries) && approxEqual(a.whitePoint, b.whitePoint);
}

base::Matrix3 rgbToXyzMatrix(const ColorSpaceChromaticities& space)
{
    const auto [xw, yw] = space.whitePoint;
    const bool isEqualEnergy = approxEqual(space.whitePoint, kEqualEnergyWhitePoint);
    if (isEqualEnergy && approxEqual(space.primaries, kXyzPrimaries))
        return base::kIdentityMatrix3;

    // Row c is primary c at X + Y + Z = 1, since a primary may have no luminance. Its scale makes the sum of
    // the rows the white point at Y = 1.
    base::Matrix3 matrix;
    for (int c = 0; c < 3; ++c) {
        const auto [x, y] = space.primaries[c];
        matrix[3 * c] = x;
        matrix[3 * c + 1] = y;
        matrix[3 * c + 2] = 1.0f - x - y;
    }
    // XYZ of the white point at Y = 1: (0.3127, 0.3290) gives about (0.9505, 1, 1.0891).
    const std::array<float, 3> white =
        isEqualEnergy ? std::array{1.0f, 1.0f, 1.0f} : std::array{xw / yw, 1.0f, (1.0f - xw - yw) / yw};
    const std::array<float, 3> scales = base::multiplyVector3(white, base::invertMatrix3WithCheck(matrix));
    // i / 3 is the row, so each primary is scaled as a whole and keeps its chromaticity.
    for (int i = 0; i < 9; ++i)
        matrix[i] *= scales[i / 3];
    // A single infinite or NaN entry, as from a yw of 0, clears the whole matrix.
    return std::ranges::all_of(matrix, [](float value) { return std::isfinite(value); }) ? matrix
                                                                                         : base::Matrix3{};
}

ColorSpaceChromaticities chromaticitiesFromXyzMatrix(const base::Matrix3& m)
{
    // The sum of the rows is the XYZ of the channels (1, 1, 1), hence the white point.
    return {{chromaticityOf(m[0], m[1], m[2]), chromaticityOf(m[3], m[4], m[5]),
             chromaticityOf(m[6], m[7], m[8])},
            chromaticityOf(m[0] + m[3] + m[6], m[1] + m[4] + m[7], m[2] + m[5] + m[8])};
}

} // namespace zel::color
