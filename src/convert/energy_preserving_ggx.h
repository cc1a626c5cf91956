#pragma once

#include "base/progress_listener.h"
#include "items/representation_item.h"

namespace zel::convert {

// Between the GGX model and the one that also reflects what light loses between the facets. Both convert the
// item in place, and answer false where they can't, with a part of it converted. The listener may be null.

bool convertGgxToEpGgx(items::ZelRepresentationItem& item, base::ProgressListener* listener);
bool convertEpGgxToGgx(items::ZelRepresentationItem& item, base::ProgressListener* listener);

} // namespace zel::convert
