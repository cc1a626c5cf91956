/*
 * Counts, names, finds and writes the nodes that hold a representation's previews. There are two
 * layouts: a collection of named mip chains, and an older enumeration of single images below the
 * metadata, known by number. Readers take the collection when it exists and turn to the
 * enumeration otherwise. In the collection a preview is first written completely under a temporary
 * name and published under its own only then. For some versions an opaque preview and a
 * translucent successor are stored together.
 */
#include "items/preview_nodes.h"

#include <algorithm>
#include <array>

#include "base/image_resampling.h"
#include "base/names.h"
#include "color/color_spec_nodes.h"
#include "container/node_editing.h"
#include "container/node_paths.h"
#include "container/zel_file.h"
#include "items/preview_blending.h"
#include "nodes/color_spec_datasets.h"
#include "nodes/legacy_layouts.h"
#include "nodes/parameter_vocabulary.h"
#include "nodes/resource_nodes.h"
#include "nodes/standard_children.h"

namespace zel::items {

using base::TextureChannel;
using base::TextureOrigin;
using base::toDecimalString;
using container::kPrefixed;
using container::TypedChild;
using container::Version;
using container::ZelBaseNode;
using container::ZelDataNode;
using container::ZelImageNode;
using container::ZelMipMapNode;

using Nodes = std::vector<ZelBaseNode*>;

namespace {

using PreviewCollection = container::ZelCollectionNode<ZelMipMapNode>;
constexpr TypedChild<PreviewCollection> kPreviews{kPrefixed<"PreviewImages">};
// Kept apart from kPreviews so that translucent successors aren't counted or listed as previews of
// their own.
constexpr TypedChild<PreviewCollection> kPreviewVersions{kPrefixed<"PreviewImages.ver">};

using LegacyPreviews = container::ZelEnumerationNode<ZelImageNode>;
// The same child name as kPreviews, but below the metadata node and with children of another type.
constexpr TypedChild<LegacyPreviews> kLegacyPreviews{kPrefixed<"PreviewImages">};

// In the collection, a translucent preview is stored as a pair from 1.4.0 on and as a single node
// from 1.5.1 on. Before 1.4.0 it is blended into an opaque one.
constexpr Version kFirstWithAlpha{1, 4, 0};
constexpr Version kFirstWithAlphaOnly{1, 5, 1};
constexpr Version kFirstWithSpectra{1, 6, 1};

LegacyPreviews* findLegacyPreviews(const ZelRepresentationNode& representation)
{
    const auto* metaData = nodes::findRepresentationMetaData(representation);
    return metaData ? metaData->find(kLegacyPreviews) : nullptr;
}

ZelImageNode* findLegacyPreview(const ZelRepresentationNode& representation, size_t index)
{
    const LegacyPreviews* previews = findLegacyPreviews(representation);
    return previews ? previews->getChild<ZelImageNode>(toDecimalString(uint64_t{index})) : nullptr;
}

} // namespace

size_t getNumPreviewImages(const ZelRepresentationNode& representation)
{
    // An empty collection still counts: it gives 0, and the enumeration isn't looked at.
    if (const auto* previews = representation.find(kPreviews))
        return previews->getNumChildren();
    const LegacyPreviews* previews = findLegacyPreviews(representation);
    return previews ? previews->getNumChildren() : 0;
}

std::optional<std::string> getPreviewImageName(const ZelRepresentationNode& representation, size_t index)
{
    if (const auto* previews = representation.find(kPreviews)) {
        const auto* preview = dynamic_cast<ZelMipMapNode*>(previews->getChildByIndex(index, true));
        return preview ? std::optional(preview->name()) : std::nullopt;
    }
    if (!findLegacyPreview(representation, index))
        return std::nullopt;
    // The enumeration stores no names, but writeLegacyPreview keeps the default preview at number
    // 0.
    return index == 0 ? "default" : "(unknown)";
}

const container::ZelResourceNode* findPreviewImageNode(const ZelRepresentationNode& representation,
                                                       size_t index)
{
    const auto* previews = representation.find(kPreviews);
    if (!previews)
        return findLegacyPreview(representation, index);
    auto* preview = dynamic_cast<ZelMipMapNode*>(previews->getChildByIndex(index, true));
    // Can lead from an opaque preview to the translucent successor that linkSuccessor tied to it.
    ZelBaseNode* newest = container::getSupersedingNode(preview, container::sdkRepresentationVersion);
    if (const auto* chain = dynamic_cast<ZelMipMapNode*>(newest))
        return chain->getChild<ZelDataNode>("0");
    return dynamic_cast<ZelDataNode*>(newest);
}

namespace {

bool writePixels(ZelBaseNode& node, const base::Texture<float>& image)
{
    // Rows come first: an RGB image 200 wide and 100 high has the extents {100, 200, 3}.
    const std::array extents{image.height(), image.width(), image.channels()};
    return node.writeDataset("Data", image.data(), extents);
}

/// Level after level, each the mean of four texels of the one before, down to a single texel.
bool writeMipChain(ZelMipMapNode& chain, const base::Texture<float>& image)
{
    base::Texture<float> level = image;
    for (uint64_t i = 0;; ++i) {
        auto* node = chain.createChild(toDecimalString(i), ZelDataNode::staticTypeKey(), false);
        if (!node || !writePixels(*node, level))
            return false;
        // An image of 256 x 128 gets nine levels, the last ones 2 x 1 and 1 x 1. The test follows
        // the writing, so even a single texel has its level 0.
        if (level.width() * level.height() <= 1)
            return true;
        base::Texture<float> smaller;
        // A side that has reached 1 stays there while the other goes on shrinking: 4 x 1, 2 x 1, 1
        // x 1.
        base::resampleImageAreaAverage(level, std::max<uint64_t>(level.width() / 2, 1),
                                       std::max<uint64_t>(level.height() / 2, 1), smaller);
        level = std::move(smaller);
    }
}

std::vector<std::wstring> getPreviewLayout(uint64_t numChannels, bool hasAlpha)
{
    // Images with another number of colours, such as spectral ones, get a list that names the
    // dimensions in the order of writePixels.
    if (numChannels == (hasAlpha ? 4u : 3u))
        return nodes::getTextureChannelLayout(hasAlpha ? TextureChannel::ColorAlpha : TextureChannel::Color);
    return {L"V", L"U", hasAlpha ? L"Color,Alpha" : L"Color"};
}

/// A link that isn't wanted must go, or the node keeps showing an old colour space.
bool writeLink(ZelBaseNode& node, const char* name, const ZelBaseNode* target)
{
    const std::string path = container::makeLocationPath(node, target, false, true);
    // An empty path means no link. A dataset that isn't there is already success; one that exists
    // has to be removed.
    return path.empty() ? !node.hasDataset(name) || node.removeDataset(name)
                        : container::writeLinkDataset(node, name, path);
}

bool writePreview(ZelMipMapNode& node, const StoredPreview& preview)
{
    // Stops at the first failure and leaves the node half written, which is why NewPreview hands
    // out only complete ones.
    return nodes::setWidthMM(node, static_cast<float>(preview.sizeMM.width)) &&
           nodes::setHeightMM(node, static_cast<float>(preview.sizeMM.height)) &&
           nodes::writeType(node, preview.hasAlpha ? TextureChannel::ColorAlpha : TextureChannel::Color) &&
           writeLink(node, "ColorSpec", preview.colorSpec) && writeMipChain(node, preview.image) &&
           nodes::setTextureOrigin(node, preview.origin) &&
           node.writeWideStringList("Layout", getPreviewLayout(preview.image.channels(), preview.hasAlpha));
}

/// A preview on its way to its final name.
class NewPreview
{
public:
    NewPreview(PreviewCollection* previews, const StoredPreview& preview)
    {
        if (!previews)
            return;
        // The draft is a child of the same collection as the finished previews, so its name must
        // not hit one of theirs.
        const std::string name = base::makeUniqueChildName(
            "new", [&](const std::string& taken) { return previews->hasChild(taken); }, "_");
        draft_.reset(previews->createChild(name, ZelMipMapNode::staticTypeKey(), false));
        auto* node = dynamic_cast<ZelMipMapNode*>(draft_.get());
        // Set last, after the file has reserved room too: a null node_ is what keeps publish from
        // replacing a preview with an incomplete one.
        if (node && writePreview(*node, preview) && node->file()->reserveRoom())
            node_ = node;
    }

