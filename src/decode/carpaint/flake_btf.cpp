/*
 * Fills a FlakeBtf from a paint's node and measures how densely its lights were sampled.
 * Directions, patches and tile counts are read before the map, because checking the map needs the
 * number of direction pairs, of tiles and of patches. Missing parts give an empty result, while
 * contradictory ones throw. Evaluation later indexes the map and the patches without checks of its
 * own, so it relies on those made here.
 */
#include "decode/carpaint/flake_btf.h"

#include <algorithm>
#include <limits>
#include <stdexcept>

#include "base/logging.h"
#include "brdf/half_difference.h"
#include "nodes/model_datasets.h"
#include "nodes/resource_nodes.h"

namespace zel::decode::carpaint {
namespace {

void require(bool condition)
{
    if (!condition)
        throw std::runtime_error("Corrupt CarpaintFlakes Node");
}

std::vector<Vector3> readDirections(const container::ZelBaseNode& node, const char* dataset)
{
    std::vector<float> values(node.getDatasetNumElements(dataset));
    if (!node.readFloatDataset(dataset, values.data(), values.size()))
        return {};
    std::vector<Vector3> directions;
    // Written as a sum, the bound also holds for an empty list, and one or two values left over at
    // the end are dropped.
    for (size_t i = 0; i + 3 <= values.size(); i += 3)
        directions.push_back({values[i], values[i + 1], values[i + 2]});
    return directions;
}

void readPatches(const container::ZelBaseNode& node, FlakeBtf& flakes)
{
    ZEL_LOG(base::engineLogger, Info, "read patches...");
    std::array<uint64_t, 4> extents; // patches, rows, columns, channels
    if (!node.getDatasetExtents("Patches", extents))
        return;
    base::Texture<base::half>& patches = flakes.patches;
    // The dataset counts patches first, but the texture takes width, height, depth and channels,
    // hence the changed order.
    patches.setSize(extents[2], extents[1], extents[0], extents[3]);
    require(patches.isEmpty() ||
            nodes::readFlakeTexels(node, "Patches", patches.data(), patches.numValues()));
}

void readTileCounts(const container::ZelBaseNode& node, FlakeBtf& flakes)
{
    std::vector<int32_t> counts = nodes::readIntList(node, "SynthSize");
    // A short or absent list is filled up with zeros, and negative counts become 0 below, before
    // they could turn into huge unsigned ones. Either way loadFlakeBtf then finds no surface.
    counts.resize(2);
    flakes.synthTilesX = std::max(counts[0], 0);
    flakes.synthTilesY = std::max(counts[1], 0);
}

/// The map has a list for each pair of directions: the numbers of columns and of rows, and then each tile's
/// patch.
void findSynthEntries(FlakeBtf& flakes)
{
    const std::vector<int32_t>& map = flakes.synthMap;
    const uint64_t numTiles = flakes.synthTilesX * flakes.synthTilesY;
    const auto isPatch = [numPatches = flakes.patches.depth()](int32_t index) {
        return index >= 0 && static_cast<uint64_t>(index) < numPatches;
    };
    // With 2 x 2 tiles and two pairs, the map 2, 2, a, b, c, d, 0, 0 gives the entries 2 and
    // kNoTiles, and position ends at 8. It never passes the map's end, so the subtractions can't
    // wrap.
    size_t position = 0;
    for (size_t i = 0; i < flakes.views.size() * flakes.lights.size(); ++i) {
        require(map.size() - position >= 2);
        const bool isEmpty = map[position] == 0 || map[position + 1] == 0;
        const auto numListed = static_cast<uint64_t>(int64_t{map[position]} * map[position + 1]);
        position += 2;
        flakes.synthEntries.push_back(isEmpty ? FlakeBtf::kNoTiles : position);
        if (isEmpty)
            continue;
        require(numListed == numTiles && map.size() - position >= numTiles);
        const auto begin = map.begin() + static_cast<ptrdiff_t>(position);
        position += numTiles;
        require(std::all_of(begin, map.begin() + static_cast<ptrdiff_t>(position), isPatch));
    }
}

} // namespace

FlakeBtf loadFlakeBtf(const container::ZelCarpaintFlakesNode& node)
{
    constexpr uint64_t kMaxTexels = std::numeric_limits<int32_t>::max(); // of a row or column
    FlakeBtf flakes;
    flakes.views = readDirections(node, "Views");
    flakes.lights = readDirections(node, "Lights");
    if (flakes.views.empty() || flakes.lights.empty())
        return {};
    readPatches(node, flakes);
    ZEL_LOG(base::engineLogger, Info, "read synth...");
    readTileCounts(node, flakes);
    flakes.synthMap = nodes::readIntList(node, "SynthMap");
    if (flakes.synthWidth() == 0 || flakes.synthHeight() == 0 || flakes.synthMap.empty())
        return {};
    // findTileTexel keeps texel positions and tile numbers in 32 bits.
    require(flakes.synthWidth() <= kMaxTexels && flakes.synthHeight() <= kMaxTexels);
    findSynthEntries(flakes);

    for (const Vector3& view : flakes.views)
        flakes.viewPolarAngles.push_back(brdf::angleOf(view.z));
    return flakes;
}

float computeLightSpacing(const FlakeBtf& flakes)
{
    if (flakes.patches.isEmpty())
        return 0.0f;
    // The disk's centre is the normal, and the three lights of its cell are compared pairwise.
    // lightLut has to be set by now, which loadFlakeBtf doesn't do.
    const auto& [a, b, c] = lookupDiskGridCell(*flakes.lightLut, DiskPoint{0.5f, 0.5f}).indices;
    const auto angleBetween = [&](int32_t first, int32_t second) {
        return brdf::angleOf(dotVector3(flakes.lights[first], flakes.lights[second]));
    };
    return (angleBetween(a, b) + angleBetween(b, c) + angleBetween(c, a)) / 3.0f;
}

} // namespace zel::decode::carpaint
