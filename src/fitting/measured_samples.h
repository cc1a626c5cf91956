#pragma once

#include "fitting/sample_records.h"
#include "measurement/measurement.h"

namespace zel::fitting {

/// What an instrument with one lamp at a time saw, in the colours of fits. Nothing, and an error in the log,
/// when a sample has none.
BrdfSampleTuples convertSamplesToFittingColorSpace(const measurement::Measurement& measurement);

} // namespace zel::fitting
