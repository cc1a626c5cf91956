#pragma once

#include "base/task_progress.h"
#include "convert/coated_item.h"

namespace zel::convert {

/// Gives the base other parameters, so that it looks below a coat that doesn't bend light as it does below
/// its own. For a simple coat over a layered base, these take in the colour of the coat, which then has none.
/// Throws std::runtime_error when a parameter can't be read.
void refitBase(CoatedItem& item, bool becomesSimple, const base::TaskProgress& progress);

} // namespace zel::convert
