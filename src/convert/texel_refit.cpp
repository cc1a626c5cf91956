/*
 * Rewrites the colours, the Fresnel reflection and the lobes of a base so that it keeps its look
 * when its clear coat is exchanged. A range of texels is worked through in blocks that share one
 * refractive index. For a block, the lobes are widened first, then the colours are read as XYZ,
 * and the next steps multiply factors into the shared `block_`. Those factors then go to the texel
 * planes in place. The colour of the coat is baked in last, so the fits see the colours from
 * before the change.
 */
#include "convert/texel_refit.h"

#include <cfloat>

#include "brdf/microfacet_model.h"
#include "convert/energy_preserving_refit.h"
#include "convert/parameter_limits.h"

namespace zel::convert {
namespace {

/// Reads colours of a block's texels as XYZ.
class XyzReader
{
public:
    explicit XyzReader(const color::ColorTransformPointer& transform)
        : matrix_(transform ? color::computeTransformMatrix(*transform) : color::FloatMatrix())
    {
    }
    int numChannels() const { return static_cast<int>(matrix_.rows()); }

    template <class Value>
    void read(const TexelPlane<Value>& plane, uint64_t first, int numTexels, XyzValues& out) const
    {
        // Without a plane the result stays black, so a base that has no transmission colour counts
        // as transmitting nothing.
        out = {};
        for (int i = 0; plane && i < numChannels(); ++i)
            for (int c = 0; c < 3; ++c) {
                const float factor = matrix_(i, c);
                for (int t = 0; t < numTexels; ++t)
                    out[c][t] += factor * plane.at(first + t)[i];
            }
    }

private:
    color::FloatMatrix matrix_;
};

/// Refits one range of texels, a block after the other.
class TexelRefit
{
public:
    TexelRefit(const CoatChange& change, const CoatedTexels& texels);

    /// Texels from `first` on, as many as have the same refractive index and fit a block. Answers how many.
    int refitBlock(uint64_t first, uint64_t end);

private:
    void updateIor(float ior);
    void remapLobes();
    void prepareTexels();
    void preparePlainTexels();
    void applyCoatScale();
    void applyTexelFactors();
    void changeFresnel();
    void bakeCoatTransmission() const;

    const CoatChange& change_;
    const CoatedTexels& texels_;
    const brdf::LambertBasedBrdfModel& model_;
    // Members are initialised in the order of declaration. `energyPreserving_` asks the readers
    // for their channels and `model_` is passed on, so those stay above.
    const XyzReader diffuseReader_;
    const XyzReader specularReader_;
    const XyzReader transmissionReader_;
    const EnergyPreservingRefit energyPreserving_;
    UnderClearCoatBRDFConverter converter_;

