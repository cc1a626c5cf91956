#pragma once

#include <memory>

#include "brdf/vector3.h"
#include "decode/svbrdf/sampling_plan.h"
#include "decode/target/texel_position.h"

namespace zel::decode {

/// A loaded SVBRDF with its way to each texel. Any number of threads evaluate one at once: nothing here
/// changes.
struct SampledSvbrdf
{
    SampledSvbrdf(std::shared_ptr<const Svbrdf> loaded, base::TextureOrigin origin)
        : svbrdf(std::move(loaded)), model(*svbrdf->model()), plan(*svbrdf, origin),
          numChannels(svbrdf->colorSpec()->getNumChannels()), hasClearcoat(svbrdf->hasClearcoat()),
          hasMirrorCoat(svbrdf->hasCoatingWithDiracReflection())
    {
    }

    std::shared_ptr<const Svbrdf> svbrdf;
    const brdf::LambertBasedBrdfModel& model;
    SamplingPlan plan;
    uint64_t numChannels;
    bool hasClearcoat;
    bool hasMirrorCoat;
};

// Colours have as many values as the SVBRDF's specification has channels.

/// In bytes.
inline size_t getSvbrdfTexelPrefetchSize(const SampledSvbrdf& surface)
{
    return surface.plan.layout().size * sizeof(float);
}
inline void prefetchSvbrdfTexel(const SampledSvbrdf& surface, const TexelPosition& position, float* texel)
{
    surface.plan.prefetch(position, texel);
}

/// The reflectance for a pair of directions, times the cosine of the light. `alpha` may be null.
void evalSvbrdf(const SampledSvbrdf& surface, const TexelPosition& position, const brdf::Vector3& light,
                const brdf::Vector3& view, float* color, float* alpha);
/// The light that passes straight through.
void evalSvbrdfDiracTransmission(const SampledSvbrdf& surface, const TexelPosition& position,
                                 const brdf::Vector3& light, float* color);
/// What a smooth coat reflects, and where to; both are zero without one.
void evalSvbrdfDiracReflection(const SampledSvbrdf& surface, const TexelPosition& position,
                               const brdf::Vector3& light, float* color, brdf::Vector3& mirrored);

} // namespace zel::decode
