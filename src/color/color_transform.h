#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/matrix3.h"
#include "color/spectrum.h"

namespace zel::color {

/// Where pixels are written: the first pixel, and the number of floats from one pixel to the next.
struct StridedIterator
{
    float* pointer;
    uint64_t stride;
};

/// Pixels in memory, `stride` floats apart. Only pixels whose channels lie before `end` count.
template <class Value>
struct StridedRange
{
    Value* begin;
    Value* end;
    uint64_t stride;

    /// 0 for a stride of 0.
    uint64_t numPixels(uint64_t numChannels) const
    {
        const auto size = static_cast<uint64_t>(end - begin);
        return begin >= end || size < numChannels || stride == 0 ? 0 : (size - numChannels) / stride + 1;
    }
};

/// Converts pixels from one colour specification to another. Transforms are immutable, owned by shared
/// pointers and applied by any number of threads at once.
class ColorTransform : public std::enable_shared_from_this<ColorTransform>
{
public:
    virtual ~ColorTransform() = default;

    virtual uint64_t getNumInputChannels() const = 0;
    virtual uint64_t getNumOutputChannels() const = 0;

    /// Source and destination may be the same pixels with the same stride. Floats between a pixel's channels
    /// and the next pixel are neither read nor written. Throws std::runtime_error when a pixel doesn't fit a
    /// stride.
    virtual void apply(const StridedRange<const float>& source, const StridedIterator& destination) const = 0;

    /// The matrix of a transform that is one 3 x 3 matrix.
    virtual std::optional<base::Matrix3> getTrichromaticMatrix() const { return std::nullopt; }

    /// Null when there is no inverse.
    virtual std::shared_ptr<const ColorTransform> inverse() const = 0;
    /// This transform, then `next`; null when the channel counts don't meet.
    virtual std::shared_ptr<const ColorTransform>
    concatenate(const std::shared_ptr<const class MatrixColorTransform>& next) const = 0;

protected:
    /// The number of pixels to convert. Throws when the strides are too small for the channels.
    uint64_t checkStrides(const StridedRange<const float>& source, const StridedIterator& destination) const;
};

/// A pixel x, as a row vector, becomes x M: M has a row for each input channel and a column for each output
/// channel.
class MatrixColorTransform : public ColorTransform
{
public:
    virtual FloatMatrix getMatrix() const = 0;
    virtual std::shared_ptr<const MatrixColorTransform> matrixInverse() const = 0;
    virtual std::shared_ptr<const MatrixColorTransform>
    matrixConcatenate(const std::shared_ptr<const MatrixColorTransform>& next) const = 0;

    std::shared_ptr<const ColorTransform> inverse() const final { return matrixInverse(); }
    std::shared_ptr<const ColorTransform>
    concatenate(const std::shared_ptr<const MatrixColorTransform>& next) const final
    {
        return matrixConcatenate(next);
    }

protected:
    std::shared_ptr<const MatrixColorTransform> self() const
    {
        return std::static_pointer_cast<const MatrixColorTransform>(shared_from_this());
    }
};

using ColorTransformPointer = std::shared_ptr<const ColorTransform>;
using MatrixColorTransformPointer = std::shared_ptr<const MatrixColorTransform>;

/// Channels pass through unchanged.
class IdentityColorTransform final : public MatrixColorTransform
{
public:
    explicit IdentityColorTransform(uint64_t numChannels) : numChannels_(numChannels) {}

    uint64_t getNumInputChannels() const override { return numChannels_; }
    uint64_t getNumOutputChannels() const override { return numChannels_; }
    void apply(const StridedRange<const float>& source, const StridedIterator& destination) const override;
    std::optional<base::Matrix3> getTrichromaticMatrix() const override;
    FloatMatrix getMatrix() const override;
    MatrixColorTransformPointer matrixInverse() const override;
    MatrixColorTransformPointer matrixConcatenate(const MatrixColorTransformPointer& next) const override;

private:
    uint64_t numChannels_;
};

/// Each channel times a factor of its own. A texel that holds NaN in one channel keeps the others.
class ScalingColorTransform final : public MatrixColorTransform
{
public:
    explicit ScalingColorTransform(std::vector<float> factors) : factors_(std::move(factors)) {}