    float ior_ = 0.0f;
    float coatScale_ = 1.0f; ///< what less light the new coat lets through, but for its refraction
    uint64_t first_ = 0;
    TexelBlock block_;
    // F0 from before the change, or 1 where a plain base with a `fresnel` plane doesn't set it.
    Values f0_;
};

TexelRefit::TexelRefit(const CoatChange& change, const CoatedTexels& texels)
    : change_(change), texels_(texels), model_(change.model), diffuseReader_(change.diffuseToXyz),
      specularReader_(change.specularToXyz), transmissionReader_(change.transmissionToXyz),
      energyPreserving_(model_, texels, diffuseReader_.numChannels(), specularReader_.numChannels()),
      converter_(model_)
{
    block_.lobesBefore.resize(kBlockSize * model_.getNumLobeParameters());
    block_.lobesAfter = block_.lobesBefore;
}

int TexelRefit::refitBlock(uint64_t first, uint64_t end)
{
    // Indices are compared as `limitIor` returns them, so stored values that it maps to one number
    // share a block. The first texel counts unchecked, which makes the answer at least 1 and lets
    // the loop in `refitTexels` end.
    const float ior = limitIor(*texels_.ior.at(first));
    const int size = static_cast<int>(std::min<uint64_t>(end - first, kBlockSize));
    int count = 1;
    while (count < size && limitIor(*texels_.ior.at(first + count)) == ior)
        ++count;

    first_ = first;
    block_.numTexels = count;
    updateIor(ior);
    if (texels_.lobes)
        remapLobes();
    // Nothing else changes below a coat that never bent light, unless the base takes its colour over.
    if (ior == 1.0f && !texels_.coatColor)
        return count;

    // The order counts: the factors are set to 1 here, the coat's scale is multiplied in next, and
    // the fit takes its bounds from colours scaled that way.
    prepareTexels();
    applyCoatScale();
    if (change_.isRefractive && ior != 1.0f)
        converter_.refitUnderCoat(block_);
    if (texels_.specularAmount)
        energyPreserving_.applyTexelFactors(block_, first_);
    else
        applyTexelFactors();
    if (texels_.coatColor)
        bakeCoatTransmission();
    return count;
}

void TexelRefit::updateIor(float ior)
{
    if (ior == ior_)
        return;
    ior_ = ior;
    coatScale_ = change_.compressesSolidAngle ? 1.0f / (ior * ior) : 1.0f;
    if (change_.becomesSimple && ior != 1.0f) {
        // Along the normal. Coats of this kind let 0.96 through in all.
        const float amplitude = (1.0f - ior) / (1.0f + ior);
        // Index 1.5 has an amplitude of -0.2, so 0.96 gets through, 0.9216 in and out, which makes
        // a scale of 0.96. With a compressed solid angle, 0.444 on its own, it is 0.427.
        const float transmitted = 1.0f - amplitude * amplitude;
        coatScale_ *= transmitted * transmitted / 0.96f;
    }
    // Has to match the condition for `refitUnderCoat` in `refitBlock`, or the fit would run with
    // the pairs of another index.
    if (change_.isRefractive && ior != 1.0f)
        converter_.updateIor(ior);
}

void TexelRefit::remapLobes()
{
    const int n = model_.getNumLobeParameters();
    for (int t = 0; t < block_.numTexels; ++t)
        std::copy_n(texels_.lobes.at(first_ + t), n, &block_.lobesBefore[t * n]);
    block_.lobesAfter = block_.lobesBefore;
    if (!change_.isRefractive)
        return;

    // This is 1 at index 1: a slope of 0.4 at index 1.5 widens a roughness by 1.2.
    const auto widening = [&](float roughness) {
        return evaluateSlopeMapping(change_.slopes, roughness) * (ior_ - 1.0f) + 1.0f;
    };
    // A covariance lies between its two roughnesses and grows with both: 1.2 and 1.1 make 1.32.
    // The factors come from `before`, as the neighbour in `after` is already widened.
    for (int i = 0; i < n; ++i) {
        const brdf::LobeParameterKind kind = brdf::getLobeParameterKind(model_.form(), i);
        const float* before = &block_.lobesBefore[i];
        float* after = &block_.lobesAfter[i];
        for (int t = 0; t < block_.numTexels; ++t, before += n, after += n)
            if (kind == brdf::LobeParameterKind::Roughness)
                *after *= widening(*before);
            else if (kind == brdf::LobeParameterKind::Covariance)
                *after *= widening(before[-1]) * widening(before[1]);
    }
    for (int t = 0; t < block_.numTexels; ++t)
        std::copy_n(&block_.lobesAfter[t * n], n, texels_.newLobes.at(first_ + t));
}

void TexelRefit::prepareTexels()
{
    const int n = block_.numTexels;
    diffuseReader_.read(texels_.diffuse, first_, n, block_.diffuse);
    specularReader_.read(texels_.specular, first_, n, block_.specular);
    transmissionReader_.read(texels_.transmission, first_, n, block_.transmission);
    for (Values* factor : {&block_.diffuseEnergyFactor, &block_.specularEnergyFactor, &block_.diffuseFactor,
                           &block_.specularFactor, &block_.fresnelFactor, &f0_})
        factor->fill(1.0f);

    if (texels_.specularAmount)
        energyPreserving_.prepareTexels(block_, first_);
    else
        preparePlainTexels();
    // What transmission leaves, or what the base reflects already if that is more, so that a
    // bright texel isn't forced darker: transmission 0.3, diffuse 0.5 and specular 0.4 give 0.9,
    // not 0.7.
    for (int c = 0; c < 3; ++c)
        for (int t = 0; t < n; ++t)
            block_.energyLimit[c][t] =
                std::max(1.0f - block_.transmission[c][t], block_.diffuse[c][t] + block_.specular[c][t]);
}

void TexelRefit::preparePlainTexels()
{
    if (texels_.fresnel)
        for (int t = 0; t < block_.numTexels; ++t)
            f0_[t] = limitF0(*texels_.fresnel.at(first_ + t));
    // The colours of normalised models hold it already.
    const bool isInColor = model_.hasNormalizedFresnel();
    for (int t = 0; t < block_.numTexels; ++t) {
        for (int c = 0; c < 3; ++c) {
            block_.diffuse[c][t] = std::max(block_.diffuse[c][t], 0.0f);
            block_.specular[c][t] = std::max(block_.specular[c][t], 0.0f) * (isInColor ? 1.0f : f0_[t]);
            block_.transmission[c][t] = std::max(block_.transmission[c][t], 0.0f);
        }
        // The luminance of the highlight as if F0 were 1. A stored 0.8 with F0 0.05, not in the
        // colour, gives a specular of 0.04 and a level of 0.8. F0 must be above 0 here.
        block_.specularLevel[t] = block_.specular[1][t] / f0_[t];
    }
}

void TexelRefit::applyCoatScale()
{
    if (coatScale_ == 1.0f)
        return;
    // The scale can exceed 1: index 1.1 gives 1.037 for a simple new coat without a compressed
    // solid angle. The energy limit then holds it back: a texel that reflects 0.98 of a limit of 1
    // gets 1.02. Scales below 1 pass unchanged.
    for (int t = 0; t < block_.numTexels; ++t) {
        float brightest = FLT_MAX;
        for (int c = 0; c < 3; ++c)
            brightest =
                std::min(brightest, block_.energyLimit[c][t] /
                                        std::max(block_.diffuse[c][t] + block_.specular[c][t], FLT_MIN));
        const float scale = std::min(coatScale_, std::max(brightest, 1.0f));
        block_.diffuseFactor[t] = block_.specularFactor[t] = block_.fresnelFactor[t] = scale;
    }
}

void TexelRefit::applyTexelFactors()
{
    if (texels_.fresnel)
        changeFresnel();
    // One factor scales the channels of a colour alike, so it applies to them as stored, without a
    // way back from XYZ.
    for (int t = 0; t < block_.numTexels; ++t) {
        float* diffuse = texels_.diffuse.at(first_ + t);
        for (int c = 0; c < diffuseReader_.numChannels(); ++c)
            diffuse[c] *= block_.diffuseFactor[t];
        float* specular = texels_.specular.at(first_ + t);
        for (int c = 0; c < specularReader_.numChannels(); ++c)
            specular[c] *= block_.specularFactor[t];
    }
}

/// F0 is what the factors along the normal and at grazing angles leave of it. Where it isn't in the colour,
/// that makes up for the difference.
void TexelRefit::changeFresnel()
{
    Values f0;
    for (int t = 0; t < block_.numTexels; ++t) {
        const float factor = block_.specularFactor[t];
        // At grazing angles the base reflects no more than it did, or than it receives.
        float lowest = 0.0f;
        // Specular over F0 is what the base reflects at grazing angles, so F0 can't go below
        // specular over room. Diffuse 0.2, specular 0.04 and F0 0.04 have the limit 1.2. With a
        // specular factor of 1.5 the room is 1.0 and the lowest F0 0.06.
        for (int c = 0; c < 3; ++c) {
            const float specular = block_.specular[c][t] * factor;
            const float limit = std::max(block_.diffuse[c][t] + block_.specular[c][t] / f0_[t], 1.0f);
            const float room = std::max(limit - block_.diffuse[c][t] * block_.diffuseFactor[t], specular);
            lowest = std::max(lowest, specular / std::max(room, FLT_MIN));
        }
        // F0 is the ratio of the normal to the grazing end: 0.04 with the factors 0.6 and 0.4
        // becomes 0.06. When nothing is left at grazing angles, 1 keeps the highlight from rising
        // there.
        const float grazingFactor = block_.fresnelFactor[t];
        const float wanted = grazingFactor <= FLT_MIN ? 1.0f : f0_[t] * factor / grazingFactor;
        f0[t] = std::min(limitF0(std::max(wanted, lowest)), 1.0f);
    }
    for (int t = 0; t < block_.numTexels; ++t) {
        *texels_.fresnel.at(first_ + t) = f0[t];
        // The colour is multiplied by F0 later on, so its factor becomes 0.6 * 0.04 / 0.06 = 0.4
        // in that example, and the product still changes by 0.6.
        if (!model_.hasNormalizedFresnel())
            block_.specularFactor[t] *= f0_[t] / f0[t];
    }
}

/// The base takes over the colour of the coat.
void TexelRefit::bakeCoatTransmission() const
{
    for (int t = 0; t < block_.numTexels; ++t) {
        const uint64_t texel = first_ + t;
        const bool isSpecular = !texels_.specularAmount || *texels_.specularAmount.at(texel) > 0.0f;
        for (int c = 0; c < specularReader_.numChannels(); ++c) {
            // A coat colour of 0.8 gives 0.64, or 0.704 with an internal reflection of 0.1. The
            // transmitted colour takes the 0.8 once, as that light crosses the coat a single time.
            const float factor = getBakedFactor(texels_, texel, c);
            texels_.diffuse.at(texel)[c] *= factor;
            texels_.specular.at(texel)[c] *= isSpecular ? factor : 1.0f;
            if (texels_.newTransmission)
                texels_.newTransmission.at(texel)[c] *= texels_.coatColor.at(texel)[c];
        }
    }
}

} // namespace

// The block and the converter are state of one call, so calls at the same time need separate
// texels. Planes are multiplied in place: one with a stride of 0 allows a range of one texel, as
// more would scale the same value repeatedly.
void refitTexels(const CoatChange& change, const CoatedTexels& texels, uint64_t first, uint64_t end)
{
    TexelRefit refit(change, texels);
    while (first < end)
        first += refit.refitBlock(first, end);
}

} // namespace zel::convert
