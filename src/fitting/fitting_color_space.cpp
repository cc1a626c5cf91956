/*
 * Finds the ways between the colour space of the samples and the XYZ that fits compare, as
 * transforms or as matrices. The matrix methods ask for the transform first and pass on its
 * absence as an empty optional.
 */
#include "fitting/fitting_color_space.h"

#include <stdexcept>

namespace zel::fitting {
namespace {

std::optional<base::Matrix3> getMatrix(const color::ColorTransformPointer& transform)
{
    // A null transform must not be asked for its matrix.
    return transform ? transform->getTrichromaticMatrix() : std::nullopt;
}

} // namespace

color::ColorTransformPointer FittingColorSpace::forwardTransform() const
{
    return colorSpec->createTransformTo(*color::defaultXyzColorSpec());
}

color::ColorTransformPointer FittingColorSpace::backwardTransform() const
{
    return color::defaultXyzColorSpec()->createTransformTo(*colorSpec);
}

std::optional<base::Matrix3> FittingColorSpace::forwardMatrix() const
{
    return getMatrix(forwardTransform());
}

std::optional<base::Matrix3> FittingColorSpace::backwardMatrix() const
{
    return getMatrix(backwardTransform());
}

base::Matrix3 getTrichromaticTransformMatrix(const color::ColorSpec& from, const color::ColorSpec& to)
{
    // A missing transform and one without a matrix both end in the exception below.
    if (const auto matrix = getMatrix(from.createTransformTo(to)))
        return *matrix;
    throw std::runtime_error("not a trichromatic transform");
}

} // namespace zel::fitting
