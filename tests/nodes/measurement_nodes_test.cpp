/*
 * Checks which file version a versioned node needs, by building nodes into a file, opening it and
 * asking getRequiredVersion for them by name. Some nodes state a version themselves, others lead
 * to one through children, links, resource names or colour specifications. Where several versions
 * meet, the highest one is expected.
 */
#include "nodes/measurement_nodes.h"

#include <gtest/gtest.h>

#include "support/opened_file.h"

namespace zel::nodes {
namespace {

using container::Version;
using test::OpenedFile;
using test::ZelFileBuilder;

TEST(MeasurementNodes, RequireTheHighestVersionOfTheirParts)
{
    ZelFileBuilder builder;
    builder.group("plain", "MeasurementGeometry");
    builder.group("lit", "MeasurementGeometry").group("Emitter", "AnnularLight");
    // A DiscAperture in this place adds nothing, so 1.0.0 is expected, while the AnnularLight
    // above raises its geometry to 1.8.0.
    builder.group("misplaced", "MeasurementGeometry").group("Emitter", "DiscAperture");
    builder.group("newer", "MeasurementGeometry")
        .group("Pickup", "OrthographicView")
        .set("Version", {1, 9, 0});
    // The collection holds no geometry, so the expected 1.8.0 cannot come from a part of the
    // device.
    builder.group("idle device", "SingleAngleDeviceSpec")
        .group("@Geometries", "Collection<MeasurementGeometry>");
    const auto geometries = builder.group("device", "MultiAngleDeviceSpec")
                                .group("@Geometries", "Collection<MeasurementGeometry>");
    geometries.group("a", "MeasurementGeometry").set("Version", {1, 9, 2});
    geometries.group("b", "MeasurementGeometry");
    builder.group("other device", "VesDeviceSpec");
    builder.group("rgb", "ColorSpec");
    builder.group("bands", "ColorSpec").set("Type", "Spectral");
    builder.group("sample", "ReflectanceSample").link("Geometry", "/newer");
    builder.group("@ColorSpecs", "Collection<ColorSpec>")
        .group("late", "ColorSpec")
        .set("Version", {1, 9, 5});
    builder.group("@Resources", "ResourceCollection").group("color", "Uniform").set("RColorSpec", "late");
    // The way to 1.9.5 is indirect: the lookup names "color", that resource names "late" as its
    // RColorSpec, and only the specification "late" states the version.
    builder.group("colored sample", "ReflectanceSample")
        .group("Value", "ResourceLookupOperator")
        .list("ResourceLocations", {"color"});
    const auto samples = builder.group("measurement", "Measurement")
                             .group("@MeasurementSamples", "Enumeration<MeasurementSample>");
    // The stated 1.2.0 lies below the 1.8.0 expected of the measurement, so a low version in a
    // part must not pull the result down.
    samples.group("0", "TransmittanceSample").set("Version", {1, 2, 0});
    builder.group("measurement 2", "Measurement")
        .group("@MeasurementSamples", "Enumeration<MeasurementSample>")
        .group("0", "ReflectanceSample")
        .link("Geometry", "/newer");
    OpenedFile file(builder);

    const std::pair<const char*, Version> cases[] = {
        {"plain", {1, 0, 0}},          {"lit", {1, 8, 0}},
        {"misplaced", {1, 0, 0}},      {"newer", {1, 9, 0}},
        {"idle device", {1, 8, 0}},    {"device", {1, 9, 2}},
        {"other device", {1, 100, 0}}, {"rgb", {1, 0, 0}},
        {"bands", {1, 6, 1}},          {"sample", {1, 9, 0}},
        {"colored sample", {1, 9, 5}}, {"measurement", {1, 8, 0}},
        {"measurement 2", {1, 9, 0}},
    };
    for (const auto& [name, version] : cases)
        EXPECT_EQ(getRequiredVersion(file.get<container::ZelVersionedNode>(name)), version) << name;
}

} // namespace
} // namespace zel::nodes
