#pragma once

#include <cstdint>
#include <memory>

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
    /// Writes residual i to out + i * blockSize.
    virtual void evaluateResiduals(float* out, int blockSize) = 0;
};

/// Moves parameters to where the sum of the squared residuals is smallest nearby. The cost function belongs
/// to the caller and outlives the minimizer.
class NonlinearMinimizer
{
public:
    virtual ~NonlinearMinimizer() = default;

    /// Starts at `x` and leaves the best parameters there. It may evaluate the residuals `evaluationFactor`
    /// times for each parameter and once more, and stops when the cost shrinks by less than the part
    /// `tolerance`. Answers the number of evaluations: 0, and `x` as it was, when there are fewer residuals
    /// than parameters.
    virtual int minimize(float* x, float tolerance, int evaluationFactor) = 0;
    /// Derivatives come from steps of this part of a parameter.
    virtual void setDifferentiationStep(float step) = 0;

    /// The Euclidean norm of all residuals.
    virtual float evaluateCost(const float* x) = 0;
    /// The root of their mean square.
    virtual float evaluateNormalizedCost(const float* x) = 0;
};

/// By the method of Levenberg and Marquardt.
std::unique_ptr<NonlinearMinimizer> createNonlinearMinimizer(NonlinearCostFunction& cost, int numParameters,
                                                             int blockSize);

} // namespace zel::minimizer
