#pragma once

namespace zel::minimizer {

/// What a fit makes small of its residuals: the sum of their squares (L2), or that of their absolute values
/// (L1), which a few residuals far off hardly move.
enum class Norm { L1, L2 };

} // namespace zel::minimizer
