#pragma once

#include <string>
#include <vector>

#include "base/enumerations.h"
#include "container/node_classes.h"
#include "items/representation_item.h"

namespace zel::items {

/// A named combination of reflectance models, and which version of it one needs to draw a representation or a
/// layer. No profile: other combinations can't be asked for.
struct LayerProfile
{
    base::CompatibilityProfile profile;
    int32_t version = 0;

    bool operator==(const LayerProfile&) const = default;
};

/// What a renderer must be able to draw for a representation.
struct CompatibilityProfileRecord : LayerProfile
{
    base::ClearCoatCompatibilityProfile clearCoatProfile; ///< empty without a profile
    std::vector<LayerProfile> layers;                     ///< of "ZelLayering": the coat, then the base layer

    bool operator==(const CompatibilityProfileRecord&) const = default;

    /// The base layer, or the whole representation where layers have no profiles of their own.
    LayerProfile& base() { return layers.empty() ? *this : layers.back(); }
    const LayerProfile& base() const { return layers.empty() ? *this : layers.back(); }
};

// Empty for what fits no profile, and for unsupported versions.
CompatibilityProfileRecord getRepresentationNodeInfo(const container::ZelRepresentationNode& node);
CompatibilityProfileRecord getRepresentationItemInfo(ZelRepresentationItem& item);

/// Names the models, such as "Svbrdf [GGX]".
std::wstring getProfileDisplayName(base::CompatibilityProfile profile);
std::wstring getRepresentationDescription(const CompatibilityProfileRecord& record);

} // namespace zel::items
