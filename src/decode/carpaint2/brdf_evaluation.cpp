/*
 * Computes the grey reflectance of a paint below its coat with either of two models: a diffuse
 * term plus a sum over the lobes, the light's cosine included. Both refuse directions below the
 * horizon before they divide by a cosine. Schlick's weight depends only on the angle between view
 * and half vector, so it is computed once for all lobes.
 */
#include "decode/carpaint2/brdf_evaluation.h"

#include "brdf/cook_torrance_lobe.h"
#include "brdf/fresnel.h"
#include "brdf/smith_masking.h"

namespace zel::decode::carpaint2 {

using brdf::kInversePi;
using brdf::kPi;

namespace {

/// `weight` is Schlick's.
float reflectFresnel(const CarPaintBRDF& paint, float f0, float weight)
{
    // An f0 of 0.04 and a weight of 0.5 give 0.52. Normalized, that is 0.52 / 0.04 = 13, since the
    // coefficient already holds the 0.04.
    const float fresnel = std::clamp(weight * (1.0f - f0) + f0, 0.0f, 1.0f);
    return paint.hasNormalizedFresnel ? fresnel / std::max(f0, 1e-8f) : fresnel;
}

/// Under a strongly tilted coat, refracted directions may pass below the paint's own horizon.
bool isAboveHorizon(const InnerDirections& directions)
{
    return directions.light.z > 0.0f && directions.view.z > 0.0f;
}

} // namespace

float evalCpa2CookTorrance(const CarPaintBRDF& paint, const InnerDirections& directions)
{
    if (!isAboveHorizon(directions))
        return 0.0f;
    const auto& [light, view, half, thetaF, thetaI, transmitted] = directions;
    const float cosViewHalf = dotVector3(view, half);
    const float cos2 = half.z * half.z;
    // The usual denominator also has light.z, which cancels against the light's cosine in the
    // result.
    const float visible = brdf::grooveMasking(half.z, light.z, view.z, cosViewHalf) / (kPi * view.z);
    const float weight = brdf::schlickWeight(cosViewHalf);
    float value = paint.diffuse * kInversePi * light.z;
    for (const auto& [coefficient, slope, f0] : paint.lobes)
        value += brdf::beckmannDistribution(1.0f - cos2, cos2, slope) * reflectFresnel(paint, f0, weight) *
                 visible * coefficient;
    return brdf::lightOrNone(value);
}

float evalCpa2Ggx(const CarPaintBRDF& paint, const InnerDirections& directions)
{
    const auto& [light, view, half, thetaF, thetaI, transmitted] = directions;
    const float cosViewHalf = dotVector3(view, half);
    if (!isAboveHorizon(directions) || cosViewHalf < 0.0f)
        return 0.0f;
    const float cos2 = half.z * half.z;
    const float weight = brdf::schlickWeight(cosViewHalf);
    float value = paint.diffuse * kInversePi * light.z;
    for (const auto& [coefficient, alpha, f0] : paint.lobes) {
        const float a2 = alpha * alpha;
        // Also skips NaN. The lobe is divided by a2 below.
        if (!(a2 > 0.0f))
            continue;
        const float geometry = brdf::GeometrySmithGGX::inverseGeometryTerm(
            view.z, light.z, brdf::smithSpread(view.z, a2), brdf::smithSpread(light.z, a2));
        // Squared and divided by a2, this is the GGX distribution without its 1 / pi. Along the
        // normal it is a2 / a2 = 1, which the other branch also gives when rounding lifts cos2
        // above 1.
        const float spread = cos2 < 1.0f ? a2 / (cos2 * a2 + 1.0f - cos2) : 1.0f;
        value += reflectFresnel(paint, f0, weight) * coefficient * spread * spread * light.z * kInversePi /
                 (a2 * geometry);
    }
    return brdf::lightOrNone(value);
}

} // namespace zel::decode::carpaint2
