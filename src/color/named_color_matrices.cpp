/*
 * Reduces a set of named matrices to at most one that leads to XYZ and one that leads to the
 * system's space. processColorMatrices hands the entries one by one to addColorMatrix, which fills
 * the shared result: the first usable matrix of each kind stays, and later ones are only checked
 * against it. Matrices with other names than the system's go through convertToXyz first, so that
 * they can be compared.
 */
#include "color/named_color_matrices.h"

#include <algorithm>

#include "base/logging.h"
#include "base/text.h"
#include "color/chromaticities.h"
#include "color/color_space_string.h"

namespace zel::color {

namespace {

bool isSystemColorMatrixName(std::string_view name)
{
    constexpr std::string_view kNames[] = {"system", "cRGB", "ccRGB"};
    return std::ranges::any_of(kNames,
                               [&](std::string_view known) { return base::equalsIgnoringCase(known, name); });
}

/// The matrix to XYZ that follows from one to the space of that name.
std::optional<base::Matrix3> convertToXyz(const std::string& name, const base::Matrix3& matrix)
{
    if (base::equalsIgnoringCase(name, "XYZ"))
        return matrix;
    const auto space = parseColorSpaceString(name, true);
    if (!space)
        return std::nullopt;
    // A space with the chromaticities of XYZ needs no conversion; without the product the matrix
    // keeps its exact values.
    return colorSpacesApproxEqual(space->chromaticities, kXyzWithE)
               ? matrix
               : base::multiplyMatrix3(matrix, space->matrix);
}

void addColorMatrix(NamedColorMatrices& known, const std::string& name, const base::Matrix3& matrix,
                    const std::string& messagePrefix)
{
    const auto ignore = [&](const char* reason) {
        ZEL_LOG(base::zelLogger, Warning,
                messagePrefix << "Color matrix '" << base::writeBracketedList(name) << "': " << reason
                              << " Ignored.");
    };
    if (isSystemColorMatrixName(name)) {
        // Kept without conversion, and compared exactly, with no tolerance for rounding.
        if (!known.toSystem)
            known.toSystem = matrix;
        else if (*known.toSystem != matrix)
            ignore("Inconsistent redefinition of system color matrix.");
        return;
    }
    // Results that differ by rounding still agree as long as their chromaticities do; for equal
    // ones these aren't computed.
    const auto toXyz = convertToXyz(name, matrix);
    if (!toXyz)
        ZEL_LOG(base::zelLogger, Warning,
                messagePrefix << "Color matrix name '" << base::writeBracketedList(name)
                              << "' unknown. Ignored.");
    else if (!known.toXyz)
        known.toXyz = toXyz;
    else if (*known.toXyz != *toXyz && !colorSpacesApproxEqual(chromaticitiesFromXyzMatrix(*known.toXyz),
                                                               chromaticitiesFromXyzMatrix(*toXyz)))
        ignore("Inconsistent definition w.r.t. XYZ color matrix.");
}

} // namespace

NamedColorMatrices processColorMatrices(const std::map<std::string, base::Matrix3>& matrices,
                                        const std::string& messagePrefix)
{
    constexpr char kFirst[] = "XYZ";
    NamedColorMatrices known;
    if (const auto xyz = matrices.find(kFirst); xyz != matrices.end())
        addColorMatrix(known, kFirst, xyz->second, messagePrefix);
    // The map is sorted by name, so the order of insertion doesn't decide which matrix wins. This
    // comparison is case-sensitive: "xyz" takes its turn here among the others.
    for (const auto& [name, matrix] : matrices)
        if (name != kFirst)
            addColorMatrix(known, name, matrix, messagePrefix);
    return known;
}

} // namespace zel::color
