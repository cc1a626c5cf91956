#pragma once

#include "support/material_builder.h"

namespace zel::test {

/// The nodes of a rough coat over an SVBRDF, as real files nest them.
struct CoatedStack
{
    GroupBuilder whole;
    GroupBuilder coatSpecular;     ///< takes "Lobes"
    GroupBuilder coatTransmission; ///< takes "IOR", "Normal" and "Color"
    GroupBuilder base;
};

inline GroupBuilder addOperandsOf(const GroupBuilder& operation)
{
    return operation.group("@Operands", "Enumeration<Representation>");
}

/// White Lambert without specular reflection, as the diffuse and the specular operand of a sum.
inline void addWhiteModels(MaterialBuilder& material, const GroupBuilder& sum)
{
    const GroupBuilder models = addOperandsOf(sum);
    const GroupBuilder specular = models.group("1", "GGXSpecularModel");
    specular.set("Fresnel", true).set("FresnelVariant", "Schlick1994Normalized");
    material.set(models.group("0", "LambertDiffuseModel"), "Color",
                 {.values = {1, 1, 1}, .colorSpec = "sRGB,E"});
    material.set(specular, "Color", {.values = {0, 0, 0}, .colorSpec = "sRGB,E"});
}

/// A coat without an "IOR", which bends and reflects nothing, over these models.
inline CoatedStack addCoatedStack(MaterialBuilder& material, std::string_view transmissionTypeKey,
                                  std::string_view baseClass = "SVBRDF")
{
    const GroupBuilder whole = material.addRepresentation("LayeringOperator", "TransmissiveLayered");
    const auto addLayer = [&](std::string_view name, std::string_view layerClass) {
        return addOperandsOf(whole)
            .group(name, "SummationOperator")
            .set("Version", {1, 8, 0})
            .set("RepresentationClass", layerClass);
    };
    const GroupBuilder coat = addOperandsOf(addLayer("0", "SVBSDF"));
    const GroupBuilder specular = coat.group("0", "GGXSpecularModel");
    specular.set("Variant", "Ross2005").set("Fresnel", true).set("FresnelVariant", "SimpleFresnel");
    const GroupBuilder transmission = coat.group("1", transmissionTypeKey);
    const GroupBuilder base = addLayer("1", baseClass);
    addWhiteModels(material, base);
    return {whole, specular, transmission, base};
}

} // namespace zel::test
