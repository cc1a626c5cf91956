#pragma once

#include <vector>

#include "minimizer/nonlinear_minimizer.h"

namespace zel::minimizer {

/// Makes the sum of absolute residuals small. Each step goes to where a parabola through the cost has its
/// minimum, but no farther than such parabolas have held so far.
class TrustRegionQuasiNewtonMinimizer final : public NonlinearMinimizer
{
public:
    TrustRegionQuasiNewtonMinimizer(NonlinearCostFunction& cost, int numParameters, int blockSize)
        : cost_(cost), numParameters_(numParameters), blockSize_(blockSize)
    {
    }

    int minimize(float* x, float tolerance, int limit) override;
    void setDifferentiationStep(float step) override { differentiationStep_ = step; }
    void setTrustRegionRadii(float initial, float maximum) override
    {
        initialRadius_ = initial;
        maximumRadius_ = maximum;
    }
    float evaluateCost(const float* x) override;
    float evaluateNormalizedCost(const float* x) override;

private:
    NonlinearCostFunction& cost_;
    int numParameters_;
    int blockSize_;
    float initialRadius_ = 0.05f;
    float maximumRadius_ = 1.0f;
    float differentiationStep_ = 1e-5f;
    std::vector<float> residuals_;
};

} // namespace zel::minimizer
