/*
 * Fits a surface with one GGX lobe to car paints and checks that it reflects like its source. One
 * test starts from samples evaluated from a hand-made CPA2 paint, the other from paint files that
 * are built, decoded and then fitted. Paint and DecodedPaint both offer a reflect method, so
 * measure can turn either into the same kind of sample tuples as the surface read back from the
 * fit. The function difference reduces two such lists to one number, which has to stay below a
 * tolerance.
 */
#include <gtest/gtest.h>

#include "decode/carpaint2/brdf_evaluation.h"
#include "fitting/car_paint_fit.h"
#include "fitting/surface.h"
#include "support/car_paint.h"
#include "support/opened_file.h"

namespace zel::fitting {
namespace {

namespace carpaint2 = decode::carpaint2;

/// Red paint with three lobes under a coat. Its table is violet where the light grazes, and empty at the end.
struct Paint
{
    carpaint2::CarPaintBRDF data;
    std::shared_ptr<const brdf::ClearCoatTransmissionModel> coat;

    Paint()
    {
        data.diffuse = 0.1f;
        data.lobes = {{0.3f, 0.2f, 0.3f}, {0.4f, 0.35f, 0.2f}, {0.3f, 0.5f, 0.1f}};
        // Three entries of three channels, which the nine floats copied next fill exactly; change
        // one only together with the other.
        data.colorTable = {1, 3, 1, 3};
        std::ranges::copy(std::array{0.8f, 0.2f, 0.1f, 0.7f, 0.2f, 0.2f, 0.0f, 0.0f, 0.0f},
                          data.colorTable.data());
        data.colorTableSpec = color::defaultXyzColorSpec();
        const float ior = 1.5f;
        data.coating.setUp(FittingCoat{ior, true}.spec(),
                           {.ior = items::makeConstantResource({&ior, 1}, base::TextureChannel::Ior)},
                           color::defaultXyzColorSpec());
        // The transmission model is built from the coating, so setUp has to run first. reflect
        // hands out its raw pointer, and this member keeps it alive.
        coat = brdf::createLayerTransmissionModel(data.coating);
    }

    Xyz reflect(const brdf::Vector3& light, const brdf::Vector3& view) const
    {
        Xyz color;
        // The 1.5 repeats the ior of the constructor. If the two differed, light would enter
        // another coat than the one the transmission model was built for.
        carpaint2::evalCpa2Brdf(data, carpaint2::enterCoat({{0, 0, 1}, 1.5f, coat.get()}, light, view), 1.0f,
                                color.data(), color.size());
        return color;
    }
};

// Wraps each tuple as a reflectance sample of one pixel with three channels. The identity matrix
// as colour specification leaves the numbers unchanged, so the fit sees the XYZ values that were
// evaluated.
measurement::Measurement toMeasurement(const BrdfSampleTuples& samples,
                                       measurement::DeviceDescription::Kind instrument)
{
    using measurement::Sample;

    const auto toDirection = [](const brdf::Vector3& v) { return measurement::Direction(v.x, v.y, v.z); };
    measurement::Measurement measurement{.name = L"",
                                         .device = std::make_shared<measurement::DeviceDescription>(
                                             measurement::DeviceDescription{instrument})};
    for (const auto& [light, view, color] : samples) {
        auto value = std::make_shared<base::Image<float>>();
        value->setSizeAndCopy({1, 1, 1, 3}, color.data());
        measurement.samples.push_back(std::make_shared<Sample>(
            Sample{.kind = Sample::Kind::Reflectance,
                   .geometry = std::make_shared<measurement::Geometry>(
                       measurement::Geometry{.emitter = measurement::SingleDirection{toDirection(light)},
                                             .pickup = toDirection(view),
                                             .aperture = measurement::makeDiscAperture(4)}),
                   .colorSpec = base::kIdentityMatrix3,
                   .values = value}));
    }
    return measurement;
}

TEST(CarPaintFit, OneGgxLobeLooksLikeThePaintThatWasMeasured)
{
    using Kind = measurement::DeviceDescription::Kind;

    const Paint paint;
    const BrdfSampleTuples samples = measure(paint, 75);
    decode::Svbrdf svbrdf;
    // The same samples are refused when their device is a sphere: the fit returns false and leaves
    // svbrdf without a model, so the object can be used again for the multi-angle device below.
    EXPECT_FALSE(fitSvbrdfToMeasurement(toMeasurement(samples, Kind::Sphere), paint.data,
                                        color::defaultXyzColorSpec(), svbrdf));
    EXPECT_FALSE(svbrdf.model());
    ASSERT_TRUE(fitSvbrdfToMeasurement(toMeasurement(samples, Kind::MultiAngle), paint.data,
                                       color::defaultXyzColorSpec(), svbrdf));
    // Both sides are measured with the same argument, so like is compared with like. The 1.5 and
    // true describe the same coat that Paint was set up with.
    EXPECT_LT(difference(measure(paint, 60), measure(readSurface(svbrdf, {1.5f, true}), 60)), 0.07f);
}

/// What the decoder sees, as the surfaces of these tests show it.
struct DecodedPaint
{
    // Held by reference, so the decoder has to outlive this wrapper.
    const decode::Cpa2CPU& decoder;

