#pragma once

#include <cstdint>
#include <memory>

#include "minimizer/norm.h"

namespace zel::minimizer {

/// Solves more linear equations than there are unknowns as well as they can be. One object serves any number
/// of systems of the same shape, one after the other.
class LinearMinimizer
{
public:
    virtual ~LinearMinimizer() = default;

    /// Forgets all equations.
    virtual void reset() = 0;
    /// Adds "coefficients * x = rightHandSide". Throws std::runtime_error "got more equations than
    /// specified".
    virtual void addEquation(const float* coefficients, float rightHandSide) = 0;
    /// Writes the unknowns and answers how sensitive they are to errors: the largest singular value over the
    /// smallest, or -1 when they came from a closed form. Throws std::runtime_error when the equations aren't
    /// finite. They stay, and more may follow.
    virtual float solve(float* x) = 0;
};

/// Least squares, or least absolute residuals, which start from there. `robust` is for systems that may be
/// nearly singular: it avoids the normal equations, which square the condition of a system. Up to four
/// unknowns that are neither robust nor kept from becoming negative take any number of equations and no
/// memory for them.
std::unique_ptr<LinearMinimizer> createLinearMinimizer(int64_t numEquations, int numUnknowns,
                                                       bool nonNegative, bool robust, Norm norm = Norm::L2);

} // namespace zel::minimizer
