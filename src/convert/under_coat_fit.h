#pragma once

#include <array>
#include <vector>

#include "convert/under_clear_coat.h"

namespace zel::convert {

constexpr int kBlockSize = 32;
using Values = std::array<float, kBlockSize>;
using XyzValues = std::array<Values, 3>;

/// Texels of one refractive index, with an array for each quantity: so the loops over them vectorise, and
/// what depends on directions alone is computed once for all of them.
struct TexelBlock
{
    int numTexels = 0;

    XyzValues diffuse;
    XyzValues specular;   ///< along the normal
    Values specularLevel; ///< luminance of the specular colour at grazing angles
    XyzValues transmission;
    XyzValues energyLimit; ///< of diffuse and specular colour together

    // What energy-preserving models add to a plain lobe, as factors; 1 for others.
    Values diffuseEnergyFactor;
    Values specularEnergyFactor;

    // By what the colours change so that the material looks the same. The last is for grazing angles.
    Values diffuseFactor;
    Values specularFactor;
    Values fresnelFactor;

    /// Texels that follow one another, each with the model's lobe parameters.
    std::vector<float> lobesBefore;
    std::vector<float> lobesAfter;
};

/// Fits the colours of a base that loses the refraction of its coat.
class UnderClearCoatBRDFConverter
{
public:
    explicit UnderClearCoatBRDFConverter(const brdf::LambertBasedBrdfModel& model);

    void updateIor(float ior);
    /// Multiplies the factors of all texels.
    void refitUnderCoat(TexelBlock& block);

private:
    /// A pair of directions, with all that the fits need to know of it.
    struct FitPair
    {
        brdf::Vector3 light;
        brdf::Vector3 view;
        float weight;
        brdf::GeometryRecord before = {};
        brdf::GeometryRecord after = {};
        float diffuse = 0.0f; ///< before
        float schlickBefore = 0.0f;
        float schlickAfter = 0.0f;
    };
    /// The factors of the fits below, as far as the energy allows.
    struct FactorBounds
    {
        Values specular;
        Values lowestDiffuse;
        Values highestDiffuse;
    };

    static std::vector<FitPair> makePairs(bool isAnisotropic);

    float evaluateSchlickWeight(const brdf::DirectionPair& pair) const;
    void evaluateLobes(const TexelBlock& block);
    FactorBounds boundFactors(const TexelBlock& block) const;
    Values fitDiffuse(const TexelBlock& block, const FactorBounds& bounds) const;
    void fitSpecular(const TexelBlock& block, const Values& diffuse, Values& specular, Values& grazing) const;

    const brdf::LambertBasedBrdfModel& model_;
    /// The most that is left of Schlick's weight, since light never grazes below a coat.
    float schlickBelowCoat_ = 1.0f;
    std::vector<FitPair> pairs_;
    const int normal_; ///< the pair along the normal, which ends the first fit and starts the second
    // The lobes of all pairs.
    std::vector<Values> before_;
    std::vector<Values> after_;
};

} // namespace zel::convert
