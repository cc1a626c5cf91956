#pragma once

#include <optional>
#include <span>
#include <vector>

#include "base/image.h"
#include "container/node_classes.h"

namespace zel::nodes {

// The values of resources as float textures. Nothing is converted but 16-bit floats and the order of the
// axes. With `flatten`, the slices of a texture become channels, and so do further axes, without which such
// data can't be read.

/// The extents with which that mip level reads; none when it can't be read.
std::optional<base::ImageExtents> getTextureExtents(const container::ZelResourceNode& resource, int level,
                                                    bool flatten);
/// Reads straight into the caller's memory, which holds exactly as many values as the extents say.
bool readTexture(const container::ZelResourceNode& resource, int level, bool flatten,
                 std::span<float> values);
std::optional<base::Texture<float>> readTexture(const container::ZelResourceNode& resource, int level,
                                                bool flatten);
/// Every level, largest first; a single value counts as one texel. None when a level can't be read, or when
/// they have more than `maxValues` together.
std::optional<std::vector<base::Texture<float>>> readMipLevels(const container::ZelResourceNode& resource,
                                                               bool flatten, uint64_t maxValues = ~0ull);

} // namespace zel::nodes
