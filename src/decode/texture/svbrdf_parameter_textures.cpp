#include "decode/texture/svbrdf_parameter_textures.h"

#include <algorithm>

#include "base/logging.h"
#include "base/progress_counter.h"
#include "decode/svbrdf/tinted_color.h"
#include "items/texture_resizing.h"

namespace zel::decode {

using base::SpecularModelType;
using items::Resource;
using items::TexturePointer;
using P = RepresentationParameter;

namespace {

/// The number by which models know that each parameter has a texture.
constexpr int kSystem = 0;

constexpr P kTextureParameters[] = {
    P::DiffuseColor,      P::DiffuseNormal,      P::SpecularColor,       P::SpecularAmount,
    P::SpecularLobes,     P::SpecularFresnel,    P::AnisotropicRotation, P::SheenColor,
    P::SheenLobes,        P::TransmissionColor,  P::ClearCoatNormal,     P::ClearCoatIor,
    P::TransparencyAlpha, P::DisplacementHeight, P::GaussianLobes,
};

bool hasGaussianModel(const Svbrdf& svbrdf)
{
    const SpecularModelType model = svbrdf.modelInfo().model;
    return model == SpecularModelType::Gaussian || model == SpecularModelType::Gaussian2;
}

/// Whether shaders need the parameter even where the material has no texture for it.
bool isRequired(const Svbrdf& svbrdf, P parameter)
{
    const brdf::LambertBasedBrdfModel& model = *svbrdf.model();
    const brdf::BrdfModelInfo& info = svbrdf.modelInfo();
    switch (parameter) {
    case P::DiffuseColor:
    case P::DiffuseNormal:
    case P::SpecularColor:
        return true;
    case P::SpecularLobes:
        return !hasGaussianModel(svbrdf);
    case P::GaussianLobes:
        return hasGaussianModel(svbrdf);
    case P::AnisotropicRotation:
        return model.isAnisotropic() && info.model != SpecularModelType::Gaussian;
    case P::SpecularFresnel:
        return model.hasFresnel() && info.hasFresnel &&
               info.fresnelVariant != base::FresnelVariant::Schlick1994ColoredNoSeparateF0;
    case P::SpecularAmount:
        return model.isEnergyPreserving();
    case P::ClearCoatNormal:
    case P::ClearCoatIor:
        return svbrdf.hasClearcoat() && !svbrdf.coatReflection().isRough();
    case P::SheenColor:
    case P::SheenLobes:
        return model.hasSheen();
    default:
        return false;
    }
}

/// What a parameter's texture is made from.
struct Source
{
    P parameter;
    ResourcePointer resource;
    ResourcePointer tint;
    ResourcePointer lobes; ///< where the model computes the parameter from them too
};

items::SizeMM getSizeMM(const Source& source)
{
    items::SizeMM size;
    for (const Resource* resource : {source.resource.get(), source.lobes.get()})
        if (resource)
            size = {std::max(size.width, resource->widthMM), std::max(size.height, resource->heightMM)};
    return size;
}

std::vector<Source> listSources(const Svbrdf& svbrdf)
{
    std::vector<Source> sources;
    for (const P parameter : kTextureParameters) {
        Source source{parameter, svbrdf.parameters[parameter], {}, {}};
        if (parameter == P::DiffuseColor)
            source.tint = svbrdf.diffuseColorFactor;
        else if (parameter == P::SpecularColor)
            source.tint = svbrdf.specularColorFactor;
        else if (parameter == P::DiffuseNormal && !source.resource)
            source.resource = svbrdf.parameters[P::SpecularNormal];
        else if (parameter == P::SpecularFresnel && isRequired(svbrdf, parameter))
            source.resource = svbrdf.getFresnelResource();
        const bool isConverted = svbrdf.model()->needsParameterConversion(kSystem, parameter);
        if (isConverted && parameter != P::SpecularLobes)
            source.lobes = svbrdf.parameters[P::SpecularLobes];
        if (!source.resource && source.tint)
            source.resource = std::move(source.tint);
        if (source.resource || isConverted || isRequired(svbrdf, parameter))
            sources.push_back(std::move(source));
    }
    return sources;
}

/// Takes the textures of one model to its shader. Null where something doesn't fit.
class ParameterLoading
{
public:
    ParameterLoading(const brdf::LambertBasedBrdfModel& model, const color::ColorSpecPointer& colorSpec,
                     base::TextureOrigin origin)
        : model_(model), colorSpec_(colorSpec), origin_(origin)
    {
    }

    TexturePointer load(Source& source) const
    {
        if (model_.needsParameterConversion(kSystem, source.parameter))
            return convert(source);
        if (!source.resource)
            return nullptr;
        const Resource::Route route =
            getTintedColorTransform(*source.resource, source.tint.get(), colorSpec_);
        return route.exists ? takeTexture(std::move(source.resource),
                                          {.origin = origin_, .transform = route.transform})
                            : nullptr;
    }

