#include "decode/texture/texture_packing.h"

#include <algorithm>
#include <stdexcept>

#include "items/texture_resizing.h"

namespace zel::decode {

using base::half;
using P = RepresentationParameter;

namespace {

constexpr uint64_t kLayerChannels = 4;

/// Infinity and NaN would spread to the neighbours when a shader interpolates.
float limitToHalf(float value)
{
    constexpr float kLargest = 65504.0f;
    return value < kLargest ? std::max(value, -kLargest) : kLargest;
}

/// Writes the texture's channels from `first` on. A single texel is the same everywhere.
void packChannels(const base::Texture<float>& texture, uint64_t first, base::Texture<half>& layers)
{
    constexpr uint64_t kBlock = 1024; // texels that stay in the processor's cache
    const uint64_t numTexels = layers.width() * layers.height();
    const uint64_t numChannels = texture.channels();
    const bool isUniform = texture.numPixels() == 1;
    std::vector<float> floats(kBlock * numChannels);
    std::vector<half> halves(kBlock * numChannels);
    for (uint64_t texel = 0; texel < numTexels; texel += kBlock) {
        const uint64_t count = std::min(kBlock, numTexels - texel);
        if (!isUniform || texel == 0) {
            const float* values = texture.data() + (isUniform ? 0 : texel * numChannels);
            for (uint64_t i = 0; i < (isUniform ? 1 : count) * numChannels; ++i)
                floats[i] = limitToHalf(values[i]);
            for (uint64_t i = numChannels; isUniform && i < floats.size(); ++i)
                floats[i] = floats[i - numChannels];
            base::convertFloatToHalf(floats.data(), halves.data(), floats.size());
        }
        for (uint64_t channel = 0; channel < numChannels; ++channel) {
            const uint64_t packed = first + channel;
            half* output = layers.pixel(0, 0, packed / kLayerChannels) + texel * kLayerChannels +
                           packed % kLayerChannels;
            for (uint64_t i = 0; i < count; ++i)
                output[i * kLayerChannels] = halves[i * numChannels + channel];
        }
    }
}

} // namespace

uint64_t countPackedChannels(const ParameterSource& parameter, const TextureTarget& target)
{
    return makeDefaultTexel(parameter, target)->channels();
}

TextureEntry packTexturesToRgbaHalfLayers(std::string name, std::vector<ParameterSource> parameters,
                                          const TextureTarget& target, const TextureCoverage& coverage)
{
    uint64_t numChannels = 0;
    double numStoredValues = 0;
    for (const ParameterSource& parameter : parameters) {
        numChannels += countPackedChannels(parameter, target);
        numStoredValues += parameter.countValues();
    }
    const base::ImageExtents extents{coverage.pixels.width, coverage.pixels.height,
                                     (numChannels + kLayerChannels - 1) / kLayerChannels, kLayerChannels};
    if (!items::isReasonableSize(extents, numStoredValues))
        throw std::runtime_error("The sizes of the textures are too different for one texture");

    const auto layers = std::make_shared<base::Texture<half>>(extents);
    uint64_t channel = 0;
    for (ParameterSource& parameter : parameters) {
        const items::TexturePointer texture = loadParameterTexture(std::move(parameter), target, coverage);
        packChannels(*texture, channel, *layers);
        channel += texture->channels();
    }
    return {.name = std::move(name),
            .levels = TextureLevels<half>{layers},
            .sampler = kSurfaceSampler,
            .isTextureArray = true,
            .widthMM = static_cast<float>(coverage.size.width),
            .heightMM = static_cast<float>(coverage.size.height)};
}

TextureEntry packClearCoatTextures(const brdf::CoatTextureSet& coat, const TextureTarget& target)
{
    std::vector<ParameterSource> parameters;
    TextureCoverage largest;
    for (const auto& [parameter, resource] : {std::pair(P::TransmissionNormal, coat.normal),
                                              {P::TransmissionIor, coat.ior},
                                              {P::TransmissionColor, coat.transmissionColor},
                                              {P::SpecularLobes, coat.specularLobe}})
        if (resource) {
            const items::PixelSize pixels = resource->getPixelSize();
            largest = {{std::max(largest.pixels.width, pixels.width),
                        std::max(largest.pixels.height, pixels.height)},
                       {std::max(largest.size.width, resource->widthMM),
                        std::max(largest.size.height, resource->heightMM)}};
            parameters.push_back({parameter, resource});
        }
    return packTexturesToRgbaHalfLayers("clearcoatTex", std::move(parameters), target, largest);
}

} // namespace zel::decode
