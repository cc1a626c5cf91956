/*
 * Minimizes the sum of absolute residuals by quasi-Newton steps that a trust radius keeps short.
 * Each round derives a step from the gradient and the estimated curvature, evaluates cost and
 * gradient at the trial point, learns the curvature from them even if the step is then rejected,
 * and adapts the radius to how much of the promised gain came true. Evaluating the cost refills
 * the shared residuals and sets the cost function's parameters. A gradient from the Jacobian
 * relies on both, so it has to directly follow the evaluation at the same point.
 */
#include "minimizer/trust_region_minimizer.h"

#include <algorithm>
#include <cmath>

#include <Eigen/Core>

namespace zel::minimizer {
namespace {

using Matrix = Eigen::MatrixXf;
using Vector = Eigen::VectorXf;

/// The gradient of the cost: of the rows of its Jacobian, or else from a small step along each parameter.
class Gradient
{
public:
    Gradient(NonlinearMinimizer& minimizer, NonlinearCostFunction& cost, int blockSize, float step)
        : minimizer_(minimizer), cost_(cost), blockSize_(blockSize), step_(step)
    {
    }

    /// `residuals` and `value` are those at `x`.
    Vector operator()(Vector x, float value, const std::vector<float>& residuals) const
    {
        // `residuals` is the minimizer's own buffer, which evaluations along the steps overwrite.
        // Only the Jacobian's branch reads it.
        return cost_.hasJacobian() ? fromJacobian(x.size(), residuals) : fromSteps(std::move(x), value);
    }

private:
    Vector fromJacobian(Eigen::Index numParameters, const std::vector<float>& residuals) const
    {
        Vector gradient = Vector::Zero(numParameters);
        std::vector<float> row(numParameters * blockSize_);
        for (size_t i = 0; i < residuals.size(); ++i) {
            if (i % blockSize_ == 0)
                cost_.getJacobianRow(static_cast<int64_t>(i / blockSize_), row.data());
            // The derivative of |r| is that of r times the sign of r, and 0 is taken at the
            // corner. With blocks of 3, value 7 is component 1 of residual 2, and its derivative
            // by parameter p is row[3 * p + 1].
            const float sign = residuals[i] > 0.0f ? 1.0f : residuals[i] < 0.0f ? -1.0f : 0.0f;
            for (Eigen::Index p = 0; p < numParameters; ++p)
                gradient[p] += sign * row[p * blockSize_ + i % blockSize_];
        }
        return gradient;
    }
    Vector fromSteps(Vector x, float value) const
    {
        Vector gradient(x.size());
        for (Eigen::Index i = 0; i < x.size(); ++i) {
            const float start = x[i];
            // Doubles the step until the float really changes. Near 1e6 floats are 0.0625 apart,
            // so 0.01 and 0.02 would vanish and only 0.04 moves the parameter. The division below
            // therefore uses the distance moved, not the step.
            for (float step = step_; std::isfinite(start) && x[i] == start; step *= 2.0f)
                x[i] = start + step;
            gradient[i] = (minimizer_.evaluateCost(x.data()) - value) / (x[i] - start);
            x[i] = start;
        }
        return gradient;
    }

    NonlinearMinimizer& minimizer_;
    NonlinearCostFunction& cost_;
    int blockSize_;
    float step_;
};

Vector shorten(Vector step, float radius)
{
    const float length = step.norm();
    return length > radius ? Vector(radius / length * step) : step;
}

/// What is known of the cost's second derivatives, and the inverse.
struct Curvature
{
    explicit Curvature(Eigen::Index size) : hessian(Matrix::Identity(size, size)), inverse(hessian) {}

    /// From how the gradient changed along a step, by the formula of Broyden, Fletcher, Goldfarb and Shanno.
    void update(const Vector& step, const Vector& gradientChange)
    {
        // Where the cost isn't curved upwards, it tells nothing of a minimum: residuals that change their
        // sign make it bend in corners.
        const float curvature = gradientChange.dot(step);
        if (!(curvature > 0.0f))
            return;
        // The Hessian and its inverse are each updated by their own formula, so no system has to
        // be solved. A positive curvature keeps both positive definite but for rounding.
        const float scale = 1.0f / curvature;
        const Matrix identity = Matrix::Identity(step.size(), step.size());
        const Vector along = hessian * step;
        hessian +=
            scale * gradientChange * gradientChange.transpose() - along * along.transpose() / step.dot(along);
        inverse = (identity - scale * step * gradientChange.transpose()) * inverse *
                      (identity - scale * gradientChange * step.transpose()) +
                  scale * step * step.transpose();
    }
    bool isFinite() const { return hessian.allFinite() && inverse.allFinite(); }

