/*
 * Checks what the reader makes of measurement nodes in an HDF5 file. The tests build a file with
 * MeasurementBuilder, read it back and look at the result, which is either a Measurement with its
 * device, geometries and samples or an UnsupportedMeasurement with a reason and a name. readBuilt
 * serves files that should be readable and throws the reason if they are not, while the test of
 * the refusals calls read itself. Directions are stored from plain numbers or, through
 * setHalfDirections, as half floats.
 */
#include "measurement/measurement_reading.h"

#include <functional>

#include <gtest/gtest.h>

#include "support/measurement_builder.h"
#include "support/opened_file.h"

namespace zel::measurement {
namespace {

using test::GroupBuilder;
using test::MeasurementBuilder;
using test::OpenedFile;
using test::TestTexture;
using test::ZelFileBuilder;
using Floats = std::vector<float>;

const TestTexture kWhite{.values = {1, 1, 1}, .colorSpec = "sRGB,E"};
// A single reading with the response of a sensor as its color specification, which comes back as
// the spectrum 0.5, 1, 0.25 at 400, 500 and 600 nm.
const TestTexture kSensorValue{.values = {0.05f}, .colorSpec = "sensor"};

AnyMeasurement read(const ZelFileBuilder& builder)
{
    // The opened file goes away when this returns, so the result has to hold whatever the tests
    // ask of it later.
    OpenedFile file(builder);
    return readMeasurement(file.get<container::ZelMeasurementNode>("@Materials/Fabric/@Measurements/0"));
}

/// What `build` adds to a measurement, read.
Measurement readBuilt(const std::function<void(MeasurementBuilder&)>& build,
                      std::string_view deviceTypeKey = "MultiAngleDeviceSpec")
{
    ZelFileBuilder file;
    MeasurementBuilder measurement(file, deviceTypeKey);
    build(measurement);
    // The qualified name is needed because the variable hides the function of the same name, even
    // in its own initializer.
    AnyMeasurement read = zel::measurement::read(file);
    // An unexpected refusal ends the test with the reason of the reader, where std::get would
    // report no more than a bad variant access.
    if (const auto* unsupported = std::get_if<UnsupportedMeasurement>(&read))
        throw std::runtime_error(unsupported->reason);
    return std::get<Measurement>(std::move(read));
}

/// Direction vectors as half floats hold them, which are up to 0.0005 too long or short.
void setHalfDirections(const GroupBuilder& geometry, double polarAngle)
{
    // At 45 degrees, for example, both components of 0.70710678 become 0.70703125, which makes the
    // vector 0.99989 long.
    const Direction light = makeDirection(polarAngle, 0);
    const auto store = [](const GroupBuilder& node, const Direction& direction) {
        node.set("Direction", {Imath::half(static_cast<float>(direction.x())),
                               Imath::half(static_cast<float>(direction.y())),
                               Imath::half(static_cast<float>(direction.z()))});
    };
    store(geometry.group("Emitter", "DirectionalLight"), light);
    store(geometry.group("Pickup", "OrthographicView"), mirrorAboutNormal(light));
    geometry.group("Aperture", "DiscAperture").set("Diameter", 6.0f);
}

TEST(MeasurementReadingTest, SamplesKnowWhatWasMeasuredAndHow)
{
    const Measurement measurement = readBuilt(
        [](MeasurementBuilder& built) {
            built.measurement().set("Name", "M\xc3\xa4rz").timestamp("datetime", "1970-01-01T00:00:02Z");
            built.device().set("Manufacturer", "Maker").set("Model", "M1").set("SerialNumber", "42");
            // The link makes this the preview geometry, and getPreviewSamples below returns the
            // one sample measured with it.
            built.device().link("PreviewGeometry", "$(DEVICESPECS)/device/@Geometries/image");
            built.addGeometry("spot", {});
            built.addGeometry("image", {.columns = 2, .rows = 2});
            built.addGeometry("gloss", {.view = {-0.70710678, 0, 0.70710678}, .standard = "ASTM_D523_Gloss"});
            built.addSample("spot", {.values = {0.1f, 0.2f, 0.3f}, .colorSpec = "400,500,600 nm"})
                .set("Name", "own");
            built.addSample("image", {.width = 2,
                                      .height = 2,
                                      .values = {1, 0, 0, 0, 1, 0, 0, 0, 1, 1, 1, 1},
                                      .sizeMM = 20,
                                      .colorSpec = "XYZ,E",
                                      .origin = "BOTTOM_LEFT"});
            built.addSample("gloss", kSensorValue);
            // Same geometry and value as the sample before. The gloss geometry turns a reflectance
            // sample into a gloss one, but a transmittance sample keeps its kind.
            built.addSample("gloss", kSensorValue, "TransmittanceSample");
        },
        "SingleAngleDeviceSpec");
    EXPECT_EQ(measurement.name, L"M\u00e4rz");
    // Time counts in steps of 100 nanoseconds from 1970, so two seconds are 20,000,000.
    EXPECT_EQ(measurement.time, 20'000'000);
    EXPECT_EQ(measurement.device->kind, DeviceDescription::Kind::SingleAngle);
    EXPECT_EQ(measurement.device->getDescription(), L"Maker M1 S/N 42");
    ASSERT_EQ(measurement.samples.size(), 4u);

    const Sample &spot = *measurement.samples[0], &image = *measurement.samples[1];
    EXPECT_EQ(spot.name, L"own");
    EXPECT_EQ(spot.geometry, measurement.device->findGeometry(L"spot"));
    // The specification decides which type is held: wavelengths for spectral channels, a matrix
    // for XYZ and a response curve for the sensor.
    EXPECT_EQ(std::get<Floats>(spot.colorSpec), (Floats{400, 500, 600}));
    const auto value = spot.getValue(0, 0);
    EXPECT_EQ(Floats(value.begin(), value.end()), (Floats{0.1f, 0.2f, 0.3f}));

    EXPECT_FALSE(image.name);
    EXPECT_EQ(std::get<base::Matrix3>(image.colorSpec), base::kIdentityMatrix3);
    const auto topLeft = image.getValue(0, 0);
    EXPECT_EQ(Floats(topLeft.begin(), topLeft.end()),
              (Floats{0, 0, 1})); // the last stored row is the top one
    EXPECT_THROW(image.getValue(2, 0), std::out_of_range);
    EXPECT_EQ(measurement.getPreviewSamples(), std::vector{measurement.samples[1]});

    const Sample &gloss = *measurement.samples[2], &transmittance = *measurement.samples[3];
    EXPECT_EQ(gloss.kind, Sample::Kind::Gloss);
    EXPECT_EQ(std::get<color::SampledSpectrum>(gloss.colorSpec),
              (color::SampledSpectrum{{400, 500, 600}, {0.5f, 1, 0.25f}}));
    EXPECT_EQ(transmittance.kind, Sample::Kind::Transmittance);
}

TEST(MeasurementReadingTest, GlossIsTheSameFromDirectionsOfAnyPrecision)
{
    const struct
    {
        double polarAngle;
        float gloss; ///< 5 % over the reflectance of black glass: 0.049079, 0.10006, 0.61912
    } cases[] = {{20, 101.88f}, {60, 49.97f}, {85, 8.076f}};
    for (const auto& [polarAngle, gloss] : cases) {
        const Measurement measurement = readBuilt([&](MeasurementBuilder& built) {
            const Direction light = makeDirection(polarAngle, 0), view = mirrorAboutNormal(light);
            built.addGeometry("double", {.light = {light.x(), 0, light.z()},
                                         .view = {view.x(), 0, view.z()},
                                         .standard = "ASTM_D523_Gloss"});
            // Put together by hand so that its directions can be stored as half floats. It claims
            // the gloss standard too, so the check for a mirror pair has to accept rounded
            // vectors.
            const GroupBuilder half =
                built.device().group("@Geometries").group("half", "MeasurementGeometry");
            half.set("StandardGeometry", "ASTM_D523_Gloss");
            setHalfDirections(half, polarAngle);
            built.addSample("double", kSensorValue);
            built.addSample("half", kSensorValue);
        });
        // The sample keeps the raw 0.05 and the factor of its geometry brings it to gloss units:
        // at 60 degrees 0.05 * 999.4 = 49.97. Dividing by the expected gloss makes the tolerance
        // relative, a tenth of a percent at 8 as well as at 102.
        for (const SamplePointer& sample : measurement.samples)
            EXPECT_NEAR(sample->getValue(0, 0)[0] * sample->geometry->getGlossFactor() / gloss, 1, 1e-3)
                << polarAngle;
    }
}

TEST(MeasurementReadingTest, GeometriesOfHalfPrecisionEqualThemselves)
{
    const Measurement measurement = readBuilt([](MeasurementBuilder& built) {
        for (int angle = 5; angle < 90; angle += 5) {
            const GroupBuilder geometry =
                built.device().group("@Geometries").group(std::to_string(angle), "MeasurementGeometry");
            // Without an illumination no geometry equals itself, so the comparison below would
            // fail whatever the directions are.
            geometry.set("StandardIllumination", "LED");
            setHalfDirections(geometry, angle);
        }
    });
    // Equality by the cosine between two directions depends on their length: the vector for 45
    // degrees, left 0.99989 long, has the product 0.99979 with itself, which looks like an angle
    // of 1.2 degrees.
    for (const GeometryPointer& geometry : measurement.device->geometries)
        EXPECT_TRUE(geometry->equals(*geometry)) << getPolarAngle(geometry->pickup);
}

TEST(MeasurementReadingTest, SpheresSayWhatTheyMeasure)
{
    const struct
    {
        const char* kind;
        // Spots and images read the same kind differently: Diffuse means transmission for a spot
        // but not for an image. An image of an unknown or missing kind counts as reflection with
        // nothing excluded.
        bool isImage;
        bool isTransmission, isSpecularExcluded;
    } cases[] = {
        {"Diffuse", false, true, false},
        {"SpecularIncluded", false, false, false},
        {"SpecularExcluded", false, false, true},
        {"Diffuse", true, false, false},
        {"SpecularExcluded", true, false, true},
        {"unheard of", true, false, false},
        {nullptr, true, false, false},
    };
    for (const auto& [kind, isImage, isTransmission, isSpecularExcluded] : cases) {
        SCOPED_TRACE(testing::Message() << (kind ? kind : "none") << (isImage ? " image" : " spot"));
        const Measurement measurement = readBuilt(
            [&](MeasurementBuilder& built) {
                const GroupBuilder geometry =
                    built.device().group("@Geometries").group("sphere", "MeasurementGeometry");
                // The stored vector has length 2 and is expected back with length 1.
                geometry.group("Pickup", "OrthographicView").set("Direction", {0.0f, 0.0f, 2.0f});
                built.device().set("SphereRadiusMM", 60.0);
                const GroupBuilder emitter = geometry.group("Emitter", "SphereGeometry");
                // Stored in all rows, so the kind alone decides whether a cone is excluded.
                emitter.set("SpecularExcludedApexAngle", 10.0);
                if (kind)
                    emitter.set("Geometry", kind);
                geometry.group("Aperture", "RectangularAperture")
                    .set("Size", {4.0, 2.0})
                    .set("Center", {1.0, 0.0});
                if (isImage)
                    geometry.set("Columns", 2);
            },
            "SphereGeometryDeviceSpec");
        EXPECT_EQ(measurement.device->sphereRadius, 60);
        EXPECT_EQ(measurement.device->sphereOpeningRadius, 0);
        const Geometry& geometry = *measurement.device->geometries.at(0);
        const auto& emitter = std::get<IdealDiffuseIllumination>(geometry.emitter);
        EXPECT_EQ(emitter.isTransmission, isTransmission);
        EXPECT_EQ(emitter.excludedCone.has_value(), isSpecularExcluded);
        EXPECT_EQ(geometry.pickup, Direction(0, 0, 1));
        // A spot keeps the stored centre, whereas an image is centred on the origin whatever was
        // stored.
        EXPECT_EQ(geometry.aperture.center.x, isImage ? 0 : 1);
    }
}

TEST(MeasurementReadingTest, ImagesKeepTheChannelsThatTheirColorsHave)
{
    const auto image = [](Floats values) {
        // The number of channels follows from the values: 8 over 2 pixels make 4 channels, one
        // more than there are wavelengths, and 4 values make 2, one fewer.
        return TestTexture{.width = 2, .values = std::move(values), .colorSpec = "400,500,600 nm"};
    };
    const Measurement measurement = readBuilt([&](MeasurementBuilder& built) {
        built.addGeometry("image", {.columns = 2});
        built.addSample("image", image({1, 2, 3, 99, 4, 5, 6, 99}));
        built.addSample("image", image({1, 2, 3, 4}));
    });
    const Sample &tooMany = *measurement.samples[0], &tooFew = *measurement.samples[1];
    EXPECT_EQ(tooMany.values->channels(), 3u);
    const auto value = tooMany.getValue(0, 1);
    // Dropping the fourth channel has to respect where the second pixel starts: taking the stored
    // values three at a time would give 99, 4, 5.
    EXPECT_EQ(Floats(value.begin(), value.end()), (Floats{4, 5, 6}));
    // Too few channels do not stop the measurement from being read; the error comes when a value
    // is asked for.
    EXPECT_THROW(tooFew.getValue(0, 0), std::runtime_error);
}

TEST(MeasurementReadingTest, OnePartThatCannotBeReadMakesTheMeasurementUnsupported)
{
    using Build = std::function<void(MeasurementBuilder&)>;
    /// Adds a geometry whose parts are all there but for those that `build` replaces.
    const auto withGeometry = [](std::function<void(const GroupBuilder&)> build) -> Build {
        // The function is captured by copy because the returned one runs after the parameter is
        // gone.
        return [build](MeasurementBuilder& built) {
            const GroupBuilder geometry =
                built.device().group("@Geometries").group("odd", "MeasurementGeometry");
            // The odd part goes in first and the gaps are filled afterwards, so the reason given
            // is that of the part under test and not of a missing one.
            build(geometry);
            const auto isMissing = [&](const char* part) {
                // H5Lexists returns 0 for no link and a negative number for an error, and both
                // count as missing.
                return H5Lexists(geometry.id(), part, H5P_DEFAULT) <= 0;
            };
            if (isMissing("Aperture"))
                geometry.group("Aperture", "DiscAperture").set("Diameter", 6.0f);
            if (isMissing("Emitter"))
                geometry.group("Emitter", "DirectionalLight").set("Direction", {0.0, 0.0, 1.0});
            if (isMissing("Pickup"))
                geometry.group("Pickup", "OrthographicView").set("Direction", {0.0, 0.0, 1.0});
        };
    };
    const auto withSample = [](test::TestGeometry geometry, TestTexture values) -> Build {
        return [=](MeasurementBuilder& built) {
            built.addGeometry("a", geometry);
            built.addSample("a", values);
        };
    };
    // A proper mirror pair, so the cases that use it fail on the sample and not on the geometry.
    const test::TestGeometry gloss{.view = {-0.70710678, 0, 0.70710678}, .standard = "ASTM_D523_Gloss"};
    const struct
    {
        // Compared as a whole string. In the row about the pair of directions the view is at 45.2
        // degrees, and those 0.2 degrees off the mirror direction are already too much, while the
        // rounding of half floats is accepted above.
        const char* reason;
        Build build;
    } cases[] = {
        {"measurement node version 1.9.0is not supported",
         [](auto& built) {
             built.measurement().set("Version", {1, 9, 0});
         }},
        {"unsupported device spec version",
         [](auto& built) {
             built.device().set("Version", {1, 8, 1});
         }},
        {"unsupported geometry version", withGeometry([](auto& node) {
             node.set("Version", {2, 0, 0});
         })},
        {"invalid node 1 in sample enumeration",
         [](auto& built) {
             built.addGeometry("a", {});
             built.addSample("a", kWhite);
             // Node 0 is followed by 2, so the enumeration meets a gap and the reason names the
             // missing number 1.
             built.measurement().group("@MeasurementSamples").group("2", "ReflectanceSample");
         }},
        {"invalid geometry node link", [](auto& built) { built.addSample("nowhere", kWhite); }},
        {"invalid measurement sample value",
         [](auto& built) {
             built.addGeometry("a", {});
             // Built by hand to have a sample with a valid geometry link but no values.
             built.measurement()
                 .group("@MeasurementSamples")
                 .group("0", "ReflectanceSample")
                 .link("Geometry", "$(DEVICESPECS)/device/@Geometries/a");
         }},
        {"unsupported sample color spec", withSample({}, {.values = {1, 1, 1}})},
        {"gloss measurements must be a single integral value", withSample(gloss, kWhite)},
        {"gloss measurements must have a system response as color specification",
         withSample(gloss, {.values = {1}, .colorSpec = "400,500,600 nm"})},
        {"spatial variation in gloss measurement samples is not supported",
         withSample(gloss, {.width = 2, .values = {1, 1}, .colorSpec = "sensor"})},
        {"invalid pair of view and light directions for gloss geometry",
         withSample({.view = {-0.7095707, 0, 0.7046343}, .standard = "ASTM_D523_Gloss"}, kSensorValue)},
        {"unsupported aperture for image geometry", withGeometry([](auto& node) { node.set("Columns", 2); })},
        {"unsupported disc aperture",
         withGeometry([](auto& node) { node.group("Aperture", "DiscAperture"); })},
        {"unsupported rectangular aperture", withGeometry([](auto& node) {
             // Size holds one number here, where a rectangle needs a width and a height.
             node.group("Aperture", "RectangularAperture").set("Size", {6.0}).set("Center", {0.0, 0.0});
         })},
        {"unsupported emitter geometry",
         withGeometry([](auto& node) { node.group("Emitter", "LinearLight"); })},
        {"unsupported directions", withGeometry([](auto& node) {
             node.group("Emitter", "DirectionalLight").set("Direction", {0.0, 0.0, 0.0});
         })},
        {"unsupported directions", withGeometry([](auto& node) {
             // Ordered comparisons with NaN are false, so a check that refuses vectors when their
             // length is below a limit would let this one pass.
             node.group("Pickup", "OrthographicView").set("Direction", {0.0, double(NAN), 1.0});
         })},
        {"unsupported directions", withGeometry([](auto& node) {
             // Two inclination angles are refused even though they are the same.
             node.group("Emitter", "AnnularLight").set("InclinationAngle", {45.0, 45.0});
         })},
        {"unsupported sphere geometry",
         withGeometry([](auto& node) { node.group("Emitter", "SphereGeometry"); })},
    };
    for (const auto& [reason, build] : cases) {
        ZelFileBuilder file;
        MeasurementBuilder built(file);
        build(built);
        const AnyMeasurement measurement = read(file);
        const auto* unsupported = std::get_if<UnsupportedMeasurement>(&measurement);
        ASSERT_TRUE(unsupported) << reason;
        EXPECT_EQ(unsupported->reason, reason);
        // No row stores a name, so this is the default, which a refused measurement gets too.
        EXPECT_EQ(unsupported->name, L"Unnamed");
    }
    ZelFileBuilder file;
    // A stored name is kept even when the type of the device is not one the reader supports.
    MeasurementBuilder(file, "VesDeviceSpec").measurement().set("Name", "scan");
    const AnyMeasurement measurement = read(file);
    EXPECT_EQ(std::get<UnsupportedMeasurement>(measurement).reason, "unsupported device spec node type");
    EXPECT_EQ(std::get<UnsupportedMeasurement>(measurement).name, L"scan");
}

} // namespace
} // namespace zel::measurement
