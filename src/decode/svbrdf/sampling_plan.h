#pragma once

#include <bit>
#include <memory>
#include <vector>

#include "decode/svbrdf/svbrdf.h"
#include "decode/svbrdf/texel_view.h"
#include "decode/target/texel_position.h"

namespace zel::decode {

/// The texels of a plane that repeats over the surface.
struct TexelGrid
{
    // From the decoder's extent to periods of the texture, in units of 2^-32.
    double scaleU = 0, scaleV = 0;
    uint64_t width = 1, height = 1;
    bool endsAtOrigin = false; ///< whether v counts from the last row

    bool operator==(const TexelGrid&) const = default;

    /// The nearest texel's number. Positions may have any value.
    uint64_t texelAt(float u, float v) const
    {
        const uint64_t row = texelAlong(v, scaleV, height);
        return (endsAtOrigin ? height - 1 - row : row) * width + texelAlong(u, scaleU, width);
    }

private:
    /// A position on the border of two texels belongs to the second, so that column / width is that column's.
    static uint64_t texelAlong(float position, double scale, uint64_t size)
    {
        // Such a quotient may be rounded down by half a unit in its last place. Three quarters of a unit take
        // it back over the border, and leave the last number below 1 in the last texel.
        constexpr uint32_t kExponent = 0x7f800000;
        const float binade = std::bit_cast<float>(std::bit_cast<uint32_t>(position) & kExponent);
        const double place = (position + 0x1.8p-24 * binade) * scale;
        if (!(std::abs(place) < 0x1p62)) // NaN and infinity too
            return 0;
        // Whole periods are in the upper half. The one more makes up for what the scale has lost to rounding.
        const auto fraction = static_cast<uint32_t>(static_cast<int64_t>(place) + 1);
        return fraction * size >> 32;
    }
};

/// How an SVBRDF's textures become texels, settled once when a decoder is loaded. Most parts of a texel are
/// read where they are stored, and most textures share one grid. Only what differs from the stored values,
/// such as a colour in another space, is computed for each texel. Sampling takes the nearest texel of the
/// full resolution and reads immutable data only.
class SamplingPlan
{
public:
    /// `origin` is where the caller's texture coordinates begin.
    SamplingPlan(const Svbrdf& svbrdf, base::TextureOrigin origin);
    SamplingPlan(SamplingPlan&&) = default;

    const TexelPrefetchLayout& layout() const { return layout_; }

    /// Calls `use` with the texel at the position: a TexelView or a PrefetchedTexel.
    template <class Use>
    void withTexel(const TexelPosition& position, const Use& use) const
    {
        if (position.prefetched)
            use(PrefetchedTexel(layout_, position.prefetched));
        else if (!isComputed_)
            use(TexelView(places_, grid_.texelAt(position.u, position.v), hasUnitNormals_));
        else
            withComputedTexel(position, use);
    }
    /// Fills `texel` with all parts, as a PrefetchedTexel reads them.
    void prefetch(const TexelPosition& position, float* texel) const;

private:
    enum class Step : uint8_t { Refer, Copy, Scale, Transform };
    /// From one plane into a part, or into some of its values.
    struct Read
    {
        Step step;
        bool adds = false; ///< to what an earlier plane has left
        bool isOnCommonGrid = false;
        TexelPart part;
        TexelGrid grid = {};
        const float* texels;
        uint64_t stride = 0; ///< floats from one texel to the next
        uint32_t numInputs, numOutputs;
        uint32_t target;    ///< in a prefetched texel
        size_t factors = 0; ///< in `factors_`: one a value, or a row of outputs for each input
    };
    friend class SamplingPlanBuilder;

    template <class Use>
    [[gnu::noinline]] void withComputedTexel(const TexelPosition& position, const Use& use) const
    {
        constexpr size_t kMaxOnStack = 4096; // more than a thousand channels
        float onStack[kMaxOnStack];
        std::vector<float> beyond(layout_.size > kMaxOnStack ? layout_.size : 0);
        TexelView::Places places = places_;
        const uint64_t common = grid_.texelAt(position.u, position.v);
        compute(position, common, places, beyond.empty() ? onStack : beyond.data());
        use(TexelView(places, common, hasUnitNormals_));
    }
    /// Writes the parts that aren't stored as they are needed to their places in `texel`, and redirects
    /// `places` there. `common` is the texel of the common grid.
    void compute(const TexelPosition& position, uint64_t common, TexelView::Places& places,
                 float* texel) const;
    void execute(const Read& read, const float* source, float* texel) const;
    void divideByFresnel(const float* specular, const float* fresnel, float* out) const;
    /// Turns a normal away from the surface's own.
    brdf::Vector3 exaggerate(const brdf::Vector3& normal) const;
    void setVector(TexelPart part, const brdf::Vector3& vector, float* texel) const;

    TexelPrefetchLayout layout_;
    TexelView::Places places_;
    TexelGrid grid_; ///< the one that most textures share
    bool hasUnitNormals_ = true;
    bool isComputed_ = false;

    std::vector<Read> reads_; ///< what `places_` doesn't say
    bool dividesByFresnel_ = false;
    float normalExaggeration_ = 0.0f;

    std::vector<float> constants_; ///< a prefetched texel with all that is the same everywhere
    std::vector<float> factors_;
    std::vector<std::shared_ptr<const items::MipChain>> levels_; ///< keeps the texels alive
};

} // namespace zel::decode
