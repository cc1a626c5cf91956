/*
 * Compares measurement geometries and cuts those of images into pixels. The comparisons build on
 * each other: equals adds the layout to equalsIgnoringLayout, which visits both emitters at once
 * and leaves the illumination to equalsIllumination. Since tolerances absorb rounding, two
 * geometries that equal a third need not equal each other.
 */
#include "measurement/geometry.h"

#include <stdexcept>

#include "brdf/fresnel.h"
#include "color/spectral_projection.h"

namespace zel::measurement {

namespace {

bool areSameDirections(const Direction& a, const Direction& b)
{
    // For unit vectors, 1 minus the cosine is about half the squared angle in radians, so this
    // allows about 0.08 degrees.
    return std::abs(1 - a.dot(b)) < 1e-6;
}

bool areSameSources(const SingleDirection& a, const SingleDirection& b)
{
    return areSameDirections(a.direction, b.direction);
}

bool areSameSources(const IdealAnnularIllumination& a, const IdealAnnularIllumination& b)
{
    return std::abs(a.inclination - b.inclination) < 0.1;
}

bool areSameSources(const IdealDiffuseIllumination& a, const IdealDiffuseIllumination& b)
{
    // Instruments leave out cones of different widths, and their values are compared all the same.
    return a.isTransmission == b.isTransmission && a.excludedCone.has_value() == b.excludedCone.has_value();
}

// Chosen only for two different kinds of source, since the overloads above win for equal ones.
template <class A, class B>
bool areSameSources(const A&, const B&)
{
    return false;
}

} // namespace

Aperture Geometry::getAperture(uint64_t row, uint64_t column) const
{
    const std::string position = std::to_string(column) + ", " + std::to_string(row);
    // Checked before the early return, so a single spot accepts nothing but row 0 and column 0.
    if (column >= grid.columns || row >= grid.rows)
        throw std::out_of_range("pixel coordinate (" + position + ") out of range");
    if (!isImage())
        return aperture;
    const auto columns = static_cast<double>(grid.columns), rows = static_cast<double>(grid.rows);
    // A grid of 4 x 2 on 40 x 20 mm has pixels of 10 x 10 mm. Row 0, column 0 lies at u = 0.125
    // and v = 0.75, which is 15 mm from the centre towards negative x and 5 mm towards positive y.
    return makeRectangularAperture(aperture.width / columns, aperture.height / rows,
                                   aperture.pointAt((static_cast<double>(column) + 0.5) / columns,
                                                    1 - (static_cast<double>(row) + 0.5) / rows),
                                   L"Pixel " + std::wstring(position.begin(), position.end()));
}

Geometry Geometry::getPixelSpotGeometry(uint64_t column, uint64_t row) const
{
    Geometry spot = *this;
    spot.aperture = getAperture(row, column);
    // The grid has to go back to a single cell, or getAperture would divide the pixel's patch once
    // more.
    spot.grid = {};
    return spot;
}

bool Geometry::equals(const Geometry& other) const
{
    return equalsIgnoringLayout(other) && grid == other.grid && aperture.equals(other.aperture);
}

bool Geometry::equalsIgnoringLayout(const Geometry& other) const
{
    // An instrument may have thousands of geometries, which mostly differ in their directions.
    return areSameDirections(pickup, other.pickup) &&
           std::visit([](const auto& a, const auto& b) { return areSameSources(a, b); }, emitter,
                      other.emitter) &&
           standard == other.standard && isImage() == other.isImage() && equalsIllumination(other);
}

bool Geometry::equalsIllumination(const Geometry& other) const
{
    if (const auto* condition = std::get_if<nodes::MeasurementCondition>(&illumination)) {
        const auto* others = std::get_if<nodes::MeasurementCondition>(&other.illumination);
        return others && *condition == *others;
    }
    // A spectrum never equals a named condition, and an unknown illumination ends here with false.
    const auto* spectrum = std::get_if<color::SampledSpectrum>(&illumination);
    const auto* others = std::get_if<color::SampledSpectrum>(&other.illumination);
    return spectrum && others && color::areApprox(*spectrum, *others);
}

float Geometry::getGlossFactor() const
{
    constexpr float kBlackGlassIor = 1.567f;
    // Only the angle of the pickup counts, not that of the emitter. Along the normal, glass of
    // this index reflects about 0.0488, which makes the factor about 2050.
    return 100 / brdf::fresnelTermFull(static_cast<float>(pickup.z()), 1.0f, kBlackGlassIor);
}

bool areAlmostParallel(const Direction& a, const Direction& b)
{
    // Both directions have to be unit vectors, as their product is taken for the cosine of the
    // angle between them.
    static const double kLimit = std::cos(toRadians(0.1));
    return a.dot(b) >= kLimit;
}

} // namespace zel::measurement
