/*
 * Draws from a stored texture in which each texel holds a normal, a diffuse probability and one
 * Ward roughness. The texture is read as a whole when the sampler is created and stays unchanged.
 * For each call the nearest texel becomes a LobeMixture, which ViewedMixture turns into a draw or
 * a density, so sample and pdf agree.
 */
#include "decode/sampler/stored_ward_sampler.h"

#include "base/image.h"
#include "base/texel_wrapping.h"
#include "decode/sampler/lobe_mixture.h"

namespace zel::decode {
namespace {

/// The normal, the probability of a diffuse draw, that of the lobe, and its roughness.
constexpr uint64_t kDiffuse = 3, kRoughness = 5, kNumChannels = 6;

class StoredWardSampler final : public Sampler
{
public:
    StoredWardSampler(base::Texture<float> texels, bool flips) : texels_(std::move(texels)), flips_(flips) {}

    float sample(const std::array<float, 3>& random, const Vector3& view, const TexelPosition& position,
                 Vector3& light) const override
    {
        // The mixture needs a name of its own: ViewedMixture keeps a reference to it, and its
        // lobes point into texels_.
        const LobeMixture mixture = getMixture(position);
        return ViewedMixture<WardFacets>(mixture, view).sample(random, light);
    }

    float pdf(const Vector3& light, const Vector3& view, const TexelPosition& position) const override
    {
        const LobeMixture mixture = getMixture(position);
        return ViewedMixture<WardFacets>(mixture, view).pdf(light);
    }

private:
    LobeMixture getMixture(const TexelPosition& position) const
    {
        const uint64_t x = base::texelAt(base::wrapTextureCoordinate(position.u), texels_.width());
        // Rows are stored for one origin. For the other, v is negated before it is wrapped; where
        // wrapping repeats, 0.25 becomes 0.75.
        const uint64_t y =
            base::texelAt(base::wrapTextureCoordinate(flips_ ? -position.v : position.v), texels_.height());
        const float* texel = texels_.pixel(x, y);
        const Vector3 normal = brdf::normalizeVector3({texel[0], texel[1], texel[2]});
        const float diffuse = texel[kDiffuse];
        // A unit normal passes the test, while zero and NaN fail it and give straight up. The
        // probability is clamped, so 1.4 counts as 1. One isotropic lobe, the default, makes
        // lobeAt read a single roughness with weight 1.
        return {.normal = dotVector3(normal, normal) > 0.5f ? normal : Vector3{0.0f, 0.0f, 1.0f},
                .diffuse = std::isfinite(diffuse) ? std::clamp(diffuse, 0.0f, 1.0f) : 0.5f,
                .lobes = texel + kRoughness};
    }

    const base::Texture<float> texels_;
    const bool flips_;
};

} // namespace

std::unique_ptr<const Sampler> createStoredWardSampler(const container::ZelWardSamplerNode& node,
                                                       base::TextureOrigin origin)
{
    std::array<uint64_t, 3> extents{}; // rows, columns, channels
    // More channels than needed are accepted; the rest are loaded but not used.
    if (!node.getDatasetExtents("ndsa", extents) || extents[0] == 0 || extents[1] == 0 ||
        extents[2] < kNumChannels)
        return nullptr;
    // The texture takes its width first, the dataset its rows.
    base::Texture<float> texels(extents[1], extents[0], 1, extents[2]);
    if (!node.readFloatDataset("ndsa", texels.data(), texels.numValues()))
        return nullptr;
    return std::make_unique<StoredWardSampler>(std::move(texels), origin == base::TextureOrigin::BottomLeft);
}

} // namespace zel::decode
