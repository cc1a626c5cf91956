/*
 * Gives the diffuse and the specular item of a GGX material five large maps, each filled with
 * repeatable noise and wrapped in a resource.
 */
#pragma once

#include "items/parameter_resources.h"

namespace zel {

// A GGX material of five maps of one size, full of noise.

constexpr uint64_t kMapSize = 2048;
// The 11 values per texel are three maps of three channels and two of one, so this has to follow
// setGgxMaps.
constexpr uint64_t kNumMapValues = kMapSize * kMapSize * 11;

/// From 0.05 up to the limit.
inline items::ResourcePointer makeNoise(uint64_t numChannels, float limit, base::TextureChannel channel)
{
    base::Texture<float> texture(kMapSize, kMapSize, 1, numChannels);
    uint32_t state = 1;
    for (float* value = texture.data(); value != texture.dataEnd(); ++value) {
        // The upper 24 bits fit a float exactly and become a fraction below 1. With a limit of
        // 0.4, a fraction of 0.5 gives 0.05 + 0.35 * 0.5 = 0.225.
        state = state * 1664525 + 1013904223;
        *value = 0.05f + (limit - 0.05f) * static_cast<float>(state >> 8) * 0x1p-24f;
    }
    auto resource = items::makeConstantResource({}, channel);
    storeTextureInResource(*resource, std::move(texture), {100, 100}, base::TextureOrigin::TopLeft, false);
    // Only colours get a colour specification; normals, lobes and Fresnel values are plain
    // numbers.
    if (channel == base::TextureChannel::Color)
        resource->setColorSpec(color::defaultSrgbColorSpec());
    return resource;
}

inline void setGgxMaps(items::ZelRepresentationItem& diffuse, items::ZelRepresentationItem& specular)
{
    using items::RepresentationParameter;
    using Channel = base::TextureChannel;
    diffuse.setKeyedResource(RepresentationParameter::DiffuseColor, makeNoise(3, 0.4f, Channel::Color));
    diffuse.setKeyedResource(RepresentationParameter::DiffuseNormal, makeNoise(3, 1, Channel::Normal));
    specular.setKeyedResource(RepresentationParameter::SpecularColor, makeNoise(3, 0.5f, Channel::Color));
    specular.setKeyedResource(RepresentationParameter::SpecularLobes, makeNoise(1, 0.6f, Channel::Lobe));
    specular.setKeyedResource(RepresentationParameter::SpecularFresnel, makeNoise(1, 0.1f, Channel::Fresnel));
}

} // namespace zel
