/*
 * Maps models, variants and options to the lowest format version that can hold them. Each rule
 * starts from what the model itself needs and takes the maximum with what its options need, or
 * returns `kUnsupportedVersion` for combinations it doesn't list. That value is higher than the
 * other versions here, so it survives every later maximum, and callers can combine results in any
 * order.
 */
#include "items/format_version_rules.h"

#include <algorithm>

#include "nodes/model_classes.h"

namespace zel::items {

using base::FresnelVariant;
using base::SpecularModelType;
using base::SpecularModelVariant;
using base::TransmissionModelType;
using base::TransmissionModelVariant;
using container::Version;
using Class = RepresentationClass;

namespace {

// Indexed by feature number, so the order matters: an entry put in the middle would shift the
// versions of those after it. `SimpleClearCoat`, for instance, is 4 and finds 1.3.0, and
// `Dspbr2020xClearCoat` is 14 and finds 1.7.1. The last four entries equal `kUnsupportedVersion`.
constexpr Version kFeatureVersions[] = {
    {1, 1, 0}, {1, 1, 0}, {1, 1, 0}, {1, 2, 0},   {1, 3, 0},   {1, 4, 0},   {1, 4, 0},
    {1, 5, 0}, {1, 5, 1}, {1, 6, 0}, {1, 6, 1},   {1, 7, 0},   {1, 7, 0},   {1, 7, 0},
    {1, 7, 1}, {1, 8, 0}, {1, 8, 0}, {1, 8, 0},   {1, 8, 0},   {1, 8, 0},   {1, 8, 0},
    {1, 8, 0}, {1, 8, 0}, {1, 9, 0}, {1, 100, 0}, {1, 100, 0}, {1, 100, 0}, {1, 100, 0},
};

// The features that models and resources ask for.
enum Feature : uint32_t {
    RefractiveClearCoat = 1,
    SimpleClearCoat = 4,
    SpectralData = 10,
    Ross2005 = 13,
    Dspbr2020xClearCoat = 14,
    LightPassingThrough = 20,
    SpectralCarPaint = 22,
    SeveralGgxLobes = 26,
    LaterSpecularModel = 27,
};

/// A word that only a later library knows.
template <class Word>
bool isFromLaterFormat(Word word)
{
    return !word.empty() && !word.isListed();
}

/// A model that files don't hold needs no more than what it stands for.
Version firstVersionWith(SpecularModelType type)
{
    // Without an entry in the table, 1.0.0 is the neutral value: it never raises a maximum.
    const auto* model = nodes::findModelClass(nodes::kSpecularModelClasses, type.value());
    return model ? model->firstVersion : Version{1, 0, 0};
}

/// Variants that are as old as their model need no more than it.
Version firstVersionWith(SpecularModelVariant variant)
{
    static_assert(SpecularModelVariant::count == 11, "a new variant has to require its format version here");
    return variant == SpecularModelVariant::Ross2005 ? minimumVersionForFeature(Ross2005) : Version{1, 0, 0};
}

// `forSchlick1994` is passed in because the plain term came at different times for different
// representations. An empty variant counts like `SimpleFresnel`, and one that isn't handled here
// is unsupported.
Version fresnelMinimumVersion(FresnelVariant variant, const Version& forSchlick1994)
{
    if (variant.empty())
        return {1, 8, 0};
    switch (variant.value()) {
    case FresnelVariant::Schlick1994:
        return forSchlick1994;
    case FresnelVariant::Schlick1994Colored:
        return {1, 7, 0};
    case FresnelVariant::SimpleFresnel:
        return {1, 8, 0};
    default:
        return kUnsupportedVersion;
    }
}

} // namespace

// Numbers beyond the table give 1.0.0 and so demand nothing, rather than being refused.
Version minimumVersionForFeature(uint32_t feature)
{
    return feature < std::size(kFeatureVersions) ? kFeatureVersions[feature] : Version{1, 0, 0};
}

// An SVBRDF with variant `Ross2005` starts at 1.7.0 or at its model's first version, if that is
// higher. A `SimpleFresnel` term raises 1.7.0 to 1.8.0, while `Schlick1994` would leave it there.
Version specularMinimumVersion(Class representationClass, SpecularModelType type,
                               SpecularModelVariant variant, bool fresnel, FresnelVariant fresnelVariant,
                               uint64_t numLobes)
{
    const bool isCarPaint = representationClass == Class::CarPaint || representationClass == Class::CarPaint2;
    Version version = std::max(firstVersionWith(type), firstVersionWith(variant));
    const auto require = [&](Feature feature) {
        version = std::max(version, minimumVersionForFeature(feature));
    };
    // Words that aren't listed have no version of their own and would otherwise pass as 1.0.0.
    if (isFromLaterFormat(type) || isFromLaterFormat(variant))
        require(LaterSpecularModel);
    // Car paints may have several lobes without needing a later version. For others, both features
    // lead to 1.100.0, so a second lobe makes the model unsupported whatever its type.
    if (numLobes >= 2 && !isCarPaint)
        require(type == SpecularModelType::GGX ? SeveralGgxLobes : LaterSpecularModel);
    return fresnel ? std::max(version, fresnelMinimumVersion(fresnelVariant, {1, isCarPaint ? 0 : 1, 0}))
                   : version;
}

Version specularItemVersion(const SpecularModel& model)
{
    Version version = firstVersionWith(model.type);
    // Only the coloured term is told apart; the others count as 1.1.0, even those that
    // `specularStorageVersion` refuses.
    if (model.hasFresnel)
        version =
            std::max(version, model.fresnelVariant == FresnelVariant::Schlick1994Colored ? Version{1, 7, 0}
                                                                                         : Version{1, 1, 0});
    if (model.type != SpecularModelType::Gaussian2) // whose variant is that of the model it stands in for
        version = std::max(version, firstVersionWith(model.variant));
    // Can replace the version found so far instead of raising it, because this feature's 1.100.0
    // is above what the steps before it yield.
    return model.type == SpecularModelType::GGX && model.numLobes > 1
               ? minimumVersionForFeature(SeveralGgxLobes)
               : version;
}

Version specularStorageVersion(const SpecularModel& model)
{
    // A model without a Fresnel term passes whatever its variant field says. Several GGX lobes
    // pass this test, too, but `specularItemVersion` then returns 1.100.0, which is the same as
    // unsupported.
    const bool isStored = (model.type == SpecularModelType::Ward || model.type == SpecularModelType::GGX) &&
                          (!model.hasFresnel || model.fresnelVariant == FresnelVariant::Schlick1994 ||
                           model.fresnelVariant == FresnelVariant::Schlick1994Colored);
    return isStored ? specularItemVersion(model) : kUnsupportedVersion;
}

// Supported combinations all give 1.8.0, so the parameters decide only between that and
// unsupported. The geometry term matters for GGX alone.
Version transmissionMinimumVersion(TransmissionModelType type, TransmissionModelVariant variant,
                                   FresnelVariant fresnelVariant, SpecularModelVariant geometryTerm)
{
    const bool hasSimpleFresnel = fresnelVariant.empty() || fresnelVariant == FresnelVariant::SimpleFresnel;
    const Version version = minimumVersionForFeature(LightPassingThrough);
    // No listed Fresnel variant needs more than 1.8.0 here, so the maximum changes the result only
    // when the variant is unsupported.
    if (type == TransmissionModelType::NonRefractiveDirac &&
        (variant.empty() || variant == TransmissionModelVariant::DSPBR2020x))
        return std::max(version, fresnelMinimumVersion(fresnelVariant, {1, 1, 0}));
    if (type == TransmissionModelType::GGX && variant.empty() && hasSimpleFresnel &&
        (geometryTerm.empty() || geometryTerm == SpecularModelVariant::Ross2005))
        return version;
    if (type == TransmissionModelType::RefractiveDirac && variant.empty() && hasSimpleFresnel)
        return version;
    return kUnsupportedVersion;
}

// The base layer is looked at first, as the same coat has different versions on different ones. An
// uncompressed refractive coat is 1.0.0 on `CarPaint`, but 1.1.0 on `Volumetric` and on the rest.
Version clearCoatMinimumVersion(TransmissionModelType type, TransmissionModelVariant variant,
                                Class representationClass)
{
    const bool isRefractive = type == TransmissionModelType::RefractiveDirac;
    const bool isUncompressed = variant == TransmissionModelVariant::NoSolidAngleCompression;
    if (representationClass == Class::CarPaint && isRefractive && (variant.empty() || isUncompressed))
        return {1, 0, 0};
    if (representationClass == Class::Volumetric && isRefractive && (variant.empty() || isUncompressed))
        return minimumVersionForFeature(RefractiveClearCoat);
    // Ends the matter for these two classes: without it, their non-refractive coats would fall
    // through to the general rules and be accepted.
    if (representationClass == Class::CarPaint || representationClass == Class::Volumetric)
        return kUnsupportedVersion;
    // Here a refractive coat has to name its variant; an empty one, which the two classes above
    // allow, ends up unsupported.
    if (isRefractive && isUncompressed)
        return minimumVersionForFeature(RefractiveClearCoat);
    if (type == TransmissionModelType::NonRefractiveDirac && variant.empty())
        return minimumVersionForFeature(SimpleClearCoat);
    if (type == TransmissionModelType::NonRefractiveDirac && variant == TransmissionModelVariant::DSPBR2020x)
        return minimumVersionForFeature(Dspbr2020xClearCoat);
    return kUnsupportedVersion;
}

Version sheenMinimumVersion(base::SheenModelType type, base::SheenModelVariant variant)
{
    return type == base::SheenModelType::Charlie && variant == base::SheenModelVariant::Estevez2017
               ? Version{1, 9, 0}
               : kUnsupportedVersion;
}

Version volumetricMinimumVersion(base::PhaseFunctionType phaseFunction, bool refracts)
{
    // An empty phase function is accepted like Henyey-Greenstein.
    if (!phaseFunction.empty() && phaseFunction != base::PhaseFunctionType::HenyeyGreenstein)
        return kUnsupportedVersion;
    return {1, refracts ? 8 : 6, 0};
}

Version tabulatedMinimumVersion(base::BtfParameterization parameterization)
{
    return {1, parameterization == base::BtfParameterization::ThetaFI ? 2 : 0, 0};
}

Version operatorMinimumVersion(RepresentationKind kind, Class representationClass)
{
    switch (kind) {
    case RepresentationKind::CarPaint:
    case RepresentationKind::Svbrdf:
        return {1, 0, 0};
    case RepresentationKind::AdditionOperator:
    case RepresentationKind::MultiplicationOperator:
        // Only `CarPaint` had these operators from the start; `CarPaint2` gets 1.1.0 like the
        // others.
        return {1, representationClass == Class::CarPaint ? 0 : 1, 0};
    case RepresentationKind::LayeringOperator:
        return {1, 8, 0};
    default:
        return {1, 1, 0};
    }
}

Version spectralDataMinimumVersion(Class representationClass)
{
    // Gives 1.8.0 for `CarPaint2` and 1.6.1 for the others.
    return minimumVersionForFeature(representationClass == Class::CarPaint2 ? SpectralCarPaint
                                                                            : SpectralData);
}

} // namespace zel::items
