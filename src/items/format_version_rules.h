#pragma once

#include "container/node_classes.h"
#include "container/version.h"
#include "items/representation_item.h"

namespace zel::items {

/// The lowest format version that can hold the representation; unset when nothing below it decides.
container::Version computeMinimumRepresentationVersion(const container::ZelRepresentationNode& node);

} // namespace zel::items
