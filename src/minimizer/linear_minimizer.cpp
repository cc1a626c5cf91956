/*
 * Solves overdetermined linear systems for least squares, with or without negative unknowns, or
 * for least absolute residuals. The factory picks between a minimizer that only sums up normal
 * equations as they arrive and others that store each equation as a row and differ in what they
 * run on the rows. The solvers build on one another: the fit of absolute values repeats a weighted
 * least-squares fit, the non-negative fit starts from an unconstrained one, and closed forms fall
 * back to a singular value decomposition. Solving leaves the equations as they are, so that more
 * can be added afterwards.
 */
#include "minimizer/linear_minimizer.h"

#include <algorithm>
#include <array>
#include <limits>
#include <numeric>
#include <stdexcept>
#include <vector>

#include <Eigen/LU>
#include <Eigen/QR>
#include <Eigen/SVD>

#include "minimizer/normal_equations.h"

namespace zel::minimizer {
namespace {

using Matrix = Eigen::MatrixXf;
using Vector = Eigen::VectorXf;

constexpr int kMaxClosedForm = 4;
// About 4.8e-7.
constexpr float kRounding = 4.0f * std::numeric_limits<float>::epsilon(); // of a matrix of floats

/// After a matrix that isn't finite, a singular value decomposition holds whatever was in memory before.
template <typename A, typename B>
void checkFinite(const A& a, const B& b)
{
    if (!a.allFinite() || !b.allFinite())
        throw std::runtime_error("the equations of a least-squares problem must be finite");
}

template <int N>
bool solveRegular(const double* matrix, const double* rightHandSide, double* x)
{
    using Square = Eigen::Matrix<double, N, N>;
    using Column = Eigen::Matrix<double, N, 1>;
    // Eigen reads this column by column, which makes no difference as the matrix is symmetric.
    const Eigen::Map<const Square> square(matrix);
    // Rounding errors leave a singular matrix a determinant that grows with its values.
    const double smallest = std::max(1e-5, 1e-15 * std::pow(square.trace(), N));
    Square inverse;
    bool isInvertible = false;
    // The determinant has to exceed the bound in size. For three unknowns and a trace of 1e5 that
    // is 1e-15 * 1e15 = 1, while below a trace of about 2154 the fixed 1e-5 applies.
    square.computeInverseWithCheck(inverse, isInvertible, smallest);
    if (isInvertible)
        Column::Map(x) = inverse * Column::Map(rightHandSide);
    return isInvertible;
}

/// The symmetric system AᵀA x = Aᵀb. False, and nothing written, where it has no closed form.
bool solveNormalEquations(int numUnknowns, const double* matrix, const double* rightHandSide, double* x)
{
    // One or two unknowns get an answer even from a singular matrix, namely the shortest solution.
    // Three or four return false there, and the caller has to decompose.
    switch (numUnknowns) {
    case 1:
        x[0] = solveOneUnknown(matrix[0], rightHandSide[0]);
        return true;
    case 2: {
        const auto solution =
            solveTwoUnknowns(matrix[0], matrix[1], matrix[3], rightHandSide[0], rightHandSide[1]);
        x[0] = solution.x;
        x[1] = solution.y;
        return true;
    }
    case 3:
        return solveRegular<3>(matrix, rightHandSide, x);
    case 4:
        return solveRegular<4>(matrix, rightHandSide, x);
    default:
        return false;
    }
}

/// The shortest least-squares solution. Singular values below the part `smallest` of the largest are 0 but
/// for rounding.
template <typename A, typename B>
float solveBySingularValues(const A& a, const B& b, B& x, float smallest)
{
    checkFinite(a, b);
    x.setZero(a.cols());
    // Without equations or unknowns there is no singular value to divide by, and x stays 0.
    if (a.size() == 0)
        return -1.0f;
    Eigen::JacobiSVD<A> decomposition(a, Eigen::ComputeThinU | Eigen::ComputeThinV);
    decomposition.setThreshold(smallest);
    x = decomposition.solve(b);
    const auto& values = decomposition.singularValues();
    // The values come in decreasing order. The result is infinite when only the last ones are
    // exactly 0, and NaN for a matrix of zeros.
    return static_cast<float>(values[0] / values[values.size() - 1]);
}
float solveBySingularValues(const Matrix& a, const Vector& b, Vector& x)
{
    return solveBySingularValues(a, b, x, kRounding);
}

/// Least squares, by the normal equations where they have a closed form.
float solveUnconstrained(const Matrix& a, const Vector& b, Vector& x)
{
    checkFinite(a, b);
    if (a.cols() > kMaxClosedForm)
        return solveBySingularValues(a, b, x);
    // The products are formed in double precision because their condition is the square of that of
    // `a`.
    const Eigen::MatrixXd wide = a.cast<double>();
    const Eigen::MatrixXd matrix = wide.transpose() * wide;
    const Eigen::VectorXd rightHandSide = wide.transpose() * b.cast<double>();
    Eigen::VectorXd solution(a.cols());
    if (!solveNormalEquations(static_cast<int>(a.cols()), matrix.data(), rightHandSide.data(),
                              solution.data()))
        return solveBySingularValues(a, b, x);
    x = solution.cast<float>();
    return -1.0f;
}

class UnconstrainedLinearL2MinimizerFewParameters final : public LinearMinimizer
{
public:
    explicit UnconstrainedLinearL2MinimizerFewParameters(int numUnknowns) : n_(numUnknowns) {}

