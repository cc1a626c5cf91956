#pragma once

#include "color/spectrum.h"
#include "container/node_classes.h"

namespace zel::color {

// Spectra as nodes hold them: "Wavelengths", and "Data" with one spectrum a row. A missing node holds none.

SampledSpectrum readSpectrum(const container::ZelSpectrumNode* node);
SpectrumArray readSpectrumArray(const container::ZelSpectrumArrayNode* node);

// Whether all of it was written.
bool writeSpectrum(container::ZelSpectrumNode& node, const SampledSpectrum& spectrum);
bool writeSpectrumArray(container::ZelSpectrumArrayNode& node, const SpectrumArray& spectra);

} // namespace zel::color
