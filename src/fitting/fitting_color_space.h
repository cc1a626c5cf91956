#pragma once

#include <array>
#include <optional>

#include "color/color_spec.h"

namespace zel::fitting {

/// A colour as fits compare it, relative to a white of (1, 1, 1).
using Xyz = std::array<float, 3>;

/// What the colours of samples mean, and the ways between them and the colours that fits compare: CIE XYZ
/// with the white point E.
struct FittingColorSpace
{
    color::ColorSpecPointer colorSpec = color::defaultXyzColorSpec();

    // Null, or nothing, when there is no such way.

    color::ColorTransformPointer forwardTransform() const; ///< to the colours that fits compare
    color::ColorTransformPointer backwardTransform() const;
    std::optional<base::Matrix3> forwardMatrix() const;
    std::optional<base::Matrix3> backwardMatrix() const;

    /// Whether fits compare these very colours.
    bool isDefault() const { return colorSpec->isApprox(*color::defaultXyzColorSpec()); }
};

/// Throws std::runtime_error "not a trichromatic transform".
base::Matrix3 getTrichromaticTransformMatrix(const color::ColorSpec& from, const color::ColorSpec& to);

} // namespace zel::fitting