    void reset() override
    {
        matrix_ = {};
        rightHandSide_ = {};
    }
    void addEquation(const float* coefficients, float rightHandSide) override
    {
        // Coefficients (1, 2) with the right-hand side 5 add 1, 2, 2, 4 to the matrix and 5, 10 to
        // the right-hand side. The n * n sums are packed at the front of the array, as solve()
        // maps them that way.
        for (int i = 0; i < n_; ++i) {
            // Widened before multiplying, so that the product of two floats loses no digits.
            const double a = coefficients[i];
            for (int j = 0; j < n_; ++j)
                matrix_[i * n_ + j] += a * coefficients[j];
            rightHandSide_[i] += a * rightHandSide;
        }
    }
    float solve(float* x) override
    {
        const Eigen::MatrixXd matrix = Eigen::MatrixXd::Map(matrix_.data(), n_, n_);
        const Eigen::VectorXd rightHandSide = Eigen::VectorXd::Map(rightHandSide_.data(), n_);
        checkFinite(matrix, rightHandSide);
        Eigen::VectorXd solution(n_);
        float condition = -1.0f;
        // Singular values of AᵀA are the squares of those of A, and so the threshold is squared as
        // well.
        if (!solveNormalEquations(n_, matrix.data(), rightHandSide.data(), solution.data()))
            condition = solveBySingularValues(matrix, rightHandSide, solution, kRounding * kRounding);
        std::copy_n(solution.data(), n_, x);
        return condition;
    }

private:
    int n_;
    // Sums over many equations, whose condition is the square of theirs: single precision would be too
    // little.
    std::array<double, kMaxClosedForm * kMaxClosedForm> matrix_{};
    std::array<double, kMaxClosedForm> rightHandSide_{};
};

// Keeps the equations in a dense matrix whose size is fixed at construction. Derived classes
// change only solveEquations(), which is const so that the equations survive a solve.
class UnconstrainedLinearL2Minimizer : public LinearMinimizer
{
public:
    UnconstrainedLinearL2Minimizer(int64_t numEquations, int numUnknowns)
        : a_(Matrix::Zero(numEquations, numUnknowns)), b_(Vector::Zero(numEquations))
    {
    }

    /// Equations that never come stay "0 = 0".
    void reset() final
    {
        a_.setZero();
        b_.setZero();
        count_ = 0;
    }
    void addEquation(const float* coefficients, float rightHandSide) final
    {
        if (count_ == a_.rows())
            throw std::runtime_error("got more equations than specified");
        a_.row(count_) = Eigen::Map<const Eigen::RowVectorXf>(coefficients, a_.cols());
        b_[count_++] = rightHandSide;
    }
    float solve(float* x) final
    {
        Vector solution;
        const float condition = solveEquations(solution);
        std::copy_n(solution.data(), solution.size(), x);
        return condition;
    }

protected:
    Matrix a_;
    Vector b_;

private:
    virtual float solveEquations(Vector& x) const { return solveBySingularValues(a_, b_, x); }

