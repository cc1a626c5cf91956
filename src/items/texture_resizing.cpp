/*
 * Brings textures to a wanted physical size and number of texels, and works out a size in which
 * several textures can meet. Each direction is treated apart as an Axis, which says how many
 * source texels, counted across repeats, end up in how many target texels. With two such axes a
 * texture is either picked texel by texel, or averaged and interpolated. MeetingTextures adds up
 * the extents of textures to be merged and tells whether the result stays within bounds.
 */
#include "items/texture_resizing.h"

#include <algorithm>
#include <cmath>

#include "base/image_resampling.h"

namespace zel::items {

namespace {

using Texture = base::Texture<float>;

/// One axis of a texture that repeats: `covered` texels in a row become `target` texels.
struct Axis
{
    // A covered count above size means that the texture repeats, one below it that the texture is
    // cropped. With 100 texels on 10 mm and a target of 25 mm, 250 are covered.
    uint64_t size, covered, target;

    bool isUnchanged() const { return covered == size && target == size; }
    bool isOnlyEnlarged() const { return covered == size && target >= size; }
};

bool isSize(double millimetres)
{
    return millimetres > 0 && std::isfinite(millimetres);
}

/// How many texels lie in a row on the target, where a texture repeats or ends early.
double countCoveredTexels(uint64_t size, double sourceMM, double targetMM)
{
    return static_cast<double>(size) * (isSize(sourceMM) && isSize(targetMM) ? targetMM / sourceMM : 1.0);
}

Axis makeAxis(uint64_t size, double sourceMM, double targetMM, uint64_t target)
{
    constexpr double kMostTexels = 0x1p32;
    // At least one texel stays covered, however small the crop. The upper bound keeps the product
    // in nearestTexel within 64 bits as long as the target has fewer than 2^31 texels.
    const double covered = std::clamp(countCoveredTexels(size, sourceMM, targetMM), 1.0, kMostTexels);
    return {size, static_cast<uint64_t>(covered + 0.5), target};
}

/// Where a texture repeats more often than there is time to visit, a coarser one serves as well: it still has
/// many texels for each target texel.
Axis coarsen(const Axis& axis)
{
    constexpr uint64_t kQuicklyVisited = 65536;
    // The last term spares a texture that repeats at most twice. For 1000 texels, 1000000 covered
    // and a target of 512, the limit is 65536, the size drops to 65 and the covered count to
    // 65000.
    const uint64_t limit = std::max({kQuicklyVisited, 16 * axis.target, 2 * axis.size});
    if (axis.covered <= limit)
        return axis;
    const uint64_t size = std::max<uint64_t>(axis.size * limit / axis.covered, 1);
    return {size, size == 1 ? axis.target : axis.covered * size / axis.size, axis.target};
}

Texture average(const Texture& source, uint64_t width, uint64_t height, uint64_t coveredWidth,
                uint64_t coveredHeight)
{
    Texture output;
    base::resampleImageAreaAverage(source, width, height, output, coveredWidth, coveredHeight);
    return output;
}

/// Averages along axes that shrink, then interpolates along axes that grow.
Texture resample(const Texture& source, const Axis& columns, const Axis& rows)
{
    const Axis fewerColumns = coarsen(columns), fewerRows = coarsen(rows);
    // The limit may fall together with the size, so a second round can follow. In each round the
    // covered count falls on at least one axis, which ends the recursion.
    if (fewerColumns.covered != columns.covered || fewerRows.covered != rows.covered)
        return resample(average(source, fewerColumns.size, fewerRows.size, columns.size, rows.size),
                        fewerColumns, fewerRows);

    Texture enlarged;
    if (columns.isOnlyEnlarged() && rows.isOnlyEnlarged()) {
        base::resampleImageBilinear(source, columns.target, rows.target, enlarged);
        return enlarged;
    }
    // Averaging makes no more texels than it covers. An axis with 250 covered and a target of 200
    // is finished here; one with 50 covered and a target of 200 is cropped to 50 and interpolated
    // below.
    Texture output = average(source, std::min(columns.covered, columns.target),
                             std::min(rows.covered, rows.target), columns.covered, rows.covered);
    if (output.width() == columns.target && output.height() == rows.target)
        return output;
    base::resampleImageBilinear(output, columns.target, rows.target, enlarged);
    return enlarged;
}

uint64_t nearestTexel(const Axis& axis, uint64_t target)
{
    // The centre of the target texel in whole numbers, wrapped by the remainder. With size 4,
    // covered 8 and target 4, texel 2 gives 5 * 8 / 8 = 5, which wraps to 1.
    return (2 * target + 1) * axis.covered / (2 * axis.target) % axis.size;
}

Texture pickTexels(const Texture& source, const Axis& columns, const Axis& rows)
{
    Texture output(columns.target, rows.target, source.depth(), source.channels());
    std::vector<uint64_t> texels(columns.target);
    for (uint64_t x = 0; x < texels.size(); ++x)
        texels[x] = nearestTexel(columns, x) * source.channels();
    float* values = output.data();
    for (uint64_t slice = 0; slice < source.depth(); ++slice)
        for (uint64_t y = 0; y < rows.target; ++y) {
            const float* row = source.pixel(0, nearestTexel(rows, y), slice);
            for (const uint64_t texel : texels)
                values = std::copy_n(row + texel, source.channels(), values);
        }
    return output;
}

} // namespace

TexturePointer resizeTextureToPhysicalSize(const TexturePointer& texture, const TextureResizing& resizing)
{
    const auto& [source, target, width, height, interpolates] = resizing;
    const Axis columns = makeAxis(texture->width(), source.width, target.width, width);
    const Axis rows = makeAxis(texture->height(), source.height, target.height, height);
    if (columns.isUnchanged() && rows.isUnchanged())
        return texture;
    // One texel has nothing to interpolate, so it is copied even where interpolation is asked for.
    const bool isSingleTexel = texture->width() * texture->height() == 1;
    return std::make_shared<Texture>(isSingleTexel || !interpolates ? pickTexels(*texture, columns, rows)
                                                                    : resample(*texture, columns, rows));
}

namespace {

constexpr double kReasonableValues = 0x1p26; ///< values of a texture

/// The nearest whole multiple: where densities differ by rounding alone, nothing changes.
uint32_t multiplyPixels(uint32_t numPixels, double wanted, double most)
{
    // The floor keeps the product under the cap: 512 pixels with 1500 wanted and at most 2048 give
    // the factor 3, thus 1536. A count that already exceeds the cap is kept, not reduced.
    const double factor = std::min(std::round(wanted / numPixels), std::floor(most / numPixels));
    return factor > 1 ? numPixels * static_cast<uint32_t>(factor) : numPixels;
}

} // namespace

CommonSize findCommonSize(std::span<const Resource* const> resources, uint64_t numChannels)
{
    PixelSize pixels;
    SizeMM size;
    for (const Resource* resource : resources) {
        const PixelSize own = resource->getPixelSize();
        pixels = {std::max(pixels.width, own.width), std::max(pixels.height, own.height)};
        if (resource->isTexture)
            size = {std::max(size.width, resource->widthMM), std::max(size.height, resource->heightMM)};
    }
    // This takes a second pass, because the counts refer to the final common size: 1024 texels on
    // 10 mm stand for 4096 on 40 mm. A single pixel across holds no detail and asks for nothing.
    double columns = 0, rows = 0; // that hold the detail of all
    for (const Resource* resource : resources) {
        const auto [width, height] = resource->getPixelSize();
        if (width > 1)
            columns = std::max(columns, countCoveredTexels(width, resource->widthMM, size.width));
        if (height > 1)
            rows = std::max(rows, countCoveredTexels(height, resource->heightMM, size.height));
    }
    // Up to 16 channels this is 2^22 pixels, a side of 2048; with 64 channels it is 2^20, a side
    // of 1024.
    const double area = kReasonableValues / static_cast<double>(std::max<uint64_t>(numChannels, 16));
    const double side = std::sqrt(area); // less where the other one is longer
    return {{multiplyPixels(pixels.width, columns, std::min(side, area / pixels.height)),
             multiplyPixels(pixels.height, rows, std::min(side, area / pixels.width))},
            size};
}

CommonSize findCommonSize(std::span<const ResourcePointer> resources, uint64_t numChannels)
{
    std::vector<const Resource*> present;
    for (const ResourcePointer& resource : resources)
        if (resource)
            present.push_back(resource.get());
    return findCommonSize(present, numChannels);
}

double countValues(const base::ImageExtents& extents)
{
    // Multiplied as doubles, since the product of four extents could overflow an integer.
    return static_cast<double>(extents.width) * static_cast<double>(extents.height) *
           static_cast<double>(extents.depth) * static_cast<double>(extents.channels);
}

base::ImageExtents cover(const base::ImageExtents& a, const base::ImageExtents& b)
{
    return {std::max(a.width, b.width), std::max(a.height, b.height), std::max(a.depth, b.depth),
            std::max(a.channels, b.channels)};
}

static double countPixels(const base::ImageExtents& extents)
{
    return countValues({extents.width, extents.height, 1, 1});
}

void MeetingTextures::add(const base::ImageExtents& extents)
{
    numValues += countValues(extents);
    mostPixels = std::max(mostPixels, countPixels(extents));
}

void MeetingTextures::add(const std::vector<Resource::Plane>& planes)
{
    // Only the first level of a plane counts, and a plane without levels adds nothing.
    for (const Resource::Plane& plane : planes)
        if (!plane.levels->empty())
            add(plane.levels->front().extents());
}

bool MeetingTextures::mayBecome(const base::ImageExtents& extents) const
{
    constexpr double kReasonablePixels = 8192 * 4096;
    constexpr double kMostChannels = 512; ///< of a spectrum
    // A mask of 1024 x 1024 and one pixel of 400 channels make about 419 million values, more than
    // 2^26, but pass because 512 times the 1048976 stored values is larger still. Textures of
    // 16384 x 1 and 1 x 16384 would need 2^28 pixels and are refused.
    return countPixels(extents) <= std::max(kReasonablePixels, 4 * mostPixels) &&
           countValues(extents) <= std::max(kReasonableValues, kMostChannels * numValues);
}

} // namespace zel::items
