#pragma once

#include "base/progress_listener.h"
#include "items/representation_item.h"

namespace zel::convert {

// Between the GGX model and the one that also reflects what light loses between the facets. Both convert the
// item in place, and answer false where they can't, with a part of it converted. The listener may be null.

/// `approximated` is set when the result looks different: colours had to change their specification, or more
/// than a hundredth of the texels had more light than an energy-preserving material can give back.
bool convertGgxToEpGgx(items::ZelRepresentationItem& item, base::ProgressListener* listener,
                       bool* approximated = nullptr);
bool convertEpGgxToGgx(items::ZelRepresentationItem& item, base::ProgressListener* listener);

} // namespace zel::convert
