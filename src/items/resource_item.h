#pragma once

#include <memory>
#include <string>
#include <vector>

#include "items/item.h"
#include "nodes/parameter_vocabulary.h"
#include "nodes/resource_operators.h"

namespace zel::items {

/// One parameter's resource, or an operator over the resources of its operands.
class ZelResourceItem final : public ZelItem
{
public:
    nodes::ResourceOperation operation;
    bool enabled = true;
    std::vector<std::string> locations; ///< where the data is stored, or will be

    /// Empty: no operation and no resource.
    ZelResourceItem() = default;
    /// A look-up of the resource.
    explicit ZelResourceItem(ResourcePointer resource);
    /// Operands are copied, and resources as `copies` says.
    ZelResourceItem(const ZelResourceItem& other, ResourceCopies copies);

    const ResourcePointer& resource() const { return resource_; }
    void setResource(ResourcePointer resource) { resource_ = std::move(resource); }
    const std::vector<std::unique_ptr<ZelResourceItem>>& operands() const { return operands_; }
    /// Null for null.
    ZelResourceItem* appendOperand(std::unique_ptr<ZelResourceItem> operand);

    bool isLeaf() const;
    // An operator has or is what one of its operands has or is.
    bool isEnabled() const;
    bool hasResource() const;
    bool isValid() const;
    bool hasSizeMM() const;
    uint64_t getNumChannels() const;
    bool hasSpectralColorResource() const;
    container::Version getRequiredVersion() const;
    std::vector<const ZelResourceItem*> getOperandsWithResource() const;

    /// The item's value: a leaf's resource, or the operands combined from the left, where a single one needs
    /// no operation. With `ResourceCopies::Own` the caller may change it. Null when the item is absent or
    /// disabled; throws when operands can't be combined.
    ResourcePointer getResource(ResourceCopies copies = ResourceCopies::Shared) const;

    /// The parameter for which the representation item above keeps this one.
    nodes::RepresentationParameter getParameterId() const;
    base::TextureChannel findTextureChannel() const;

    void setWidthMM(double width) override;
    void setHeightMM(double height) override;
    PixelSize getPixelSize() const override;
    SizeMM getSizeMM() const override;
    SizeMM getMinSizeMM() const override;
    void collectResources(std::set<std::string>& locations) const override;
    size_t getNumChildren() const override { return operands_.size(); }
    ZelResourceItem* getChild(size_t index) const override;

private:
    ResourcePointer resource_;
    std::vector<std::unique_ptr<ZelResourceItem>> operands_;
};

/// The same structure over the same resources.
bool equals(const ZelResourceItem* a, const ZelResourceItem* b);

// For caches of what items evaluate to: an operator with a single resource counts as that resource. A hit of
// the hash is confirmed by the comparison.
uint64_t hashResourceItem(const ZelResourceItem& item);
bool resourceItemsEquivalent(const ZelResourceItem& a, const ZelResourceItem& b);

std::unique_ptr<ZelResourceItem> makeConstantResourceItem(std::span<const float> values,
                                                          base::TextureChannel channel);

} // namespace zel::items
