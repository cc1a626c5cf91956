#pragma once

#include <optional>

#include "brdf/brdf_model_info.h"
#include "items/representation_item.h"

namespace zel::decode {

/// The reflectance model of the layer that holds the item. False, with a record, when the layer has none that
/// the library knows; the rest of the description is filled all the same.
bool readBrdfModelInfo(brdf::BrdfModelInfo& info, items::ZelRepresentationItem* item);

} // namespace zel::decode
