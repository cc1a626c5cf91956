/*
 * Decodes the planes of stored nodes, once each, and keeps account of how much they hold. What has
 * been read narrows the limit for the next read, and combinations add up in a count of their own,
 * so one object has to serve a whole representation.
 */
#include "items/stored_planes.h"

#include "container/zel_file.h"
#include "nodes/resource_nodes.h"
#include "nodes/texture_layout.h"
#include "nodes/texture_reading.h"

namespace zel::items {

std::optional<Resource::Plane> StoredPlanes::read(const container::ZelResourceNode& source)
{
    if (const auto known = planes_.find(&source); known != planes_.end())
        return known->second;
    // The room that is left. With at most 1000 values and 400 read, it is 600; with 1200 read it
    // is 0, where a plain difference would wrap around.
    const uint64_t most = source.getMostValuesInFile();
    auto levels = nodes::readMipLevels(source, true, most - std::min(most, numValues_));
    if (!levels)
        return {};
    for (const base::Texture<float>& level : *levels)
        numValues_ += level.numValues();

    Resource::Plane plane;
    plane.levels = std::make_shared<MipChain>(std::move(*levels));
    plane.axisPositions = nodes::readDimensions(source);
    for (size_t i = 2; i < plane.axisPositions.size() && plane.axisPositions.size() >= 4; ++i)
        plane.extraExtents.push_back(nodes::getDataDimExtent(source, plane.axisPositions[i]));
    if (!source.file()->isReadOnly())
        source.file()->heldValues().add(plane.levels, {&source});
    if (!plane.levels->empty())
        textures_.add(plane.levels->front().extents());
    return planes_.emplace(&source, std::move(plane)).first->second;
}

bool StoredPlanes::mayMerge(const std::vector<Resource::Plane>& planes,
                            const container::ZelResourceNode& source)
{
    uint64_t numValues = 0;
    for (const Resource::Plane& plane : planes)
        if (!plane.levels->empty())
            numValues += plane.levels->front().numValues();
    return planes.size() < 2 || numValues <= source.getMostValuesInFile();
}

bool StoredPlanes::mayCombine(const base::ImageExtents& extents)
{
    constexpr double kMost = 0x1p33; // some seconds; real materials stay below a tenth of that
    // Counted before the check, so a refused combination also uses up room for later ones.
    numCombined_ += countValues(extents);
    return numCombined_ <= kMost && textures_.mayBecome(extents);
}

} // namespace zel::items
