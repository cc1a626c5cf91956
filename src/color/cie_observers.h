#pragma once

#include "color/spectrum.h"

namespace zel::color {

// The colour-matching functions x, y and z of the CIE's standard observers, one a row, in steps of 5 nm.

/// 2 degrees.
SpectrumArray makeCie1931Observer();
/// 10 degrees.
SpectrumArray makeCie1964Observer();
/// 2 degrees, from the cone fundamentals of 2006.
SpectrumArray makeCie2006Observer();

} // namespace zel::color
