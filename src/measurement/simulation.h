#pragma once

#include <memory>

#include "base/progress.h"
#include "decode/cpu/cpu_decoder.h"
#include "measurement/measurement.h"

namespace zel::measurement {

/// Tells what an instrument would see of a decoded material.
struct CPUDecoderMeasurementSimulation
{
    const decode::CPUDecoder& decoder;
    /// How many positions of an aperture, and directions of a light that has several, stand for all of them.
    size_t numSamples = 100;
    color::ColorSpecPointer colorSpec = nullptr; ///< of the values; the decoder's own for null

    /// A reflectance sample for each of the instrument's geometries. Null when the listener cancels; throws
    /// std::runtime_error when the simulation fails. Positions are drawn anew each time.
    std::shared_ptr<const Measurement> simulate(const DevicePointer& device,
                                                const base::Progress& progress) const;
};

} // namespace zel::measurement
