/*
 * Evaluates and compares trees of resource items, in which leaves refer to shared resources and
 * operators combine what their operands yield. Questions about a tree run down through the
 * operands, while the parameter it serves is found by climbing to the representation item above.
 * Evaluation folds the operands from the left and works on a copy as soon as two have to be
 * combined, so the resources in the leaves keep their values. The hash and the equivalence test at
 * the end reduce trees by the same rules, which caches depend on.
 */
#include "items/resource_item.h"

#include <algorithm>
#include <stdexcept>

#include "items/representation_item.h"

namespace zel::items {

ZelResourceItem::ZelResourceItem(ResourcePointer resource)
    : operation(nodes::ResourceOperation::Lookup), resource_(std::move(resource))
{
}

ZelResourceItem::ZelResourceItem(const ZelResourceItem& other, ResourceCopies copies)
    : ZelItem(other), operation(other.operation), enabled(other.enabled), locations(other.locations),
      resource_(other.resource_)
{
    // Operands are copied as Shared even when own resources are wanted. The whole tree is then
    // detached in one go from its root, not once more for each subtree.
    for (const auto& operand : other.operands_)
        appendOperand(std::make_unique<ZelResourceItem>(*operand, ResourceCopies::Shared));
    if (copies == ResourceCopies::Own)
        detachItemTreeResources(*this);
}

ZelResourceItem* ZelResourceItem::appendOperand(std::unique_ptr<ZelResourceItem> operand)
{
    // The returned pointer outlasts later growth of the vector, as only the owning pointers move.
    return operand ? operands_.emplace_back(adopt(std::move(operand))).get() : nullptr;
}

bool ZelResourceItem::isLeaf() const
{
    return operation == nodes::ResourceOperation::Lookup ||
           operation == nodes::ResourceOperation::ChunkLookup;
}

bool ZelResourceItem::isEnabled() const
{
    // A disabled item switches off its whole branch. An operator without operands is never
    // enabled, since `any_of` over nothing is false.
    return enabled && (isLeaf() || std::ranges::any_of(operands_, &ZelResourceItem::isEnabled));
}

bool ZelResourceItem::hasResource() const
{
    return isLeaf() ? resource_ != nullptr : std::ranges::any_of(operands_, &ZelResourceItem::hasResource);
}

bool ZelResourceItem::isValid() const
{
    // This is stricter than `isEnabled` and `hasResource` together: with one enabled operand that
    // lacks a resource and one disabled operand that has one, both of those are true, yet nothing
    // can be evaluated.
    return enabled &&
           (isLeaf() ? resource_ != nullptr : std::ranges::any_of(operands_, &ZelResourceItem::isValid));
}

bool ZelResourceItem::hasSizeMM() const
{
    return isLeaf() ? resource_ && resource_->isTexture
                    : std::ranges::any_of(operands_, &ZelResourceItem::hasSizeMM);
}

uint64_t ZelResourceItem::getNumChannels() const
{
    uint64_t count = isLeaf() && resource_ ? resource_->getNumChannels() : 0;
    for (const auto& operand : operands_)
        count = std::max(count, operand->getNumChannels());
    return count;
}

bool ZelResourceItem::hasSpectralColorResource() const
{
    if (!isLeaf())
        return std::ranges::any_of(operands_, &ZelResourceItem::hasSpectralColorResource);
    // A specification alone isn't enough, as the values of other channels aren't treated as
    // colours.
    return resource_ && resource_->channel == base::TextureChannel::Color && resource_->colorSpec() &&
           resource_->colorSpec()->isSpectral();
}

container::Version ZelResourceItem::getRequiredVersion() const
{
    container::Version version{0, 0, 0};
    if (isLeaf() && resource_ && resource_->colorSpec())
        version = resource_->colorSpec()->getMinimumFormatVersion().value_or(version);
    for (const auto& operand : operands_)
        version = std::max(version, operand->getRequiredVersion());
    return version;
}

std::vector<const ZelResourceItem*> ZelResourceItem::getOperandsWithResource() const
{
    // The pointers are borrowed and last as long as the operands do. Disabled operands are
    // included, because `hasResource` ignores the flag.
    std::vector<const ZelResourceItem*> found;
    if (!isLeaf())
        for (const auto& operand : operands_)
            if (operand->hasResource())
                found.push_back(operand.get());
    return found;
}

ResourcePointer ZelResourceItem::getResource(ResourceCopies copies) const
{
    if (!isEnabled())
        return nullptr;
    ResourcePointer result = isLeaf() ? resource_ : nullptr;
    bool isOwn = false;
    for (const auto& operand : operands_) {
        if (isLeaf() || !operand->isValid())
            continue;
        // Never null: a valid leaf has a resource, and a valid operator has at least one valid
        // operand to start from.
        const ResourcePointer next = operand->getResource();
        // The first valid operand is taken over without a copy, so an operator with a single one
        // hands out that operand's resource itself.
        if (!result) {
            result = next;
            continue;
        }
        // What is stored is never changed. A copy shares its planes, so it costs no texel.
        if (!isOwn)
            result = std::make_shared<Resource>(*result);
        isOwn = true;
        // For A - B - C the copy of A first takes B and then C, which gives (A - B) - C. If an
        // operand is refused, the half-finished copy is dropped with the exception.
        if (!result->combine(*next, operation))
            throw std::runtime_error("Resources could not be combined.");
    }
    // Up to here the result is still the stored resource, unless something was combined; a caller
    // that wants to change it needs a copy.
    if (result && !isOwn && copies == ResourceCopies::Own)
        result = std::make_shared<Resource>(*result);
    return result;
}

nodes::RepresentationParameter ZelResourceItem::getParameterId() const
{
    const ZelResourceItem* top = this;
    // Only the topmost resource item is registered with the representation, so an operand deep in
    // the tree reports the parameter of the whole tree. A tree that isn't attached to one reports
    // None.
    while (const auto* above = dynamic_cast<const ZelResourceItem*>(top->parent()))
        top = above;
    if (const auto* owner = dynamic_cast<const ZelRepresentationItem*>(top->parent()))
        for (const auto& [parameter, child] : owner->keyedChildren())
            if (child.get() == top)
                return parameter;
    return nodes::RepresentationParameter::None;
}

base::TextureChannel ZelResourceItem::findTextureChannel() const
{
    if (const auto parameter = getParameterId(); parameter != nodes::RepresentationParameter::None)
        return nodes::textureChannelOfParameter(parameter);
    // Reached only without a known parameter. After that, the first operand in depth-first order
    // with a channel decides.
    if (resource_)
        return resource_->channel;
    for (const auto& operand : operands_)
        if (const auto channel = operand->findTextureChannel(); !channel.empty())
            return channel;
    return {};
}

void ZelResourceItem::setWidthMM(double width)
{
    // The resource may be shared, and then all its holders see the new width. Changing one item
    // alone takes a resource of its own first.
    if (resource_)
        resource_->widthMM = width;
    ZelItem::setWidthMM(width);
}

void ZelResourceItem::setHeightMM(double height)
{
    if (resource_)
        resource_->heightMM = height;
    ZelItem::setHeightMM(height);
}

PixelSize ZelResourceItem::getPixelSize() const
{
    return resource_ ? resource_->getPixelSize() : ZelItem::getPixelSize();
}

SizeMM ZelResourceItem::getSizeMM() const
{
    return resource_ ? SizeMM{resource_->widthMM, resource_->heightMM} : ZelItem::getSizeMM();
}

SizeMM ZelResourceItem::getMinSizeMM() const
{
    return isLeaf() ? getSizeMM() : ZelItem::getMinSizeMM();
}

void ZelResourceItem::collectResources(std::set<std::string>& found) const
{
    ZelItem::collectResources(found);
    found.insert(locations.begin(), locations.end());
}

ZelResourceItem* ZelResourceItem::getChild(size_t index) const
{
    return index < operands_.size() ? operands_[index].get() : nullptr;
}

bool equals(const ZelResourceItem* a, const ZelResourceItem* b)
{
    if (!a || !b || a->operation != b->operation)
        return false;
    // Resources are compared by pointer: a copy that shares the same planes still counts as a
    // different one.
    if (a->operation == nodes::ResourceOperation::Lookup)
        return a->isEnabled() == b->isEnabled() && a->resource() == b->resource();
    return std::ranges::equal(a->operands(), b->operands(),
                              [](const auto& x, const auto& y) { return equals(x.get(), y.get()); });
}

namespace {

uint64_t combineHash(uint64_t hash, uint64_t value)
{
    // Multiplying after each step makes the order count, so A - B and B - A mix differently. The
    // added constant keeps zeros from vanishing: hash 0 with value 0 gives 0xe6546b64. Overflow
    // simply wraps, as the type is unsigned.
    constexpr uint64_t kFactor = 0xc6a4a7935bd1e995;
    value *= kFactor;
    value ^= value >> 47;
    value *= kFactor;
    return (hash ^ value) * kFactor + 0xe6546b64;
}

} // namespace

uint64_t hashResourceItem(const ZelResourceItem& item)
{
    const auto operands = item.getOperandsWithResource();
    // Must reduce trees exactly as `resourceItemsEquivalent` does, or equivalent items would get
    // different hashes and miss each other in a cache. A disabled operator isn't reduced, since it
    // yields nothing whatever its operand holds.
    if (item.enabled && operands.size() == 1)
        return hashResourceItem(*operands.front());
    uint64_t hash = combineHash(combineHash(0, item.enabled), operands.size());
    // The id is used and not the address, which a new resource could inherit from a freed one.
    if (operands.empty())
        return combineHash(hash, item.resource() ? item.resource()->id() : 0);
    hash = combineHash(hash, item.operation.value());
    for (const ZelResourceItem* operand : operands)
        hash = combineHash(hash, hashResourceItem(*operand));
    return hash;
}

bool resourceItemsEquivalent(const ZelResourceItem& a, const ZelResourceItem& b)
{
    if (&a == &b)
        return true;
    const auto inA = a.getOperandsWithResource();
    const auto inB = b.getOperandsWithResource();
    // Peels a until no single-operand operator is left, and then b, so Multiply(A) matches A
    // however deeply either is wrapped.
    if (a.enabled && inA.size() == 1)
        return resourceItemsEquivalent(*inA.front(), b);
    if (b.enabled && inB.size() == 1)
        return resourceItemsEquivalent(a, *inB.front());
    if (a.enabled != b.enabled || inA.size() != inB.size())
        return false;
    // Two items without a resource don't match unless they are the same object, which was answered
    // at the top.
    if (inA.empty())
        return a.resource() && a.resource() == b.resource();
    // Operands are compared in order, so A * B and B * A count as different; for a cache that
    // costs a second evaluation, not a wrong result.
    return a.operation == b.operation &&
           std::ranges::equal(inA, inB, [](auto* x, auto* y) { return resourceItemsEquivalent(*x, *y); });
}

std::unique_ptr<ZelResourceItem> makeConstantResourceItem(std::span<const float> values,
                                                          base::TextureChannel channel)
{
    return std::make_unique<ZelResourceItem>(makeConstantResource(values, channel));
}

} // namespace zel::items
