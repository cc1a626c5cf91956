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

} // namespace zel::test
