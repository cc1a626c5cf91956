#include <algorithm>
#include <array>
#include <cmath>

#include "base/image_resampling.h"
#include "base/texel_wrapping.h"
#include "items/resource.h"

namespace zel::items {

namespace {

bool isFlipped(const Resource& resource, base::TextureOrigin origin)
{
    return origin.isListed() && resource.textureOrigin.isListed() && origin != resource.textureOrigin;
}

void sampleBilinear(const base::Texture<float>& texture, double u, double v, uint64_t slice,
                    std::span<float> values)
{
    // Texel centres are whole numbers there.
    const double x = base::wrapTextureCoordinate(u) * static_cast<double>(texture.width()) - 0.5;
    const double y = base::wrapTextureCoordinate(v) * static_cast<double>(texture.height()) - 0.5;
    base::sampleImageBilinear(texture, static_cast<float>(x), static_cast<float>(y), values.data(), true,
                              true, values.size(), slice);
}

const float* nearestTexel(const base::Texture<float>& texture, double u, double v, uint64_t slice)
{
    return texture.pixel(base::texelAt(base::wrapTextureCoordinate(u), texture.width()),
                         base::texelAt(base::wrapTextureCoordinate(v), texture.height()), slice);
}

} // namespace

bool Resource::sampleAt(std::span<float> values, const TexturePosition& position, base::TextureOrigin origin,
                        bool bilinear) const
{
    const double v = isFlipped(*this, origin) ? -position.v : position.v;
    size_t filled = 0;
    for (const Plane& plane : planes) {
        if (plane.levels->empty() || plane.levels->front().isEmpty())
            continue;
        const base::Texture<float>& texture = plane.levels->front();
        const size_t count = std::min<size_t>(values.size() - filled, texture.channels());
        const std::span<float> target = values.subspan(filled, count);
        const uint64_t slice = std::min(position.slice, texture.depth() - 1);
        if (bilinear && texture.numPixels() > 1 && channel != base::TextureChannel::AnisoRotation)
            sampleBilinear(texture, position.u, v, slice, target);
        else
            std::copy_n(nearestTexel(texture, position.u, v, slice), count, target.begin());
        filled += count;
    }
    if (filled == 1)
        std::fill(values.begin(), values.end(), values.front());
    return filled == 1 || filled == values.size();
}

bool Resource::sampleColorAt(std::span<float> values, const TexturePosition& position,
                             base::TextureOrigin origin, const color::ColorSpecPointer& target) const
{
    const Route route = getColorTransformTo(target);
    if (!route.exists)
        return false;
    if (!route.transform)
        return sampleAt(values, position, origin, false);
    if (route.transform->getNumOutputChannels() != values.size())
        return false;

    constexpr size_t kMaxOnStack = 64;
    const size_t numInputs = route.transform->getNumInputChannels();
    std::array<float, kMaxOnStack> few;
    std::vector<float> many(numInputs > kMaxOnStack ? numInputs : 0);
    const std::span<float> stored(many.empty() ? few.data() : many.data(), numInputs);
    if (!sampleAt(stored, position, origin, false))
        return false;
    route.transform->apply({stored.data(), stored.data() + numInputs, numInputs},
                           {values.data(), values.size()});
    return true;
}

namespace {

/// The mip level at which one step in the output is about one texel.
double getLevelOfDetail(const MipChain& levels, const TexturePosition& x, const TexturePosition& y)
{
    const auto width = static_cast<double>(levels.front().width());
    const auto height = static_cast<double>(levels.front().height());
    const double step =
        std::max(std::hypot(width * x.u, height * x.v), std::hypot(width * y.u, height * y.v));
    const double level = std::log2(step);
    return level > 0.0 ? std::min(level, static_cast<double>(levels.size() - 1)) : 0.0;
}

} // namespace

bool Resource::sampleFiltered(std::span<float> values, const TexturePosition& position,
                              const TexturePosition& footprintX, const TexturePosition& footprintY,
                              base::TextureOrigin origin) const
{
    const double v = isFlipped(*this, origin) ? 1.0 - position.v : position.v;
    size_t filled = 0;
    for (const Plane& plane : planes) {
        if (plane.levels->empty() || plane.levels->front().isEmpty())
            return false;
        const MipChain& levels = *plane.levels;
        const double detail = getLevelOfDetail(levels, footprintX, footprintY);
        const auto level = static_cast<size_t>(detail);
        const auto share = static_cast<float>(detail - static_cast<double>(level));
        const size_t count = levels[level].channels();
        if (filled + count > values.size())
            return false;
        const std::span<float> target = values.subspan(filled, count);
        sampleBilinear(levels[level], position.u, v, 0, target);
        if (share > 0.0f) {
            if (levels[level + 1].channels() != count)
                return false;
            std::vector<float> coarser(count);
            sampleBilinear(levels[level + 1], position.u, v, 0, coarser);
            for (size_t i = 0; i < count; ++i)
                target[i] = share * coarser[i] + (1.0f - share) * target[i];
        }
        filled += count;
    }
    return filled == values.size();
}

} // namespace zel::items