    TexturePointer makeDefault(P parameter) const
    {
        const bool isColor = nodes::textureChannelOfParameter(parameter) == base::TextureChannel::Color;
        const uint64_t numChannels =
            isColor ? colorSpec_->getNumChannels() : model_.getParameterChannelCount(parameter);
        auto texel = std::make_shared<base::Texture<float>>();
        nodes::makeDefaultParameterTexture(parameter, false, *texel,
                                           {1, 1, 1, std::max<uint64_t>(numChannels, 1)});
        return texel;
    }

private:
    TexturePointer convert(const Source& source) const
    {
        // A parameter meets the lobes at the larger size, where each texel has an angle of its own.
        base::ImageExtents extents{1, 1, 1, uint64_t(model_.getParameterChannelCount(P::SpecularLobes))};
        double numValues = 0;
        for (const Resource* resource : {source.resource.get(), source.lobes.get()})
            if (resource) {
                extents.width = std::max(extents.width, resource->maxWidthPixel());
                extents.height = std::max(extents.height, resource->maxHeightPixel());
                numValues += items::countValues(resource->getLevelExtent(0));
            }
        if (!items::isReasonableSize(extents, numValues))
            return nullptr;
        const auto load = [&](const ResourcePointer& resource, P parameter) {
            extents.channels = model_.getParameterChannelCount(parameter);
            return resource ? resource->loadTexture({.origin = origin_,
                                                     .extents = extents,
                                                     .sizeMM = getSizeMM(source),
                                                     .interpolates = false})
                            : nullptr;
        };
        const TexturePointer own = load(source.resource, source.parameter);
        const TexturePointer lobes = load(source.lobes, P::SpecularLobes);
        if ((source.resource && !own) || (source.lobes && !lobes))
            return nullptr;
        auto converted = std::make_shared<base::Texture<float>>();
        return model_.convertParameterTexture(kSystem, source.parameter, *converted, extents, own.get(),
                                              lobes.get())
                   ? converted
                   : nullptr;
    }

    const brdf::LambertBasedBrdfModel& model_;
    const color::ColorSpecPointer& colorSpec_;
    const base::TextureOrigin origin_;
};

} // namespace

PropertyMap getSvbrdfProperties(const Svbrdf& svbrdf)
{
    constexpr size_t kMaxThetaAngles = 4;
    const brdf::BrdfModelInfo& info = svbrdf.modelInfo();
    const bool refracts =
        svbrdf.coatingSpec().transmissionModel != base::TransmissionModelType::NonRefractiveDirac;
    PropertyMap properties{{"cc_no_refraction", refracts ? 0 : 1}};
    if (hasGaussianModel(svbrdf) && info.gaussThetaAngles.size() <= kMaxThetaAngles) {
        std::vector<float> angles = info.gaussThetaAngles;
        angles.resize(kMaxThetaAngles);
        properties.emplace("gaussian_thetas", std::move(angles));
    }
    return properties;
}

std::vector<TextureEntry> makeParameterTextures(Svbrdf svbrdf, base::TextureOrigin origin,
                                                base::ProgressListener* listener)
{
    std::vector<Source> sources = listSources(svbrdf);
    const items::SizeMM largest = svbrdf.getSizeMM(false);
    // From here on, the sources alone hold the resources.
    svbrdf.parameters = {};
    svbrdf.diffuseColorFactor = svbrdf.specularColorFactor = nullptr;

    const ParameterLoading loading(*svbrdf.model(), svbrdf.colorSpec(), origin);
    base::ProgressCounter progress(listener, sources.size());
    std::vector<TextureEntry> textures;
    for (Source& source : sources) {
        const bool isStored = source.resource != nullptr;
        const items::SizeMM size = isStored || source.lobes ? getSizeMM(source) : largest;
        TexturePointer texture = loading.load(source);
        if (!texture) {
            if (isStored)
                ZEL_LOG(base::engineLogger, Warning,
                        "Invalid resource for given SVBRDF representation encountered that couldn't be "
                        "converted to the target system (e.g. wrong number of channels)! Reverting to "
                        "default texture.");
            texture = loading.makeDefault(source.parameter);
        }
        textures.push_back({.name = svbrdfParameterName(source.parameter),
                            .levels = TextureLevels<float>{std::move(texture)},
                            .sampler = kSurfaceSampler,
                            .widthMM = static_cast<float>(size.width),
                            .heightMM = static_cast<float>(size.height)});
        progress.increment();
    }
    return textures;
}

} // namespace zel::decode
