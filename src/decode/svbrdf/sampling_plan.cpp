/*
 * Turns a position on the surface into texel values, as settled when the plan was built. The reads
 * run in their stored order, each pointing at a texture or writing into a buffer, and the Fresnel
 * division and the normal exaggeration then work on their results. Prefetching flattens a whole
 * texel into one array, laid out by TexelPrefetchLayout. The plan itself stays unchanged
 * throughout; results go to the buffer and places that are handed in.
 */
#include "decode/svbrdf/sampling_plan.h"

#include <cfloat>

namespace zel::decode {

using brdf::Vector3;

TexelPrefetchLayout::TexelPrefetchLayout(const Svbrdf& svbrdf)
{
    const brdf::LambertBasedBrdfModel& model = *svbrdf.model();
    const auto numChannels = static_cast<uint32_t>(svbrdf.colorSpec()->getNumChannels());
    count.fill(1);
    count[TexelPart::Normal] = count[TexelPart::CoatNormal] = 3;
    count[TexelPart::Lobe] = model.getNumLobeParameters() + model.getNumGaussParameters();
    count[TexelPart::Fresnel] = model.getNumFresnelParameters();
    count[TexelPart::Diffuse] = count[TexelPart::Specular] = count[TexelPart::Transmission] = numChannels;
    count[TexelPart::SheenLobe] = model.getNumSheenParameters();
    count[TexelPart::SheenColor] = model.hasSheen() ? numChannels : 0;
    count[TexelPart::CoatColor] = svbrdf.coatTransmission().hasTransmissionColor() ? numChannels : 0;
    count[TexelPart::CoatRoughness] = svbrdf.coatReflection().isRough() ? 1 : 0;
    size = 0;
    // A running sum: counts of 1, 3 and 2 give the starts 0, 1 and 4 and a size of 6. A part with
    // count 0 takes no room.
    for (size_t i = 0; i < count.size(); ++i)
        first.at(i) = std::exchange(size, size + count.at(i));
}

void SamplingPlan::prefetch(const TexelPosition& position, float* texel) const
{
    withTexel(position, [&](const auto& view) {
        for (size_t i = 0; i < layout_.count.size(); ++i)
            std::copy_n(view[TexelPart(i)], layout_.count.at(i), texel + layout_.first.at(i));
        // These three overwrite the raw copies from the loop, so that the texel holds what the
        // view's accessors return.
        texel[layout_.first[TexelPart::Alpha]] = view.alpha();
        setVector(TexelPart::Normal, view.normal(), texel);
        setVector(TexelPart::CoatNormal, view.coatNormal(), texel);
    });
}

void SamplingPlan::compute(const TexelPosition& position, uint64_t common, TexelView::Places& places,
                           float* texel) const
{
    // A stride of 0 makes the place serve whatever texel number the view is given.
    const auto redirect = [&places](TexelPart part, const float* values) {
        places[part] = {reinterpret_cast<uintptr_t>(values), 0};
    };
    for (const Read& read : reads_) {
        const uint64_t index = read.isOnCommonGrid ? common : read.grid.texelAt(position.u, position.v);
        const float* source = read.texels + index * read.stride;
        if (read.step == Step::Refer) {
            redirect(read.part, source);
        } else {
            execute(read, source, texel);
            redirect(read.part, texel + layout_.first[read.part]);
        }
    }

    const TexelView view(places, common, hasUnitNormals_);
    if (dividesByFresnel_) {
        // The undivided values lie in the plan's shared constants, so the quotient goes to the
        // caller's buffer.
        float* specular = texel + layout_.first[TexelPart::Specular];
        divideByFresnel(view[TexelPart::Specular], view[TexelPart::Fresnel], specular);
        redirect(TexelPart::Specular, specular);
    }
    if (normalExaggeration_ != 0.0f) {
        setVector(TexelPart::Normal, exaggerate(view.normal()), texel);
        redirect(TexelPart::Normal, texel + layout_.first[TexelPart::Normal]);
    }
}

void SamplingPlan::execute(const Read& read, const float* __restrict source, float* __restrict texel) const
{
    float* __restrict target = texel + read.target;
    const float* __restrict factors = factors_.data() + read.factors;
    if (read.step == Step::Scale) {
        for (uint32_t i = 0; i < read.numInputs; ++i)
            target[i] = source[i] * factors[i];
    } else if (read.step == Step::Transform) {
        // Later planes of the same part add to the sum; the first has to clear the target, as the
        // buffer may be uninitialised.
        if (!read.adds)
            std::fill_n(target, read.numOutputs, 0.0f);
        for (uint32_t i = 0; i < read.numInputs; ++i, factors += read.numOutputs)
            for (uint32_t k = 0; k < read.numOutputs; ++k)
                target[k] += source[i] * factors[k];
    } else {
        std::copy_n(source, read.numInputs, target);
    }
}

/// Without a specular colour, F0 leaves the Fresnel factor.
void SamplingPlan::divideByFresnel(const float* specular, const float* fresnel, float* out) const
{
    const uint32_t numFresnel = layout_.count[TexelPart::Fresnel];
    for (uint32_t c = 0; c < layout_.count[TexelPart::Specular]; ++c) {
        const float f0 = fresnel[numFresnel == 1 ? 0 : c];
        // A specular value of 1 over an F0 of 0.04 gives 25. An F0 below FLT_MIN counts as 1, so
        // that zero doesn't lead to infinity.
        out[c] = specular[c] / (std::abs(f0) < FLT_MIN ? 1.0f : f0);
    }
}

Vector3 SamplingPlan::exaggerate(const Vector3& normal) const
{
    constexpr float kRightAngle = 0.5f * brdf::kPi;
    // Rounding may leave z slightly beyond 1, where acos would give NaN.
    const float theta = std::acos(std::clamp(normal.z, -1.0f, 1.0f));
    const float phi = std::atan2(normal.y, normal.x);
    // With an exaggeration of 0.5, a tilt of 45 degrees becomes 90 * sqrt(0.5), about 64 degrees,
    // while 0 and 90 degrees stay as they are.
    const float turned = kRightAngle * std::pow(theta / kRightAngle, 1.0f - normalExaggeration_);
    return {std::cos(phi) * std::sin(turned), std::sin(phi) * std::sin(turned), std::cos(turned)};
}

void SamplingPlan::setVector(TexelPart part, const Vector3& vector, float* texel) const
{
    float* values = texel + layout_.first[part];
    values[0] = vector.x;
    values[1] = vector.y;
    values[2] = vector.z;
}

} // namespace zel::decode
