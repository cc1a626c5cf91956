#pragma once

#include "color/spectrum.h"

namespace zel::color {

/// The reflectance factors of a colour chart's 24 patches at 380 to 730 nm in steps of 10 nm. Rows 0, 4, 8,
/// 12, 16 and 20 are the neutral patches, darkest first.
SpectrumArray makeReferenceSpectraTable();

} // namespace zel::color
