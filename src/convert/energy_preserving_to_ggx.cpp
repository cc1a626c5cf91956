/*
 * Turns an energy-preserving GGX representation into plain GGX, in place. The colours below come
 * first: they are multiplied by the light that the specular part leaves, which takes its colour
 * and its amount. Only then is the amount multiplied into the specular colour and removed. Both
 * steps run inside convertTextures, so that an exception ends the conversion with false, and the
 * labels, variants and versions change after both have succeeded.
 */
#include "convert/energy_preserving_ggx.h"

#include "base/progress_counter.h"
#include "convert/ggx_forms.h"
#include "items/model_words.h"

namespace zel::convert {

using base::FresnelVariant;
using items::FactoredResource;
using items::getParameterResource;
using items::LayerRole;
using items::ResourceCopies;
using items::ResourcePointer;
using items::ZelRepresentationItem;
using P = items::RepresentationParameter;
using Texture = base::Texture<float>;

namespace {

FresnelVariant uncoloredFresnelVariant(FresnelVariant variant)
{
    return variant == FresnelVariant::Schlick1994Colored               ? FresnelVariant::Schlick1994
           : variant == FresnelVariant::Schlick1994ColoredNoSeparateF0 ? FresnelVariant::Schlick1994Normalized
                                                                       : FresnelVariant();
}

void convertBelowToGgx(ZelRepresentationItem& item, const GgxModels& models, float f0Scale,
                       const color::ColorSpecPointer& colorSpec, base::ProgressCounter& progress)
{
    FactoredResource diffuse = getParameterResourceAndFactor(models.diffuse, P::DiffuseColor);
    FactoredResource transmission = models.getTransmissionColor();
    const uint64_t numChannels = colorSpec->getNumChannels();
    // takeInSpecularLoss reads the specular colour at each channel of the transmission, so it
    // needs as many channels as soon as something is transmitted.
    const auto [specular, placement] =
        loadSpecular(item, models, f0Scale, diffuse.resource, transmission.resource,
                     transmission.resource ? numChannels : 0);
    Texture scattered = getTextureFromResourceItemScaled(diffuse.resource.get(), placement);
    Texture transmitted =
        getTextureFromResourceItemScaled(transmission.resource.get(), placement, numChannels);
    progress.increment();
    const bool changesTransmission = takeInSpecularLoss(specular, scattered, transmitted);
    progress.increment();
    storeTexels(diffuse, std::move(scattered), placement);
    models.diffuse->setKeyedResource(P::DiffuseColor, diffuse.resource, diffuse.factor);
    // Otherwise no texel lost any light, and the stored transmission can stay.
    if (changesTransmission)
        storeTransmission(models, transmission, std::move(transmitted), placement, colorSpec);
    progress.increment();
}

void convertSpecularToGgx(const GgxModels& models, float f0Scale, bool separatesF0,
                          base::ProgressCounter& progress)
{
    // Has to be read before the colour is multiplied by the weight below, which mixes the amount
    // in.
    const ResourcePointer f0 =
        reconstructF0(*getParameterResource(models.specular, P::SpecularColor), f0Scale);
    progress.increment();
    // The new colour is the old one times this.
    const auto weight = getParameterResource(models.specular, P::SpecularAmount, ResourceCopies::Own);
    // GGX multiplies the colour by F0 again, so F0 is divided out. An old colour of 0.5, a scale
    // of 0.08, F0 0.04 and an amount of 0.5 give a weight of 0.5 * 0.08 / 0.04 = 1: the colour
    // stays 0.5, and 0.04 * 0.5 equals the old colour's F0 times its amount.
    if (separatesF0) {
        weight->scaleValues(f0Scale);
        weight->divide(*f0);
    }
    FactoredResource color = getParameterResourceAndFactor(models.specular, P::SpecularColor);
    color.resource->multiply(*weight);
    progress.increment();
    models.set(kSpecularColor, color.resource, color.factor);
    models.set(kFresnel, f0);
    models.remove(kSpecularAmount);
}

} // namespace

bool convertEpGgxToGgx(ZelRepresentationItem& item, base::ProgressListener* listener)
{
    const auto record = getRepresentationItemInfo(item);
    if (!isOfForm(record, kEnergyPreserving, kGgx))
        return false;
    // Three steps for the colours below, two for the specular colour and one at the end.
    base::ProgressCounter progress(listener, 6);
    const std::optional<GgxModels> models = findModels(item);
    if (!models)
        return false;
    const color::ColorSpecPointer colorSpec = unifyColorSpecs(*models).spec;

    const bool separatesF0 =
        getSpecularFresnelVariant(models->specular, LayerRole::Whole) == FresnelVariant::Schlick1994Colored;
    const bool isConverted = convertTextures(kGgx, [&] {
        // Read before convertSpecularToGgx replaces the Fresnel parameter.
        const float f0Scale = separatesF0 ? models->getFresnel()->meanValue() : 1.0f;
        convertBelowToGgx(item, *models, f0Scale, colorSpec, progress);
        convertSpecularToGgx(*models, f0Scale, separatesF0, progress);
    });
    if (!isConverted)
        return false;

    relabel(item, record, kGgx);
    changeFresnelVariants(*models, uncoloredFresnelVariant);
    setStringParameter(*models->specular, "Variant", "");
    // Goes up from the specular model and stops at the item itself, even if that has a parent.
    for (ZelRepresentationItem* above = models->specular; above;
         above = above == &item ? nullptr : parentOf(*above))
        above->version = kGgx.version;
    // May put a copy in the place of the diffuse model, so the models aren't used after this.
    removeCompensations(item, *models);
    progress.increment();
    getHighestVersion(item);
    return true;
}

} // namespace zel::convert
