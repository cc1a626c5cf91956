/*
 * Maps between the items of a representation tree and its layers, and rebuilds a tree for readers
 * of an older version. The layer functions start from the layering operator, whose children give
 * the layer indices, and treat a tree without one as a single layer; roles are translated into
 * indices. Going from an item to its layer means climbing to the root first and then testing the
 * layers one after another. adaptToVersion stands apart from this: it copies a plain SVBRDF out of
 * its filters and moves their alpha and height into the copy. The raw pointers returned point into
 * the caller's tree.
 */
#include "items/layers.h"

#include "base/logging.h"

namespace zel::items {

namespace {

ZelRepresentationItem* findLayeringOperator(ZelRepresentationItem* item)
{
    return findSingleItemOfClass(item, RepresentationKind::LayeringOperator);
}

/// Whether the item is the layer or lies inside it.
bool holds(const ZelRepresentationItem* layer, const ZelItem* item)
{
    return layer && isAncestorItem(layer, item);
}

} // namespace

ZelRepresentationItem* findSingleItemOfClass(ZelRepresentationItem* item, RepresentationKind kind)
{
    // An item that is itself of the kind ends the search at once, so others of that kind below it
    // aren't counted. Null passes through, which lets callers chain look-ups without checks.
    if (!item || item->kind == kind)
        return item;
    const auto found = findItemsOfKind(*item, kind);
    if (found.size() > 1)
        ZEL_LOG(base::zelLogger, Warning, "Found multiple nodes unexpectedly");
    return found.size() == 1 ? found.front() : nullptr;
}

ZelRepresentationItem* getLayerItemByIndex(ZelRepresentationItem* item, size_t index)
{
    // With an operator, the index counts its children as they are: of three, 0 and 1 are coats and
    // 2 is the base layer.
    if (const auto* layering = findLayeringOperator(item))
        return index < layering->children().size() ? layering->children()[index].get() : nullptr;
    if (index != 0)
        return nullptr;
    // The filters may be nested in either order. Each step takes the first child, and a filter
    // without children gives null.
    while (item && (item->kind == RepresentationKind::TransparencyFilter ||
                    item->kind == RepresentationKind::DisplacementFilter))
        item = item->children().empty() ? nullptr : item->children().front().get();
    return item;
}

ZelRepresentationItem* getLayerItemByRole(ZelRepresentationItem* item, LayerRole role)
{
    if (role == LayerRole::Whole)
        return item;
    // With three layers, Base becomes index 2 and LowestCoat index 1. Without an operator there is
    // one layer, so Base becomes index 0 and LowestCoat gives null. The comparisons below also
    // keep the unsigned subtraction from wrapping when an operator has no children.
    const auto* layering = findLayeringOperator(item);
    const size_t numLayers = layering ? layering->children().size() : 1;
    if (role == LayerRole::Base && numLayers >= 1)
        return getLayerItemByIndex(item, numLayers - 1);
    if (role == LayerRole::LowestCoat && numLayers >= 2)
        return getLayerItemByIndex(item, numLayers - 2);
    return nullptr;
}

std::vector<LayerRole> listLayerRoles(ZelRepresentationItem* item)
{
    const auto* layering = findLayeringOperator(item);
    // Three layers give LowestCoat, LowestCoat, Base; a single one gives Base alone. An operator
    // without children gives an empty list, hence the check before back().
    std::vector<LayerRole> roles(layering ? layering->children().size() : 1, LayerRole::LowestCoat);
    if (!roles.empty())
        roles.back() = LayerRole::Base;
    return roles;
}

ZelRepresentationItem* findRootRepresentationItem(ZelItem* item)
{
    while (item && !dynamic_cast<ZelRepresentationItem*>(item))
        item = item->parent();
    return getRootRepresentationItem(dynamic_cast<ZelRepresentationItem*>(item));
}

int32_t findLayerIndex(ZelItem* item)
{
    ZelRepresentationItem* root = findRootRepresentationItem(item);
    if (!root)
        return -1;
    const auto numLayers = static_cast<int32_t>(listLayerRoles(root).size());
    // Items above the layers, such as the layering operator or a filter around a single layer, lie
    // in none of them and give -1.
    for (int32_t i = 0; i < numLayers; ++i)
        if (holds(getLayerItemByIndex(root, i), item))
            return i;
    return -1;
}

// Asks by role and not by index, so of several coats just the lowest can match: with three layers,
// an item in the first one gives None.
LayerRole findLayerRole(ZelItem* item)
{
    ZelRepresentationItem* root = findRootRepresentationItem(item);
    if (root)
        for (const LayerRole role : listLayerRoles(root))
            if (holds(getLayerItemByRole(root, role), item))
                return role;
    return LayerRole::None;
}

RepresentationClass getBaseLayerRepresentationClass(ZelRepresentationItem* item)
{
    const auto* layer = getLayerItemByRole(item, LayerRole::Base);
    return layer ? getRepresentationClass(*layer, true) : RepresentationClass();
}

std::map<std::pair<int32_t, RepresentationParameter>, ZelResourceItem*>
collectResourceItemIndices(ZelRepresentationItem& item)
{
    std::map<std::pair<int32_t, RepresentationParameter>, ZelResourceItem*> found;
    // Looked up anew for each item of the recursion, as the layer changes on the way down.
    // Resources of items outside the layers are filed under -1.
    const int32_t layer = findLayerIndex(&item);
    // Different parameters can end up under one key, such as the heights of an SVBRDF and of its
    // specular model. The one visited last stays, and children are visited after their parent's
    // own resources.
    for (const auto& [parameter, child] : item.keyedChildren()) {
        const bool isAlpha = parameter == RepresentationParameter::SvbrdfAlpha;
        const bool isHeight = parameter == RepresentationParameter::SvbrdfHeight ||
                              parameter == RepresentationParameter::SpecularHeight ||
                              parameter == RepresentationParameter::DiffuseHeight;
        found[{layer, isAlpha    ? RepresentationParameter::TransparencyAlpha
                      : isHeight ? RepresentationParameter::DisplacementHeight
                                 : parameter}] = child.get();
    }
    for (const auto& child : item.children())
        for (const auto& [key, resource] : collectResourceItemIndices(*child))
            found[key] = resource;
    return found;
}

namespace {

/// The one SVBRDF of a tree that versions 1.0 can hold, or null.
const ZelRepresentationItem* findPlainSvbrdf(ZelRepresentationItem& item)
{
    // An addition operator takes precedence; items of kind Svbrdf are looked for when there is
    // none. The single candidate must consist of exactly one specular and one diffuse model, the
    // specular one without Fresnel or IOR resource.
    auto candidates = findItemsOfKind(item, RepresentationKind::AdditionOperator);
    if (candidates.empty())
        candidates = findItemsOfKind(item, RepresentationKind::Svbrdf);
    if (candidates.size() != 1 || candidates.front()->children().size() != 2)
        return nullptr;
    const ZelRepresentationItem* svbrdf = candidates.front();
    const auto* specular = svbrdf->findChildOfKind(RepresentationKind::SpecularModel);
    const bool isPlain = specular && svbrdf->findChildOfKind(RepresentationKind::DiffuseModel) &&
                         !specular->getKeyedChild(RepresentationParameter::SpecularFresnel) &&
                         !specular->getKeyedChild(RepresentationParameter::SpecularIor);
    return isPlain ? svbrdf : nullptr;
}

/// Takes what a filter around the SVBRDF adds into the SVBRDF itself. False when there are several filters.
bool absorbFilter(ZelRepresentationItem& item, RepresentationKind kind, RepresentationParameter inFilter,
                  ZelRepresentationItem& svbrdf, RepresentationParameter inSvbrdf)
{
    const auto filters = findItemsOfKind(item, kind);
    // Having no filter of this kind counts as success, with nothing to take over.
    if (filters.size() > 1)
        return false;
    if (filters.size() == 1 && filters.front()->keyedChildren().size() == 1)
        if (const ZelResourceItem* resource = filters.front()->getKeyedChild(inFilter))
            svbrdf.setKeyedChild(inSvbrdf,
                                 std::make_unique<ZelResourceItem>(*resource, ResourceCopies::Shared));
    return true;
}

} // namespace

std::unique_ptr<ZelRepresentationItem> adaptToVersion(ZelRepresentationItem& item,
                                                      const container::Version& target)
{
    if (item.version <= target)
        return std::make_unique<ZelRepresentationItem>(item, ResourceCopies::Shared);
    // Flattening is attempted just for SVBRDFs without a clear coat, and for targets 1.0.x.
    if (item.representationClass != RepresentationClass::Svbrdf || target.major != 1 || target.minor != 0 ||
        !findItemsOfKind(item, RepresentationKind::ClearCoatFilter).empty())
        return nullptr;
    const ZelRepresentationItem* svbrdf = findPlainSvbrdf(item);
    if (!svbrdf)
        return nullptr;

    constexpr container::Version kFlatVersion{1, 0, 0};
    // Copies from the SVBRDF downwards, which leaves the filters behind. The source may be an
    // addition operator, so the kind is set anew. Version 1.0.0 suits a target of 1.0.3 as well.
    auto adapted = std::make_unique<ZelRepresentationItem>(*svbrdf, ResourceCopies::Shared);
    adapted->kind = RepresentationKind::Svbrdf;
    adapted->version = kFlatVersion;
    adapted->representationClass = RepresentationClass::Svbrdf;
    if (!item.description.empty())
        adapted->description = item.description;
    for (const auto& model : adapted->children())
        model->version = kFlatVersion;

    const bool hasAbsorbed =
        absorbFilter(item, RepresentationKind::TransparencyFilter, RepresentationParameter::TransparencyAlpha,
                     *adapted, RepresentationParameter::SvbrdfAlpha) &&
        absorbFilter(item, RepresentationKind::DisplacementFilter,
                     RepresentationParameter::DisplacementHeight, *adapted,
                     RepresentationParameter::SvbrdfHeight);
    // Just the copy and its direct children had their versions lowered above. If anything else in
    // it still brings a higher version, the result is null.
    return hasAbsorbed && getHighestVersion(*adapted) == kFlatVersion ? std::move(adapted) : nullptr;
}

} // namespace zel::items
