#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "measurement/geometry.h"

namespace zel::measurement {

/// An instrument and the geometries that it measures. Immutable once it is made, and shared by measurements.
struct DeviceDescription
{
    enum class Kind { SingleAngle, MultiAngle, Sphere };

    Kind kind;
    std::wstring manufacturer = {}, model = {}, serialNumber = {}, calibrationStandard = {};
    std::vector<GeometryPointer> geometries = {};
    GeometryPointer previewGeometry = {};               ///< whose samples show what was measured; may be null
    std::wstring extraTexts[2] = {};                    ///< notes of those who made the description
    double sphereRadius = 75, sphereOpeningRadius = 20; ///< in millimetres, of spheres
    bool isQD5x = false;                                ///< of that family, which takes no images

    /// Manufacturer, model and serial number, as far as they are known.
    std::wstring getDescription() const;
    /// The geometries that the text names, by matchesName.
    std::vector<GeometryPointer> findGeometries(std::wstring_view text) const;
    /// The first of these, or null.
    GeometryPointer findGeometry(std::wstring_view text) const;
    /// Adds the geometry unless there is an equal one already. The one that the instrument has. Throws
    /// std::runtime_error for an image where the instrument takes none.
    GeometryPointer addGeometry(GeometryPointer geometry);
    /// What a reading covers where nothing else is said.
    Aperture createAperture() const;

    /// The same instrument, whatever is known of its geometries.
    bool equals(const DeviceDescription& other) const;
};

using DevicePointer = std::shared_ptr<const DeviceDescription>;

} // namespace zel::measurement
