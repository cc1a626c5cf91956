#pragma once

#include "base/color_enumerations.h"
#include "color/spectrum.h"

namespace zel::color {

/// The CIE's standard illuminants.
enum class CieSpectralIlluminant {
    A,
    D65,
    D50,
    D75,
    F1,
    F4,
    F8,
    F12,
    HP1,
    HP3,
    D55,
    C,
    F2,
    F3,
    F5,
    F6,
    F7,
    F9,
    F10,
    F11,
    HP2,
    HP4,
    HP5,
    E
};

/// The relative spectral power at 380 to 780 nm in steps of 5 nm, scaled to the mean 1. Throws
/// std::runtime_error for a value outside the enumeration.
SampledSpectrum getCieIlluminantSpectrum(CieSpectralIlluminant illuminant);
/// The same for the illuminants that files name; E is 1 at 360 and 830 nm. Throws for an unlisted name.
SampledSpectrum illuminantSpectrum(base::CieIlluminant illuminant);

} // namespace zel::color
