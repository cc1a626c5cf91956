/*
 * Holds the steps that both conversions between GGX and its energy-preserving form share. They
 * check the form, find the models of the base layer, bring their colours to one colour spec, load
 * textures at a common placement, put the results back and relabel the item. GgxModels holds plain
 * pointers into the item tree and owns nothing, so it goes stale when a model is replaced.
 * loadSpecular builds its BRDF model from what the item says at that moment, so the item has to
 * have the energy-preserving form when it is called.
 */
#include "convert/ggx_forms.h"

#include <utility>

#include "base/logging.h"
#include "brdf/brdf_model_factory.h"
#include "decode/svbrdf/brdf_model_info_reading.h"
#include "items/layers.h"
#include "items/model_words.h"

namespace zel::convert {

using base::FresnelVariant;
using items::FactoredResource;
using items::getParameterResource;
using items::getTextureFromResourceItem;
using items::LayerRole;
using items::RepresentationClass;
using items::RepresentationKind;
using items::ResourceCopies;
using items::ResourcePointer;
using items::ZelRepresentationItem;
using P = items::RepresentationParameter;
using Texture = base::Texture<float>;

bool isOfForm(const items::CompatibilityProfileRecord& record, const GgxForm& source, const GgxForm& target)
{
    const bool isConvertible = record.base().profile == source.profile;
    if (!isConvertible)
        ZEL_LOG(base::engineLogger, Warning, "Representation cannot be converted to " << target.name << ".");
    return isConvertible;
}

void relabel(ZelRepresentationItem& item, items::CompatibilityProfileRecord record, const GgxForm& form)
{
    // Of a coated representation, the base layer has the class.
    const bool isCoated = item.representationClass == RepresentationClass::TransmissiveLayered;
    // Without a base layer no class is set, but the profile and the description still change.
    if (ZelRepresentationItem* layer = isCoated ? getLayerItemByRole(&item, LayerRole::Base) : &item)
        layer->representationClass = form.representationClass;
    // The record is a copy of the caller's. Its profile has to change first, because the
    // description is made from it.
    record.base().profile = form.profile;
    item.description = getRepresentationDescription(record);
    item.nodeIndex = -1;
}

ZelRepresentationItem* parentOf(const ZelRepresentationItem& item)
{
    // Null for an item without a parent, and when the parent is of another type.
    return dynamic_cast<ZelRepresentationItem*>(item.parent());
}

std::unique_ptr<ZelRepresentationItem> copyOf(const ZelRepresentationItem& item)
{
    return std::make_unique<ZelRepresentationItem>(item, ResourceCopies::Shared);
}

void removeItem(const ZelRepresentationItem& item)
{
    // The item must have a representation item as its parent, which isn't checked here. findModels
    // makes sure of it for the diffuse and the specular model.
    parentOf(item)->removeChild(parentOf(item)->indexOfChild(&item));
}

void GgxModels::set(const SharedParameter& parameter, const ResourcePointer& resource,
                    const ResourcePointer& factor) const
{
    // The transmission model repeats these parameters, so both are written together and can't
    // drift apart.
    specular->setKeyedResource(parameter.ofSpecular, resource, factor);
    if (transmission)
        transmission->setKeyedResource(parameter.ofTransmission, resource, factor);
}

void GgxModels::remove(const SharedParameter& parameter) const
{
    specular->removeKeyedChild(parameter.ofSpecular);
    if (transmission)
        transmission->removeKeyedChild(parameter.ofTransmission);
}

bool GgxModels::hasTransmissionColor() const
{
    return transmission && transmission->getKeyedChild(P::TransmissionColor);
}

FactoredResource GgxModels::getTransmissionColor() const
{
    // Callers test the empty result by its null resource.
    return hasTransmissionColor() ? getParameterResourceAndFactor(transmission, P::TransmissionColor)
                                  : FactoredResource();
}

ResourcePointer GgxModels::getFresnel() const
{
    return getParameterResource(specular, P::SpecularFresnel, ResourceCopies::Shared, {.numChannels = 1});
}

std::optional<GgxModels> findModels(ZelRepresentationItem& item)
{
    ZelRepresentationItem* layer = getLayerItemByRole(&item, LayerRole::Base);
    const GgxModels models{findSingleItemOfClass(layer, RepresentationKind::DiffuseModel),
                           findSingleItemOfClass(layer, RepresentationKind::SpecularModel),
                           findSingleItemOfClass(layer, RepresentationKind::TransmissionModel)};
    // A missing transmission model is fine. The parents are asked for because removing
    // compensations and adding them both go through the parents of these two models.
    const bool isComplete =
        models.diffuse && models.specular && parentOf(*models.diffuse) && parentOf(*models.specular);
    return isComplete ? std::optional(models) : std::nullopt;
}

void removeCompensations(ZelRepresentationItem& item, const GgxModels& models)
{
    // May replace the diffuse model by a copy, after which models.diffuse refers to the item that
    // was taken out. Callers have to find the models again or stop using them.
    ZelRepresentationItem* layer = getLayerItemByRole(&item, LayerRole::Base);
    for (const RepresentationKind kind :
         {RepresentationKind::SpecularCompensationModel, RepresentationKind::DiffuseCompensationModel})
        for (const ZelRepresentationItem* compensation : findItemsOfKind(*layer, kind))
            removeItem(*compensation);

    // The product may have been that of the diffuse model and its compensation alone.
    const ZelRepresentationItem* product = parentOf(*models.diffuse);
    // A product with further factors stays as it is, since they still apply to the diffuse model.
    if (product->kind != RepresentationKind::MultiplicationOperator || product->children().size() != 1)
        return;
    // Copied before the product is removed, since the model goes with it. The copy then becomes
    // the first child beside the specular model.
    auto diffuse = copyOf(*models.diffuse);
    removeItem(*product);
    parentOf(*models.specular)->insertChild(std::move(diffuse), 0);
}

void changeFresnelVariants(const GgxModels& models, FresnelVariant (*change)(FresnelVariant))
{
    // The specular model decides for both: the transmission model gets the same names, whatever it
    // had before.
    const FresnelVariant variant = change(getSpecularFresnelVariant(models.specular, LayerRole::Whole));
    const FresnelVariant external =
        change(items::readWord<FresnelVariant>(*models.specular, "FresnelVariantExternal"));
    for (ZelRepresentationItem* model : {models.specular, models.transmission})
        if (model) {
            setStringParameter(*model, "FresnelVariant", variant.narrowName());
            if (!external.empty())
                setStringParameter(*model, "FresnelVariantExternal", external.narrowName());
        }
}

CommonColorSpec unifyColorSpecs(const GgxModels& models)
{
    const std::pair<ZelRepresentationItem*, P> colors[] = {
        {models.diffuse, P::DiffuseColor},
        {models.specular, P::SpecularColor},
        {models.transmission, P::TransmissionColor},
        {models.transmission, P::TransmissionSpecularColor},
    };
    // The colour spec of the specular colour is the measure for the others. Models and colours
    // that don't exist can't disagree with it.
    const color::ColorSpecPointer spec = getChildColorSpec(models.specular, P::SpecularColor);
    const bool isShared = std::ranges::all_of(colors, [&](const auto& color) {
        const auto& [model, parameter] = color;
        return !model || !model->getKeyedChild(parameter) ||
               getChildColorSpec(model, parameter)->isApprox(*spec);
    });
    if (isShared)
        return {spec, false};
    items::ConvertedResources resources;
    // A single difference sends all the colours to sRGB, the specular one included, so that the
    // texel arithmetic can mix their channels.
    for (const auto& [model, parameter] : colors)
        convertChildResourcesToColorSpec(model, parameter, color::defaultSrgbColorSpec(), resources);
    return {color::defaultSrgbColorSpec(), true};
}

bool convertTextures(const GgxForm& target, const std::function<void()>& work)
{
    // Nothing is undone after an exception: what the work had stored by then stays in the item.
    // Exceptions that don't derive from std::exception pass through.
    try {
        work();
        return true;
    } catch (const std::exception& error) {
        ZEL_LOG(base::engineLogger, Error,
                "Representation cannot be converted to " << target.name << ": " << error.what());
        return false;
    }
}

PlacedSpecular loadSpecular(ZelRepresentationItem& item, const GgxModels& models, float f0Scale,
                            const ResourcePointer& diffuse, const ResourcePointer& transmission,
                            uint64_t numChannels)
{
    brdf::BrdfModelInfo info;
    decode::readBrdfModelInfo(info, &item);
    std::shared_ptr<const brdf::LambertBasedBrdfModel> model = brdf::createBrdfModelFromInfo(info);
    // Lobes that the item lacks get as many channels as the model counts for them.
    const items::MissingParameter missing{
        .countModelChannels = [&](P parameter) { return model->getParameterChannelCount(parameter); }};

    const auto color = getParameterResource(models.specular, P::SpecularColor);
    const auto lobes =
        getParameterResource(models.specular, P::SpecularLobes, ResourceCopies::Shared, missing);
    const auto amount = getParameterResource(models.specular, P::SpecularAmount);
    const ResourcePointer all[] = {diffuse, color, lobes, amount, transmission};
    // The diffuse colour and the transmission take part though they aren't loaded here. Callers
    // load them at the placement that is returned, and only then does one index mean the same spot
    // in all of them.
    const items::CommonPlacement placement = items::findCommonPlacement(all);
    // Asked before the model is moved into the result below.
    const uint64_t numLobeParameters = model->getNumLobeParameters();
    const bool hasFurtherOnes = lobes->getNumChannels() > numLobeParameters; // which nobody reads
    return {{std::move(model), f0Scale, getTextureFromResourceItem(color.get(), placement, numChannels),
             getTextureFromResourceItem(lobes.get(), placement, hasFurtherOnes ? 0 : numLobeParameters),
             getTextureFromResourceItem(amount.get(), placement)},
            placement};
}

void storeTexels(FactoredResource& color, Texture texels, const items::CommonPlacement& placement)
{
    // May empty color.factor, so callers have to write the resource and the factor back together.
    // Otherwise a factor that was already multiplied in would apply twice.
    storeTextureInResource(*color.resource, std::move(texels), placement.sizeMM, placement.origin, true);
    if (!color.resource->isTexture && color.factor)
        color.resource->multiply(*std::exchange(color.factor, nullptr));
}

void storeTransmission(const GgxModels& models, FactoredResource& color, Texture texels,
                       const items::CommonPlacement& placement, const color::ColorSpecPointer& colorSpec)
{
    // Needs a transmission model. Both callers come here only after a texel that wasn't black was
    // transmitted, which takes a transmission colour and thus the model.
    storeTexels(color, std::move(texels), placement);
    // A colour spec that is there is kept, and a single channel gets none.
    if (!color.resource->colorSpec() && color.resource->getNumChannels() > 1)
        color.resource->setColorSpec(colorSpec);
    models.transmission->setKeyedResource(P::TransmissionColor, color.resource, color.factor);
}

} // namespace zel::convert
