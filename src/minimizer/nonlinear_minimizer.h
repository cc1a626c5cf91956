#pragma once

#include <cstdint>
#include <memory>
#include <stdexcept>

#include "minimizer/norm.h"

namespace zel::minimizer {

/// What a fit makes small: residuals that depend on the parameters in any way. Each residual is a block of
/// floats, as many as the minimizer was made for.
class NonlinearCostFunction
{
public:
    virtual ~NonlinearCostFunction() = default;

    /// `x` stays valid until the next call.
    virtual void setParameters(const float* x) = 0;
    virtual int64_t getNumResiduals() const = 0;
    /// Writes residual i to out + i * blockSize. Without an own way to do that, one after the other.
    virtual void evaluateResiduals(float* out, int blockSize)
    {
        for (int64_t i = 0; i < getNumResiduals(); ++i)
            evaluateResidual(i, out + i * blockSize);
    }
    /// Writes a single residual.
    virtual void evaluateResidual(int64_t, float*)
    {
        throw std::runtime_error("Memory efficient variant not implemented");
    }

    // How the residuals change with the parameters, for those that know it. Others are differentiated by
    // steps.

    virtual bool hasJacobian() const { return false; }
    /// The derivatives of residual i: for each parameter a block.
    virtual void getJacobianRow(int64_t, float*) const {}
};

/// Moves parameters to where the norm of the residuals is smallest nearby. The cost function belongs to the
/// caller and outlives the minimizer.
class NonlinearMinimizer
{
public:
    virtual ~NonlinearMinimizer() = default;

    /// Starts at `x` and leaves the best parameters there. Answers how much work that was.
    ///
    /// L2: it may evaluate the residuals `limit` times for each parameter and once more, and stops when the
    /// cost shrinks by less than the part `tolerance`. The answer is the number of evaluations: 0, and `x` as
    /// it was, when there are fewer residuals than parameters.
    ///
    /// L1: it takes at most `limit` steps, and stops when gradient or step are shorter than `tolerance`. The
    /// answer is the number of steps.
    virtual int minimize(float* x, float tolerance, int limit) = 0;
    /// Derivatives come from steps of this part of a parameter; for L1, of this length.
    virtual void setDifferentiationStep(float step) = 0;
    /// How far an L1 fit goes with its first step, and with any.
    virtual void setTrustRegionRadii(float, float) {}

    /// The norm of all residuals.
    virtual float evaluateCost(const float* x) = 0;
    /// For L2 the root of their mean square, for L1 their mean absolute value.
    virtual float evaluateNormalizedCost(const float* x) = 0;
};

/// By the method of Levenberg and Marquardt for L2, and by quasi-Newton steps in a trust region for L1.
std::unique_ptr<NonlinearMinimizer> createNonlinearMinimizer(NonlinearCostFunction& cost, int numParameters,
                                                             int blockSize, Norm norm = Norm::L2);

} // namespace zel::minimizer
