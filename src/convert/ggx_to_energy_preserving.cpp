/*
 * Turns a plain GGX representation into the energy-preserving form, in place, with two passes over
 * the textures. The first splits the specular colour into an amount and a colour that is F0; the
 * second divides the specular loss out of the diffuse colour. The second reads what the first has
 * stored, through a BRDF model built from the item, so the labels, the variants and the
 * compensations have to be set before it. The result counts as approximated when colours changed
 * their colour spec or more than 1% of the texels had too much light in either pass.
 */
#include "convert/energy_preserving_ggx.h"

#include <algorithm>
#include <utility>

#include "base/progress_counter.h"
#include "convert/ggx_forms.h"
#include "convert/parameter_limits.h"
#include "items/model_words.h"

namespace zel::convert {

using base::FresnelVariant;
using items::FactoredResource;
using items::getParameterResource;
using items::getTextureFromResourceItem;
using items::LayerRole;
using items::RepresentationKind;
using items::ResourcePointer;
using items::ZelRepresentationItem;
using P = items::RepresentationParameter;
using Texture = base::Texture<float>;

namespace {

FresnelVariant coloredFresnelVariant(FresnelVariant variant)
{
    // Mirrors uncoloredFresnelVariant for these two variants, so that converting there and back
    // gives the first one again.
    return variant == FresnelVariant::Schlick1994             ? FresnelVariant::Schlick1994Colored
           : variant == FresnelVariant::Schlick1994Normalized ? FresnelVariant::Schlick1994ColoredNoSeparateF0
                                                              : FresnelVariant();
}

bool isMany(uint64_t numTexels, const Texture& texture)
{
    // Of 1000 texels, 20 are many and 5 are not. An empty texture never has many.
    return static_cast<double>(numTexels) > 0.01 * static_cast<double>(texture.numPixels());
}

ResourcePointer makeAmountResource(Texture amount, const items::CommonPlacement& placement)
{
    // Taken before the texels are moved away below.
    const float mean = meanOfImageValues(amount);
    auto resource =
        items::makeConstantResource({&mean, 1}, nodes::textureChannelOfParameter(P::SpecularAmount));
    // No amount exceeds 1, so a mean this close to 1 leaves little room for lower ones, and the
    // constant will do: a mean of 0.9995 stays constant, one of 0.99 goes on to the texels.
    if (mean < 1.0f - kLightTolerance)
        storeTextureInResource(*resource, std::move(amount), placement.sizeMM, placement.origin, true);
    if (resource->isTexture)
        resource->dimensionNames = nodes::getParameterChannelLayout(P::SpecularAmount);
    return resource;
}

/// Splits the specular colour into an amount and the colour of that part, which is F0 there. Whether many
/// texels had too much light.
bool splitSpecularColor(const GgxModels& models, FresnelVariant variant,
                        const color::ColorSpecPointer& colorSpec, FactoredResource& color,
                        base::ProgressCounter& progress)
{
    // Two views of one parameter: this one feeds the light limits, while the texels of `color`,
    // whose factor is kept apart, are what gets rescaled.
    const auto whole = getParameterResource(models.specular, P::SpecularColor);
    const auto f0 = models.getFresnel();
    FactoredResource transmission = models.getTransmissionColor();
    progress.increment();
    const auto diffuse = getParameterResource(models.diffuse, P::DiffuseColor);
    const ResourcePointer all[] = {whole, diffuse, f0, transmission.resource};
    const items::CommonPlacement placement = items::findCommonPlacement(all);
    const uint64_t numChannels = colorSpec->getNumChannels();
    Texture texels = getTextureFromResourceItemScaled(color.resource.get(), placement);
    Texture transmitted =
        getTextureFromResourceItemScaled(transmission.resource.get(), placement, numChannels);
    // splitSpecular reads the specular colour at each channel of the transmission, hence the
    // channel count when there is one.
    const GgxTexels ggx{
        getTextureFromResourceItem(f0.get(), placement),
        getTextureFromResourceItem(whole.get(), placement, transmission.resource ? numChannels : 0),
        getTextureFromResourceItem(diffuse.get(), placement),
        variant == FresnelVariant::Schlick1994Normalized,
        firstTexelValues(transmission.factor.get(), numChannels),
    };
    progress.increment();
    SpecularSplit split = splitSpecular(ggx, texels, transmitted);
    progress.increment();
    // Has to come before the amount is moved into its resource.
    const bool isApproximated = isMany(split.numLimited, split.amount);
    storeTexels(color, std::move(texels), placement);
    progress.increment();
    models.set(kSpecularAmount, makeAmountResource(std::move(split.amount), placement));
    if (split.changesTransmission)
        storeTransmission(models, transmission, std::move(transmitted), placement, colorSpec);
    progress.increment();
    return isApproximated;
}

/// Whether many texels had too much light.
bool takeLossOutOfDiffuseColor(ZelRepresentationItem& item, const GgxModels& models, float f0Scale,
                               base::ProgressCounter& progress)
{
    FactoredResource diffuse = getParameterResourceAndFactor(models.diffuse, P::DiffuseColor);
    // Already in the new form: splitSpecularColor has stored it, if it changed, as a share of the
    // light that isn't reflected. The diffuse colour is limited against the same share.
    const ResourcePointer transmission = models.hasTransmissionColor()
                                             ? getParameterResource(models.transmission, P::TransmissionColor)
                                             : nullptr;
    const auto [specular, placement] = loadSpecular(item, models, f0Scale, diffuse.resource, transmission);
    Texture scattered = getTextureFromResourceItemScaled(diffuse.resource.get(), placement);
    const items::TexelWalk transmitted = getTextureFromResourceItem(transmission.get(), placement);
    progress.increment();
    // The factor goes in separately because the limit is on the whole diffuse colour, while only
    // the varying texels are changed.
    const uint64_t numLimited = takeOutSpecularLoss(
        specular, transmitted, firstTexelValues(diffuse.factor.get(), scattered.channels()), scattered);
    progress.increment();
    // Asked while the texels are still here; the next line moves them away.
    const bool isApproximated = isMany(numLimited, scattered);
    storeTexels(diffuse, std::move(scattered), placement);
    models.diffuse->setKeyedResource(P::DiffuseColor, diffuse.resource, diffuse.factor);
    progress.increment();
    return isApproximated;
}

std::unique_ptr<ZelRepresentationItem> makeCompensation(RepresentationKind kind)
{
    auto compensation = std::make_unique<ZelRepresentationItem>(kind, kEnergyPreserving.version);
    setStringParameter(*compensation, "Variant", "Dassault2019");
    return compensation;
}

/// Puts the specular model's compensation behind it, and the diffuse model into a product with its own.
void addCompensations(GgxModels& models)
{
    // Specular and diffuse model need parents here, which findModels has checked.
    ZelRepresentationItem& sum = *parentOf(*models.specular);
    sum.insertChild(makeCompensation(RepresentationKind::SpecularCompensationModel),
                    sum.indexOfChild(models.specular) + 1);
    sum.version = kEnergyPreserving.version;

    auto product = std::make_unique<ZelRepresentationItem>(RepresentationKind::MultiplicationOperator,
                                                           kEnergyPreserving.version);
    // The copy is made first and models.diffuse is then pointed at it, so that the later pass
    // writes to the model inside the product. The reference keeps the old one, which is still in
    // the tree.
    const ZelRepresentationItem& diffuse =
        *std::exchange(models.diffuse, product->appendChild(copyOf(*models.diffuse)));
    product->appendChild(makeCompensation(RepresentationKind::DiffuseCompensationModel));
    // Found while the old model still has its parent; once removed, it couldn't lead there.
    ZelRepresentationItem& around = *parentOf(diffuse);
    removeItem(diffuse);
    around.insertChild(std::move(product), 0);
}

} // namespace

bool convertGgxToEpGgx(ZelRepresentationItem& item, base::ProgressListener* listener, bool* approximated)
{
    // Returns false and leaves the item alone when the form or the models don't fit. After that
    // the item is changed step by step, and a failing texture pass doesn't take the changes back.
    const auto record = getRepresentationItemInfo(item);
    if (!isOfForm(record, kGgx, kEnergyPreserving))
        return false;
    // Five steps in the specular pass, one between the passes and three in the diffuse pass.
    base::ProgressCounter progress(listener, 9);
    std::optional<GgxModels> models = findModels(item);
    if (!models)
        return false;
    removeCompensations(item, *models); // other converters leave some in GGX
    // The removal may have replaced the diffuse model by a copy, which would leave the old pointer
    // stale.
    models = findModels(item);
    const auto [colorSpec, isNewSpec] = unifyColorSpecs(*models);
    bool isApproximated = isNewSpec;

    relabel(item, record, kEnergyPreserving);
    // Read before the next line changes it: the passes have to know whether GGX kept F0 inside the
    // colour.
    const FresnelVariant variant = getSpecularFresnelVariant(models->specular, LayerRole::Whole);
    changeFresnelVariants(*models, coloredFresnelVariant);
    setStringParameter(*models->specular, "Variant", "Ross2005");
    models->specular->version = kEnergyPreserving.version;
    float f0Scale = 1.0f;
    const bool hasSpecular = convertTextures(kEnergyPreserving, [&] {
        FactoredResource color = getParameterResourceAndFactor(models->specular, P::SpecularColor);
        isApproximated |= splitSpecularColor(*models, variant, colorSpec, color, progress);
        // One F0 for all texels, where the model has one beside the colour.
        if (variant == FresnelVariant::Schlick1994Normalized) {
            // F0 is part of the colour, so the scale stays 1. The parameter can go only now, after
            // splitSpecularColor has read it.
            models->remove(kFresnel);
        } else {
            // Multiplied in a copy, so that the factor stays apart from the stored colour.
            const float strongest = color.factor
                                        ? items::Resource(*color.resource).multiply(*color.factor).maxValue()
                                        : color.resource->maxValue();
            // A black colour ends up at kLowestF0, not 0, and is divided by that below.
            f0Scale = std::clamp(strongest, kLowestF0, 1.0f);
            // The strongest F0 moves from the colour into the Fresnel parameter. With a strongest
            // value of 0.08, a texel of 0.04 becomes 0.5, and 0.5 * 0.08 is 0.04 again.
            color.resource->divideByConstant(f0Scale);
            models->set(kFresnel, items::makeConstantResource({&f0Scale, 1}, base::TextureChannel::Fresnel));
        }
        models->set(kSpecularColor, color.resource, color.factor);
    });
    if (!hasSpecular)
        return false;

    // Before the diffuse pass, because it moves the diffuse model into the product and
    // loadSpecular reads the item as a whole.
    addCompensations(*models);
    progress.increment();
    const bool hasDiffuse = convertTextures(kEnergyPreserving, [&] {
        isApproximated |= takeLossOutOfDiffuseColor(item, *models, f0Scale, progress);
    });
    if (!hasDiffuse)
        return false;
    getHighestVersion(item);
    // Only ever set to true, and only on success, so the caller has to start it at false.
    if (approximated && isApproximated)
        *approximated = true;
    return true;
}

} // namespace zel::convert
