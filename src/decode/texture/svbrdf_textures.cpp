#include "decode/texture/svbrdf_textures.h"

#include "base/logging.h"
#include "base/task_progress.h"
#include "decode/texture/packed_svbrdf_textures.h"

namespace zel::decode {

using P = RepresentationParameter;

bool SvbrdfTextures::loadMaterial(std::unique_ptr<items::ZelMaterialItem> material,
                                  const TextureTarget& target, base::ProgressListener* listener)
{
    Svbrdf svbrdf;
    svbrdf.loadFromItem(*material->representations().front(), target.colorSpec,
                        base::SubProgress(listener, 0.0, 0.1).listener());
    material.reset(); // its textures are the decoder's own now
    return computeTextures(std::move(svbrdf), target, base::SubProgress(listener, 0.1, 1.0).listener());
}

bool SvbrdfTextures::computeTextures(Svbrdf svbrdf, const TextureTarget& target,
                                     base::ProgressListener* listener)
{
    const color::ColorSpecPointer colorSpec = svbrdf.colorSpec();
    const bool isPacked = target.system == TargetSystem::PackedGlsl;
    if (!isPacked && target.system != TargetSystem::SeparateTextures) {
        ZEL_LOG(base::decodeLogger, Error, "Invalid or unsupported target system ID");
        return false;
    }
    if (!svbrdf.model()) {
        ZEL_LOG(base::engineLogger, Error, "Invalid texture index (no textures available)");
        return false;
    }
    if (isPacked && (colorSpec->isSpectral() || colorSpec->getNumChannels() != 3)) {
        ZEL_LOG(base::engineLogger, Error, "ID_MELIDUS_GLSL requires trichromatic target color spec");
        return false;
    }
    if (!setup(svbrdf.getPixelSize(), svbrdf.getSizeMM(), colorSpec, target.origin))
        return false;
    targetSystem_ = target.system;
    describe(svbrdf);

    ZEL_LOG(base::decodeLogger, Info, "retrieve parameters...");
    properties_ = getSvbrdfProperties(svbrdf, target.system);
    ZEL_LOG(base::decodeLogger, Info, "compute textures...");
    const TextureTarget adapted{colorSpec, target.origin, target.system};
    try {
        textures_ = isPacked ? makePackedTextures(std::move(svbrdf), adapted, properties_, listener)
                             : makeParameterTextures(std::move(svbrdf), adapted, listener);
    } catch (const std::exception& failure) {
        ZEL_LOG(base::decodeLogger, Error, failure.what());
        return false;
    }
    if (isPacked && description_.hasClearCoat)
        scaleCoat(textures_[1]);
    return true;
}

void SvbrdfTextures::scaleCoat(const TextureEntry& coat)
{
    if (!(coat.widthMM > 0 && coat.heightMM > 0))
        return;
    if (!(widthMM_ > 0 && heightMM_ > 0)) {
        widthMM_ = coat.widthMM;
        heightMM_ = coat.heightMM;
    }
    properties_["cc_uv_scale"] = std::vector<float>{widthMM_ / coat.widthMM, heightMM_ / coat.heightMM};
}

void SvbrdfTextures::describe(const Svbrdf& svbrdf)
{
    const brdf::BrdfModelInfo& info = svbrdf.modelInfo();
    description_ = {
        .hasAlphaTransparency = svbrdf.parameters[P::TransparencyAlpha] != nullptr,
        .hasTransmissionModel = svbrdf.parameters[P::TransmissionColor] != nullptr,
        .hasDisplacement = svbrdf.hasHeight(),
        .hasClearCoat = svbrdf.hasClearcoat(),
        .hasSheen = info.hasSheen,
        .diffuseModel = base::DiffuseModelType::Lambert,
        .specularModel = info.model,
        .specularVariant = info.variant,
        .isAnisotropic = info.isAnisotropic,
        .hasFresnel = info.hasFresnel,
        .fresnelVariant = info.fresnelVariant,
        .sheenModel = info.sheenType,
        .sheenVariant = info.sheenVariant,
    };
    if (getRepresentationClass() == RepresentationClass::EnergyPreservingSvbrdf)
        description_.energyCompensation = getEnergyCompensationVariant(info);
    if (svbrdf.hasClearcoat()) {
        description_.transmissionModel = svbrdf.coatTransmission().getModelType();
        description_.transmissionVariant = svbrdf.coatTransmission().getModelVariant();
    }
}

} // namespace zel::decode
