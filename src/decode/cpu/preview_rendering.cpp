/*
 * Renders a lit image of a material by evaluating a decoder once for each pixel, with the rows
 * spread over tasks. TexelPositions gives a pixel's place on the surface and LampDirections its
 * direction to the light; both are built once for a frame and only read afterwards, so the rows
 * can share them. computePreviewImage lets renderPreviewImage write straight into the caller's
 * buffers, or into an image of its own that is then blended over a checkerboard.
 */
#include "decode/cpu/preview_rendering.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "base/logging.h"
#include "base/tasks.h"
#include "items/preview_blending.h"

namespace zel::decode {

using color::StridedIterator;

namespace {

/// The lamp hangs at height 1 above the middle of the largest square in the image's centre, which spans -1 to
/// 1 in x and y.
class LampDirections
{
public:
    // A frame of 300 by 200 pixels gets side 200, left 50 and top 0; its outer columns then lie
    // beyond -1 and 1.
    LampDirections(const PreviewFrame& frame, bool rowsGoUp)
        : side_(std::min(frame.width, frame.height)), left_((frame.width - side_) / 2),
          top_((frame.height - side_) / 2), up_(rowsGoUp ? 1.0 : -1.0)
    {
    }

    // The surface point is (px, py, 0) and the lamp (0, 0, 1), so the way to the lamp is (-px,
    // -py, 1), scaled to unit length.
    Vector3 at(uint64_t x, uint64_t y) const
    {
        const double px = across(x, left_);
        const double py = up_ * across(y, top_);
        const double length = std::sqrt(px * px + py * py + 1.0);
        return {static_cast<float>(-px / length), static_cast<float>(-py / length),
                static_cast<float>(1.0 / length)};
    }

private:
    // Both numbers become doubles before the subtraction, since a pixel left of the square would
    // wrap around in unsigned arithmetic. With side 200 and first 50, pixel 50 lands at -0.995 and
    // pixel 0 at -1.495.
    double across(uint64_t pixel, uint64_t first) const
    {
        return 2.0 * (static_cast<double>(pixel) - static_cast<double>(first) + 0.5) /
                   static_cast<double>(side_) -
               1.0;
    }

    // Members are initialised in the order of their declaration, and the other two are computed
    // from side_, so it has to stay first.
    const uint64_t side_, left_, top_;
    const double up_;
};

/// Where the shown part of the surface lies, in units of the decoder's extent.
class TexelPositions
{
public:
    TexelPositions(const CPUDecoder& decoder, const PreviewFrame& frame)
        : frame_(frame), repeatsU_(repeats(frame.widthMM, decoder.getWidthMM())),
          repeatsV_(repeats(frame.heightMM, decoder.getHeightMM()))
    {
        const base::TextureOrigin own = decoder.getTargetTextureOrigin();
        // With differing corners, v runs from -repeatsV_ to 0 instead of from 0 to repeatsV_,
        // which puts the border of a repeat behind the last row.
        if (frame.origin.isListed() && own.isListed() && frame.origin != own)
            firstV_ = -repeatsV_;
    }

    TexelPosition at(uint64_t x, uint64_t y) const
    {
        return {static_cast<float>(repeatsU_ * fraction(x, frame_.width)),
                static_cast<float>(repeatsV_ * fraction(y, frame_.height) + firstV_)};
    }

private:
    // 100 mm shown of a 40 mm material make 2.5 repeats. A material without a size is shown
    // exactly once.
    static double repeats(float shown, float size) { return size == 0.0f ? 1.0 : double{shown} / size; }
    static double fraction(uint64_t pixel, uint64_t count)
    {
        return (static_cast<double>(pixel) + 0.5) / static_cast<double>(count);
    }

    const PreviewFrame frame_;
    const double repeatsU_, repeatsV_;
    double firstV_ = 0.0;
};

void checkStride(const StridedIterator& pixels, uint64_t numChannels)
{
    if (pixels.pointer && pixels.stride < numChannels)
        throw std::runtime_error("Stride of given range is too small");
}

} // namespace

void renderPreviewImage(const CPUDecoder& decoder, const StridedIterator& color, const StridedIterator& alpha,
                        const StridedIterator& transmission, const PreviewFrame& frame)
{
    // Comes before the stride checks, so without a colour nothing throws and the other outputs
    // stay untouched.
    if (!color.pointer)
        return;
    ZEL_LOG(base::decodeLogger, Info,
            "Compute preview image (size=(" << frame.width << ", " << frame.height << "), sizeMM=("
                                            << frame.widthMM << ", " << frame.heightMM << "))");
    checkStride(color, decoder.getNumChannels());
    checkStride(alpha, 1);
    checkStride(transmission, decoder.getNumChannels());

    const TexelPositions positions(decoder, frame);
    const LampDirections lamp(frame, decoder.getTargetTextureOrigin() == base::TextureOrigin::BottomLeft);
    constexpr Vector3 kUp{0.0f, 0.0f, 1.0f};
    const auto renderRow = [&](uint64_t y) {
        for (uint64_t x = 0, i = y * frame.width; x < frame.width; ++x, ++i) {
            const TexelPosition position = positions.at(x, y);
            decoder.eval(position, lamp.at(x, y), kUp, color.pointer + i * color.stride,
                         alpha.pointer ? alpha.pointer + i * alpha.stride : nullptr);
            if (transmission.pointer)
                decoder.evalDiracTransmission(position, kUp, transmission.pointer + i * transmission.stride);
        }
    };
    base::runTasks(frame.height, renderRow, frame.width);
}

void computePreviewImage(const CPUDecoder& decoder, const StridedIterator& color,
                         const StridedIterator& alpha, bool composite, const PreviewFrame& frame)
{
    const bool isTransmissive = decoder.hasDiracTransmission();
    // Blending is needed only for a material that lets something through; the rest goes straight
    // to the caller's buffers.
    if (!color.pointer || !composite || (!isTransmissive && !decoder.hasAlphaTransparency())) {
        renderPreviewImage(decoder, color, alpha, {}, frame);
        return;
    }
    const uint64_t numChannels = decoder.getNumChannels();
    // Colour and alpha are interleaved: with 3 channels a pixel takes 4 floats, and its alpha is
    // the last of them.
    base::Image<float> image(frame.width, frame.height, 1, numChannels + 1);
    base::Image<float> through;
    if (isTransmissive)
        through.setSize(frame.width, frame.height, 1, numChannels);
    renderPreviewImage(decoder, {image.data(), numChannels + 1},
                       {image.data() + numChannels, numChannels + 1}, {through.data(), numChannels}, frame);

    const bool rowsGoUp = decoder.getTargetTextureOrigin() == base::TextureOrigin::BottomLeft;
    items::copyPreviewImageToBuffer(
        {image.data(), numChannels + 1}, color, {through.data(), numChannels},
        {frame.width, frame.height, 1, numChannels},
        {.isFirstTileBright = !rowsGoUp, .hasAlpha = true, .drawsCheckerboard = true});
    // The checkerboard behind the material is opaque, so the caller gets 1 here, while the
    // evaluated alpha went into the blending.
    for (uint64_t i = 0; alpha.pointer && i < frame.width * frame.height; ++i)
        alpha.pointer[i * alpha.stride] = 1.0f;
}

} // namespace zel::decode
