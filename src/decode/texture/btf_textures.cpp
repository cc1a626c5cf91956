/*
 * Turns the factor matrices of two kinds of BTF into half-float textures and shader properties.
 * Both loaders take the same path: beginLoadingBtf settles the target and fetches the tables of
 * directions, then a callback turns each set of factors into layers, whether it was just read from
 * the node or handed in by the caller. Dfmf sizes its texture list beforehand and fills it by
 * index, while Dpvf gathers layers view by view and appends its textures at the end. Components
 * lie four to a texel, in groups that become layers. After a false result the members may be
 * partly filled.
 */
#include "decode/texture/btf_textures.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/logging.h"
#include "base/progress_counter.h"
#include "base/task_progress.h"
#include "decode/texture/lookup_index_texture.h"

namespace zel::decode {

using base::half;

namespace {

constexpr std::array<const char*, kNumBtfChannels> kSpatialNames = {
    "SpatialComponentsY", "SpatialComponentsU", "SpatialComponentsV"};
constexpr std::array<const char*, kNumBtfChannels> kAngularNames = {
    "AngularComponentsY", "AngularComponentsU", "AngularComponentsV"};
constexpr std::array<const char*, kNumBtfChannels> kRawAngularNames = {
    "AngularComponentsBdiY", "AngularComponentsBdiU", "AngularComponentsBdiV"};

constexpr TextureSampler kAngularSampler{TextureSampler::Linear, TextureSampler::Linear};

TextureLevels<half> makeLevel(base::Texture<half> texture)
{
    return {std::make_shared<const base::Texture<half>>(std::move(texture))};
}

/// Both tables as slices of one texture: light, then view. The coarser one shows its nearest cells.
TextureLevels<half> makeLookupTexture(const HemisphereLerpLUT& lights, const HemisphereLerpLUT& views)
{
    // The larger resolution sets the side, so that the finer table keeps all its cells. Four
    // slices are the room for both tables together.
    const auto size = static_cast<uint64_t>(std::max(lights.resolution, views.resolution));
    base::Texture<half> both(size, size, 4, 3);
    // Counts on from the first table to the second and must not restart, or the views would
    // overwrite the lights.
    uint64_t slice = 0;
    for (const HemisphereLerpLUT* table : {&lights, &views}) {
        const TextureLevels<half> levels =
            makeLookupIndexTexture(*table, {.hasPositions = true, .isArray = true});
        const base::Texture<half>& own = *levels.front();
        // Whole-number division repeats cells of the coarser table: with 32 cells on a side of 64,
        // x = 10 and x = 11 both read cell 5.
        for (uint64_t part = 0; part < own.depth(); ++part, ++slice)
            for (uint64_t y = 0; y < size; ++y)
                for (uint64_t x = 0; x < size; ++x)
                    std::copy_n(own.pixel(x * own.width() / size, y * own.height() / size, part), 3,
                                both.pixel(x, y, slice));
    }
    return makeSharedLevel(std::move(both));
}

/// Takes factors that somebody has loaded, unless the representation was another one.
template <class Use>
bool useLoadedFactors(std::span<const ChannelFactors> factors, size_t count, uint64_t numRows,
                      uint64_t numTexels, const Use& use)
{
    // The count must match exactly, since a position in the span tells the channel, and for Dpvf
    // the view too. Rows and texels may exceed the need but not fall short of it. All sets are
    // checked before the first one is turned into layers.
    if (factors.size() != count || !std::ranges::all_of(factors, [&](const ChannelFactors& loaded) {
            return loaded.numRows >= numRows && loaded.numTexels >= numTexels;
        }))
        return refuse(base::decodeLogger, "The factors belong to another representation");
    for (size_t index = 0; index < count; ++index)
        use(index, factors[index]);
    return true;
}

} // namespace

std::optional<MatFac> BtfTextures::beginLoadingBtf(nodes::ZelChunkedDataNode& representation,
                                                   const TextureTarget& target,
                                                   base::ProgressListener* listener)
{
    // beginLoading has to come first, and a refusal there skips the tables. They take the first
    // fifth of the progress, and the loaders report the rest from 0.2 on.
    MatFac btf;
    if (!beginLoading(representation, target) ||
        !loadHemisphereLerpLUTs(btf, representation, *target.colorSpec, target.origin,
                                base::SubProgress(listener, 0.0, 0.2).listener()))
        return std::nullopt;
    description_.btfType = representation.typeKey();
    description_.btfVariant = btf.variant;
    const base::Matrix3& matrix = btf.decorrelatingTransform;
    properties_["m33_yuv2rgb"] = std::vector<float>(matrix.begin(), matrix.end());
    return btf;
}

TextureEntry BtfTextures::makeSpatialEntry(std::string name, base::Texture<half> texture) const
{
    // Keeps the size of a texel when the texture covers more or less than the material: at 100 mm
    // for 400 pixels, 1600 texels are 400 mm wide. An unknown pixel count gives 0 instead of a
    // division by zero.
    const auto scale = [](float sizeMM, int64_t numPixels, uint64_t numTexels) {
        return numPixels > 0 ? sizeMM * static_cast<float>(numTexels) / static_cast<float>(numPixels) : 0.0f;
    };
    // Read before the texture is moved into its level, because the fields after that still need
    // the extents.
    const base::ImageExtents extents = texture.extents();
    return {
        .name = std::move(name),
        .levels = makeLevel(std::move(texture)),
        .sampler = kSurfaceSampler,
        .isTextureArray = extents.depth > 1,
        .widthMM = scale(widthMM_, widthPixel_, extents.width),
        .heightMM = scale(heightMM_, heightPixel_, extents.height),
    };
}

namespace {

// Multiples of 4, as a texel holds four components: 9 groups for the first channel and 1 for each
// of the others.
constexpr std::array<uint64_t, kNumBtfChannels> kNumDfmfComponents = {36, 4, 4};

// Where the textures of a Dfmf begin that there are for each channel. Of the raw ones and their look-up, only
// the shaders for separate textures know.
constexpr size_t kSpatial = 0, kAngular = 3, kRawAngular = 6, kLookup = 9;

int32_t countTilesPerSide(uint64_t numGroups)
{
    return static_cast<int32_t>(std::sqrt(static_cast<float>(numGroups)));
}

} // namespace

bool DfmfTextures::loadFromNode(container::ZelRepresentationNode& representation, const TextureTarget& target,
                                base::ProgressListener* listener)
{
    auto* node = findBtfNode<container::ZelDfmfNode>(representation);
    return node && loadWithFactors(*node, {}, target, listener);
}

bool DfmfTextures::loadWithFactors(container::ZelDfmfNode& representation,
                                   std::span<const ChannelFactors> factors, const TextureTarget& target,
                                   base::ProgressListener* listener)
{
    const std::optional<MatFac> btf = beginLoadingBtf(representation, target, listener);
    if (!btf)
        return false;
    const std::optional<SynthesisTable> synthesis = readSynthesisTable(representation);
    // The map must be square because shaders are told one size for both sides.
    if (synthesis &&
        (synthesis->synthLUT.isEmpty() || synthesis->synthLUT.width() != synthesis->synthLUT.height()))
        return refuse(base::decodeLogger, "Corrupt Zel structure: expected quadratic 2D dataset 'SynthLUT'");

    if (target.system == TargetSystem::WebGl || target.system == TargetSystem::Ios)
        properties_["f_pmap_resolution"] = static_cast<float>(kAngularGridSize);
    else
        properties_["i_pmap_resolution"] = static_cast<int32_t>(kAngularGridSize);

    const bool hasRawTextures = target.system == TargetSystem::SeparateTextures;
    // The map takes the last slot. Separate textures fill 0 to 8 with channels and 9 with the
    // look-up, so it gets 10; elsewhere the channels end at 5 and it gets 6.
    const size_t synthesisMap = hasRawTextures ? kLookup + 1 : kRawAngular;
    textures_.resize(synthesis ? synthesisMap + 1 : synthesisMap);
    const base::SubProgress making(listener, 0.2, 1.0);
    base::ProgressCounter progress(making.listener(), textures_.size());
    // With a synthesis table the stored texels are tiles; otherwise the surface itself is the one
    // tile, and negative sizes become 0 before they turn unsigned.
    const TileGrid grid = synthesis ? TileGrid{synthesis->tileWidth, synthesis->tileHeight,
                                               synthesis->numTilesX, synthesis->numTilesY}
                                    : TileGrid{static_cast<uint64_t>(std::max<int64_t>(0, widthPixel_)),
                                               static_cast<uint64_t>(std::max<int64_t>(0, heightPixel_))};
    // Both sources of factors end here, so the way the textures are made doesn't depend on who has
    // loaded them.
    const auto use = [&](size_t channel, const ChannelFactors& ofChannel) {
        setTextures(channel, ofChannel, *btf, grid);
        for (int texture = 0; texture < (hasRawTextures ? 3 : 2); ++texture)
            progress.increment();
    };
    const uint64_t numTexels = synthesis ? synthesis->numTexels() : grid.tileWidth * grid.tileHeight;
    // Dfmf has a row for each pair of directions: 10 views and 20 lights need 200 rows.
    if (!(factors.empty()
              ? loadDfmfMatrices(representation, *btf, numTexels, use)
              : useLoadedFactors(factors, kNumBtfChannels, btf->numViews * btf->numLights, numTexels, use)))
        return false;

    if (hasRawTextures)
        textures_[kLookup] = {.name = "AngularIplIndicesWeightsLightView",
                              .levels = makeLookupTexture(*btf->lightLUT, *btf->viewLUT),
                              .isTextureArray = true};
    if (synthesis) {
        textures_[synthesisMap] = makeSynthesisMap(*synthesis);
        progress.increment();
    }
    return true;
}

void DfmfTextures::setTextures(size_t channel, const ChannelFactors& factors, const MatFac& btf,
                               const TileGrid& grid)
{
    const uint64_t numStoredGroups = countComponentGroups(factors, kNumDfmfComponents[channel]);
    // Other shaders expect room for as many components as there can be, whatever is stored.
    const uint64_t numGroups =
        targetSystem_ == TargetSystem::PackedGlsl ? numStoredGroups : kNumDfmfComponents[channel] / 4;
    const int32_t numTiles = countTilesPerSide(numGroups);
    // The first channel has the most components, so its counts stand for the layout: room for 36
    // means 9 groups and 3 by 3 tiles.
    if (channel == 0) {
        properties_["i_num_components"] = static_cast<int32_t>(4 * numGroups);
        properties_["i_num_comp_tiles_x"] = numTiles;
        properties_["i_num_comp_tiles_y"] = numTiles;
    }

    // Each tile has its own layer for each group: 9 groups and 2 by 3 tiles make 54 layers.
    base::Texture<half> spatial(grid.tileWidth, grid.tileHeight, numGroups * grid.numTilesX * grid.numTilesY,
                                4);
    writeComponentLayers(spatial, 0, numGroups, factors.sxv.get(), factors.numComponents, grid, btf.flipV);
    textures_[kSpatial + channel] = makeSpatialEntry(kSpatialNames[channel], std::move(spatial));
    // The first channel is an array even with a single layer, while the others keep what their
    // depth decided.
    textures_[kSpatial + channel].isTextureArray |= channel == 0;

    textures_[kAngular + channel] = {.name = kAngularNames[channel],
                                     .levels = makeLevel(makeAngularTexture(factors, btf, numTiles)),
                                     .sampler = kAngularSampler};

    if (targetSystem_ != TargetSystem::SeparateTextures)
        return;
    // One texel for each pair of light and view. Nothing is flipped, since the rows are views and
    // not rows of the surface.
    base::Texture<half> raw(btf.numLights, btf.numViews, numStoredGroups, 4);
    writeComponentLayers(raw, 0, numStoredGroups, factors.u.get(), factors.numComponents,
                         {btf.numLights, btf.numViews}, false);
    textures_[kRawAngular + channel] = {.name = kRawAngularNames[channel],
                                        .levels = makeLevel(std::move(raw)),
                                        .isTextureArray = channel == 0};
}

TextureEntry DfmfTextures::makeSynthesisMap(const SynthesisTable& synthesis)
{
    const base::Texture<int32_t>& tiles = synthesis.synthLUT;
    base::Texture<half> map(tiles.extents());
    std::transform(tiles.data(), tiles.dataEnd(), map.data(),
                   [](int32_t tile) { return half(static_cast<float>(tile)); });
    properties_["i_size_synth_map"] = static_cast<int32_t>(tiles.width());
    properties_["i_num_synth_tiles"] = static_cast<int32_t>(synthesis.numTilesX * synthesis.numTilesY);
    // Entries are tile numbers, so blending two of them would name an unrelated tile. Repeating
    // lets the map go on beyond its edges.
    return {.name = "SynthMap",
            .levels = makeLevel(std::move(map)),
            .sampler = {TextureSampler::Nearest, TextureSampler::Nearest, TextureSampler::Repeat,
                        TextureSampler::Repeat}};
}

bool DpvfTextures::loadFromNode(container::ZelRepresentationNode& representation, const TextureTarget& target,
                                base::ProgressListener* listener)
{
    auto* node = findBtfNode<container::ZelDpvfNode>(representation);
    return node && loadWithFactors(*node, {}, target, listener);
}

bool DpvfTextures::loadWithFactors(container::ZelDpvfNode& representation,
                                   std::span<const ChannelFactors> factors, const TextureTarget& target,
                                   base::ProgressListener* listener)
{
    constexpr std::array<uint64_t, kNumBtfChannels> kNumComponents = {8, 4, 4};
    const std::optional<MatFac> btf = beginLoadingBtf(representation, target, listener);
    if (!btf)
        return false;
    properties_["i_num_components"] = static_cast<int32_t>(kNumComponents[0]);
    properties_["i_num_view_factors"] = static_cast<int32_t>(btf->numViews);

    // Each view adds its layers, so that the factors of one are enough in memory.
    const TileGrid grid{static_cast<uint64_t>(std::max<int64_t>(0, widthPixel_)),
                        static_cast<uint64_t>(std::max<int64_t>(0, heightPixel_))};
    const base::SubProgress making(listener, 0.2, 1.0);
    base::ProgressCounter progress(making.listener(), btf->numViews * kNumBtfChannels);
    std::array<uint64_t, kNumBtfChannels> numGroups{};
    std::array<base::Texture<half>, kNumBtfChannels> angular, spatial;
    // Sets arrive view by view with three channels each: index 7 is view 2, channel 1.
    const auto use = [&](size_t index, const ChannelFactors& ofView) {
        const size_t view = index / kNumBtfChannels, channel = index % kNumBtfChannels;
        // The first view sets the number of groups and the room for all views, so it has to come
        // before the others.
        if (view == 0) {
            numGroups[channel] = countComponentGroups(ofView, kNumComponents[channel]);
            const uint64_t numLayers = btf->numViews * numGroups[channel];
            angular[channel].setSize(kAngularGridSize, kAngularGridSize, numLayers, 4);
            spatial[channel].setSize(grid.tileWidth, grid.tileHeight, numLayers, 4);
        }
        // With 2 groups, view 3 starts at layer 6, in the angular texture as in the spatial one.
        const uint64_t layer = view * numGroups[channel];
        writeLightLayers(angular[channel], layer, numGroups[channel], ofView, *btf->lightLUT);
        writeComponentLayers(spatial[channel], layer, numGroups[channel], ofView.sxv.get(),
                             ofView.numComponents, grid, btf->flipV);
        progress.increment();
    };
    const uint64_t numTexels = grid.tileWidth * grid.tileHeight;
    // Each view has its own rows, so a row stands for a light alone, and 10 views come with 30
    // sets of factors.
    if (!(factors.empty()
              ? loadDpvfMatrices(representation, *btf, numTexels, use)
              : useLoadedFactors(factors, kNumBtfChannels * btf->numViews, btf->numLights, numTexels, use)))
        return false;

    // Only the views need a look-up texture, as the lights' table has already gone into the
    // angular layers. Nothing is appended until all factors are in.
    textures_.push_back({.name = "AngularIplLookupWeights",
                         .levels = makeLookupIndexTexture(*btf->viewLUT, {.hasPositions = true})});
    for (size_t channel = 0; channel < kNumBtfChannels; ++channel)
        textures_.push_back({.name = kAngularNames[channel],
                             .levels = makeLevel(std::move(angular[channel])),
                             .sampler = kAngularSampler,
                             .isTextureArray = true});
    for (size_t channel = 0; channel < kNumBtfChannels; ++channel) {
        textures_.push_back(makeSpatialEntry(kSpatialNames[channel], std::move(spatial[channel])));
        // One view with one group makes a single layer, which makeSpatialEntry wouldn't call an
        // array; here it stays one.
        textures_.back().isTextureArray = true;
    }
    return true;
}

} // namespace zel::decode
