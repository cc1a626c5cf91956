// How an SVBRDF is filled from a stored representation.

#include <mutex>
#include <stdexcept>

#include "base/logging.h"
#include "base/progress_counter.h"
#include "base/task_progress.h"
#include "brdf/layers/layered_representation.h"
#include "color/spectrum_nodes.h"
#include "container/material_node.h"
#include "decode/svbrdf/brdf_model_info_reading.h"
#include "decode/svbrdf/svbrdf.h"
#include "items/format_version_rules.h"
#include "items/item_reading.h"
#include "items/layers.h"
#include "items/material_item.h"

namespace zel::decode {

using color::NonSpectralColorSpec;
using items::RepresentationClass;
using items::ZelRepresentationItem;
using items::ZelResourceItem;

/// Few hosts ask for spectra, and the fit takes a while, so it waits until somebody does.
struct Svbrdf::Reconstruction
{
    explicit Reconstruction(color::SpectrumArray examples) : examples(std::move(examples)) {}

    const color::SpectrumArray examples;
    // A once_flag cannot be reset. A new target therefore gets a new Reconstruction with the same
    // examples, not a cleared one.
    std::once_flag fitted;
    color::ColorSpecPointer result;
};

/// Leaves a record of a refusal.
static bool isSupported(RepresentationClass type, const container::Version& version)
{
    constexpr container::Version kLowestVersion{0, 3, 0};
    const bool isKnown =
        type == RepresentationClass::Svbrdf || type == RepresentationClass::EnergyPreservingSvbrdf;
    // Both conditions must hold: the container has to support the version, and it must be no lower
    // than 0.3.0.
    const bool isReadable = container::isSupportedRepresentationVersion(version) && version >= kLowestVersion;
    // The two tests are reported independently, so an item that fails both leaves two records.
    if (!isKnown)
        ZEL_LOG(base::engineLogger, Error, "Unsupported representation class " << type.orEmptyWideString());
    if (!isReadable)
        ZEL_LOG(base::engineLogger, Error, "Representation version not supported");
    return isKnown && isReadable;
}

static void require(bool condition, const char* refusal)
{
    if (!condition)
        throw std::runtime_error(refusal);
}

static constexpr char kUnsupported[] = "Unsupported representation class or version";

void Svbrdf::loadFromNode(const container::ZelRepresentationNode& node, const color::ColorSpecPointer& target,
                          base::ProgressListener* listener)
{
    // Before any texture is read.
    require(isSupported(nodes::getRepresentationClass(node, true),
                        items::getEffectiveRepresentationVersion(node)),
            kUnsupported);
    const auto material = std::make_shared<const items::ZelMaterialItem>(&node);
    ZelRepresentationItem* item = material->representations().front().get();
    // The raw pointer stays valid during the call because `material` owns the item.
    loadFromItem(*item, target, listener);
    // Shares ownership of the whole material while pointing at the item inside it, so the material
    // lives as long as item_ does. It has to follow loadFromItem(), which clears the object and
    // item_ with it.
    item_ = {material, item};
}

void Svbrdf::loadFromItem(ZelRepresentationItem& item, const color::ColorSpecPointer& target,
                          base::ProgressListener* listener)
{
    // The former content is gone from here on, also when the load is then refused.
    clear();
    require(loadModelAndResources(item, listener), kUnsupported);
    // Climbs from the item through its parents and takes the example spectra of the nearest
    // material. Without one, setTargetColorSpec() falls back to an empty set.
    for (const items::ZelItem* above = &item; above && !reconstruction_; above = above->parent())
        if (const auto* material = dynamic_cast<const items::ZelMaterialItem*>(above))
            reconstruction_ = std::make_shared<Reconstruction>(material->exampleSpectra);
    // Comes after the resources and the examples: it searches the loaded resources for a stored
    // specification and carries the examples over.
    setTargetColorSpec(target, true);
}

void Svbrdf::loadTransmissiveLayered(const brdf::LayeredRepresentation& stack,
                                     const color::ColorSpecPointer& target, base::ProgressListener* listener)
{
    using P = RepresentationParameter;
    clear();
    require(stack.baseItem != nullptr, "Base layer is missing!");
    // The base layer reports the first half of the progress when a coat follows, and the whole
    // range otherwise.
    const base::SubProgress ofBase(listener, 0.0, stack.coat ? 0.5 : 1.0);
    require(loadModelAndResources(*stack.baseItem, ofBase.listener()), "Unsupported base layer!");
    if (stack.coat) {
        // Asked before the coat is loaded, because loadCoatingLayer() sets the filter flag and the
        // answer would then be true for any base.
        if (hasClearcoat())
            ZEL_LOG(base::engineLogger, Warning,
                    "The base layer's own clear coat is left out below the coat of the whole representation");
        // getCoatNormalResource() and getCoatIorResource() prefer these two entries, so the base's
        // textures would otherwise hide those of the layer. The base's coating specification needs
        // no such step, as loadCoatingLayer() replaces it.
        parameters[P::ClearCoatNormal] = parameters[P::ClearCoatIor] = nullptr;
        const base::SubProgress ofCoat(listener, 0.5, 1.0);
        loadCoatingLayer(*stack.coat, ofCoat.listener());
    }
    // Height and alpha of the whole stack take the place of the base layer's. Where the stack has
    // none, the base layer's remain.
    if (stack.height)
        parameters[P::DisplacementHeight] = stack.height;
    if (stack.alpha)
        parameters[P::TransparencyAlpha] = stack.alpha;
    reconstruction_ = std::make_shared<Reconstruction>(stack.exampleSpectra);
    setTargetColorSpec(target, true);
}

color::ColorSpecPointer Svbrdf::getReconstructingColorSpec() const
{
    // A default-constructed object has no examples to fit to, and a specification that can already
    // reconstruct spectra needs no fit. Both get the present specification back.
    if (!reconstruction_ || colorSpec_->canReconstructSpectra(true))
        return colorSpec_;
    // Threads that ask at the same time wait for a single fit. If the fit throws, the flag stays
    // unset and the next call tries again.
    std::call_once(reconstruction_->fitted, [this] {
        reconstruction_->result = colorSpec_->withSpectralReconstruction(
            reconstruction_->examples, color::ExampleSpectra::Reflectances, false);
    });
    return reconstruction_->result;
}

namespace {

bool holdsData(const color::SpectralReconstructionSpec& reconstruction)
{
    return !reconstruction.toSpectralMatrix().empty() || reconstruction.hasColorMatrices();
}

/// Whether the item multiplies a texture by a colour that has no size of its own.
bool isTintedTexture(const ZelResourceItem& item)
{
    const auto& operands = item.operands();
    // Exactly one operand must have a physical size: that one is the texture and the other the
    // tint. Two sized or two unsized operands do not qualify, and the item is then loaded as a
    // whole.
    return item.operation == nodes::ResourceOperation::Multiply && operands.size() == 2 &&
           operands[0]->enabled && operands[0]->isValid() && operands[1]->enabled && operands[1]->isValid() &&
           operands[0]->hasSizeMM() != operands[1]->hasSizeMM();
}

} // namespace

/// The specular model's parameter that a transmission model has to name again.
static RepresentationParameter findSpecularCounterpart(RepresentationParameter parameter)
{
    using P = RepresentationParameter;
    return parameter == P::TransmissionSpecularColor ? P::SpecularColor
           : parameter == P::TransmissionFresnel     ? P::SpecularFresnel
                                                     : P::None;
}

bool Svbrdf::loadModelAndResources(ZelRepresentationItem& item, base::ProgressListener* listener)
{
    const bool isReadable = item.kind != items::RepresentationKind::Other;
    if (!isSupported(item.representationClass, isReadable ? item.version : container::Version()))
        return false;

    const auto resources = items::collectResourceItemIndices(item);
    base::ProgressCounter progress(listener, resources.size());
    for (const auto& [place, resource] : resources) {
        const RepresentationParameter parameter = place.second,
                                      counterpart = findSpecularCounterpart(parameter);
        // A transmission parameter that repeats its specular counterpart shares that resource and
        // is not loaded a second time. It takes what the counterpart's entry holds at this moment,
        // so the specular parameter has to come earlier in `resources`.
        const ZelResourceItem* ofSpecularModel = item.getKeyedChild(counterpart, true);
        if (ofSpecularModel && resourceItemsEquivalent(*ofSpecularModel, *resource))
            parameters[parameter] = parameters[counterpart];
        else
            loadResource(parameter, *resource);
        progress.increment();
    }

    const auto filters = items::findItemsOfKind(item, items::RepresentationKind::ClearCoatFilter);
    // Only a single filter is read. With none or several, the coating specification stays as the
    // constructor left it.
    if (filters.size() == 1)
        readClearcoatFilter(*filters.front());

    brdf::BrdfModelInfo info;
    if (!readBrdfModelInfo(info, &item))
        return false;
    setBrdfModelInfo(info);
    return true;
}

void Svbrdf::loadResource(RepresentationParameter parameter, const ZelResourceItem& item)
{
    // Just these two colours have a place for a separate tint. For other parameters `factor` is
    // null and the item is loaded whole.
    ResourcePointer* factor = parameter == RepresentationParameter::DiffuseColor    ? &diffuseColorFactor
                              : parameter == RepresentationParameter::SpecularColor ? &specularColorFactor
                                                                                    : nullptr;
    if (factor && isTintedTexture(item)) {
        // isTintedTexture() has established that one operand has a size, so if the first has none,
        // it is the second. For a constant followed by a texture, `texture` is 1 and the tint is
        // operand 0.
        const size_t texture = item.operands()[0]->hasSizeMM() ? 0 : 1;
        parameters[parameter] = item.operands()[texture]->getResource();
        *factor = item.operands()[1 - texture]->getResource();
    } else {
        parameters[parameter] = item.getResource();
    }
}

void Svbrdf::loadCoatingLayer(const brdf::CoatingLayer& layer, base::ProgressListener* listener)
{
    using P = RepresentationParameter;
    constexpr auto kNull = brdf::MissingCoatTexture::Null;
    const auto store = [&](std::initializer_list<P> places, const ResourcePointer& resource,
                           double progress) {
        // The places share one resource. A null one empties them, so nothing of an earlier layer
        // is left there.
        for (const P place : places)
            coatParameters[place] = resource;
        if (listener)
            listener->progress(progress);
    };
    store({P::TransmissionNormal, P::SpecularNormal}, layer.getNormalTexture(kNull), 0.2);
    store({P::TransmissionIor, P::SpecularIor}, layer.getIorTexture(kNull), 0.4);
    // Without a lobe texture the entry is null, which makes hasSpecularLobe() false whatever the
    // reflection model is.
    store({P::SpecularLobes}, layer.getSpecularLobeTexture(kNull), 0.6);
    store({P::TransmissionColor}, layer.getTransmissionColorTexture(kNull), 0.8);
    // Unlike the other textures, a missing one is requested as its default and not as null.
    store({P::InternalReflectionAmount},
          layer.getInternalReflectionAmountTexture(brdf::MissingCoatTexture::Default), 1.0);
    // Also sets the flag that makes hasClearcoat() true for a layer without textures. The item is
    // not rebuilt.
    setClearcoatFilter(layer.spec());
}

void Svbrdf::setTargetColorSpec(const color::ColorSpecPointer& target, bool adapt)
{
    colorSpec_ = target;
    // What was fitted belongs to the former specification.
    reconstruction_ = std::make_shared<Reconstruction>(reconstruction_ ? reconstruction_->examples
                                                                       : color::SpectrumArray());
    const auto* wanted = dynamic_cast<const NonSpectralColorSpec*>(target.get());
    // Nothing to look for if the target is no NonSpectralColorSpec or can reconstruct spectra by
    // itself.
    if (!adapt || !wanted || wanted->canReconstructSpectra(true))
        return;

    // A stored specification with the same channels knows the material's spectra better than any fit.
    color::ColorSpecPointer match;
    // `match` is a stored specification that can replace the target outright, while `candidate` is
    // only a reconstruction to combine with the target's projection. `isFromSpectra` tells that
    // the candidate comes from a specification able to reconstruct spectra, which outranks one
    // that merely holds data.
    color::ReconstructionPointer candidate;
    bool isFromSpectra = false;
    for (const ParameterTable* table : {&parameters, &coatParameters})
        for (const ResourcePointer& resource : *table) {
            if (!resource || resource->channel != base::TextureChannel::Color)
                continue;
            const auto stored = std::dynamic_pointer_cast<const NonSpectralColorSpec>(resource->colorSpec());
            if (!stored || !stored->projection()->canonical()->equals(*wanted->projection()->canonical()))
                continue;
            const bool isSame = stored->projection()->equals(*wanted->projection());
            if (stored->canReconstructSpectra(true)) {
                // The best case: the same projection and able to reconstruct, so the search ends
                // here.
                if (isSame) {
                    colorSpec_ = stored;
                    return;
                }
                // The first such reconstruction replaces a weaker candidate and also drops a
                // weaker match. Later ones do not replace it.
                if (!isFromSpectra) {
                    candidate = stored->reconstruction();
                    match = nullptr;
                }
                isFromSpectra = true;
            } else if (!isFromSpectra && !match && holdsData(*stored->reconstruction())) {
                // Among specifications that merely hold data, the first supplies the candidate,
                // and the first with the target's projection becomes the match.
                if (!candidate)
                    candidate = stored->reconstruction();
                if (isSame)
                    match = stored;
            }
        }
    // Suppose the tables yield data with another projection, then data with the same one, then a
    // reconstructing specification with another projection. The second becomes the match, the
    // third clears it, and the result is a new specification with the target's name and projection
    // and the third's reconstruction.
    if (match)
        colorSpec_ = match;
    else if (candidate)
        colorSpec_ = std::make_shared<NonSpectralColorSpec>(target->name(), wanted->projection(), candidate);
}

} // namespace zel::decode
