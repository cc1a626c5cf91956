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
        : svbrdf(std::move(loaded)), plan(*svbrdf, origin), hasClearcoat(svbrdf->hasClearcoat()),
          hasMirrorCoat(svbrdf->hasCoatingWithDiracReflection())
    {
    }

    std::shared_ptr<const Svbrdf> svbrdf;
    SamplingPlan plan;
    bool hasClearcoat;
    bool hasMirrorCoat;
};

// Colours have as many values as the SVBRDF's specification has channels.

size_t getSvbrdfTexelPrefetchSize(const SampledSvbrdf& surface);
void prefetchSvbrdfTexel(const SampledSvbrdf& surface, const TexelPosition& position, float* texel);

/// The reflectance for a pair of directions, times the cosine of the light. `alpha` may be null.
void evalSvbrdf(const SampledSvbrdf& surface, const TexelPosition& position, brdf::Vector3 light,
                brdf::Vector3 view, float* color, float* alpha);
/// The light that passes straight through.
void evalSvbrdfDiracTransmission(const SampledSvbrdf& surface, const TexelPosition& position,
                                 const brdf::Vector3& light, float* color);
/// What a smooth coat reflects, and where to; both are zero without one.
void evalSvbrdfDiracReflection(const SampledSvbrdf& surface, const TexelPosition& position,
                               const brdf::Vector3& light, float* color, brdf::Vector3& mirrored);

} // namespace zel::decode
