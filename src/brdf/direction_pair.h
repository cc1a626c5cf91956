#pragma once

#include <algorithm>

#include "brdf/vector3.h"

namespace zel::brdf {

/// Directions in the tangent plane of an anisotropic lobe: x along the axis of the first roughness, y along
/// that of the second. The two axes and the normal are right-handed.
struct TangentCoordinates
{
    float lightX, lightY;
    float viewX, viewY;
    float halfX, halfY;
};

TangentCoordinates projectOntoTangents(const Vector3& normal, float rotation, const Vector3& light,
                                       const Vector3& view, const Vector3& half);

/// A light and a view direction over one texel, with all that lobes ask of them. It depends on no lobe
/// parameter, so one pair serves any number of them.
struct DirectionPair
{
    Vector3 normal;
    Vector3 light;
    Vector3 view;
    Vector3 half;      ///< unit length; zero for opposite directions
    float halfLength2; ///< |light + view|^2
    float rotation;    ///< of an anisotropic lobe's axes; a positive angle turns the first towards -y

    float cosLight;    ///< normal . light, at least 0
    float cosView;     ///< normal . view
    float cosHalf;     ///< normal . half
    float cosViewHalf; ///< view . half

    TangentCoordinates tangent; ///< only for anisotropic models
};

/// For directions of unit length. What a lobe doesn't ask for, the compiler leaves out with its division.
inline DirectionPair makeDirectionPair(const Vector3& normal, float rotation, const Vector3& light,
                                       const Vector3& view, bool isAnisotropic)
{
    const Vector3 sum = light + view;
    const float length2 = dotVector3(sum, sum);
    const float length = std::sqrt(length2);
    const float inverse = length == 0.0f ? 0.0f : 1.0f / length;
    const Vector3 half = inverse * sum;
    const float cosLight = dotVector3(normal, light);
    const float cosView = dotVector3(normal, view);
    return {.normal = normal,
            .light = light,
            .view = view,
            .half = half,
            .halfLength2 = length2,
            .rotation = rotation,
            .cosLight = std::max(0.0f, cosLight),
            .cosView = cosView,
            .cosHalf = (cosLight + cosView) * inverse,
            .cosViewHalf = 0.5f * length,
            .tangent = isAnisotropic ? projectOntoTangents(normal, rotation, light, view, half)
                                     : TangentCoordinates{}};
}

/// sin^2 of the angle between normal and half vector. It comes from the part of the half vector across the
/// normal, since 1 - cos^2 loses the small angles that decide narrow lobes.
inline float squaredHalfSine(const DirectionPair& pair)
{
    const Vector3 across = pair.half - pair.cosHalf * pair.normal;
    return dotVector3(across, across);
}

} // namespace zel::brdf
