/*
 * Runs the nonlinear minimizer on two small cost functions whose minimum is known by hand, one
 * measured by the root of its summed squares and one by its summed absolute residuals. A cost
 * function first gets a pointer to the parameters and then computes residuals from it, by the
 * block or one at a time, and may supply its own derivatives. The evaluation counter of the first
 * function is what the returned count is checked against.
 */
#include <array>
#include <cmath>

#include <gtest/gtest.h>

#include "minimizer/nonlinear_minimizer.h"

namespace zel::minimizer {
namespace {

/// The valley of Rosenbrock, with its floor at (1, 1) and a cost of 0 there.
struct Valley final : NonlinearCostFunction
{
    void setParameters(const float* x) override { x_ = x; }
    int64_t getNumResiduals() const override { return 1; }
    void evaluateResiduals(float* out, int blockSize) override
    {
        ++numEvaluations;
        out[0] = 10.0f * (x_[1] - x_[0] * x_[0]);
        // A block size of 1 asks for the first residual alone, so the second must not be written
        // past it.
        if (blockSize == 2)
            out[1] = 1.0f - x_[0];
    }

    int numEvaluations = 0;

private:
    const float* x_ = nullptr;
};

TEST(NonlinearMinimizer, FindsTheFloorOfACurvedValley)
{
    Valley cost;
    const auto minimizer = createNonlinearMinimizer(cost, 2, 2);
    std::array<float, 2> x = {-1.2f, 1.0f};
    // By hand: the residuals are -4.4 and 2.2.
    EXPECT_NEAR(minimizer->evaluateCost(x.data()), std::sqrt(24.2f), 1e-4f);
    // The mean of the squares takes the place of their sum: 24.2 / 2 = 12.1.
    EXPECT_NEAR(minimizer->evaluateNormalizedCost(x.data()), std::sqrt(12.1f), 1e-4f);

    // The cost calls above evaluated residuals too, so the counter restarts before it is compared
    // with the count that minimize returns.
    cost.numEvaluations = 0;
    EXPECT_EQ(minimizer->minimize(x.data(), 1e-12f, 200), cost.numEvaluations);
    EXPECT_NEAR(x[0], 1.0f, 1e-3f);
    EXPECT_NEAR(x[1], 1.0f, 2e-3f);
}

TEST(NonlinearMinimizer, StopsAtItsLimitAndStartsNowhereWithoutEnoughResiduals)
{
    Valley cost;
    std::array<float, 2> x = {-1.2f, 1.0f};
    // One evaluation to start, three for the derivatives, and at least one for a step.
    EXPECT_LE(createNonlinearMinimizer(cost, 2, 2)->minimize(x.data(), 1e-12f, 1), 8);

    x = {-1.2f, 1.0f};
    cost.numEvaluations = 0;
    // A block size of 1 leaves one residual for two parameters, and a limit of 0 allows no step.
    // Both calls return before the first evaluation and leave x as it was.
    EXPECT_EQ(createNonlinearMinimizer(cost, 2, 1)->minimize(x.data(), 1e-12f, 200), 0);
    EXPECT_EQ(createNonlinearMinimizer(cost, 2, 2)->minimize(x.data(), 1e-12f, 0), 0);
    EXPECT_EQ(cost.numEvaluations, 0);
    EXPECT_EQ(x[0], -1.2f);
}

/// A bowl with its bottom at (0.5, -0.25), where the cost is 1, in two equal parts. It may tell its
/// derivatives.
struct Bowl final : NonlinearCostFunction
{
    explicit Bowl(bool hasJacobian) : hasJacobian_(hasJacobian) {}

    void setParameters(const float* x) override { x_ = x; }
    int64_t getNumResiduals() const override { return 2; }
    void evaluateResidual(int64_t, float* out) override
    {
        const float x = x_[0] - 0.5f;
        const float y = x_[1] + 0.25f;
        // The bracket stays positive, so both residuals are negative and their absolute values add
        // up to it. At (3, 2) it is 1 + 6.25 + 15.1875 + 5.625 = 28.0625, from two residuals of
        // -14.03125.
        out[0] = -0.5f * (1.0f + x * x + 3.0f * y * y + x * y);
    }
    bool hasJacobian() const override { return hasJacobian_; }
    void getJacobianRow(int64_t, float* row) const override
    {
        const float x = x_[0] - 0.5f;
        const float y = x_[1] + 0.25f;
        // These are derivatives of the signed residual, not of its absolute value, so the factor
        // -0.5 stays.
        row[0] = -0.5f * (2.0f * x + y);
        row[1] = -0.5f * (6.0f * y + x);
    }

private:
    const float* x_ = nullptr;
    const bool hasJacobian_;
};

TEST(NonlinearMinimizer, ASmallSumOfAbsoluteResidualsIsFoundByShortSteps)
{
    for (const bool hasJacobian : {false, true}) {
        Bowl cost(hasJacobian);
        const auto minimizer = createNonlinearMinimizer(cost, 2, 1, Norm::L1);
        minimizer->setDifferentiationStep(1e-3f);
        std::array<float, 2> x = {3.0f, 2.0f};
        EXPECT_EQ(minimizer->minimize(x.data(), 1e-8f, 0), 0);
        EXPECT_EQ(x[0], 3.0f);
        // A result below the limit shows that the search ended by itself.
        EXPECT_LT(minimizer->minimize(x.data(), 1e-8f, 100), 100);
        EXPECT_NEAR(x[0], 0.5f, 5e-3f);
        EXPECT_NEAR(x[1], -0.25f, 5e-3f);
        EXPECT_NEAR(minimizer->evaluateCost(x.data()), 1.0f, 1e-4f);
        EXPECT_NEAR(minimizer->evaluateNormalizedCost(x.data()), 0.5f, 1e-4f);
    }
}

} // namespace
} // namespace zel::minimizer
