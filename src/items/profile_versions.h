#pragma once

#include "base/enumerations.h"
#include "items/representation_parts.h"

namespace zel::items {

/// The version of the profile that a representation needs, which says what optional parts it has beside the
/// models that the profile names. 0 when it isn't of the profile's form.
template <class Representation>
int32_t getProfileVersion(base::CompatibilityProfile profile,
                          const RepresentationParts<Representation>& parts,
                          base::ClearCoatCompatibilityProfile clearCoat);

extern template int32_t getProfileVersion(base::CompatibilityProfile, const NodeParts&,
                                          base::ClearCoatCompatibilityProfile);
extern template int32_t getProfileVersion(base::CompatibilityProfile, const ItemParts&,
                                          base::ClearCoatCompatibilityProfile);

} // namespace zel::items
