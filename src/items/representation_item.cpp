/*
 * Keeps the tree of an editable representation and the searches over it. Ordered children lie in a
 * vector and resource items in a map by parameter; both are taken in through adopt before they are
 * stored, and the upward searches rely on the parent that an item then answers. Searches downward
 * go depth first and take children in their order. Pointers that the methods hand out are
 * borrowed: the tree owns the items, and removing or replacing one destroys it with all below it.
 */
#include "items/representation_item.h"

#include <algorithm>

namespace zel::items {

// The parts below are copied with Shared whatever the caller asks, so the recursion builds the
// complete tree without detaching anything on its way.
ZelRepresentationItem::ZelRepresentationItem(const ZelRepresentationItem& other, ResourceCopies copies)
    : ZelItem(other), kind(other.kind), version(other.version),
      representationClass(other.representationClass), description(other.description),
      nodeIndex(other.nodeIndex)
{
    for (const auto& child : other.children_)
        appendChild(std::make_unique<ZelRepresentationItem>(*child, ResourceCopies::Shared));
    for (const auto& [parameter, child] : other.keyedChildren_)
        setKeyedChild(parameter, std::make_unique<ZelResourceItem>(*child, ResourceCopies::Shared));
    // Runs once, at the outermost copy, when every child is in place. Inside the loops it would be
    // repeated for each level of the tree.
    if (copies == ResourceCopies::Own)
        detachItemTreeResources(*this);
}

// The kind Other is unsupported at any version, so a default-constructed item answers false.
bool ZelRepresentationItem::isVersionSupported() const
{
    return kind != RepresentationKind::Other && container::isSupportedRepresentationVersion(version);
}

ZelRepresentationItem* ZelRepresentationItem::appendChild(std::unique_ptr<ZelRepresentationItem> child)
{
    return insertChild(std::move(child), children_.size());
}

// An index beyond the end is clamped: with two children, index 7 inserts at 2. The pointer
// returned stays valid when the vector grows, since only the owning pointers move.
ZelRepresentationItem* ZelRepresentationItem::insertChild(std::unique_ptr<ZelRepresentationItem> child,
                                                          size_t index)
{
    if (!child)
        return nullptr;
    return children_.insert(children_.begin() + std::min(index, children_.size()), adopt(std::move(child)))
        ->get();
}

// Later children move down by one, so a caller that removes several by index should go from the
// back. An index beyond the end changes nothing.
void ZelRepresentationItem::removeChild(size_t index)
{
    if (index < children_.size())
        children_.erase(children_.begin() + index);
}

// Compares addresses, and only with the direct children; an item deeper in the tree gives -1.
int32_t ZelRepresentationItem::indexOfChild(const ZelItem* item) const
{
    const auto found = std::ranges::find(children_, item, &std::unique_ptr<ZelRepresentationItem>::get);
    return found == children_.end() ? -1 : static_cast<int32_t>(found - children_.begin());
}

ZelRepresentationItem* ZelRepresentationItem::findChildOfKind(RepresentationKind kind) const
{
    const auto found = std::ranges::find(children_, kind, &ZelRepresentationItem::kind);
    return found == children_.end() ? nullptr : found->get();
}

// The item's own kind is not asked, only those below it.
bool ZelRepresentationItem::hasChildOfKind(RepresentationKind kind, bool recursive) const
{
    return std::ranges::any_of(children_, [&](const auto& child) {
        return child->kind == kind || (recursive && child->hasChildOfKind(kind, true));
    });
}

ZelResourceItem* ZelRepresentationItem::setKeyedChild(RepresentationParameter parameter,
                                                      std::unique_ptr<ZelResourceItem> child)
{
    return child ? (keyedChildren_[parameter] = adopt(std::move(child))).get() : nullptr;
}

// The item's own parameter wins over any below it. Otherwise the first child whose subtree has it
// decides, even if a later child has it at a higher level.
ZelResourceItem* ZelRepresentationItem::getKeyedChild(RepresentationParameter parameter, bool recursive) const
{
    if (const auto found = keyedChildren_.find(parameter); found != keyedChildren_.end())
        return found->second.get();
    if (recursive)
        for (const auto& child : children_)
            if (ZelResourceItem* found = child->getKeyedChild(parameter, true))
                return found;
    return nullptr;
}

ZelResourceItem* ZelRepresentationItem::setKeyedResource(RepresentationParameter parameter,
                                                         ResourcePointer resource, ResourcePointer factor)
{
    using nodes::ResourceOperation;
    // A factor without a resource is stored as a plain resource, so the code below never builds a
    // product with an empty second operand.
    if (!resource && factor)
        return setKeyedResource(parameter, std::move(factor));

    const auto isLookup = [](const ZelResourceItem& item) {
        return item.operation == ResourceOperation::Lookup;
    };
    const auto replaceResource = [](ZelResourceItem& item, ResourcePointer resource) {
        item.setResource(std::move(resource));
        item.enabled = true;
        item.locations.clear(); // so that the new data are stored
    };
    ZelResourceItem* current = getKeyedChild(parameter);
    // Only a product of exactly two look-ups is reused, with the factor first and the resource
    // second, the order in which new products are built below. Any other expression is replaced as
    // a whole.
    if (current && factor && current->operation == ResourceOperation::Multiply &&
        current->operands().size() == 2 && isLookup(*current->operands()[0]) &&
        isLookup(*current->operands()[1])) {
        replaceResource(*current->operands()[0], std::move(factor));
        replaceResource(*current->operands()[1], std::move(resource));
        return current;
    }
    // Without a factor, only a plain look-up is reused. A product that is there must go, or its
    // old factor would still scale the new resource.
    if (current && !factor && isLookup(*current)) {
        replaceResource(*current, std::move(resource));
        return current;
    }
    if (!factor)
        return setKeyedChild(parameter, std::make_unique<ZelResourceItem>(std::move(resource)));
    auto product = std::make_unique<ZelResourceItem>();
    product->operation = ResourceOperation::Multiply;
    product->appendOperand(std::make_unique<ZelResourceItem>(std::move(factor)));
    product->appendOperand(std::make_unique<ZelResourceItem>(std::move(resource)));
    return setKeyedChild(parameter, std::move(product));
}

// With two resource items and three children, index 1 is the second resource item, index 3 becomes
// 1 and gives the second child, and index 5 gives null.
ZelItem* ZelRepresentationItem::getChild(size_t index) const
{
    if (index < keyedChildren_.size())
        return std::next(keyedChildren_.begin(), index)->second.get();
    index -= keyedChildren_.size();
    return index < children_.size() ? children_[index].get() : nullptr;
}

// The climb ends at the first parent that is null or no representation item. Null gives null.
ZelRepresentationItem* getRootRepresentationItem(ZelRepresentationItem* item)
{
    while (auto* above = item ? dynamic_cast<ZelRepresentationItem*>(item->parent()) : nullptr)
        item = above;
    return item;
}

// The nearest class that isn't empty wins on the way up; it stays empty when no ancestor has one.
// Without `inherit` the parent isn't looked at.
RepresentationClass getRepresentationClass(const ZelRepresentationItem& item, bool inherit)
{
    const auto* above = inherit ? dynamic_cast<const ZelRepresentationItem*>(item.parent()) : nullptr;
    return item.representationClass.empty() && above ? getRepresentationClass(*above, true)
                                                     : item.representationClass;
}

// Children come first, so a need deep in the tree rises level by level: an item at 1.0 over a
// child that needs 1.4 ends at 1.4. Versions are never lowered, and a child isn't raised to its
// parent's.
container::Version getHighestVersion(ZelRepresentationItem& item)
{
    for (const auto& child : item.children())
        item.version = std::max(item.version, getHighestVersion(*child));
    for (const auto& [parameter, child] : item.keyedChildren())
        item.version = std::max(item.version, child->getRequiredVersion());
    return item.version;
}

std::vector<ZelRepresentationItem*> findItemsOfKind(ZelRepresentationItem& item, RepresentationKind kind)
{
    std::vector<ZelRepresentationItem*> found;
    if (item.kind == kind)
        found.push_back(&item);
    for (const auto& child : item.children()) {
        const auto below = findItemsOfKind(*child, kind);
        found.insert(found.end(), below.begin(), below.end());
    }
    return found;
}

// Starts at the parent, so an item that is itself a summation doesn't find itself. The nearest one
// wins; null when the chain ends without any.
ZelRepresentationItem* findSummationAncestor(const ZelRepresentationItem& item)
{
    const auto isSummation = [](RepresentationKind kind) {
        return kind == RepresentationKind::AdditionOperator || kind == RepresentationKind::Svbrdf ||
               kind == RepresentationKind::CarPaint;
    };
    auto* above = dynamic_cast<ZelRepresentationItem*>(item.parent());
    while (above && !isSummation(above->kind))
        above = dynamic_cast<ZelRepresentationItem*>(above->parent());
    return above;
}

// Resources of the children don't count.
uint32_t countEnabledKeyedResources(const ZelRepresentationItem& item)
{
    return static_cast<uint32_t>(std::ranges::count_if(
        item.keyedChildren(), [](const auto& child) { return child.second->isEnabled(); }));
}

} // namespace zel::items
