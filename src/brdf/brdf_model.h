#pragma once

#include <cstdint>

#include "base/image.h"
#include "base/model_enumerations.h"
#include "base/representation_parameter.h"
#include "base/target_system.h"
#include "brdf/bounded_parameters.h"
#include "brdf/charlie_sheen.h"
#include "brdf/direction_pair.h"
#include "brdf/energy_compensation.h"
#include "brdf/fresnel.h"

namespace zel::brdf {

/// What a model is whatever the texel: fixed when it is made, and read without a virtual call.
struct ModelForm
{
    base::SpecularModelType type;
    base::SpecularModelVariant variant;
    FresnelForm fresnel = FresnelForm::None;
    bool isAnisotropic = false;
    bool isEnergyPreserving = false;
    bool hasSheen = false;
    int numLobes = 1;
    int numLobeParameters = 1;
    int numFresnelParameters = 0;
    int numGaussParameters = 0;
    /// The reason of a model that can't be evaluated: its parameters serve as textures alone.
    const char* refusal = nullptr;
};

/// The parameters of one texel. The arrays are the caller's: colours hold one value a channel, the others as
/// many as the model has such parameters.
struct TexelParameters
{
    Vector3 normal{0.0f, 0.0f, 1.0f};
    float rotation = 0.0f; ///< of an anisotropic lobe, in radians
    const float* diffuse = nullptr;
    const float* specular = nullptr;
    const float* lobe = nullptr;
    const float* fresnel = nullptr; ///< null counts as 1
    float specularAmount = 1.0f;    ///< of the whole specular layer; only for models with a Fresnel factor
    const float* sheenColor = nullptr;
    const float* sheenLobe = nullptr; ///< no sheen where one of the two is null
};

/// A pair of directions and its weight in a fit, packed once and evaluated for many parameter sets.
struct GeometryRecord
{
    DirectionPair pair;
    float weight;
};

/// The three values of a record from which the reflectance of every channel follows.
struct TexelRecordTerms
{
    float diffuse;       ///< cosine of the light / pi * weight
    float specular;      ///< the normalised lobe * weight
    float schlickWeight; ///< 0 without a Fresnel factor
};

/// 0 without channels.
inline float strongestChannel(const float* color, uint64_t numChannels)
{
    float strongest = 0.0f;
    for (uint64_t c = 0; c < numChannels; ++c)
        strongest = std::max(strongest, color[c]);
    return strongest;
}

/// What a sheen of this colour leaves to the layers below.
inline float getSheenAlbedoScaling(const float* color, uint64_t numChannels, float albedo)
{
    return 1.0f - std::min(strongestChannel(color, numChannels), 1.0f) * albedo;
}

/// An analytic reflectance model. It holds no texel: every call brings the lobe parameters, the Fresnel
/// parameter and the directions, as plain floats that the caller owns. Evaluating is safe from any number of
/// threads. README.md tells how a new lobe joins.
class LambertBasedBrdfModel
{
public:
    virtual ~LambertBasedBrdfModel() = default;

    base::SpecularModelType getModelType() const { return form_.type; }
    base::SpecularModelVariant getModelVariant() const { return form_.variant; }
    int getNumLobes() const { return form_.numLobes; }
    int getNumLobeParameters() const { return form_.numLobeParameters; }
    int getNumFresnelParameters() const { return form_.numFresnelParameters; }
    int getNumGaussParameters() const { return form_.numGaussParameters; }
    int getNumSheenParameters() const { return form_.hasSheen ? 1 : 0; }
    bool isAnisotropic() const { return form_.isAnisotropic; }
    bool isEnergyPreserving() const { return form_.isEnergyPreserving; }
    bool hasSheen() const { return form_.hasSheen; }
    bool hasFresnel() const { return form_.fresnel != FresnelForm::None; }
    bool hasColoredFresnel() const { return isColored(form_.fresnel); }
    bool hasNormalizedFresnel() const { return isNormalized(form_.fresnel); }
    const ModelForm& form() const { return form_; }

    // Whole reflectances, times the cosine of the light. Outputs may not overlap the texel's colours.

    virtual void evaluateBrdfTermsBatch(const TexelParameters& texel, const Vector3& light,
                                        const Vector3& view, float* out, uint64_t numChannels) const = 0;
    /// One channel for many pairs of directions.
    void evaluateBatch(const Vector3& normal, float rotation, float diffuse, float specular,
                       const float* lobe, const float* fresnel, const Vector3* lights, const Vector3* views,
                       float* out, uint64_t numPairs) const;
    /// One channel for a packed pair, times the record's weight.
    float evaluateGeometryRecord(float diffuse, float specular, const float* lobe, const float* fresnel,
                                 const GeometryRecord& record) const;
    GeometryRecord packGeometryRecord(const Vector3& normal, float rotation, float weight,
                                      const Vector3& light, const Vector3& view) const
    {
        return {makeDirectionPair(normal, rotation, light, view), weight};
    }
    TexelRecordTerms evaluateTexelRecord(const float* lobe, const GeometryRecord& record) const;
    /// The specular terms of many texels, whose lobe parameters follow one another.
    virtual void evaluateTexelLobes(const GeometryRecord& record, const float* lobes, float* out,
                                    uint64_t numTexels) const;

