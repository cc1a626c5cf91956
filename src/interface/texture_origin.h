#pragma once

#include <stdexcept>

#include "base/enumerations.h"

namespace zel::interface {

/// As hosts write it: 0 for "TOP_LEFT", 1 for "BOTTOM_LEFT".
inline int textureOriginToInt(base::TextureOrigin origin)
{
    if (!origin.isListed())
        throw std::runtime_error("unknown texture origin");
    return origin.value();
}

} // namespace zel::interface
