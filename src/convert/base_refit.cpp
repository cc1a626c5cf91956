/*
 * Looks up the parameters of a base and, where the coat's colour is to go into it, those of the
 * coat, brings them to a common size, refits them texel by texel and puts the changed ones back
 * into the item. refitBase runs the steps in a fixed order: find, load, fit the slopes, refit,
 * separate the Fresnel factor, store. What passes between them is a Parameters object, in which a
 * parameter has its stored texels for reading and, if it changes, a texture of its own for
 * writing. The tasks share these textures without locks, because each works on its own range of
 * texels.
 */
#include "convert/base_refit.h"

#include <algorithm>
#include <atomic>

#include "brdf/brdf_model_factory.h"
#include "convert/parameter_limits.h"
#include "convert/texel_refit.h"
#include "convert/texel_tasks.h"
#include "decode/svbrdf/brdf_model_info_reading.h"
#include "items/layers.h"
#include "items/parameter_resources.h"

namespace zel::convert {

using base::FresnelVariant;
using items::ResourceCopies;
using items::ResourcePointer;
using items::ZelRepresentationItem;
using P = items::RepresentationParameter;

namespace {

/// The values of one parameter on their way through the refit. Those that change get a texture of their own,
/// which each task fills with its part of the stored one.
struct Parameter
{
    ResourcePointer resource = nullptr; ///< null where the material doesn't have the parameter
    // Decides whether load allocates a texture, whether readers see that texture or the stored
    // one, and whether the item gets the resource in the end.
    bool changes = false;
    float factor = 1.0f; ///< for the stored values, before they change
    items::TexelWalk stored = {};
    base::Texture<float> changed = {};

    // The own texture gets the common size and not that of the stored one, so that a texel index
    // means the same place in each parameter.
    void load(const items::CommonPlacement& placement, uint64_t numChannels)
    {
        stored = getTextureFromResourceItem(resource.get(), placement, numChannels);
        if (changes)
            changed.setSize(placement.size.width, placement.size.height, 1, numChannels);
    }
    // Fills the texels from first up to, but not including, end, for the refit to change in place.
    // With a stride of 3, texel 5 starts at stored value 15; with a stride of 0, each texel starts
    // at value 0, which spreads a constant over the texture. The test of changes in the loop
    // leaves a parameter without a texture of its own alone.
    void copyStored(uint64_t first, uint64_t end)
    {
        const uint64_t numChannels = changed.channels();
        float* value = changed.data() + first * numChannels;
        for (uint64_t i = first; i < end && changes; ++i)
            for (uint64_t c = 0; c < numChannels; ++c)
                *value++ = factor * stored.texels()[i * stored.stride + c];
    }
    // With a stride of 0 a single texel is in use, so the span ends after its channels. Both ways
    // dereference the stored texture, so the parameter must have been loaded with one.
    std::span<const float> storedValues() const
    {
        return stored.stride ? std::span(stored.texels(), stored.texture->numValues())
                             : std::span(stored.texels(), stored.texture->channels());
    }
    // Points into the own texture: load must have sized it before, and the plane is of no use once
    // store has moved the texture away.
    TexelPlane<float> writable() { return {changed.data(), changed.channels()}; }
    // A parameter that changes is read from its own texture, where the factor is already in the
    // values.
    TexelPlane<const float> readable() const
    {
        return changes ? TexelPlane<const float>{changed.data(), changed.channels()}
                       : TexelPlane<const float>{stored.texels(), stored.stride};
    }
};

/// Those of the base, and then what is known of its coat.
struct Parameters
{
    Parameter diffuse = {}, specular = {}, specularAmount = {}, fresnel = {}, transmission = {}, lobes = {};
    Parameter ior = {}, coatColor = {}, internalReflection = {};

