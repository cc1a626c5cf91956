/*
 * Measures representations in texels and in millimetres with one set of templates, each driven by
 * a Measure that says where to read one dimension. The recursive getSize picks a method by node
 * class: chunked data asks its first chunk, car paint multiplies patch size by patch count,
 * layered nodes take the largest of their layers, and the rest take the largest of their
 * resources. Metadata of the representation serves as a fallback or a further candidate, depending
 * on the method. A size of 0 means that none was found.
 */
#include "nodes/representation_size.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <set>

#include "container/material_node.h"
#include "container/node_walk.h"
#include "nodes/btf_tables.h"
#include "nodes/chunk_table.h"
#include "nodes/representation_class.h"
#include "nodes/representation_nodes.h"
#include "nodes/resource_listing.h"
#include "nodes/resource_nodes.h"
#include "nodes/resource_operators.h"

namespace zel::nodes {
namespace {

using container::ZelCarpaintFlakesNode;

/// The width or the height, in texels or in millimetres.
template <class Number>
struct Measure
{
    // Floating-point measures are millimetres and integer ones are texels. The branches on this
    // flag decide where metadata or a separately stored paint size may be used.
    static constexpr bool isPhysical = std::is_floating_point_v<Number>;

    const char* dataset; ///< of a representation's metadata
    Number (*ofResource)(const ZelResourceNode&, Number otherwise, LegacyPlaces);
    size_t axis; ///< in the number of patches, from which the flakes of a car paint are laid out
    // No value sends measureFlakes on to its fallback, while 0 counts as an answer and makes the
    // whole size 0.
    std::optional<double> (*ofPatch)(const ZelCarpaintFlakesNode&);
};

template <size_t axis>
std::optional<double> readPatchPixels(const ZelCarpaintFlakesNode& flakes)
{
    std::array<uint64_t, 4> extents{}; // patches, rows, columns and channels
    // Axis 0 reads extents[2], the columns, for the width, and axis 1 reads extents[1], the rows,
    // for the height. A missing table gives 0 rather than no value.
    return flakes.getDatasetExtents("Patches", extents) ? extents[2 - axis] : 0;
}

template <size_t axis>
std::optional<double> readPatchMM(const ZelCarpaintFlakesNode& flakes)
{
    constexpr const char* datasets[] = {"PatchesWidthMM", "PatchesHeightMM"};
    float size;
    if (flakes.readFloatDataset(datasets[axis], &size, 1) && std::isfinite(size))
        return size;
    // A dataset that exists but cannot be read, or holds no finite number, counts as 0. Only a
    // missing one gives no value and so lets the metadata answer.
    return flakes.hasDataset(datasets[axis]) ? std::optional(0.0) : std::nullopt;
}

// In each of these, the axis and the template argument of the patch reader must agree, or the
// patch count of one direction would be multiplied by the patch size of the other.
constexpr Measure<int32_t> kWidthPixel{"WidthPixel", getWidthPixel, 0, readPatchPixels<0>};
constexpr Measure<int32_t> kHeightPixel{"HeightPixel", getHeightPixel, 1, readPatchPixels<1>};
constexpr Measure<float> kWidthMM{"WidthMM", getWidthMM, 0, readPatchMM<0>};
constexpr Measure<float> kHeightMM{"HeightMM", getHeightMM, 1, readPatchMM<1>};

template <class Number>
Number readMetaData(const ZelRepresentationNode& representation, const Measure<Number>& measure)
{
    const auto* metaData = findRepresentationMetaData(representation);
    Number size;
    // The order of the conditions matters: size has no value until readDataset succeeds. Missing
    // metadata, a failed read and a number that is not finite all give 0.
    return metaData && metaData->readDataset(measure.dataset, &size, 1) && std::isfinite(size) ? size : 0;
}

template <class Number>
Number findLargest(const ZelRepresentationNode& representation, const Measure<Number>& measure)
{
    Number largest = 0;
    for (const ZelResourceNode* resource : resolveResourceLookup(representation))
        largest = std::max(largest, measure.ofResource(*resource, 0, LegacyPlaces::Ignore));
    // The textures of these paints have no size of their own. It stands beside them.
    if (measure.isPhysical && largest == 0 &&
        getRepresentationClass(representation, true) == RepresentationClass::CarPaint2) {
        // Reached only if no texture gave a physical size. Each step may find nothing, and then
        // largest stays 0 and the metadata decides.
        const auto* material = representation.findAncestor<container::ZelMaterialNode>();
        const auto* resources = material ? material->findResources() : nullptr;
        if (const auto* paint = resources ? resources->find(container::kCarPaintSize) : nullptr)
            largest = std::max(largest, measure.ofResource(*paint, 0, LegacyPlaces::Search));
    }
    // Metadata competes with the textures instead of merely filling in for them: textures of 512
    // texels and metadata of 1024 give 1024.
    return std::max(largest, readMetaData(representation, measure));
}

template <class Number>
Number measureFlakes(const container::ZelCarpaintNode& paint, const Measure<Number>& measure)
{
    const auto* flakes = findOperand<ZelCarpaintFlakesNode>(paint);
    int32_t numPatches[2];
    if (flakes && flakes->readIntDataset("SynthSize", numPatches, 2))
        if (const auto patch = measure.ofPatch(*flakes))
            return static_cast<Number>(std::min<double>(std::max(numPatches[measure.axis], 0) * *patch,
                                                        std::numeric_limits<Number>::max()));
    // Texel sizes get no help from metadata here, so without a usable patch layout they are 0.
    return measure.isPhysical ? readMetaData(paint, measure) : 0;
}

/// The chunks are equally large.
template <class Number>
Number measureChunks(const ZelChunkedDataNode& btf, const Measure<Number>& measure)
{
    const auto* chunks = findChunks(btf);
    // The chunk at 0, 0 stands for all of them. Metadata is read only if that chunk is missing or
    // has no positive size.
    const ZelResourceNode* first = chunks ? getChunkResource(*chunks, 0, 0) : nullptr;
    const Number size = first ? measure.ofResource(*first, 0, LegacyPlaces::Search) : 0;
    return size > 0 ? size : readMetaData(btf, measure);
}

/// Layers may lead back to the node that has them, and on many ways to the same representation. Each that was
/// `measured` counts once.
template <class Number>
Number getSize(const ZelRepresentationNode& representation, const Measure<Number>& measure,
               std::set<container::ObjectInfo::Id>& measured)
{
    // A representation met again adds 0, which cannot change a maximum. This also ends the
    // recursion when layers form a cycle.
    if (!measured.insert(representation.id()).second)
        return 0;
    if (const auto* chunked = dynamic_cast<const ZelChunkedDataNode*>(&representation))
        return measureChunks(*chunked, measure);
    if (const auto* paint = dynamic_cast<const container::ZelCarpaintNode*>(&representation))
        return measureFlakes(*paint, measure);
    if (!dynamic_cast<const container::ZelLayeredNode*>(&representation))
        return findLargest(representation, measure);

    // For millimetres, metadata on the layered node overrides its layers, even if the value read
    // from it is 0. Texel sizes are always taken from the layers.
    if (measure.isPhysical && findRepresentationMetaData(representation))
        return readMetaData(representation, measure);
    Number largest = 0;
    const auto* layers = getOperandsEnumeration(representation);
    for (size_t i = 0; layers && i < layers->getNumChildren(); ++i)
        if (const auto* lookup = dynamic_cast<container::ZelRepresentationLookupNode*>(layers->getElement(i)))
            if (const auto* layer = lookup->findTarget())
                largest = std::max(largest, getSize(*layer, measure, measured));
    return largest;
}

template <class Number>
Number getSize(const ZelRepresentationNode& representation, const Measure<Number>& measure)
{
    // Each measurement starts with an empty set. Width and height are separate walks, so the
    // largest of each may come from different layers.
    std::set<container::ObjectInfo::Id> measured;
    return getSize(representation, measure, measured);
}

} // namespace

float getWidthMM(const ZelRepresentationNode& representation)
{
    return getSize(representation, kWidthMM);
}

float getHeightMM(const ZelRepresentationNode& representation)
{
    return getSize(representation, kHeightMM);
}

int32_t getWidthPixel(const ZelRepresentationNode& representation)
{
    return getSize(representation, kWidthPixel);
}

int32_t getHeightPixel(const ZelRepresentationNode& representation)
{
    return getSize(representation, kHeightPixel);
}

bool isSpatiallyVarying(const ZelRepresentationNode& representation)
{
    const auto* chunked = dynamic_cast<const ZelChunkedDataNode*>(&representation);
    // A chunk table settles the question alone. Without one, chunked data is treated like other
    // representations, and a single varying look-up below the node is enough.
    if (const auto* chunks = chunked ? findChunks(*chunked) : nullptr)
        return isSpatiallyVarying(*chunks);
    return std::ranges::any_of(
        container::collectDescendants<container::ZelResourceLookupOperatorNode>(representation),
        [](const auto* lookup) { return isSpatiallyVarying(*lookup); });
}

} // namespace zel::nodes
