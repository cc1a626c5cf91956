#pragma once

#include "items/resource.h"

namespace zel::decode {

/// A coat's refractive indices as shaders take them, who know 1 alone for a coat that isn't there. Null stays
/// null.
items::ResourcePointer getShaderIors(const items::ResourcePointer& stored);

} // namespace zel::decode
