#pragma once

#include "convert/texel_refit.h"
#include "convert/under_coat_fit.h"

namespace zel::convert {

/// A base that preserves energy: what its lobe loses comes back as a further reflection, and the diffuse part
/// gets only what the lobe lets through. Both are seen along the normal here.
class EnergyPreservingRefit
{
public:
    EnergyPreservingRefit(const brdf::LambertBasedBrdfModel& model, const CoatedTexels& texels,
                          int numDiffuseChannels, int numSpecularChannels);

    /// The block holds the colours as they are stored.
    void prepareTexels(TexelBlock& block, uint64_t first) const;
    void applyTexelFactors(const TexelBlock& block, uint64_t first) const;

private:
    float getEnergyScale(const float* lobe, float specularAmount, float f0) const;
    /// The strongest channel of the specular colour, and by how much the coat's colour dims it.
    struct SeenThroughCoat
    {
        float strongest;
        float dimming;
    };
    SeenThroughCoat findStrongest(uint64_t texel) const;
    void changeTransmission(uint64_t texel, float oldAmount, float factor) const;
    void changeColors(const TexelBlock& block, int t, uint64_t texel, float amount, float factor) const;

    const brdf::LambertBasedBrdfModel& model_;
    const CoatedTexels& texels_;
    const int numDiffuseChannels_;
    const int numSpecularChannels_;
    const brdf::GeometryRecord normalIncidence_;
};

} // namespace zel::convert
