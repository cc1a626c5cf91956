/*
 * Applies linear conversions to strided float pixels, and builds, chains, inverts and compares the
 * matrices behind them. A pixel is a row vector, so "first A, then B" is the product A B, and
 * chains multiply from left to right. Each apply starts with checkStrides, which both validates
 * the strides and counts the pixels. Channel counts that don't meet and missing inverses give
 * null, while strides that are too small throw; applyColorTransformToImage turns both a null
 * transform and a standard exception into false. makeMatrixColorTransform picks the class that
 * suits a matrix.
 */
#include "color/color_transform.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <stdexcept>

#include <Eigen/LU>

namespace zel::color {

namespace {

using base::Matrix3;

// A view of pixels in place, one per row. The outer stride is the step between pixels only because
// FloatMatrix is stored row by row, which the code below relies on too.
template <class Float>
using Pixels = Eigen::Map<Float, Eigen::Unaligned, Eigen::OuterStride<>>;

/// Blocks keep the intermediate results in the cache. Each is read as a whole before any of it is written
/// over itself.
void applyMatrix(const FloatMatrix& matrix, uint64_t numPixels, const StridedRange<const float>& source,
                 const StridedIterator& destination)
{
    constexpr uint64_t kBlock = 256;
    for (uint64_t first = 0; first < numPixels; first += kBlock) {
        // The last block takes what is left: 600 pixels go as 256, 256 and 88.
        const uint64_t count = std::min(kBlock, numPixels - first);
        const Pixels<const FloatMatrix> x(source.begin + first * source.stride, count, matrix.rows(),
                                          Eigen::OuterStride<>(source.stride));
        Pixels<FloatMatrix> y(destination.pointer + first * destination.stride, count, matrix.cols(),
                              Eigen::OuterStride<>(destination.stride));
        // Plain assignment computes the product in a temporary first, which converting in place
        // needs. noalias writes straight into y and would overwrite channels of x that are still
        // to be read.
        if (source.begin == destination.pointer)
            y = x * matrix;
        else
            y.noalias() = x * matrix;
    }
}

FloatMatrix toFloatMatrix(const Matrix3& matrix)
{
    return Eigen::Map<const Eigen::Matrix<float, 3, 3, Eigen::RowMajor>>(matrix.data());
}

Matrix3 toMatrix3(const FloatMatrix& matrix)
{
    Matrix3 result;
    // Copies nine values in storage order, so callers must make sure that the matrix is 3 x 3.
    std::copy_n(matrix.data(), 9, result.begin());
    return result;
}

bool isTrichromatic(const FloatMatrix& matrix)
{
    return matrix.rows() == 3 && matrix.cols() == 3;
}

MatrixColorTransformPointer orNullUnlessFinite(MatrixColorTransformPointer transform)
{
    // Null passes through, and a single NaN or infinity makes the result null.
    return transform && transform->getMatrix().allFinite() ? transform : nullptr;
}

} // namespace

uint64_t ColorTransform::checkStrides(const StridedRange<const float>& source,
                                      const StridedIterator& destination) const
{
    if (source.stride < getNumInputChannels() || destination.stride < getNumOutputChannels())
        throw std::runtime_error("Stride of given range is too small");
    // The count comes from the source alone, and the destination must have room for it. Ten floats
    // with three channels and stride 4 hold (10 - 3) / 4 + 1 = 2 pixels; the last one needs no
    // padding after it.
    return source.numPixels(getNumInputChannels());
}

void IdentityColorTransform::apply(const StridedRange<const float>& source,
                                   const StridedIterator& destination) const
{
    const uint64_t numPixels = checkStrides(source, destination);
    if (numPixels == 0 || (source.begin == destination.pointer && source.stride == destination.stride))
        return;
    // Without gaps on either side, one move does it all. Otherwise pixels move one by one, so that
    // the floats between them stay untouched.
    if (source.stride == numChannels_ && destination.stride == numChannels_) {
        std::memmove(destination.pointer, source.begin, numPixels * numChannels_ * sizeof(float));
        return;
    }
    for (uint64_t k = 0; k < numPixels; ++k)
        std::memmove(destination.pointer + k * destination.stride, source.begin + k * source.stride,
                     numChannels_ * sizeof(float));
}

std::optional<Matrix3> IdentityColorTransform::getTrichromaticMatrix() const
{
    return numChannels_ == 3 ? std::optional(base::kIdentityMatrix3) : std::nullopt;
}

FloatMatrix IdentityColorTransform::getMatrix() const
{
    return FloatMatrix::Identity(numChannels_, numChannels_);
}

MatrixColorTransformPointer IdentityColorTransform::matrixInverse() const
{
    // self() works only on an object owned by a shared pointer; otherwise shared_from_this throws.
    return self();
}

MatrixColorTransformPointer
IdentityColorTransform::matrixConcatenate(const MatrixColorTransformPointer& next) const
{
    // Hands back `next` itself, without a copy or a product.
    return next->getNumInputChannels() == numChannels_ ? next : nullptr;
}

void ScalingColorTransform::apply(const StridedRange<const float>& source,
                                  const StridedIterator& destination) const
{
    const uint64_t numPixels = checkStrides(source, destination);
    // Each value depends on its own channel only, so converting in place works. A full matrix
    // product would add NaN times 0 to the other channels and so spread a NaN.
    const auto scale = [&](const auto& factors, uint64_t sourceStride, uint64_t destinationStride) {
        const float* x = source.begin;
        float* y = destination.pointer;
        for (uint64_t k = 0; k < numPixels; ++k, x += sourceStride, y += destinationStride)
            for (uint64_t i = 0; i < factors.size(); ++i)
                y[i] = x[i] * factors[i];
    };
    // The compiler vectorises the loop only over counts and strides that it knows.
    if (factors_.size() == 3 && source.stride == 3 && destination.stride == 3)
        scale(std::array{factors_[0], factors_[1], factors_[2]}, 3, 3);
    else
        scale(factors_, source.stride, destination.stride);
}

std::optional<Matrix3> ScalingColorTransform::getTrichromaticMatrix() const
{
    return factors_.size() == 3 ? std::optional(toMatrix3(getMatrix())) : std::nullopt;
}

FloatMatrix ScalingColorTransform::getMatrix() const
{
    return Eigen::VectorXf::Map(factors_.data(), factors_.size()).asDiagonal();
}

MatrixColorTransformPointer ScalingColorTransform::matrixInverse() const
{
    std::vector<float> inverse = factors_;
    for (float& factor : inverse)
        factor = 1.0f / factor;
    // One bad factor spoils the whole inverse: {2, 0.5, 0} becomes {0.5, 2, infinity} and gives
    // null. isnormal also rejects NaN, zero and subnormal reciprocals, as from infinite or huge
    // factors.
    const bool exists = std::ranges::all_of(inverse, [](float factor) { return std::isnormal(factor); });
    return exists ? std::make_shared<ScalingColorTransform>(std::move(inverse)) : nullptr;
}

MatrixColorTransformPointer
ScalingColorTransform::matrixConcatenate(const MatrixColorTransformPointer& next) const
{
    if (next->getNumInputChannels() != factors_.size())
        return nullptr;
    // The product is classified anew, so {2, 4} followed by {0.5, 0.25} becomes an identity.
    return isIdentityColorTransform(next) ? self()
                                          : makeMatrixColorTransform(getMatrix() * next->getMatrix());
}

void TrichromaticColorTransform::apply(const StridedRange<const float>& source,
                                       const StridedIterator& destination) const
{
    const uint64_t numPixels = checkStrides(source, destination);
    const Matrix3 m = matrix_; // a local copy can't change under the loop's writes
    const auto convert = [&](uint64_t sourceStride, uint64_t destinationStride) {
        const float* x = source.begin;
        float* y = destination.pointer;
        for (uint64_t k = 0; k < numPixels; ++k, x += sourceStride, y += destinationStride) {
            // All three results exist before the first is written, which lets source and
            // destination be the same pixels.
            const auto [r, g, b] = base::multiplyVector3({x[0], x[1], x[2]}, m);
            y[0] = r;
            y[1] = g;
            y[2] = b;
        }
    };
    // The compiler vectorises the loop only over strides that it knows.
    if (source.stride == 3 && destination.stride == 3)
        convert(3, 3);
    else
        convert(source.stride, destination.stride);
}

FloatMatrix TrichromaticColorTransform::getMatrix() const
{
    return toFloatMatrix(matrix_);
}

MatrixColorTransformPointer TrichromaticColorTransform::matrixInverse() const
{
    const auto inverse = base::computeInverse3WithCheck(matrix_, std::numeric_limits<float>::epsilon());
    return inverse ? std::make_shared<TrichromaticColorTransform>(*inverse) : nullptr;
}

MatrixColorTransformPointer
TrichromaticColorTransform::matrixConcatenate(const MatrixColorTransformPointer& next) const
{
    if (next->getNumInputChannels() != 3)
        return nullptr;
    // Comes before the next test, which a three-channel identity would also pass at the cost of a
    // needless product.
    if (isIdentityColorTransform(next))
        return self();
    // Three outputs keep the fixed-size class, also when `next` is a scaling. With 31 outputs,
    // say, the result is a general 3 x 31 matrix.
    if (const auto matrix = next->getTrichromaticMatrix())
        return std::make_shared<TrichromaticColorTransform>(base::multiplyMatrix3(matrix_, *matrix));
    return std::make_shared<GenericMatrixColorTransform>(getMatrix() * next->getMatrix());
}

void GenericMatrixColorTransform::apply(const StridedRange<const float>& source,
                                        const StridedIterator& destination) const
{
    // The stride check runs as an argument, so it throws before any pixel is touched.
    applyMatrix(matrix_, checkStrides(source, destination), source, destination);
}

std::optional<Matrix3> GenericMatrixColorTransform::getTrichromaticMatrix() const
{
    return isTrichromatic(matrix_) ? std::optional(toMatrix3(matrix_)) : std::nullopt;
}

MatrixColorTransformPointer GenericMatrixColorTransform::matrixInverse() const
{
    // The decomposition below can judge invertibility only for a square matrix of finite values.
    if (matrix_.rows() != matrix_.cols() || !matrix_.allFinite())
        return nullptr;
    // Full pivoting reveals the rank, so a singular matrix such as {1, 2; 2, 4} is recognised and
    // gives null. The test must precede inverse(), whose result means nothing otherwise.
    const Eigen::FullPivLU<FloatMatrix> decomposition(matrix_);
    return decomposition.isInvertible()
               ? std::make_shared<GenericMatrixColorTransform>(decomposition.inverse())
               : nullptr;
}

MatrixColorTransformPointer
GenericMatrixColorTransform::matrixConcatenate(const MatrixColorTransformPointer& next) const
{
    if (next->getNumInputChannels() != getNumOutputChannels())
        return nullptr;
    if (isIdentityColorTransform(next))
        return self();
    // Stays general even if the product is diagonal or 3 x 3; chainMatrixTransforms classifies its
    // result at the end.
    return std::make_shared<GenericMatrixColorTransform>(matrix_ * next->getMatrix());
}

FloatMatrix computeTransformMatrix(const ColorTransform& transform)
{
    // All transforms are linear, so what they do to unit vectors tells the rest.
    const uint64_t numInputs = transform.getNumInputChannels();
    const uint64_t numOutputs = transform.getNumOutputChannels();
    // A few at a time, since all of them are as many values as a large texture has.
    constexpr uint64_t kBlock = 64;
    FloatMatrix matrix(numInputs, numOutputs);
    for (uint64_t first = 0; first < numInputs; first += kBlock) {
        FloatMatrix unit = FloatMatrix::Zero(std::min(kBlock, numInputs - first), numInputs);
        // The diagonal is shifted by `first`, so row k has its 1 in column first + k. With 100
        // inputs, the second block has 36 rows, for channels 64 to 99.
        unit.diagonal(first).setOnes();
        // Unit vector i comes out as row i of the matrix, so the output goes straight into the
        // rows from `first` on, without gaps.
        transform.apply({unit.data(), unit.data() + unit.size(), numInputs},
                        {matrix.row(first).data(), numOutputs});
    }
    return matrix;
}

bool isIdentityColorTransform(const ColorTransformPointer& transform)
{
    // Asks for the class, not the values: a trichromatic transform that holds an identity matrix
    // gives false.
    return dynamic_cast<const IdentityColorTransform*>(transform.get()) != nullptr;
}

bool colorTransformsDiffer(const MatrixColorTransformPointer& a, const MatrixColorTransformPointer& b)
{
    // Sizes go first, as Eigen requires equal ones for the comparison below. That comparison is
    // exact, and a matrix with a NaN differs even from itself.
    if (a->getNumInputChannels() != b->getNumInputChannels() ||
        a->getNumOutputChannels() != b->getNumOutputChannels())
        return true;
    // The matrix of an identity may be huge, and isn't needed to compare it with itself.
    return !(isIdentityColorTransform(a) && isIdentityColorTransform(b)) && a->getMatrix() != b->getMatrix();
}

bool colorTransformsApproxEqual(const MatrixColorTransformPointer& a, const MatrixColorTransformPointer& b)
{
    // The exact test settles equal transforms and pairs of identities cheaply. It also fails on
    // unequal sizes, so those are ruled out again before isApprox. The tolerance is relative to
    // the smaller norm of the whole matrices: at a norm of 100, the difference may have a norm of
    // 0.001.
    return !colorTransformsDiffer(a, b) || (a->getNumInputChannels() == b->getNumInputChannels() &&
                                            a->getNumOutputChannels() == b->getNumOutputChannels() &&
                                            a->getMatrix().isApprox(b->getMatrix(), 1e-5f));
}

MatrixColorTransformPointer makeMatrixColorTransform(const FloatMatrix& matrix)
{
    // The order matters, since an identity would also pass the later tests. Deviations within the
    // tolerance are lost: a factor of 1.000001 becomes exactly 1.
    if (matrix.rows() == matrix.cols() && matrix.isIdentity(1e-5f))
        return std::make_shared<IdentityColorTransform>(matrix.rows());
    // Zero tolerance: even a tiny value off the diagonal is kept, in one of the classes below.
    if (matrix.rows() == matrix.cols() && matrix.isDiagonal(0.0f)) {
        const Eigen::VectorXf factors = matrix.diagonal();
        return std::make_shared<ScalingColorTransform>(std::vector<float>(factors.begin(), factors.end()));
    }
    if (isTrichromatic(matrix))
        return std::make_shared<TrichromaticColorTransform>(toMatrix3(matrix));
    return std::make_shared<GenericMatrixColorTransform>(matrix);
}

MatrixColorTransformPointer makeMatrixThenTransform(const FloatMatrix& matrix,
                                                    const MatrixColorTransformPointer& post)
{
    const auto transform = std::make_shared<GenericMatrixColorTransform>(matrix);
    return orNullUnlessFinite(post ? transform->matrixConcatenate(post) : transform);
}

MatrixColorTransformPointer makeTransformThenMatrix(const MatrixColorTransformPointer& pre,
                                                    const FloatMatrix& matrix)
{
    // The product below is formed directly, without matrixConcatenate and its check, so the sizes
    // must be compared here.
    if (pre && pre->getNumOutputChannels() != static_cast<uint64_t>(matrix.rows()))
        return nullptr;
    // For an identity the matrix is used as it is, which saves building a square one for all its
    // channels.
    return orNullUnlessFinite(std::make_shared<GenericMatrixColorTransform>(
        !pre || isIdentityColorTransform(pre) ? matrix : FloatMatrix(pre->getMatrix() * matrix)));
}

MatrixColorTransformPointer chainMatrixTransforms(const MatrixColorTransformPointer& pre,
                                                  const FloatMatrix& m1, const FloatMatrix& m2,
                                                  const MatrixColorTransformPointer& post)
{
    if (m1.cols() != m2.rows())
        return nullptr;
    // Both steps yield general transforms and drop out with null on a mismatch or a value that
    // isn't finite. Only the last line looks for a simpler class: 3 x 31 times 31 x 3 ends up
    // trichromatic, or simpler still.
    const MatrixColorTransformPointer first = makeTransformThenMatrix(pre, m1 * m2);
    const MatrixColorTransformPointer all =
        first ? makeMatrixThenTransform(first->getMatrix(), post) : nullptr;
    return all ? makeMatrixColorTransform(all->getMatrix()) : nullptr;
}

bool applyColorTransformToImage(const ColorTransformPointer& transform,
                                const StridedRange<const float>& source,
                                const StridedRange<float>& destination)
{
    // The destination's end is checked only here, as apply gets just its start and stride. Two
    // pixels that go from three channels to four, without gaps, need six floats in the source and
    // eight in the destination.
    if (!transform || source.numPixels(transform->getNumInputChannels()) !=
                          destination.numPixels(transform->getNumOutputChannels()))
        return false;
    try {
        transform->apply(source, {destination.begin, destination.stride});
        return true;
    } catch (const std::exception&) {
        // Covers strides that are too small, among others. Anything thrown that isn't a
        // std::exception still reaches the caller.
        return false;
    }
}

} // namespace zel::color
