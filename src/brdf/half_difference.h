#pragma once

#include <algorithm>
#include <cmath>
#include <utility>

#include "brdf/vector3.h"

namespace zel::brdf {

/// From 0 to pi whatever the cosine is: NaN counts as 1.
inline float angleOf(float cosine)
{
    return std::acos(std::max(-1.0f, std::min(1.0f, cosine)));
}

/// A pair of directions as tables of reflectances store them: the direction halfway between the two, and the
/// second one in the frame around that.
struct HalfDifference
{
    Vector3 half;
    Vector3 difference;
};

/// The frame's axes beside the half vector. The tangent lies in the plane of normal and half vector, and
/// points away from the normal; where the two are the same, any will do.
inline TangentFrame halfVectorTangents(const Vector3& half, const Vector3& normal)
{
    const float cosine = dotVector3(half, normal);
    Vector3 tangent;
    if (std::abs(cosine) <= 0.99999f)
        tangent = cosine * half - normal;
    else if (std::abs(half.x) <= std::abs(half.y))
        tangent = {0.0f, half.z, -half.y};
    else
        tangent = {-half.z, 0.0f, half.x};
    tangent = normalizeVector3(tangent);
    return {tangent, normalizeVector3(crossVector3(half, tangent))};
}

inline HalfDifference halfDifferenceFrame(const Vector3& first, const Vector3& second, const Vector3& normal)
{
    const Vector3 half = normalizeVector3(first + second);
    const auto [tangent, bitangent] = halfVectorTangents(half, normal);
    return {half, {dotVector3(second, tangent), dotVector3(second, bitangent), dotVector3(second, half)}};
}

/// The first and the second direction again.
inline std::pair<Vector3, Vector3> directionsFromHalfDifference(const HalfDifference& pair,
                                                                const Vector3& normal)
{
    const auto& [half, difference] = pair;
    const auto [tangent, bitangent] = halfVectorTangents(half, normal);
    const Vector3 second = difference.x * tangent + difference.y * bitangent + difference.z * half;
    return {reflectDirection(second, half), second};
}

} // namespace zel::brdf
