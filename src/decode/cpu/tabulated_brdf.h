#pragma once

#include <random>
#include <vector>

#include "decode/cpu/cpu_decoder.h"

namespace zel::decode {

struct FloatMatrix
{
    size_t rows = 0, cols = 0;
    std::vector<float> values; ///< row by row
};

/// The mean reflectance of the decoder's material, a row for each half vector and a column for each view
/// direction. Azimuths of half vectors count from that of the view; no value is 0. `generator` chooses the
/// texels whose mean each value is.
FloatMatrix generateTabulatedBrdf(const CPUDecoder& decoder, std::mt19937& generator);

} // namespace zel::decode
