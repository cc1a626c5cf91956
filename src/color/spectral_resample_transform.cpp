#include <algorithm>

#include "color/color_transform.h"
#include "color/spectral_resampling.h"

namespace zel::color {

namespace {

/// Resampling, and what a matrix transform then makes of the resampled spectra.
class SpectralResampleColorTransform final : public ColorTransform
{
public:
    SpectralResampleColorTransform(std::vector<float> source, std::vector<float> target,
                                   SpectralResampler resampler, MatrixColorTransformPointer post)
        : source_(std::move(source)), target_(std::move(target)), resampler_(std::move(resampler)),
          post_(std::move(post))
    {
        foldIntoMatrix();
    }

    uint64_t getNumInputChannels() const override { return source_.size(); }
    uint64_t getNumOutputChannels() const override
    {
        return post_ ? post_->getNumOutputChannels() : target_.size();
    }

    void apply(const StridedRange<const float>& source, const StridedIterator& destination) const override
    {
        const uint64_t numPixels = checkStrides(source, destination);
        if (matrix_)
            matrix_->apply(source, destination);
        else
            applyInSteps(numPixels, source, destination);
    }

    ColorTransformPointer inverse() const override
    {
        return post_ ? nullptr : makeSpectralResampleTransform(target_, source_);
    }

    ColorTransformPointer concatenate(const MatrixColorTransformPointer& next) const override
    {
        if (next->getNumInputChannels() != getNumOutputChannels())
            return nullptr;
        if (isIdentityColorTransform(next))
            return shared_from_this();
        return std::make_shared<SpectralResampleColorTransform>(
            source_, target_, resampler_, post_ ? post_->matrixConcatenate(next) : next);
    }

private:
    void applyInSteps(uint64_t numPixels, const StridedRange<const float>& source,
                      const StridedIterator& destination) const
    {
        if (!post_) {
            resampler_.resample(source.begin, source.stride, destination.pointer, destination.stride,
                                numPixels);
            return;
        }
        constexpr uint64_t kBlock = 16;
        FloatMatrix spectra(kBlock, target_.size());
        for (uint64_t first = 0; first < numPixels; first += kBlock) {
            const uint64_t count = std::min(kBlock, numPixels - first);
            resampler_.resample(source.begin + first * source.stride, source.stride, spectra.data(),
                                spectra.cols(), count);
            post_->apply({spectra.data(), spectra.data() + count * spectra.cols(), target_.size()},
                         {destination.pointer + first * destination.stride, destination.stride});
        }
    }

    /// Filter, spline and post-transform are all linear, so a single matrix does their work in a fraction of
    /// the time: its rows are what the steps make of a unit value at each source wavelength.
    void foldIntoMatrix()
    {
        const uint64_t n = getNumInputChannels(), m = getNumOutputChannels();
        // The matrix's effort grows with the product of the two, that of the steps with their sum.
        if (n > 1024 || m > 128)
            return;
        const FloatMatrix units = FloatMatrix::Identity(n, n);
        FloatMatrix responses(n, m);
        applyInSteps(n, {units.data(), units.data() + units.size(), n}, {responses.data(), m});
        matrix_ = std::make_shared<GenericMatrixColorTransform>(std::move(responses));
    }

    std::vector<float> source_;
    std::vector<float> target_;
    SpectralResampler resampler_;
    MatrixColorTransformPointer post_;   ///< may be null
    MatrixColorTransformPointer matrix_; ///< all steps in one; null where that wouldn't pay
};

} // namespace

ColorTransformPointer makeSpectralResampleTransform(std::span<const float> sourceWavelengths,
                                                    std::span<const float> targetWavelengths)
{
    // Spectra that hold a wavelength twice can stay as they are, though they can't be resampled.
    if (!sourceWavelengths.empty() && std::ranges::equal(sourceWavelengths, targetWavelengths))
        return std::make_shared<IdentityColorTransform>(sourceWavelengths.size());
    SpectralResampler resampler(sourceWavelengths, targetWavelengths);
    if (!resampler.isValid())
        return nullptr;
    return std::make_shared<SpectralResampleColorTransform>(
        std::vector(sourceWavelengths.begin(), sourceWavelengths.end()),
        std::vector(targetWavelengths.begin(), targetWavelengths.end()), std::move(resampler), nullptr);
}

} // namespace zel::color
