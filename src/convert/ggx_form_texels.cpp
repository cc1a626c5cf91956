/*
 * Does the arithmetic on single texels for both directions between GGX and its energy-preserving
 * form. Towards the latter, splitSpecular makes the amount and the specular colour, from which
 * takeOutSpecularLoss then brightens the diffuse colour. Back again, takeInSpecularLoss darkens
 * it, and reconstructF0 gets F0 from the colour. Both diffuse steps get their share from
 * changeBelow, which is what makes them opposites. Colours are changed in place and the walks are
 * read at the same texel index, so all of them need a common placement.
 */
#include "convert/ggx_form_texels.h"

#include <algorithm>
#include <array>
#include <cfloat>
#include <cmath>
#include <numeric>
#include <stdexcept>

#include "convert/parameter_limits.h"

namespace zel::convert {

using items::TexelWalk;
using Texture = base::Texture<float>;

namespace {

/// Between 0 and `highest`; NaN counts as 0.
float limit(float value, float highest)
{
    return value > 0.0f ? std::min(value, highest) : 0.0f;
}

const float* texelAt(const TexelWalk& walk, uint64_t index)
{
    return walk.texels() + index * walk.stride;
}

/// 0 without a texture.
float strongestAt(const TexelWalk& colors, uint64_t index)
{
    const uint64_t numChannels = colors.texture ? colors.texture->channels() : 0;
    // Nearly all colours have three channels, which take no loop.
    return numChannels == 3 ? brdf::strongestChannel(texelAt(colors, index), 3)
                            : brdf::strongestChannel(texelAt(colors, index), numChannels);
}

/// Calls change(texel, share) for each texel: the share of the light that the specular part leaves to what is
/// below. The model is asked for a block of texels at a time.
template <class Change>
void changeBelow(const EnergyPreservingSpecular& specular, Texture& texture, const Change& change)
{
    constexpr uint64_t kBlockSize = 64;
    float f0[kBlockSize];
    float albedos[kBlockSize];
    // The last block may be shorter: 100 texels are taken as 64 and 36.
    for (uint64_t first = 0; first < texture.numPixels(); first += kBlockSize) {
        const uint64_t count = std::min(kBlockSize, texture.numPixels() - first);
        for (uint64_t i = 0; i < count; ++i)
            f0[i] = specular.f0Scale * strongestAt(specular.color, first + i);
        specular.model->getSpecularAlbedos(1.0f, 1.0f, texelAt(specular.lobes, first), specular.lobes.stride,
                                           f0, albedos, count);
        for (uint64_t i = 0; i < count; ++i) {
            const float amount = *texelAt(specular.amount, first + i);
            change(first + i, amount * albedos[i] + (1.0f - amount));
        }
    }
}

} // namespace

bool takeInSpecularLoss(const EnergyPreservingSpecular& specular, Texture& diffuse, Texture& transmission)
{
    // The pointer only moves forward, which relies on changeBelow visiting each texel once and in
    // ascending order.
    float* scattered = diffuse.data();
    changeBelow(specular, diffuse, [&](uint64_t, float share) {
        for (uint64_t c = 0; c < diffuse.channels(); ++c)
            *scattered++ *= share;
    });

    bool changes = false;
    float* transmitted = transmission.data();
    for (uint64_t i = 0; i < transmission.numPixels(); ++i) {
        const float* color = texelAt(specular.color, i);
        // The transmission loses F0 times the amount in each channel, not the share that the
        // diffuse colour loses. With an F0 of 0.04 and an amount of 0.5, a transmitted 0.5 becomes
        // 0.5 * (1 - 0.02) = 0.49.
        const float amount = std::max(0.0f, *texelAt(specular.amount, i));
        for (uint64_t c = 0; c < transmission.channels(); ++c, ++transmitted) {
            // Asked before the multiplication, which could turn the value into 0.
            changes |= amount > 0.0f && *transmitted != 0.0f;
            *transmitted *= 1.0f - limit(specular.f0Scale * color[c] * amount, 1.0f);
        }
    }
    return changes;
}

items::ResourcePointer reconstructF0(const items::Resource& specularColor, float scale)
{
    const items::TexturePointer colors = specularColor.loadTexture({});
    // convertTextures catches this and ends the conversion.
    if (!colors)
        throw std::runtime_error("Texture retrieval failed.");
    Texture f0(colors->width(), colors->height(), colors->depth(), 1);
    for (uint64_t i = 0; i < f0.numPixels(); ++i)
        f0.data()[i] = std::clamp(scale * strongestAt({colors, colors->channels()}, i), kLowestF0, 1.0f);

    // A few texels that stand out don't move the median, as they would a mean.
    const float median = items::medianOfImage(f0);
    const auto numLikeMedian = std::count_if(f0.data(), f0.dataEnd(), [median](float value) {
        return std::abs(value - median) < items::kSameValue;
    });
    auto resource = items::makeConstantResource({&median, 1}, base::TextureChannel::Fresnel);
    // The constant stays when more than 99% of the texels are like the median. Of 1000 texels, 995
    // such ones keep it, while 980 lead to a texture.
    if (static_cast<double>(numLikeMedian) <= 0.99 * static_cast<double>(f0.numPixels()))
        items::storeTextureInResource(*resource, std::move(f0),
                                      {specularColor.widthMM, specularColor.heightMM},
                                      specularColor.textureOrigin, false);
    return resource;
}

namespace {

/// How a texel shares its light out. Along the normal, no more than all of it may be reflected, scattered and
/// transmitted.
struct LightBudget
{
    // Stays 1 where the amount is 0, so that the transmission is cut only to all the light there
    // is.
    float mostTransmitted = 1.0f;
    float reflectable = 1.0f; ///< what the transmission leaves
    float amount = 0.0f;      ///< of the specular part
    float colorScale = 0.0f;  ///< from GGX's specular colour to the colour of that part, which is its F0
    bool isLimited = false;
};

/// `specular`, `diffuse` and `transmitted` are the strongest channels.
LightBudget shareLight(float f0, float specular, float diffuse, float transmitted)
{
    // An example with F0 0.04, specular 0.4, diffuse 0.5 and no transmission: the diffuse part
    // allows an amount of up to 0.5, so it is 0.4. The colour scale is 0.04 / 0.4 = 0.1 and the
    // new colour 0.04. Amount times colour is 0.016, as F0 times specular was.
    LightBudget budget;
    const float reflected = f0 * specular;
    // Keeps up to 0.005 of the light for the reflection, however much is transmitted. With a
    // transmission of 1 and a reflection of 0.02, 0.995 may pass and 0.005 is left to reflect.
    const float mostTransmitted = 1.0f - limit(reflected, 0.005f);
    budget.reflectable = 1.0f - limit(transmitted, mostTransmitted);
    // The reflection goes before the diffuse colour, which can claim only what is left and so
    // can't push the amount to 0 by being too bright.
    const float mostDiffuse = budget.reflectable - limit(reflected, budget.reflectable);
    const float mostSpecular = 1.0f - limit(diffuse, mostDiffuse);
    budget.amount = specular > FLT_MIN ? limit(specular, mostSpecular) : 0.0f; // F0 is divided by it
    budget.isLimited = specular > mostSpecular + kLightTolerance;
    if (budget.amount > 0.0f) {
        // The colour of the specular part may not exceed 1, nor amount times colour the
        // reflectable light. With 0.1 reflectable and an amount of 0.5, the colour ends at 0.2.
        const float brightest = std::min(budget.reflectable / budget.amount, 1.0f);
        const float wanted = f0 / budget.amount;
        budget.mostTransmitted = mostTransmitted;
        budget.colorScale = std::min(wanted, brightest / specular);
        budget.isLimited |= wanted * specular > brightest + kLightTolerance;
    }
    budget.isLimited |= transmitted > budget.mostTransmitted + kLightTolerance;
    return budget;
}

} // namespace

SpecularSplit splitSpecular(const GgxTexels& ggx, Texture& color, Texture& transmission)
{
    SpecularSplit split{Texture(color.width(), color.height(), 1, 1)};
    float* value = color.data();
    float* transmitted = transmission.data();
    for (uint64_t i = 0; i < color.numPixels(); ++i) {
        // The stored transmission lacks its constant factor, but the limits are about the light
        // that really passes, so the factor is taken in here.
        float strongest = 0.0f;
        for (uint64_t c = 0; c < transmission.channels(); ++c)
            strongest = std::max(strongest, ggx.transmissionFactor[c] * transmitted[c]);
        const float stored = *texelAt(ggx.f0, i);
        const float f0 = ggx.containsF0 ? std::max(kLowestF0, stored) : stored;
        // Divides F0 out of a colour that holds it, so that shareLight gets the same kind of input
        // from both variants. A stored 0.02 with F0 0.04 counts as 0.5.
        const float scale = ggx.containsF0 ? 1.0f / f0 : 1.0f;
        LightBudget budget =
            shareLight(f0, scale * strongestAt(ggx.specular, i), strongestAt(ggx.diffuse, i), strongest);
        // The scale is applied to the stored texels, which still hold F0 if they did before, so
        // the division has to be part of it.
        budget.colorScale *= scale;
        split.amount.data()[i] = budget.amount;
        split.numLimited += budget.isLimited;

        // Without a specular part the colour has no effect on the light, and F0 stands in for it.
        for (uint64_t c = 0; c < color.channels(); ++c, ++value)
            *value = budget.amount > 0.0f ? budget.colorScale * *value : f0;

        // Transmission becomes a share of the light that isn't reflected.
        const float fitting = strongest > budget.mostTransmitted ? budget.mostTransmitted / strongest : 1.0f;
        for (uint64_t c = 0; c < transmission.channels(); ++c, ++transmitted) {
            // Undoes the loss that takeInSpecularLoss applies: 0.49 / (1 - 0.02) is 0.5 again. The
            // reflection is capped at the reflectable light, which is below 1 wherever the
            // division happens, so the divisor stays above 0.
            const float reflected =
                limit(budget.colorScale * texelAt(ggx.specular, i)[c] * budget.amount, budget.reflectable);
            split.changesTransmission |= *transmitted != 0.0f;
            *transmitted = budget.reflectable < 1.0f ? *transmitted * fitting / (1.0f - reflected) : 0.0f;
        }
    }
    return split;
}

uint64_t takeOutSpecularLoss(const EnergyPreservingSpecular& specular, const TexelWalk& transmission,
                             const std::vector<float>& diffuseFactor, Texture& diffuse)
{
    const uint64_t numChannels = diffuse.channels();
    // With equal channels each one is limited by its own transmission; otherwise the strongest
    // channel limits them all.
    const bool isByChannel = transmission.texture && transmission.texture->channels() == numChannels;
    uint64_t numLimited = 0;
    float* texel = diffuse.data();
    changeBelow(specular, diffuse, [&](uint64_t index, float share) {
        const float strongest = strongestAt(transmission, index);
        // Below a specular part that lets nothing through nothing is seen, so it may as well be black.
        float fitting = share > 0.0f ? 1.0f : 0.0f;
        bool isLimited = false;
        // One fitting is found for all channels, which keeps the hue. A texel of 0.5 with a share
        // of 0.5 becomes 1; if 0.2 is transmitted, 0.8 is left and the whole texel is multiplied
        // by 0.8.
        for (uint64_t c = 0; c < numChannels; ++c) {
            const float transmitted = isByChannel ? texelAt(transmission, index)[c] : strongest;
            const float left = share > 0.0f ? std::max(1.0f - transmitted, 0.0f) : 0.0f;
            // A tiny share can make this infinite. The fitting is then 0, and the texel is set to
            // black below rather than multiplied, as infinity times 0 is NaN.
            texel[c] = share > 0.0f ? texel[c] / share : texel[c];
            const float scattered = texel[c] * diffuseFactor[c];
            if (scattered > left)
                fitting = std::min(fitting, left / scattered);
            isLimited |= scattered > left + kLightTolerance;
        }
        for (uint64_t c = 0; c < numChannels && fitting < 1.0f; ++c)
            texel[c] = fitting > 0.0f ? texel[c] * fitting : 0.0f; // of infinite light, too
        numLimited += isLimited;
        texel += numChannels;
    });
    return numLimited;
}

std::vector<float> firstTexelValues(const items::Resource* resource, uint64_t numChannels)
{
    std::vector<float> values(resource ? resource->getNumChannels() : 0);
    if (!resource || !resource->sampleAt(values, {}, {}, false) || values.empty())
        return std::vector<float>(numChannels, 1.0f);
    // A single value serves all channels, and a single channel gets the strongest value: 0.2, 0.6
    // and 0.4 give 0.6.
    if (values.size() == 1 || numChannels == 1)
        return std::vector<float>(numChannels, *std::ranges::max_element(values));
    return values.size() == numChannels ? values : std::vector<float>(numChannels, 1.0f);
}

// The start value of 0.0 is what makes std::accumulate add in double precision.
float meanOfImageValues(const Texture& image)
{
    // In single precision, a sum over a large texture would stop to grow.
    const double sum = std::accumulate(image.data(), image.dataEnd(), 0.0);
    return image.isEmpty() ? 0.0f : static_cast<float>(sum / static_cast<double>(image.numValues()));
}

} // namespace zel::convert
