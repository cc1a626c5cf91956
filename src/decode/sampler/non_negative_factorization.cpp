/*
 * Splits a table v into two factors w and h without negative values by improving them in turns,
 * each by least squares while the other is fixed. Both start from random draws that advance the
 * caller's state, scaled to the brightness of the table. Each step solves w column by column, then
 * h row by row, and measures the squared error that is left. The steps end when they gain too
 * little, and a last scaling makes w's columns sum to 1.
 */
#include "decode/sampler/non_negative_factorization.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include <Eigen/Core>

namespace zel::decode {
namespace {

using Matrix = Eigen::Matrix<float, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;

constexpr int kMaxSteps = 3000;
// The last possible step reports 3000 of 3002, so that 1.0 is left for the finished factors.
constexpr double kProgressTotal = kMaxSteps + 2;

Matrix drawMatrix(Eigen::Index rows, Eigen::Index cols, NmfRandomState& state)
{
    Matrix matrix(rows, cols);
    for (float* value = matrix.data(); value != matrix.data() + matrix.size(); ++value)
        *value = static_cast<float>(static_cast<double>(static_cast<float>(nmfInitializeRandom(state))) +
                                    std::numeric_limits<double>::epsilon());
    return matrix;
}

/// Solves one column of a factor after the other, with the rest fixed: `cross` is the table times the other
/// factor, and `gram` that factor times itself.
template <class Columns>
void improveColumns(Columns&& factor, const Matrix& cross, const Matrix& gram)
{
    for (Eigen::Index k = 0; k < factor.cols(); ++k) {
        // The diagonal is the squared length of the other factor's part k. Where that is 0 or NaN
        // there is nothing to divide by, and the column stays as it is.
        if (!(gram(k, k) > 0.0f))
            continue;
        // The product with gram holds the column's own share too, which adding the column gives
        // back. With one column, a value of 1, cross 6 and gram 2, this is 1 + (6 - 2) / 2 = 3,
        // the exact 6 / 2. Columns solved earlier in the loop already count with their new values.
        const Eigen::VectorXf solved =
            (factor.col(k) + (cross.col(k) - factor * gram.col(k)) / gram(k, k)).cwiseMax(0.0f);
        const float mean = solved.mean();
        // What a single draw can weigh is bounded by the least value, and an empty column would stay so.
        if (mean > 0.0f && std::isfinite(mean))
            factor.col(k) = solved.cwiseMax(0.01f * mean);
    }
}

FloatMatrix toFloatMatrix(const Matrix& matrix)
{
    return {static_cast<size_t>(matrix.rows()),
            static_cast<size_t>(matrix.cols()),
            {matrix.data(), matrix.data() + matrix.size()}};
}

} // namespace

double nmfInitializeRandom(NmfRandomState& state)
{
    constexpr int64_t kFirstModulus = 2147483563, kSecondModulus = 2147483399;
    // The factors are 64 bits wide, and so is the product, which would overflow 32 bits.
    const auto advance = [](int32_t& value, int64_t factor, int64_t modulus) {
        value = static_cast<int32_t>(value * factor % modulus);
    };
    if (state.idum <= 0) {
        // Seeds from the negated value: -5 gives 5, and 0 gives 1, since a generator at 0 would
        // stay there. The inner bound keeps the smallest integer from overflowing when it is
        // negated.
        state.idum = std::max(1, -std::max(state.idum, -std::numeric_limits<int32_t>::max()));
        state.idum2 = state.idum;
        // The first eight of the 40 numbers are dropped, and the others fill the shuffle table
        // from its end to its start.
        for (int j = 39; j >= 0; --j) {
            advance(state.idum, 40014, kFirstModulus);
            if (j < 32)
                state.iv[j] = state.idum;
        }
        state.iy = state.iv[0];
    }
    advance(state.idum, 40014, kFirstModulus);
    advance(state.idum2, 40692, kSecondModulus);
    // The last output, from 1 to 2147483562, picks one of the 32 entries: the divisor is just
    // large enough that the greatest gives 31.
    int32_t& shuffled = state.iv.at(state.iy / 67108862);
    state.iy = shuffled - state.idum2;
    shuffled = state.idum;
    if (state.iy < 1)
        state.iy += kFirstModulus - 1;
    return std::min(state.iy / static_cast<double>(kFirstModulus),
                    1.0 - std::numeric_limits<double>::epsilon());
}

NonNegativeFactors factorizeNonNegative(const FloatMatrix& table, int rank, NmfRandomState& state,
                                        base::ProgressListener* listener)
{
    const auto rows = static_cast<Eigen::Index>(table.rows), cols = static_cast<Eigen::Index>(table.cols);
    const Matrix v = Eigen::Map<const Matrix>(table.values.data(), rows, cols).unaryExpr([](float value) {
        return value > 0.0f && std::isfinite(value) ? value : 0.0f;
    });
    // w is drawn before h from the same state, so swapping the two would change the results.
    Matrix w = drawMatrix(rows, rank, state);
    Matrix h = drawMatrix(rank, cols, state);
    // Draws as bright as the table spare the first steps.
    h *= v.sum() / w.colwise().sum().dot(h.rowwise().sum());

    // For a table of zeros the loop is skipped, and h has already been scaled to 0.
    const double total = v.cast<double>().squaredNorm();
    double residual = std::numeric_limits<double>::infinity();
    for (int step = 0; step < kMaxSteps && total > 0.0; ++step) {
        if (listener)
            listener->progress((step + 1) / kProgressTotal);
        improveColumns(w, v * h.transpose(), h * h.transpose());
        // Both products remain valid after h changes, as they depend on v and w, so the residual
        // below can use them again.
        const Matrix cross = v.transpose() * w, gram = w.transpose() * w;
        improveColumns(h.transpose(), cross, gram);
        const double previous = residual;
        // The squared error is |v|² - 2 v·(wh) + |wh|², computed from small products without
        // forming wh. For single values v = 6, w = 2, h = 2 it is 36 - 48 + 16 = 4, the square of
        // 6 - 4.
        residual = total - 2.0 * cross.cast<double>().cwiseProduct(h.transpose().cast<double>()).sum() +
                   gram.cast<double>().cwiseProduct((h * h.transpose()).cast<double>()).sum();
        // Stops once a step gains no more than a ten-thousandth of the error. The negated
        // comparison stops on NaN too.
        if (!(residual < previous * (1.0 - 1e-4)))
            break;
    }
    // Dividing the column and multiplying the row by the same sum leaves the product unchanged.
    for (Eigen::Index k = 0; k < rank; ++k) {
        const float sum = w.col(k).sum();
        w.col(k) /= sum;
        h.row(k) *= sum;
    }
    if (listener)
        listener->progress(1.0);
    return {toFloatMatrix(w), toFloatMatrix(h)};
}

} // namespace zel::decode
