#include "brdf/charlie_sheen.h"

#include <cfloat>

#include "brdf/albedo_tables.h"
#include "brdf/vector3.h"

namespace zel::brdf {
namespace {

constexpr float kHorizonCosine = 0.00017453292f; // 0.01 degrees above the horizon

/// The fibres' masking for one roughness: the fitted curve a / (1 + b x^c) + d x + e.
struct CharlieSheenFit
{
    explicit CharlieSheenFit(float roughness)
    {
        const float t = (1.0f - roughness) * (1.0f - roughness);
        const auto mix = [t](float rough, float smooth) { return (1.0f - t) * rough + t * smooth; };
        a = mix(21.5473f, 25.3245f);
        b = mix(3.82987f, 3.32435f);
        c = mix(0.19823f, 0.16801f);
        d = mix(-1.97760f, -1.27393f);
        e = mix(-4.32054f, -4.85967f);
        middle = charlieSheenL(0.5f);
    }

    float charlieSheenL(float x) const { return a / (1.0f + b * std::pow(x, c)) + d * x + e; }

    /// Smith's Lambda for the cosine of a direction. The curve holds up to 0.5 and is mirrored beyond.
    float charlieSheenLambda(float cosine) const
    {
        return std::exp(cosine < 0.5f ? charlieSheenL(cosine)
                                      : 2.0f * middle - charlieSheenL(std::max(1.0f - cosine, 0.0f)));
    }

    float a, b, c, d, e;
    float middle;
};

} // namespace

SheenLobe evaluateCharlieSheen(float cosLight, float cosView, float cosHalf, float roughness)
{
    if (!(roughness > FLT_MIN)) // its inverse is an exponent
        return {};
    cosView = std::clamp(cosView, 0.0f, 1.0f);
    cosHalf = std::clamp(cosHalf, 0.0f, 1.0f);
    SheenLobe sheen;
    sheen.albedo =
        std::max(lookupCharlieSheenAlbedo(roughness, cosLight), lookupCharlieSheenAlbedo(roughness, cosView));
    if (cosView < kHorizonCosine || cosLight < kHorizonCosine)
        return sheen;

    // The sine of the half vector's angle to the power of 1 / roughness.
    const float distribution =
        (2.0f + 1.0f / roughness) * 0.5f * kInversePi * std::pow(1.0f - cosHalf * cosHalf, 0.5f / roughness);
    const CharlieSheenFit fit(roughness);
    const float masking = 1.0f / (1.0f + fit.charlieSheenLambda(cosLight) + fit.charlieSheenLambda(cosView));
    sheen.value = distribution * masking / (4.0f * cosView);
    return sheen;
}

} // namespace zel::brdf
