#pragma once

#include "brdf/clear_coat.h"
#include "brdf/half_difference.h"

namespace zel::decode::carpaint2 {

using brdf::angleOf;
using brdf::Vector3;

/// A clear coat at one place of the surface.
struct CoatPoint
{
    // In this order copies of the whole keep the normal together, which is read right after them.
    Vector3 normal{0.0f, 0.0f, 1.0f};
    float ior = 1.0f;
    const brdf::ClearCoatTransmissionModel* transmission = nullptr; ///< null without a coat
};

/// A pair of directions as the paint below the coat meets them, and the two angles by which its tables are
/// stored.
struct InnerDirections
{
    Vector3 light = {};
    Vector3 view = {};
    Vector3 half = {};
    float thetaF = 0.0f;
    float thetaI = 0.0f;
    float transmitted = 0.0f; ///< the share of light that crosses the coat both ways
};

inline InnerDirections enterCoat(const CoatPoint& coat, const Vector3& light, const Vector3& view)
{
    InnerDirections inner{.light = light, .view = view, .transmitted = 1.0f};
    if (coat.transmission && coat.ior > 1.0f)
        inner.transmitted = coat.transmission->evaluate(coat.normal, coat.ior, inner.light, inner.view);
    inner.half = normalizeVector3(inner.light + inner.view);
    inner.thetaF = angleOf(inner.half.z);
    inner.thetaI = angleOf(dotVector3(normalizeVector3(inner.light), inner.half));
    return inner;
}

} // namespace zel::decode::carpaint2
