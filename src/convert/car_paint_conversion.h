#pragma once

#include <memory>

#include "base/progress_listener.h"
#include "items/representation_item.h"

namespace zel::convert {

/// A GGX material that looks like the paint without its flakes, below the same clear coat. Null where the
/// item can't be converted. The listener may be null. A saturated paint loses what would be below 0 in the
/// colours of the host; without any, or for spectra, in those of sRGB.
std::unique_ptr<items::ZelRepresentationItem>
convertCarPaint2ToGgx(items::ZelRepresentationItem& item, base::ProgressListener* listener,
                      const color::ColorSpecPointer& ofHost = nullptr);

} // namespace zel::convert
