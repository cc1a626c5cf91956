#pragma once

#include "base/progress.h"
#include "color/color_spec.h"
#include "decode/carpaint2/car_paint.h"
#include "decode/cpu/cpa2_cpu.h"
#include "decode/svbrdf/svbrdf.h"
#include "measurement/measurement.h"

namespace zel::fitting {

/// Puts a GGX material into `svbrdf` that looks like what a multi-angle instrument saw of the paint, without
/// its flakes. The paint itself only tells where to begin. False, and nothing changed, for any other
/// instrument. Throws std::runtime_error when there is no fit.
bool fitSvbrdfToMeasurement(const measurement::Measurement& measurement,
                            const decode::carpaint2::CarPaintBRDF& paint,
                            const color::ColorSpecPointer& target, decode::Svbrdf& svbrdf);

/// The same for a paint that nobody has measured: an instrument is simulated on the decoder, whose flakes are
/// switched off for good, and the listener hears of that. False, and nothing changed, when it cancels.
bool fitSvbrdfToCarPaint(decode::Cpa2CPU& decoder, const color::ColorSpecPointer& target,
                         decode::Svbrdf& svbrdf, const base::Progress& progress);

} // namespace zel::fitting
