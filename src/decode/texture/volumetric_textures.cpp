/*
 * Turns a uniform medium into one-texel textures for scattering, absorption and phase function
 * asymmetry, with the index of refraction as a property. The layered representation is read first,
 * and the volume is taken from it. A coat sets flags in the description, and for packed GLSL it
 * also adds one texture array.
 */
#include "decode/texture/volumetric_textures.h"

#include "base/logging.h"
#include "base/task_progress.h"
#include "brdf/layers/volume_layer.h"
#include "decode/texture/texture_packing.h"

namespace zel::decode {

bool VolumetricTextures::loadMaterial(std::unique_ptr<items::ZelMaterialItem> material,
                                      const TextureTarget& target, base::ProgressListener* listener)
{
    // The medium needs one texel and has no size. When a coat texture is wanted, addCoatTexture
    // calls setup again with the coat's own sizes.
    if (!setup({1, 1}, {}, target.colorSpec, target.origin))
        return false;
    targetSystem_ = target.system;

    const base::TaskProgress progress(listener);
    // Reading fills the first quarter of the progress; the steps after it report 0.5, 0.75 and 1.
    const brdf::LayeredRepresentation stack = brdf::readLayeredRepresentation(
        *material->representations().front(), base::SubProgress(listener, 0.0, 0.25).listener());
    const brdf::VolumeLayer volume = loadVolumeLayer(stack);
    progress.progress(0.5);
    ZEL_LOG(base::decodeLogger, Info, "retrieve parameters...");
    description_.hasClearCoat = stack.coat != nullptr;
    if (stack.coat)
        description_.transmissionModel = base::TransmissionModelType::RefractiveDirac;
    properties_ = {{"IOR", static_cast<float>(volume.ior)}};
    progress.progress(0.75);

    ZEL_LOG(base::decodeLogger, Info, "compute textures...");
    addColorTexture(volume.scattering, "SigmaS");
    addColorTexture(volume.absorption, "SigmaA");
    const auto asymmetry = std::make_shared<base::Texture<float>>(1, 1, 1, 1);
    *asymmetry->data() = static_cast<float>(volume.phaseFunctionAsymmetry);
    textures_.push_back({.name = "PhaseFuncG", .levels = TextureLevels<float>{asymmetry}});
    // Other target systems learn of the coat from the description alone.
    if (target.system == TargetSystem::PackedGlsl && stack.coat)
        addCoatTexture(*stack.coat, target);
    progress.progress(1.0);
    return true;
}

void VolumetricTextures::addCoatTexture(brdf::CoatingLayer& coat, const TextureTarget& target)
{
    coat.configureTextureCache(getCoatTextureSettings(target));
    setup(coat.getPixelSize(), coat.getSizeMM(), target.colorSpec, target.origin);
    // Left only after setup, so even a smooth and flat coat passes on its pixel size and its size
    // in millimetres. A normal map or a GGX reflection is enough to go on.
    if (!coat.hasNormalMap() && coat.spec().reflectionModel != base::SpecularModelType::GGX)
        return;
    const brdf::CoatTextureSet textures = coat.getTextures();
    textures_.push_back(packClearCoatTextures(textures, target));
    if (textures.specularLobe)
        ZEL_LOG(base::decodeLogger, Warning, "Rough coating is missing its Gaussian texture");
}

void VolumetricTextures::addColorTexture(const items::UniformColor& color, std::string name)
{
    // The entry is made in place and filled through its reference, which holds only until the list
    // grows again.
    fillTextureFromUniformColor(textures_.emplace_back(), color, std::move(name));
}

} // namespace zel::decode
