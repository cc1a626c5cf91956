/*
 * Keeps a clear coat as a tree, an addition operator over a transmission and a specular model, and
 * hands out its textures through a cache. The coat comes from such a tree, from a clear coat
 * filter that is converted into one, or from a specification with textures; each way starts with
 * reset, so nothing of the previous coat is mixed in. The getters look textures up in the tree and
 * can put defaults in place of missing ones. spec_ says which parameters the coat has, and the
 * write functions store it in the models.
 */
#include "brdf/layers/coating_layer.h"

#include <algorithm>
#include <array>
#include <stdexcept>

#include "items/layers.h"
#include "items/model_words.h"
#include "items/parameter_resources.h"
#include "items/texture_resizing.h"

namespace zel::brdf {

using base::FresnelVariant;
using base::SpecularModelType;
using base::TextureChannel;
using base::TransmissionModelType;
using base::TransmissionModelVariant;
using items::LayerRole;
using items::RepresentationKind;
using items::ResourceCopies;
using items::ResourcePointer;
using items::ZelRepresentationItem;
using items::ZelResourceItem;
using P = items::RepresentationParameter;

namespace {

// For items whose version isn't settled yet. The models made with it get kCoatVersion as soon as
// their specification is written.
constexpr container::Version kUnset{-1, -1, -1};
constexpr container::Version kCoatVersion{1, 8, 0};

/// The size that all textures of a coat get: the wanted one, or else that in which they meet. A wide texture
/// and a high one together ask for huge ones.
items::PixelSize findPixelSize(const ZelRepresentationItem& coat, const items::PixelSize& wanted)
{
    std::vector<ResourcePointer> resources;
    uint64_t numChannels = 0;
    items::MeetingTextures textures;
    // Visits the whole tree, and each parameter counts by itself: a normal texture of three
    // channels that both models hold adds six.
    for (const items::ZelItem* item = &coat; item; item = nextItemInPreOrder(item))
        if (const auto* parameter = dynamic_cast<const ZelResourceItem*>(item))
            if (const ResourcePointer& resource = parameter->resource()) {
                resources.push_back(resource);
                numChannels += resource->getNumChannels();
                textures.add(resource->planes);
            }
    // Both sides must be above zero to count as a wish; 0 x 0 asks for the common size.
    const bool isGiven = wanted.width > 0 && wanted.height > 0;
    const items::PixelSize size = isGiven ? wanted : items::findCommonSize(resources, numChannels).pixels;
    // The limit holds for a wanted size as well as for the one found.
    if (!textures.mayBecome({size.width, size.height, 1, numChannels}))
        throw std::runtime_error("The clear coat's textures are too large together");
    return size;
}

/// What a coat without the parameter counts as having.
ResourcePointer makeDefaultResource(P parameter, uint64_t numChannels = 1,
                                    const color::ColorSpecPointer& spec = nullptr)
{
    return items::makeDefaultParameterResource(parameter, true, numChannels, spec);
}

std::shared_ptr<ZelRepresentationItem> makeLayerItem(const container::Version& version)
{
    auto layer = std::make_shared<ZelRepresentationItem>(RepresentationKind::AdditionOperator, version);
    layer->representationClass = items::RepresentationClass::Svbsdf;
    return layer;
}

// The layer owns the new model; the returned pointer is only for filling it in.
ZelRepresentationItem* appendModel(ZelRepresentationItem& layer, RepresentationKind kind)
{
    return layer.appendChild(std::make_unique<ZelRepresentationItem>(kind, kUnset));
}

void setResource(ZelRepresentationItem& model, P parameter, const ResourcePointer& resource)
{
    // A null resource leaves the parameter out of the model instead of storing an empty one.
    if (resource)
        model.setKeyedChild(parameter, std::make_unique<ZelResourceItem>(resource));
}

} // namespace

// sRGB serves until load or setUp bring the coat's own specification, so that a default
// transmission colour can be made at any time.
CoatingLayer::CoatingLayer() : colorSpec_(color::defaultSrgbColorSpec()) {}

// colorSpec_ keeps its value, as the ways to a new coat replace it themselves.
void CoatingLayer::reset()
{
    item_ = nullptr;
    spec_ = {};
    textureCache_.clear();
}

// Null and items of other kinds give false and leave the colour specification alone. After a
// failure item_ is null, because the loaders set it after their checks, but spec_ may hold the
// rejected specification. So item_, not spec_, tells whether there is a coat.
bool CoatingLayer::load(const std::shared_ptr<ZelRepresentationItem>& item,
                        const color::ColorSpecPointer& colorSpec)
{
    reset();
    const bool isLayer = item && item->kind == RepresentationKind::AdditionOperator;
    const bool isFilter = item && item->kind == RepresentationKind::ClearCoatFilter;
    if (isLayer || isFilter)
        colorSpec_ = colorSpec;
    return (isLayer && loadLayer(item)) || (isFilter && loadFilter(*item));
}

bool CoatingLayer::loadLayer(const std::shared_ptr<ZelRepresentationItem>& layer)
{
    ZelRepresentationItem* specular = layer->findChildOfKind(RepresentationKind::SpecularModel);
    ZelRepresentationItem* transmission = layer->findChildOfKind(RepresentationKind::TransmissionModel);
    // Two children, one of each kind, leave no room for a third whose effect would be lost.
    if (layer->children().size() != 2 || !specular || !transmission)
        return false;
    spec_ = {getTransmissionModelType(transmission, LayerRole::Whole),
             getTransmissionModelVariant(transmission, LayerRole::Whole),
             getSpecularModelType(specular, LayerRole::Whole),
             getSpecularModelVariant(specular, LayerRole::Whole),
             getSpecularFresnelVariant(specular, LayerRole::Whole)};
    // CoatingSpec has one Fresnel variant, taken from the specular model. That of the transmission
    // is therefore checked by itself and must be absent or SimpleFresnel.
    const FresnelVariant transmitted = getTransmissionFresnelVariant(transmission, LayerRole::Whole);
    if (!isSupportedCoatingSpec(spec_) ||
        !(transmitted.empty() || transmitted == FresnelVariant::SimpleFresnel))
        return false;
    // The coat shares the caller's tree and doesn't copy it, so later changes to that tree show
    // here.
    item_ = layer;
    return true;
}

// Builds a new tree from the filter, which is only read. A filter names no reflection model, so
// those two fields stay empty, and the getters that depend on them return null.
bool CoatingLayer::loadFilter(const ZelRepresentationItem& filter)
{
    spec_ = {TransmissionModelType(getStringParameterOr(filter, "TransmissionModel")),
             TransmissionModelVariant(getStringParameterOr(filter, "TransmissionVariant")),
             {},
             {},
             FresnelVariant::SimpleFresnel};
    if (!isSupportedCoatingSpec(spec_))
        return false;

    item_ = makeLayerItem({1, 1, 0});
    ZelRepresentationItem* transmission = appendModel(*item_, RepresentationKind::TransmissionModel);
    ZelRepresentationItem* specular = appendModel(*item_, RepresentationKind::SpecularModel);
    if (const ZelResourceItem* normal = filter.getKeyedChild(P::ClearCoatNormal)) {
        const ResourcePointer resource = normal->getResource();
        setResource(*transmission, P::TransmissionNormal, resource);
        setResource(*specular, P::SpecularNormal, resource);
    }
    // The new item shares the resource of the filter's. The transmission model alone gets it, and
    // findIorResource looks there first.
    if (const ZelResourceItem* ior = filter.getKeyedChild(P::ClearCoatIor))
        transmission->setKeyedChild(P::TransmissionIor,
                                    std::make_unique<ZelResourceItem>(*ior, ResourceCopies::Shared));
    // Must be set before writeReflectionModelSpec, which derives the number of lobes and the
    // anisotropy from this resource.
    setResource(*specular, P::SpecularLobes, makeDefaultResource(P::SpecularLobes));
    writeTransmissionModelSpec(*transmission);
    writeReflectionModelSpec(*specular);
    // Comes last, when both models have their versions.
    getHighestVersion(*item_);
    return true;
}

// Builds the tree from scratch. spec_ and item_ have to be in place before the getters below are
// called, since these decide by spec_ which parameters the coat has.
void CoatingLayer::setUp(const CoatingSpec& spec, const CoatResources& resources,
                         const color::ColorSpecPointer& colorSpec)
{
    reset();
    colorSpec_ = colorSpec;
    spec_ = spec;
    item_ = makeLayerItem(kUnset);
    ZelRepresentationItem* specular = appendModel(*item_, RepresentationKind::SpecularModel);
    ZelRepresentationItem* transmission = appendModel(*item_, RepresentationKind::TransmissionModel);

    // A parameter whose default is null isn't one of this coat.
    const auto set = [](ZelRepresentationItem* model, P parameter, const ResourcePointer& given,
                        const ResourcePointer& otherwise) {
        // Where `otherwise` is null, a given texture is dropped too, for instance a coatLobe
        // beside a transmission model other than GGX.
        if (otherwise)
            setResource(*model, parameter, given ? given : otherwise);
    };
    constexpr auto kDefault = MissingCoatTexture::Default;
    // The new models hold no normal yet, so the getter finds none and returns the plain default.
    // The getters called further down work the same way, each before its own parameter is set.
    const ResourcePointer flat = getNormalTexture(kDefault);
    set(transmission, P::TransmissionNormal, resources.normal, flat);
    set(specular, P::SpecularNormal, resources.normal, flat);
    const ResourcePointer matched = getIorTexture(kDefault);
    set(transmission, P::TransmissionIor, resources.ior, matched);
    set(specular, P::SpecularIor, resources.ior, matched);
    // One default serves both models, but only those that are GGX take it.
    const ResourcePointer smooth = makeDefaultResource(P::SpecularLobes);
    set(transmission, P::TransmissionLobes, resources.coatLobe,
        spec.transmissionModel == TransmissionModelType::GGX ? smooth : nullptr);
    set(specular, P::SpecularLobes, resources.specularLobe,
        spec.reflectionModel == SpecularModelType::GGX ? smooth : nullptr);
    set(transmission, P::TransmissionColor, resources.transmissionColor,
        getTransmissionColorTexture(kDefault));
    set(transmission, P::InternalReflectionAmount, resources.internalReflection,
        getInternalReflectionAmountTexture(kDefault));

    // The resources must be in place by now, because the specular model's description is read off
    // its lobe texture.
    writeTransmissionModelSpec(*transmission);
    writeReflectionModelSpec(*specular);
    getHighestVersion(*item_);
}

// Wishes that are left open are settled from the current coat, so this belongs after load or
// setUp. Without a coat the sizes pass as given.
void CoatingLayer::configureTextureCache(TextureCacheSettings settings)
{
    if (settings.origin && settings.origin->empty())
        settings.origin = base::TextureOrigin::BottomLeft;
    // May throw for textures that are too large together. The cache then still has its earlier
    // settings, as they are replaced at the end.
    if (item_ && settings.pixelSize)
        settings.pixelSize = findPixelSize(*item_, *settings.pixelSize);
    // A size with a zero side, such as 0 x 25, stands for the size of the coat itself.
    if (item_ && settings.sizeMM && settings.sizeMM->width * settings.sizeMM->height == 0)
        settings.sizeMM = item_->getSizeMM();
    textureCache_.setSettings(settings);
}

// The transmission model goes first where both hold the parameter. Without `inSpecular` the
// specular model isn't searched, and without a coat the result is null.
const ZelResourceItem* CoatingLayer::findResource(P inTransmission, std::optional<P> inSpecular) const
{
    if (!item_)
        return nullptr;
    const auto* transmission = item_->findChildOfKind(RepresentationKind::TransmissionModel);
    const auto* specular = item_->findChildOfKind(RepresentationKind::SpecularModel);
    const ZelResourceItem* found = transmission ? transmission->getKeyedChild(inTransmission) : nullptr;
    if (!found && specular && inSpecular)
        found = specular->getKeyedChild(*inSpecular);
    return found;
}

const ZelResourceItem* CoatingLayer::findNormalResource() const
{
    return findResource(P::TransmissionNormal, P::SpecularNormal);
}

const ZelResourceItem* CoatingLayer::findIorResource() const
{
    return findResource(P::TransmissionIor, P::SpecularIor);
}

ResourcePointer CoatingLayer::getNormalTexture(MissingCoatTexture missing) const
{
    const ResourcePointer found = textureCache_.getTexture(findNormalResource());
    // Three channels, since hasNormalMap and sampleCoatNormal read x, y and z.
    return found || missing == MissingCoatTexture::Null ? found
                                                        : makeDefaultResource(P::TransmissionNormal, 3);
}

// Null means that the coat has no such parameter. With a GGX transmission a missing texture is
// replaced by the default, so callers get no choice here.
ResourcePointer CoatingLayer::getCoatLobeTexture() const
{
    if (spec_.transmissionModel != TransmissionModelType::GGX)
        return nullptr;
    const ResourcePointer found = textureCache_.getTexture(findResource(P::TransmissionLobes));
    return found ? found : makeDefaultResource(P::TransmissionLobes);
}

ResourcePointer CoatingLayer::getSpecularLobeTexture(MissingCoatTexture missing) const
{
    if (spec_.reflectionModel != SpecularModelType::GGX || !item_)
        return nullptr;
    // Searched in the specular model alone, as the transmission has lobes of its own. The pointer
    // needs no test: loadLayer refuses trees without a specular model, and loadFilter and setUp
    // append one.
    const auto* specular = item_->findChildOfKind(RepresentationKind::SpecularModel);
    const ResourcePointer found = textureCache_.getTexture(specular->getKeyedChild(P::SpecularLobes));
    return found || missing == MissingCoatTexture::Null ? found : makeDefaultResource(P::SpecularLobes);
}

ResourcePointer CoatingLayer::getIorTexture(MissingCoatTexture missing) const
{
    const ResourcePointer found = textureCache_.getTexture(findIorResource());
    if (found || missing == MissingCoatTexture::Null)
        return found;
    const ResourcePointer matched = makeDefaultResource(P::TransmissionIor);
    matched->channel = TextureChannel::SpecularAmount; // so that coats are stored as ever
    return matched;
}

ResourcePointer CoatingLayer::getTransmissionColorTexture(MissingCoatTexture missing) const
{
    // A coat without a reflection model, as loaded from a filter, has no transmission colour, and
    // neither has the variant DSPBR2020x. Null is returned for them even if a default is asked
    // for.
    if (spec_.reflectionModel.empty() || spec_.transmissionVariant == TransmissionModelVariant::DSPBR2020x)
        return nullptr;
    const ResourcePointer found = textureCache_.getTexture(findResource(P::TransmissionColor));
    const color::ColorSpecPointer& target = textureCache_.settings().colorSpec;
    if (found || missing == MissingCoatTexture::Null)
        return found;
    // The cache's colour specification goes before the coat's, so that a default has as many
    // channels as that target.
    const color::ColorSpecPointer& spec = target ? target : colorSpec_;
    return makeDefaultResource(P::TransmissionColor, spec->getNumChannels(), spec);
}

ResourcePointer CoatingLayer::getInternalReflectionAmountTexture(MissingCoatTexture missing) const
{
    // Besides the cases without a transmission colour, a GGX transmission has no such amount
    // either.
    if (spec_.reflectionModel.empty() || spec_.transmissionVariant == TransmissionModelVariant::DSPBR2020x ||
        spec_.transmissionModel == TransmissionModelType::GGX)
        return nullptr;
    const ResourcePointer found = textureCache_.getTexture(findResource(P::InternalReflectionAmount));
    return found || missing == MissingCoatTexture::Null ? found
                                                        : makeDefaultResource(P::InternalReflectionAmount);
}

// Transmission colour and specular lobes can be null even so, where spec_ has no such parameter.
// Normal and ior fall back to defaults.
CoatTextureSet CoatingLayer::getTextures() const
{
    constexpr auto kDefault = MissingCoatTexture::Default;
    return {getNormalTexture(kDefault), getIorTexture(kDefault), getTransmissionColorTexture(kDefault),
            getSpecularLobeTexture(kDefault)};
}

// A texture that varies is reduced to its mean. Asking for the default keeps the pointer from
// being null.
float CoatingLayer::getIor() const
{
    return getIorTexture(MissingCoatTexture::Default)->meanValue();
}

// A texture that is (0, 0, 1) throughout doesn't count as a map. The comparison is exact, so a
// single texel with x = 0.001 is enough for true. Missing textures and those with fewer than three
// channels give false.
bool CoatingLayer::hasNormalMap() const
{
    const ResourcePointer normal = getNormalTexture(MissingCoatTexture::Null);
    const items::TexturePointer texture = normal ? normal->loadTexture({}) : nullptr;
    if (!texture || texture->channels() < 3)
        return false;
    for (const float* texel = texture->data(); texel != texture->dataEnd(); texel += texture->channels())
        if (texel[0] != 0.0f || texel[1] != 0.0f || texel[2] != 1.0f)
            return true;
    return false;
}

// The result is normalised because a blend of unit vectors is shorter than 1: halfway between
// (0.6, 0, 0.8) and (-0.6, 0, 0.8) lies (0, 0, 0.8).
Vector3 CoatingLayer::sampleCoatNormal(double u, double v) const
{
    std::array<float, 3> normal{0.0f, 0.0f, 1.0f};
    getNormalTexture(MissingCoatTexture::Default)->sampleAt(normal, {u, v, 0}, {}, true);
    return normalizeVector3({normal[0], normal[1], normal[2]});
}

// A size set for the cache goes before the coat's own, and without either the size is a default
// one. getPixelSize keeps the same order.
items::SizeMM CoatingLayer::getSizeMM() const
{
    const auto& target = textureCache_.settings().sizeMM;
    return target ? *target : item_ ? item_->getSizeMM() : items::SizeMM{};
}

items::PixelSize CoatingLayer::getPixelSize() const
{
    const auto& target = textureCache_.settings().pixelSize;
    return target ? *target : item_ ? item_->getPixelSize() : items::PixelSize{};
}

// Has to run after the lobe texture is set or replaced. More than one channel means anisotropic,
// and each plane is a lobe: two planes of two channels give Anisotropic = true and NumLobes = 2.
// Without a texture the model counts as one isotropic lobe.
void CoatingLayer::writeReflectionModelSpec(ZelRepresentationItem& specular) const
{
    const ZelResourceItem* lobes = specular.getKeyedChild(P::SpecularLobes);
    const ResourcePointer lobe = lobes ? lobes->getResource() : nullptr;
    setWord(specular, "Model", spec_.reflectionModel);
    setWord(specular, "Variant", spec_.reflectionVariant);
    specular.parameters["Fresnel"] = true;
    setWord(specular, "FresnelVariant", spec_.fresnelVariant);
    specular.parameters["Normalized"] = true;
    specular.parameters["Anisotropic"] = lobe && lobe->getNumChannels() > 1;
    specular.parameters["NumLobes"] = lobe ? static_cast<int32_t>(lobe->planes.size()) : 1;
    specular.version = kCoatVersion;
}

void CoatingLayer::writeTransmissionModelSpec(ZelRepresentationItem& transmission) const
{
    setWord(transmission, "TransmissionModel", spec_.transmissionModel);
    setWord(transmission, "TransmissionVariant", spec_.transmissionVariant);
    setWord(transmission, "FresnelVariant", spec_.fresnelVariant);
    // The geometry term goes with GGX alone. Erasing it otherwise keeps a model that had one from
    // contradicting its new type.
    if (spec_.transmissionModel == TransmissionModelType::GGX)
        setWord<base::SpecularModelVariant>(transmission, "GeometryTerm",
                                            base::SpecularModelVariant::Ross2005);
    else
        transmission.parameters.erase("GeometryTerm");
    transmission.version = kCoatVersion;
}

// The counterpart of loadFilter. It writes no Fresnel variant, as loadFilter takes SimpleFresnel
// for granted, and nothing of the reflection, for which a filter has no words. NonRefractiveDirac
// asks for version 1.3.0, the other models for 1.1.0.
void CoatingLayer::writeClearCoatFilterSpec(ZelRepresentationItem& filter) const
{
    setWord(filter, "TransmissionModel", spec_.transmissionModel);
    setWord(filter, "TransmissionVariant", spec_.transmissionVariant);
    const bool bendsNoLight = spec_.transmissionModel == TransmissionModelType::NonRefractiveDirac;
    filter.version = bendsNoLight ? container::Version{1, 3, 0} : container::Version{1, 1, 0};
}

// Tests the item and not the specification, which may be left over from a coat that failed to
// load.
std::shared_ptr<const ClearCoatTransmissionModel> createLayerTransmissionModel(const CoatingLayer& layer)
{
    return layer.item() ? createClearCoatTransmissionModel(layer.spec().transmissionModel,
                                                           layer.spec().transmissionVariant)
                        : nullptr;
}

} // namespace zel::brdf
