#pragma once

#include "decode/carpaint2/car_paint.h"
#include "decode/carpaint2/inner_directions.h"

namespace zel::decode::carpaint2 {

// The grey reflectance of each model, times the cosine of the light.

float evalCpa2CookTorrance(const CarPaintBRDF& paint, const InnerDirections& directions);
float evalCpa2Ggx(const CarPaintBRDF& paint, const InnerDirections& directions);

/// The paint's colour without its flakes, in the colour table's own channels.
void evalCpa2Brdf(const CarPaintBRDF& paint, const InnerDirections& directions, float scale, float* color);

} // namespace zel::decode::carpaint2
