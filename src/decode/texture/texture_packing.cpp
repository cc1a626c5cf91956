/*
 * Packs the channels of several parameter textures one after another into the layers of one
 * half-float array with four channels per layer. The number of layers is worked out first, from
 * default texels. Then each texture is loaded, limited to the range of a half and written at a
 * running channel offset. The coat's textures take the same path, once the null resources are left
 * out.
 */
#include "decode/texture/texture_packing.h"

#include <algorithm>
#include <array>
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
    // NaN fails the comparison and becomes the largest half, as positive infinity does; negative
    // infinity becomes the lowest. Turned round, the comparison would let NaN through.
    return value < kLargestHalf ? std::max(value, -kLargestHalf) : kLargestHalf;
}

/// Writes the texture's channels from `first` on. A single texel is the same everywhere.
void packChannels(const base::Texture<float>& texture, uint64_t first, base::Texture<half>& layers)
{
    constexpr uint64_t kBlock = 1024; // texels that stay in the processor's cache
    const uint64_t numTexels = layers.width() * layers.height();
    const uint64_t numChannels = texture.channels();
    std::vector<float> repeated;
    // Only a single texel is repeated, to fill one block that every pass then reads from its
    // start. Any other texture must have the width and height of the layers, because the loop
    // below counts their texels and not its own.
    while (texture.numPixels() == 1 && repeated.size() < kBlock * numChannels)
        repeated.insert(repeated.end(), texture.data(), texture.dataEnd());
    std::vector<float> floats(kBlock * numChannels);
    std::vector<half> halves(kBlock * numChannels);
    for (uint64_t texel = 0; texel < numTexels; texel += kBlock) {
        // The last block may be shorter: 2500 texels go as 1024, 1024 and 452.
        const uint64_t count = std::min(kBlock, numTexels - texel);
        const float* values = repeated.empty() ? texture.data() + texel * numChannels : repeated.data();
        std::transform(values, values + count * numChannels, floats.begin(), limitToHalf);
        base::convertFloatToHalf(floats.data(), halves.data(), count * numChannels);
        for (uint64_t channel = 0; channel < numChannels; ++channel) {
            // Channel 5 lands in layer 5 / 4 = 1, at place 5 % 4 = 1 of each texel. The texel
            // offset runs across rows, so the rows of a layer must follow one another without
            // gaps.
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
    // Packing moves on by the channels of the loaded texture, so that one must have as many as the
    // default texel. Otherwise channels could run past the last layer.
    return makeDefaultTexel(parameter, target)->channels();
}

uint64_t countLayerChannels(std::span<const ParameterSource> parameters, const TextureTarget& target)
{
    uint64_t numChannels = 0;
    for (const ParameterSource& parameter : parameters)
        numChannels += countPackedChannels(parameter, target);
    // Rounded up to whole layers: 3 + 3 + 1 = 7 channels become 8, which is two layers. No
    // parameters give 0.
    return (numChannels + kLayerChannels - 1) / kLayerChannels * kLayerChannels;
}

TextureEntry packTexturesToRgbaHalfLayers(std::string name, std::vector<ParameterSource> parameters,
                                          const TextureTarget& target, const TextureCoverage& coverage)
{
    // Counted before the loop, which moves the parameters away.
    const base::ImageExtents extents{coverage.pixels.width, coverage.pixels.height,
                                     countLayerChannels(parameters, target) / kLayerChannels, kLayerChannels};
    if (!coverage.stored.mayBecome(extents))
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
    // This is the order of the channels in the array. A null resource leaves no gap, so where a
    // parameter starts depends on which ones before it are present.
    const std::pair<P, ResourcePointer> candidates[] = {{P::TransmissionNormal, coat.normal},
                                                        {P::TransmissionIor, coat.ior},
                                                        {P::TransmissionColor, coat.transmissionColor},
                                                        {P::SpecularLobes, coat.specularLobe}};
    std::vector<ParameterSource> parameters;
    for (const auto& [parameter, resource] : candidates)
        if (resource)
            parameters.push_back({parameter, resource});
    return packTexturesToRgbaHalfLayers(
        "clearcoatTex", std::move(parameters), target,
        findCommonCoverage(std::array{coat.normal, coat.ior, coat.transmissionColor, coat.specularLobe}));
}

} // namespace zel::decode
