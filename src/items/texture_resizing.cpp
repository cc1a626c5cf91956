#include "items/texture_resizing.h"

#include <algorithm>
#include <cmath>

#include "base/image_resampling.h"
#include "nodes/parameter_vocabulary.h"

namespace zel::items {

namespace {

/// A repeated texture may take as many texels as this on its way to its final size.
constexpr double kMaxRepeatedTexels = 0x1p30;

double getScale(double source, double target)
{
    return source > 0 && target > 0 && std::isfinite(target / source) ? target / source : 1.0;
}

double scaleExtent(uint64_t extent, double scale)
{
    return std::floor(std::max(static_cast<double>(extent) * scale, 1.0) + 0.5);
}

/// The texture again and again, cut off at the output's edges.
void repeatTexture(const base::Texture<float>& source, base::Texture<float>& output)
{
    const uint64_t rowLength = source.width() * source.channels();
    for (uint64_t slice = 0; slice < output.depth(); ++slice)
        for (uint64_t y = 0; y < output.height(); ++y)
            for (uint64_t x = 0; x < output.width(); x += source.width()) {
                const uint64_t length = std::min(rowLength, (output.width() - x) * source.channels());
                std::copy_n(source.pixel(0, y % source.height(), slice), length, output.pixel(x, y, slice));
            }
}

void resample(const base::Texture<float>& source, const TexelCounts& target, base::Texture<float>& output)
{
    if (source.numPixels() == 1) {
        output.setSize(target.width, target.height, source.depth(), source.channels());
        nodes::fillImageWithPixel(output, {source.data(), source.channels()});
    } else {
        base::resizeImage(source, target.width, target.height, output);
    }
}

} // namespace

TexelCounts getPhysicalExtent(const base::ImageExtents& texels, const SizeMM& source, const SizeMM& target)
{
    const double width = scaleExtent(texels.width, getScale(source.width, target.width));
    const double height = scaleExtent(texels.height, getScale(source.height, target.height));
    if (width * height > kMaxRepeatedTexels)
        return {0, 0};
    return {static_cast<uint64_t>(width), static_cast<uint64_t>(height)};
}

base::Texture<float> resizeTextureToPhysicalSize(const base::Texture<float>& source, const SizeMM& sourceSize,
                                                 const SizeMM& targetSize, const TexelCounts& target)
{
    base::Texture<float> output;
    const TexelCounts repeated = getPhysicalExtent(source.extents(), sourceSize, targetSize);
    if (repeated.width == 0)
        return output;
    if (source.numPixels() == 1 || repeated == TexelCounts{source.width(), source.height()}) {
        resample(source, target, output);
        return output;
    }
    if (repeated.width <= target.width && repeated.height <= target.height) {
        output.setSize(repeated.width, repeated.height, source.depth(), source.channels());
        repeatTexture(source, output);
    } else {
        base::resampleImageAreaAverage(source, std::min(repeated.width, target.width),
                                       std::min(repeated.height, target.height), output, repeated.width,
                                       repeated.height);
    }
    if (TexelCounts{output.width(), output.height()} != target) {
        base::Texture<float> enlarged;
        base::resampleImageBilinear(output, target.width, target.height, enlarged);
        output = std::move(enlarged);
    }
    return output;
}

} // namespace zel::items
