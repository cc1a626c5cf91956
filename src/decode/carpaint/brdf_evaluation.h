#pragma once

#include <array>

#include "decode/carpaint/car_paint.h"

namespace zel::decode::carpaint {

/// The paint's grey reflectance below its coat, times the cosine of the light. Both directions are above the
/// surface.
float evalCpaBrdf(const CarPaintData& paint, const Vector3& light, const Vector3& view);

/// The first three channels of a table that has at least as many.
std::array<float, 3> interpolateCarPaintBrdfTable(const CarPaintBrdfTable& table, const Vector3& light,
                                                  const Vector3& view);

} // namespace zel::decode::carpaint