    Xyz reflect(const brdf::Vector3& light, const brdf::Vector3& view) const
    {
        Xyz color;
        decoder.eval({}, light, view, color.data(), nullptr);
        return color;
    }
};

TEST(CarPaintFit, PaintsFromFilesLookTheSameAsGgx)
{
    struct Lobe
    {
        float coefficient, roughness, f0;
    };
    const struct
    {
        const char* name;
        std::vector<Lobe> lobes;
        bool hasCoat;
        // Bounds the difference in reflected colour and, for paints with one lobe, also the
        // relative error of the fitted parameters.
        float tolerance;
        // Scales the table colour. Black paint uses 0.004, which turns 0.7, 0.5 and 0.3 into
        // 0.0028, 0.002 and 0.0012.
        float brightness = 1.0f;
    } cases[] = {
        {"one lobe", {{0.8f, 0.2f, 0.3f}}, true, 0.01f},
        {"one lobe without a coat", {{0.8f, 0.2f, 0.3f}}, false, 0.04f},
        {"two lobes", {{0.8f, 0.15f, 0.3f}, {0.8f, 0.4f, 0.3f}}, true, 0.03f},
        {"an unused lobe, then one", {{0, 0, 0}, {0.8f, 0.2f, 0.3f}}, true, 0.03f},
        {"black paint", {{0.8f, 0.2f, 0.1f}, {0, 0, 0}, {0.4f, 0.1f, 0.2f}}, true, 0.08f, 0.004f},
    };
    for (const auto& [name, lobes, hasCoat, tolerance, brightness] : cases) {
        SCOPED_TRACE(name);
        test::ZelFileBuilder builder;
        test::MaterialBuilder material(builder);
        const test::CarPaintNodes paint = addCarPaint(material, "GGXSpecularModel", hasCoat);
        material.set(
            paint.table, "Data",
            {.values = {0.7f * brightness, 0.5f * brightness, 0.3f * brightness}, .colorSpec = "sRGB,E"});
        material.set(paint.diffuse, "Color", {.values = {0.3f}});
        std::vector<test::TestTexture> coefficients, roughnesses, f0s;
        // The three lists stay in step: entry i of each belongs to lobe i, even when that lobe is
        // all zeros.
        for (const Lobe& lobe : lobes) {
            coefficients.push_back({.values = {lobe.coefficient}});
            roughnesses.push_back({.values = {lobe.roughness}});
            f0s.push_back({.values = {lobe.f0}});
        }
        material.setEach(paint.specular, "Color", coefficients);
        material.setEach(paint.specular, "Lobes", roughnesses);
        material.setEach(paint.specular, "Fresnel", f0s);
        addFlakes(material, paint, 8, {0}, 1, {{.values = {1, 1, 1}, .colorSpec = "sRGB,E"}});
        if (hasCoat)
            material.set(paint.whole, "IOR", {.values = {1.5f}});
        test::OpenedFile file(builder, true);
        decode::Cpa2CPU decoder;
        ASSERT_TRUE(decoder.loadFromNode(file.representation(), color::defaultSrgbColorSpec(),
                                         base::TextureOrigin::BottomLeft, nullptr));

        decode::Svbrdf svbrdf;
        ASSERT_TRUE(
            fitSvbrdfToCarPaint(decoder, color::defaultSrgbColorSpec(), svbrdf, base::Progress(nullptr)));
        EXPECT_EQ(svbrdf.hasClearcoat(), hasCoat);
        // Without a coat the index of refraction is 1, which matches the file, where IOR is set
        // for coated paints only.
        const Surface fitted = readSurface(svbrdf, {hasCoat ? 1.5f : 1.0f, true});
        EXPECT_LT(difference(measure(DecodedPaint{decoder}, 60), measure(fitted, 60)), tolerance);
        // The item has to be rebuilt before it is read, so that it holds the fit. A difference of
        // exactly 0 after loading means that storing loses nothing that shows.
        svbrdf.rebuildItem();
        decode::Svbrdf stored;
        stored.loadFromItem(*svbrdf.item(), color::defaultSrgbColorSpec(), nullptr);
        EXPECT_EQ(stored.hasClearcoat(), hasCoat);
        EXPECT_EQ(
            difference(measure(fitted, 60), measure(readSurface(stored, {hasCoat ? 1.5f : 1.0f, true}), 60)),
            0);
        // One fitted lobe that stands for several has no single counterpart in the file, so its
        // parameters are compared for paints with one lobe only.
        if (lobes.size() > 1)
            continue;
        // The table colour again, without brightness, which is 1 in both cases that get here. The
        // first channel should give a diffuse value of 0.3 * 0.7 = 0.21 and a specular product of
        // 0.7 * 0.8 * 0.3 = 0.168.
        const Xyz color{0.7f, 0.5f, 0.3f};
        for (int channel = 0; channel < 3; ++channel) {
            EXPECT_NEAR(fitted.diffuse[channel] / (0.3f * color[channel]), 1, tolerance);
            // Under a coat, F0 alone changes nothing that is seen.
            const float specular = color[channel] * lobes[0].coefficient * lobes[0].f0;
            EXPECT_NEAR(fitted.specular[channel] * fitted.f0 / specular, 1, tolerance);
        }
        EXPECT_NEAR(fitted.lobe[0] / lobes[0].roughness, 1, tolerance);
    }
}

} // namespace
} // namespace zel::fitting
