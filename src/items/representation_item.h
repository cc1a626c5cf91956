#pragma once

#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "container/version.h"
#include "items/resource_item.h"
#include "nodes/parameter_vocabulary.h"
#include "nodes/representation_class.h"

namespace zel::container {
struct ZelMaterialNode;
}

namespace zel::items {

using nodes::RepresentationClass;
using nodes::RepresentationKind;
using nodes::RepresentationParameter;

/// The editable copy of a representation with all that is below it: its models, filters, operands and layers
/// as ordered children, and the resources of its parameters by their ids.
class ZelRepresentationItem final : public ZelItem
{
public:
    RepresentationKind kind = RepresentationKind::Other;
    container::Version version{-1, -1, -1};
    RepresentationClass representationClass; ///< empty for the parts of a representation
    std::wstring description;
    int32_t nodeIndex = -1; ///< the position of its node among the material's representations

    ZelRepresentationItem() = default;
    ZelRepresentationItem(RepresentationKind kind, const container::Version& version)
        : kind(kind), version(version)
    {
    }
    ZelRepresentationItem(const ZelRepresentationItem& other, ResourceCopies copies);

    bool isVersionSupported() const;

    const std::vector<std::unique_ptr<ZelRepresentationItem>>& children() const { return children_; }
    // Null for null; otherwise the child, which is now this item's.
    ZelRepresentationItem* appendChild(std::unique_ptr<ZelRepresentationItem> child);
    /// Before the child at `index`, or at the end.
    ZelRepresentationItem* insertChild(std::unique_ptr<ZelRepresentationItem> child, size_t index);
    void removeChild(size_t index);
    /// -1 when the item is none of the children.
    int32_t indexOfChild(const ZelItem* item) const;
    ZelRepresentationItem* findChildOfKind(RepresentationKind kind) const;
    bool hasChildOfKind(RepresentationKind kind, bool recursive) const;

    const std::map<RepresentationParameter, std::unique_ptr<ZelResourceItem>>& keyedChildren() const
    {
        return keyedChildren_;
    }
    /// Replaces the parameter's resource item; null changes nothing.
    ZelResourceItem* setKeyedChild(RepresentationParameter parameter, std::unique_ptr<ZelResourceItem> child);
    /// `recursive`: also among the children, each with all that is below it.
    ZelResourceItem* getKeyedChild(RepresentationParameter parameter, bool recursive = false) const;
    void removeKeyedChild(RepresentationParameter parameter) { keyedChildren_.erase(parameter); }
    /// Stores a resource, or `factor` times the resource, in the item that is there when its shape fits.
    ZelResourceItem* setKeyedResource(RepresentationParameter parameter, ResourcePointer resource,
                                      ResourcePointer factor = nullptr);

    /// The resource items by parameter, then the ordered children.
    size_t getNumChildren() const override { return keyedChildren_.size() + children_.size(); }
    ZelItem* getChild(size_t index) const override;

private:
    std::vector<std::unique_ptr<ZelRepresentationItem>> children_;
    std::map<RepresentationParameter, std::unique_ptr<ZelResourceItem>> keyedChildren_;
};

/// The topmost representation item of the unbroken chain above `item`.
ZelRepresentationItem* getRootRepresentationItem(ZelRepresentationItem* item);
RepresentationClass getRepresentationClass(const ZelRepresentationItem& item, bool inherit);
/// Raises every version below the item to what its children need, and answers the item's own.
container::Version getHighestVersion(ZelRepresentationItem& item);
/// The item itself and its descendants of that kind, parents first.
std::vector<ZelRepresentationItem*> findItemsOfKind(ZelRepresentationItem& item, RepresentationKind kind);
ZelRepresentationItem* findSummationAncestor(const ZelRepresentationItem& item);
uint32_t countEnabledKeyedResources(const ZelRepresentationItem& item);

} // namespace zel::items
