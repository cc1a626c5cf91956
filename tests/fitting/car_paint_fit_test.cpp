#include <gtest/gtest.h>

#include "decode/carpaint2/brdf_evaluation.h"
#include "fitting/car_paint_fit.h"
#include "fitting/surface.h"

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
        data.colorTable = {1, 3, 1, 3};
        std::ranges::copy(std::array{0.8f, 0.2f, 0.1f, 0.7f, 0.2f, 0.2f, 0.0f, 0.0f, 0.0f},
                          data.colorTable.data());
        data.colorTableSpec = color::defaultXyzColorSpec();
        const float ior = 1.5f;
        data.coating.setUp(FittingCoat{ior, true}.spec(),
                           {.ior = items::makeConstantResource({&ior, 1}, base::TextureChannel::Ior)},
                           color::defaultXyzColorSpec());
        coat = brdf::createLayerTransmissionModel(data.coating);
    }

    Xyz reflect(const brdf::Vector3& light, const brdf::Vector3& view) const
    {
        Xyz color;
        carpaint2::evalCpa2Brdf(data, carpaint2::enterCoat({coat.get(), 1.5f}, light, view), 1.0f,
                                color.data());
        return color;
    }
};

measurement::Measurement toMeasurement(const BrdfInputSamples& samples,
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
    const BrdfInputSamples samples = measure(paint, 75);
    decode::Svbrdf svbrdf;
    EXPECT_FALSE(fitSvbrdfToMeasurement(toMeasurement(samples, Kind::Sphere), paint.data,
                                        color::defaultXyzColorSpec(), svbrdf));
    EXPECT_FALSE(svbrdf.model());
    ASSERT_TRUE(fitSvbrdfToMeasurement(toMeasurement(samples, Kind::MultiAngle), paint.data,
                                       color::defaultXyzColorSpec(), svbrdf));
    EXPECT_LT(difference(measure(paint, 60), measure(readSurface(svbrdf, {1.5f, true}), 60)), 0.07f);
}

} // namespace
} // namespace zel::fitting
