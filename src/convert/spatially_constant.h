#pragma once

#include "base/progress_listener.h"
#include "items/representation_item.h"

namespace zel::convert {

/// Replaces each texture by one value. False where the item can't be converted, with a part of it converted.
/// The listener may be null.
bool convertToSpatiallyConstant(items::ZelRepresentationItem& item, base::ProgressListener* listener);

} // namespace zel::convert
