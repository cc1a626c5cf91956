#pragma once

#include <limits>

namespace zel::minimizer {

// Closed forms for least squares with one or two unknowns, from sums over the equations "a x + b y = r".
// Where the equations leave something open, the solution is the shortest one. Inline, for loops over texels.

template <typename Real>
Real solveOneUnknown(Real aa, Real ar)
{
    return aa == 0 ? 0 : ar / aa;
}

template <typename Real>
struct TwoUnknowns
{
    Real x;
    Real y;
};

template <typename Real>
TwoUnknowns<Real> solveTwoUnknowns(Real aa, Real ab, Real bb, Real ar, Real br)
{
    const Real determinant = aa * bb - ab * ab;
    const Real trace = aa + bb;
    // With one direction missing, the matrix is its own inverse there but for the square of its trace.
    if (!(determinant > std::numeric_limits<float>::epsilon() * trace * trace)) {
        const Real scale = solveOneUnknown<Real>(trace * trace, 1);
        return {(aa * ar + ab * br) * scale, (ab * ar + bb * br) * scale};
    }
    return {(bb * ar - ab * br) / determinant, (aa * br - ab * ar) / determinant};
}

} // namespace zel::minimizer
