#pragma once

#include <memory>

#include "decode/directions/hemisphere_lerp_lut.h"

namespace zel::decode {

// Tables are large, and all materials of an instrument have the same ones. Decoders that are alive share
// them, whatever files they come from.

using HemisphereLUTPointer = std::shared_ptr<const HemisphereLerpLUT>;

/// The table for all decoders that have an equal one.
HemisphereLUTPointer shareHemisphereLerpLUT(HemisphereLerpLUT table);

/// What buildHemisphereLerpLUT makes of the table, and throws. It isn't made again while a decoder has it;
/// the listener then hears nothing.
HemisphereLUTPointer buildSharedHemisphereLerpLUT(HemisphereLerpLUT table, base::ProgressListener* listener);

} // namespace zel::decode
