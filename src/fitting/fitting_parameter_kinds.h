/*
 * A fixed table of the numbers, abbreviations and names of fit parameters, with a lookup by number
 * that also works at compile time.
 */
#pragma once

#include <algorithm>
#include <iterator>

namespace zel::fitting {

/// How users of fits call a parameter.
struct FittingParameterKind
{
    int number;
    const char* abbreviation;
    const char* name;
};

// The number isn't the index: 12 is left out, so 13 lies at index 12. That is why the lookup
// searches, and answers null for 12.
inline constexpr FittingParameterKind kFittingParameterKinds[] = {
    {0, "CCN", "Clear coat normal"},      {1, "CCIOR", "Clear coat IOR"},  {2, "N", "Normal"},
    {3, "AR", "Anisotropy rotation"},     {4, "D", "Diffuse coefficient"}, {5, "S", "Specular coefficient"},
    {6, "L", "Specular lobe parameters"}, {7, "F0", "Fresnel parameter"},  {8, "SH", "Sheen coefficient"},
    {9, "SHL", "Sheen lobe parameters"},  {10, "ERR", "Fitting error"},    {11, "BNDS", "Optimizer bounds"},
    {13, "ALPHA", "Alpha opacity"},
};

/// Null for a number that no parameter has.
constexpr const FittingParameterKind* findFittingParameterKind(int number)
{
    const auto* found = std::ranges::find(kFittingParameterKinds, number, &FittingParameterKind::number);
    return found == std::end(kFittingParameterKinds) ? nullptr : found;
}

} // namespace zel::fitting
