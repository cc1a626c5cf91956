/*
 * Turns a material item into the textures, properties and description that shaders need for a car
 * paint. loadMaterial() drives it: it reads the paint, puts a black texel in place of missing
 * flakes, describes the paint, collects its properties and then adds the textures. These go to
 * textures_ in a fixed order, first the colour table, then the flakes, then perhaps the coat's
 * normals, because getTextureDataColorTransform() knows the flakes by their index. The flakes are
 * moved out of the paint when their texture is made, so whatever reads them has to come earlier.
 */
#include "decode/texture/cpa2_textures.h"

#include <algorithm>
#include <numbers>
#include <stdexcept>

#include "base/logging.h"
#include "base/task_progress.h"
#include "decode/texture/byte_textures.h"
#include "decode/texture/flake_levels.h"

namespace zel::decode {

using carpaint2::CarPaintBRDF;
using carpaint2::CarPaintFlakeData;

namespace {

// An index into textures_, which holds as long as addColorTexture() pushes one texture before
// addFlakeTexture() does.
constexpr size_t kFlakeTexture = 1;

/// What shaders get for a paint without flakes: a black texel.
CarPaintFlakeData makeBlackFlakes(uint64_t numChannels)
{
    CarPaintFlakeData flakes;
    flakes.numThetaF = flakes.numThetaI = 1;
    // One layer, with as many channels as the flake transform takes, so that it can go through the
    // same conversion as real flakes.
    flakes.patches = {1, 1, 1, numChannels};
    flakes.table = {0};
    flakes.rowStarts = {0, 1};
    flakes.patchWidthMM = flakes.patchHeightMM = 1.0f;
    return flakes;
}

/// The first layer of each theta I, and the end of the last.
std::vector<int32_t> makeSliceTable(const CarPaintFlakeData& flakes)
{
    // The end takes an entry too, so 64 hold at most 63 theta I. Unused entries are zero: row
    // starts 0 and 1 become 0, 1 and 62 zeros.
    constexpr size_t kSize = 64;
    if (flakes.rowStarts.size() > kSize)
        throw std::runtime_error("Internal shader uniform too small");
    std::vector<int32_t> table(flakes.rowStarts.begin(), flakes.rowStarts.end());
    table.resize(kSize);
    return table;
}

PropertyMap getProperties(const CarPaintBRDF& paint)
{
    const auto list = [&](float CarPaintBRDF::Lobe::*member) {
        std::vector<float> values;
        for (const CarPaintBRDF::Lobe& lobe : paint.lobes)
            values.push_back(lobe.*member);
        return values;
    };
    const bool refracts =
        paint.coating.spec().transmissionModel != base::TransmissionModelType::NonRefractiveDirac;
    return {
        {"IOR", paint.getCoatIor()},
        {"CT_diffuse", paint.diffuse},
        {"CT_coeffs", list(&CarPaintBRDF::Lobe::coefficient)},
        {"CT_F0s", list(&CarPaintBRDF::Lobe::f0)},
        {"CT_spreads", list(&CarPaintBRDF::Lobe::roughness)},
        {"cc_no_refraction", refracts ? 0 : 1},
        {"num_thetaF", static_cast<int32_t>(paint.flakes.numThetaF)},
        {"num_thetaI", static_cast<int32_t>(paint.flakes.numThetaI)},
        {"max_thetaI", static_cast<int32_t>(paint.flakes.numRows())},
        {"thetaFI_sliceLUT", makeSliceTable(paint.flakes)},
    };
}

} // namespace

bool Cpa2Textures::loadMaterial(std::unique_ptr<items::ZelMaterialItem> material, const TextureTarget& target,
                                base::ProgressListener* listener)
{
    if (takesBytesAlone(target.system))
        throw std::runtime_error("TargetSystem not supported");
    const items::ZelRepresentationItem& item = *material->representations().front();
    // The pixel size is provisional: describe() replaces it, and addCoatNormalTexture() may raise
    // it.
    if (!setup({1, 1}, item.getSizeMM(), target.colorSpec, target.origin))
        return false;
    targetSystem_ = target.system;

    CarPaintBRDF paint;
    CarPaintBase::createFromItem(item, paint, target.colorSpec,
                                 base::SubProgress(listener, 0.0, 0.4).listener());
    // Ends the life of `item` too, which refers into the material.
    material.reset(); // the paint has what it needs of it
    paint.coating.configureTextureCache(getCoatTextureSettings(target));
    // Has to see the paint before black flakes fill a gap: an empty set gives an angle step of 1,
    // while the black texel with its one theta F would give pi / 2.
    const PropertyMap forPacking =
        target.system == TargetSystem::PackedGlsl ? getPackingProperties(paint) : PropertyMap();
    if (paint.flakes.patches.isEmpty())
        paint.flakes = makeBlackFlakes(flakeTransform()->getNumInputChannels());
    describe(paint);
    ZEL_LOG(base::decodeLogger, Info, "retrieve parameters...");
    properties_ = getProperties(paint);
    properties_.insert(forPacking.begin(), forPacking.end());
    ZEL_LOG(base::decodeLogger, Info, "compute textures...");
    addColorTexture(paint);
    // Takes the flakes away from the paint; below, nothing but the coating is read.
    addFlakeTexture(std::move(paint.flakes), base::SubProgress(listener, 0.4, 1.0).listener());
    // Packed shaders get normals just for a coat with a map of its own, the same case in which
    // cc_uv_scale is set. Other targets get them whenever there is a coat.
    if (target.system == TargetSystem::PackedGlsl ? paint.coating.hasNormalMap() : description_.hasClearCoat)
        addCoatNormalTexture(paint.coating);
    return true;
}

PropertyMap Cpa2Textures::getPackingProperties(const CarPaintBRDF& paint) const
{
    // How often a texture repeats over the material: once where either size isn't known.
    const auto countRepetitions = [this](double widthMM, double heightMM) {
        // A material 100 mm wide with patches of 25 mm gives 4.
        const auto divide = [](float whole, double size) {
            return whole > 0.0f && size > 0.0 ? static_cast<float>(whole / size) : 1.0f;
        };
        return std::vector{divide(widthMM_, widthMM), divide(heightMM_, heightMM)};
    };
    const CarPaintFlakeData& flakes = paint.flakes;
    // The quarter circle shared out among the theta F: nine of them give 10 degrees, or about
    // 0.175, and a square of about 0.03.
    const float angleStep =
        flakes.patches.isEmpty()
            ? 1.0f
            : static_cast<float>(std::numbers::pi / 2 / static_cast<double>(flakes.numThetaF));
    PropertyMap properties{
        {"hue_rot", hueRotation},
        {"clearcoat_scale", clearcoatScale},
        {"brdf_scale", brdfScale},
        {"flake_scale", flakeScale},
        {"btf_flake_boost", flakeBoost},
        {"flakes_uv_scale", countRepetitions(flakes.patchWidthMM, flakes.patchHeightMM)},
        {"btf_lightsigma_sqr", angleStep * angleStep},
    };
    if (paint.coating.hasNormalMap()) {
        const items::ResourcePointer normals =
            paint.coating.getNormalTexture(brdf::MissingCoatTexture::Default);
        properties["cc_uv_scale"] = countRepetitions(normals->widthMM, normals->heightMM);
    }
    return properties;
}

void Cpa2Textures::describe(const CarPaintBRDF& paint)
{
    using Fresnel = base::FresnelVariant;
    const brdf::CoatingSpec& coat = paint.coating.spec();
    // The black texel of makeBlackFlakes() is a single pixel and thus counts as no flakes below,
    // so this must run after it is put in and before the flakes are moved out.
    widthPixel_ = paint.flakes.patches.width();
    heightPixel_ = paint.flakes.patches.height();
    description_ = {
        .hasFlakes = widthPixel_ * heightPixel_ > 1,
        .hasClearCoat = !coat.transmissionModel.empty(),
        .diffuseModel = base::DiffuseModelType::Lambert,
        .specularModel = paint.model == CarPaintBRDF::Model::GGX ? base::SpecularModelType::GGX
                                                                 : base::SpecularModelType::CookTorrance,
        .hasFresnel = true,
        .fresnelVariant = paint.hasNormalizedFresnel ? Fresnel::Schlick1994Normalized : Fresnel::Schlick1994,
        .transmissionModel = coat.transmissionModel,
        .transmissionVariant = coat.transmissionVariant,
    };
}

void Cpa2Textures::addColorTexture(const CarPaintBRDF& paint)
{
    const CarPaintBRDF::ColorTable& table = paint.colorTable;
    const color::ColorTransform& transform = *colorTableTransform();
    base::Texture<float> colors(table.width(), table.height(), 1, transform.getNumOutputChannels());
    transform.apply({table.data(), table.dataEnd(), table.channels()}, {colors.data(), colors.channels()});
    textures_.push_back({
        .name = "BRDFcolors",
        .levels = makeHalfLevel(colors),
        .sampler = {TextureSampler::Linear, TextureSampler::Linear},
    });
}

void Cpa2Textures::addFlakeTexture(CarPaintFlakeData flakes, base::ProgressListener* listener)
{
    // Colours stay as stored when there is nothing to convert, or when
    // getTextureDataColorTransform() hands the conversion on.
    const bool isKept = isIdentityColorTransform(flakeTransform()) || keepsStoredFlakeColors();
    const bool flips = flakes.textureOrigin.isListed() && flakes.textureOrigin != textureOrigin_;
    // Read here because the initialisers below run in order, and .levels moves the flakes away
    // before .widthMM.
    const float widthMM = flakes.patchWidthMM, heightMM = flakes.patchHeightMM;
    textures_.push_back({
        .name = "BTFflakes",
        .levels =
            makeFlakeLevels(std::move(flakes), isKept ? nullptr : flakeTransform().get(), flips, listener),
        .sampler = {TextureSampler::NearestMipmapLinear, TextureSampler::Nearest, TextureSampler::Repeat,
                    TextureSampler::Repeat},
        .isTextureArray = true,
        .widthMM = widthMM,
        .heightMM = heightMM,
    });
}

void Cpa2Textures::addCoatNormalTexture(const brdf::CoatingLayer& coating)
{
    const items::ResourcePointer normals = coating.getNormalTexture(brdf::MissingCoatTexture::Default);
    const items::TexturePointer texture = normals->loadTexture({.origin = textureOrigin_});
    if (!texture)
        throw std::runtime_error("Error retrieving texture");
    // Each side grows on its own: flakes of 128 x 128 and normals of 1024 x 64 make 1024 x 128.
    widthPixel_ = std::max<int64_t>(widthPixel_, texture->width());
    heightPixel_ = std::max<int64_t>(heightPixel_, texture->height());
    textures_.push_back({
        .name = "ClearcoatNormal",
        .levels = makeHalfLevel(*texture),
        .sampler = kSurfaceSampler,
        .widthMM = static_cast<float>(normals->widthMM),
        .heightMM = static_cast<float>(normals->heightMM),
    });
}

bool Cpa2Textures::keepsStoredFlakeColors() const
{
    // Needs a spectral target and a transform that is a matrix; other transforms that change
    // colours are applied by addFlakeTexture() itself.
    return getTargetColorSpec()->isSpectral() && !isIdentityColorTransform(flakeTransform()) &&
           std::dynamic_pointer_cast<const color::MatrixColorTransform>(flakeTransform());
}

color::ColorTransformPointer Cpa2Textures::getTextureDataColorTransform(size_t texture) const
{
    // The colour table gets null because addColorTexture() has converted it already.
    return texture == kFlakeTexture && keepsStoredFlakeColors() ? flakeTransform() : nullptr;
}

} // namespace zel::decode
