/*
 * Turns a car paint into shader properties and up to four textures: BRDF colours, flake patches, a
 * map that spreads the patches over the surface, and a light look-up. loadFromNode reads the
 * paint, then describes it, fills the properties and adds the textures, in that order, as the
 * textures add properties of their own. Systems that take bytes alone get the colours and patches
 * converted, with the range of the patches as properties. Exceptions from reading and packing end
 * as a log record and a false result, and whatever was added until then stays.
 */
#include "decode/texture/car_paint_textures.h"

#include <algorithm>
#include <cmath>
#include <iostream>
#include <stdexcept>

#include "base/logging.h"
#include "base/task_progress.h"
#include "decode/texture/byte_textures.h"
#include "decode/texture/flake_atlas.h"
#include "decode/texture/lookup_index_texture.h"
#include "nodes/representation_class.h"

namespace zel::decode {

using base::half;
using carpaint::CarPaintData;
using carpaint::FlakeBtf;

namespace {

/// Paints without flakes may have a single texel in their place.
bool isPlaceholder(const base::Texture<half>& patches)
{
    return patches.numPixels() == 1 &&
           std::none_of(patches.data(), patches.dataEnd(), [](half value) { return value.isNan(); });
}

/// Converts the first three channels of each texel and leaves the others alone.
void applyColorMatrixToHalfRgb(const base::Matrix3& matrix, base::Texture<half>& texture)
{
    // Three channels are read and written at each step, so fewer would reach into the next texel
    // or past the end.
    if (texture.channels() < 3)
        throw std::runtime_error("Stride of given range is too small");
    if (matrix == base::kIdentityMatrix3)
        return;
    for (half* texel = texture.data(); texel != texture.dataEnd(); texel += texture.channels()) {
        // The whole colour is computed before the first channel is overwritten, since each result
        // can depend on all three.
        const auto color = base::multiplyVector3({texel[0], texel[1], texel[2]}, matrix);
        std::copy(color.begin(), color.end(), texel);
    }
}

// What the darkest and the brightest flakes of bytes are. Shaders know both as properties.
constexpr float kLeastFlakes = -0.03f, kMostFlakes = 1.5f;

/// Square roots, since bytes are few and most flakes dark.
TextureLevels<unsigned char> makeFlakeBytes(const base::Texture<half>& patches)
{
    constexpr float kScale = 1.0f / (kMostFlakes - kLeastFlakes);
    const auto bytes =
        std::make_shared<base::Texture<unsigned char>>(patches.width(), patches.height(), 1, 3);
    unsigned char* to = bytes->data();
    // 0 gives sqrt(0.03 / 1.53) = 0.14, times 255 plus 0.5 = 36.2, so byte 36; 1.5 gives 255.
    // Below -0.03 the root is NaN, which toByte turns into 0.
    for (const half* texel = patches.data(); texel != patches.dataEnd(); texel += patches.channels())
        for (int i = 0; i < 3; ++i)
            *to++ = toByte(255.0f * std::sqrt((texel[i] - kLeastFlakes) * kScale) + 0.5f);
    return {bytes};
}

/// With the slices one below the other, which is how they lie in memory.
TextureLevels<unsigned char> makeColorBytes(const base::Texture<half>& colors)
{
    constexpr float kBytesPerUnit = 84.99991f; // 3 is the brightest
    // Row y of slice z lands in row z * height + y: with 60 rows a slice, row 5 of slice 2 becomes
    // row 125. The copy can run straight through, as the order of texels stays the same.
    const auto bytes = std::make_shared<base::Texture<unsigned char>>(
        colors.width(), colors.height() * colors.depth(), 1, colors.channels());
    // Fractions are dropped without rounding, so 2 becomes 169, and values above the range end at
    // 255.
    std::transform(colors.data(), colors.dataEnd(), bytes->data(),
                   [](half value) { return toByte(value * kBytesPerUnit); });
    return {bytes};
}

std::vector<int32_t> makePair(uint64_t x, uint64_t y)
{
    return {static_cast<int32_t>(x), static_cast<int32_t>(y)};
}

/// How far the second view leans from the first one, as a distance on the unit disk.
float getViewDistance(const FlakeBtf& flakes)
{
    if (flakes.views.size() < 2)
        return 1.0f;
    const DiskPoint first = projectToUnitDisk(flakes.views[0]), second = projectToUnitDisk(flakes.views[1]);
    return std::hypot(second.u - first.u, second.v - first.v);
}

} // namespace

bool CarPaintTextures::loadFromNode(container::ZelRepresentationNode& representation,
                                    const TextureTarget& target, base::ProgressListener* listener)
{
    if (!checkTrichromaticTarget(*target.colorSpec))
        return false;
    if (!beginLoading(representation, target))
        return false;
    ZEL_LOG(base::decodeLogger, Info,
            "Loading data for representation class "
                << nodes::getRepresentationClass(representation, true).orEmptyWideString());
    try {
        // First, because it throws for an unknown system and the steps below read the flag.
        hasBytesAlone_ = takesBytesAlone(target.system);
        const base::SubProgress reading(listener, 0.0, 0.5), packing(listener, 0.5, 1.0);
        CarPaintData paint;
        CarPaintBase::loadFromNode(representation, paint, *target.colorSpec, reading.listener());
        // From here on an empty texture is the one sign of a paint without flakes.
        if (isPlaceholder(paint.flakes.patches))
            paint.flakes.patches = {};
        describe(paint);
        ZEL_LOG(base::decodeLogger, Info, "retrieve parameters...");
        // Has to precede the textures: it replaces all properties, and they add theirs to the map.
        addProperties(paint);
        ZEL_LOG(base::decodeLogger, Info, "compute textures...");
        addColorTexture(paint.table);
        packing.progress(0.25);
        // Ios does without flake textures for a paint that has no patches; other systems get
        // single texels in their place.
        if (target.system != TargetSystem::Ios || !paint.flakes.patches.isEmpty())
            addFlakeTextures(paint.flakes);
        packing.progress(1.0);
        return true;
    } catch (const std::exception& failure) {
        ZEL_LOG(base::decodeLogger, Error, failure.what());
        return false;
    }
}

void CarPaintTextures::describe(const CarPaintData& paint)
{
    using Model = CarPaintData::Model;
    // At least 1 by 1, so a paint without flakes still has an extent; hasFlakes needs more than
    // one pixel.
    widthPixel_ = std::max<int64_t>(1, paint.flakes.synthWidth());
    heightPixel_ = std::max<int64_t>(1, paint.flakes.synthHeight());
    const bool hasCoat = paint.binderIor != 1.0f;
    description_ = {
        .hasFlakes = widthPixel_ * heightPixel_ > 1,
        .hasClearCoat = hasCoat,
        .diffuseModel = base::DiffuseModelType::Lambert,
        .specularModel = base::SpecularModelType::CookTorrance,
        .hasFresnel = true,
        .fresnelVariant = base::FresnelVariant::Schlick1994,
    };
    if (paint.model == Model::CpaTarvik)
        description_.specularVariant = base::SpecularModelVariant::CpaTarvik;
    if (hasCoat)
        description_.transmissionModel = base::TransmissionModelType::RefractiveDirac;
    if (hasCoat && paint.model != Model::CpaCompressed)
        description_.transmissionVariant = base::TransmissionModelVariant::NoSolidAngleCompression;
}

void CarPaintTextures::addProperties(const CarPaintData& paint)
{
    // Takes one field from all lobes, in their order, so that entry i of each list belongs to the
    // same lobe.
    const auto list = [&](float CarPaintData::Lobe::*member) {
        std::vector<float> values;
        for (const CarPaintData::Lobe& lobe : paint.lobes)
            values.push_back(lobe.*member);
        return values;
    };
    const FlakeBtf& flakes = paint.flakes;
    const bool hasPatches = !flakes.patches.isEmpty();
    properties_ = {
        {"IOR", paint.binderIor},
        {"CT_diffuse", paint.diffuse},
        {"CT_coeffs", list(&CarPaintData::Lobe::coefficient)},
        {"CT_F0s", list(&CarPaintData::Lobe::f0)},
        {"CT_spreads", list(&CarPaintData::Lobe::spread)},
        {"btf_num_light_dirs", static_cast<int32_t>(flakes.lights.size())},
        {"btf_num_view_dirs", static_cast<int32_t>(flakes.views.size())},
        {"btf_synth_size", hasPatches ? makePair(flakes.synthTilesX, flakes.synthTilesY) : makePair(0, 0)},
        {"brdf_scale", brdfScale},
        {"flake_scale", flakeScale},
        {"btf_view_parab_dist", getViewDistance(flakes)},
    };
    // These systems stop here; their patch size follows in addFlakeTextures if there are patches.
    // A count of lobes other than three is reported but doesn't end the loading.
    if (hasBytesAlone_) {
        if (paint.lobes.size() != 3)
            std::cerr << "error: CPA BRDF has " << paint.lobes.size() << " lobes, but only 3 are supported."
                      << std::endl;
        return;
    }
    const float lightSpacing = computeLightSpacing(flakes);
    properties_.insert({
        {"btf_patch_size", makePair(flakes.patches.width(), flakes.patches.height())},
        {"btf_rough_scale", flakes.roughScale},
        {"btf_spatial_scale", flakes.spatialScale},
        {"hue_rot", hueRotation},
        {"clearcoat_scale", clearcoatScale},
        {"btf_flake_boost", flakeBoost ? 1 : 0},
        {"btf_lightsigma_sqr", lightSpacing * lightSpacing},
    });
}

void CarPaintTextures::addColorTexture(const carpaint::CarPaintBrdfTable& table)
{
    // Shaders have theta H from left to right, theta D from top to bottom and phi D by slices.
    const auto colors =
        std::make_shared<base::Texture<half>>(table.depth(), table.height(), table.width(), table.channels());
    // Width and depth change places: a table 8 wide, 60 high and 90 deep becomes 90 wide and 60
    // high with 8 slices.
    for (uint64_t z = 0; z < colors->depth(); ++z)
        for (uint64_t y = 0; y < colors->height(); ++y)
            for (uint64_t x = 0; x < colors->width(); ++x)
                base::convertFloatToHalf(table.pixel(z, y, x), colors->pixel(x, y, z), table.channels());
    // Has to come before the bytes, which clip values and drop fractions that the matrix needs.
    applyColorMatrixToHalfRgb(colorMatrix(), *colors);
    if (hasBytesAlone_) {
        // Stacking hides the number of slices in the height, so it goes out separately.
        properties_["BRDFcolors_phid_slices"] = static_cast<float>(colors->depth());
        textures_.push_back({.name = "BRDFcolors", .levels = makeColorBytes(*colors)});
        return;
    }
    // Only phi D repeats, being an angle that comes round to its start, while both thetas end at
    // their edges.
    textures_.push_back({
        .name = "BRDFcolors",
        .levels = TextureLevels<half>{colors},
        .sampler = {TextureSampler::Linear, TextureSampler::Linear, TextureSampler::ClampToEdge,
                    TextureSampler::ClampToEdge, TextureSampler::Repeat},
    });
}

void CarPaintTextures::addFlakeTextures(const FlakeBtf& flakes)
{
    // What paints without patches get. The light table is read in either case and must not be
    // null.
    std::vector<std::shared_ptr<base::Texture<half>>> levels = {
        std::make_shared<base::Texture<half>>(1, 1, 1, 3)};
    auto synthMap = std::make_shared<base::Texture<unsigned char>>(1, 1, 1, 3);
    if (!flakes.patches.isEmpty()) {
        // One atlas serves both the patch texture and the map, so the places in the map fit the
        // patches that were selected.
        const FlakeAtlas atlas =
            layoutFlakePatchAtlas(flakes, selectFlakePatches(flakes.patches, flakeSelectionThreshold_));
        ZEL_LOG(base::engineLogger, Info,
                "  Use " << atlas.patches.size() << " of " << flakes.patches.depth() << " Patches!");
        if (hasBytesAlone_) {
            PackedFlakeAtlas packed = makePackedFlakeAtlas(flakes, atlas);
            levels = {packed.texture};
            // Two offsets belong to each level, so 8 of them mean 4 levels. Counted before the
            // move below takes the list away.
            properties_["NUM_MIP_LEVELS"] = static_cast<int32_t>(packed.offsets.size() / 2);
            properties_["btf_mip_offsets"] = std::move(packed.offsets);
            properties_["btf_patch_size"] = makePair(flakes.patches.width(), flakes.patches.height());
        } else {
            levels = makeFlakeAtlasLevels(flakes, atlas);
        }
        for (const auto& level : levels)
            applyColorMatrixToHalfRgb(colorMatrix(), *level);
        *synthMap = makeSynthMapTexture(flakes, atlas);
        properties_["btf_patchtex_size"] = makePair(atlas.size.width, atlas.size.height);
        properties_["btf_synthtex_size"] = makePair(synthMap->width(), synthMap->height());
    }

    // Nearest within a level, so that neighbouring patches in the atlas don't mix; blending
    // happens between levels alone.
    TextureEntry patches{.name = "BTFpatches",
                         .levels = TextureLevels<half>(levels.begin(), levels.end()),
                         .sampler = {TextureSampler::NearestMipmapLinear, TextureSampler::Nearest}};
    TextureEntry lights{.name = "BTFLightIndicesAndWeights", .levels = {}};
    if (hasBytesAlone_) {
        properties_["btf_min"] = kLeastFlakes;
        properties_["btf_max"] = kMostFlakes;
        patches.levels = makeFlakeBytes(*levels.front());
        lights.levels = makeByteLookupIndexTexture(*flakes.lightLut);
    } else {
        lights.levels = makeLookupIndexTexture(*flakes.lightLut, {});
    }
    // With a single level there is nothing to blend between.
    if (targetSystem_ == TargetSystem::Ios)
        patches.sampler.minFilter = TextureSampler::Nearest;
    textures_.push_back(std::move(patches));
    textures_.push_back({.name = "BTFsynth", .levels = TextureLevels<unsigned char>{synthMap}});
    textures_.push_back(std::move(lights));
}

} // namespace zel::decode
