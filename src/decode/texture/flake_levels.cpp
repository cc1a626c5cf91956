/*
 * Builds the mip chain of a car paint's flake patches in halves, with one layer for each entry of
 * the table. makeFlakeLevels fixes the sizes of all levels first and refuses tables that repeat
 * too much before it allocates anything. Then, layer by layer, PatchLoading brings a patch to
 * floats, reduce makes each coarser image from the one before it, and the images are written to
 * their levels as halves. The float images serve one layer after the other, so within a layer the
 * levels have to be made from the finest down.
 */
#include "decode/texture/flake_levels.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <stdexcept>

#include "base/image_resampling.h"
#include "base/progress_counter.h"

namespace zel::decode {

using base::half;
using carpaint2::CarPaintFlakeData;
using Image = base::Texture<float>;

namespace {

// A Gaussian over three texels, e^(-2 x^2). Over nine of them it is the product of two.
const float kEdgeWeight = 1.0f / (2.0f + std::exp(2.0f));
// The three weights add up to 1, roughly 0.107 + 0.787 + 0.107, so an even area keeps its value on
// all levels.
const float kMiddleWeight = 1.0f - 2.0f * kEdgeWeight;

float blur(float before, float middle, float after)
{
    return kEdgeWeight * (before + after) + kMiddleWeight * middle;
}

/// The level below `source`: every other texel of every other row, blurred. Beyond the first row and column
/// the image is mirrored, and the last ones are never passed.
void reduce(const Image& source, Image& destination, std::vector<float>& row)
{
    row.resize(source.width() * source.channels());
    // Needs a destination of half the source's size, rounded down: from 5 rows come 2, which read
    // rows 0 to 3. That keeps 2 * y + 1 inside the source.
    for (uint64_t y = 0; y < destination.height(); ++y) {
        const float* middle = source.pixel(0, 2 * y);
        const float* after = source.pixel(0, 2 * y + 1);
        const float* before = y == 0 ? after : source.pixel(0, 2 * y - 1);
        // Blurs down the columns first, at the source's full width, so that the loop below only
        // has to blur along this one row.
        for (size_t i = 0; i < row.size(); ++i)
            row[i] = blur(before[i], middle[i], after[i]);

        base::withChannelCount(source.channels(), [&](auto numChannels) {
            float* texel = destination.pixel(0, y);
            const float* from = row.data();
            // The first texel has no left neighbour, so its right one counts twice.
            for (uint64_t k = 0; k < numChannels; ++k)
                texel[k] = blur(from[numChannels + k], from[k], from[numChannels + k]);
            for (uint64_t x = 1; x < destination.width(); ++x) {
                texel += numChannels;
                from += 2 * numChannels;
                for (uint64_t k = 0; k < numChannels; ++k)
                    texel[k] = blur(*(from + k - numChannels), from[k], from[numChannels + k]);
            }
        });
    }
}

/// Whether the layers are the patches one by one.
bool isPlain(const CarPaintFlakeData& flakes)
{
    for (size_t i = 0; i < flakes.table.size(); ++i)
        if (flakes.table[i] != i)
            return false;
    return true;
}

/// A patch in the colours and the order of rows that shaders want.
class PatchLoading
{
public:
    PatchLoading(const base::Texture<half>& patches, const color::ColorTransform* conversion, bool flips)
        : patches_(patches), conversion_(conversion), flips_(flips),
          row_(patches.width() * patches.channels())
    {
    }

    void load(uint64_t patch, Image& image)
    {
        const uint64_t height = patches_.height();
        for (uint64_t y = 0; y < height; ++y) {
            const half* from = patches_.pixel(0, flips_ ? height - 1 - y : y, patch);
            float* to = image.pixel(0, y);
            // Without a conversion the halves go straight into the image, which must then have as
            // many channels as the patches. Otherwise they take the way through row_, as a
            // conversion can change the number of channels.
            base::convertHalfToFloat(from, conversion_ ? row_.data() : to, row_.size());
            if (conversion_)
                conversion_->apply({row_.data(), row_.data() + row_.size(), patches_.channels()},
                                   {to, image.channels()});
        }
    }

private:
    const base::Texture<half>& patches_;
    const color::ColorTransform* conversion_;
    const bool flips_;
    std::vector<float> row_;
};

void checkRepetitions(const CarPaintFlakeData& flakes, std::span<const base::ImageExtents> levels)
{
    constexpr uint64_t kMaxBytes = uint64_t{256} << 20;
    uint64_t numValues = 0; // of a layer
    for (const auto& [width, height, depth, channels] : levels)
        numValues += width * height * channels;
    const uint64_t numRepeated = flakes.table.size() - flakes.patches.depth();
    // Divides instead of multiplying, so that a huge table can't overflow the comparison. Patches
    // of 64 x 64 texels with 3 channels have 5460 texels over their six levels, which is 32760
    // bytes, so up to 8194 repeated layers pass.
    if (numRepeated > kMaxBytes / (numValues * sizeof(half)))
        throw std::runtime_error("The car paint's flakes repeat too often");
}

} // namespace

TextureLevels<half> makeFlakeLevels(CarPaintFlakeData flakes, const color::ColorTransform* conversion,
                                    bool flips, base::ProgressListener* listener)
{
    const uint64_t width = flakes.patches.width(), height = flakes.patches.height();
    const uint64_t numChannels = conversion ? conversion->getNumOutputChannels() : flakes.patches.channels();
    // Stops while the shorter side still has 2 or 3 texels: a side of 64 has a bit width of 7 and
    // gives 6 levels, down to 2. Sides of 1 to 3 give the full resolution alone.
    const uint64_t numLevels = std::max<uint64_t>(2, std::bit_width(std::min(width, height))) - 1;
    std::vector<base::ImageExtents> extents;
    for (uint64_t level = 0; level < numLevels; ++level)
        extents.push_back({width >> level, height >> level, flakes.table.size(), numChannels});
    // Has to come before the patches are moved away below, as it reads their depth.
    checkRepetitions(flakes, extents);

    const auto patches = std::make_shared<base::Texture<half>>(std::move(flakes.patches));
    const bool isStored = !conversion && !flips && isPlain(flakes);
    std::vector<std::shared_ptr<base::Texture<half>>> levels;
    std::vector<Image> images; // of one layer
    for (const base::ImageExtents& level : extents) {
        // Patches that need no change serve as the first level themselves, without a copy.
        const bool isShared = isStored && levels.empty();
        levels.push_back(isShared ? patches : std::make_shared<base::Texture<half>>(level));
        images.emplace_back(level.width, level.height, 1, numChannels);
    }

    PatchLoading loading(*patches, conversion, flips);
    std::vector<float> row;
    base::ProgressCounter progress(listener, flakes.table.size());
    for (size_t layer = 0; layer < flakes.table.size(); ++layer) {
        // Needed even when the first level is stored already, because the second one is reduced
        // from this image.
        loading.load(flakes.table[layer], images.front());
        for (size_t level = 0; level < numLevels; ++level) {
            if (level > 0)
                reduce(images[level - 1], images[level], row);
            if (level > 0 || !isStored)
                base::convertFloatToHalf(images[level].data(), levels[level]->pixel(0, 0, layer),
                                         images[level].numValues());
        }
        progress.increment();
    }
    return {levels.begin(), levels.end()};
}

} // namespace zel::decode
