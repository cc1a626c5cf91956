/*
 * Answers what a loaded SVBRDF holds and which format version it needs, and keeps the coat and
 * reflectance model objects in step with their descriptions. Coat queries combine three sources:
 * the flag set by setClearcoatFilter(), the material's own clear-coat textures in `parameters`,
 * and the layer's textures in `coatParameters`. The setters create model objects first and then
 * record the description, so later queries can ask either one. requiredItemVersion() draws on
 * these queries and takes the highest version that any part asks for.
 */
#include "decode/svbrdf/svbrdf.h"

#include <algorithm>
#include <stdexcept>

#include "brdf/brdf_model_factory.h"
#include "decode/svbrdf/brdf_model_info_reading.h"
#include "items/format_version_rules.h"

namespace zel::decode {

using base::FresnelVariant;
using base::TransmissionModelType;
using base::TransmissionModelVariant;
using container::Version;
using items::kUnsupportedVersion;
using P = RepresentationParameter;

Svbrdf::Svbrdf()
    : coatingSpec_{TransmissionModelType::RefractiveDirac,
                   TransmissionModelVariant::NoSolidAngleCompression,
                   {},
                   {},
                   FresnelVariant::SimpleFresnel},
      colorSpec_(color::defaultSrgbColorSpec())
{
    // Creates both coat models even though there is no coat yet, because coatReflection() and
    // coatTransmission() dereference them without a test. The call also sets the flag, so the flag
    // has to be reset after it.
    setClearcoatFilter(coatingSpec_);
    hasClearcoatFilter_ = false;
}

void Svbrdf::setBrdfModelInfo(const brdf::BrdfModelInfo& info)
{
    // Equal descriptions are not enough: before the first model exists, a description equal to the
    // default one must still create it.
    if (model_ && info == modelInfo_)
        return;
    // If creation throws, neither member has changed, so model and description still belong
    // together.
    model_ = brdf::createBrdfModelFromInfo(info);
    modelInfo_ = info;
}

void Svbrdf::setClearcoatFilter(const brdf::CoatingSpec& spec, bool keepsItem)
{
    coatTransmission_ =
        brdf::createClearCoatTransmissionModel(spec.transmissionModel, spec.transmissionVariant);
    coatReflection_ = brdf::createClearCoatReflectionModel(spec.reflectionModel, spec.reflectionVariant,
                                                           spec.fresnelVariant);
    coatingSpec_ = spec;
    hasClearcoatFilter_ = true;
    // Comes last, so that the rebuilt item is made from the new specification, models and flag.
    if (!keepsItem)
        rebuildItem();
}

void Svbrdf::readClearcoatFilter(const items::ZelRepresentationItem& filter, bool keepsItem)
{
    // Tested before anything is assigned, so a refused item leaves the present coat untouched.
    if (filter.kind != items::RepresentationKind::ClearCoatFilter)
        throw std::runtime_error("Invalid RepresentationItemType - expected FILTER_CLEARCOAT");
    // A filter names no reflection model. It stays empty, which makes hasInternalReflection()
    // false for such a coat.
    setClearcoatFilter({TransmissionModelType(getStringParameterOr(filter, "TransmissionModel")),
                        TransmissionModelVariant(getStringParameterOr(filter, "TransmissionVariant")),
                        {},
                        {},
                        FresnelVariant::SimpleFresnel},
                       keepsItem);
}

ResourcePointer Svbrdf::getFresnelResource() const
{
    if (!modelInfo_.hasFresnel || modelInfo_.fresnelVariant == FresnelVariant::Schlick1994ColoredNoSeparateF0)
        return nullptr;
    return parameters[modelInfo_.fresnelVariant.empty() ? P::SpecularIor : P::SpecularFresnel];
}

bool Svbrdf::hasClearcoat() const
{
    const auto isInCoat = [this](P parameter) { return coatParameters[parameter] != nullptr; };
    return hasClearcoatFilter_ || parameters[P::ClearCoatIor] || parameters[P::ClearCoatNormal] ||
           std::ranges::any_of(std::array{P::TransmissionIor, P::SpecularIor, P::TransmissionNormal,
                                          P::SpecularNormal, P::TransmissionColor,
                                          P::InternalReflectionAmount, P::SpecularLobes},
                               isInCoat);
}

bool Svbrdf::hasSpecularLobe() const
{
    // Both are needed: a rough model without a lobe texture does not count, nor does a texture
    // beside a model that is not rough.
    return coatReflection_->isRough() && coatParameters[P::SpecularLobes];
}

bool Svbrdf::hasTransmissionColor() const
{
    return coatTransmission_->hasTransmissionColor() && coatParameters[P::TransmissionColor];
}

bool Svbrdf::hasInternalReflection() const
{
    return hasClearcoat() && !coatingSpec_.reflectionModel.empty() &&
           coatingSpec_.transmissionVariant != TransmissionModelVariant::DSPBR2020x &&
           coatingSpec_.transmissionModel != TransmissionModelType::GGX;
}

static ResourcePointer firstOf(std::initializer_list<ResourcePointer> resources)
{
    // The order of the list is the order of preference. The result is copied out because the list
    // ends with the caller's expression.
    const auto* found =
        std::ranges::find_if(resources, [](const auto& resource) { return resource != nullptr; });
    return found == resources.end() ? nullptr : *found;
}

ResourcePointer Svbrdf::getCoatNormalResource() const
{
    // The material's own texture wins over those of a layer. Loading a layer over a coated base
    // therefore has to empty the base's entry first.
    return firstOf({parameters[P::ClearCoatNormal], coatParameters[P::TransmissionNormal],
                    coatParameters[P::SpecularNormal]});
}

ResourcePointer Svbrdf::getCoatIorResource() const
{
    return firstOf(
        {parameters[P::ClearCoatIor], coatParameters[P::TransmissionIor], coatParameters[P::SpecularIor]});
}

bool Svbrdf::hasCoatingWithDiracReflection() const
{
    // A rough model whose lobe texture does not differ from 0 counts as a mirror too.
    // hasSpecularLobe() comes first because it ensures that the texture is there to be asked.
    return hasClearcoat() && !(hasSpecularLobe() && coatParameters[P::SpecularLobes]->differsFrom(0.0f));
}

uint64_t Svbrdf::getParameterChannelCount(P parameter) const
{
    return model_ ? model_->getParameterChannelCount(parameter) : base::parameterChannelCount(parameter);
}

items::PixelSize Svbrdf::getPixelSize() const
{
    items::PixelSize largest;
    for (const ParameterTable* table : {&parameters, &coatParameters})
        for (const ResourcePointer& resource : *table)
            if (resource) {
                const items::PixelSize size = resource->getPixelSize();
                // Width and height are maximised separately: 1024 x 256 and 512 x 512 give 1024 x
                // 512, a size that neither resource has.
                largest = {std::max(largest.width, size.width), std::max(largest.height, size.height)};
            }
    return largest;
}

items::SizeMM Svbrdf::getSizeMM(bool withCoat) const
{
    items::SizeMM largest;
    // Leaving out the coat skips only the layer's table. A clear-coat filter's textures are in
    // `parameters` and still count.
    for (const ParameterTable* table : {&parameters, &coatParameters})
        for (const ResourcePointer& resource : *table)
            if (resource && (withCoat || table == &parameters))
                largest = {std::max(largest.width, resource->widthMM),
                           std::max(largest.height, resource->heightMM)};
    return largest;
}

namespace {

/// The first version in which a filter or a layer can hold the coat. Only a layer holds one that bends light
/// and compresses its solid angle.
Version coatVersion(const brdf::CoatingSpec& coat)
{
    return std::min(
        items::clearCoatMinimumVersion(coat.transmissionModel, coat.transmissionVariant,
                                       items::RepresentationClass::Svbrdf),
        items::transmissionMinimumVersion(coat.transmissionModel, coat.transmissionVariant, {}, {}));
}

} // namespace

Version Svbrdf::transmissionVersion() const
{
    return transmissionModel == TransmissionModelType::NonRefractiveDirac && transmissionVariant.empty()
               ? Version{1, 8, 0}
               : kUnsupportedVersion;
}

Version Svbrdf::requiredItemVersion(const brdf::BrdfModelInfo& info) const
{
    // Starts from what the specular model needs and only ever rises. With energy-compensated GGX
    // (1.7.0) and sheen (1.9.0), the result is at least 1.9.0.
    Version version = specularStorageVersion(describeSpecularModel(info));
    const auto raise = [&version](bool isPresent, const Version& needed) {
        if (isPresent)
            version = std::max(version, needed);
    };
    raise(parameters[P::TransparencyAlpha] || hasHeight(), {1, 4, 0});
    raise(parameters[P::TransmissionColor] != nullptr, transmissionVersion());
    raise(hasClearcoat(), coatVersion(coatingSpec_));
    raise(hasClearcoat() && (hasSpecularLobe() || hasTransmissionColor()), {1, 8, 0});
    raise(info.hasEnergyCompensation && info.model == base::SpecularModelType::GGX, {1, 7, 0});
    raise(info.hasSheen, {1, 9, 0});

    const auto raiseByColors = [&](const ResourcePointer& resource) {
        // A colour specification without a minimum version cannot be stored, so it raises the
        // result to kUnsupportedVersion.
        if (resource && resource->colorSpec())
            raise(true, resource->colorSpec()->getMinimumFormatVersion().value_or(kUnsupportedVersion));
    };
    std::ranges::for_each(parameters, raiseByColors);
    std::ranges::for_each(coatParameters, raiseByColors);
    // The tints lie outside both tables, so the loops above do not reach them.
    raiseByColors(diffuseColorFactor);
    raiseByColors(specularColorFactor);
    return version;
}

} // namespace zel::decode
