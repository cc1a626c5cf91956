#pragma once

#include "base/task_progress.h"
#include "convert/coated_item.h"

namespace zel::convert {

/// Turns the normals of the base to where they seem to point when they are seen through the bumps of a
/// refractive coat, which will not bend light any more. Throws std::runtime_error when a texture can't be
/// read.
void refractNormals(const CoatedItem& item, const base::TaskProgress& progress);

} // namespace zel::convert
