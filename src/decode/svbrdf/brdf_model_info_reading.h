#pragma once

#include "brdf/brdf_model_info.h"
#include "items/representation_item.h"

namespace zel::decode {

/// The reflectance model of the layer that holds the item. False, with a record, when the layer has none, or
/// one that the library doesn't know; `info` then holds what was read up to there.
bool readBrdfModelInfo(brdf::BrdfModelInfo& info, items::ZelRepresentationItem* item);

} // namespace zel::decode