    Eigen::Index count_ = 0;
};

/// The active-set method of Lawson and Hanson: one unknown after the other is freed from 0, and goes back
/// when it would become negative. Each round makes the residuals smaller.
Vector solveNnlsActiveSet(const Matrix& a, const Vector& b)
{
    constexpr int kMaxIterations = 30;
    constexpr float kSmallestGradient = 1e-10f;

    Vector x = Vector::Zero(a.cols());
    // Each unknown is in exactly one of the two lists. Those in `held` are 0 in x.
    std::vector<Eigen::Index> free;
    std::vector<Eigen::Index> held(a.cols());
    std::iota(held.begin(), held.end(), 0);
    // Counts the solves of both loops together. After 30 of them the x reached so far is returned,
    // which has no negative unknowns.
    int iteration = 0;
    while (!held.empty()) {
        // This is minus half the gradient of the squared residuals, so a positive entry means that
        // raising the unknown from 0 makes them smaller.
        const Vector gradient = a.transpose() * (b - a * x);
        const auto steepest = std::max_element(held.begin(), held.end(),
                                               [&](auto i, auto j) { return gradient[i] < gradient[j]; });
        if (gradient[*steepest] < kSmallestGradient)
            break;
        free.push_back(*steepest);
        held.erase(steepest);

        while (!free.empty()) {
            if (iteration++ == kMaxIterations)
                return x;
            // Only the free columns take part: y[i] belongs to the unknown free[i].
            const Vector y = a(Eigen::all, free).colPivHouseholderQr().solve(b);
            // Go towards y, until the first unknown reaches 0.
            float step = 1.0f;
            // An unknown at 2 that is heading for -2 reaches 0 at t = 2 / (2 + 2) = 0.5, so all
            // free unknowns go only half the way.
            size_t blocking = free.size();
            for (size_t i = 0; i < free.size(); ++i)
                if (const float t = x[free[i]] / (x[free[i]] - y[i]); y[i] < 0.0f && t < step) {
                    step = t;
                    blocking = i;
                }
            for (size_t i = 0; i < free.size(); ++i)
                x[free[i]] += step * (y[i] - x[free[i]]);
            // Nothing was in the way, so x has arrived at the least-squares solution for this free
            // set, and another unknown may be freed.
            if (blocking == free.size())
                break;
            // Set outright, since rounding in the step could leave a tiny value of either sign.
            x[free[blocking]] = 0.0f;
            held.push_back(free[blocking]);
            free.erase(free.begin() + blocking);
        }
    }
    return x;
}

/// Least squares without negative unknowns.
float solveNonNegative(const Matrix& a, const Vector& b, bool robust, Vector& x)
{
    constexpr float kNegligible = -1e-5f;

    const float condition = robust ? solveBySingularValues(a, b, x) : solveUnconstrained(a, b, x);
    const bool isAcceptable = (x.array() >= kNegligible).all();
    // Values from -1e-5 up to 0 pass for rounding errors and are merely raised to 0.
    x = x.cwiseMax(0.0f);
    // The active set may have stopped at its iteration limit, so its answer has to beat the
    // clamped one to replace it.
    if (!isAcceptable)
        if (Vector other = solveNnlsActiveSet(a, b);
            (a * other - b).squaredNorm() < (a * x - b).squaredNorm())
            x = std::move(other);
    // This describes the unconstrained system, even where x comes from the active set.
    return condition;
}

class NonNegativeLeastSquaresMinimizer final : public UnconstrainedLinearL2Minimizer
{
public:
    NonNegativeLeastSquaresMinimizer(int64_t numEquations, int numUnknowns, bool robust)
        : UnconstrainedLinearL2Minimizer(numEquations, numUnknowns), robust_(robust)
    {
    }

private:
    float solveEquations(Vector& x) const override { return solveNonNegative(a_, b_, robust_, x); }

    const bool robust_;
};

/// Least absolute residuals.
class GenericLinearMinimizer final : public UnconstrainedLinearL2Minimizer
{
public:
    GenericLinearMinimizer(int64_t numEquations, int numUnknowns, bool nonNegative)
        : UnconstrainedLinearL2Minimizer(numEquations, numUnknowns), nonNegative_(nonNegative)
    {
    }

private:
    float solveEquations(Vector& x) const override
    {
        constexpr int kNumRounds = 200;
        // Smaller shares are raised to this one, so that a residual of 0 gets no infinite weight.
        // The largest weight is 1 / sqrt(1e-5), about 316.
        constexpr float kLeastShare = 1e-5f;

        // Neither branch uses the normal equations, which would square a condition that the
        // weights may have worsened already.
        const auto solveLeastSquares = [&](const Matrix& a, const Vector& b) {
            return nonNegative_ ? solveNonNegative(a, b, true, x) : solveBySingularValues(a, b, x);
        };
        // The condition reported is that of the unweighted equations; those of the weighted rounds
        // are dropped.
        const float condition = solveLeastSquares(a_, b_);
        // A residual's square, over what the residual was in the round before, comes to its absolute value.
        for (int round = 0; round < kNumRounds; ++round) {
            const Vector residuals = (a_ * x - b_).cwiseAbs();
            const float sum = residuals.sum();
            // Ends the rounds at a perfect fit, before dividing by 0, and also when the sum is
            // NaN.
            if (!(sum > 0.0f))
                break;
            // Residuals 4 and 1 have the shares 0.8 and 0.2, hence weights of about 1.12 and 2.24.
            // Their weighted squares are 16 / 0.8 = 20 and 1 / 0.2 = 5, again 4 to 1 as for the
            // absolute values.
            const Vector weights = (residuals / sum).cwiseMax(kLeastShare).cwiseSqrt().cwiseInverse();
            solveLeastSquares(weights.asDiagonal() * a_, weights.cwiseProduct(b_));
        }
        return condition;
    }

    const bool nonNegative_;
};

} // namespace

// With L1, `robust` makes no difference, as that minimizer decomposes in any case.
std::unique_ptr<LinearMinimizer> createLinearMinimizer(int64_t numEquations, int numUnknowns,
                                                       bool nonNegative, bool robust, Norm norm)
{
    if (norm == Norm::L1)
        return std::make_unique<GenericLinearMinimizer>(numEquations, numUnknowns, nonNegative);
    if (nonNegative)
        return std::make_unique<NonNegativeLeastSquaresMinimizer>(numEquations, numUnknowns, robust);
    // The bounds are those of the fixed arrays in the class, which checks nothing itself.
    if (!robust && numUnknowns >= 1 && numUnknowns <= kMaxClosedForm)
        return std::make_unique<UnconstrainedLinearL2MinimizerFewParameters>(numUnknowns);
    return std::make_unique<UnconstrainedLinearL2Minimizer>(numEquations, numUnknowns);
}

} // namespace zel::minimizer
