/*
 * Sorts representations into the compatibility profiles that hosts can be told of, each with a
 * version. Nodes and items run through the same templates: classify() checks the format version,
 * then finds the clear coat, and only then the profile, since the coat limits which profiles are
 * possible. Layered representations get a profile for each of two layers, and the pair has to fit
 * together. Whatever matches no profile ends as an empty record, not as an error.
 */
#include "items/compatibility_profiles.h"

#include <algorithm>

#include "items/format_version_rules.h"
#include "items/profile_versions.h"

namespace zel::items {

using base::TransmissionModelType;
using base::TransmissionModelVariant;
using container::ZelRepresentationNode;
using nodes::getRepresentationClass;
using Class = RepresentationClass;
using Coat = base::ClearCoatCompatibilityProfile;
using Kind = RepresentationKind;
using Profile = base::CompatibilityProfile;

namespace {

// The two overloads give the templates below one name to call for nodes and items alike.
bool isVersionSupported(const ZelRepresentationNode& node)
{
    return isRepresentationVersionSupported(node);
}
bool isVersionSupported(const ZelRepresentationItem& item)
{
    return item.isVersionSupported();
}

/// Empty for coats that no renderer can be asked for, and for several.
template <class Representation>
Coat getClearCoatProfile(const RepresentationParts<Representation>& parts)
{
    // None and an empty result must stay apart: None means that there is no coat and lets
    // classification go on, while an empty one rules out every profile.
    if (!parts.has(Kind::ClearCoatFilter))
        return Coat::None;
    auto* filter = parts.findSingle(Kind::ClearCoatFilter);
    if (!filter)
        return {};
    const ClearCoat coat = describeClearCoat(*filter);
    const bool isUncompressed = coat.variant == TransmissionModelVariant::NoSolidAngleCompression;
    const Class ofWhole = getRepresentationClass(parts.whole(), true);
    // These two classes accept a coat without a variant or with NoSolidAngleCompression, and
    // refraction alone then chooses between the two results. A DSPBR2020x coat gives an empty one.
    if (ofWhole == Class::CarPaint || ofWhole == Class::Volumetric)
        return !coat.variant.empty() && !isUncompressed ? Coat()
               : coat.refracts                          ? Coat::Refract
                                                        : Coat::NoRefract;
    // For the other classes the variant counts as well. A refracting coat has to be uncompressed,
    // so one without a variant is refused here, though it gives Refract for the classes above.
    if (coat.refracts)
        return isUncompressed ? Coat::Refract : Coat();
    // Only coats that don't refract get this far. An uncompressed one matches neither case and
    // comes out empty.
    return coat.variant.empty()                                   ? Coat::NoRefract
           : coat.variant == TransmissionModelVariant::DSPBR2020x ? Coat::SimpleNoRefract
                                                                  : Coat();
}

template <class Representation>
Profile findSvbrdfProfile(const RepresentationParts<Representation>& parts)
{
    auto* specular = parts.findSingle(Kind::SpecularModel);
    // No single specular model leaves the type empty, which matches neither comparison and so
    // gives no profile.
    const auto type = specular ? typeOfSpecularModel(*specular) : base::SpecularModelType();
    return type == base::SpecularModelType::Ward  ? Profile::SvbrdfWard
           : type == base::SpecularModelType::GGX ? Profile::SvbrdfGgx
                                                  : Profile();
}

template <class Representation>
Profile findSvbsdfProfile(const RepresentationParts<Representation>& parts)
{
    auto* found = parts.findSingle(Kind::TransmissionModel);
    if (!found)
        return {};
    const TransmissionModel model = describeTransmissionModel(*found);
    if (model.variant == TransmissionModelVariant::DSPBR2020x)
        return model.type == TransmissionModelType::NonRefractiveDirac
                   ? Profile::SvbsdfGgxDiracSimpleNoRefract
                   : Profile();
    // The switch below looks at the type alone. Without this test a GGX model with some other
    // variant would pass for plain SvbsdfGgx.
    if (!model.variant.empty())
        return {};
    switch (model.type.value()) {
    case TransmissionModelType::GGX:
        return Profile::SvbsdfGgx;
    case TransmissionModelType::RefractiveDirac:
        return Profile::SvbsdfGgxDirac;
    case TransmissionModelType::NonRefractiveDirac:
        return Profile::SvbsdfGgxDiracNoRefract;
    default:
        return {};
    }
}

/// The profile that the class and models stand for, when such a representation may have the coat.
template <class Representation>
Profile findProfile(const RepresentationParts<Representation>& parts, Coat clearCoat)
{
    // The coat is never empty here, as classifySingleLayer() has returned by then. Svbrdf takes
    // any coat, CarPaint2 any but SimpleNoRefract, and Volumetric only Refract or none.
    switch (getRepresentationClass(parts.whole(), true).value()) {
    case Class::Svbrdf:
        return findSvbrdfProfile(parts);
    case Class::EnergyPreservingSvbrdf:
        return Profile::EpSvbrdfGgx;
    case Class::Svbsdf:
        return clearCoat == Coat::None ? findSvbsdfProfile(parts) : Profile();
    case Class::CarPaint2:
        return clearCoat == Coat::SimpleNoRefract ? Profile() : Profile::CarPaint2;
    case Class::FactorizedBtf:
        return clearCoat == Coat::None ? Profile::Btf : Profile();
    case Class::Volumetric:
        return clearCoat == Coat::None || clearCoat == Coat::Refract ? Profile::Volumetric : Profile();
    default:
        return {};
    }
}

template <class Representation>
LayerProfile classifySingleLayer(const RepresentationParts<Representation>& parts, Coat clearCoat)
{
    if (clearCoat.empty())
        return {};
    const Profile profile = findProfile(parts, clearCoat);
    const int32_t version = getProfileVersion(profile, parts, clearCoat);
    // Version 0 means that the profile doesn't apply after all. The profile is dropped with it, so
    // no result pairs a profile with version 0.
    return version == 0 ? LayerProfile() : LayerProfile{profile, version};
}

/// Of a coat and a base layer. Empty for other numbers of layers, and when one is missing or has a filter of
/// its own.
template <class Representation>
std::vector<LayerProfile> classifyLayers(const RepresentationParts<Representation>& parts)
{
    auto* layering = parts.findSingle(Kind::LayeringOperator);
    const auto layers = layering ? listLayers(*layering) : std::vector<Representation*>();
    // The order counts: classify() takes the first layer for the coat and the last for the base.
    if (layers.size() != 2)
        return {};
    std::vector<LayerProfile> profiles;
    for (Representation* layer : layers) {
        if (!layer)
            return {};
        const RepresentationParts<Representation> ofLayer(*layer);
        if (ofLayer.has(Kind::TransparencyFilter) || ofLayer.has(Kind::DisplacementFilter))
            return {};
        // A layer that can't be classified still adds an empty entry, so the list keeps its two
        // positions. canLayer() then turns the pair down.
        profiles.push_back(isVersionSupported(*layer) ? classifySingleLayer(ofLayer, Coat::None)
                                                      : LayerProfile());
    }
    return profiles;
}

/// Straight transmission fits over what reflects, scattered transmission over a volume.
bool canLayer(Profile coat, Profile base)
{
    // SvbsdfGgx over Volumetric is accepted, for instance, but SvbsdfGgx over SvbrdfGgx isn't. An
    // empty profile on either side fails too.
    switch (coat.value()) {
    case Profile::SvbsdfGgxDirac:
    case Profile::SvbsdfGgxDiracNoRefract:
    case Profile::SvbsdfGgxDiracSimpleNoRefract:
        return base == Profile::SvbrdfWard || base == Profile::SvbrdfGgx || base == Profile::EpSvbrdfGgx;
    case Profile::SvbsdfGgx:
        return base == Profile::Volumetric;
    default:
        return false;
    }
}

template <class Representation>
CompatibilityProfileRecord classify(Representation& representation)
{
    if (!isVersionSupported(representation))
        return {};
    const RepresentationParts<Representation> parts(representation);
    const Coat clearCoat = getClearCoatProfile(parts);
    if (getRepresentationClass(representation, true) != Class::TransmissiveLayered) {
        const LayerProfile own = classifySingleLayer(parts, clearCoat);
        // The coat is kept only beside a profile, so readers of a record need to test just the
        // profile.
        return {own, own.profile.empty() ? Coat() : clearCoat, {}};
    }
    // A layered representation can't have a further coat over the whole, nor one that failed to
    // classify.
    if (clearCoat != Coat::None)
        return {};
    auto layers = classifyLayers(parts);
    if (layers.empty() || !canLayer(layers.front().profile, layers.back().profile))
        return {};
    // The 1 is the version of the layering itself; the layers carry their own versions in the
    // list.
    return {{Profile::Layering, 1}, clearCoat, std::move(layers)};
}

// Indexed by the value of the profile, so the order must follow the enumeration. The assertion
// below checks only the number of entries and wouldn't notice two that are swapped.
constexpr const wchar_t* kDisplayNames[] = {
    L"Svbrdf [Ward]", L"Svbrdf [GGX]", L"EP-Svbrdf [GGX]", L"CarPaint2",    L"BTF", L"Translucent",
    L"Svbsdf [GGX]",  L"Svbsdf [GGX]", L"Svbsdf [GGX]",    L"Svbsdf [GGX]", L""};
static_assert(std::size(kDisplayNames) == Profile::count);

} // namespace

CompatibilityProfileRecord getRepresentationNodeInfo(const ZelRepresentationNode& node)
{
    // The lambda runs classify() on the node when remember() needs the record. Items have no such
    // step and are classified on every call.
    return node.remember<CompatibilityProfileRecord>([&] { return classify(node); });
}

CompatibilityProfileRecord getRepresentationItemInfo(ZelRepresentationItem& item)
{
    return classify(item);
}

std::wstring getProfileDisplayName(Profile profile)
{
    // The test keeps values that aren't listed from indexing past the table.
    return profile.isListed() ? kDisplayNames[profile.value()] : L"";
}

std::wstring getRepresentationDescription(const CompatibilityProfileRecord& record)
{
    if (record.profile != Profile::Layering)
        return getProfileDisplayName(record.profile);
    // Both names are needed for the long form, such as "Layered (Svbsdf [GGX] | Svbrdf [GGX])",
    // with the coat first. Any other number of layers gives the short one.
    if (record.layers.size() != 2)
        return L"Layered";
    return L"Layered (" + getProfileDisplayName(record.layers.front().profile) + L" | " +
           getProfileDisplayName(record.layers.back().profile) + L")";
}

} // namespace zel::items
