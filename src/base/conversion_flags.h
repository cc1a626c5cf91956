#pragma once

#include "base/enumerations.h"

namespace zel::base {

using ConversionSet = SmartEnumSet<RepresentationConversion>;

/// The conversions that a host allows by its flag word. Throws std::runtime_error for flags that don't exist
/// or that exclude each other.
ConversionSet conversionFlagsToSet(uint32_t flags);
/// Hosts neither ask for "SV_to_Uniform" nor hear of it: it has no flag.
uint32_t conversionSetToFlags(ConversionSet conversions);

} // namespace zel::base
