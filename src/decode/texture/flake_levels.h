#pragma once

#include "base/progress_listener.h"
#include "color/color_transform.h"
#include "decode/carpaint2/car_paint.h"
#include "decode/texture/texture_entry.h"

namespace zel::decode {

/// The flakes' patches with their mip levels, a layer for each entry of the table. `conversion` may be null,
/// as may the listener. Throws std::runtime_error when a table repeats its patches without end.
TextureLevels<base::half> makeFlakeLevels(carpaint2::CarPaintFlakeData flakes,
                                          const color::ColorTransform* conversion, bool flips,
                                          base::ProgressListener* listener);

} // namespace zel::decode
