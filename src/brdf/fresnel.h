#pragma once

#include <algorithm>
#include <bit>
#include <cfloat>
#include <cstdint>

#include "brdf/vector3.h"

namespace zel::brdf {

/// How a model's specular reflection depends on the angle. F0 is the reflectance along the normal.
enum class FresnelForm {
    None,
    Schlick,
    SchlickNormalized,          ///< divided by F0: the specular colour already holds it
    SchlickColored,             ///< every channel has its own F0: the model's times the channel's colour
    SchlickColoredNoSeparateF0, ///< every channel's colour is its own F0
    LimitedSchlick,             ///< Cook-Torrance: kept within 0 and 1
    LimitedSchlickNormalized,
    Dielectric, ///< Cook-Torrance: exact, for a refractive index in place of F0
};

constexpr bool isColored(FresnelForm form)
{
    return form == FresnelForm::SchlickColored || form == FresnelForm::SchlickColoredNoSeparateF0;
}

/// Whether the specular colour already holds F0. It does when there is no Fresnel factor either.
constexpr bool isNormalized(FresnelForm form)
{
    return form == FresnelForm::None || form == FresnelForm::SchlickNormalized ||
           form == FresnelForm::SchlickColoredNoSeparateF0 || form == FresnelForm::LimitedSchlickNormalized;
}

/// Whether a model of this form answers the bare factor when it is asked for a channel's reflectance.
constexpr bool isColorless(FresnelForm form)
{
    return form == FresnelForm::LimitedSchlick || form == FresnelForm::LimitedSchlickNormalized ||
           form == FresnelForm::Dielectric;
}

/// (1 - cosine)^5, Schlick's step from the reflectance along the normal to that at grazing angles.
inline float schlickWeight(float cosine)
{
    const float m = 1.0f - cosine;
    const float m2 = m * m;
    return m2 * m2 * m;
}

/// The unpolarised reflectance of the boundary between two dielectrics, for the cosines on either side of it.
inline float dielectricReflectance(float cosIncident, float cosRefracted, float iorFrom, float iorTo)
{
    const float s =
        (cosIncident * iorFrom - cosRefracted * iorTo) / (cosIncident * iorFrom + cosRefracted * iorTo);
    const float p =
        (cosRefracted * iorFrom - cosIncident * iorTo) / (cosRefracted * iorFrom + cosIncident * iorTo);
    return 0.5f * (s * s + p * p);
}

/// The same from one cosine. Grazing light and total internal reflection give 1.
inline float fresnelTermFull(float cosine, float iorFrom, float iorTo)
{
    const float ratio = iorFrom / iorTo;
    const float squared = 1.0f - (1.0f - cosine * cosine) * ratio * ratio;
    if (cosine < 0.008f || !(squared >= 0.0f))
        return 1.0f;
    return dielectricReflectance(cosine, std::sqrt(squared), iorFrom, iorTo);
}

struct Refraction
{
    bool isTotalReflection; ///< nothing is refracted: only cosIncident is set
    float cosIncident;
    float cosRefracted;
    Vector3 direction;
};

/// Bends `direction`, which travels against `normal`, on its way from one refractive index into another.
inline Refraction refractDirection(const Vector3& normal, const Vector3& direction, float iorFrom,
                                   float iorTo)
{
    const float ratio = iorFrom / iorTo;
    const float cosIncident = dotVector3(normal, direction);
    const float squared = 1.0f - (1.0f - cosIncident * cosIncident) * ratio * ratio;
    if (!(squared >= 0.0f))
        return {true, cosIncident, 0.0f, {}};
    const float cosRefracted = std::sqrt(squared);
    return {false, cosIncident, cosRefracted,
            ratio * direction - (ratio * cosIncident + cosRefracted) * normal};
}

/// What reflects is an amount of light. Where texels hold what no surface has, or directions meet on the
/// horizon, formulas may give less than nothing, infinitely much or no number: then nothing is reflected.
inline float lightOrNone(float reflected)
{
    // The bits of all three, read as a whole number, exceed those of FLT_MAX: one comparison finds them.
    return std::bit_cast<uint32_t>(reflected) <= std::bit_cast<uint32_t>(FLT_MAX) ? reflected : 0.0f;
}

/// The Fresnel factor at one angle, for any number of channels: colour s reflects offset + scale * s.
struct FresnelWeight
{
    float offset;
    float scale;

    float operator()(float color) const { return offset + scale * color; }
};

/// `parameter` is F0, or the refractive index where the form asks for one.
inline FresnelWeight fresnelWeight(FresnelForm form, float cosine, float parameter)
{
    const float w = schlickWeight(cosine);
    const float reflectance = parameter + (1.0f - parameter) * w;
    // A normalised factor has no limit for F0 -> 0. The colour is 0 too then, so any finite factor will do.
    const auto normalized = [&](float value) { return parameter == 0.0f ? 1.0f : value / parameter; };
    switch (form) {
    case FresnelForm::None:
        break;
    case FresnelForm::Schlick:
        return {0.0f, reflectance};
    case FresnelForm::SchlickNormalized:
        return {0.0f, normalized(reflectance)};
    case FresnelForm::SchlickColored:
        return {w, (1.0f - w) * parameter};
    case FresnelForm::SchlickColoredNoSeparateF0:
        return {w, 1.0f - w};
    case FresnelForm::LimitedSchlick:
        return {0.0f, std::clamp(reflectance, 0.0f, 1.0f)};
    case FresnelForm::LimitedSchlickNormalized:
        return {0.0f, normalized(std::clamp(reflectance, 0.0f, 1.0f))};
    case FresnelForm::Dielectric:
        return {0.0f, fresnelTermFull(cosine, 1.0f, parameter)};
    }
    return {0.0f, 1.0f};
}

} // namespace zel::brdf
