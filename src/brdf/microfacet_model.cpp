/*
 * Handles the parameters that rough-surface models share: lobes packed one after another in a
 * float array, and a single Fresnel value. Nearly all access to a lobe goes through readLobe and
 * writeLobe, which hide the layout and the optional weight, so the other methods work on x, y and
 * weight alone. For a fit, the prepare method turns parameters into variables, lobes first and
 * Fresnel after them, and the restore methods undo this while applying the limits. The Fresnel
 * limits are kept twice, as F0 and as variables, and both have to change together.
 */
#include "brdf/microfacet_model.h"

namespace zel::brdf {
namespace {

constexpr float kSqrt2 = 1.4142135f;
constexpr float kHalfPi = 0.5f * kPi;

ModelForm completeForm(ModelForm form, RoughnessLayout layout)
{
    // The layout's number is the position of the second roughness, so one more is the count
    // without a weight. Two covariance lobes take 2 + 1 + 1 = 4 parameters each, 8 in all.
    const int perLobe = static_cast<int>(layout) + 1 + (form.numLobes > 1 ? 1 : 0);
    form.numLobeParameters = form.numLobes * perLobe;
    form.numFresnelParameters = 1;
    form.isAnisotropic = layout != RoughnessLayout::Isotropic;
    return form;
}

} // namespace

// Works the layout back out of the counts that completeForm set. With 8 parameters in 2 lobes,
// parameter 5 is at position 1 of 4, a covariance, and parameter 7 at position 3, a weight.
LobeParameterKind getLobeParameterKind(const ModelForm& form, int parameter)
{
    const int perLobe = form.numLobeParameters / form.numLobes;
    const int position = parameter % perLobe;
    if (form.numLobes > 1 && position == perLobe - 1)
        return LobeParameterKind::Weight;
    const auto layout = static_cast<RoughnessLayout>(perLobe - (form.numLobes > 1 ? 2 : 1));
    return layout == RoughnessLayout::Covariance && position == 1 ? LobeParameterKind::Covariance
                                                                  : LobeParameterKind::Roughness;
}

MicrofacetBasedBrdfModel::MicrofacetBasedBrdfModel(ModelForm form, RoughnessLayout layout, float steepFrom,
                                                   const Bounds& f0Limits)
    : FittableBrdfModel(completeForm(form, layout)), layout_(layout), steepFrom_(steepFrom),
      f0Limits_(f0Limits)
{
    updateFresnelParameterBounds();
}

// An isotropic layout has the number 0, so x and y both come from the first value.
MicrofacetBasedBrdfModel::LobeValues MicrofacetBasedBrdfModel::readLobe(const float* lobe, int index) const
{
    const int stride = getNumLobeParameters() / getNumLobes();
    const float* values = lobe + index * stride;
    return {values[0], values[static_cast<int>(layout_)], getNumLobes() > 1 ? values[stride - 1] : 1.0f};
}

void MicrofacetBasedBrdfModel::writeLobe(float* lobe, int index, const LobeValues& values) const
{
    const int stride = getNumLobeParameters() / getNumLobes();
    float* out = lobe + index * stride;
    // y goes first: in an isotropic layout both land in the same place, and x must be what
    // remains. A covariance is not written, so callers either clear it beforehand or keep what is
    // there.
    out[static_cast<int>(layout_)] = values.y;
    out[0] = values.x;
    if (getNumLobes() > 1)
        out[stride - 1] = values.weight;
}

std::pair<float, float> MicrofacetBasedBrdfModel::getEquivalentRoughnessXY(const float* lobe) const
{
    std::pair<float, float> sum{0.0f, 0.0f};
    for (int k = 0; k < getNumLobes(); ++k) {
        const LobeValues one = readLobe(lobe, k);
        sum.first += one.weight * one.x * kSqrt2;
        sum.second += one.weight * one.y * kSqrt2;
    }
    return sum;
}

float MicrofacetBasedBrdfModel::getEquivalentRoughness(const float* lobe) const
{
    // The qualified call bypasses any override of the XY method in a derived class.
    const auto [x, y] = MicrofacetBasedBrdfModel::getEquivalentRoughnessXY(lobe);
    return 0.5f * (x + y);
}

void MicrofacetBasedBrdfModel::initSpecularLobeParameters(float* lobe, float gloss, float aspect) const
{
    // Clears the covariance too, which writeLobe leaves alone.
    std::fill_n(lobe, getNumLobeParameters(), 0.0f);
    // Each further lobe has half the gloss and half the weight of the one before; the weights add up to 1.
    const float sum = 2.0f - std::ldexp(2.0f, -getNumLobes());
    // With two lobes the sum is 2 - 0.5 = 1.5, and the weights are 2/3 and 1/3.
    for (int k = 0; k < getNumLobes(); ++k) {
        const float share = std::ldexp(1.0f, -k);
        const float roughness = glossToRoughness(gloss * share);
        // Chosen so that x and y average to the roughness: 0.2 with an aspect of 3 gives 0.1 and
        // 0.3.
        const float x = isAnisotropic() ? 2.0f * roughness / (aspect + 1.0f) : roughness;
        writeLobe(lobe, k, {x, isAnisotropic() ? aspect * x : x, share / sum});
    }
}

// Divides, so a factor above 1 makes the lobes narrower, until the range stops them. The weights
// stay.
void MicrofacetBasedBrdfModel::scaleLobeParameters(float* lobe, float factor, uint32_t range) const
{
    const Bounds bounds = getRoughnessRange(range);
    for (int k = 0; k < getNumLobes(); ++k) {
        const LobeValues one = readLobe(lobe, k);
        writeLobe(lobe, k, {bounds.limit(one.x / factor), bounds.limit(one.y / factor), one.weight});
    }
}

// Gives equivalent lobes one common form. A lobe whose roughnesses differ by less than 5 percent
// becomes round: 0.2 and 0.205 both turn into 0.2025. The rotation is shared, so it is cleared
// only if every lobe is round; otherwise the first lobe decides whether all of them swap axes,
// which leaves its x no greater than its y.
void MicrofacetBasedBrdfModel::canonicalizeLobeParameters(float* lobe, float& rotation) const
{
    if (!isAnisotropic())
        return;
    bool isRound = true;
    for (int k = 0; k < getNumLobes(); ++k) {
        const LobeValues one = readLobe(lobe, k);
        if (std::max(one.x, one.y) / std::min(one.x, one.y) < 1.05f) {
            const float mean = 0.5f * (one.x + one.y);
            writeLobe(lobe, k, {mean, mean, one.weight});
        } else {
            isRound = false;
        }
    }
    const LobeValues first = readLobe(lobe, 0);
    if (isRound)
        rotation = 0.0f;
    else if (first.x > first.y)
        swapAxes(lobe, rotation);
}

void MicrofacetBasedBrdfModel::swapAxes(float* lobe, float& rotation) const
{
    for (int k = 0; k < getNumLobes(); ++k) {
        const LobeValues one = readLobe(lobe, k);
        writeLobe(lobe, k, {one.y, one.x, one.weight});
    }
    if (layout_ == RoughnessLayout::Covariance)
        lobe[1] = -lobe[1];
    // Turning against the sign keeps a rotation within a quarter turn either way in that range:
    // 0.3 becomes about -1.27, and -0.3 about 1.27.
    rotation += rotation >= 0.0f ? -kHalfPi : kHalfPi;
}

void MicrofacetBasedBrdfModel::prepareSpecularParametersForBoundedOptimization(const float* lobe,
                                                                               const float* fresnel,
                                                                               float* variables) const
{
    if (lobe) {
        // This happens before the lobe is read, so the two arrays must not overlap.
        std::fill_n(variables, getNumLobeParameters(), 0.0f);
        for (int k = 0; k < getNumLobes(); ++k) {
            const LobeValues one = readLobe(lobe, k);
            writeLobe(variables, k, {roughnessToVariable(one.x), roughnessToVariable(one.y), one.weight});
        }
        // Fresnel follows the lobe variables, or comes first if there is no lobe.
        // restoreParametersFromBoundedOptimization relies on the same order.
        variables += getNumLobeParameters();
    }
    if (fresnel)
        variables[0] = fresnelToBoundedParameter(fresnel[0]);
}

void MicrofacetBasedBrdfModel::restoreSpecularParametersFromBoundedOptimization(const float* variables,
                                                                                float* lobe,
                                                                                uint32_t range) const
{
    const Bounds bounds = getRoughnessRange(range);
    const auto limitWeight = [](float weight) { return std::clamp(weight, 0.0f, 1.0f); };
    // The weights are limited before they are summed, so that the results add up to 1: 0.6 and 1.5
    // count as 0.6 and 1, and become 0.375 and 0.625. If nothing is left, all lobes weigh the
    // same.
    float sum = 0.0f;
    for (int k = 0; k < getNumLobes(); ++k)
        sum += limitWeight(readLobe(variables, k).weight);

    // From here on the variables are read again, so they must not share memory with the lobe.
    std::fill_n(lobe, getNumLobeParameters(), 0.0f);
    for (int k = 0; k < getNumLobes(); ++k) {
        const LobeValues one = readLobe(variables, k);
        const float weight =
            sum == 0.0f ? 1.0f / static_cast<float>(getNumLobes()) : limitWeight(one.weight) / sum;
        writeLobe(lobe, k,
                  {roughnessFromVariable(one.x, bounds), roughnessFromVariable(one.y, bounds), weight});
    }
}

void MicrofacetBasedBrdfModel::restoreParametersFromBoundedOptimization(const float* variables, float* lobe,
                                                                        float* fresnel, uint32_t range) const
{
    if (lobe) {
        restoreSpecularParametersFromBoundedOptimization(variables, lobe, range);
        variables += getNumLobeParameters();
    }
    if (fresnel)
        fresnel[0] = fresnelFromBoundedParameter(variables[0]);
}

float MicrofacetBasedBrdfModel::specularLobePrior(const float* lobe, uint32_t range) const
{
    // The prior is 1 plus the weighted terms of the lobes.
    float prior = 1.0f;
    for (int k = 0; k < getNumLobes(); ++k) {
        const LobeValues one = readLobe(lobe, k);
        prior += one.weight * roughnessPrior(one.x, one.y, getRoughnessRange(range), steepFrom_);
    }
    return prior;
}

float MicrofacetBasedBrdfModel::specularLobeOutOfBoundsPenalty(const float* variables, uint32_t range,
                                                               float lowest) const
{
    const Bounds bounds = getRoughnessRange(range);
    const auto numLobes = static_cast<float>(getNumLobes());
    float sum = 0.0f;
    for (int k = 0; k < getNumLobes(); ++k) {
        const LobeValues one = readLobe(variables, k);
        // Only the worse of the two roughnesses counts. The weight's own penalty is averaged over
        // the lobes.
        sum += one.weight * std::max(roughnessVariablePenalty(one.x, bounds, lowest),
                                     roughnessVariablePenalty(one.y, bounds, lowest)) +
               outOfBoundsPenalty(one.weight, {0.0f, 1.0f}) / numLobes;
    }
    return sum;
}

void MicrofacetBasedBrdfModel::updateFresnelParameterBounds()
{
    // The ends trade places: the upper F0 gives the lower variable. This has to run after each
    // change of f0Limits_.
    fresnelVariable_ = {fresnelToVariable(f0Limits_.upper), fresnelToVariable(f0Limits_.lower)};
}

float MicrofacetBasedBrdfModel::getInitialFresnel(int) const
{
    // An upper limit of 0.5 starts the fit at 0.45, a little inside the range.
    return f0Limits_.upper >= 1.0f ? 1.0f : 0.9f * f0Limits_.upper;
}

void MicrofacetBasedBrdfModel::setFresnelUpperLimit(float f0)
{
    // A limit below the lower one is raised to it, so the range can shrink to a point but not turn
    // around.
    f0Limits_.upper = std::min(std::max(f0, f0Limits_.lower), 1.0f);
    updateFresnelParameterBounds();
}

float MicrofacetBasedBrdfModel::fresnelFromBoundedParameter(float variable) const
{
    return fresnelFromVariable(transformBoundedParameter(variable, fresnelVariable_.lower,
                                                         fresnelVariable_.upper, BoundMapping::Reflect));
}

} // namespace zel::brdf
