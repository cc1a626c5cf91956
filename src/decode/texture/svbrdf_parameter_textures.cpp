/*
 * Finds, loads and converts the textures of an SVBRDF's parameters, and collects the few
 * properties that go with them. findParameterSource decides whether a target system gets a
 * parameter, and gathers its resource, tint, model and lobes. loadParameterTexture makes a texture
 * from such a source, through the model's conversion or directly, and falls back on a default
 * texel when that fails. makeParameterTextures does both for all of kTextures. Loading uses a
 * source up, so its size has to be read before.
 */
#include "decode/texture/svbrdf_parameter_textures.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/logging.h"
#include "base/progress_counter.h"
#include "decode/svbrdf/tinted_color.h"
#include "decode/texture/coat_iors.h"
#include "items/parameter_resources.h"

namespace zel::decode {

using base::SpecularModelType;
using items::Resource;
using items::TexturePointer;
using P = RepresentationParameter;

namespace {

/// The parameters that have textures, and the names of these.
constexpr struct
{
    P parameter;
    // "SpecularLobe" stands for two parameters. With separate textures, isRequired asks for one or
    // the other, depending on whether the model is Gaussian.
    const char* name;
} kTextures[] = {
    {P::DiffuseColor, "DiffuseColor"},
    {P::DiffuseNormal, "Normal"},
    {P::SpecularColor, "SpecularColor"},
    {P::SpecularAmount, "SpecularAmount"},
    {P::SpecularLobes, "SpecularLobe"},
    {P::SpecularFresnel, "Fresnel"},
    {P::AnisotropicRotation, "AnisoRotation"},
    {P::SheenColor, "SheenColor"},
    {P::SheenLobes, "SheenLobe"},
    {P::TransmissionColor, "TransmissionColor"},
    {P::ClearCoatNormal, "ClearcoatNormal"},
    {P::ClearCoatIor, "ClearcoatIOR"},
    {P::TransparencyAlpha, "Alpha"},
    {P::DisplacementHeight, "Height"},
    {P::GaussianLobes, "SpecularLobe"},
};

bool hasGaussianModel(const Svbrdf& svbrdf)
{
    const SpecularModelType model = svbrdf.modelInfo().model;
    return model == SpecularModelType::Gaussian || model == SpecularModelType::Gaussian2;
}

/// Whether shaders need the parameter: for the models, or for what the material has beside them.
bool isRequired(const Svbrdf& svbrdf, TargetSystem system, P parameter)
{
    const brdf::LambertBasedBrdfModel& model = *svbrdf.model();
    const brdf::BrdfModelInfo& info = svbrdf.modelInfo();
    switch (parameter) {
    // Needed by every model. When a material doesn't store one of these, its source is still made
    // and loads as a default texel.
    case P::DiffuseColor:
    case P::DiffuseNormal:
    case P::SpecularColor:
        return true;
    // Packed shaders go by the number of lobe parameters that the model has. All others need the
    // lobes unless the model is one of the Gaussian ones, whose lobes are a parameter of their
    // own.
    case P::SpecularLobes:
        return system == TargetSystem::PackedGlsl ? model.getNumLobeParameters() > 0
                                                  : !hasGaussianModel(svbrdf);
    case P::GaussianLobes:
        return hasGaussianModel(svbrdf);
    // Not required for the Gaussian model, whose lobes are turned by buildGaussianLobeTexture when
    // textures are packed.
    case P::AnisotropicRotation:
        return model.isAnisotropic() && info.model != SpecularModelType::Gaussian;
    // Both the model and its description must have a Fresnel term, and one variant does without
    // the texture even then.
    case P::SpecularFresnel:
        return model.hasFresnel() && info.hasFresnel &&
               info.fresnelVariant != base::FresnelVariant::Schlick1994ColoredNoSeparateF0;
    case P::SpecularAmount:
        return model.isEnergyPreserving();
    // A rough coat doesn't require these two.
    case P::ClearCoatNormal:
    case P::ClearCoatIor:
        return svbrdf.hasClearcoat() && !svbrdf.coatReflection().isRough();
    case P::SheenColor:
    case P::SheenLobes:
        return model.hasSheen();
    // Extras that are needed just when the material stores them, so their absence alone doesn't
    // lead to a default texture.
    case P::TransmissionColor:
    case P::TransparencyAlpha:
    case P::DisplacementHeight:
        return svbrdf.parameters[parameter] != nullptr;
    default:
        return false;
    }
}

bool isConverted(const ParameterSource& source, TargetSystem system)
{
    // False without a model, so convertStoredTexture, which is only called after this test, can
    // use the model unchecked.
    return source.model && source.model->needsParameterConversion(system, source.parameter);
}

// The parameter is passed on its own, because convertStoredTexture also asks for the lobes that
// belong to a source. Apart from colours, which follow the target's colour space, the result is at
// least 1.
uint64_t countStoredChannels(const ParameterSource& source, P parameter, const color::ColorSpec& target)
{
    if (!source.model)
        return std::max(base::parameterChannelCount(parameter), 1u);
    if (nodes::textureChannelOfParameter(parameter) == base::TextureChannel::Color)
        return target.getNumChannels();
    return std::max(source.model->getParameterChannelCount(parameter), 1);
}

TexturePointer takeStoredTexture(ParameterSource& source, const TextureTarget& target,
                                 const TextureCoverage& coverage)
{
    // Null tells loadParameterTexture to use a default. It does so without a warning when there
    // was no resource to begin with.
    if (!source.resource)
        return nullptr;
    const Resource::Route route =
        getTintedColorTransform(*source.resource, source.tint.get(), target.colorSpec);
    // There is no way from the stored colours to the target's, with the tint included.
    if (!route.exists)
        return nullptr;
    items::TextureRequest request{
        .origin = target.origin, .sizeMM = coverage.size, .transform = route.transform};
    // A width of 0 means that the caller asked for no size. The request then leaves the extents
    // open.
    if (coverage.pixels.width > 0)
        request.extents = {coverage.pixels.width, coverage.pixels.height, 1,
                           countStoredChannels(source, source.parameter, *target.colorSpec)};
    // Gives the resource away, so the source has none after this. That is why loadParameterTexture
    // notes beforehand whether there was one.
    return takeTexture(std::move(source.resource), request);
}

TexturePointer convertStoredTexture(const ParameterSource& source, const TextureTarget& target,
                                    const TextureCoverage& coverage)
{
    // A parameter meets the lobes at the larger size, where each texel has an angle of its own.
    const TextureCoverage own = source.getCoverage();
    const bool hasOwnSize = coverage.pixels.width == 0;
    const auto& [pixels, size, stored] = hasOwnSize ? own : coverage;
    base::ImageExtents extents{pixels.width, pixels.height, 1,
                               countStoredChannels(source, P::SpecularLobes, *target.colorSpec)};
    // Only a size that follows from the resources is checked against what they store. One that the
    // caller chose is used as it is.
    if (hasOwnSize && !stored.mayBecome(extents))
        return nullptr;
    const auto load = [&](const ResourcePointer& resource, P parameter) {
        // Changes the extents outside the lambda as well, even when the resource is null. The
        // lobes are loaded last, so the conversion below gets the extents with the lobes' number
        // of channels.
        extents.channels = countStoredChannels(source, parameter, *target.colorSpec);
        // Where a rotation meets lobes, neither is interpolated, so each texel keeps an angle that
        // was stored. The mean of 10 and 350 degrees would be 180, which points the other way.
        return resource ? resource->loadTexture({.origin = target.origin,
                                                 .extents = extents,
                                                 .sizeMM = size,
                                                 .interpolates = !source.resource || !source.lobes})
                        : nullptr;
    };
    const TexturePointer texture = load(source.resource, source.parameter);
    const TexturePointer lobes = load(source.lobes, P::SpecularLobes);
    // A resource that is there but can't be loaded makes the conversion fail. One that is missing
    // is passed on as null, and the model decides what to do about it.
    if ((source.resource && !texture) || (source.lobes && !lobes))
        return nullptr;
    auto converted = std::make_shared<base::Texture<float>>();
    return source.model->convertParameterTexture(target.system, source.parameter, *converted, extents,
                                                 texture.get(), lobes.get())
               ? converted
               : nullptr;
}

} // namespace

TextureCoverage findCommonCoverage(std::span<const ResourcePointer> resources, uint64_t numChannels)
{
    items::MeetingTextures stored;
    for (const ResourcePointer& resource : resources)
        if (resource)
            stored.add(resource->planes);
    const auto [pixels, size] = items::findCommonSize(resources, numChannels);
    // Never smaller than one texel, since a width of 0 would tell the loading functions that no
    // size was asked for.
    return {{std::max(pixels.width, 1u), std::max(pixels.height, 1u)}, size, stored};
}

TextureCoverage ParameterSource::getCoverage() const
{
    return findCommonCoverage(std::array{resource, lobes});
}

std::optional<ParameterSource> findParameterSource(const Svbrdf& svbrdf, TargetSystem system, P parameter)
{
    ParameterSource source{parameter, svbrdf.parameters[parameter], svbrdf.model()};
    // Settled before the cases below, because the Fresnel resource is only fetched when it is
    // needed.
    const bool isNeeded = isRequired(svbrdf, system, parameter);
    // At most one of these cases applies. A missing diffuse normal is replaced by the specular
    // one. The lobes join the rotation only for the covariance variant, and only if the model
    // converts it, since convertStoredTexture then reads both.
    if (parameter == P::DiffuseColor)
        source.tint = svbrdf.diffuseColorFactor;
    else if (parameter == P::SpecularColor)
        source.tint = svbrdf.specularColorFactor;
    else if (parameter == P::DiffuseNormal && !source.resource)
        source.resource = svbrdf.parameters[P::SpecularNormal];
    else if (parameter == P::SpecularFresnel && isNeeded)
        source.resource = svbrdf.getFresnelResource();
    else if (parameter == P::ClearCoatIor)
        source.resource = getShaderIors(source.resource);
    else if (parameter == P::AnisotropicRotation &&
             svbrdf.modelInfo().anisotropyVariant == base::AnisotropyVariant::Covariance &&
             isConverted(source, system))
        source.lobes = svbrdf.parameters[P::SpecularLobes];
    // A tint without a texture becomes the resource itself. It is moved and not copied, so that
    // takeStoredTexture doesn't apply it a second time.
    if (!source.resource && source.tint)
        source.resource = std::move(source.tint);
    // Separate textures also include what shaders could do without, as long as it is stored or can
    // be computed. Packed ones get only what is required.
    const bool isWelcome =
        system == TargetSystem::SeparateTextures && (source.resource || isConverted(source, system));
    return isNeeded || isWelcome ? std::optional(std::move(source)) : std::nullopt;
}

TexturePointer makeDefaultTexel(const ParameterSource& source, const TextureTarget& target)
{
    // The model is asked first, with one texel and no input. Only if there is none or it declines
    // does the parameter's general default apply, so the caller gets a texel in each case.
    auto texel = std::make_shared<base::Texture<float>>();
    // Models have defaults of their own for what they compute.
    if (!source.model || !source.model->convertParameterTexture(target.system, source.parameter, *texel,
                                                                {1, 1, 1, 0}, nullptr, nullptr))
        nodes::makeDefaultParameterTexture(
            source.parameter, !source.model, *texel,
            {1, 1, 1, countStoredChannels(source, source.parameter, *target.colorSpec)});
    return texel;
}

TexturePointer loadParameterTexture(ParameterSource source, const TextureTarget& target,
                                    const TextureCoverage& coverage)
{
    // Has to be read before takeStoredTexture gives the resource away.
    const items::PixelSize own = source.getCoverage().pixels;
    const bool isUniform = own.width == 1 && own.height == 1;
    // A uniform parameter stays a single texel even when the caller asks for more, say 1024 x
    // 1024. Callers have to expect this, as buildGaussianLobeTexture does for the rotation.
    const TextureCoverage covered =
        isUniform && coverage.pixels.width > 0 ? TextureCoverage{{1, 1}} : coverage;
    const bool isStored = source.resource != nullptr;
    const TexturePointer texture = isConverted(source, target.system)
                                       ? convertStoredTexture(source, target, covered)
                                       : takeStoredTexture(source, target, covered);
    if (texture)
        return texture;
    // Warns only when a resource was there and failed. A parameter that was never stored gets its
    // default silently.
    if (isStored)
        ZEL_LOG(
            base::engineLogger, Warning,
            "Invalid resource for given SVBRDF representation encountered that couldn't be converted to the "
            "target system (e.g. wrong number of channels)! Reverting to default texture.");
    return makeDefaultTexel(source, target);
}

PropertyMap getSvbrdfProperties(const Svbrdf& svbrdf, TargetSystem system)
{
    const brdf::BrdfModelInfo& info = svbrdf.modelInfo();
    const bool refracts =
        svbrdf.coatingSpec().transmissionModel != base::TransmissionModelType::NonRefractiveDirac;
    PropertyMap properties{{"cc_no_refraction", refracts ? 0 : 1}};
    if (system == TargetSystem::PackedGlsl)
        properties.emplace("normalExaggeration", svbrdf.normalExaggeration);
    // The same limit by which findGaussianLobes drops the lobes, so packed shaders get angles only
    // for lobes that they can draw. It also ensures that the resize below never cuts off an angle.
    if (hasGaussianModel(svbrdf) && info.gaussThetaAngles.size() <= kMaxGaussianAngles) {
        std::vector<float> angles = info.gaussThetaAngles;
        // Fills up with zeros to a fixed length. With room for four, the angles {0, 0.5} become
        // {0, 0.5, 0, 0}.
        angles.resize(kMaxGaussianAngles);
        properties.emplace("gaussian_thetas", std::move(angles));
    }
    return properties;
}

std::vector<TextureEntry> makeParameterTextures(Svbrdf svbrdf, const TextureTarget& target,
                                                base::ProgressListener* listener)
{
    std::vector<std::pair<const char*, ParameterSource>> sources;
    for (const auto& [parameter, name] : kTextures)
        if (auto source = findParameterSource(svbrdf, target.system, parameter))
            sources.emplace_back(name, std::move(*source));
    // Has to be read before the next line takes the resources from the material.
    const items::SizeMM largest = svbrdf.getSizeMM(false);
    svbrdf.parameters = {}; // from here on, the sources alone hold the resources

    base::ProgressCounter progress(listener, sources.size());
    std::vector<TextureEntry> textures;
    // Each source is moved into its loading, so a resource that nobody else holds is released
    // before the next texture is made. This keeps the peak of memory low.
    for (auto& [name, source] : sources) {
        const bool hasResource = source.resource || source.lobes;
        // Read before the source is moved. A texture that comes from defaults alone has no size of
        // its own, and covers the whole material.
        const items::SizeMM size = hasResource ? source.getCoverage().size : largest;
        textures.push_back({.name = name,
                            .levels = TextureLevels<float>{loadParameterTexture(std::move(source), target)},
                            .sampler = kSurfaceSampler,
                            .widthMM = static_cast<float>(size.width),
                            .heightMM = static_cast<float>(size.height)});
        progress.increment();
    }
    return textures;
}

} // namespace zel::decode
