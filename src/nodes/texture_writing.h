#pragma once

#include <span>
#include <string>
#include <vector>

#include "base/image.h"
#include "container/node_classes.h"

namespace zel::nodes {

// Writers answer the resource that holds the data now: where these need another class, a new node takes the
// place of the old one, under its name. Null means failure, and then the old data are still there.

/// One level makes a texture, several a mip map. A single texel is stored as a uniform value unless
/// `isTexture` is set.
container::ZelResourceNode* writeTexture(container::ZelResourceNode& resource,
                                         std::span<const base::Texture<float>> levels, bool isTexture,
                                         bool half);
/// Stores the axes in the order of `layout`, which becomes the "Layout" of the data. A texture whose slices
/// or further axes were read as channels gets them back: `furtherExtents` are those of the axes other than
/// "V" and "U", in stored order.
container::ZelResourceNode* writeTextureWithAxisOrder(container::ZelResourceNode& resource,
                                                      std::span<const base::Texture<float>> levels,
                                                      std::span<const std::wstring> layout,
                                                      std::span<const uint64_t> furtherExtents);

/// No values remove the stored ones.
bool setValues(container::ZelUniformNode& uniform, std::span<const float> values);

} // namespace zel::nodes
