/*
 * Turns the colours of a base that preserves energy into what it reflects and transmits along the
 * normal, and later writes refitted colours back. prepareTexels has to run first: it scales the
 * colours in the block and leaves the old specular amount and both energy factors there.
 * applyTexelFactors needs these together with lobesAfter and the specular, diffuse and Fresnel
 * factors. For each texel it picks a new amount, solves for the specular factor, limits it, and
 * then changes transmission, specular and diffuse in the texels themselves.
 */
#include "convert/energy_preserving_refit.h"

#include <cfloat>

#include "convert/parameter_limits.h"
namespace zel::convert {
namespace {

/// Highlights below this are none.
constexpr float kSmallestHighlight = 2.0f * FLT_MIN;

// Guards the divisions by a highlight. NaN and infinity fail too, and the reciprocal of anything
// that passes still fits in a float.
bool isHighlight(float value)
{
    return std::isfinite(value) && value > kSmallestHighlight;
}

/// Finds the F0 with which the lobe and its further reflections reach the target together, and answers the
/// lobe's part of that. The target is relative to the lobe.
float solveSpecular(const brdf::MultipleScattering& scattering, float amount, float highlight, float target)
{
    constexpr float kPrecision = FLT_EPSILON;
    const auto reflected = [&](float f0) { return scattering(f0, amount) / highlight + f0; };
    target = limitF0(target);
    const float upper = std::min(target, 1.0f);
    const float atUpper = reflected(upper);
    // The reflections can't get beyond the target even at the upper end, so the lobe gets its
    // share there: with a target of 1.5 and 1.2 reached at an F0 of 1, that is 1 / 1.2 = 0.83.
    if (target >= atUpper - kPrecision)
        return upper / atUpper;
    // Steps down by as much as the upper end overshoots. A target of 0.5 that reflects 0.6 is
    // searched from 0.4 on.
    const float lower = std::max(upper - (atUpper - upper), 0.0f);
    const float atLower = reflected(lower);
    if (atLower + kPrecision >= target)
        return lower / atLower;

    // Between the two, a parabola is close enough.
    const float atMiddle = reflected(0.5f * (lower + upper));
    // The parabola is atLower + linear * t + quadratic * t * t, through all three samples. With
    // 0.47, 0.533 and 0.6 at F0s of 0.4, 0.45 and 0.5, quadratic is 0.008 and linear 0.122. A
    // target of 0.5 then gives t = 0.24, an F0 of 0.424 and a result of 0.85.
    const float quadratic = -4.0f * (atMiddle - 0.5f * (atLower + atUpper));
    const float linear = atUpper - atLower - quadratic;
    float t = 0.5f;
    // Without curvature the root would divide by nearly nothing, so a straight line takes over; if
    // that is flat as well, t stays in the middle.
    if (std::abs(quadratic) > FLT_MIN) {
        const float root = std::sqrt(std::max(linear * linear - 4.0f * quadratic * (atLower - target), 0.0f));
        t = std::clamp((root - linear) / (2.0f * quadratic), 0.0f, 1.0f);
    } else if (atUpper - atLower > FLT_MIN) {
        t = (target - atLower) / (atUpper - atLower);
    }
    return std::lerp(lower, upper, t) / target;
}

/// The specular amount has to leave room for the diffuse part, unless it didn't before.
float limitAmount(const TexelBlock& block, int t, float amount)
{
    float room = 1.0f;
    for (int c = 0; c < 3; ++c)
        room = std::min(room, 1.0f - block.diffuse[c][t] * block.diffuseFactor[t]);
    // The old amount is never negative, which keeps the bounds of the clamp in order even where
    // the diffuse part exceeds one. With a diffuse of 0.7 and an old amount of 0.5, up to 0.5 is
    // allowed, not just 0.3.
    return std::clamp(amount, 0.0f, std::max(room, block.specularLevel[t]));
}

/// The specular colour may always stay as it is, and grow as far as diffuse and transmitted light allow.
float findLargestFactor(const TexelBlock& block, int t)
{
    float largest = FLT_MAX;
    for (int c = 0; c < 3; ++c) {
        // The block's colours contain the energy factors from prepareTexels, which have to come
        // out again to compare with stored colours.
        const float diffuse =
            block.diffuse[c][t] / std::max(block.diffuseEnergyFactor[t], FLT_MIN) * block.diffuseFactor[t];
        const float specular = block.specular[c][t] / std::max(block.specularEnergyFactor[t], FLT_MIN);
        // With a diffuse of 0.2, a transmission of 0.4 and a specular of 0.25, half is left and
        // the factor may reach 2.
        const float left = 1.0f - block.transmission[c][t] / std::max(1.0f - diffuse, FLT_MIN);
        largest = std::min(largest, std::max(left, 0.0f) / std::max(specular, FLT_MIN));
    }
    return std::max(largest, 1.0f);
}

} // namespace

// The model and the texels are kept by reference and have to outlive this object.
EnergyPreservingRefit::EnergyPreservingRefit(const brdf::LambertBasedBrdfModel& model,
                                             const CoatedTexels& texels, int numDiffuseChannels,
                                             int numSpecularChannels)
    : model_(model), texels_(texels), numDiffuseChannels_(numDiffuseChannels),
      numSpecularChannels_(numSpecularChannels),
      normalIncidence_(model.packGeometryRecord(kNormal, 0.0f, 1.0f, kNormal, kNormal))
{
}

/// What the specular layer leaves of the diffuse colour.
float EnergyPreservingRefit::getEnergyScale(const float* lobe, float specularAmount, float f0) const
{
    // An amount of 0.5 with an albedo of 0.8 gives 0.9. An amount above one must not make the
    // uncovered part negative.
    return model_.getSpecularAlbedo(1.0f, 1.0f, lobe, f0) * specularAmount +
           std::max(1.0f - specularAmount, 0.0f);
}

void EnergyPreservingRefit::prepareTexels(TexelBlock& block, uint64_t first) const
{
    Values lobes;
    model_.evaluateTexelLobes(normalIncidence_, block.lobesBefore.data(), lobes.data(), block.numTexels);
    for (int t = 0; t < block.numTexels; ++t) {
        const float* lobe = &block.lobesBefore[t * model_.getNumLobeParameters()];
        const float amount = std::max(*texels_.specularAmount.at(first + t), 0.0f);
        const float strongest = brdf::strongestChannel(texels_.specular.at(first + t), numSpecularChannels_);
        const float diffuseFactor = getEnergyScale(lobe, amount, strongest);
        const float f0 = limitF0(strongest);
        // The further reflection is expressed relative to the lobe's own: 0.02 on top of 0.1 makes
        // 1.2.
        const float specularFactor =
            isHighlight(amount * lobes[t])
                ? 1.0f + model_.getEnergyCompensation(1.0f, 1.0f, lobe, f0, amount) / (f0 * amount * lobes[t])
                : 1.0f;
        block.specularLevel[t] = amount;
        block.diffuseEnergyFactor[t] = diffuseFactor;
        block.specularEnergyFactor[t] = specularFactor;
        for (int c = 0; c < 3; ++c) {
            // Taken before the block's specular is overwritten, as transmission is dimmed by the
            // specular colour without its energy factor.
            const float specular = amount * block.specular[c][t];
            block.diffuse[c][t] = std::max(block.diffuse[c][t], 0.0f) * diffuseFactor;
            block.specular[c][t] = std::max(specular, 0.0f) * specularFactor;
            block.transmission[c][t] =
                std::max(block.transmission[c][t], 0.0f) * std::max(1.0f - specular, 0.0f);
        }
    }
}

EnergyPreservingRefit::SeenThroughCoat EnergyPreservingRefit::findStrongest(uint64_t texel) const
{
    const float* specular = texels_.specular.at(texel);
    const float strongest = brdf::strongestChannel(specular, numSpecularChannels_);
    if (!texels_.coatColor)
        return {strongest, 1.0f};
    const float* coat = texels_.coatColor.at(texel);
    float seen = 0.0f;
    float clearest = 0.0f;
    for (int c = 0; c < numSpecularChannels_; ++c) {
        // The coat's colour counts twice, and the strongest channel may change: specular 0.8 and
        // 0.4 under a coat of 0.5 and 1 give 0.2 and 0.4, so the dimming is 0.5.
        seen = std::max(seen, coat[c] * coat[c] * specular[c]);
        clearest = std::max(clearest, coat[c] * coat[c]);
    }
    // A black specular colour has no ratio, so the clearest channel of the coat stands in.
    return {seen, strongest > 0.0f ? seen / strongest : clearest};
}

void EnergyPreservingRefit::applyTexelFactors(const TexelBlock& block, uint64_t first) const
{
    Values lobes;
    model_.evaluateTexelLobes(normalIncidence_, block.lobesAfter.data(), lobes.data(), block.numTexels);
    for (int t = 0; t < block.numTexels; ++t) {
        const float* lobe = &block.lobesAfter[t * model_.getNumLobeParameters()];
        const float oldAmount = block.specularLevel[t];
        const auto [strongest, dimming] = findStrongest(first + t);
        const float amount = limitAmount(block, t, oldAmount * block.fresnelFactor[t] * dimming);
        const float highlight = amount * lobes[t];
        float factor = block.specularFactor[t] * block.specularEnergyFactor[t];
        // The test also keeps the new amount above zero for the division in the target.
        if (isHighlight(highlight))
            factor *= solveSpecular(model_.getMultipleScattering(1.0f, 1.0f, lobe), amount, highlight,
                                    oldAmount / amount * factor * std::min(strongest, 1.0f));
        factor = std::min(factor, findLargestFactor(block, t));

        if (texels_.newTransmission)
            changeTransmission(first + t, oldAmount, factor);
        // The colour is divided by this amount, so it is raised where the strongest channel seen
        // through the coat would pass one: a product of 0.6 with an amount of 0.5 stores 0.6. This
        // call has to come last, because the steps before it read the old specular colour.
        changeColors(block, t, first + t, std::max(amount, std::min(factor * oldAmount * strongest, 1.0f)),
                     factor);
    }
}

/// What the base transmits is counted behind its specular layer, and grows where that reflects less. Where
/// that reflects nearly all, no colour makes up for it.
void EnergyPreservingRefit::changeTransmission(uint64_t texel, float oldAmount, float factor) const
{
    constexpr float kBelowOne = 1.0f - FLT_EPSILON;
    for (int c = 0; c < numSpecularChannels_; ++c) {
        const float before = std::max(oldAmount * texels_.specular.at(texel)[c], 0.0f);
        const float coat = texels_.coatColor ? texels_.coatColor.at(texel)[c] : 1.0f;
        // Staying below one keeps the divisor further down above zero.
        const float after = std::clamp(before * factor * coat * coat, 0.0f, kBelowOne);
        float& transmission = texels_.newTransmission.at(texel)[c];
        // A colour that was above one already may stay there, but none is raised beyond one.
        const float limit = std::max(transmission, 1.0f);
        // Keeps the product of transmission and unreflected light: going from 0.5 reflected to 0.2
        // scales the colour by 0.5 / 0.8 = 0.625.
        transmission *= before < 1.0f ? (1.0f - before) / (1.0f - after) : 0.0f;
        transmission = std::min(transmission, limit);
    }
}

void EnergyPreservingRefit::changeColors(const TexelBlock& block, int t, uint64_t texel, float amount,
                                         float factor) const
{
    const bool isSpecular = amount > FLT_MIN;
    float* specular = texels_.specular.at(texel);
    float f0 = 0.0f;
    for (int c = 0; c < numSpecularChannels_; ++c) {
        // Amount times colour changes by exactly the factor, whichever amount was chosen. Without
        // a specular part the colour stays and only the amount becomes zero.
        specular[c] *= isSpecular ? block.specularLevel[t] / amount * factor : 1.0f;
        f0 = std::max(f0, specular[c] * getBakedFactor(texels_, texel, c));
    }
    *texels_.specularAmount.at(texel) = isSpecular ? amount : 0.0f;

    const float* lobe = &block.lobesAfter[t * model_.getNumLobeParameters()];
    // Needs the strongest F0 after the change, so the specular loop goes first. The old energy
    // scale is then exchanged for the new one: from 0.9 to 0.75 the diffuse colour grows by 1.2.
    const float left = getEnergyScale(lobe, isSpecular ? amount : 0.0f, f0);
    // Below a perfect mirror no colour makes up for what is lost, and what is left is rounding.
    const float diffuse = left > 1e-5f ? block.diffuseFactor[t] * block.diffuseEnergyFactor[t] / left : 0.0f;
    for (int c = 0; c < numDiffuseChannels_; ++c)
        texels_.diffuse.at(texel)[c] *= diffuse;
}

} // namespace zel::convert
