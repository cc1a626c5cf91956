/*
 * Fits the parameters of a cost function with Eigen's Levenberg-Marquardt solver, and leaves L1
 * fits to the trust-region minimizer. An adapter shows the cost function to the solver as a vector
 * function, which is differentiated by shifting one parameter at a time, even if the cost function
 * knows its Jacobian. Each evaluation sets the cost function's parameters, so after a fit they are
 * those of the last evaluation and not necessarily the best.
 */
#include "minimizer/nonlinear_minimizer.h"

#include <cmath>

#include <unsupported/Eigen/NonLinearOptimization>

#include "minimizer/trust_region_minimizer.h"

namespace zel::minimizer {
namespace {

using Vector = Eigen::VectorXf;

/// The residuals as a vector function, in the form that Eigen's solver wants.
struct ResidualFunctor
{
    using Scalar = float;
    using InputType = Vector;
    using ValueType = Vector;
    using JacobianType = Eigen::MatrixXf;
    enum { InputsAtCompileTime = Eigen::Dynamic, ValuesAtCompileTime = Eigen::Dynamic };

    NonlinearCostFunction* cost;
    int numParameters;
    int blockSize;

    int inputs() const { return numParameters; }
    // Each float of a block counts as a value of its own: 10 residuals in blocks of 3 make 30.
    int values() const { return static_cast<int>(cost->getNumResiduals()) * blockSize; }
    int operator()(const Vector& x, Vector& residuals) const
    {
        cost->setParameters(x.data());
        cost->evaluateResiduals(residuals.data(), blockSize);
        return 0;
    }
};

class NonlinearMinimizerLevenbergMarquardt final : public NonlinearMinimizer
{
public:
    NonlinearMinimizerLevenbergMarquardt(NonlinearCostFunction& cost, int numParameters, int blockSize)
        : residuals_{&cost, numParameters, blockSize}
    {
    }

    int minimize(float* x, float tolerance, int limit) override
    {
        using namespace Eigen::LevenbergMarquardtSpace;

        Eigen::NumericalDiff<ResidualFunctor> function(residuals_, squaredStep_);
        Eigen::LevenbergMarquardt<Eigen::NumericalDiff<ResidualFunctor>, float> solver(function);
        solver.parameters.ftol = tolerance;
        // A round of forward differences needs an evaluation per parameter and one more, so 3
        // parameters and a limit of 100 give a budget of 400.
        solver.parameters.maxfev = (residuals_.numParameters + 1) * limit;

        Eigen::Map<Vector> parameters(x, residuals_.numParameters);
        Vector best = parameters;
        // The solver also refuses a negative tolerance or a budget of 0. It worked on a copy, so x
        // is unchanged then.
        if (solver.minimize(best) == ImproperInputParameters)
            return 0;
        parameters = best;
        return static_cast<int>(solver.nfev);
    }
    // Eigen takes the root of this again, but of no less than float's epsilon, so relative steps
    // below about 3.5e-4 have no effect.
    void setDifferentiationStep(float step) override { squaredStep_ = step * step; }

    float evaluateCost(const float* x) override
    {
        Vector residuals(residuals_.values());
        residuals_(Eigen::Map<const Vector>(x, residuals_.numParameters), residuals);
        return residuals.norm();
    }
    float evaluateNormalizedCost(const float* x) override
    {
        return evaluateCost(x) / std::sqrt(static_cast<float>(residuals_.values()));
    }

private:
    ResidualFunctor residuals_;
    float squaredStep_ = 0.0f;
};

} // namespace

std::unique_ptr<NonlinearMinimizer> createNonlinearMinimizer(NonlinearCostFunction& cost, int numParameters,
                                                             int blockSize, Norm norm)
{
    if (norm == Norm::L1)
        return std::make_unique<TrustRegionQuasiNewtonMinimizer>(cost, numParameters, blockSize);
    return std::make_unique<NonlinearMinimizerLevenbergMarquardt>(cost, numParameters, blockSize);
}

} // namespace zel::minimizer
