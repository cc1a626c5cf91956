/*
 * Builds small measurement files, opens them and asks the exported Measurement, Instrument,
 * MeasurementSample and MeasurementGeometry objects about them. openMeasurement writes and opens a
 * file and keeps nothing but the Measurement, and openSample goes one step further to its first
 * sample. NARROW and WIDE read texts through getters that fill a caller's buffer. Refusals show in
 * return values and in CapturedLog, whose take() hands over the messages since the last take and
 * so can also prove silence. Expected numbers are mostly ones that can be worked out by hand, such
 * as those of an ideal white.
 */
#include <zel/decoding/measurements.h>

#include <array>
#include <atomic>
#include <cmath>
#include <functional>
#include <memory>
#include <thread>

#include <gtest/gtest.h>

#include "color/cie_observers.h"
#include "interface/owned.h"
#include "support/captured_log.h"
#include "support/measurement_builder.h"
#include "support/opened_file.h"

namespace zel::interface {
namespace {

using test::CapturedLog;
using test::GroupBuilder;
using test::MeasurementBuilder;
using test::OpenedFile;
using test::TestTexture;
using test::ZelFileBuilder;
using Floats = std::vector<float>;
using Messages = std::vector<std::string>;

/// From a file that is closed and gone by the time that the measurement is used.
Owned<Measurement> openMeasurement(const std::function<void(MeasurementBuilder&)>& build)
{
    ZelFileBuilder builder;
    MeasurementBuilder measurement(builder);
    build(measurement);
    OpenedFile file(builder, true);
    // The handle points into file, which lives until the result has been created and is destroyed
    // after that. From then on the measurement has to stand on its own.
    return Owned<Measurement>(Measurement::create(handleOn<ZelMeasurementHandle>(
        &file.get<container::ZelMeasurementNode>("@Materials/Fabric/@Measurements/0"))));
}

/// The only sample of a measurement in one geometry.
Owned<MeasurementSample> openSample(const TestTexture& values, const test::TestGeometry& geometry = {})
{
    // The measurement is a temporary that dies at the end of this statement, so a sample from here
    // has already outlived it.
    return Owned<MeasurementSample>(openMeasurement([&](MeasurementBuilder& built) {
                                        built.addGeometry("a", geometry);
                                        built.addSample("a", values);
                                    })->getSample(0));
}

// The getter is told the size in bytes, not in characters: 400 where wchar_t has four. The zeroed
// buffer makes a getter that writes nothing come out as an empty string.
template <class Char, class Getter>
std::basic_string<Char> textOf(const Getter& get)
{
    Char buffer[100] = {};
    get(buffer, static_cast<int>(sizeof buffer));
    return buffer;
}
// Macros, since getter is a bare member name that is pasted into the call.
#define NARROW(object, getter) textOf<char>([&](char* b, int size) { return (object).getter(b, size); })
#define WIDE(object, getter) textOf<wchar_t>([&](wchar_t* b, int size) { return (object).getter(b, size); })

std::string prefixed(const char* word)
{
    return std::string(container::kVendorPrefix) + word;
}

TEST(MeasurementsTest, HostsLearnWhoMeasuredWhatAndWhen)
{
    const auto measurement = openMeasurement([](MeasurementBuilder& built) {
        built.measurement().set("Name", "first").timestamp("datetime", "2021-03-04T05:06:07Z");
        built.measurement().set("Version", {1, 7, 2});
        built.device().set("Manufacturer", "Maker").set("Model", "M1").set("SerialNumber", "42");
        built.device().set("CalibrationStandard", "tile");
        built.addGeometry("a", {});
        built.addSample("a", {.values = {1, 1, 1}, .colorSpec = "sRGB,E"});
    });
    int version[3] = {};
    EXPECT_TRUE(measurement->getVersion(version[0], version[1], version[2]));
    EXPECT_EQ((std::array{version[0], version[1], version[2]}), (std::array{1, 7, 2}));
    EXPECT_TRUE(measurement->isSupported());
    EXPECT_EQ(WIDE(*measurement, getName), L"first");
    EXPECT_EQ(NARROW(*measurement, getDateTime), "2021-03-04T05:06:07Z");
    char cut[5];
    // The date has 20 characters and needs 21 bytes with its null. This full size is returned even
    // if the buffer is smaller; the five bytes then hold "2021" and a null.
    EXPECT_EQ(measurement->getDateTime(cut, 5), 21);
    EXPECT_STREQ(cut, "2021");
    EXPECT_EQ(measurement->getNumSamples(), 1);
    for (int index : {-1, 1})
        EXPECT_FALSE(measurement->getSample(index)) << index;

    const Owned<Instrument> instrument(measurement->getInstrument());
    EXPECT_EQ(WIDE(*instrument, getManufacturer), L"Maker");
    EXPECT_EQ(WIDE(*instrument, getModel), L"M1");
    EXPECT_EQ(WIDE(*instrument, getSerialNumber), L"42");
    EXPECT_EQ(WIDE(*instrument, getCalibrationStandard), L"tile");
    EXPECT_EQ(NARROW(*instrument, getInstrumentClass), "MultiAngle");

    CapturedLog log;
    // "MultiAngle" has ten characters and needs eleven bytes. Unlike getDateTime, this getter does
    // not shorten the text: it fails and logs.
    char small[10];
    EXPECT_FALSE(instrument->getInstrumentClass(small, sizeof small));
    EXPECT_EQ(log.take(),
              Messages{"error: zel::decoding::v1_9::Instrument::getInstrumentClass(): Insufficient "
                       "output string buffer size"});
}

TEST(MeasurementsTest, AnUnsupportedMeasurementTellsItsNameAndTheLogWhy)
{
    // Has to exist before the measurement is opened, because the warning comes during that.
    CapturedLog log;
    const auto measurement = openMeasurement([](MeasurementBuilder& built) {
        built.measurement().set("Version", {1, 9, 0}).set("Name", "later");
    });
    EXPECT_EQ(log.take(),
              Messages{"warning: Measurement \"later\" is not supported: measurement node version "
                       "1.9.0is not supported"});
    EXPECT_FALSE(measurement->isSupported());
    EXPECT_EQ(WIDE(*measurement, getName), L"later");
    // Apart from its name, an unsupported measurement gives neutral answers: zero, null or false.
    // Neither they nor the null handle below leave a message, as the empty log at the end shows.
    EXPECT_EQ(measurement->getNumSamples(), 0);
    EXPECT_EQ(measurement->getDateTime(nullptr, 0), 0);
    EXPECT_EQ(measurement->getNumPreviewSamples(), 0);
    EXPECT_FALSE(measurement->getSample(0));
    EXPECT_FALSE(measurement->getInstrument());
    float pixel[3];
    EXPECT_FALSE(measurement->getPreviewImage(0, "sRGB,E", pixel, 1, 1, 0));
    EXPECT_FALSE(Measurement::create(nullptr));
    EXPECT_EQ(log.take(), Messages());
}

TEST(MeasurementsTest, AssignedObjectsAreDestroyedOneByOne)
{
    const auto first = openSample({.values = {1, 2, 3}, .colorSpec = "sRGB,E"});
    // release() takes the object away from Owned, so the test itself has to destroy it.
    MeasurementSample* second = openSample({.values = {4, 5, 6}, .colorSpec = "sRGB,E"}).release();
    *second = *first;
    float value[3];
    EXPECT_TRUE(second->getValue(value, 0, 0));
    EXPECT_EQ(value[0], 1);
    // destroy sets the pointer to null, so the second call finds nothing to destroy. The first
    // sample must keep its values although the destroyed one was assigned from it.
    MeasurementSample::destroy(&second);
    EXPECT_FALSE(second);
    MeasurementSample::destroy(&second);
    EXPECT_TRUE(first->getValue(value, 0, 0));
}

TEST(MeasurementsTest, GeometriesSayFromWhereASampleIsLitAndSeen)
{
    const auto measurement = openMeasurement([](MeasurementBuilder& built) {
        // Light from -y lies in the plane of the surface: inclination 90, azimuth 270. Its mirror
        // direction is +y, 90 degrees from the view along the normal, hence the angles 90, 90, 0.
        built.addGeometry("lamp", {.light = {0, -1, 0}, .view = {0, 0, 1}});
        // The light is at inclination 45 and azimuth 45, so its mirror direction is at 45 and 225.
        // The view at 30 and 225 is 45 - 30 = 15 degrees away from that.
        built.addGeometry("45as15",
                          {.light = {0.5, 0.5, 0.70710678}, .view = {-0.35355339, -0.35355339, 0.8660254}});
        const GroupBuilder geometries = built.device().group("@Geometries");
        // Writes the groups of a geometry by hand, for emitters that are no single direction. The
        // emitter's group is returned so that the caller can add what its type needs.
        const auto add = [&](const char* name, const char* emitterKey) {
            const GroupBuilder geometry = geometries.group(name, "MeasurementGeometry");
            geometry.group("Aperture", "DiscAperture").set("Diameter", 6.0f);
            geometry.group("Pickup", "OrthographicView").set("Direction", {0.0, 0.0, 1.0});
            return geometry.group("Emitter", emitterKey);
        };
        add("ring", "AnnularLight").set("InclinationAngle", 45.0);
        add("through", "SphereGeometry").set("Geometry", "Diffuse");
        add("trap", "SphereGeometry")
            .set("Geometry", "SpecularExcluded")
            .set("SpecularExcludedApexAngle", 10.0);
        // In the order of the cases below, which are matched by index.
        for (const char* name : {"lamp", "45as15", "ring", "through", "trap"})
            built.addSample(name, {.values = {1, 1, 1}, .colorSpec = "sRGB,E"});
    });
    using Answers = std::map<std::string, Floats>;
    const struct
    {
        std::string emitter, illumination;
        // Which questions the geometry answers at all, and with what: angles in degrees, flags as
        // 0 or 1.
        Answers answers;
    } cases[] = {
        {"DirectionalLight",
         "M1_Daylight",
         {{"emitter", {90, 270}}, {"pickup", {0, 0}}, {"angles", {90, 90, 0}}}},
        {"DirectionalLight",
         "M1_Daylight",
         {{"emitter", {45, 45}}, {"pickup", {30, 225}}, {"angles", {45, 15, 0}}}},
        {"AnnularLight", "Custom", {{"inclination", {45}}, {"pickup", {0, 0}}}},
        {"SphereGeometry", "Custom", {{"transmission", {1}}, {"pickup", {0, 0}}}},
        {"SphereGeometry", "Custom", {{"transmission", {0}}, {"included", {0}}, {"pickup", {0, 0}}}},
    };
    for (int i = 0; i < 5; ++i) {
        SCOPED_TRACE(i);
        const Owned<MeasurementSample> sample(measurement->getSample(i));
        EXPECT_EQ(NARROW(*sample, getIlluminationCondition), cases[i].illumination);
        EXPECT_FALSE(sample->getGeometry(0, 1));
        const Owned<MeasurementGeometry> geometry(sample->getGeometry(0, 0));
        EXPECT_EQ(NARROW(*geometry, getEmitterType), prefixed(cases[i].emitter.c_str()));
        EXPECT_EQ(NARROW(*geometry, getPickupType), prefixed("OrthographicView"));
        EXPECT_EQ(geometry->getApertureDiameter(), 6);
        EXPECT_EQ(WIDE(*geometry, getApertureName), L"6.0 mm");

        // Collects the getters that succeed; a, b, c and flag have no value before one does.
        Answers answers;
        float a, b, c;
        bool flag;
        if (geometry->getPolarEmitterCoordinates(a, b))
            answers["emitter"] = {a, b};
        if (geometry->getPolarPickupCoordinates(a, b))
            answers["pickup"] = {a, b};
        if (geometry->getThetaAspecularCoordinates(a, b, c))
            answers["angles"] = {a, b, c};
        if (geometry->getAnnularEmitterInclination(a))
            answers["inclination"] = {a};
        if (geometry->getTransmissionFlag(flag))
            answers["transmission"] = {static_cast<float>(flag)};
        if (geometry->getSpecularIncludedFlag(flag))
            answers["included"] = {static_cast<float>(flag)};
        // operator[] turns a missing answer into an empty vector, which fails on its size before
        // an element is read.
        for (const auto& [name, values] : cases[i].answers) {
            ASSERT_EQ(answers[name].size(), values.size()) << name;
            for (size_t k = 0; k < values.size(); ++k)
                EXPECT_NEAR(answers[name][k], values[k], 1e-3) << name;
        }
        // Catches answers that the case does not list, such as a specular flag for "through".
        EXPECT_EQ(answers.size(), cases[i].answers.size());
    }
}

TEST(MeasurementsTest, PixelsOfAnImageHaveTheirOwnApertures)
{
    const auto sample = openSample({.width = 4, .height = 2, .values = Floats(24, 1), .colorSpec = "sRGB,E"},
                                   {.columns = 4, .rows = 2});
    // Row first, then column; the aperture's name has them the other way round.
    const Owned<MeasurementGeometry> geometry(sample->getGeometry(1, 3));
    EXPECT_EQ(WIDE(*geometry, getApertureName), L"Pixel 3, 1");
    EXPECT_FLOAT_EQ(geometry->getApertureDiameter(), std::sqrt(200.0f));
    EXPECT_EQ(sample->getRows(), 2);
    EXPECT_EQ(sample->getColumns(), 4);
}

TEST(MeasurementsTest, SamplesSayWhatTheirChannelsAre)
{
    const test::TestGeometry mirror{.view = {-0.70710678, 0, 0.70710678}, .standard = "ASTM_D523_Gloss"};
    const auto color = openSample({.values = {1, 1, 1}, .colorSpec = "sRGB,E"});
    // The same three values as color: the colour spec alone makes them a spectrum.
    const auto spectrum = openSample({.values = {1, 1, 1}, .colorSpec = "400,500,600 nm"});
    const auto gloss = openSample({.values = {0.5f}, .colorSpec = "sensor"}, mirror);
    const struct
    {
        const MeasurementSample& sample;
        bool isTrichromatic, isSpectral, isGloss;
        int channels;
        std::string colorSpace;
    } cases[] = {{*color, true, false, false, 3, "sRGB,E"},
                 {*spectrum, false, true, false, 3, ""},
                 {*gloss, false, false, true, 1, ""}};
    for (const auto& [sample, isTrichromatic, isSpectral, isGloss, channels, colorSpace] : cases) {
        EXPECT_EQ(sample.isTrichromatic(), isTrichromatic);
        EXPECT_EQ(sample.isSpectral(), isSpectral);
        EXPECT_EQ(sample.isGloss(), isGloss);
        EXPECT_EQ(sample.getChannels(), channels);
        EXPECT_EQ(NARROW(sample, getColorSpace), colorSpace);
        EXPECT_EQ(NARROW(sample, getSampleType), prefixed("ReflectanceSample"));
        // An empty name still needs its terminating null, and the size counts bytes.
        EXPECT_EQ(sample.getName(nullptr, 0), static_cast<int>(sizeof(wchar_t)));
        // Room for the three channels of spectrum, since getWavelengths is not told a size.
        float value = 0, wavelengths[3];
        EXPECT_EQ(sample.getAsGlossValue(value), isGloss);
        EXPECT_EQ(sample.getWavelengths(wavelengths), isSpectral);
    }
}

TEST(MeasurementsTest, WhiteHasTheReflectanceFactorOneUnderAnyLight)
{
    for (const float polarAngle : {0.0f, 20.0f, 45.0f, 75.0f}) {
        const double angle = polarAngle / 180 * M_PI;
        // White stores cos(angle) / pi, and the factor is the stored value x pi / cos(angle). At
        // 45 degrees 0.7071 / pi = 0.2251 is stored, and 0.2251 x pi / 0.7071 gives 1 again.
        const float white = static_cast<float>(std::cos(angle) / M_PI);
        const auto color = openSample({.values = {white, white, white}, .colorSpec = "sRGB,E"},
                                      {.light = {std::sin(angle), 0, std::cos(angle)}});
        // The light leans towards y here and towards x above: the azimuth must not matter.
        const auto spectrum = openSample({.values = {white, white, white}, .colorSpec = "400,500,600 nm"},
                                         {.light = {0, std::sin(angle), std::cos(angle)}});
        Floats factors(6);
        EXPECT_TRUE(color->getAsTrichromaticReflectanceFactors(factors.data(), 0, 0, "AdobeRGB,E"));
        // 450 lies between two stored wavelengths and has to be interpolated; 500 and 600 are
        // stored.
        const float wavelengths[] = {450, 500, 600};
        EXPECT_TRUE(spectrum->getAsSpectralReflectanceFactors(factors.data() + 3, 0, 0, wavelengths, 3));
        for (float factor : factors)
            EXPECT_NEAR(factor, 1, 1e-4) << polarAngle;
    }
}

TEST(MeasurementsTest, LightFromBelowLeavesOnlyTheStoredValues)
{
    const auto measurement = openMeasurement([](MeasurementBuilder& built) {
        // With z = -0.6 the light is under the surface, where its cosine is negative and a
        // reflectance factor has no meaning. Previews show reflectance factors, so they are
        // refused as well.
        built.addGeometry("a", {.light = {0.8, 0, -0.6}});
        built.addSample("a", {.values = {1, 1, 1}, .colorSpec = "sRGB,E"});
    });
    const Owned<MeasurementSample> sample(measurement->getSample(0));
    float value[3];
    EXPECT_TRUE(sample->getValue(value, 0, 0));
    EXPECT_TRUE(sample->getAsTrichromaticValue(value, 0, 0, "sRGB,E"));
    EXPECT_FALSE(sample->getAsTrichromaticReflectanceFactors(value, 0, 0, "sRGB,E"));
    EXPECT_FALSE(measurement->getPreviewImage(0, "sRGB,E", value, 1, 1, 0));
}

TEST(MeasurementsTest, SpectraOfPrimariesGiveTheirColorBack)
{
    // Weighted with the colour-matching functions, whose y has the sum 1, a spectrum is CIE XYZ again.
    const color::SpectrumArray observer = color::makeCie1931Observer();
    const auto& wavelengths = observer.wavelengths;
    const int count = static_cast<int>(wavelengths.size());
    for (int primary = 0; primary < 3; ++primary) {
        Floats value(3);
        value[primary] = 1;
        const auto sample = openSample({.values = value, .colorSpec = "sRGB,E"});
        float xyz[3];
        Eigen::VectorXf spectrum(count);
        ASSERT_TRUE(sample->getAsTrichromaticValue(xyz, 0, 0, "XYZ,E"));
        ASSERT_TRUE(sample->getAsSpectralValue(spectrum.data(), 0, 0, wavelengths.data(), count));
        // The 3 x count matrix times the spectrum gives three sums for X, Y and Z. Divided by the
        // sum of row 1, which is y, a spectrum of ones would have Y = 1.
        const Eigen::VectorXf weighted = observer.values * spectrum / observer.values.row(1).sum();
        for (int i = 0; i < 3; ++i)
            EXPECT_NEAR(weighted[i], xyz[i], 0.002) << primary;
    }
}

TEST(MeasurementsTest, ConversionsAnswerTheSameEachTime)
{
    const auto sample = openSample({.values = {0.1f, 0.2f, 0.3f}, .colorSpec = "sRGB,E"});
    CapturedLog log;
    float first[3], again[3];
    // More colour spaces than a sample remembers.
    for (const char* name : {"XYZ", "sRGB,E", "AdobeRGB,E", "P3,E", "Rec2020,E", "ACEScg,E"})
        for (float* value : {first, again, again}) {
            // The first call fills first, the next two fill again. The comparison is exact, so a
            // repeated conversion must give the very same numbers; it is skipped while again is
            // still unset.
            EXPECT_TRUE(sample->getAsTrichromaticValue(value, 0, 0, name)) << name;
            EXPECT_TRUE(value == first || std::equal(first, first + 3, again)) << name;
        }
    EXPECT_EQ(log.take(), Messages());
    for (int i = 0; i < 2; ++i) {
        EXPECT_TRUE(sample->getAsTrichromaticValue(first, 0, 0, "sRGB,E,matt"));
        EXPECT_EQ(log.take().size(), 1u); // the same warning for each call
    }
    // An unknown name, a null name and a row or column out of range fail without a message, while
    // the negative count below logs one.
    EXPECT_FALSE(sample->getAsTrichromaticValue(first, 0, 0, "nothing"));
    EXPECT_FALSE(sample->getAsTrichromaticValue(first, 0, 0, nullptr));
    EXPECT_FALSE(sample->getAsTrichromaticValue(first, 1, 0, "XYZ"));
    EXPECT_FALSE(sample->getAsTrichromaticValue(first, 0, -1, "XYZ"));
    EXPECT_EQ(log.take(), Messages());
    EXPECT_FALSE(sample->getAsSpectralValue(first, 0, 0, first, -1));
    EXPECT_EQ(log.take().size(), 1u);
}

TEST(MeasurementsTest, ThreadsMayAskForTheirFirstConversionsAtOnce)
{
    const std::string names[] = {"XYZ", "sRGB,E", "AdobeRGB,E", "P3,E", "Rec2020,E", "ACEScg,E"};
    for (int round = 0; round < 20; ++round) {
        // A new sample for each round, so that threads compete for its first conversions again.
        const auto sample = openSample({.values = {1, 1, 1}, .colorSpec = "sRGB,E"});
        std::atomic<int> numWhites = 0;
        std::vector<std::thread> threads;
        for (int thread = 0; thread < 8; ++thread)
            threads.emplace_back([&, thread] {
                for (int i = 0; i < 6; ++i) {
                    float color[3];
                    // Threads start at different names, thread 1 at "sRGB,E" for example, but 6
                    // starts at "XYZ" like 0. So both different and equal conversions can be under
                    // way at once.
                    const std::string& name = names[(i + thread) % 6];
                    sample->getAsTrichromaticValue(color, 0, 0, name.c_str());
                    // The white of E is 1, 1, 1 in all six spaces, so the sum is 3. The threads
                    // just count, and the expectation runs after the joins: 8 threads x 6 names =
                    // 48.
                    numWhites += std::abs(color[0] + color[1] + color[2] - 3) < 1e-4f;
                }
            });
        for (std::thread& thread : threads)
            thread.join();
        EXPECT_EQ(numWhites, 8 * 6);
    }
}

TEST(MeasurementsTest, PreviewsComeInAnySizeAndOrigin)
{
    // cos(45 degrees) / pi, about 0.2251, which the preview shows as 1.
    const float white = static_cast<float>(std::sqrt(0.5) / M_PI);
    const auto measurement = openMeasurement([&](MeasurementBuilder& built) {
        built.addGeometry("image", {.columns = 2, .rows = 2, .illumination = ""});
        Floats values;
        // Row by row: 0 and 0.25, then 0.5 and 1, with three equal channels each.
        for (float grey : {0.0f, 0.25f, 0.5f, 1.0f})
            values.insert(values.end(), 3, grey * white);
        built.addSample("image", {.width = 2, .height = 2, .values = values, .colorSpec = "sRGB,E"});
    });
    ASSERT_EQ(measurement->getNumPreviewSamples(), 1);
    int width, height;
    EXPECT_TRUE(measurement->getPreviewImageInfo(0, width, height));
    EXPECT_EQ(width, 2);
    EXPECT_EQ(height, 2);
    EXPECT_FALSE(measurement->getPreviewImageInfo(1, width, height));

    // A larger picture has its pixel i at (i + 1/2) x the ratio of the sizes, where 0 is the first one's
    // centre.
    const struct
    {
        // Origin 0 keeps the stored order of the rows and 1 reverses it, so that 0.5 and 1 come
        // first.
        int width, height, origin;
        // A width of 1 averages each row to 0.125 and 0.75, and a single pixel averages all four:
        // 1.75 / 4 = 0.4375. With four rows, i = 0 lies at 0.5 x 2 / 4 = 0.25 and gets 0.125 +
        // 0.25 x 0.625 = 0.28125. i = 2 lies at 1.25, past the last centre, and takes the last
        // row's 0.75.
        Floats greys;
    } cases[] = {
        {2, 2, 0, {0, 0.25f, 0.5f, 1}},
        {2, 2, 1, {0.5f, 1, 0, 0.25f}},
        {1, 1, 0, {0.4375f}},
        {1, 2, 1, {0.75f, 0.125f}},
        {1, 4, 0, {0.28125f, 0.59375f, 0.75f, 0.75f}},
        {1, 4, 1, {0.59375f, 0.28125f, 0.125f, 0.125f}},
    };
    for (const auto& [width, height, origin, greys] : cases) {
        Floats image(3 * width * height);
        ASSERT_TRUE(measurement->getPreviewImage(0, "sRGB,E", image.data(), width, height, origin));
        for (size_t i = 0; i < image.size(); ++i)
            EXPECT_NEAR(image[i], greys[i / 3], 1e-5)
                << width << " x " << height << " from " << origin << ", " << i;
    }

    CapturedLog log;
    float pixel[3];
    // Row by row one more argument is valid while the later ones stay wrong, which pins the order
    // of the checks: image, size, origin, colour space. The last two rows try a null and an
    // unknown colour space.
    const struct
    {
        const char* colorSpace;
        float* image;
        int width, origin;
        std::string message;
    } refusals[] = {{nullptr, nullptr, 0, 2, "pImage"},
                    {nullptr, pixel, 0, 2, "iWidth / iHeight"},
                    {nullptr, pixel, 1, 2, "iTextureOrigin"},
                    {nullptr, pixel, 1, 1, "sTargetColorSpace"},
                    {"nothing", pixel, 1, 1, "sTargetColorSpace"}};
    for (const auto& [colorSpace, image, width, origin, message] : refusals) {
        EXPECT_FALSE(measurement->getPreviewImage(0, colorSpace, image, width, 1, origin));
        EXPECT_EQ(log.take(),
                  Messages{"error: zel::decoding::v1_9::Measurement::getPreviewImage(): Invalid value for " +
                           message});
    }
}

TEST(MeasurementsTest, PreviewsOfGlossAreGrey)
{
    const auto measurement = openMeasurement([](MeasurementBuilder& built) {
        built.addGeometry("a", {.light = {0, 0, 1}, .view = {0, 0, 1}, .standard = "ASTM_D523_Gloss"});
        built.addSample("a", {.values = {0.0244f}, .colorSpec = "sensor"}); // half of black glass: 0.0488
    });
    float pixel[3];
    // In XYZ with the white E a grey has three equal numbers, so 0.0244 / 0.0488 = 0.5 is expected
    // in all channels.
    ASSERT_TRUE(measurement->getPreviewImage(0, "XYZ,E", pixel, 1, 1, 0));
    for (float value : pixel)
        EXPECT_NEAR(value, 0.5, 1e-3);
}

} // namespace
} // namespace zel::interface
