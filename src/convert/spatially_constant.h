#pragma once

#include "base/progress_listener.h"
#include "items/representation_item.h"

namespace zel::convert {

/// Whether the item has textures of a known size.
bool isSpatiallyVarying(const items::ZelItem& item);

/// Replaces each texture by one value. False, and nothing changed, where the item isn't of a kind that can be
/// converted. The listener may be null.
bool convertToSpatiallyConstant(items::ZelRepresentationItem& item, base::ProgressListener* listener);

/// Replaces the texels by the one that stands for all: their mean, but for parameters whose mean would mean
/// nothing. `alpha` weighs the texels of colours and numbers; it may be null.
void reduceResourceToConstant(items::Resource& resource, items::RepresentationParameter parameter,
                              const items::Resource* alpha);

} // namespace zel::convert
