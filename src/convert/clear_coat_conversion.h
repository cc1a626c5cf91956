#pragma once

#include "base/task_progress.h"
#include "items/representation_item.h"

namespace zel::convert {

/// Gives the representation a simpler coat, and what is below it other parameters, so that both together look
/// as before. The target is "CCNoRefract" or "CCSimpleNoRefract". False where the item can't be converted,
/// with a part of it converted.
bool convertClearCoat(items::ZelRepresentationItem& item, base::ClearCoatCompatibilityProfile target,
                      const base::TaskProgress& progress);

} // namespace zel::convert
