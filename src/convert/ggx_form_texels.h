#pragma once

#include <memory>
#include <vector>

#include "brdf/brdf_model.h"
#include "items/parameter_resources.h"

namespace zel::convert {

// The texels of a GGX material on their way into the energy-preserving form and back.
//
// GGX adds its specular colour, times a Fresnel factor with one F0, to a diffuse colour. The
// energy-preserving form says how much of the surface is specular, the amount, and gives that part a colour
// which is its F0. The diffuse part gets only the light that the specular part leaves. Seen and lit along the
// normal, a material looks the same in both.

/// Shares of light that differ by less count as the same.
constexpr float kLightTolerance = 1.0f / 1024.0f;

/// The specular part of an energy-preserving material.
struct EnergyPreservingSpecular
{
    std::shared_ptr<const brdf::LambertBasedBrdfModel> model;
    float f0Scale; ///< times the colour is F0
    items::TexelWalk color, lobes, amount;
};

/// Takes what the specular part leaves into the colours of the light that is scattered and transmitted, where
/// GGX has it. `transmission` may be empty. Answers whether anything is transmitted.
bool takeInSpecularLoss(const EnergyPreservingSpecular& specular, base::Texture<float>& diffuse,
                        base::Texture<float>& transmission);

/// The F0 of each texel: its strongest channel times `scale`. One for all when nearly all of them have it.
items::ResourcePointer reconstructF0(const items::Resource& specularColor, float scale);

/// A GGX material. Constant factors are one value a channel.
struct GgxTexels
{
    items::TexelWalk f0, specular, diffuse;
    bool containsF0; ///< the specular colour already holds F0
    std::vector<float> transmissionFactor;
};
struct SpecularSplit
{
    base::Texture<float> amount;
    uint64_t numLimited = 0; ///< texels that had more light than there is
    bool changesTransmission = false;
};
/// Makes the specular colour that of the energy-preserving form, where the amount is kept apart. `color` is
/// its part that varies; `transmission` may be empty.
SpecularSplit splitSpecular(const GgxTexels& ggx, base::Texture<float>& color,
                            base::Texture<float>& transmission);

/// The opposite of taking the specular loss in. No texel scatters and transmits more than all light: answers
/// how many would have.
uint64_t takeOutSpecularLoss(const EnergyPreservingSpecular& specular, const items::TexelWalk& transmission,
                             const std::vector<float>& diffuseFactor, base::Texture<float>& diffuse);

/// One value a channel, as many as asked for. Without a resource, and when it has other channels, they are 1.
std::vector<float> firstTexelValues(const items::Resource* resource, uint64_t numChannels);
/// 0 for an empty image.
float meanOfImageValues(const base::Texture<float>& image);

} // namespace zel::convert
