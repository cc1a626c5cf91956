#pragma once

#include <optional>

#include "base/conversion_flags.h"
#include "items/compatibility_profiles.h"

namespace zel::items {

using CompatibilityProfileSet = base::SmartEnumSet<base::CompatibilityProfile>;
using ClearCoatProfileSet = base::SmartEnumSet<base::ClearCoatCompatibilityProfile>;

/// Conversions, and the profile that a representation has after them.
struct ConversionPlan
{
    base::ConversionSet conversions;
    CompatibilityProfileRecord result;
};

/// The conversions that bring a representation into profiles that a renderer takes, whatever their versions.
/// The result has no profile when none do.
ConversionPlan findCompatibleConversions(const CompatibilityProfileRecord& record,
                                         CompatibilityProfileSet baseProfiles,
                                         CompatibilityProfileSet coatingProfiles,
                                         ClearCoatProfileSet clearCoatProfiles);

/// Which of the allowed conversions apply. They are carried out in the order of their numbers.
ConversionPlan computeNeededConversions(const CompatibilityProfileRecord& record, base::ConversionSet allowed,
                                        std::optional<bool> spatiallyVarying);

} // namespace zel::items
