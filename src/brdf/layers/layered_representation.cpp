/*
 * Splits a stored representation into a coat, a base and two maps. findLayers settles where coat
 * and base lie, either as two layers or as a clear-coat filter around the base. loadCoat and
 * copyBase then copy those items with shared resources, and findFilterMap searches the
 * representation for the alpha and height maps. A refusal at any step throws, so a caller gets a
 * whole stack or none.
 */
#include "brdf/layers/layered_representation.h"

#include <stdexcept>

#include "items/layers.h"
#include "items/material_item.h"

namespace zel::brdf {

using items::RepresentationKind;
using items::ResourceCopies;
using items::ResourcePointer;
using items::ZelRepresentationItem;
using P = items::RepresentationParameter;

namespace {

/// Where a stack lies in its representation.
struct Layers
{
    const ZelRepresentationItem* coat = nullptr;
    ZelRepresentationItem* base = nullptr;
};

// The layer count picks the form. Two layers give coat and base by role, more are refused, and
// with fewer the base itself is searched for a clear-coat filter; without one the coat is null.
Layers findLayers(ZelRepresentationItem& item)
{
    const size_t numLayers = items::listLayerRoles(&item).size();
    if (numLayers > 2)
        throw std::runtime_error("More than one transmissive layer not supported yet!");
    ZelRepresentationItem* base = items::getLayerItemByRole(&item, items::LayerRole::Base);
    if (!base)
        throw std::runtime_error("Base layer is missing!");
    if (numLayers == 2)
        return {items::getLayerItemByRole(&item, items::LayerRole::LowestCoat), base};

    // This compares enumerator order: kinds up to and including Layered are refused, so reordering
    // the enum would change what is accepted.
    if (base->kind <= RepresentationKind::Layered)
        throw std::runtime_error("Representation type not supported");
    const auto* filter = items::findSingleItemOfClass(base, RepresentationKind::ClearCoatFilter);
    if (!filter)
        return {nullptr, base};
    // The filter's first child is the base. A filter without children yields a null base, which
    // ends up as a null baseItem.
    return {filter, filter->children().empty() ? nullptr : filter->children().front().get()};
}

std::shared_ptr<CoatingLayer> loadCoat(const ZelRepresentationItem& item)
{
    auto coat = std::make_shared<CoatingLayer>();
    if (!coat->load(std::make_shared<ZelRepresentationItem>(item, ResourceCopies::Shared),
                    color::defaultSrgbColorSpec()))
        throw std::runtime_error("Creation of Coating Layer failed.");
    return coat;
}

std::shared_ptr<ZelRepresentationItem> copyBase(const ZelRepresentationItem& base)
{
    auto copy = std::make_shared<ZelRepresentationItem>(base, ResourceCopies::Shared);
    // Where a filter encloses the base, the class may stand on the filter alone, as wrap leaves it
    // when writing. It is therefore derived from the original and stored in the copy.
    copy->representationClass = getRepresentationClass(base, true);
    return copy;
}

/// What the one filter of that kind filters with.
ResourcePointer findFilterMap(ZelRepresentationItem& item, RepresentationKind kind, P parameter,
                              const char* refusalOfSeveral)
{
    const auto filters = findItemsOfKind(item, kind);
    if (filters.size() > 1)
        throw std::runtime_error(refusalOfSeveral);
    const items::ZelResourceItem* map = filters.empty() ? nullptr : filters.front()->getKeyedChild(parameter);
    return map ? map->getResource() : nullptr;
}

} // namespace

LayeredRepresentation readLayeredRepresentation(ZelRepresentationItem& item, base::ProgressListener* listener)
{
    const auto report = [listener](double progress) {
        if (listener)
            listener->progress(progress);
    };
    if (!item.isVersionSupported())
        throw std::runtime_error("Representation version not supported");

    LayeredRepresentation stack;
    const Layers layers = findLayers(item);
    report(0.2);
    if (layers.coat)
        stack.coat = loadCoat(*layers.coat);
    report(0.4);
    if (layers.base)
        stack.baseItem = copyBase(*layers.base);
    report(0.6);
    stack.alpha = findFilterMap(item, RepresentationKind::TransparencyFilter, P::TransparencyAlpha,
                                "Multiple transparency filter nodes not supported!");
    report(0.8);
    stack.height = findFilterMap(item, RepresentationKind::DisplacementFilter, P::DisplacementHeight,
                                 "Multiple displacement filter nodes not supported!");
    report(1.0);
    // The search starts at the item itself and climbs, so the nearest enclosing material wins.
    // Without one, exampleSpectra stays empty.
    for (const items::ZelItem* above = &item; above; above = above->parent())
        if (const auto* material = dynamic_cast<const items::ZelMaterialItem*>(above)) {
            stack.exampleSpectra = material->exampleSpectra;
            break;
        }
    return stack;
}

} // namespace zel::brdf
