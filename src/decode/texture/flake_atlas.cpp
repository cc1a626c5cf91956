/*
 * Arranges the patches of a car paint's flakes as cells of one large texture. selectFlakePatches()
 * picks patches and their order, layoutFlakePatchAtlas() finds a size for them, and the two level
 * makers copy the cells, either into a texture for each mip level or into a single one.
 * makeSynthMapTexture() translates patch numbers into cells, so it must get the same atlas as the
 * level makers. The layout has room for one cell more than there are selected patches; no patch is
 * copied there, and it stands in for patches that were left out.
 */
#include "decode/texture/flake_atlas.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>
#include <optional>
#include <stdexcept>

#include "base/logging.h"

namespace zel::decode {

using base::half;
using carpaint::FlakeBtf;
using Patches = base::Texture<half>;

namespace {

constexpr uint64_t kMaxCells = 256; ///< in a row or column of the atlas, for a byte to count them

/// Widths and heights. Between two powers of 2 they don't ascend.
constexpr auto kSizes = [] {
    std::array<uint64_t, 28> sizes{};
    for (size_t i = 0; i < sizes.size(); i += 4) {
        // The first four are 128, 192, 160 and 224, and the last is 14336.
        const uint64_t power = uint64_t{128} << (i / 4);
        sizes[i] = power;
        sizes[i + 1] = power + power / 2;
        sizes[i + 2] = power + power / 4;
        sizes[i + 3] = power + power / 4 + power / 2;
    }
    return sizes;
}();

/// The standard deviation of all values of a patch.
float flakePatchContrast(const Patches& patches, uint64_t patch)
{
    const half* begin = patches.pixel(0, 0, patch);
    const half* end = begin + patches.width() * patches.height() * patches.channels();
    const auto count = static_cast<double>(end - begin);
    const double mean =
        std::accumulate(begin, end, 0.0, [](double sum, half value) { return sum + value; }) / count;
    const double squares = std::accumulate(
        begin, end, 0.0, [mean](double sum, half value) { return sum + (value - mean) * (value - mean); });
    return static_cast<float>(std::sqrt(squares / count));
}

/// The next mip level. Shaders have always seen means of four texels that are rounded after each addition.
Patches downsampleHalf2x2(const Patches& source)
{
    // Odd sides lose their last row or column. In patches that aren't square the shorter side may
    // reach 0, and copyToAtlas() then has nothing to copy.
    Patches level(source.width() / 2, source.height() / 2, source.depth(), source.channels());
    const uint64_t numChannels = source.channels();
    std::vector<float> row(source.width() * numChannels), means(level.width() * numChannels);
    for (uint64_t i = 0; i < level.height() * level.depth(); ++i) {
        const uint64_t patch = i / level.height(), y = i % level.height();
        half* texels = level.pixel(0, y, patch);
        std::ranges::fill(means, 0.0f);
        for (const uint64_t below : {0, 1}) {
            base::convertHalfToFloat(source.pixel(0, 2 * y + below, patch), row.data(), row.size());
            for (const uint64_t right : {0, 1}) {
                for (uint64_t x = 0; x < level.width(); ++x)
                    for (uint64_t k = 0; k < numChannels; ++k)
                        means[x * numChannels + k] += 0.25f * row[(2 * x + right) * numChannels + k];
                base::convertFloatToHalf(means.data(), texels, means.size());
                base::convertHalfToFloat(texels, means.data(), means.size());
            }
        }
    }
    return level;
}

/// Calls `use(level, patches)` with the patches as they are, and again and again at half the size.
template <class Use>
void visitLevels(const Patches& patches, const Use& use)
{
    const int numLevels = std::bit_width(std::max(patches.width(), patches.height()));
    use(0, patches);
    Patches reduced;
    for (int level = 1; level < numLevels; ++level) {
        // Each level is made from the one before and replaces it, so `use` must not keep a
        // reference.
        reduced = downsampleHalf2x2(level == 1 ? patches : reduced);
        use(level, reduced);
    }
}

/// The atlas' first texel is `left` and `top` texels away from that of the texture.
void copyToAtlas(const Patches& patches, const FlakeAtlas& atlas, Patches& texture, uint64_t left = 0,
                 uint64_t top = 0)
{
    // Shaders know the level of single texels as a black one.
    if (patches.width() * patches.height() <= 1)
        return;
    // The index in the selection is the cell, its value the patch. Cells scale with the patches,
    // so a patch has the same column and row at each level.
    for (size_t cell = 0; cell < atlas.patches.size(); ++cell) {
        const auto [x, y] = atlas.getCell(cell);
        for (uint64_t row = 0; row < patches.height(); ++row)
            std::copy_n(patches.pixel(0, row, atlas.patches[cell]), patches.width() * patches.channels(),
                        texture.pixel(left + x * patches.width(), top + y * patches.height() + row));
    }
}

} // namespace

std::vector<uint32_t> selectFlakePatches(const Patches& patches, float threshold)
{
    std::vector<uint32_t> selected(patches.depth());
    std::iota(selected.begin(), selected.end(), 0);
    // Written so that NaN as a threshold keeps all patches too, in their stored order.
    if (!(threshold > 0.0f))
        return selected;
    std::vector<float> contrasts;
    for (const uint32_t patch : selected)
        contrasts.push_back(flakePatchContrast(patches, patch));
    // A contrast that is NaN fails the comparison and goes, which also keeps it out of the sort,
    // where it would break the order.
    std::erase_if(selected, [&](uint32_t patch) { return !(contrasts[patch] >= threshold); });
    // Strongest contrast first; equal ones stay in the order of their numbers.
    std::ranges::stable_sort(selected, std::greater(), [&](uint32_t patch) { return contrasts[patch]; });
    return selected;
}

AtlasSize chooseAtlasSize(uint64_t numCells, uint64_t cellWidth, uint64_t cellHeight, uint64_t maxCells)
{
    std::optional<AtlasSize> best;
    // Tries widths from the height's place in kSizes to three places after it. A later size has to
    // be smaller to win, so the first of equals stays. Ten cells of 64 x 64 get 256 x 192, which
    // holds 4 x 3.
    for (size_t i = 0; i < kSizes.size(); ++i)
        for (size_t j = i; j < std::min(i + 4, kSizes.size()); ++j) {
            const AtlasSize size{kSizes[j], kSizes[i]};
            const uint64_t numColumns = std::min(size.width / cellWidth, maxCells);
            const uint64_t numRows = std::min(size.height / cellHeight, maxCells);
            if (numColumns * numRows >= numCells &&
                (!best || size.width * size.height < best->width * best->height))
                best = size;
        }
    if (!best)
        throw std::runtime_error("The car paint's flakes don't fit into a texture");
    return *best;
}

FlakeAtlas layoutFlakePatchAtlas(const FlakeBtf& flakes, std::vector<uint32_t> selected)
{
    const uint64_t width = flakes.patches.width();
    // One more than selected, for the blank cell. Columns and rows stop at 256, so patches 16
    // texels wide in a width of 8192 fill 256 columns, not 512.
    const AtlasSize size = chooseAtlasSize(selected.size() + 1, width, flakes.patches.height(), kMaxCells);
    return {size, std::min(size.width / width, kMaxCells), std::move(selected)};
}

std::vector<std::shared_ptr<Patches>> makeFlakeAtlasLevels(const FlakeBtf& flakes, const FlakeAtlas& atlas)
{
    std::vector<std::shared_ptr<Patches>> levels;
    visitLevels(flakes.patches, [&](int level, const Patches& patches) {
        const uint64_t width = std::max<uint64_t>(atlas.size.width >> level, 1);
        const uint64_t height = std::max<uint64_t>(atlas.size.height >> level, 1);
        ZEL_LOG(base::engineLogger, Info,
                "  Flakes-MipLevel " << level << ": patch-size=" << patches.width() << "x" << patches.height()
                                     << ", mipmap-size=" << width << "x" << height);
        levels.push_back(std::make_shared<Patches>(width, height, 1, flakes.patches.channels()));
        copyToAtlas(patches, atlas, *levels.back());
    });
    return levels;
}

PackedFlakeAtlas makePackedFlakeAtlas(const FlakeBtf& flakes, const FlakeAtlas& atlas)
{
    const auto& [width, height] = atlas.size;
    // The first level fills the top, and the others stand side by side in a strip of half its
    // height. Their widths, a half, a quarter and so on, add up to less than the whole.
    PackedFlakeAtlas packed{
        std::make_shared<Patches>(width, height + height / 2, 1, flakes.patches.channels()), {}};
    uint64_t left = 0, top = 0;
    visitLevels(flakes.patches, [&](int level, const Patches& patches) {
        ZEL_LOG(base::engineLogger, Info,
                "  Flakes-MipLevel " << level << ": patch-size=" << patches.width() << "x" << patches.height()
                                     << ", offset=" << left << "," << top);
        packed.offsets.insert(packed.offsets.end(), {static_cast<float>(left), static_cast<float>(top)});
        copyToAtlas(patches, atlas, *packed.texture, left, top);
        // For 1024 x 512 the offsets are (0, 0), (0, 512), (512, 512), (768, 512) and so on.
        left += level == 0 ? 0 : width >> level;
        top = height;
    });
    return packed;
}

base::Texture<unsigned char> makeSynthMapTexture(const FlakeBtf& flakes, const FlakeAtlas& atlas)
{
    const uint64_t numTiles = flakes.synthTilesX * flakes.synthTilesY;
    const FlakeAtlas::Cell blank = atlas.getCell(atlas.patches.size());
    // Starts with the blank cell for each patch, so those that the selection dropped keep it.
    std::vector<FlakeAtlas::Cell> cells(flakes.patches.depth(), blank);
    for (size_t i = 0; i < atlas.patches.size(); ++i)
        cells[atlas.patches[i]] = atlas.getCell(i);

    // An entry takes a column of numTiles texels. No byte has to count the cells of this texture,
    // so their number has no limit here.
    const AtlasSize size = chooseAtlasSize(flakes.synthEntries.size(), 1, numTiles, UINT64_MAX);
    base::Texture<unsigned char> texture(size.width, size.height, 1, 3);
    for (size_t i = 0; i < flakes.synthEntries.size(); ++i) {
        const size_t entry = flakes.synthEntries[i];
        for (uint64_t tile = 0; tile < numTiles; ++tile) {
            const FlakeAtlas::Cell& cell =
                entry == FlakeBtf::kNoTiles ? blank : cells[flakes.synthMap[entry + tile]];
            // With 4 tiles and a width of 128, entry 130 gets x 2 and rows 4 to 7.
            unsigned char* texel = texture.pixel(i % size.width, i / size.width * numTiles + tile);
            // Fits a byte because the layout has at most 256 columns and rows.
            texel[0] = static_cast<unsigned char>(cell.x);
            texel[1] = static_cast<unsigned char>(cell.y);
        }
    }
    return texture;
}

} // namespace zel::decode
