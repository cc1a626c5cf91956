#pragma once

#include <algorithm>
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
    // Columns may differ in size by any factor: what counts is how far they are from being parallel.
    constexpr Real kPrecision = 4 * std::numeric_limits<float>::epsilon();
    const Real determinant = aa * bb - ab * ab;
    const Real trace = aa + bb;
    // With one direction missing, the matrix is its own inverse there but for the square of its trace.
    if (!(determinant > kPrecision * aa * bb)) {
        const Real scale = solveOneUnknown<Real>(trace * trace, 1);
        return {(aa * ar + ab * br) * scale, (ab * ar + bb * br) * scale};
    }
    return {(bb * ar - ab * br) / determinant, (aa * br - ab * ar) / determinant};
}

/// The same for unknowns that can't be negative.
template <typename Real>
TwoUnknowns<Real> solveTwoNonNegativeUnknowns(Real aa, Real ab, Real bb, Real ar, Real br)
{
    const TwoUnknowns<Real> free = solveTwoUnknowns(aa, ab, bb, ar, br);
    if (free.x >= 0 && free.y >= 0)
        return free;
    // One of them is 0: the one whose equations gain less from the other.
    const Real x = std::max<Real>(solveOneUnknown(aa, ar), 0);
    const Real y = std::max<Real>(solveOneUnknown(bb, br), 0);
    return x * ar >= y * br ? TwoUnknowns<Real>{x, 0} : TwoUnknowns<Real>{0, y};
}

/// The sums, for equations that come one after the other.
template <typename Real>
struct TwoUnknownsSums
{
    Real aa = 0, ab = 0, bb = 0, ar = 0, br = 0;

    void add(Real a, Real b, Real r, Real weight = 1)
    {
        aa += weight * a * a;
        ab += weight * a * b;
        bb += weight * b * b;
        ar += weight * a * r;
        br += weight * b * r;
    }
    TwoUnknowns<Real> solveNonNegative() const { return solveTwoNonNegativeUnknowns(aa, ab, bb, ar, br); }
};

} // namespace zel::minimizer