    uint64_t getNumInputChannels() const override { return factors_.size(); }
    uint64_t getNumOutputChannels() const override { return factors_.size(); }
    void apply(const StridedRange<const float>& source, const StridedIterator& destination) const override;
    std::optional<base::Matrix3> getTrichromaticMatrix() const override;
    FloatMatrix getMatrix() const override;
    MatrixColorTransformPointer matrixInverse() const override;
    MatrixColorTransformPointer matrixConcatenate(const MatrixColorTransformPointer& next) const override;

private:
    std::vector<float> factors_;
};

/// Three channels to three.
class TrichromaticColorTransform final : public MatrixColorTransform
{
public:
    explicit TrichromaticColorTransform(const base::Matrix3& matrix) : matrix_(matrix) {}

    uint64_t getNumInputChannels() const override { return 3; }
    uint64_t getNumOutputChannels() const override { return 3; }
    void apply(const StridedRange<const float>& source, const StridedIterator& destination) const override;
    std::optional<base::Matrix3> getTrichromaticMatrix() const override { return matrix_; }
    FloatMatrix getMatrix() const override;
    MatrixColorTransformPointer matrixInverse() const override;
    MatrixColorTransformPointer matrixConcatenate(const MatrixColorTransformPointer& next) const override;

private:
    base::Matrix3 matrix_;
};

/// Any number of channels to any other.
class GenericMatrixColorTransform final : public MatrixColorTransform
{
public:
    explicit GenericMatrixColorTransform(FloatMatrix matrix) : matrix_(std::move(matrix)) {}

    uint64_t getNumInputChannels() const override { return matrix_.rows(); }
    uint64_t getNumOutputChannels() const override { return matrix_.cols(); }
    void apply(const StridedRange<const float>& source, const StridedIterator& destination) const override;
    std::optional<base::Matrix3> getTrichromaticMatrix() const override;
    FloatMatrix getMatrix() const override { return matrix_; }
    MatrixColorTransformPointer matrixInverse() const override;
    MatrixColorTransformPointer matrixConcatenate(const MatrixColorTransformPointer& next) const override;

private:
    FloatMatrix matrix_;
};

/// The matrix of any transform: a row for each input channel, a column for each output channel.
FloatMatrix computeTransformMatrix(const ColorTransform& transform);

/// False for null.
bool isIdentityColorTransform(const ColorTransformPointer& transform);

/// True when the matrices differ in their sizes or in any value.
bool colorTransformsDiffer(const MatrixColorTransformPointer& a, const MatrixColorTransformPointer& b);
/// Whether the matrices are the same up to rounding.
bool colorTransformsApproxEqual(const MatrixColorTransformPointer& a, const MatrixColorTransformPointer& b);

// The cheapest kind for a matrix: an identity (within 1e-5), a scaling, a trichromatic or a general one.
MatrixColorTransformPointer makeMatrixColorTransform(const FloatMatrix& matrix);

// Transforms and matrices applied from left to right. Transforms may be null, and the result is null when the
// channel counts don't meet or a value isn't finite.
MatrixColorTransformPointer chainMatrixTransforms(const MatrixColorTransformPointer& pre,
                                                  const FloatMatrix& m1, const FloatMatrix& m2,
                                                  const MatrixColorTransformPointer& post);
MatrixColorTransformPointer makeMatrixThenTransform(const FloatMatrix& matrix,
                                                    const MatrixColorTransformPointer& post);
MatrixColorTransformPointer makeTransformThenMatrix(const MatrixColorTransformPointer& pre,
                                                    const FloatMatrix& matrix);

/// From spectra at the source wavelengths to spectra at the target wavelengths (nanometres): an identity when
/// they are the same, null when there is no way to resample.
ColorTransformPointer makeSpectralResampleTransform(std::span<const float> sourceWavelengths,
                                                    std::span<const float> targetWavelengths);

/// False, with nothing promised about the destination, when there is no transform, the ranges hold different
/// numbers of pixels or the transform fails.
bool applyColorTransformToImage(const ColorTransformPointer& transform,
                                const StridedRange<const float>& source,
                                const StridedRange<float>& destination);

} // namespace zel::color
