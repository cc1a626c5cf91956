/*
 * Describes an instrument in words and searches and extends its list of geometries. Lookups by
 * text go through matchesName in the order of the list, so the order of adding decides which
 * geometry findGeometry returns when several match.
 */
#include "measurement/instrument.h"

#include <algorithm>
#include <stdexcept>
#include <tuple>

#include "measurement/geometry_names.h"

namespace zel::measurement {

std::wstring DeviceDescription::getDescription() const
{
    std::wstring text = manufacturer;
    // The space only follows a known manufacturer: model QD54 with serial number 7 alone gives
    // "QD54 S/N 7".
    if (!model.empty())
        text += (text.empty() ? L"" : L" ") + model;
    if (text.empty())
        text = L"unkown device"; // as hosts know it
    if (!serialNumber.empty())
        text += L" S/N " + serialNumber;
    return text;
}

std::vector<GeometryPointer> DeviceDescription::findGeometries(std::wstring_view text) const
{
    std::vector<GeometryPointer> found;
    std::ranges::copy_if(geometries, std::back_inserter(found),
                         [&](const GeometryPointer& geometry) { return matchesName(*geometry, text); });
    return found;
}

GeometryPointer DeviceDescription::findGeometry(std::wstring_view text) const
{
    const auto found = std::ranges::find_if(
        geometries, [&](const GeometryPointer& geometry) { return matchesName(*geometry, text); });
    return found == geometries.end() ? nullptr : *found;
}

GeometryPointer DeviceDescription::addGeometry(GeometryPointer geometry)
{
    if (isQD5x && geometry->isImage())
        throw std::runtime_error("invalid geometry type");
    // Where an equal one is found, the argument is dropped and the older pointer returned, so a
    // caller can compare pointers to learn whether its geometry was added.
    const auto equal =
        std::ranges::find_if(geometries, [&](const GeometryPointer& own) { return own->equals(*geometry); });
    return equal == geometries.end() ? geometries.emplace_back(std::move(geometry)) : *equal;
}

Aperture DeviceDescription::createAperture() const
{
    // The family goes first, so its kind has no say in the diameter.
    return makeDiscAperture(isQD5x ? 6 : kind == Kind::Sphere ? 15 : 4);
}

bool DeviceDescription::equals(const DeviceDescription& other) const
{
    return std::tie(manufacturer, model, serialNumber) ==
           std::tie(other.manufacturer, other.model, other.serialNumber);
}

} // namespace zel::measurement
