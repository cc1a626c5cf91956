/*
 * Provides what items of a tree have in common: defaults that pass sizes down to children or
 * gather them from below, access to typed parameters, and walks through the tree. Children are
 * read by index until `getChild` returns null, so they have to be numbered from 0 without gaps.
 * The walks also depend on `parent()` agreeing with `getChild`.
 */
#include "items/item.h"

#include <algorithm>
#include <limits>

#include "base/text.h"
#include "items/resource_item.h"

namespace zel::items {

namespace {

// The default is only for absent keys. A value stored with another type makes `std::get` throw
// `std::bad_variant_access`.
template <class Value>
Value getParameterOr(const ZelItem& item, std::string_view key, const Value& otherwise)
{
    const auto found = item.parameters.find(key);
    return found != item.parameters.end() ? std::get<Value>(found->second) : otherwise;
}

// The map leads from each original to its one copy, so items that shared a resource before share
// the copy afterwards, and an edit through one of them still reaches the others.
void detach(ZelItem& item, std::map<ResourcePointer, ResourcePointer>& copies)
{
    if (auto* holder = dynamic_cast<ZelResourceItem*>(&item); holder && holder->resource()) {
        ResourcePointer& copy = copies[holder->resource()];
        if (!copy)
            copy = std::make_shared<Resource>(*holder->resource());
        holder->setResource(copy);
    }
    for (size_t i = 0; ZelItem* child = item.getChild(i); ++i)
        detach(*child, copies);
}

} // namespace

void ZelItem::setWidthMM(double width)
{
    for (size_t i = 0; ZelItem* child = getChild(i); ++i)
        child->setWidthMM(width);
}

void ZelItem::setHeightMM(double height)
{
    for (size_t i = 0; ZelItem* child = getChild(i); ++i)
        child->setHeightMM(height);
}

// Width and height are maximised separately, so the result needn't be the size of one child: 100 x
// 400 and 300 x 200 give 300 x 400. Without children it is the default size.
PixelSize ZelItem::getPixelSize() const
{
    PixelSize largest;
    for (size_t i = 0; ZelItem* child = getChild(i); ++i) {
        const PixelSize size = child->getPixelSize();
        largest = {std::max(largest.width, size.width), std::max(largest.height, size.height)};
    }
    return largest;
}

SizeMM ZelItem::getSizeMM() const
{
    SizeMM largest;
    for (size_t i = 0; ZelItem* child = getChild(i); ++i) {
        const SizeMM size = child->getSizeMM();
        largest = {std::max(largest.width, size.width), std::max(largest.height, size.height)};
    }
    return largest;
}

SizeMM ZelItem::getMinSizeMM() const
{
    // Starts at the largest double, so that the first child replaces it. An item without children
    // returns this value, which then has no effect on its parent's minimum.
    constexpr double kLargest = std::numeric_limits<double>::max();
    SizeMM smallest{kLargest, kLargest};
    for (size_t i = 0; ZelItem* child = getChild(i); ++i) {
        const SizeMM size = child->getMinSizeMM();
        smallest = {std::min(smallest.width, size.width), std::min(smallest.height, size.height)};
    }
    return smallest;
}

void ZelItem::collectResources(std::set<std::string>& locations) const
{
    for (size_t i = 0; ZelItem* child = getChild(i); ++i)
        child->collectResources(locations);
}

void detachItemTreeResources(ZelItem& root)
{
    // One map for the whole tree, as resources may be shared between distant branches.
    std::map<ResourcePointer, ResourcePointer> copies;
    detach(root, copies);
}

std::wstring getStringParameterOr(const ZelItem& item, std::string_view key, const std::wstring& otherwise)
{
    return getParameterOr(item, key, otherwise);
}

bool getBoolParameter(const ZelItem& item, std::string_view key)
{
    return getParameterOr(item, key, false);
}

int32_t getIntParameterOr(const ZelItem& item, std::string_view key, int32_t otherwise)
{
    return getParameterOr(item, key, otherwise);
}

float getFloatParameterOr(const ZelItem& item, std::string_view key, float otherwise)
{
    return getParameterOr(item, key, otherwise);
}

std::vector<int32_t> getIntListParameterOr(const ZelItem& item, std::string_view key,
                                           const std::vector<int32_t>& otherwise)
{
    return getParameterOr(item, key, otherwise);
}

std::vector<float> getFloatListParameterOr(const ZelItem& item, std::string_view key,
                                           const std::vector<float>& otherwise)
{
    return getParameterOr(item, key, otherwise);
}

std::string getNarrowStringParameter(const ZelItem& item, std::string_view key)
{
    // Text that Windows-1252 can't hold gives an empty string, which callers can't tell from a
    // stored empty one.
    return base::wideToWindows1252(getStringParameterOr(item, key)).value_or("");
}

void setStringParameter(ZelItem& item, std::string_view key, std::string_view text)
{
    item.parameters.insert_or_assign(std::string(key), base::narrowToWide(text));
}

// An item counts as its own ancestor. The result is false if either pointer is null.
bool isAncestorItem(const ZelItem* a, const ZelItem* b)
{
    while (b && b != a)
        b = b->parent();
    return b != nullptr;
}

// Returns null after the last item of the whole tree, not of the subtree where a walk began, so a
// caller that wants just a subtree has to check for its end, for example with `isAncestorItem`.
// `skipChildren` passes over everything below `item`.
ZelItem* nextItemInPreOrder(const ZelItem* item, bool skipChildren)
{
    if (item && !skipChildren)
        if (ZelItem* child = item->getChild(0))
            return child;
    // Climbs until some level has a next sibling. From the only child of a root's first child, the
    // first round finds none, and the second returns the root's second child. An item's position
    // is found by searching its parent's children.
    for (; item && item->parent(); item = item->parent())
        for (size_t i = 0; ZelItem* sibling = item->parent()->getChild(i); ++i)
            if (sibling == item) {
                if (ZelItem* next = item->parent()->getChild(i + 1))
                    return next;
                break;
            }
    return nullptr;
}

} // namespace zel::items
