/*
 * Turns a sample node of a container into a Sample. The value node becomes a resource, and the
 * geometry decides how its numbers are stored: as an image with a pixel for each position, or as a
 * single pixel. Reflectance nodes with a gloss geometry take a stricter way that accepts only one
 * uniform sensor value. A value that is missing or doesn't fit raises std::runtime_error.
 */
#include "measurement/sample_reading.h"

#include <numeric>
#include <stdexcept>

#include "items/resource_reading.h"
#include "items/uniform_color.h"
#include "nodes/measurement_nodes.h"

namespace zel::measurement {

namespace {

using items::ResourcePointer;
using items::TexturePointer;

SampleColorSpec readColorSpec(const items::Resource& resource)
{
    if (!resource.colorSpec())
        throw std::runtime_error("unsupported sample color spec");
    return toSampleColorSpec(*resource.colorSpec());
}

TexturePointer makeSpot(std::span<const float> values)
{
    auto spot = std::make_shared<base::Texture<float>>();
    spot->assignFromBuffer(1, 1, 1, values.size(), values.data());
    return spot;
}

/// Nothing but the first `numChannels` channels of the first slice.
TexturePointer cropImage(TexturePointer image, uint64_t numChannels)
{
    // An image that is flat already and has no surplus channels is passed on without a copy.
    if (image->depth() == 1 && image->channels() <= numChannels)
        return image;
    // An image with too few channels keeps what it has, and Sample::getValue refuses it later.
    auto cropped = std::make_shared<base::Texture<float>>(image->width(), image->height(), 1,
                                                          std::min(image->channels(), numChannels));
    // The output has one slice, so its pixel count ends the loop after the first slice of the
    // input. Cropping 4 channels to 3 reads pixel 2 from offset 8 and writes it at offset 6.
    for (uint64_t i = 0; i < cropped->numPixels(); ++i)
        std::copy_n(image->data() + i * image->channels(), cropped->channels(),
                    cropped->data() + i * cropped->channels());
    return cropped;
}

TexturePointer loadImage(ResourcePointer resource, uint64_t numChannels)
{
    // Sample counts its rows from the top, so the texture is asked for in that orientation.
    TexturePointer image = items::takeTexture(std::move(resource), {.origin = base::TextureOrigin::TopLeft});
    if (!image || image->isEmpty())
        throw std::runtime_error("invalid measurement sample value");
    return cropImage(std::move(image), numChannels);
}

Sample makeGlossSample(const items::Resource& resource, GeometryPointer geometry)
{
    if (resource.isTexture)
        throw std::runtime_error("spatial variation in gloss measurement samples is not supported");
    if (resource.getNumChannels() != 1)
        throw std::runtime_error("gloss measurements must be a single integral value");
    SampleColorSpec colorSpec = readColorSpec(resource);
    // One channel alone doesn't prove a sensor response, since a spectrum of a single wavelength
    // has one too.
    if (!std::holds_alternative<color::SampledSpectrum>(colorSpec))
        throw std::runtime_error("gloss measurements must have a system response as color specification");
    const float value = resource.meanValue();
    return {Sample::Kind::Gloss, std::move(geometry), std::move(colorSpec), makeSpot({&value, 1})};
}

Sample makeSample(Sample::Kind kind, ResourcePointer resource, GeometryPointer geometry)
{
    // Has to be read before the resource is moved into loadImage.
    SampleColorSpec colorSpec = readColorSpec(*resource);
    // The temporary UniformColor lasts until the end of the full expression, so makeSpot can still
    // read its values.
    TexturePointer values = geometry->isImage() ? loadImage(std::move(resource), getNumChannels(colorSpec))
                                                : makeSpot(items::UniformColor(*resource).values());
    return {kind, std::move(geometry), std::move(colorSpec), std::move(values)};
}

} // namespace

Sample readSample(const container::ZelMeasurementSampleNode& node, GeometryPointer geometry)
{
    const auto* value = node.find(nodes::kValue);
    if (!value)
        throw std::runtime_error("invalid measurement sample value");
    ResourcePointer resource = items::makeResourceFromOperatorNode(*value);
    // Any other node class counts as transmittance.
    const bool isReflectance = dynamic_cast<const container::ZelReflectanceSampleNode*>(&node);
    // Only one of the branches runs, so the geometry is moved once, after isGloss has been asked.
    Sample sample = isReflectance && geometry->isGloss()
                        ? makeGlossSample(*resource, std::move(geometry))
                        : makeSample(isReflectance ? Sample::Kind::Reflectance : Sample::Kind::Transmittance,
                                     std::move(resource), std::move(geometry));
    // Without the dataset the name stays unset, which is not the same as an empty name.
    if (node.hasDataset("Name"))
        sample.name = node.readWideStringDatasetOr("Name", {});
    return sample;
}

} // namespace zel::measurement
