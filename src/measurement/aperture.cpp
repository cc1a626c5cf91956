/*
 * Describes the patch that a reading covers, with its size, its name and random points on it.
 * Points are drawn in the unit square around the patch, and pointAt turns them into millimetres.
 * Both factories go through withName, which fills in a missing name.
 */
#include "measurement/aperture.h"

#include <cmath>
#include <iomanip>
#include <numbers>

#include "base/string_stream.h"

namespace zel::measurement {

namespace {

std::wstring formatSize(const Aperture& aperture)
{
    base::UOStringStream text;
    text << std::fixed << std::setprecision(1) << aperture.width;
    if (aperture.shape == Aperture::Shape::Rectangle)
        text << L" x " << aperture.height;
    text << L" mm";
    return text.str();
}

Aperture withName(Aperture aperture)
{
    if (aperture.name.empty())
        aperture.name = formatSize(aperture);
    return aperture;
}

} // namespace

double Aperture::getDiameter() const
{
    return shape == Shape::Disc ? width : std::hypot(width, height);
}

std::vector<PointSample> Aperture::samplePoints(size_t count, std::mt19937& engine) const
{
    std::vector<PointSample> points(count);
    for (PointSample& point : points) {
        const double first = base::drawUniform(engine), second = base::drawUniform(engine);
        // This is final for a rectangle; a disc replaces u and v but keeps the weight.
        point = {second, first, 1.0 / static_cast<double>(count)};
        if (shape == Shape::Disc) {
            // The area within a radius grows with its square, so the root spreads the points
            // evenly: a draw of 0.25 lands at half the disc's radius, which encloses a quarter of
            // its area.
            const double radius = 0.5 * std::sqrt(first), phi = 2 * std::numbers::pi * second;
            point.u = 0.5 + radius * std::cos(phi);
            point.v = 0.5 + radius * std::sin(phi);
        }
    }
    return points;
}

bool Aperture::equals(const Aperture& other) const
{
    constexpr double kTolerance = 0.001;
    return shape == other.shape && std::abs(width - other.width) < kTolerance &&
           std::abs(height - other.height) < kTolerance;
}

Aperture makeDiscAperture(double diameter, std::wstring name)
{
    // With the diameter as both width and height, pointAt needs no case of its own for discs.
    return withName({Aperture::Shape::Disc, diameter, diameter, {0, 0}, std::move(name)});
}

Aperture makeRectangularAperture(double width, double height, Aperture::Point center, std::wstring name)
{
    return withName({Aperture::Shape::Rectangle, width, height, center, std::move(name)});
}

} // namespace zel::measurement
