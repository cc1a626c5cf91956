/*
 * Fills a BrdfModelInfo from the model items of one layer, and condenses it to a SpecularModel on
 * request. Reading may start at an item inside the layer: the layer is looked up from the root,
 * then its specular model, energy compensation and sheen are read in that order. A specular model
 * with an unsupported number of phi angles ends the reading early, while a missing one is reported
 * last. Both give false, so the result has to be checked before the info is used.
 */
#include "decode/svbrdf/brdf_model_info_reading.h"

#include "base/logging.h"
#include "items/layers.h"
#include "items/model_words.h"

namespace zel::decode {

using items::LayerRole;
using items::RepresentationKind;
using items::ZelRepresentationItem;

namespace {

ZelRepresentationItem* findLayer(ZelRepresentationItem* item)
{
    // An item without a layer role of its own is taken to belong to the base layer.
    const LayerRole role = items::findLayerRole(item);
    return items::getLayerItemByRole(items::getRootRepresentationItem(item),
                                     role == LayerRole::None ? LayerRole::Base : role);
}

/// Throws std::out_of_range for a parameter that every specular model states.
bool getRequiredFlag(const ZelRepresentationItem& model, std::string_view key)
{
    // A missing flag gets no default: it leaves readBrdfModelInfo as an exception, not as a result
    // of false.
    if (!model.parameters.contains(key))
        throw std::out_of_range("A specular model lacks the parameter \"" + std::string(key) + "\"");
    return getBoolParameter(model, key);
}

bool readSpecularModel(brdf::BrdfModelInfo& info, ZelRepresentationItem& model)
{
    info.model = items::getSpecularModelType(&model, LayerRole::Whole);
    info.variant = items::getSpecularModelVariant(&model, LayerRole::Whole);
    info.isNormalized = getRequiredFlag(model, "Normalized");
    info.isAnisotropic = getRequiredFlag(model, "Anisotropic");
    info.anisotropyVariant = base::AnisotropyVariant(getStringParameterOr(model, "AnisotropyVariant"));
    info.hasFresnel = getRequiredFlag(model, "Fresnel");
    info.fresnelVariant = items::getSpecularFresnelVariant(&model, LayerRole::Whole);
    info.originalModel = base::SpecularModelType(getStringParameterOr(model, "OriginalModel"));
    info.numGaussLobes = getIntParameterOr(model, "NumGaussLobes", 0);
    info.numGaussParams = getIntParameterOr(model, "NumGaussParams", 0);
    info.gaussThetaAngles = getFloatListParameterOr(model, "GaussThetaAngles");
    info.integralThetaAngles = getFloatListParameterOr(model, "IntegralThetaAngles");
    // A missing list stands for the single angle 0 and passes. A list that is present must have
    // exactly one entry; two angles, for example, end the reading before numLobes is set.
    const size_t numPhiAngles = getFloatListParameterOr(model, "GaussPhiAngles", {0.0f}).size();
    if (numPhiAngles != 1) {
        ZEL_LOG(base::engineLogger, Warning,
                "Unsupported Gaussian model with " << numPhiAngles << " phi angles encountered.");
        return false;
    }
    info.numLobes = getIntParameterOr(model, "NumLobes", 1);
    return true;
}

} // namespace

bool readBrdfModelInfo(brdf::BrdfModelInfo& info, ZelRepresentationItem* item)
{
    ZelRepresentationItem* layer = findLayer(item);
    ZelRepresentationItem* specular = items::findSingleItemOfClass(layer, RepresentationKind::SpecularModel);
    // The compensation and sheen fields keep what the caller had in them when this returns.
    if (specular && !readSpecularModel(info, *specular))
        return false;

    const auto* specularCompensation =
        items::findSingleItemOfClass(layer, RepresentationKind::SpecularCompensationModel);
    const auto* diffuseCompensation =
        items::findSingleItemOfClass(layer, RepresentationKind::DiffuseCompensationModel);
    // A layer may have one compensation model without the other; the absent one gets the variant
    // built from an empty name.
    const auto variantOf = [](const ZelRepresentationItem* model) {
        return base::EnergyCompensationVariant(model ? getStringParameterOr(*model, "Variant")
                                                     : std::wstring());
    };
    info.hasEnergyCompensation = specularCompensation || diffuseCompensation;
    info.specularCompensation = variantOf(specularCompensation);
    info.diffuseCompensation = variantOf(diffuseCompensation);

    ZelRepresentationItem* sheen = items::findSingleItemOfClass(layer, RepresentationKind::SheenModel);
    info.hasSheen = sheen != nullptr;
    info.sheenType = items::getSheenModelType(sheen);
    info.sheenVariant = items::getSheenModelVariant(sheen);

    // Checked this late so that compensation and sheen are filled in even without a specular
    // model.
    if (!specular)
        ZEL_LOG(base::engineLogger, Error, "Missing specular model item");
    return specular != nullptr;
}

items::SpecularModel describeSpecularModel(const brdf::BrdfModelInfo& info)
{
    return {.type = info.model,
            .variant = info.variant,
            .numLobes = info.numLobes,
            .isAnisotropic = info.isAnisotropic,
            .hasFresnel = info.hasFresnel,
            .fresnelVariant = info.fresnelVariant};
}

} // namespace zel::decode
