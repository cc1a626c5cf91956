/*
 * Builds a file with one instrument and one measurement on top of MaterialBuilder. The constructor
 * lays out the containers, addGeometry describes how the instrument lights and views, and
 * addSample refers to such a geometry by name and stores its values among the material's
 * resources.
 */
#include "support/measurement_builder.h"

namespace zel::test {

// measurement_ is made from material_, which therefore has to stay declared before it.
MeasurementBuilder::MeasurementBuilder(const ZelFileBuilder& file, std::string_view deviceTypeKey)
    : material_(file),
      device_(file.group("@DeviceSpecs", "Collection<DeviceSpec>").group("device", deviceTypeKey)),
      measurement_(
          material_.group().group("@Measurements", "Enumeration<Measurement>").group("0", "Measurement"))
{
    // The containers get their types here; the methods below open them by name alone.
    device_.group("@Geometries", "Collection<MeasurementGeometry>");
    measurement_.link("Instrument", "$(DEVICESPECS)/device");
    measurement_.group("@MeasurementSamples", "Enumeration<MeasurementSample>");
}

GroupBuilder MeasurementBuilder::addGeometry(std::string_view name, const TestGeometry& geometry) const
{
    const GroupBuilder group = device_.group("@Geometries").group(name, "MeasurementGeometry");
    group.set("Name", name);
    group.group("Emitter", "DirectionalLight").set("Direction", geometry.light);
    group.group("Pickup", "OrthographicView").set("Direction", geometry.view);
    // A single pixel gets a round aperture. For more, Columns and Rows belong to the geometry, but
    // Size and Center to the aperture, because group returns the child.
    if (geometry.columns == 1 && geometry.rows == 1)
        group.group("Aperture", "DiscAperture").set("Diameter", 6.0f);
    else
        group.set("Columns", geometry.columns)
            .set("Rows", geometry.rows)
            .group("Aperture", "RectangularAperture")
            .set("Size", {40.0, 20.0})
            .set("Center", {5.0, 0.0});
    // An empty name leaves the entry out of the file.
    if (!geometry.standard.empty())
        group.set("StandardGeometry", geometry.standard);
    if (!geometry.illumination.empty())
        group.set("StandardIllumination", geometry.illumination);
    return group;
}

GroupBuilder MeasurementBuilder::addSample(std::string_view geometry, const TestTexture& values,
                                           std::string_view typeKey)
{
    const GroupBuilder sample =
        measurement_.group("@MeasurementSamples").group(std::to_string(numSamples_++), typeKey);
    // The link is stored as text and isn't looked up, so the name must match the one given to
    // addGeometry.
    sample.link("Geometry", "$(DEVICESPECS)/device/@Geometries/" + std::string(geometry));
    material_.addLookup(sample, "Value", {values});
    return sample;
}

} // namespace zel::test
