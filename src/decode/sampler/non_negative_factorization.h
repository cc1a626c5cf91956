#pragma once

#include <array>
#include <cstdint>

#include "base/progress_listener.h"
#include "decode/cpu/tabulated_brdf.h"

namespace zel::decode {

/// The state of a random generator, which callers keep from one factorization to the next.
struct NmfRandomState
{
    int32_t idum = 0; ///< at most 0 before the first draw
    int32_t idum2 = 123456789;
    int32_t iy = 0;
    std::array<int32_t, 32> iv{};
};

/// The next number between 0 and 1, both excluded: L'Ecuyer's combined generator with a shuffle.
double nmfInitializeRandom(NmfRandomState& state);

struct NonNegativeFactors
{
    FloatMatrix w; ///< columns sum to 1
    FloatMatrix h;
};

/// Two matrices without negative values whose product comes close to the table. `rank`, at least 1, is the
/// number of w's columns and h's rows. Cells that are negative or not finite count as 0. Equal states give
/// equal results. The listener may be null.
NonNegativeFactors factorizeNonNegative(const FloatMatrix& table, int rank, NmfRandomState& state,
                                        base::ProgressListener* listener);

} // namespace zel::decode
