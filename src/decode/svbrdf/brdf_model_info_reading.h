#pragma once

#include "brdf/brdf_model_info.h"
#include "items/representation_parts.h"

namespace zel::decode {

/// The reflectance model of the layer that holds the item. False, with a record, when the layer has none, or
/// one that the library doesn't know; `info` then holds what was read up to there.
bool readBrdfModelInfo(brdf::BrdfModelInfo& info, items::ZelRepresentationItem* item);

/// The specular part, as the rules of the format ask for it.
items::SpecularModel describeSpecularModel(const brdf::BrdfModelInfo& info);

} // namespace zel::decode
