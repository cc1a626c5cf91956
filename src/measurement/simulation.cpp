/*
 * Computes what an instrument would measure on a material by evaluating a CPU decoder. simulate
 * settles the colour conversion first and then goes through the device's geometries;
 * simulateGeometry fills one image for each, and integrate averages the decoder's output for one
 * pixel over light directions and aperture points. The averages are formed in the decoder's
 * channels and converted once per pixel. Cancelling passes up as a null pointer, and what has been
 * computed by then is dropped.
 */
#include "measurement/simulation.h"

#include <numbers>
#include <stdexcept>

#include "base/message_format.h"

namespace zel::measurement {

namespace {

/// Leads from places around the middle of the material, in millimetres, to texels.
class TexelPositions
{
public:
    // A width or height of 0 makes its factor infinite, so at() must not be used then; integrate
    // checks that first.
    explicit TexelPositions(const decode::CPUDecoder& decoder)
        : perWidth_(1.0 / decoder.getWidthMM()), perHeight_(1.0 / decoder.getHeightMM())
    {
        if (decoder.getTargetTextureOrigin() == base::TextureOrigin::TopLeft)
            perHeight_ = -perHeight_; // rows go down
    }

    decode::TexelPosition at(const Aperture::Point& point) const
    {
        // The middle of the material lies at 0.5: on a material 50 mm wide, x = 10 gives u = 0.7.
        return {.u = static_cast<float>(0.5 + point.x * perWidth_),
                .v = static_cast<float>(0.5 + point.y * perHeight_)};
    }

private:
    // Texture coordinates per millimetre. perHeight_ is negative when the texture starts at the
    // top left.
    double perWidth_, perHeight_;
};

/// Writes what one pixel shows, in the decoder's channels.
void integrate(const CPUDecoderMeasurementSimulation& simulation, const Geometry& geometry,
               const Aperture& aperture, std::span<float> color)
{
    const auto& [decoder, numSamples, colorSpec] = simulation;
    // Without a size in millimetres the aperture can't be laid over the material, so a single
    // default position with weight 1 takes the place of the sampled points.
    const bool hasSize = decoder.getWidthMM() != 0 && decoder.getHeightMM() != 0;
    const TexelPositions positions(decoder);
    // Either has one element or as many as there are samples.
    const std::vector<DirectionSample> lights = sampleDirections(geometry.emitter, numSamples);
    const std::vector<PointSample> points =
        hasSize ? aperture.samplePoints(numSamples) : std::vector<PointSample>{{0, 0, 1}};
    const brdf::Vector3 view = toVector3(geometry.pickup);
    // White reads 1 under a sphere, but the cosine of the light over pi under a lamp.
    const bool isSphere = std::holds_alternative<IdealDiffuseIllumination>(geometry.emitter);

    // eval writes to color anew in each round, so the sums are kept apart, in double precision.
    std::vector<double> sums(color.size());
    double whole = 0;
    // One light and 100 points make 100 rounds that all use light 0. With 100 of both, light i
    // goes with point i, which makes 100 rounds and not 10,000.
    for (size_t i = 0; i < std::max(lights.size(), points.size()); ++i) {
        const auto& [light, lightWeight] = lights[lights.size() > 1 ? i : 0];
        const auto& [u, v, pointWeight] = points[points.size() > 1 ? i : 0];
        decoder.eval(hasSize ? positions.at(aperture.pointAt(u, v)) : decode::TexelPosition{},
                     toVector3(light), view, color.data(), nullptr);
        const double weight = lightWeight * pointWeight;
        // For a lamp the divisor is the sum of the weights, which leaves a plain average: at 45
        // degrees white reads about 0.707 / pi = 0.225. For a sphere it is what white itself would
        // add up to, so white reads 1.
        whole += isSphere ? weight * light.z() / std::numbers::pi : weight;
        for (size_t channel = 0; channel < color.size(); ++channel)
            sums[channel] += weight * color[channel];
    }
    for (size_t channel = 0; channel < color.size(); ++channel)
        color[channel] = static_cast<float>(sums[channel] / whole);
}

/// Null when the listener cancels.
items::TexturePointer simulateGeometry(const CPUDecoderMeasurementSimulation& simulation,
                                       const Geometry& geometry, const color::ColorTransform& transform,
                                       const base::Progress& progress)
{
    const auto [columns, rows] = geometry.grid;
    if (!progress.isMuted())
        progress.log((base::basic_format<wchar_t>(L"Simulating %1% x %2% geometry %3%") %
                      std::to_wstring(columns) % std::to_wstring(rows) % geometry.name)
                         .str());
    auto values = std::make_shared<base::Image<float>>(columns, rows, 1, transform.getNumOutputChannels());
    // One buffer for all pixels. Its size tells integrate how many channels to sum up.
    std::vector<float> color(transform.getNumInputChannels());
    base::PartitionedProgress pixels(&progress, columns * rows);
    for (uint64_t row = 0; row < rows; ++row)
        for (uint64_t column = 0; column < columns; ++column) {
            // Asked before each pixel, so a cancel waits for one integration at most.
            if (progress.isCancelled())
                return nullptr;
            integrate(simulation, geometry, geometry.getAperture(row, column), color);
            transform.apply({color.data(), color.data() + color.size(), color.size()},
                            {values->pixel(column, row), values->channels()});
            pixels.nextPart();
        }
    return values;
}

} // namespace

std::shared_ptr<const Measurement>
CPUDecoderMeasurementSimulation::simulate(const DevicePointer& device, const base::Progress& progress) const
{
    if (numSamples == 0)
        throw std::invalid_argument("a simulated measurement needs samples");
    const color::ColorSpec& source = *decoder.getTargetColorSpec();
    // Without a colorSpec the target is the source itself. A transform is created even then, so
    // the loops need no special case.
    const color::ColorSpec& target = colorSpec ? *colorSpec : source;
    const color::ColorTransformPointer transform = source.createTransformTo(target);
    if (!transform)
        throw std::runtime_error("cannot convert from CPU decoder color spec to intended target color spec");
    // Throws for a target that a sample can't express, before any time goes into pixels.
    const SampleColorSpec sampleColorSpec = toSampleColorSpec(target);

    auto measurement =
        std::make_shared<Measurement>(Measurement{.name = L"simulated measurement", .device = device});
    base::PartitionedProgress geometries(&progress, device->geometries.size());
    for (const GeometryPointer& geometry : device->geometries) {
        auto values = simulateGeometry(*this, *geometry, *transform, geometries);
        if (!values)
            return nullptr;
        // The values were converted to the same target that sampleColorSpec was derived from, so
        // channels and specification belong together.
        measurement->samples.push_back(std::make_shared<Sample>(Sample{.kind = Sample::Kind::Reflectance,
                                                                       .geometry = geometry,
                                                                       .colorSpec = sampleColorSpec,
                                                                       .values = std::move(values)}));
        geometries.nextPart();
    }
    // Catches a cancel that came after the check for the last pixel.
    return progress.isCancelled() ? nullptr : measurement;
}

} // namespace zel::measurement
