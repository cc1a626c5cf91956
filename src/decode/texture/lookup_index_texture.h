#pragma once

#include "decode/directions/hemisphere_lerp_lut.h"
#include "decode/texture/texture_entry.h"

namespace zel::decode {

/// How a shader reads a table of directions.
struct LookupIndexLayout
{
    /// Directions as places from 0 to 1 among all of them, instead of their numbers.
    bool hasPositions = false;
    /// Weights in a second slice, instead of below the directions.
    bool isArray = false;
};

/// A table as a texture's only level. All materials of an instrument have the same ones, so decoders that are
/// alive share them. T is half or unsigned char.
template <class T>
TextureLevels<T> makeSharedLevel(base::Texture<T> table);

/// A table of directions for shaders. They look it up like lookupDiskGridCell. Throws std::runtime_error for
/// more directions than a float can count.
TextureLevels<base::half> makeLookupIndexTexture(const HemisphereLerpLUT& table,
                                                 const LookupIndexLayout& layout);

/// The same for shaders that take bytes alone, with three rows of cells for each one of the table, the
/// table's height apart: the low bytes of the directions' numbers, the high ones, and the weights, of which
/// 255 make a whole. Throws std::runtime_error for more directions than two bytes can count.
TextureLevels<unsigned char> makeByteLookupIndexTexture(const HemisphereLerpLUT& table);

} // namespace zel::decode
