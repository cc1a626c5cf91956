#pragma once

#include <optional>

#include "items/compatibility_profiles.h"

namespace zel::items {

// What conversions do to the profile of a representation, so that nobody has to convert it to know.

/// Whether the representation may become one of a single colour. `spatiallyVarying` says whether it has
/// textures; unset when nobody has looked.
bool isUniformConvertible(const CompatibilityProfileRecord& record, std::optional<bool> spatiallyVarying);
/// Whether it has a coat that may become a thinner one.
bool isCoatingConvertible(const CompatibilityProfileRecord& record);
/// With the coat made `NoRefract` or `SimpleNoRefract`; as it is when the coat can't become that.
CompatibilityProfileRecord convertCoatingProfile(const CompatibilityProfileRecord& record,
                                                 base::ClearCoatCompatibilityProfile target);

} // namespace zel::items
