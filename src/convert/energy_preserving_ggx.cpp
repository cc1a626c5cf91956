/*
 * Converts a material from GGX to its energy-preserving form and back. Both ways check the
 * profile, find the models of the base layer, bring their colours to one specification, rewrite
 * the textures, and change labels, variants and compensation models to suit. Towards GGX the part
 * below is done before the specular one, as it needs the old specular parameters; the other way
 * round, the specular part goes first and the diffuse colour is worked out from its result.
 * Nothing is undone on failure, so false may leave an item that is partly converted.
 */
#include "convert/energy_preserving_ggx.h"

#include <algorithm>
#include <optional>

#include "base/logging.h"
#include "base/progress_counter.h"
#include "brdf/brdf_model_factory.h"
#include "convert/energy_preserving_texels.h"
#include "decode/svbrdf/brdf_model_info_reading.h"
#include "items/compatibility_profiles.h"
#include "items/layers.h"
#include "items/model_words.h"

namespace zel::convert {

using base::CompatibilityProfile;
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

namespace {

/// One of the two forms of a material.
struct Form
{
    // A source must have this profile, and the record of the result gets it.
    CompatibilityProfile::Value profile;
    // Goes to the item or, below a coat, to its base layer.
    RepresentationClass::Value representationClass;
    // Appears in log messages only.
    const char* name;
    // Given to the models and operators that a conversion adds or changes.
    container::Version version;
};
constexpr Form kGgx{CompatibilityProfile::SvbrdfGgx, RepresentationClass::Svbrdf, "GGX", {1, 5, 0}};
constexpr Form kEnergyPreserving{
    CompatibilityProfile::EpSvbrdfGgx, RepresentationClass::EnergyPreservingSvbrdf, "EP-GGX", {1, 7, 0}};

// The items of a material.

ZelRepresentationItem* parentOf(const ZelRepresentationItem& item)
{
    // Null where there is no parent as well as where the parent is of another type.
    return dynamic_cast<ZelRepresentationItem*>(item.parent());
}

std::unique_ptr<ZelRepresentationItem> copyOf(const ZelRepresentationItem& item)
{
    return std::make_unique<ZelRepresentationItem>(item, ResourceCopies::Shared);
}

// Needs a parent of the right type. The reference mustn't be used afterwards, which is why the
// functions that move a model copy it first.
void removeItem(const ZelRepresentationItem& item)
{
    parentOf(item)->removeChild(parentOf(item)->indexOfChild(&item));
}

/// A parameter of the specular model that the transmission model has, too.
struct SharedParameter
{
    P ofSpecular, ofTransmission;
};
constexpr SharedParameter kSpecularColor{P::SpecularColor, P::TransmissionSpecularColor};
constexpr SharedParameter kSpecularAmount{P::SpecularAmount, P::TransmissionSpecularAmount};
constexpr SharedParameter kFresnel{P::SpecularFresnel, P::TransmissionFresnel};

/// The models of the base layer.
struct Models
{
    ZelRepresentationItem* diffuse;
    ZelRepresentationItem* specular;
    ZelRepresentationItem* transmission; ///< may be null

    // Both models get the same resource and factor, so what they share can't drift apart.
    void set(const SharedParameter& parameter, const ResourcePointer& resource,
             const ResourcePointer& factor = nullptr) const
    {
        specular->setKeyedResource(parameter.ofSpecular, resource, factor);
        if (transmission)
            transmission->setKeyedResource(parameter.ofTransmission, resource, factor);
    }
    void remove(const SharedParameter& parameter) const
    {
        specular->removeKeyedChild(parameter.ofSpecular);
        if (transmission)
            transmission->removeKeyedChild(parameter.ofTransmission);
    }

