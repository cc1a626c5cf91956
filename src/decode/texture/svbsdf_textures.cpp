#include "decode/texture/svbsdf_textures.h"

#include "base/logging.h"
#include "base/progress_counter.h"
#include "decode/texture/coat_iors.h"
#include "items/format_version_rules.h"

namespace zel::decode {

namespace {

bool refuseAsRoot(const container::Version& version)
{
    logUnsupportedRepresentation(RepresentationClass::Svbsdf, version,
                                 " not supported as root representation");
    return false;
}

} // namespace

bool SvbsdfTextures::loadFromNode(container::ZelRepresentationNode& representation, const TextureTarget&,
                                  base::ProgressListener*)
{
    return refuseAsRoot(items::getEffectiveRepresentationVersion(representation));
}

bool SvbsdfTextures::loadMaterial(std::unique_ptr<items::ZelMaterialItem> material, const TextureTarget&,
                                  base::ProgressListener*)
{
    return refuseAsRoot(material->representations().front()->version);
}

bool SvbsdfTextures::buildFromLayer(const brdf::CoatingLayer& coat, const TextureTarget& target,
                                    base::ProgressListener* listener)
{
    logCreation();
    if (!setup(coat.getPixelSize(), coat.getSizeMM(), target.colorSpec, target.origin))
        return false;
    targetSystem_ = target.system;
    const brdf::CoatingSpec& spec = coat.spec();
    description_ = {.specularModel = spec.reflectionModel,
                    .specularVariant = spec.reflectionVariant,
                    .hasFresnel = true,
                    .fresnelVariant = spec.fresnelVariant,
                    .transmissionModel = spec.transmissionModel,
                    .transmissionVariant = spec.transmissionVariant};

    // Shaders with packed textures have none for a layer of a stack.
    if (target.system == TargetSystem::PackedGlsl)
        return true;
    constexpr auto kDefault = brdf::MissingCoatTexture::Default;
    const struct
    {
        const char* name;
        items::ResourcePointer resource; ///< null for what such a coat doesn't have
    } parameters[] = {
        {"IOR", getShaderIors(coat.getIorTexture(kDefault))},
        {"Normal", coat.getNormalTexture(kDefault)},
        {"TransmissionColor", coat.getTransmissionColorTexture(kDefault)},
        {"TransmissionRoughness", coat.getCoatLobeTexture()},
        {"SpecularRoughness", coat.getSpecularLobeTexture(kDefault)},
        {"InternalReflectionAmount", coat.getInternalReflectionAmountTexture(kDefault)},
    };
    base::ProgressCounter progress(listener, std::size(parameters));
    for (const auto& [name, resource] : parameters) {
        if (resource)
            addResourceTexture(resource, name);
        progress.increment();
    }
    return true;
}

} // namespace zel::decode
