#pragma once

#include <array>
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

/// The highest version of each profile that a renderer draws; 0 for those that it doesn't.
using ProfileVersions = std::array<int32_t, base::CompatibilityProfile::count>;

/// What a renderer draws.
struct RendererProfiles
{
    ProfileVersions baseLayers{}, coatings{};
    ClearCoatProfileSet clearCoats{base::ClearCoatCompatibilityProfile::None};

    bool accept(const CompatibilityProfileRecord& record) const;
};

/// The conversions after which the renderer draws the representation. The result has no profile when none do.
ConversionPlan planConversionsFor(RendererProfiles renderer, const CompatibilityProfileRecord& record);

} // namespace zel::items
