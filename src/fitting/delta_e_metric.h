#pragma once

#include <array>
#include <cmath>

namespace zel::fitting {

// Colours are compared as the eye sees them, in CIELAB.

/// Relative to a white of (1, 1, 1).
using Xyz = std::array<float, 3>;

/// L* of a brightness.
inline float lightness(float y)
{
    return y > 0.008856f ? 116.0f * std::cbrt(y) - 16.0f : 903.292f * y;
}
/// The slope of the line from the origin to the lightness: lightness(y) = lightnessSlope(y) * y.
inline float lightnessSlope(float y)
{
    return y > 0.008856f ? lightness(y) / y : 903.292f;
}

// a* = 500 / 116 (L(X) - L(Y)), b* = 200 / 116 (L(Y) - L(Z))
inline constexpr float kRedGreen = 4.3103447f;
inline constexpr float kYellowBlue = 1.7241379f;

/// a*, L* and b*.
inline Xyz toOpponentColor(const Xyz& color)
{
    const Xyz l = {lightness(color[0]), lightness(color[1]), lightness(color[2])};
    return {kRedGreen * (l[0] - l[1]), l[1], kYellowBlue * (l[1] - l[2])};
}

/// toOpponentColor as a matrix, one row a result. It is exact for `color` itself, and good enough near it for
/// least squares.
inline std::array<Xyz, 3> linearizeOpponentColor(const Xyz& color)
{
    const Xyz slope = {lightnessSlope(color[0]), lightnessSlope(color[1]), lightnessSlope(color[2])};
    return {{{kRedGreen * slope[0], -kRedGreen * slope[1], 0.0f},
             {0.0f, slope[1], 0.0f},
             {0.0f, kYellowBlue * slope[1], -kYellowBlue * slope[2]}}};
}

/// CIELAB of a colour relative to a white of (1/3, 1/3, 1/3), for fits that need no linear metric.
inline Xyz xyzToLab(const Xyz& color)
{
    const auto f = [](float t) {
        return t > 0.008856452f ? std::cbrt(t) : static_cast<float>(7.787037037037 * t) + 0.13793103f;
    };
    const Xyz l = {f(3.0f * color[0]), f(3.0f * color[1]), f(3.0f * color[2])};
    return {116.0f * l[1] - 16.0f, 500.0f * (l[0] - l[1]), 200.0f * (l[1] - l[2])};
}

} // namespace zel::fitting
