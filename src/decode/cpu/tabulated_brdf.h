#pragma once

#include <random>
#include <vector>

#include "decode/cpu/cpu_decoder.h"

namespace zel::decode {

/// The mean reflectance of a decoder's material, a row for each half vector and a column for each view
/// direction. Azimuths of half vectors count from that of the view; no value is 0.
struct TabulatedBrdf
{
    size_t rows = 0, cols = 0;
    std::vector<float> values; ///< row by row
};

/// `generator` chooses the texels whose mean each value is.
TabulatedBrdf generateTabulatedBrdf(const CPUDecoder& decoder, std::mt19937& generator);

} // namespace zel::decode
