/*
 * Turns the datasets of resources into float textures. `findTexture` first describes a dataset by
 * its extents and axis order without reading values, and passes mip maps and enumerations on to a
 * member. That description alone answers `getTextureExtents`, while the other functions hand it to
 * `read`.
 */
#include "nodes/texture_reading.h"

#include <algorithm>

#include "nodes/axis_permutation.h"
#include "nodes/resource_nodes.h"
#include "nodes/texture_layout.h"

namespace zel::nodes {
namespace {

using Texture = base::Texture<float>;

/// A dataset as a texture takes it.
struct StoredTexture
{
    // Borrowed, so the description must not outlive the node.
    const ZelResourceNode* node;
    const char* dataset;
    std::vector<uint64_t> order; ///< of the stored axes in the texture's memory, unless it is the same there
    base::ImageExtents extents;

    uint64_t numValues() const { return extents.width * extents.height * extents.depth * extents.channels; }
};

// The elements become the channels of a single pixel: three values give 1 x 1 x 1 x 3. One axis
// needs no reordering, so the order stays empty.
std::optional<StoredTexture> findTexel(const ZelResourceNode& node, const char* dataset)
{
    const uint64_t count = node.getDatasetNumElements(dataset);
    if (count == 0)
        return {};
    return StoredTexture{&node, dataset, {}, {1, 1, 1, count}};
}

/// Rows and columns lie in slices, unless these are among the channels.
std::optional<StoredTexture> findTexels(const container::ZelDataNode& node, bool flatten)
{
    const size_t rank = getDataNumDims(node);
    if (rank == 1)
        return findTexel(node, "Data");
    std::vector<uint64_t> extents(rank);
    // An extent of zero is refused, as there would be no values to read.
    if (!node.getDatasetExtents("Data", extents) || std::ranges::count(extents, 0u) != 0 ||
        (rank > 4 && !flatten))
        return {};

    std::vector<uint64_t> order = deriveAxisOrder(readLayout(node), rank);
    // Rows come first in the order and columns second, so the width is at `order[1]`.
    base::ImageExtents size{extents[order[1]], extents[order[0]], 1, 1};
    const bool hasSlices = rank == 4 && !flatten;
    if (hasSlices)
        size.depth = extents[order[2]];
    // When flattened, the slices are multiplied in here. Unnamed data of 5 x 480 x 640 x 3 get 15
    // channels, and otherwise a depth of 5 and 3 channels.
    for (size_t i = hasSlices ? 3 : 2; i < rank; ++i)
        size.channels *= extents[order[i]];
    // Memory has slices before rows, so the third entry moves to the front: 1, 2, 0, 3 becomes 0,
    // 1, 2, 3.
    if (hasSlices)
        std::rotate(order.begin(), order.begin() + 2, order.begin() + 3);
    // An empty order stands for data that can be read as they lie. The extents have been taken
    // from it by now, so it can be cleared.
    if (isSameInMemory(extents, order))
        order.clear();
    return StoredTexture{&node, "Data", std::move(order), size};
}

std::optional<StoredTexture> findTexture(const ZelResourceNode& resource, int level, bool flatten)
{
    switch (getResourceKind(resource)) {
    case ResourceKind::Data:
        // Single data have no further levels.
        if (level == 0)
            return findTexels(static_cast<const container::ZelDataNode&>(resource), flatten);
        return {};
    case ResourceKind::TrichromaticColor:
        if (level == 0 && resource.getDatasetNumElements("Values") == 3)
            return findTexel(resource, "Values");
        return {};
    case ResourceKind::MipMap:
    case ResourceKind::Enumeration:
        // The level picks the member, which is then read at its own level 0. A mip map inside an
        // enumeration therefore gives its first level.
        if (const auto* member = level >= 0 ? getMember(resource, level) : nullptr)
            return findTexture(*member, 0, flatten);
        return {};
    default:
        return {};
    }
}

bool read(const StoredTexture& texture, float* values)
{
    return texture.node->readFloatDataset(texture.dataset, values, texture.numValues(), texture.order);
}

std::optional<Texture> read(const std::optional<StoredTexture>& stored)
{
    if (!stored)
        return {};
    Texture texture(stored->extents);
    if (!read(*stored, texture.data()))
        return {};
    return texture;
}

} // namespace

std::optional<base::ImageExtents> getTextureExtents(const ZelResourceNode& resource, int level, bool flatten)
{
    const auto stored = findTexture(resource, level, flatten);
    return stored ? std::optional(stored->extents) : std::nullopt;
}

bool readTexture(const ZelResourceNode& resource, int level, bool flatten, std::span<float> values)
{
    const auto stored = findTexture(resource, level, flatten);
    // The sizes are compared before the read, which would otherwise write past the caller's memory
    // or leave part of it unfilled.
    return stored && stored->numValues() == values.size() && read(*stored, values.data());
}

std::optional<Texture> readTexture(const ZelResourceNode& resource, int level, bool flatten)
{
    return read(findTexture(resource, level, flatten));
}

std::optional<std::vector<Texture>> readMipLevels(const ZelResourceNode& resource, bool flatten,
                                                  uint64_t maxValues)
{
    const ResourceKind kind = getResourceKind(resource);
    // `findTexture` gives none for these two kinds, so they are read here as one texel.
    const bool isTexel = kind == ResourceKind::Uniform || kind == ResourceKind::Spectrum;
    const bool hasMembers = kind == ResourceKind::MipMap || kind == ResourceKind::Enumeration;
    // A container without members has no levels: the result is an empty list, not none.
    const size_t numLevels = hasMembers ? resource.getNumChildren() : 1;

    std::vector<Texture> levels;
    for (size_t i = 0; i < numLevels; ++i) {
        const auto stored =
            isTexel ? findTexel(resource, "Data") : findTexture(resource, static_cast<int>(i), flatten);
        // Checked before memory for the level is allocated, and before the subtraction, which
        // would wrap around below zero. With a limit of 100, levels of 64 and 16 values leave 20
        // for the rest.
        if (!stored || stored->numValues() > maxValues)
            return {};
        maxValues -= stored->numValues();
        auto level = read(stored);
        if (!level)
            return {};
        levels.push_back(std::move(*level));
    }
    return levels;
}

} // namespace zel::nodes
