/*
 * Turns an SVBRDF into textures and properties for shaders that read packed data. listSlots picks
 * the parameters of "svbrdfTex" and notes their channel ranges, and makePackedTextures adds
 * textures for the clearcoat, the displacement, the sheen and the Gaussian lobes where the
 * material has them. Everything that comes from the material's resources is collected first. Then
 * the material lets go of them, and each one is left to the source that will use it up.
 */
#include "decode/texture/packed_svbrdf_textures.h"

#include "base/logging.h"
#include "base/progress_counter.h"
#include "brdf/albedo_tables.h"
#include "decode/texture/coat_iors.h"
#include "decode/texture/gaussian_lobe_texture.h"
#include "decode/texture/texture_packing.h"

namespace zel::decode {

using P = RepresentationParameter;

namespace {

/// The parameters in "svbrdfTex", by the property that tells where their channels begin and end.
constexpr struct
{
    // The order of the entries is the order of the channels in the texture.
    P parameter;
    const char* property;
} kSlots[] = {
    {P::DiffuseNormal, "PARAM_DIFFUSEMODEL_NORMAL"},
    {P::DiffuseColor, "PARAM_DIFFUSEMODEL_COLOR"},
    {P::SpecularColor, "PARAM_SPECULARMODEL_COLOR"},
    {P::SpecularLobes, "PARAM_SPECULARMODEL_LOBE"},
    {P::AnisotropicRotation, "PARAM_SPECULARMODEL_ANISOROT"},
    {P::SpecularFresnel, "PARAM_SPECULARMODEL_FRESNEL"},
    {P::TransparencyAlpha, "PARAM_TRANSPARENCY_ALPHA"},
    {P::SpecularAmount, "PARAM_COMPENSATIONMODEL_SPECULARAMOUNT"},
    {P::TransmissionColor, "PARAM_TRANSMISSION_COLOR"},
    {P::InternalReflectionAmount, "PARAM_COATING_INTERNALREFLAMOUNT"},
    {P::SheenColor, "PARAM_SHEENMODEL_COLOR"},
    {P::SheenLobes, "PARAM_SHEENMODEL_LOBE"},
};

std::optional<ParameterSource> findSlotSource(const Svbrdf& svbrdf, TargetSystem system, P parameter)
{
    // The amount of internal reflection is stored with the coat's parameters, where
    // findParameterSource doesn't look. Its source gets no model and so is never converted.
    if (parameter != P::InternalReflectionAmount)
        return findParameterSource(svbrdf, system, parameter);
    return svbrdf.hasInternalReflection()
               ? std::optional(ParameterSource{parameter, svbrdf.coatParameters[parameter]})
               : std::nullopt;
}

std::vector<ParameterSource> listSlots(const Svbrdf& svbrdf, const TextureTarget& target,
                                       PropertyMap& properties)
{
    std::vector<ParameterSource> sources;
    int32_t channel = 0;
    for (const auto& [parameter, property] : kSlots) {
        // Parameters without a source still get a property, with an empty range. If the first two
        // have 3 channels each and the third is missing, the ranges are {0, 3}, {3, 6} and {6, 6}.
        const int32_t first = channel;
        if (auto source = findSlotSource(svbrdf, target.system, parameter)) {
            // Must count just what the packing will write for this source, or the ranges of all
            // later parameters would be off.
            channel += static_cast<int32_t>(countPackedChannels(*source, target));
            sources.push_back(std::move(*source));
        }
        properties[property] = std::vector<int32_t>{first, channel};
    }
    return sources;
}

brdf::CoatTextureSet getCoatTextures(const Svbrdf& svbrdf)
{
    constexpr auto kDefault = brdf::MissingCoatTexture::Default;
    const brdf::CoatingLayer plain;
    const auto orDefault = [](ResourcePointer resource, const ResourcePointer& otherwise) {
        return resource ? resource : otherwise;
    };
    // The normal and the IOR fall back on those of a plain coating, so that a coat without them
    // can be packed as well. The other two may stay null. A default IOR goes through getShaderIors
    // like a stored one.
    return {
        .normal = orDefault(svbrdf.getCoatNormalResource(), plain.getNormalTexture(kDefault)),
        .ior = getShaderIors(orDefault(svbrdf.getCoatIorResource(), plain.getIorTexture(kDefault))),
        .transmissionColor =
            svbrdf.hasTransmissionColor() ? svbrdf.coatParameters[P::TransmissionColor] : nullptr,
        .specularLobe = svbrdf.hasSpecularLobe() ? svbrdf.coatParameters[P::SpecularLobes] : nullptr,
    };
}

TextureEntry makeDisplacementTexture(ParameterSource height, const TextureTarget& target)
{
    // Has to be read before the next line moves the source away.
    const items::SizeMM size = height.getCoverage().size;
    const items::TexturePointer texture = loadParameterTexture(std::move(height), target);
    return {.name = "displacementTex",
            .levels = makeHalfLevel(*texture),
            .sampler = kSurfaceSampler,
            .widthMM = static_cast<float>(size.width),
            .heightMM = static_cast<float>(size.height)};
}

/// What a white sheen takes from the layers below, with the roughness from left to right.
TextureEntry makeSheenAlbedoTexture()
{
    constexpr uint64_t kSize = 16;
    const auto albedos = std::make_shared<base::Texture<float>>(kSize, kSize, 1, 1);
    // Swaps the table's axes, as there the cosine runs fastest, but here the roughness goes along
    // x. The texel at (3, 5) takes entry 3 * 16 + 5 = 53.
    for (uint64_t cosine = 0; cosine < kSize; ++cosine)
        for (uint64_t roughness = 0; roughness < kSize; ++roughness)
            *albedos->pixel(roughness, cosine) = brdf::kSheenAlbedo[roughness * kSize + cosine];
    // Has no size in millimetres, because its axes are roughness and cosine and not places on the
    // surface.
    return {.name = "sheenETex",
            .levels = TextureLevels<float>{albedos},
            .sampler = {TextureSampler::Linear, TextureSampler::Linear}};
}

/// Nothing for a material without Gaussian lobes, or with some that shaders can't draw.
std::optional<ParameterSource> findGaussianLobes(const Svbrdf& svbrdf, TargetSystem system)
{
    const brdf::BrdfModelInfo& info = svbrdf.modelInfo();
    const size_t numAngles = info.gaussThetaAngles.size();
    auto lobes = findParameterSource(svbrdf, system, P::GaussianLobes);
    // Without lobes the number of angles doesn't matter, so there is no warning then. Too many
    // angles only cost the material its lobes, and the other textures are still made.
    if (!lobes || numAngles <= kMaxGaussianAngles)
        return lobes;
    if (info.model == base::SpecularModelType::Gaussian)
        ZEL_LOG(base::engineLogger, Warning,
                "Unsupported Gaussian model with "
                    << numAngles << " theta angles encountered. (Only up to 4 angles are supported.)");
    else
        ZEL_LOG(base::engineLogger, Warning,
                "Unsupported Gaussian2 model with " << numAngles << " regular and "
                                                    << info.integralThetaAngles.size()
                                                    << " integral theta angles encountered.");
    return std::nullopt;
}

} // namespace

std::vector<TextureEntry> makePackedTextures(Svbrdf svbrdf, const TextureTarget& target,
                                             PropertyMap& properties, base::ProgressListener* listener)
{
    // Must run before the slots are counted for the common size, and before the parameters are
    // cleared.
    std::vector<ParameterSource> slots = listSlots(svbrdf, target, properties);
    // Also of what has a texture of its own.
    const TextureCoverage whole = findCommonCoverage({svbrdf.parameters.begin(), svbrdf.parameters.end()},
                                                     countLayerChannels(slots, target));
    properties["textureSize"] =
        std::vector<float>{static_cast<float>(whole.pixels.width), static_cast<float>(whole.pixels.height)};
    auto coat = svbrdf.hasClearcoat() ? std::optional(getCoatTextures(svbrdf)) : std::nullopt;
    auto height = findParameterSource(svbrdf, target.system, P::DisplacementHeight);
    auto gaussianLobes = findGaussianLobes(svbrdf, target.system);
    // Asks as if for separate textures, since findParameterSource otherwise leaves out the
    // rotation for the Gaussian model. makeGaussianLevels loads it for the same system.
    auto rotation = gaussianLobes && svbrdf.model()->isAnisotropic()
                        ? findParameterSource(svbrdf, TargetSystem::SeparateTextures, P::AnisotropicRotation)
                        : std::nullopt;
    // Read along with the rest, so that below this point only the model's description is still
    // taken from the material.
    const bool hasSheen = svbrdf.model()->hasSheen();
    svbrdf.parameters = svbrdf.coatParameters = {}; // each resource goes when its texture is made

    std::vector<TextureEntry> textures;
    // The 1 is for "svbrdfTex", which every material gets. The others count 0 or 1 each, and have
    // to match the calls of add below for the progress to reach its end.
    base::ProgressCounter progress(listener, 1 + coat.has_value() + height.has_value() + hasSheen +
                                                 gaussianLobes.has_value());
    const auto add = [&](TextureEntry texture) {
        textures.push_back(std::move(texture));
        progress.increment();
    };
    // The slots go in the order of listSlots, on which the channel ranges in the properties rely.
    add(packTexturesToRgbaHalfLayers("svbrdfTex", std::move(slots), target, whole));
    if (coat)
        add(packClearCoatTextures(*coat, target));
    if (height)
        add(makeDisplacementTexture(std::move(*height), target));
    if (hasSheen)
        add(makeSheenAlbedoTexture());
    // The lobes get the size of the whole material along, for the cases where their own resource
    // doesn't set one.
    if (gaussianLobes)
        add(makeGaussianLobeTexture(svbrdf.modelInfo(), std::move(*gaussianLobes), std::move(rotation),
                                    target, whole.size));
    return textures;
}

} // namespace zel::decode