    // The terms of a reflectance.

    DirectionPair makeDirectionPair(const Vector3& normal, float rotation, const Vector3& light,
                                    const Vector3& view) const
    {
        return brdf::makeDirectionPair(normal, rotation, light, view, form_.isAnisotropic);
    }

    /// The lobe without Fresnel factor and normalisation, times the cosine of the light. A light at or below
    /// the horizon reflects nothing.
    float evaluateSpecularLobe(const DirectionPair& pair, const float* lobe) const
    {
        return pair.cosLight > 0.0f ? specularLobe(pair, lobe) : 0.0f;
    }
    float evaluateNormalizedSpecularLobe(const DirectionPair& pair, const float* lobe) const
    {
        return pair.cosLight > 0.0f ? specularLobe(pair, lobe) * getLobeNormalization(lobe) : 0.0f;
    }
    virtual float getLobeNormalization(const float* /*lobe*/) const { return 1.0f; }

    /// The factor for any number of channels at the cosine between half vector and view. A missing parameter
    /// counts as 1.
    FresnelWeight getFresnelWeight(float cosine, const float* fresnel) const
    {
        return fresnelWeight(form_.fresnel, cosine, fresnel ? fresnel[0] : 1.0f);
    }
    /// One channel's specular value after the factor. Cook-Torrance models answer the factor alone.
    float evaluateFresnel(float cosine, float specular, const float* fresnel) const
    {
        return getFresnelWeight(cosine, fresnel)(isColorless(form_.fresnel) ? 1.0f : specular);
    }

    /// The specular colour after the Fresnel factor, at the cosine between half vector and view.
    void evaluateLobeTermBatch(float cosine, const float* specular, const float* fresnel, float* out,
                               uint64_t numChannels) const;

    /// What a full specular layer leaves to the diffuse part.
    virtual float getSpecularAlbedo(float /*cosLight*/, float /*cosView*/, const float* /*lobe*/,
                                    float /*f0*/) const
    {
        return 1.0f;
    }
    /// The same for one texel after another, whose lobe parameters lie `lobeStride` floats apart.
    virtual void getSpecularAlbedos(float cosLight, float cosView, const float* lobes, uint64_t lobeStride,
                                    const float* f0, float* albedos, uint64_t numTexels) const = 0;
    /// The same for the strongest channel of a specular colour.
    float getModelEnergyScale(float cosLight, float cosView, const float* specular, uint64_t numChannels,
                              const float* lobe, const float* fresnel) const
    {
        const float f0 = isEnergyPreserving() ? getStrongestF0(specular, numChannels, fresnel) : 1.0f;
        return getSpecularAlbedo(cosLight, cosView, lobe, f0);
    }
    virtual MultipleScattering getMultipleScattering(float /*cosLight*/, float /*cosView*/,
                                                     const float* /*lobe*/) const
    {
        return {};
    }
    /// The light that energy-preserving models add for repeated reflection between facets.
    float getEnergyCompensation(float cosLight, float cosView, const float* lobe, float f0,
                                float specularAmount) const
    {
        return getMultipleScattering(cosLight, cosView, lobe)(f0, specularAmount);
    }

    SheenLobe evaluateSheenLobe(const DirectionPair& pair, const float* sheen) const
    {
        return form_.hasSheen ? evaluateCharlieSheen(pair.cosLight, pair.cosView, pair.cosHalf, sheen[0])
                              : SheenLobe{};
    }

    /// Shadowing and foreshortening alone: the lobe is this factor times its exponential or distribution
    /// times the cosine of the light.
    virtual float evaluateGeometryTerm(const DirectionPair& /*pair*/, const float* /*lobe*/) const
    {
        return 1.0f;
    }
    /// A weight that grows towards grazing directions. `direction` has the normal along z.
    virtual float evaluateDirectionalTerm(float /*rotation*/, const float* /*lobe*/,
                                          const Vector3& /*direction*/) const
    {
        return 0.0f;
    }

    // Textures for renderers.

    virtual int getParameterChannelCount(base::RepresentationParameter parameter) const;
    virtual bool needsParameterConversion(base::TargetSystem system,
                                          base::RepresentationParameter parameter) const;
    /// Fills `output` with the parameter as the target system wants it. `source` is the parameter's texture
    /// and `lobes` that of the lobe parameters; both may be null. False, and nothing written, when there is
    /// nothing to convert or the textures don't fit.
    virtual bool convertParameterTexture(base::TargetSystem system, base::RepresentationParameter parameter,
                                         base::Texture<float>& output, const base::ImageExtents& extents,
                                         const base::Texture<float>* source,
                                         const base::Texture<float>* lobes) const;

protected:
    explicit LambertBasedBrdfModel(const ModelForm& form) : form_(form) {}

    /// F0 of the model, or of the strongest channel where each has its own.
    float getStrongestF0(const float* specular, uint64_t numChannels, const float* fresnel) const;

private:
    /// The lobe for a light above the horizon.
    virtual float specularLobe(const DirectionPair& pair, const float* lobe) const = 0;

    const ModelForm form_;
};

} // namespace zel::brdf
