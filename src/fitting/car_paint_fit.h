#pragma once

#include "color/color_spec.h"
#include "decode/carpaint2/car_paint.h"
#include "decode/svbrdf/svbrdf.h"
#include "measurement/measurement.h"

namespace zel::fitting {

/// Puts a GGX material into `svbrdf` that looks like what a multi-angle instrument saw of the paint, without
/// its flakes. The paint itself only tells where to begin. False, and nothing changed, for any other
/// instrument. Throws std::runtime_error when there is no fit.
bool fitSvbrdfToMeasurement(const measurement::Measurement& measurement,
                            const decode::carpaint2::CarPaintBRDF& paint,
                            const color::ColorSpecPointer& target, decode::Svbrdf& svbrdf);

} // namespace zel::fitting
