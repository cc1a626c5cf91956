#include "decode/texture/car_paint_textures.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "base/logging.h"
#include "base/task_progress.h"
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
    if (texture.channels() < 3)
        throw std::runtime_error("Stride of given range is too small");
    if (matrix == base::kIdentityMatrix3)
        return;
    for (half* texel = texture.data(); texel != texture.dataEnd(); texel += texture.channels()) {
        const auto color = base::multiplyVector3({texel[0], texel[1], texel[2]}, matrix);
        std::copy(color.begin(), color.end(), texel);
    }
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
    if (target.system != TargetSystem::SeparateTextures) {
        ZEL_LOG(base::decodeLogger, Error, "TargetSystem not supported");
        return false;
    }
    if (!beginLoading(representation, target))
        return false;
    ZEL_LOG(base::decodeLogger, Info,
            "Loading data for representation class "
                << nodes::getRepresentationClass(representation, true).orEmptyWideString());
    try {
        const base::SubProgress reading(listener, 0.0, 0.5), packing(listener, 0.5, 1.0);
        CarPaintData paint;
        CarPaintBase::loadFromNode(representation, paint, *target.colorSpec, reading.listener());
        if (isPlaceholder(paint.flakes.patches))
            paint.flakes.patches = {};
        describe(paint);
        ZEL_LOG(base::decodeLogger, Info, "retrieve parameters...");
        addProperties(paint);
        ZEL_LOG(base::decodeLogger, Info, "compute textures...");
        addColorTexture(paint.table);
        packing.progress(0.25);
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
    const auto list = [&](float CarPaintData::Lobe::*member) {
        std::vector<float> values;
        for (const CarPaintData::Lobe& lobe : paint.lobes)
            values.push_back(lobe.*member);
        return values;
    };
    const auto pair = [](uint64_t x, uint64_t y) {
        return std::vector<int32_t>{static_cast<int32_t>(x), static_cast<int32_t>(y)};
    };
    const FlakeBtf& flakes = paint.flakes;
    const bool hasPatches = !flakes.patches.isEmpty();
    const float lightSpacing = computeLightSpacing(flakes);
    properties_ = {
        {"IOR", paint.binderIor},
        {"CT_diffuse", paint.diffuse},
        {"CT_coeffs", list(&CarPaintData::Lobe::coefficient)},
        {"CT_F0s", list(&CarPaintData::Lobe::f0)},
        {"CT_spreads", list(&CarPaintData::Lobe::spread)},
        {"btf_num_light_dirs", static_cast<int32_t>(flakes.lights.size())},
        {"btf_num_view_dirs", static_cast<int32_t>(flakes.views.size())},
        {"btf_patch_size", pair(flakes.patches.width(), flakes.patches.height())},
        {"btf_synth_size", hasPatches ? pair(flakes.synthTilesX, flakes.synthTilesY) : pair(0, 0)},
        {"btf_rough_scale", flakes.roughScale},
        {"btf_spatial_scale", flakes.spatialScale},
        {"hue_rot", hueRotation},
        {"clearcoat_scale", clearcoatScale},
        {"brdf_scale", brdfScale},
        {"flake_scale", flakeScale},
        {"btf_flake_boost", flakeBoost ? 1 : 0},
        {"btf_view_parab_dist", getViewDistance(flakes)},
        {"btf_lightsigma_sqr", lightSpacing * lightSpacing},
    };
}

void CarPaintTextures::addColorTexture(const carpaint::CarPaintBrdfTable& table)
{
    // Shaders have theta H from left to right, theta D from top to bottom and phi D by slices.
    const auto colors =
        std::make_shared<base::Texture<half>>(table.depth(), table.height(), table.width(), table.channels());
    for (uint64_t z = 0; z < colors->depth(); ++z)
        for (uint64_t y = 0; y < colors->height(); ++y)
            for (uint64_t x = 0; x < colors->width(); ++x)
                base::convertFloatToHalf(table.pixel(z, y, x), colors->pixel(x, y, z), table.channels());
    applyColorMatrixToHalfRgb(colorMatrix(), *colors);
    textures_.push_back({
        .name = "BRDFcolors",
        .levels = TextureLevels<half>{colors},
        .sampler = {TextureSampler::Linear, TextureSampler::Linear, TextureSampler::ClampToEdge,
                    TextureSampler::ClampToEdge, TextureSampler::Repeat},
    });
}

void CarPaintTextures::addFlakeTextures(const FlakeBtf& flakes)
{
    TextureLevels<half> patches = {std::make_shared<base::Texture<half>>(1, 1, 1, 3)};
    auto synthMap = std::make_shared<base::Texture<unsigned char>>(1, 1, 1, 3);
    if (!flakes.patches.isEmpty()) {
        const FlakeAtlas atlas =
            layoutFlakePatchAtlas(flakes, selectFlakePatches(flakes.patches, flakeSelectionThreshold_));
        ZEL_LOG(base::engineLogger, Info,
                "  Use " << atlas.patches.size() << " of " << flakes.patches.depth() << " Patches!");
        const auto levels = makeFlakeAtlasLevels(flakes, atlas);
        for (const auto& level : levels)
            applyColorMatrixToHalfRgb(colorMatrix(), *level);
        patches.assign(levels.begin(), levels.end());
        *synthMap = makeSynthMapTexture(flakes, atlas);
        const auto sizeOf = [](const base::ImageBase& texture) {
            return std::vector<int32_t>{static_cast<int32_t>(texture.width()),
                                        static_cast<int32_t>(texture.height())};
        };
        properties_["btf_patchtex_size"] = sizeOf(*patches.front());
        properties_["btf_synthtex_size"] = sizeOf(*synthMap);
    }
    textures_.push_back({
        .name = "BTFpatches",
        .levels = std::move(patches),
        .sampler = {TextureSampler::NearestMipmapLinear, TextureSampler::Nearest},
    });
    textures_.push_back({.name = "BTFsynth", .levels = TextureLevels<unsigned char>{synthMap}});
    textures_.push_back({
        .name = "BTFLightIndicesAndWeights",
        .levels = makeLookupIndexTexture(flakes.lightLut, {}),
    });
}

} // namespace zel::decode