    /// Nothing passes without one.
    bool hasTransmissionColor() const
    {
        return transmission && transmission->getKeyedChild(P::TransmissionColor);
    }
    ResourcePointer getFresnel() const
    {
        return getParameterResource(specular, P::SpecularFresnel, ResourceCopies::Shared, {.numChannels = 1});
    }
    // Without a transmission colour the resource is null, and the callers go by that.
    FactoredResource getTransmissionColor() const
    {
        return hasTransmissionColor() ? getParameterResourceAndFactor(transmission, P::TransmissionColor)
                                      : FactoredResource();
    }
};

// The diffuse and the specular model must each have a parent item, since compensations are placed
// beside or around them. The transmission model is optional.
std::optional<Models> findModels(ZelRepresentationItem& item)
{
    ZelRepresentationItem* layer = getLayerItemByRole(&item, LayerRole::Base);
    const Models models{findSingleItemOfClass(layer, RepresentationKind::DiffuseModel),
                        findSingleItemOfClass(layer, RepresentationKind::SpecularModel),
                        findSingleItemOfClass(layer, RepresentationKind::TransmissionModel)};
    const bool isComplete =
        models.diffuse && models.specular && parentOf(*models.diffuse) && parentOf(*models.specular);
    return isComplete ? std::optional(models) : std::nullopt;
}

struct CommonColorSpec
{
    color::ColorSpecPointer spec;
    bool isNew; ///< some colours had to be converted
};
CommonColorSpec unifyColorSpecs(const Models& models)
{
    const std::pair<ZelRepresentationItem*, P> colors[] = {
        {models.diffuse, P::DiffuseColor},
        {models.specular, P::SpecularColor},
        {models.transmission, P::TransmissionColor},
        {models.transmission, P::TransmissionSpecularColor},
    };
    // The specular colour is the measure for the others.
    const color::ColorSpecPointer spec = getChildColorSpec(models.specular, P::SpecularColor);
    const bool isShared = std::ranges::all_of(colors, [&](const auto& color) {
        const auto& [model, parameter] = color;
        // A missing model or a missing colour can't disagree.
        return !model || !model->getKeyedChild(parameter) ||
               getChildColorSpec(model, parameter)->isApprox(*spec);
    });
    if (isShared)
        return {spec, false};
    items::ConvertedResources resources;
    for (const auto& [model, parameter] : colors)
        convertChildResourcesToColorSpec(model, parameter, color::defaultSrgbColorSpec(), resources);
    // The flag makes convertGgxToEpGgx report its result as approximated.
    return {color::defaultSrgbColorSpec(), true};
}

/// False, with a record, when the representation has another form than the source of the conversion.
bool isOfForm(const items::CompatibilityProfileRecord& record, const Form& source, const Form& target)
{
    const bool isConvertible = record.base().profile == source.profile;
    if (!isConvertible)
        ZEL_LOG(base::engineLogger, Warning, "Representation cannot be converted to " << target.name << ".");
    return isConvertible;
}

/// Says what the representation is now. It stands for no stored one any more.
void relabel(ZelRepresentationItem& item, items::CompatibilityProfileRecord record, const Form& form)
{
    // Of a coated representation, the base layer has the class.
    const bool isCoated = item.representationClass == RepresentationClass::TransmissiveLayered;
    if (ZelRepresentationItem* layer = isCoated ? getLayerItemByRole(&item, LayerRole::Base) : &item)
        layer->representationClass = form.representationClass;
    // The record is a copy, in which only the profile is replaced; the rest of the description
    // comes out as before.
    record.base().profile = form.profile;
    item.description = getRepresentationDescription(record);
    item.nodeIndex = -1;
}

// In the second pair the result has no F0 of its own, as the specular colour takes its place. Any
// other variant gives the empty one.
FresnelVariant coloredFresnelVariant(FresnelVariant variant)
{
    return variant == FresnelVariant::Schlick1994             ? FresnelVariant::Schlick1994Colored
           : variant == FresnelVariant::Schlick1994Normalized ? FresnelVariant::Schlick1994ColoredNoSeparateF0
                                                              : FresnelVariant();
}

// Undoes coloredFresnelVariant for its two pairs. Here, too, any other variant gives the empty
// one.
FresnelVariant uncoloredFresnelVariant(FresnelVariant variant)
{
    return variant == FresnelVariant::Schlick1994Colored               ? FresnelVariant::Schlick1994
           : variant == FresnelVariant::Schlick1994ColoredNoSeparateF0 ? FresnelVariant::Schlick1994Normalized
                                                                       : FresnelVariant();
}

/// That of files may differ. It is changed only to one that exists.
void changeFresnelVariants(const Models& models, FresnelVariant (*change)(FresnelVariant))
{
    // Both words are read from the specular model before the loop overwrites them, and the
    // transmission model gets the same ones.
    const FresnelVariant variant = change(getSpecularFresnelVariant(models.specular, LayerRole::Whole));
    const FresnelVariant external =
        change(items::readWord<FresnelVariant>(*models.specular, "FresnelVariantExternal"));
    for (ZelRepresentationItem* model : {models.specular, models.transmission})
        if (model) {
            // This word is written even if it is empty, whereas an external variant without a
            // counterpart stays as it was.
            setStringParameter(*model, "FresnelVariant", variant.narrowName());
            if (!external.empty())
                setStringParameter(*model, "FresnelVariantExternal", external.narrowName());
        }
}

// Their textures.

/// False, with a record, when the work throws.
template <class Work>
bool convertTextures(const Form& target, const Work& work)
{
    // What the work changed before it threw stays changed.
    try {
        work();
        return true;
    } catch (const std::exception& error) {
        ZEL_LOG(base::engineLogger, Error,
                "Representation cannot be converted to " << target.name << ": " << error.what());
        return false;
    }
}

// Other colours have to be loaded with this same placement, or their texels wouldn't lie over
// these.
struct PlacedSpecular
{
    EnergyPreservingSpecular texels;
    items::CommonPlacement placement;
};
/// The specular part of an energy-preserving material, at a size that fits these other colours, too.
PlacedSpecular loadSpecular(ZelRepresentationItem& item, const Models& models, float f0Scale,
                            const ResourcePointer& diffuse, const ResourcePointer& transmission,
                            uint64_t numChannels = 0)
{
    brdf::BrdfModelInfo info;
    // Reads the item as it is at this moment, which must be the energy-preserving form. The
    // conversion to GGX therefore calls this before it relabels the item, and the opposite one
    // after.
    decode::readBrdfModelInfo(info, &item);
    std::shared_ptr<const brdf::LambertBasedBrdfModel> model = brdf::createBrdfModelFromInfo(info);
    // The lambda refers to the local pointer, which may be moved away only after the last lookup
    // that uses it.
    const items::MissingParameter missing{
        .countModelChannels = [&](P parameter) { return model->getParameterChannelCount(parameter); }};

    const auto color = getParameterResource(models.specular, P::SpecularColor);
    const auto lobes =
        getParameterResource(models.specular, P::SpecularLobes, ResourceCopies::Shared, missing);
    const auto amount = getParameterResource(models.specular, P::SpecularAmount);
    // The diffuse and the transmission colour only take part in the choice of the size. Their
    // texels are loaded by the callers.
    const ResourcePointer all[] = {diffuse, color, lobes, amount, transmission};
    const items::CommonPlacement placement = items::findCommonPlacement(all);
    // Taken beforehand, because the list in the return is evaluated from left to right and moves
    // the model away before the lobes are loaded.
    const uint64_t numLobeParameters = model->getNumLobeParameters();
    // For lobes with more channels than the model has parameters, 0 leaves the number open, so
    // that they are accepted.
    const bool hasFurtherOnes = lobes->getNumChannels() > numLobeParameters; // which nobody reads
    return {{std::move(model), f0Scale, getTextureFromResourceItem(color.get(), placement, numChannels),
             getTextureFromResourceItem(lobes.get(), placement, hasFurtherOnes ? 0 : numLobeParameters),
             getTextureFromResourceItem(amount.get(), placement)},
            placement};
}

/// Puts changed texels back. Constant ones become a single texel, which takes the factor in.
void storeTexels(FactoredResource& color, Texture texels, const items::CommonPlacement& placement)
{
    storeTextureInResource(*color.resource, std::move(texels), placement.sizeMM, placement.origin, true);
    // A texture keeps its factor beside it. For a single texel the factor is multiplied in and set
    // to null, so that a caller who stores both doesn't apply it twice: 0.5 with a factor of 0.8
    // becomes 0.4 without one.
    if (!color.resource->isTexture && color.factor)
        color.resource->multiply(*std::exchange(color.factor, nullptr));
}

// The transmission model must exist. Callers get here only when its colour was changed.
void storeTransmission(const Models& models, FactoredResource& color, Texture texels,
                       const items::CommonPlacement& placement, const color::ColorSpecPointer& colorSpec)
{
    storeTexels(color, std::move(texels), placement);
    // Several channels mean nothing without a specification, so a colour that has none gets the
    // common one. A single channel can do without.
    if (!color.resource->colorSpec() && color.resource->getNumChannels() > 1)
        color.resource->setColorSpec(colorSpec);
    models.transmission->setKeyedResource(P::TransmissionColor, color.resource, color.factor);
}

} // namespace

// To GGX.

namespace {

// Has to run before convertSpecularToGgx, which overwrites the specular colour and removes the
// amount that loadSpecular reads here.
void convertBelowToGgx(ZelRepresentationItem& item, const Models& models, float f0Scale,
                       const color::ColorSpecPointer& colorSpec, base::ProgressCounter& progress)
{
    FactoredResource diffuse = getParameterResourceAndFactor(models.diffuse, P::DiffuseColor);
    FactoredResource transmission = models.getTransmissionColor();
    const uint64_t numChannels = colorSpec->getNumChannels();
    // With a transmission colour, the specular one must have the same number of channels, as both
    // are handled together. Without it, 0 accepts any number.
    const auto [specular, placement] =
        loadSpecular(item, models, f0Scale, diffuse.resource, transmission.resource,
                     transmission.resource ? numChannels : 0);
    Texture scattered = getTextureFromResourceItemScaled(diffuse.resource.get(), placement);
    Texture transmitted =
        getTextureFromResourceItemScaled(transmission.resource.get(), placement, numChannels);
    progress.increment();
    // Changes both textures in place. Where the result is false, the transmission model keeps the
    // resource it has.
    const bool changesTransmission = takeInSpecularLoss(specular, scattered, transmitted);
    progress.increment();
    storeTexels(diffuse, std::move(scattered), placement);
    models.diffuse->setKeyedResource(P::DiffuseColor, diffuse.resource, diffuse.factor);
    if (changesTransmission)
        storeTransmission(models, transmission, std::move(transmitted), placement, colorSpec);
    progress.increment();
}

void convertSpecularToGgx(const Models& models, float f0Scale, bool separatesF0,
                          base::ProgressCounter& progress)
{
    // Worked out from the old colour, before that is multiplied by the weight.
    const ResourcePointer f0 =
        reconstructF0(*getParameterResource(models.specular, P::SpecularColor), f0Scale);
    progress.increment();
    // The new colour is the old one times this.
    const auto weight = getParameterResource(models.specular, P::SpecularAmount, ResourceCopies::Own);
    // With a separate F0, the old colour is relative to one scale for all texels and the new one
    // to the F0 of its texel, so the weight is the amount times the scale over F0. An amount of
    // 0.5, a scale of 0.08 and an F0 of 0.04 give 1. Without a separate F0, the amount alone is
    // the weight.
    if (separatesF0) {
        weight->scaleValues(f0Scale);
        weight->divide(*f0);
    }
    FactoredResource color = getParameterResourceAndFactor(models.specular, P::SpecularColor);
    color.resource->multiply(*weight);
    progress.increment();
    // The factor stays beside the colour, since only the resource was multiplied.
    models.set(kSpecularColor, color.resource, color.factor);
    models.set(kFresnel, f0);
    // The amount is part of the colour now and would count twice if it stayed.
    models.remove(kSpecularAmount);
}

/// Leaves the diffuse and the specular model beside each other.
void removeCompensations(ZelRepresentationItem& item, const Models& models)
{
    ZelRepresentationItem* layer = getLayerItemByRole(&item, LayerRole::Base);
    for (const RepresentationKind kind :
         {RepresentationKind::SpecularCompensationModel, RepresentationKind::DiffuseCompensationModel})
        for (const ZelRepresentationItem* compensation : findItemsOfKind(*layer, kind))
            removeItem(*compensation);

    // The product may have been that of the diffuse model and its compensation alone.
    const ZelRepresentationItem* product = parentOf(*models.diffuse);
    // A product with further factors is kept. Only one that is left with a single child is
    // dissolved.
    if (product->kind != RepresentationKind::MultiplicationOperator || product->children().size() != 1)
        return;
    // Copied first, because the model goes away together with the product. The pointer in models
    // is stale after that, so whoever goes on has to look the models up again.
    auto diffuse = copyOf(*models.diffuse);
    removeItem(*product);
    parentOf(*models.specular)->insertChild(std::move(diffuse), 0);
}

} // namespace

bool convertEpGgxToGgx(ZelRepresentationItem& item, base::ProgressListener* listener)
{
    const auto record = getRepresentationItemInfo(item);
    if (!isOfForm(record, kEnergyPreserving, kGgx))
        return false;
    // Six steps: three in convertBelowToGgx, two in convertSpecularToGgx and one after the
    // compensations are gone.
    base::ProgressCounter progress(listener, 6);
    const std::optional<Models> models = findModels(item);
    if (!models)
        return false;
    const color::ColorSpecPointer colorSpec = unifyColorSpecs(*models).spec;

    // Has to be read before the variants are changed, which would replace the name it is compared
    // with.
    const bool separatesF0 =
        getSpecularFresnelVariant(models->specular, LayerRole::Whole) == FresnelVariant::Schlick1994Colored;
    const bool isConverted = convertTextures(kGgx, [&] {
        // The colour has to be multiplied by this to give F0. The form has one Fresnel value for
        // all texels, so the mean is that value; without a separate one, the colour is F0 already
        // and the scale is 1.
        const float f0Scale = separatesF0 ? models->getFresnel()->meanValue() : 1.0f;
        convertBelowToGgx(item, *models, f0Scale, colorSpec, progress);
        convertSpecularToGgx(*models, f0Scale, separatesF0, progress);
    });
    if (!isConverted)
        return false;

    // Only now, since loadSpecular built its model from the old labels. If the textures failed,
    // these are still in place.
    relabel(item, record, kGgx);
    changeFresnelVariants(*models, uncoloredFresnelVariant);
    setStringParameter(*models->specular, "Variant", "");
    // Goes from the specular model up to the item, including both, and stops there even if the
    // item has a parent of its own.
    for (ZelRepresentationItem* above = models->specular; above;
         above = above == &item ? nullptr : parentOf(*above))
        above->version = kGgx.version;
    // Comes last because it may replace the diffuse model, to which models then no longer points.
    removeCompensations(item, *models);
    progress.increment();
    getHighestVersion(item);
    return true;
}

// To energy preservation.

namespace {

// More than one texel in a hundred: of 10,000 texels, 101 are many and 100 are not.
bool isMany(uint64_t numTexels, const Texture& texture)
{
    return static_cast<double>(numTexels) > 0.01 * static_cast<double>(texture.numPixels());
}

// Starts as a constant with the mean. The texture takes its place only if the mean is below 1 by
// more than the tolerance, so a material that hardly needs an amount keeps a single value.
ResourcePointer makeAmountResource(Texture amount, const items::CommonPlacement& placement)
{
    const float mean = meanOfImageValues(amount);
    auto resource =
        items::makeConstantResource({&mean, 1}, nodes::textureChannelOfParameter(P::SpecularAmount));
    if (mean < 1.0f - kLightTolerance)
        storeTextureInResource(*resource, std::move(amount), placement.sizeMM, placement.origin, true);
    // Asked again because storing may have turned an even texture into a single value, which needs
    // no names for its dimensions.
    if (resource->isTexture)
        resource->dimensionNames = nodes::getParameterChannelLayout(P::SpecularAmount);
    return resource;
}

/// Splits the specular colour into an amount and the colour of that part, which is F0 there. Whether many
/// texels had too much light.
bool splitSpecularColor(const Models& models, FresnelVariant variant,
                        const color::ColorSpecPointer& colorSpec, FactoredResource& color,
                        base::ProgressCounter& progress)
{
    // The colour is needed twice: here as a whole, for how much light there is, and in the
    // parameter color with its factor apart, as that is what gets changed and stored.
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
    // The variant is the one from before the conversion, hence the test for the uncoloured name.
    // The transmission factor is handed over separately, since the transmitted texels are stored
    // without it.
    const GgxTexels ggx{
        getTextureFromResourceItem(f0.get(), placement),
        getTextureFromResourceItem(whole.get(), placement, transmission.resource ? numChannels : 0),
        getTextureFromResourceItem(diffuse.get(), placement),
        variant == FresnelVariant::Schlick1994Normalized,
        firstTexelValues(transmission.factor.get(), numChannels),
    };
    progress.increment();
    // Changes the colour and the transmitted texels in place and returns the amount as a new
    // texture.
    SpecularSplit split = splitSpecular(ggx, texels, transmitted);
    progress.increment();
    // Must come before the amount is moved away, as its number of texels is needed here.
    const bool isApproximated = isMany(split.numLimited, split.amount);
    storeTexels(color, std::move(texels), placement);
    progress.increment();
    // The diffuse step reads this amount back through loadSpecular, so it has to be in the model
    // by then.
    models.set(kSpecularAmount, makeAmountResource(std::move(split.amount), placement));
    if (split.changesTransmission)
        storeTransmission(models, transmission, std::move(transmitted), placement, colorSpec);
    progress.increment();
    return isApproximated;
}

/// Whether many texels had too much light.
bool takeLossOutOfDiffuseColor(ZelRepresentationItem& item, const Models& models, float f0Scale,
                               base::ProgressCounter& progress)
{
    // Runs after the specular part has been stored, because loadSpecular takes the new colour and
    // amount from the models, and the scale must be the one divided out of that colour.
    FactoredResource diffuse = getParameterResourceAndFactor(models.diffuse, P::DiffuseColor);
    const ResourcePointer transmission = models.hasTransmissionColor()
                                             ? getParameterResource(models.transmission, P::TransmissionColor)
                                             : nullptr;
    const auto [specular, placement] = loadSpecular(item, models, f0Scale, diffuse.resource, transmission);
    Texture scattered = getTextureFromResourceItemScaled(diffuse.resource.get(), placement);
    // Only read here, since splitSpecularColor has already made the changes to it.
    const items::TexelWalk transmitted = getTextureFromResourceItem(transmission.get(), placement);
    progress.increment();
    // The texels are without their factor, which is passed along so that the true brightness can
    // be judged.
    const uint64_t numLimited = takeOutSpecularLoss(
        specular, transmitted, firstTexelValues(diffuse.factor.get(), scattered.channels()), scattered);
    progress.increment();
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
void addCompensations(Models& models)
{
    ZelRepresentationItem& sum = *parentOf(*models.specular);
    // Directly behind the specular model: if that has index 1, its compensation gets index 2.
    sum.insertChild(makeCompensation(RepresentationKind::SpecularCompensationModel),
                    sum.indexOfChild(models.specular) + 1);
    sum.version = kEnergyPreserving.version;

    auto product = std::make_unique<ZelRepresentationItem>(RepresentationKind::MultiplicationOperator,
                                                           kEnergyPreserving.version);
    // Puts a copy into the product and makes models point to it, so that the diffuse step writes
    // to the model that stays. The old one is still needed to find the place it is taken from.
    const ZelRepresentationItem& diffuse =
        *std::exchange(models.diffuse, product->appendChild(copyOf(*models.diffuse)));
    product->appendChild(makeCompensation(RepresentationKind::DiffuseCompensationModel));
    // Looked up while the old model still has a parent.
    ZelRepresentationItem& around = *parentOf(diffuse);
    removeItem(diffuse);
    around.insertChild(std::move(product), 0);
}

} // namespace

bool convertGgxToEpGgx(ZelRepresentationItem& item, base::ProgressListener* listener, bool* approximated)
{
    const auto record = getRepresentationItemInfo(item);
    if (!isOfForm(record, kGgx, kEnergyPreserving))
        return false;
    // Nine steps: five in splitSpecularColor, one after the compensations are added and three in
    // takeLossOutOfDiffuseColor.
    base::ProgressCounter progress(listener, 9);
    std::optional<Models> models = findModels(item);
    if (!models)
        return false;
    removeCompensations(item, *models); // other converters leave some in GGX
    // Looked up again because the diffuse model may have been replaced by a copy.
    models = findModels(item);
    const auto [colorSpec, isNewSpec] = unifyColorSpecs(*models);
    bool isApproximated = isNewSpec;

    // In this direction the labels and variants change before the textures, because the diffuse
    // step needs the model of the new form. A failure below thus leaves the item relabelled.
    relabel(item, record, kEnergyPreserving);
    // Read before the change, as the split still has to know how the old material kept its F0.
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
            // The colour itself is F0 in this variant, and the scale stays 1.
            models->remove(kFresnel);
        } else {
            // The factor is multiplied into a copy, so the colour keeps it apart. Texels of up to
            // 0.1 with a factor of 0.8 give 0.08 as the strongest; divided by that, 0.1 becomes
            // 1.25, which is 1 with its factor.
            const float strongest = color.factor
                                        ? items::Resource(*color.resource).multiply(*color.factor).maxValue()
                                        : color.resource->maxValue();
            // The lower limit prevents a division by 0 for a black colour, and the upper one keeps
            // F0 from exceeding 1.
            f0Scale = std::clamp(strongest, kLowestF0, 1.0f);
            color.resource->divideByConstant(f0Scale);
            models->set(kFresnel, items::makeConstantResource({&f0Scale, 1}, base::TextureChannel::Fresnel));
        }
        models->set(kSpecularColor, color.resource, color.factor);
    });
    if (!hasSpecular)
        return false;

    // Must come between the two texture steps, because it exchanges the diffuse model that the
    // second one writes to.
    addCompensations(*models);
    progress.increment();
    const bool hasDiffuse = convertTextures(kEnergyPreserving, [&] {
        isApproximated |= takeLossOutOfDiffuseColor(item, *models, f0Scale, progress);
    });
    if (!hasDiffuse)
        return false;
    getHighestVersion(item);
    // Only ever set to true, so the caller has to initialise it. The pointer may be null.
    if (approximated && isApproximated)
        *approximated = true;
    return true;
}

} // namespace zel::convert
