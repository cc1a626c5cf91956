/*
 * Resizes float images slice by slice, by area averages or by bilinear interpolation, with
 * resizeImage choosing between them per axis. Both methods work out the source texels of each
 * column and row once, before the pixel loops. Averaging then goes in two steps: averageRows
 * blends the source rows under a destination row into one scratch row, and averageColumns reduces
 * that to the output pixels. Interpolation blends four texels straight into the output.
 */
#include "base/image_resampling.h"

#include <vector>

namespace zel::base {

namespace {

/// For each destination texel of an axis, the run of source texels that it covers, and the share of each.
struct Coverage
{
    // `sourceSize` must not be zero if a run is to be read: no runs would be stored.
    Coverage(uint64_t sourceSize, uint64_t size);

    // Points into the shares of its Coverage and is valid only as long as that lives. `count` is
    // at least 1, which the averaging loops rely on.
    struct Run
    {
        uint64_t firstTexel;
        const float* shares;
        uint64_t count;
    };
    Run operator[](uint64_t texel) const
    {
        // Shares of all texels lie end to end, so a run stops where the next one starts.
        const auto [firstTexel, firstShare] = runs_[texel];
        return {firstTexel, shares_.data() + firstShare, runs_[texel + 1].firstShare - firstShare};
    }

private:
    struct Start
    {
        uint64_t firstTexel;
        uint64_t firstShare;
    };
    std::vector<Start> runs_;
    std::vector<float> shares_;
};

// In units in which a source texel measures `size` and a destination texel `sourceSize`, all edges are whole.
Coverage::Coverage(uint64_t sourceSize, uint64_t size)
{
    runs_.reserve(size + 1);
    // The edges of both grids cut the axis into fewer than `size + sourceSize` pieces, so this is
    // enough.
    shares_.reserve(size + sourceSize);
    // From 3 texels to 2, a source texel measures 2 and a destination texel 3. The first covers 0
    // to 3: all of texel 0 and half of texel 1, shares 2/3 and 1/3. The second starts in texel 1
    // with 1/3 and takes 2/3 of texel 2.
    for (uint64_t begin = 0; begin < size * sourceSize; begin += sourceSize) {
        const uint64_t end = begin + sourceSize;
        runs_.push_back({begin / size, shares_.size()});
        for (uint64_t texel = begin / size * size; texel < end; texel += size) {
            const uint64_t covered = std::min(texel + size, end) - std::max(texel, begin);
            shares_.push_back(static_cast<float>(static_cast<double>(covered) / sourceSize));
        }
    }
    // The end mark that the last texel's run needs for its count.
    runs_.push_back({sourceSize, shares_.size()});
}

// A plain loop over memory: wider registers alone make it a quarter faster.
[[gnu::target_clones("avx2", "default")]] void averageRows(const Image<float>& source, uint64_t slice,
                                                           const Coverage::Run& rows, float* average,
                                                           uint64_t count)
{
    const auto row = [&](uint64_t i) {
        return source.pixel(0, (rows.firstTexel + i) % source.height(), slice);
    };
    // The first row is assigned, not added, so the reused scratch row needs no clearing.
    const float* first = row(0);
    for (uint64_t k = 0; k < count; ++k)
        average[k] = rows.shares[0] * first[k];
    for (uint64_t i = 1; i < rows.count; ++i) {
        const float* next = row(i);
        for (uint64_t k = 0; k < count; ++k)
            average[k] += rows.shares[i] * next[k];
    }
}

template <class Count>
void averageColumns(const float* row, const Coverage& columns, uint64_t width, float* __restrict output,
                    Count channels)
{
    for (uint64_t x = 0; x < width; ++x, output += channels) {
        const Coverage::Run run = columns[x];
        const float* pixel = row + run.firstTexel * channels;
        for (uint64_t k = 0; k < channels; ++k)
            output[k] = run.shares[0] * pixel[k];
        for (uint64_t i = 1; i < run.count; ++i) {
            pixel += channels;
            for (uint64_t k = 0; k < channels; ++k)
                output[k] += run.shares[i] * pixel[k];
        }
    }
}

} // namespace

void resampleImageAreaAverage(const Image<float>& source, uint64_t width, uint64_t height,
                              Image<float>& destination)
{
    resampleImageAreaAverage(source, width, height, destination, source.width(), source.height());
}

void resampleImageAreaAverage(const Image<float>& source, uint64_t width, uint64_t height,
                              Image<float>& destination, uint64_t regionWidth, uint64_t regionHeight)
{
    const uint64_t channels = source.channels();
    destination.setSize(width, height, source.depth(), channels);
    if (destination.isEmpty())
        return;
    // No source area means no runs to read. The fill is needed because setSize keeps old values
    // when the extents are unchanged.
    if (regionWidth == 0 || regionHeight == 0) {
        std::fill(destination.data(), destination.dataEnd(), 0.0f);
        return;
    }

    const Coverage columns(regionWidth, width);
    const Coverage rows(regionHeight, height);
    const uint64_t period = source.width() * channels;
    std::vector<float> row(regionWidth * channels);
    for (uint64_t slice = 0; slice < source.depth(); ++slice)
        for (uint64_t y = 0; y < height; ++y) {
            averageRows(source, slice, rows[y], row.data(), std::min<uint64_t>(row.size(), period));
            // Columns beyond the source repeat the averaged ones. With 4 source pixels of 3
            // channels and a region 10 wide, 12 values are averaged and 12 to 29 copied from 12
            // places before; ascending order matters, as value 24 reads the copy at 12.
            for (uint64_t k = period; k < row.size(); ++k)
                row[k] = row[k - period];
            float* output = destination.pixel(0, y, slice);
            withChannelCount(channels,
                             [&](auto count) { averageColumns(row.data(), columns, width, output, count); });
        }
}

void resampleImageBilinear(const Image<float>& source, uint64_t width, uint64_t height,
                           Image<float>& destination)
{
    destination.setSize(width, height, source.depth(), source.channels());
    if (destination.isEmpty())
        return;
    const auto pairs = [](uint64_t sourceSize, uint64_t size) {
        const float scale = static_cast<float>(sourceSize) / static_cast<float>(size);
        std::vector<TexelPair> result(size);
        // From 2 texels to 4 the positions are 0.25, 0.75, 1.25 and 1.75. The first two blend
        // texels 0 and 1; the others find no texel 2 and take texel 1 alone.
        for (uint64_t i = 0; i < size; ++i)
            result[i] = texelsAround((static_cast<float>(i) + 0.5f) * scale, sourceSize, false);
        return result;
    };
    const std::vector<TexelPair> columns = pairs(source.width(), width);
    const std::vector<TexelPair> rows = pairs(source.height(), height);
    // Advances without gaps, so the loops must nest in memory order: slice, row, column.
    float* output = destination.data();
    withChannelCount(source.channels(), [&](auto channels) {
        for (uint64_t slice = 0; slice < source.depth(); ++slice)
            for (const TexelPair& row : rows)
                for (const TexelPair& column : columns) {
                    blendTexels(source, column, row, slice, output, channels);
                    output += channels;
                }
    });
}

void resizeImage(const Image<float>& source, uint64_t width, uint64_t height, Image<float>& destination)
{
    if (width == source.width() && height == source.height()) {
        destination.setSizeAndCopy(source.extents(), source.data());
    } else if (width <= source.width() && height <= source.height()) {
        // An axis of equal size passes through unchanged here, as each texel then covers one
        // source texel with share 1.
        resampleImageAreaAverage(source, width, height, destination);
    } else if (width >= source.width() && height >= source.height()) {
        resampleImageBilinear(source, width, height, destination);
    } else {
        // One axis shrinks and the other grows: 100 x 50 to 40 x 80 goes through 40 x 50.
        // Averaging first lets every source texel count along the shrinking axis, where
        // interpolation would read just two per pixel.
        Image<float> shrunk;
        resampleImageAreaAverage(source, std::min(width, source.width()), std::min(height, source.height()),
                                 shrunk);
        resampleImageBilinear(shrunk, width, height, destination);
    }
}

} // namespace zel::base
