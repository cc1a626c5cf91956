/*
 * Computes the lowest format version that can hold an item tree, from the items alone.
 * `computeMinimumItemVersion` walks the tree and takes the maximum of what each item, its children
 * and its spectral resources need. `ownVersion` picks the rule for the item's kind and feeds it
 * the words stored in the parameters, where an absent one reads as an empty word.
 */
#include <algorithm>

#include "items/format_version_rules.h"
#include "items/layers.h"

namespace zel::items {

using container::Version;
using Kind = RepresentationKind;

namespace {

// The class comes from the root of the tree, so a part must be in its place when this is asked;
// the same part can need another version elsewhere.
RepresentationClass baseLayerClass(ZelRepresentationItem& part)
{
    return getBaseLayerRepresentationClass(getRootRepresentationItem(&part));
}

Version specularItemMinimumVersion(const ZelRepresentationItem& model)
{
    // The external variant takes precedence over `FresnelVariant` when it is set. A missing lobe
    // count is taken as one.
    const auto external = readWord<base::FresnelVariant>(model, "FresnelVariantExternal");
    return specularMinimumVersion(
        getRepresentationClass(model, true), readWord<base::SpecularModelType>(model, "Model"),
        readWord<base::SpecularModelVariant>(model, "Variant"), getBoolParameter(model, "Fresnel"),
        external.empty() ? readWord<base::FresnelVariant>(model, "FresnelVariant") : external,
        getIntParameterOr(model, "NumLobes", 1));
}

Version transmissionItemMinimumVersion(const ZelRepresentationItem& model)
{
    return transmissionMinimumVersion(readWord<base::TransmissionModelType>(model, "TransmissionModel"),
                                      readWord<base::TransmissionModelVariant>(model, "TransmissionVariant"),
                                      readWord<base::FresnelVariant>(model, "FresnelVariant"),
                                      readWord<base::SpecularModelVariant>(model, "GeometryTerm"));
}

/// What the item itself needs, without what is below it.
Version ownVersion(ZelRepresentationItem& item)
{
    switch (item.kind) {
    case Kind::CarPaint:
    case Kind::Svbrdf:
    case Kind::AdditionOperator:
    case Kind::MultiplicationOperator:
    case Kind::SubtractionOperator:
    case Kind::DivisionOperator:
    case Kind::LayeringOperator:
        return operatorMinimumVersion(item.kind, getBaseLayerRepresentationClass(&item));
    case Kind::DiffuseModel: {
        const auto model = readWord<base::DiffuseModelType>(item, "Model");
        // A model without a name counts as Lambert.
        return model.empty() || model == base::DiffuseModelType::Lambert ? Version{1, 0, 0}
                                                                         : kUnsupportedVersion;
    }
    case Kind::SpecularModel:
        return specularItemMinimumVersion(item);
    case Kind::TransmissionModel:
        return transmissionItemMinimumVersion(item);
    case Kind::SheenModel:
        return sheenMinimumVersion(readWord<base::SheenModelType>(item, "Model"),
                                   readWord<base::SheenModelVariant>(item, "Variant"));
    case Kind::TabulatedBrdf:
        return tabulatedMinimumVersion(readWord<base::BtfParameterization>(item, "Type"));
    case Kind::Volumetric:
        // The rule also gets the `VolumeIor` item, which is null when the volume has none.
        return volumetricMinimumVersion(readWord<base::PhaseFunctionType>(item, "PhaseFunction"),
                                        item.getKeyedChild(RepresentationParameter::VolumeIor));
    case Kind::ClearCoatFilter:
        return clearCoatMinimumVersion(readWord<base::TransmissionModelType>(item, "TransmissionModel"),
                                       readWord<base::TransmissionModelVariant>(item, "TransmissionVariant"),
                                       baseLayerClass(item));
    case Kind::TransparencyFilter:
    case Kind::DisplacementFilter:
        return kFilterVersion;
    // This covers the layered item alone; its layers add their own versions in
    // `computeMinimumItemVersion`.
    case Kind::Layered:
    case Kind::FullMatrixFactorization:
    case Kind::PerViewFactorization:
        return {1, 0, 0};
    case Kind::FlakesBtf:
        return {1, 2, 0};
    case Kind::DiffuseCompensationModel:
    case Kind::SpecularCompensationModel:
        return {1, 7, 0};
    case Kind::SheenCompensationModel:
        return {1, 9, 0};
    // Kinds without a rule end here, among them `Other`, which the reader gives to nodes that it
    // couldn't read fully.
    default:
        return kUnsupportedVersion;
    }
}

} // namespace

Version computeMinimumItemVersion(ZelRepresentationItem& item)
{
    // The highest need wins: an item that needs 1.0.0 with a child that needs 1.7.0 gives 1.7.0.
    Version version = ownVersion(item);
    for (const auto& child : item.children()) {
        // An item for a layer in another material only names it, and knows its version.
        const bool isElsewhere = item.kind == Kind::Layered && child->getNumChildren() == 0;
        // Recursing into such a layer would judge an item that lacks its parameters, so the
        // version stored by the reader is used. A layer with children of its own is computed like
        // other items.
        version = std::max(version, isElsewhere ? child->version : computeMinimumItemVersion(*child));
    }
    // Resources matter only if they hold spectral colours; the version for those depends on the
    // class of the root.
    for (const auto& [parameter, resource] : item.keyedChildren())
        if (resource->hasSpectralColorResource())
            version = std::max(version, spectralDataMinimumVersion(baseLayerClass(item)));
    return version;
}

} // namespace zel::items
