/*
 * Reads measured tables from representation nodes into an item, as a texture resource under the
 * parameter's key. A BRDF becomes one plane. Flake images become a plane each, with a table of
 * plane indices by incidence and flake angle. That table is either built while the images are read
 * or taken from the file, and the latter needs the item's images to be there already. The item is
 * changed only after the data have been read and checked.
 */
#include "items/tabulated_reading.h"

#include <algorithm>
#include <array>
#include <limits>

#include "base/half_conversion.h"
#include "nodes/model_datasets.h"
#include "nodes/representation_size.h"

namespace zel::items {

namespace {

/// Files have a few dozen angles for each axis. A small damaged one may claim a table of gigabytes.
bool isPossibleTable(uint64_t numIncidenceAngles, uint64_t numFlakeAngles)
{
    // Limiting each axis first keeps the product at 2^32 or less, so it can't overflow. 65536 by
    // 256 angles are just accepted, 65536 by 257 are not.
    constexpr uint64_t kMostAngles = 65536, kMostEntries = 1 << 24;
    return numIncidenceAngles <= kMostAngles && numFlakeAngles <= kMostAngles &&
           numIncidenceAngles * numFlakeAngles <= kMostEntries;
}

ResourcePointer makeTableResource()
{
    auto resource = std::make_shared<Resource>();
    resource->isTexture = true;
    resource->channel = base::TextureChannel::Color;
    resource->textureOrigin = base::TextureOrigin::TopLeft;
    resource->setColorSpec(color::defaultSrgbColorSpec());
    return resource;
}

void appendPlane(Resource& resource, base::Texture<float> texture)
{
    auto levels = std::make_shared<MipChain>();
    levels->push_back(std::move(texture));
    // Each plane gets a chain with a single level.
    resource.planes.push_back({std::move(levels), {}, {}});
}

void setTable(ZelRepresentationItem& item, uint64_t numIncidenceAngles, uint64_t numFlakeAngles,
              std::vector<int32_t> table)
{
    // The casts lose nothing, since both callers have passed the numbers through isPossibleTable.
    item.parameters["MaxThetaI"] = static_cast<int32_t>(numIncidenceAngles);
    item.parameters["MaxThetaF"] = static_cast<int32_t>(numFlakeAngles);
    item.parameters["PatchesLookupTable"] = std::move(table);
}

} // namespace

bool readTabulatedBrdf(ZelRepresentationItem& item, const container::ZelTabulatedBrdfNode& node)
{
    std::array<uint64_t, 3> extents;
    // A table with an empty axis counts as unreadable.
    if (!node.getDatasetExtents("Data", extents) || std::ranges::count(extents, 0u) > 0)
        return false;
    // Extents of {90, 180, 3} give a texture 90 wide and 180 high with three channels.
    base::Texture<float> table(extents[0], extents[1], 1, extents[2]);
    if (!node.readFloatDataset("Data", table.data(), table.numValues()))
        return false;
    auto resource = makeTableResource();
    appendPlane(*resource, std::move(table));
    item.setKeyedChild(RepresentationParameter::TabulatedBrdf,
                       std::make_unique<ZelResourceItem>(std::move(resource)));
    return true;
}

bool readFlakesBtf(ZelRepresentationItem& item, const container::ZelFlakesBtfNode& node)
{
    std::array<uint64_t, 5> extents;
    if (!node.getDatasetExtents("Data", extents) || std::ranges::count(extents, 0u) > 0)
        return false;
    const auto [numIncidence, numFlake, height, width, channels] = extents;
    if (!isPossibleTable(numIncidence, numFlake))
        return false;

    auto resource = makeTableResource();
    resource->storageKind = Resource::StorageKind::Half;
    resource->widthMM = nodes::getWidthMM(node);
    resource->heightMM = nodes::getHeightMM(node);
    // Entries start as -1, which chooses no image, and keep that where the loop below skips a
    // patch.
    std::vector<int32_t> table(numIncidence * numFlake, -1);
    const uint64_t numValues = height * width * channels;
    std::vector<base::half> values(table.size() * numValues);
    if (!nodes::readFlakeTexels(node, "Data", values.data(), values.size()))
        return false;
    // Patch i starts at i * numValues and belongs to entry i. If the second of three patches is
    // all zero, the table becomes {0, -1, 1} and the resource has two planes.
    for (size_t i = 0; i < table.size(); ++i) {
        base::Texture<float> patch(width, height, 1, channels);
        base::convertHalfToFloat(values.data() + i * numValues, patch.data(), numValues);
        if (std::all_of(patch.data(), patch.dataEnd(), [](float value) { return value == 0.0f; }))
            continue;
        // The index has to be taken before the plane is appended, while the size is still that of
        // the planes before it.
        table[i] = static_cast<int32_t>(resource->planes.size());
        appendPlane(*resource, std::move(patch));
    }
    setTable(item, numIncidence, numFlake, std::move(table));
    item.setKeyedChild(RepresentationParameter::FlakesBtf,
                       std::make_unique<ZelResourceItem>(std::move(resource)));
    return true;
}

bool readPatchesLookupTable(ZelRepresentationItem& item, const container::ZelFlakesBtfNode& node)
{
    std::array<uint64_t, 2> extents;
    // Unlike in the readers above, an extent of zero passes here and gives an empty table.
    if (!node.getDatasetExtents("PatchesLookupTable", extents) || !isPossibleTable(extents[0], extents[1]))
        return false;
    std::vector<int32_t> table(extents[0] * extents[1]);
    if (!node.readIntDataset("PatchesLookupTable", table.data(), table.size()))
        return false;
    // Every entry chooses an image by its location, and planes only count like these when none is missing.
    const auto* images = item.getKeyedChild(RepresentationParameter::FlakesBtf);
    const size_t numImages = images ? images->locations.size() : 0;
    // While the images have no resource, the number of locations alone decides.
    const bool isComplete = images && (!images->resource() || images->resource()->planes.size() == numImages);
    // Negative entries choose none.
    const auto isValid = [&](int32_t entry) { return entry < static_cast<int64_t>(numImages); };
    if (!isComplete || !std::ranges::all_of(table, isValid))
        return false;
    setTable(item, extents[0], extents[1], std::move(table));
    return true;
}

} // namespace zel::items
