#pragma once

#include "support/material_builder.h"

namespace zel::test {

/// The nodes of a car paint of the second generation, as real files nest them.
struct CarPaintNodes
{
    GroupBuilder whole; ///< the coat, or else the sum of paint and flakes
    GroupBuilder sum;
    GroupBuilder table, diffuse, specular;
};

/// Without values yet, and without flakes: those are operand "1" of the sum.
inline CarPaintNodes addCarPaint(MaterialBuilder& material, std::string_view specularModel, bool hasCoat,
                                 std::string_view sumTypeKey = "SummationOperator")
{
    const auto operandsOf = [](const GroupBuilder& operation) {
        return operation.group("@Operands", "Enumeration<Representation>");
    };
    const GroupBuilder whole =
        material.addRepresentation(hasCoat ? "ClearCoatFilter" : sumTypeKey, "CarPaint2");
    const GroupBuilder sum = hasCoat ? whole.group("@Input", sumTypeKey) : whole;
    const GroupBuilder factors = operandsOf(operandsOf(sum).group("0", "MultiplicationOperator"));
    const GroupBuilder table = factors.group("0", "TabulatedBrdf");
    table.set("Version", {1, 1, 0}).set("Type", "ThetaFI");
    const GroupBuilder models = operandsOf(factors.group("1", "SummationOperator"));
    const GroupBuilder specular = models.group("1", specularModel);
    specular.set("Fresnel", true).set("FresnelVariant", "Schlick1994");
    return {whole, sum, table, models.group("0", "LambertDiffuseModel"), specular};
}

/// `entries` is the table that tells for each theta I and theta F which patch it has.
inline GroupBuilder addFlakes(MaterialBuilder& material, const CarPaintNodes& paint, int32_t numAngles,
                              const std::vector<int32_t>& entries, hsize_t numRows,
                              const std::vector<TestTexture>& patches)
{
    const GroupBuilder flakes =
        paint.sum.group("@Operands", "Enumeration<Representation>").group("1", "FlakesBtf");
    flakes.set("Type", "ThetaFI").set("NumThetaF", numAngles).set("NumThetaI", numAngles);
    flakes.set("PatchesLookupTable", entries, {numRows, entries.size() / numRows});
    material.setEach(flakes, "Data", patches);
    return flakes;
}

/// The nodes of a car paint of the first generation.
struct FirstCarPaintNodes
{
    GroupBuilder whole;
    GroupBuilder coat, table, diffuse, specular;
    GroupBuilder flakes; ///< without values, which means that there are none
};

/// With an orange table of one texel, a diffuse share of pi / 4 and a lobe that reflects 1 / 4 along the
/// normal: orange times 1 / 2 in all.
inline FirstCarPaintNodes addFirstCarPaint(MaterialBuilder& material)
{
    constexpr float kPi = 3.14159265f;
    const auto operandsOf = [](const GroupBuilder& operation) {
        return operation.group("@Operands", "Enumeration<Representation>");
    };
    const GroupBuilder whole = material.addRepresentation("Carpaint", "CarPaint");
    const GroupBuilder flakes = operandsOf(whole).group("0", "CarpaintFlakes");
    const GroupBuilder coat = operandsOf(whole).group("1", "ClearCoatFilter");
    const GroupBuilder factors = operandsOf(coat.group("@Input", "MultiplicationOperator"));
    const GroupBuilder table = factors.group("0", "TabulatedBrdf");
    table.set("Data", {1.0f, 0.5f, 0.25f}, {1, 1, 1, 3});
    const GroupBuilder models = operandsOf(factors.group("1", "SummationOperator"));
    const GroupBuilder diffuse = models.group("0", "LambertDiffuseModel");
    material.set(diffuse, "Color", {.values = {kPi / 4}, .colorSpec = "sRGB,E"});
    const GroupBuilder specular = models.group("1", "CookTorranceSpecularModel");
    material.set(specular, "Lobes", {.values = {kPi / 4, 0.5f, 0.25f}}); // c F0 / (pi m^2)
    return {whole, coat, table, diffuse, specular, flakes};
}

} // namespace zel::test
