#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/matrix3.h"

namespace zel::color {

/// What the named matrices of a colour specification say together.
struct NamedColorMatrices
{
    std::optional<base::Matrix3> toXyz;
    std::optional<base::Matrix3> toSystem; ///< the space of the device that measured, which nobody knows
};

/// A matrix leads from three channels to the colour space that it is named after: "XYZ", "sRGB,E" or one of
/// the names of the system's. Where several contradict each other the first one holds, "XYZ" before all
/// others. That and unknown names are logged, with `messagePrefix` in front.
NamedColorMatrices processColorMatrices(const std::map<std::string, base::Matrix3>& matrices,
                                        const std::string& messagePrefix);

} // namespace zel::color