    /// The first that tells where its rows begin decides for those that don't.
    std::array<Parameter*, 9> all()
    {
        // refitBase hands the resources to the search for a common placement in this order, null
        // ones included.
        return {&diffuse, &specular, &specularAmount, &fresnel,           &transmission,
                &lobes,   &ior,      &coatColor,      &internalReflection};
    }
    // For lobes and transmission, the plane to read and the plane to write are the same memory if
    // the parameter changes. The old values of a texel are gone once its new ones are written.
    CoatedTexels texels()
    {
        return {.ior = ior.readable(),
                .lobes = lobes.readable(),
                .transmission = transmission.readable(),
                .coatColor = coatColor.readable(),
                .internalReflection = internalReflection.readable(),
                .diffuse = diffuse.writable(),
                .specular = specular.writable(),
                .specularAmount = specularAmount.writable(),
                .fresnel = fresnel.writable(),
                .newLobes = lobes.writable(),
                .newTransmission = transmission.writable()};
    }
};

/// A colour below or in the coat. A missing one gets its default in the colours of the specular model, with
/// which it may be multiplied.
Parameter findColor(const CoatedItem& item, const ZelRepresentationItem& part, P parameter, bool changes)
{
    const items::ZelResourceItem* child = part.getKeyedChild(parameter);
    // A colour that changes is fetched as a copy of its own, because store writes the new texels
    // into this very resource.
    ResourcePointer color =
        child ? child->getResource(changes ? ResourceCopies::Own : ResourceCopies::Shared) : nullptr;
    if (!color) {
        // The default takes the number of channels from the specular colour, since the product is
        // taken channel by channel: beside a specular colour of 31 channels it has 31, too.
        const color::ColorSpecPointer spec = getChildColorSpec(item.specular, P::SpecularColor);
        color =
            items::makeDefaultParameterResource(parameter, &part == item.coat, spec->getNumChannels(), spec);
    }
    return {color, changes};
}

/// Lobes may have more parameters than the model, which nobody reads.
ResourcePointer keepChannels(ResourcePointer resource, uint64_t numChannels)
{
    // The texture is loaded only if there are channels to drop. With as many as wanted, or fewer,
    // or where loading gives nothing, the resource goes back as it came.
    const items::TexturePointer texture =
        resource->getNumChannels() > numChannels ? resource->loadTexture({}) : nullptr;
    if (!texture)
        return resource;
    base::Texture<float> kept(texture->width(), texture->height(), 1, numChannels);
    // Keeps the first channels of each texel and closes the gaps: with 4 stored and 2 kept, the
    // values of texel 3 move from index 12 to index 6.
    for (uint64_t i = 0; i < kept.numPixels(); ++i)
        std::copy_n(texture->data() + i * texture->channels(), numChannels, kept.data() + i * numChannels);
    // The reduced texture goes into a copy, because lobes that don't change may be shared with the
    // item, which has to keep its further channels.
    const auto reduced = std::make_shared<items::Resource>(*resource);
    storeTextureInResource(*reduced, std::move(kept), {resource->widthMM, resource->heightMM},
                           resource->textureOrigin, !resource->isTexture);
    return reduced;
}

// Chooses which parameters take part and which of them change. One that is left out keeps a null
// resource and doesn't change, so store passes it over. The diffuse model, and with bakesCoat the
// coat, are dereferenced without a test, so the caller has to make sure of them.
Parameters findParameters(const CoatedItem& item, bool bakesCoat, const brdf::BrdfModelInfo& info,
                          const brdf::LambertBasedBrdfModel& model)
{
    const items::ChannelCounter countChannels = [&](P parameter) {
        return model.getParameterChannelCount(parameter);
    };
    const auto find = [&](const ZelRepresentationItem* part, P parameter, bool changes) {
        return Parameter{getParameterResource(part, parameter,
                                              changes ? ResourceCopies::Own : ResourceCopies::Shared,
                                              {.countModelChannels = countChannels}),
                         changes};
    };

    // Both colours change in each case, whereas the IORs belong to the coat and are only read.
    Parameters found{.diffuse = findColor(item, *item.diffuse, P::DiffuseColor, true),
                     .specular = find(item.specular, P::SpecularColor, true),
                     .ior = {item.iors}};
    if (item.isEnergyPreserving)
        found.specularAmount = find(item.specular, P::SpecularAmount, true);
    // The excluded variant has no F0 beside the specular colour, so there is no parameter to look
    // up.
    if (info.hasFresnel && info.fresnelVariant != FresnelVariant::Schlick1994ColoredNoSeparateF0) {
        // Without energy preservation, F0 is refitted for each texel. With it, F0 is only read
        // here and multiplied into the specular colour on copying: at a limited F0 of 0.04, a
        // colour of 0.5 enters the refit as 0.02. separateFresnel later divides a new factor out
        // of the result.
        found.fresnel = find(item.specular, P::SpecularFresnel, !item.isEnergyPreserving);
        // One value for all colours, which take it in and give it back as another one.
        if (item.isEnergyPreserving)
            found.specular.factor = limitF0(found.fresnel.resource->maxValue());
    }
    // Only a refractive coat changes the lobes. Below another one, an energy-preserving base has
    // them loaded for reading alone.
    if (item.isRefractive || item.isEnergyPreserving)
        found.lobes = find(item.specular, P::SpecularLobes, item.isRefractive);
    // loadTexels asks for exactly as many channels as the model has lobe parameters, and would
    // refuse lobes with more.
    if (found.lobes.resource)
        found.lobes.resource = keepChannels(found.lobes.resource, model.getNumLobeParameters());
    // The transmission colour changes where the coat's colour is multiplied in or where the base
    // preserves energy; otherwise it is only read.
    if (item.transmission)
        found.transmission =
            findColor(item, *item.transmission, P::TransmissionColor, bakesCoat || item.isEnergyPreserving);
    // Both are only read. convertClearCoat takes them off the coat after the refit has succeeded,
    // under the same condition.
    if (bakesCoat) {
        found.coatColor = findColor(item, *item.coat, P::TransmissionColor, false);
        found.internalReflection = find(item.coat, P::InternalReflectionAmount, false);
    }
    return found;
}

// Null for a parameter without a resource. Where the colours need no transform, an identity for
// three channels takes its place, so that loadTexels can ask for the number of input channels
// without another test.
color::ColorTransformPointer makeTransformToXyz(const Parameter& color)
{
    if (!color.resource)
        return nullptr;
    const auto transform = color.resource->getColorTransformTo(color::defaultXyzColorSpec()).transform;
    return transform ? transform : std::make_shared<color::IdentityColorTransform>(3);
}

/// Throws where a parameter has another number of channels than the colours or the model need.
void loadTexels(Parameters& parameters, const CoatChange& change, const items::CommonPlacement& placement)
{
    const uint64_t numColors = change.specularToXyz->getNumInputChannels();
    // Colours that are multiplied with one another have the same channels.
    const bool bakesCoat = parameters.coatColor.resource != nullptr;
    parameters.specular.load(placement, numColors);
    parameters.diffuse.load(placement, bakesCoat ? numColors : change.diffuseToXyz->getNumInputChannels());
    // The test comes first because there is no transform to ask without a resource. A transmission
    // colour that changes must have the channels of the specular colour; one that is only read
    // keeps its own number.
    if (parameters.transmission.resource)
        parameters.transmission.load(placement, parameters.transmission.changes
                                                    ? numColors
                                                    : change.transmissionToXyz->getNumInputChannels());
    parameters.coatColor.load(placement, numColors);
    parameters.lobes.load(placement, change.model.getNumLobeParameters());
    // These have one value per texel, however many channels the colours have.
    for (Parameter* value :
         {&parameters.specularAmount, &parameters.fresnel, &parameters.ior, &parameters.internalReflection})
        value->load(placement, 1);
}

void refitInTasks(Parameters& parameters, const CoatChange& change, uint64_t numTexels,
                  const base::TaskProgress& progress)
{
    const uint32_t numTasks = progress.getConcurrency().numThreads;
    const base::IncrementableProgress total(progress.listener());
    // Holds pointers and strides only, so one object serves all tasks. The textures mustn't be
    // resized or moved until these have ended.
    const CoatedTexels texels = parameters.texels();
    splitTexels(numTexels, numTasks, [&](uint64_t first, uint64_t end) {
        // Each task moves the total by an equal share: with 4 tasks, by a quarter.
        const base::IncrementingSubProgress ofTask(total.listener(), 0.0, 1.0 / numTasks);
        // A tenth of the range at a time, for the progress, but at least one texel, as the loop
        // would not end with a step of 0. A range of 1005 texels gives steps of 100 and eleven
        // blocks, the last with 5 texels.
        const uint64_t step = std::max<uint64_t>((end - first) / 10, 1);
        for (uint64_t start = first; start < end; start += step) {
            const uint64_t next = std::min(start + step, end);
            // Has to come before the refit of the same block, which reads the changing parameters
            // from these copies.
            for (Parameter* parameter : parameters.all())
                parameter->copyStored(start, next);
            refitTexels(change, texels, start, next);
            // The loop body runs only if end is larger than first, so this doesn't divide by 0.
            ofTask.progress(static_cast<double>(next - first) / static_cast<double>(end - first));
        }
    });
}

/// Energy-preserving bases have one Fresnel factor for all texels: it becomes that of the brightest.
void separateFresnel(Parameters& parameters, uint64_t numTasks)
{
    base::Texture<float>& colors = parameters.specular.changed;
    // Starting from the lowest F0 keeps the divisor below from becoming 0 for a black base.
    std::atomic<float> largest = kLowestF0;
    splitTexels(colors.numValues(), numTasks, [&](uint64_t first, uint64_t end) {
        // A NaN compares as false and so leaves the maximum as it is.
        float ofTask = 0.0f;
        for (uint64_t i = first; i < end; ++i)
            ofTask = colors.data()[i] > ofTask ? colors.data()[i] : ofTask;
        // Raises the shared maximum without a lock. A failed exchange loads the current value into
        // before, and the loop ends once this task's value is stored or is no longer the larger
        // one. Where one task finds 0.5 and another 0.4, 0.5 remains, whichever comes first.
        for (float before = largest; ofTask > before && !largest.compare_exchange_weak(before, ofTask);) {
        }
    });
    // A factor above 1 is cut off, and the colours then stay above 1 instead. If the largest value
    // is 0.08, F0 becomes 0.08 and a colour of 0.02 becomes 0.25, which leaves their product as it
    // was.
    const float fresnel = std::min<float>(largest, 1.0f);
    splitTexels(colors.numValues(), numTasks, [&](uint64_t first, uint64_t end) {
        for (uint64_t i = first; i < end; ++i)
            colors.data()[i] /= fresnel;
    });
    // The second value marks the parameter as changed, so that store hands the new resource to the
    // item. Its own texture stays empty, so store writes no texels over the constant.
    parameters.fresnel = {
        items::makeConstantResource({&fresnel, 1}, nodes::textureChannelOfParameter(P::SpecularFresnel)),
        true};
}

// Fills the resources first and hands them to the item afterwards. The own textures are moved
// from, so nothing may use the planes into them after this.
void store(Parameters& parameters, const CoatedItem& item, const items::CommonPlacement& placement)
{
    // What was one value for all stays one if it can.
    for (Parameter* parameter : parameters.all())
        if (!parameter->changed.isEmpty())
            storeTextureInResource(*parameter->resource, std::move(parameter->changed), placement.sizeMM,
                                   placement.origin, !parameter->resource->isTexture);

    // Skips models that are missing and parameters that didn't change. The transmission model gets
    // the same resources as the specular one for what they share, which keeps the two equal.
    const auto set = [](ZelRepresentationItem* part, P parameter, const Parameter& value) {
        if (part && value.changes)
            part->setKeyedResource(parameter, value.resource);
    };
    set(item.diffuse, P::DiffuseColor, parameters.diffuse);
    set(item.specular, P::SpecularColor, parameters.specular);
    set(item.specular, P::SpecularAmount, parameters.specularAmount);
    set(item.specular, P::SpecularFresnel, parameters.fresnel);
    set(item.specular, P::SpecularLobes, parameters.lobes);
    set(item.transmission, P::TransmissionColor, parameters.transmission);
    set(item.transmission, P::TransmissionSpecularColor, parameters.specular);
    set(item.transmission, P::TransmissionSpecularAmount, parameters.specularAmount);
    set(item.transmission, P::TransmissionFresnel, parameters.fresnel);
}

} // namespace

void refitBase(CoatedItem& item, bool becomesSimple, const base::TaskProgress& progress)
{
    brdf::BrdfModelInfo info;
    decode::readBrdfModelInfo(info, &item.whole);
    // The change refers to this model while the tasks run, so it has to live until they have
    // ended.
    const auto model = createBrdfModelFromInfo(info);
    Parameters parameters = findParameters(item, item.isLayered && becomesSimple, info, *model);

    std::vector<ResourcePointer> resources;
    for (const Parameter* parameter : parameters.all())
        resources.push_back(parameter->resource);
    const items::CommonPlacement placement = items::findCommonPlacement(resources);

    // The transforms must exist before the texels are loaded, because the numbers of channels come
    // from them. The slopes can only follow after loading, since they are fitted to the loaded
    // IORs and lobes.
    CoatChange change{.model = *model,
                      .isRefractive = item.isRefractive,
                      .compressesSolidAngle = item.isRefractive && item.compressesSolidAngle,
                      .becomesSimple = becomesSimple,
                      .diffuseToXyz = makeTransformToXyz(parameters.diffuse),
                      .specularToXyz = makeTransformToXyz(parameters.specular),
                      .transmissionToXyz = makeTransformToXyz(parameters.transmission)};
    loadTexels(parameters, change, placement);
    if (item.isRefractive)
        change.slopes =
            fitRoughnessSlopes(*model, parameters.ior.storedValues(), parameters.lobes.storedValues());
    // The product is taken in 64 bits, so that the number of texels of a large texture doesn't
    // wrap around.
    refitInTasks(parameters, change, uint64_t{placement.size.width} * placement.size.height, progress);
    // Needs the brightest texel of the whole texture, so it waits for all tasks, and it must come
    // before store moves the colours away.
    if (parameters.fresnel.resource && item.isEnergyPreserving)
        separateFresnel(parameters, progress.getConcurrency().numThreads);
    store(parameters, item, placement);
}

} // namespace zel::convert
