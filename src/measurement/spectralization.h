#pragma once

#include "color/color_spec.h"
#include "container/node_classes.h"

namespace zel::measurement {

/// The matrix that turns colours of a material into the spectra that they most plausibly stand for. Those are
/// the file's own where it knows any for its colours, or else they resemble what the material reflects. Null
/// for a representation whose version isn't supported, and where no matrix leads to the target.
color::MatrixColorTransformPointer
makeSpectralizationTransform(container::ZelRepresentationNode& representation,
                             const std::shared_ptr<const color::NonSpectralColorSpec>& source,
                             const color::ColorSpec& target);

/// Adds as many reference reflectances as the spectra lack to have colours of three dimensions. Changes
/// nothing where that can't be had, as for no spectra.
void completeExampleSpectraRank(color::SpectrumArray& spectra);

} // namespace zel::measurement
