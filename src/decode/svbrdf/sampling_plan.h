#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "decode/svbrdf/svbrdf.h"

namespace zel::decode {

/// All that one texel feeds into an evaluation: a flat run of floats, of which hosts may keep a copy. These
/// are the places in it. What a model lacks has no floats.
struct TexelLayout
{
    static constexpr uint32_t kAlpha = 0, kNormal = 1, kRotation = 4, kSpecularAmount = 5, kCoatNormal = 6,
                              kCoatIor = 9, kInternalReflection = 10, kLobe = 11;

    TexelLayout(const Svbrdf& svbrdf);

    uint32_t numChannels;
    uint32_t fresnel, diffuse, specular, sheenLobe, sheenColor, transmission, coatColor, coatRoughness;
    uint32_t size;
    bool hasSheen, hasCoatColor, hasCoatRoughness;
};

/// How an SVBRDF's textures become texels, settled once when a decoder is loaded. Constants are already in
/// place and colours come through one matrix, tint included, so that a texel costs a few memory reads and
/// products. Sampling takes the nearest texel of the full resolution, reads immutable data only and never
/// allocates.
class SamplingPlan
{
public:
    /// `origin` is where the caller's texture coordinates begin.
    SamplingPlan(const Svbrdf& svbrdf, base::TextureOrigin origin);

    const TexelLayout& layout() const { return layout_; }

    /// Fills `texel` at a position in units of the decoder's extent. Positions may have any value.
    void sample(float u, float v, float* texel) const;

private:
    /// The texels of a plane. Most textures of a material share one.
    struct Grid
    {
        double scaleU, scaleV; ///< from the decoder's extent to the texture's
        uint64_t width, height;
        bool operator==(const Grid&) const = default;
    };
    enum class Step : uint8_t { Copy, Scale, Transform };
    struct Read
    {
        Step step;
        bool adds; ///< to what an earlier plane has left
        Grid grid;
        bool sharesGrid; ///< with the read before
        const float* texels;
        uint32_t stride; ///< floats from one texel to the next
        uint32_t numInputs, numOutputs;
        uint32_t target;
        size_t factors; ///< in `factors_`: one a value, or a row of outputs for each input
    };
    /// What depends on several values of a texel, or on a rule beyond reading it.
    struct Finish
    {
        bool normal = false, alpha = false, specular = false;
    };
    friend class SamplingPlanBuilder;

    void execute(const Read& read, const float* source, float* texel) const;
    void finish(const Finish& finish, float* texel) const;

    TexelLayout layout_;
    std::vector<float> constants_; ///< a texel with all that is the same everywhere
    std::vector<Read> reads_;
    std::vector<float> factors_;
    std::vector<std::shared_ptr<const items::MipChain>> levels_; ///< keeps the texels alive
    Finish finish_;
    uint32_t numFresnel_ = 0;
    float normalExaggeration_;
};

} // namespace zel::decode
