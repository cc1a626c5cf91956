#pragma once

#include "fitting/fitting_color_space.h"
#include "fitting/sample_records.h"
#include "measurement/measurement.h"

namespace zel::fitting {

/// What an instrument with one lamp at a time saw, in the target's colours. Nothing, and an error in the log,
/// when a sample has no way there.
BrdfSampleTuples
convertSamplesToFittingColorSpace(const measurement::Measurement& measurement,
                                  const color::ColorSpec& target = *color::defaultXyzColorSpec());

} // namespace zel::fitting
