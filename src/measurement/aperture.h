#pragma once

#include <random>
#include <string>
#include <vector>

#include "base/random_engines.h"

namespace zel::measurement {

/// A place in the unit square around an aperture.
struct PointSample
{
    double u, v;
    double weight;
};

/// The patch of a sample that a reading covers, in millimetres around the sample's centre.
struct Aperture
{
    enum class Shape { Disc, Rectangle };
    struct Point
    {
        double x, y;
    };

    Shape shape;
    double width, height; ///< both are the diameter of a disc
    Point center;
    std::wstring name;

    /// The diagonal of a rectangle.
    double getDiameter() const;
    Point pointAt(double u, double v) const
    {
        return {center.x + (u - 0.5) * width, center.y + (v - 0.5) * height};
    }
    /// Uniform over the patch, with weights that add up to 1.
    std::vector<PointSample> samplePoints(size_t count, std::mt19937& engine = base::apertureEngine()) const;
    /// The same shape and size, wherever it lies.
    bool equals(const Aperture& other) const;
};

// Apertures without a name are named after their size, such as "6.0 mm".

Aperture makeDiscAperture(double diameter, std::wstring name = {});
Aperture makeRectangularAperture(double width, double height, Aperture::Point center = {},
                                 std::wstring name = {});

} // namespace zel::measurement