    /// Null unless the preview is complete.
    ZelMipMapNode* node() const { return node_; }
    /// Takes the place of what has the name; null when that fails or the preview isn't complete.
    ZelBaseNode* publish(const std::string& name)
    {
        return node_ ? container::publish(draft_, node_->parent(), name) : nullptr;
    }

private:
    container::DraftNode draft_;
    ZelMipMapNode* node_ = nullptr;
};

base::Texture<float> blendOverCheckerboard(const StoredPreview& preview)
{
    const base::Texture<float>& image = preview.image;
    base::Texture<float> opaque(image.width(), image.height(), 1, image.channels() - 1);
    // For BottomLeft the first row is the bottom one, so the pattern starts dark there. On a
    // square image whose width divides by four, both origins then show the same picture: bright in
    // the top left corner, dark in the bottom left one.
    copyPreviewImageToBuffer({image.data(), image.channels()}, {opaque.data(), opaque.channels()},
                             {nullptr, 0}, opaque.extents(),
                             {.isFirstTileBright = preview.origin != TextureOrigin::BottomLeft,
                              .hasAlpha = true,
                              .drawsCheckerboard = true});
    return opaque;
}

Nodes writeLegacyPreview(ZelRepresentationNode& representation, const std::string& name,
                         const StoredPreview& preview)
{
    // Not tested for null, as writePreviewImageNode comes here only after finding the metadata.
    auto* metaData = nodes::findRepresentationMetaData(representation);
    LegacyPreviews* previews = metaData->findOrCreate(kLegacyPreviews);
    if (!previews)
        return {};
    // Previews have no names there, but the first one is the default.
    const bool replacesDefault = name == "default" && previews->getNumChildren() > 0;
    // With two previews there, the new one is written as "2" and stays so, or moves to "0" as the
    // new default. replacesDefault is worked out before, because the new child changes the count.
    const std::string next = toDecimalString(uint64_t{previews->getNumChildren()});
    auto* node =
        dynamic_cast<ZelImageNode*>(previews->createChild(next, ZelImageNode::staticTypeKey(), false));
    if (!node)
        return {};
    base::Texture<float> image = preview.image;
    // No origin is stored in this layout, so the rows are brought into the order from top to
    // bottom.
    if (preview.origin == TextureOrigin::BottomLeft)
        base::flipImageVertically(image);
    const bool isWritten = writePixels(*node, image) && node->writeDatasetFlags("Data") &&
                           nodes::setWidthMM(*node, static_cast<float>(preview.sizeMM.width)) &&
                           nodes::setHeightMM(*node, static_cast<float>(preview.sizeMM.height)) &&
                           writeLink(*node, "ColorSpec", preview.colorSpec) && node->file()->reserveRoom();
    // The old default gives way only to an image that is completely written. Otherwise this is the
    // node itself, even a failed one, hence the test of isWritten below.
    ZelBaseNode* published =
        isWritten && replacesDefault ? container::moveTo(node, previews, "0", true) : node;
    if (isWritten && published)
        return {published};
    // What was begun under the new number is taken away, so that a failure doesn't add a preview.
    previews->removeChild(next);
    return {};
}

/// Leads readers that know alpha from the opaque preview to the other one.
bool linkSuccessor(ZelBaseNode& opaque, ZelBaseNode& withAlpha)
{
    const std::array version{kFirstWithAlphaOnly.major, kFirstWithAlphaOnly.minor,
                             kFirstWithAlphaOnly.revision};
    return withAlpha.writeInt32Triple("MinSDKVersion", version) &&
           writeLink(opaque, "NodeSupersededBy", &withAlpha);
}

} // namespace

Nodes writePreviewImageNode(ZelRepresentationNode& representation, const std::string& name,
                            const Version& version, const StoredPreview& preview)
{
    // A file with the legacy layout but no metadata node gets the collection.
    const bool isLegacy =
        nodes::hasLegacyLayout(*representation.file()) && nodes::findRepresentationMetaData(representation);
    const bool isSpectral = preview.colorSpec &&
                            nodes::readColorSpecNodeType(*preview.colorSpec) == base::ColorSpecType::Spectral;
    if ((isSpectral && version < kFirstWithSpectra) || (!preview.colorSpec && !isLegacy))
        return {};

    const auto writeOne = [&](const StoredPreview& image) -> Nodes {
        if (isLegacy)
            return writeLegacyPreview(representation, name, image);
        ZelBaseNode* node = NewPreview(representation.findOrCreate(kPreviews), image).publish(name);
        return node ? Nodes{node} : Nodes();
    };
    if (!preview.hasAlpha || (version >= kFirstWithAlphaOnly && !isLegacy))
        return writeOne(preview);
    const base::Texture<float> blended = blendOverCheckerboard(preview);
    const StoredPreview opaque{blended, preview.sizeMM, preview.origin, false, preview.colorSpec};
    if (isLegacy || version < kFirstWithAlpha)
        return writeOne(opaque);

    // Both are written completely before either is published, so that a failure in writing one
    // leaves the existing previews in place.
    NewPreview written(representation.findOrCreate(kPreviews), opaque);
    NewPreview withAlpha(representation.findOrCreate(kPreviewVersions), preview);
    // The successor goes first because the link stores its path, which is final only under its
    // published name, such as "default.1.5.1". The opaque preview takes its name last, with the
    // link already in it.
    ZelBaseNode* successor = written.node() ? withAlpha.publish(name + ".1.5.1") : nullptr;
    ZelBaseNode* published =
        successor && linkSuccessor(*written.node(), *successor) ? written.publish(name) : nullptr;
    return published ? Nodes{published, successor} : Nodes();
}

} // namespace zel::items
