#pragma once

#include <array>
#include <cmath>
#include <limits>
#include <optional>

namespace zel::base {

/// A 3 x 3 matrix M as files and hosts exchange it: row i, column j at 3i + j, applied to a row vector x as x
/// M. So the values 3c to 3c + 2 are what a unit value in channel c turns into.
using Matrix3 = std::array<float, 9>;

inline constexpr Matrix3 kIdentityMatrix3 = {1, 0, 0, 0, 1, 0, 0, 0, 1};

constexpr std::array<float, 3> multiplyVector3(const std::array<float, 3>& x, const Matrix3& m)
{
    return {x[0] * m[0] + x[1] * m[3] + x[2] * m[6], x[0] * m[1] + x[1] * m[4] + x[2] * m[7],
            x[0] * m[2] + x[1] * m[5] + x[2] * m[8]};
}

/// Applies `a`, then `b`.
constexpr Matrix3 multiplyMatrix3(const Matrix3& a, const Matrix3& b)
{
    Matrix3 product{};
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j)
            product[3 * i + j] = a[3 * i] * b[j] + a[3 * i + 1] * b[3 + j] + a[3 * i + 2] * b[6 + j];
    return product;
}

/// Nothing when the determinant isn't finite or its magnitude is at most `threshold`.
inline std::optional<Matrix3> computeInverse3WithCheck(const Matrix3& m, float threshold)
{
    const Matrix3 adjugate = {
        m[4] * m[8] - m[5] * m[7], m[2] * m[7] - m[1] * m[8], m[1] * m[5] - m[2] * m[4],
        m[5] * m[6] - m[3] * m[8], m[0] * m[8] - m[2] * m[6], m[2] * m[3] - m[0] * m[5],
        m[3] * m[7] - m[4] * m[6], m[1] * m[6] - m[0] * m[7], m[0] * m[4] - m[1] * m[3]};
    const float determinant = m[0] * adjugate[0] + m[1] * adjugate[3] + m[2] * adjugate[6];
    if (!std::isfinite(determinant) || std::abs(determinant) <= threshold)
        return std::nullopt;
    Matrix3 inverse;
    for (int i = 0; i < 9; ++i)
        inverse[i] = adjugate[i] / determinant;
    return inverse;
}

/// Nine zeros for a matrix that has no inverse.
inline Matrix3 invertMatrix3WithCheck(const Matrix3& m)
{
    return computeInverse3WithCheck(m, std::numeric_limits<float>::epsilon()).value_or(Matrix3{});
}

} // namespace zel::base
