#pragma once

#include <cstdint>

#include "brdf/brdf_model.h"
#include "color/color_transform.h"
#include "convert/roughness_slopes.h"

namespace zel::convert {

/// The values of one parameter, `stride` floats from one texel to the next: 0 for a constant. Without values
/// the material doesn't have the parameter.
template <class Value>
struct TexelPlane
{
    Value* values = nullptr;
    uint64_t stride = 0;

    explicit operator bool() const { return values; }
    Value* at(uint64_t texel) const { return values + texel * stride; }
};

/// What is known of a coat and the base below it.
struct CoatedTexels
{
    TexelPlane<const float> ior;
    TexelPlane<const float> lobes;              ///< of a refractive coat's base, or an energy-preserving one
    TexelPlane<const float> transmission;       ///< colour that the base transmits
    TexelPlane<const float> coatColor;          ///< only when it goes over into the base
    TexelPlane<const float> internalReflection; ///< the same

    // Changed where they are, so none of them is a constant beside textures.
    TexelPlane<float> diffuse;
    TexelPlane<float> specular;       ///< as stored, without `fresnel`
    TexelPlane<float> specularAmount; ///< makes the base an energy-preserving one
    TexelPlane<float> fresnel;        ///< F0 of a base that isn't

    // The same values as above, where they change too.
    TexelPlane<float> newLobes;        ///< below a refractive coat
    TexelPlane<float> newTransmission; ///< of an energy-preserving base, or with a coat colour
};

/// The factor for a colour of the base when it takes over that of the coat: light crosses the coat twice, and
/// some of it more often.
inline float getBakedFactor(const CoatedTexels& texels, uint64_t texel, int channel)
{
    if (!texels.coatColor)
        return 1.0f;
    const float color = texels.coatColor.at(texel)[channel];
    return color * color * (texels.internalReflection ? 1.0f + *texels.internalReflection.at(texel) : 1.0f);
}

/// How the coat changes, whatever the texel.
struct CoatChange
{
    const brdf::LambertBasedBrdfModel& model; ///< the base
    bool isRefractive = false;                ///< the old coat; the new one never is
    bool compressesSolidAngle = false;        ///< the old coat counts that its light fills a narrower cone
    bool becomesSimple = false;               ///< the new coat reflects like glass, whatever its index
    RoughnessSlopeMapping slopes = {};        ///< for a refractive coat
    color::ColorTransformPointer diffuseToXyz;
    color::ColorTransformPointer specularToXyz;
    color::ColorTransformPointer transmissionToXyz; ///< null without a transmission colour
};

/// Changes the texels from `first` up to `end` so that the base looks below the new coat as it did below the
/// old one. Calls for different texels may run at the same time.
void refitTexels(const CoatChange& change, const CoatedTexels& texels, uint64_t first, uint64_t end);

} // namespace zel::convert