    Matrix hessian;
    Matrix inverse;
};

/// Towards the minimum of the parabola, by way of the minimum along the gradient when it is too far away.
Vector getDoglegStep(const Curvature& curvature, const Vector& gradient, float radius)
{
    const Vector newton = -curvature.inverse * gradient;
    if (newton.norm() <= radius)
        return newton;
    // The parabola's minimum along the negative gradient.
    const Vector steepest = -gradient.squaredNorm() / gradient.dot(curvature.hessian * gradient) * gradient;
    if (steepest.norm() >= radius)
        return shorten(steepest, radius);
    const Vector rest = newton - steepest;
    const float a = rest.squaredNorm();
    const float b = 2.0f * steepest.dot(rest);
    const float c = steepest.squaredNorm() - radius * radius;
    // Finds t where steepest + t * rest has the length `radius`. As `steepest` lies inside, c is
    // negative and the roots differ in sign; the larger one leads forwards. Adding terms of equal
    // sign in q avoids cancellation. For steepest (1, 0), rest (2, 0) and radius 2, q is -6 and
    // the roots are -1.5 and 0.5, which gives (2, 0).
    const float q = -0.5f * (b + std::copysign(std::sqrt(b * b - 4.0f * a * c), b));
    return steepest + std::max(q / a, c / q) * rest;
}

} // namespace

int TrustRegionQuasiNewtonMinimizer::minimize(float* x, float tolerance, int limit)
{
    constexpr float kLeastGain = 0.001f; // of what the parabola has promised

    const Gradient gradientAt(*this, cost_, blockSize_, differentiationStep_);
    Eigen::Map<Vector> best(x, numParameters_);
    Curvature curvature(numParameters_);
    float radius = initialRadius_;
    float cost = evaluateCost(x);
    Vector gradient = gradientAt(best, cost, residuals_);

    for (int i = 0; i < limit; ++i) {
        // Negated so that a NaN ends the fit too, as in the checks below.
        if (!(gradient.norm() >= tolerance))
            return i;
        Vector step = i == 0 ? shorten(-gradient, radius) : getDoglegStep(curvature, gradient, radius);
        float bend = step.dot(curvature.hessian * step);
        // Rounding can spoil the Hessian so that it bends downwards or gives NaN. It starts again
        // from the identity, for which the bend is the squared length of the step.
        if (!(bend >= 0.0f)) {
            curvature = Curvature(numParameters_);
            step = shorten(-gradient, radius);
            bend = step.squaredNorm();
        }
        const float length = step.norm();
        if (!(length >= tolerance))
            return i;

        const Vector trial = best + step;
        const float trialCost = evaluateCost(trial.data());
        const Vector trialGradient = gradientAt(trial, trialCost, residuals_);
        curvature.update(step, trialGradient - gradient);
        if (!curvature.isFinite())
            return i;
        const float gain = cost - trialCost;
        // A slope of -4 along the step and a bend of 2 promise a gain of 4 - 1 = 3. A real gain of
        // 1.5 is then a ratio of 0.5: the step is taken and the radius stays.
        const float promisedGain = -(gradient.dot(step) + 0.5f * bend);
        if (promisedGain < tolerance && gain < tolerance)
            return i;
        const float ratio = gain / promisedGain;
        if (ratio > kLeastGain) {
            // This writes to the caller's x, which thus holds the last accepted point wherever the
            // loop returns.
            best = trial;
            cost = trialCost;
            gradient = trialGradient;
        }
        // Shrinks from the length of the step, which may be far below the radius. The radius grows
        // only if the step went up to its edge, but for rounding.
        if (ratio < 0.25f)
            radius = 0.25f * length;
        else if (ratio > 0.75f && length >= 0.9999f * radius)
            radius = std::min(2.0f * radius, maximumRadius_);
    }
    return limit;
}

float TrustRegionQuasiNewtonMinimizer::evaluateCost(const float* x)
{
    residuals_.resize(cost_.getNumResiduals() * blockSize_);
    cost_.setParameters(x);
    cost_.evaluateResiduals(residuals_.data(), blockSize_);
    return Eigen::Map<const Vector>(residuals_.data(), static_cast<Eigen::Index>(residuals_.size()))
        .lpNorm<1>();
}

float TrustRegionQuasiNewtonMinimizer::evaluateNormalizedCost(const float* x)
{
    const float cost = evaluateCost(x);
    // The size is read after evaluateCost(), which sets it. It counts floats, not blocks.
    return cost / static_cast<float>(residuals_.size());
}

} // namespace zel::minimizer
