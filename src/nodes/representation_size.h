#pragma once

#include "container/node_classes.h"

namespace zel::nodes {

using container::ZelRepresentationNode;

// The size of a representation's textures, 0 when it has none. Where they differ, the largest counts.

float getWidthMM(const ZelRepresentationNode& representation);
float getHeightMM(const ZelRepresentationNode& representation);
int32_t getWidthPixel(const ZelRepresentationNode& representation);
int32_t getHeightPixel(const ZelRepresentationNode& representation);
/// Whether the appearance changes over the surface.
bool isSpatiallyVarying(const ZelRepresentationNode& representation);

} // namespace zel::nodes
