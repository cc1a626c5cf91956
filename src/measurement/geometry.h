#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <variant>

#include "base/smart_enum.h"
#include "color/spectrum.h"
#include "measurement/aperture.h"
#include "measurement/emitter.h"
#include "nodes/measurement_nodes.h"

namespace zel::measurement {

/// Geometries that a standard defines, with what their values mean.
struct StandardGeometryWords
{
    enum Value { AstmD523Gloss };
    static constexpr const char* words[] = {"ASTM_D523_Gloss"};
};
using StandardGeometry = base::SmartEnum<StandardGeometryWords>;

/// Unknown, one of the usual conditions, or a spectrum.
using Illumination = std::variant<std::monostate, nodes::MeasurementCondition, color::SampledSpectrum>;

/// How an instrument lit a sample, and from where and where on the sample it picked up the light, for one
/// reading or for an image of readings. Shared by whoever needs it, and never changed.
struct Geometry
{
    struct Grid
    {
        uint64_t columns = 1, rows = 1;
        bool operator==(const Grid&) const = default;
    };

    SampleSource emitter; ///< the same for every pixel, as is the pickup
    Direction pickup;
    Aperture aperture; ///< of all pixels together
    std::wstring name = {};
    Illumination illumination = {};
    Grid grid = {};
    StandardGeometry standard = {};

    bool isImage() const { return grid != Grid{}; }
    bool isGloss() const { return standard == StandardGeometry::AstmD523Gloss; }
    /// What one pixel covers. Row 0 is the top row, where y is largest. Throws std::out_of_range.
    Aperture getAperture(uint64_t row, uint64_t column) const;
    /// One pixel as a reading of its own. Throws std::out_of_range.
    Geometry getPixelSpotGeometry(uint64_t column, uint64_t row) const;

    /// The same kind of reading up to rounding, whatever the names. Geometries without an illumination equal
    /// none, not even themselves.
    bool equals(const Geometry& other) const;
    /// The same, but images may have other sizes and numbers of pixels.
    bool equalsIgnoringLayout(const Geometry& other) const;
    bool equalsIllumination(const Geometry& other) const;

    /// Gloss units for a reflectance of 1: the reference is black glass, which has 100 units at every angle.
    float getGlossFactor() const;
};

using GeometryPointer = std::shared_ptr<const Geometry>;

/// Within 0.1 degrees of each other.
bool areAlmostParallel(const Direction& a, const Direction& b);

} // namespace zel::measurement
