#include "brdf/charlie_sheen.h"

#include "brdf/albedo_tables.h"
#include "brdf/vector3.h"

namespace zel::brdf {
namespace {

constexpr float kHorizonCosine = 0.00017453292f; // 0.01 degrees above the horizon

float charlieSheenL(float x, float roughness)
{
    const float t = (1.0f - roughness) * (1.0f - roughness);
    const auto mix = [t](float rough, float smooth) { return (1.0f - t) * rough + t * smooth; };
    const float a = mix(21.5473f, 25.3245f);
    const float b = mix(3.82987f, 3.32435f);
    const float c = mix(0.19823f, 0.16801f);
    const float d = mix(-1.97760f, -1.27393f);
    const float e = mix(-4.32054f, -4.85967f);
    const float cosine = std::clamp(x, 0.0f, 1.0f);
    return a / (1.0f + b * std::pow(cosine, c)) + d * cosine + e;
}

} // namespace

float charlieSheenLambda(float cosine, float roughness)
{
    // The fit holds up to 0.5 and is mirrored beyond.
    return std::exp(cosine < 0.5f
                        ? charlieSheenL(cosine, roughness)
                        : 2.0f * charlieSheenL(0.5f, roughness) - charlieSheenL(1.0f - cosine, roughness));
}

SheenLobe evaluateCharlieSheen(float cosLight, float cosView, float cosHalf, float roughness)
{
    if (!(roughness > 0.0f))
        return {};
    cosView = std::clamp(cosView, 0.0f, 1.0f);
    cosHalf = std::clamp(cosHalf, 0.0f, 1.0f);
    SheenLobe sheen;
    sheen.albedo =
        std::max(lookupCharlieSheenAlbedo(roughness, cosLight), lookupCharlieSheenAlbedo(roughness, cosView));
    if (cosView < kHorizonCosine || cosLight < kHorizonCosine)
        return sheen;

    const float sin2Half = 1.0f - cosHalf * cosHalf;
    const float distribution =
        (2.0f + 1.0f / roughness) * std::pow(sin2Half, 0.5f / roughness) * 0.5f * kInversePi;
    const float masking =
        1.0f / (1.0f + charlieSheenLambda(cosLight, roughness) + charlieSheenLambda(cosView, roughness));
    sheen.value = distribution * masking / (4.0f * cosView);
    return sheen;
}

} // namespace zel::brdf
