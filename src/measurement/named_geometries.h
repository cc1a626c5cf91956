#pragma once

#include "measurement/geometry_names.h"

namespace zel::measurement {

// What instruments usually measure in. Without a name of its own, a geometry is called by its angles. The
// illumination, and the grid of an image, are for the caller to add.

/// One lamp and one view, such as "45as15".
Geometry makeMultiAngleGeometry(const BidirectionalAngles& angles, Aperture aperture, std::wstring name = {});

/// A ring of light, and a view from that angle to the normal, such as "45°/0°".
Geometry makeAnnularGeometry(double inclination, double pickupAngle, Aperture aperture,
                             std::wstring name = {});

/// The gloss in the light's mirror direction, such as "60°".
Geometry makeGlossGeometry(const Direction& emitter, Aperture aperture, std::wstring name = {});

/// An integrating sphere. From an apex angle above 0 on, its trap leaves out specular reflection. The name
/// goes on with "/spex" then, and with "/spin" otherwise.
Geometry makeSphereGeometry(const Direction& pickup, Aperture aperture, const std::wstring& baseName,
                            double specularExcludedApexAngle = 0);

} // namespace zel::measurement
