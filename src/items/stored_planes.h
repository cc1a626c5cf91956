#pragma once

#include <optional>
#include <unordered_map>

#include "container/node_classes.h"
#include "items/texture_resizing.h"

namespace zel::items {

/// The textures that one representation reads. Links and repeated locations can make a small file name the
/// same data thousands of times: each node is decoded once, and what all of them take is bounded.
class StoredPlanes
{
public:
    /// None when it can't be read, or when the file can't honestly hold so much.
    std::optional<Resource::Plane> read(const container::ZelResourceNode& source);
    /// Whether planes that are about to become one texture are no more than the file can hold.
    static bool mayMerge(const std::vector<Resource::Plane>& planes,
                         const container::ZelResourceNode& source);
    /// Whether an operator may combine two textures in one of that size, after all others that asked.
    bool mayCombine(const base::ImageExtents& extents);

private:
    std::unordered_map<const container::ZelResourceNode*, Resource::Plane> planes_;
    MeetingTextures textures_;
    uint64_t numValues_ = 0;
    double numCombined_ = 0;
};

} // namespace zel::items
