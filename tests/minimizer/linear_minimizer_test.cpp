/*
 * Tests solvers for overdetermined and underdetermined linear systems, with and without a bound at
 * zero, in a robust variant and with least absolute residuals. The helper solve feeds a system
 * into a minimizer and returns the unknowns, and expectNear compares them with the expected
 * values. Small systems have solutions worked out by hand, while random ones are checked against
 * the conditions of an optimum or against a second solver. Further tests cover the reported
 * condition and the refusal of bad input.
 */
#include <algorithm>
#include <limits>
#include <numeric>
#include <random>
#include <vector>

#include <gtest/gtest.h>

#include "minimizer/linear_minimizer.h"
#include "minimizer/normal_equations.h"

namespace zel::minimizer {
namespace {

using Values = std::vector<float>;

struct System
{
    std::vector<Values> equations; ///< coefficients, then the right-hand side
    // Needs at least one equation, and takes the first as typical: {1, 0, 1} has two coefficients
    // and a right-hand side, so two unknowns.
    int numUnknowns() const { return static_cast<int>(equations[0].size()) - 1; }
};

// Resets the minimizer first, so one object can serve many systems. The right-hand side also sits
// behind the coefficients in memory, but is passed separately. The return value of the minimizer
// is handed out through condition if wanted.
Values solve(LinearMinimizer& minimizer, const System& system, float* condition = nullptr)
{
    minimizer.reset();
    for (const Values& equation : system.equations)
        minimizer.addEquation(equation.data(), equation.back());
    Values x(system.numUnknowns());
    const float answer = minimizer.solve(x.data());
    if (condition)
        *condition = answer;
    return x;
}

// A failed size check leaves this helper but not the calling test; it protects the indexing below.
void expectNear(const Values& actual, const Values& expected, const char* name)
{
    ASSERT_EQ(actual.size(), expected.size()) << name;
    for (size_t i = 0; i < actual.size(); ++i)
        EXPECT_NEAR(actual[i], expected[i], 1e-4f) << name << ", unknown " << i;
}

TEST(LinearMinimizer, SolvesSystemsOfAnySizeInEveryWay)
{
    // By hand: the normal equations of each system.
    const struct
    {
        const char* name;
        System system;
        // No value is negative, so the bound at zero leaves the solutions unchanged and one table
        // serves every variant. For the line, 3a + 3b = 9 and 3a + 5b = 14 give b = 2.5 and a =
        // 0.5. Where many solutions exist the shortest is expected: for x + 2y = 5 that is (1, 2).
        Values solution;
    } cases[] = {
        {"a mean", {{{1, 1}, {1, 2}, {1, 6}}}, {3}},
        {"a line through three points", {{{1, 0, 1}, {1, 1, 2}, {1, 2, 6}}}, {0.5f, 2.5f}},
        {"two of different size", {{{1, 0, 1}, {0, 1e-4f, 2e-4f}}}, {1, 2}},
        {"three", {{{1, 0, 0, 1}, {0, 2, 0, 4}, {0, 1, 1, 5}, {1, 0, 0, 2}}}, {1.5f, 2, 3}},
        {"four", {{{2, 0, 0, 0, 2}, {0, 1, 0, 0, 2}, {0, 0, 1, 1, 7}, {0, 0, 1, -1, 1}}}, {1, 2, 4, 3}},
        {"five",
         {{{1, 0, 0, 0, 0, 1},
           {0, 1, 0, 0, 0, 2},
           {0, 0, 1, 0, 0, 3},
           {0, 0, 0, 1, 0, 4},
           {1, 0, 0, 0, 1, 6}}},
         {1, 2, 3, 4, 5}},
        {"the shortest of many, one unknown", {{{0, 0}, {0, 3}}}, {0}},
        {"the shortest of many, two", {{{1, 2, 5}, {2, 4, 10}}}, {1, 2}},
        {"the shortest of many, three", {{{1, 0, 2, 5}, {2, 0, 4, 10}, {0, 1, 0, 7}}}, {1, 7, 2}},
    };
    for (const auto& c : cases)
        for (const bool nonNegative : {false, true})
            for (const bool robust : {false, true}) {
                // One equation fewer than announced changes nothing.
                const auto minimizer = createLinearMinimizer(c.system.equations.size() + 1,
                                                             c.system.numUnknowns(), nonNegative, robust);
                expectNear(solve(*minimizer, c.system), c.solution, c.name);
                // The second run with the same object shows that nothing of the first is left
                // after a reset.
                expectNear(solve(*minimizer, c.system), c.solution, c.name);
            }
}

TEST(LinearMinimizer, NonNegativeSolutionsAreTheBestOnes)
{
    // Without the bound the first gives (-1, 2), but with the first unknown at 0, the second is best at 1.5.
    expectNear(solve(*createLinearMinimizer(2, 2, true, false), {{{1, 1, 1}, {0, 1, 2}}}), {0, 1.5f}, "two");

    std::mt19937 random(1);
    // Whole numbers from -3 to 5. The fixed seed repeats the same systems in every run.
    const auto draw = [&] { return static_cast<float>(random() % 9) - 3.0f; };
    for (int trial = 0; trial < 300; ++trial) {
        // Two to six unknowns meet one to seven equations. As 5 and 7 share no factor, every
        // pairing occurs within 35 trials.
        const int n = 2 + trial % 5;
        const int numEquations = 1 + trial % 7; // also fewer than unknowns
        System system{std::vector<Values>(numEquations, Values(n + 1))};
        for (Values& equation : system.equations)
            std::generate(equation.begin(), equation.end(), draw);
        const Values x = solve(*createLinearMinimizer(numEquations, n, true, false), system);
        // Karush, Kuhn and Tucker: the error can't fall by moving an unknown as far as its bound lets it.
        for (int j = 0; j < n; ++j) {
            // Half the derivative of the squared error by unknown j. For the system above at (0,
            // 1.5) the residuals are 0.5 and -0.5, so the slopes are 0.5 for the first unknown,
            // held at its bound, and 0 for the second.
            float slope = 0.0f;
            for (const Values& equation : system.equations)
                slope += (std::inner_product(x.begin(), x.end(), equation.begin(), 0.0f) - equation.back()) *
                         equation[j];
            ASSERT_GE(x[j], 0.0f) << "trial " << trial;
            // Any unknown may grow, so a clearly negative slope would mean that a better solution
            // exists.
            ASSERT_GE(slope, -1e-3f) << "trial " << trial << ", unknown " << j;
            // An unknown above zero may also shrink, so its slope has to vanish.
            ASSERT_TRUE(x[j] == 0.0f || slope <= 1e-3f) << "trial " << trial << ", unknown " << j;
        }
    }
}

TEST(LinearMinimizer, TellsHowFarASystemCanBeTrusted)
{
    // The coefficients have the singular values 3 and 0.01, and their ratio is the expected 300.
    // The normal equations would square it to 90000.
    const System system{{{3, 0, 1}, {0, 0.01f, 1}}};
    const struct
    {
        bool nonNegative, robust;
        // The variants that aren't robust report -1 in place of a condition.
        float condition;
    } cases[] = {{false, false, -1}, {true, false, -1}, {false, true, 300}, {true, true, 300}};
    for (const auto& c : cases) {
        float condition = 0.0f;
        solve(*createLinearMinimizer(2, 2, c.nonNegative, c.robust), system, &condition);
        EXPECT_NEAR(condition, c.condition, 0.1f) << c.nonNegative << c.robust;
    }
}

TEST(LinearMinimizer, RefusesWhatHasNoSolution)
{
    const float row[] = {1, 2, 3, 4, 5};
    for (const bool nonNegative : {false, true}) {
        const auto minimizer = createLinearMinimizer(1, 5, nonNegative, false);
        minimizer->addEquation(row, 1);
        // Room was announced for one equation, so a second one must be refused.
        EXPECT_THROW(minimizer->addEquation(row, 1), std::runtime_error);
    }
    for (const float broken :
         {std::numeric_limits<float>::quiet_NaN(), std::numeric_limits<float>::infinity()})
        for (int numUnknowns = 1; numUnknowns <= 5; ++numUnknowns)
            for (const bool nonNegative : {false, true})
                for (const bool robust : {false, true}) {
                    // Unlike the equations of a System, this holds coefficients alone. The broken
                    // one is last, and with a single unknown it is the only one.
                    Values equation(numUnknowns, 1.0f);
                    equation.back() = broken;
                    const auto minimizer = createLinearMinimizer(6, numUnknowns, nonNegative, robust);
                    minimizer->addEquation(equation.data(), 1.0f);
                    // The error has to come from solve: an exception from addEquation, outside
                    // this check, would fail the test.
                    EXPECT_THROW(minimizer->solve(equation.data()), std::runtime_error) << numUnknowns;
                }
}

TEST(LinearMinimizer, LeastAbsoluteResidualsIgnoreAFewThatAreFarOff)
{
    // The median of five values, whose mean is 21.2; and a line through five of seven points.
    const System values{{{1, 0}, {1, 3}, {1, 100}, {1, 2}, {1, 1}}};
    const System line{{{0, 1, 1}, {1, 1, 3}, {2, 1, 25}, {3, 1, 7}, {4, 1, 9}, {5, 1, -9}, {6, 1, 13}}};
    // In order the values are 0, 1, 2, 3 and 100, with 2 in the middle; the outlier doesn't move
    // it.
    EXPECT_NEAR(solve(*createLinearMinimizer(5, 1, false, false, Norm::L1), values)[0], 2, 1e-3f);
    const Values x = solve(*createLinearMinimizer(7, 2, false, false, Norm::L1), line);
    // Five points lie on y = 2x + 1. Those at x = 2 and x = 5, with 25 and -9, are far off and
    // must not count.
    EXPECT_NEAR(x[0], 2, 1e-2f);
    EXPECT_NEAR(x[1], 1, 1e-2f);

    const System negative{{{1, -3}, {1, -2}, {1, 0.5f}}};
    // The median is -2, and from there the error grows towards zero and beyond, so the bound
    // itself is best.
    EXPECT_EQ(solve(*createLinearMinimizer(3, 1, true, false, Norm::L1), negative)[0], 0);
    // Without the bound the residuals vanish, at (-17, 20).
    const System bounded{{{1, 0.9f, 1}, {1, 1, 3}}};
    // With the first unknown at 0, the second equation weighs more than the first, 1 against 0.9,
    // and is met exactly at 3. Least squares would give 3.9 / 1.81 = 2.15.
    expectNear(solve(*createLinearMinimizer(2, 2, true, false, Norm::L1), bounded), {0, 3}, "bounded");
}

// Compares the compact solver for two unknowns, which gathers sums in double precision, with the
// general one on the same random equations.
TEST(NormalEquations, TwoUnknownsNeverBecomeNegative)
{
    const auto minimizer = createLinearMinimizer(3, 2, true, false);
    std::mt19937 random(1);
    std::uniform_real_distribution<float> uniform(-1.0f, 1.0f);
    for (int i = 0; i < 200; ++i) {
        System system;
        TwoUnknownsSums<double> sums;
        for (int k = 0; k < 3; ++k) {
            const float a = uniform(random), b = uniform(random), r = uniform(random);
            system.equations.push_back({a, b, r});
            sums.add(a, b, r);
        }
        const auto [x, y] = sums.solveNonNegative();
        const Values expected = solve(*minimizer, system);
        // The tolerance grows with the solution, since nearly dependent equations can make it
        // large.
        EXPECT_NEAR(x, expected[0], 1e-4 * (1.0 + expected[0])) << i;
        EXPECT_NEAR(y, expected[1], 1e-4 * (1.0 + expected[1])) << i;
    }
}

} // namespace
} // namespace zel::minimizer
