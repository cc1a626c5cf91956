#pragma once

#include <vector>

#include "decode/cpu/cpu_decoder.h"

namespace zel::decode {

struct FloatMatrix
{
    size_t rows = 0, cols = 0;
    std::vector<float> values; ///< row by row
};

/// How much light each half vector reflects to a viewer, as a mean over the decoder's material: a row for
/// each half vector and a column for each view direction. Azimuths of half vectors count from that of the
/// view; no value is 0.
FloatMatrix generateTabulatedBrdf(const CPUDecoder& decoder);

} // namespace zel::decode
