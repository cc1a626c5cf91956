#pragma once

#include <string>
#include <string_view>

#include "measurement/geometry.h"

namespace zel::measurement {

/// From where a sample is lit and seen, as the names of geometries tell it, in degrees. "45as15" has the
/// light 45 degrees from the normal and the view 15 degrees from the light's mirror direction, on the way to
/// the light. The azimuth turns the view about the mirror direction, out of the plane of the light.
struct BidirectionalAngles
{
    double illumination; ///< negative for light from the side of negative x
    double aspecular;
    double azimuth;
};

struct Directions
{
    Direction emitter, pickup;
};

/// The light lies in the x-z plane.
Directions directionsFromAngles(const BidirectionalAngles& angles);
/// The inverse, with the azimuth in [0, 180): wherever the light comes from, it is turned into that plane
/// together with the view.
BidirectionalAngles anglesFromDirections(const Directions& directions);

/// Whether a text names the geometry: by its name, whatever the case of ASCII letters, or by its angles, as
/// "45as-15az90", as "45°/0°" for a ring of light, and as "60" for gloss. Spheres need no "/spin" or "/spex".
bool matchesName(const Geometry& geometry, std::wstring_view text);

/// The name that the angles make, such as "45as15" or "45as-15az90".
std::wstring formatAngles(const BidirectionalAngles& angles);

} // namespace zel::measurement
