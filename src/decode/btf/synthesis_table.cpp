/*
 * Reads the table that puts a large texture together from stored tiles, and checks it against the
 * size wanted. Reading passes no judgement: missing counts become 0 and an unreadable table stays
 * empty, which covers() then refuses. findTexel divides by the tile size and the number of tiles
 * without checks of its own, so covers() must have accepted the size first.
 */
#include "decode/btf/synthesis_table.h"

#include <algorithm>
#include <array>
#include <limits>

#include "container/resource_locations.h"
#include "nodes/resource_operators.h"

namespace zel::decode {

uint64_t SynthesisTable::numTexels() const
{
    // With counts read from 32-bit integers each side stays below 2^62, so only this last product
    // can overflow.
    uint64_t count;
    return __builtin_mul_overflow(atlasWidth(), atlasHeight(), &count) ? std::numeric_limits<uint64_t>::max()
                                                                       : count;
}

bool SynthesisTable::covers(uint64_t width, uint64_t height) const
{
    // Texels in the atlas mean that no tile size or count is 0, so the divisions below are defined
    // and the loops advance.
    if (numTexels() == 0 || width * height == 0 || width > tileWidth * synthLUT.width() ||
        height > tileHeight * synthLUT.height())
        return false;
    // Visits one texel per cell, a partly shown last one included: a width of 100 with tiles of 64
    // checks x = 0 and 64.
    for (uint64_t y = 0; y < height; y += tileHeight)
        for (uint64_t x = 0; x < width; x += tileWidth) {
            const int32_t tile = *synthLUT.pixel(x / tileWidth, y / tileHeight);
            if (tile < 0 || static_cast<uint64_t>(tile) >= numTilesX * numTilesY)
                return false;
        }
    return true;
}

std::optional<SynthesisTable> readSynthesisTable(const container::ZelDfmfNode& representation)
{
    const auto* lookup = nodes::findParameterResource<nodes::ZelResourceLookupOperatorNode>(
        representation, nodes::RepresentationParameter::SynthesisLut);
    const auto* resource = lookup ? container::resolveResourceLocation(*lookup, 0) : nullptr;
    if (!resource)
        return std::nullopt;

    // Negative counts become 0, as the cast would turn them into huge ones.
    const auto readCount = [&](const char* name) {
        int32_t count = 0;
        representation.readIntDataset(name, &count, 1);
        return static_cast<uint64_t>(std::max(count, 0));
    };
    SynthesisTable table{.tileWidth = readCount("TileWidthPixel"),
                         .tileHeight = readCount("TileHeightPixel"),
                         .numTilesX = readCount("NumTilesX"),
                         .numTilesY = readCount("NumTilesY")};
    std::array<uint64_t, 2> extents{};
    if (resource->getDatasetExtents("Data", extents)) {
        // The first extent counts the cells across, the second those down.
        table.synthLUT.setSize(extents[0], extents[1], 1, 1);
        if (!resource->readIntDataset("Data", table.synthLUT.data(), table.synthLUT.numValues()))
            table.synthLUT = {};
    }
    return table;
}

} // namespace zel::decode
