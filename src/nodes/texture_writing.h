#pragma once

#include <span>

#include "base/image.h"
#include "container/node_classes.h"

namespace zel::nodes {

// Data are stored in the order of the "Layout" that holds for them, so they always read back as they were.
// The writers answer the resource that holds them now: where it must be of another class, a new node takes
// the place of the old one. Null means failure, and then what was there is there still.

/// One level makes a texture, any other number a mip map. A single texel becomes a uniform value unless
/// `isTexture` is set.
container::ZelResourceNode* writeTexture(container::ZelResourceNode& resource,
                                         std::span<const base::Texture<float>> levels, bool isTexture,
                                         bool half);
/// Gives the axes back that were read as channels: `furtherExtents` are those of all axes but rows and
/// columns.
container::ZelResourceNode* writeTextureWithAxisOrder(container::ZelResourceNode& resource,
                                                      std::span<const base::Texture<float>> levels,
                                                      std::span<const uint64_t> furtherExtents, bool half);

/// No values remove the stored ones.
bool setValues(container::ZelUniformNode& uniform, std::span<const float> values);

} // namespace zel::nodes
