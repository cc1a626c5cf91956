#pragma once

#include <string>

#include "support/zel_file_builder.h"

namespace zel::test {

// Representations as files hold them, each of the plainest form that has a compatibility profile. They state
// version 1.9.0; what a test adds needs no other.

inline GroupBuilder addRepresentation(const GroupBuilder& parent, std::string_view name,
                                      std::string_view typeKey, std::string_view representationClass = "")
{
    const auto representation = parent.group(name, typeKey).set("Version", {1, 9, 0});
    return representationClass.empty() ? representation
                                       : representation.set("RepresentationClass", representationClass);
}

inline GroupBuilder addOperands(const GroupBuilder& representation)
{
    return representation.group("@Operands", "Enumeration<Representation>");
}

struct SpecularWords
{
    std::string_view typeKey, variant, fresnelVariant;
};
inline GroupBuilder addSpecularModel(const GroupBuilder& operands, std::string_view name, SpecularWords words)
{
    const auto model = addRepresentation(operands, name, words.typeKey).set("Fresnel", true);
    if (!words.variant.empty())
        model.set("Variant", words.variant);
    return model.set("FresnelVariant", words.fresnelVariant);
}

constexpr SpecularWords kWard{"WardSpecularModel", "", "Schlick1994"};
constexpr SpecularWords kGgx{"GGXSpecularModel", "", "Schlick1994"};
constexpr SpecularWords kEpGgx{"GGXSpecularModel", "Ross2005", "Schlick1994Colored"};
constexpr SpecularWords kBsdfGgx{"GGXSpecularModel", "Ross2005", "SimpleFresnel"};

/// "@Operands/0" is the diffuse model, "@Operands/1" the specular one.
inline GroupBuilder addSvbrdf(const GroupBuilder& parent, std::string_view name,
                              const SpecularWords& specular = kGgx)
{
    const auto svbrdf = addRepresentation(parent, name, "SummationOperator", "SVBRDF");
    const auto operands = addOperands(svbrdf);
    addRepresentation(operands, "0", "LambertDiffuseModel");
    addSpecularModel(operands, "1", specular);
    return svbrdf;
}

/// As above, and "@Operands/2" compensates for the specular model's lost energy. The diffuse model lies in a
/// product with its own compensation.
inline GroupBuilder addEnergyPreservingSvbrdf(const GroupBuilder& parent, std::string_view name,
                                              const SpecularWords& specular = kEpGgx)
{
    const auto svbrdf = addRepresentation(parent, name, "SummationOperator", "EnergyPreservingSVBRDF");
    const auto operands = addOperands(svbrdf);
    const auto factors = addOperands(addRepresentation(operands, "0", "MultiplicationOperator"));
    addRepresentation(factors, "0", "LambertDiffuseModel");
    addRepresentation(factors, "1", "DiffuseCompensationModel");
    addSpecularModel(operands, "1", specular);
    addRepresentation(operands, "2", "SpecularCompensationModel");
    return svbrdf;
}

/// "@Operands/0" is the specular model, "@Operands/1" the transmission model.
inline GroupBuilder addSvbsdf(const GroupBuilder& parent, std::string_view name,
                              std::string_view transmissionTypeKey)
{
    const auto svbsdf = addRepresentation(parent, name, "SummationOperator", "SVBSDF");
    const auto operands = addOperands(svbsdf);
    addSpecularModel(operands, "0", kBsdfGgx);
    addRepresentation(operands, "1", transmissionTypeKey);
    return svbsdf;
}

/// What it covers is to be added as "@Input".
inline GroupBuilder addClearCoat(const GroupBuilder& parent, std::string_view name,
                                 std::string_view representationClass, bool refracts)
{
    return addRepresentation(parent, name, "ClearCoatFilter", representationClass)
        .set("NoRefraction", !refracts);
}

/// A parameter whose data lie at these places among the resources.
template <class... Location>
void addParameter(const GroupBuilder& representation, const std::string& key, const Location&... locations)
{
    representation.group("@Resources", "Collection<ResourceOperator>")
        .group(key, "ResourceLookupOperator")
        .list("ResourceLocations", {locations...});
}

} // namespace zel::test
