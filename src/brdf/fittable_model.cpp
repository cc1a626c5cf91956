/*
 * Supplies the default behaviour of fittable models: packing lobe and Fresnel parameters into an
 * optimizer's vector, and handling the single sheen roughness. Sheen goes through init, prepare
 * and restore, which throw for a model without sheen, while its prior and penalty answer with
 * constants. Families override the virtual defaults where their lobes need more.
 */
#include "brdf/fittable_model.h"

#include <algorithm>
#include <stdexcept>
#include <string>

namespace zel::brdf {
namespace {

[[noreturn]] void throwMissing(const char* operation)
{
    throw std::runtime_error(std::string("MISSING IMPLEMENTATION of ") + operation +
                             "() for this BRDF model!");
}

} // namespace

std::unique_ptr<FittableBrdfModel> asFittable(std::unique_ptr<LambertBasedBrdfModel> model)
{
    // A null model fails the cast too and ends in the same exception.
    auto* fittable = dynamic_cast<FittableBrdfModel*>(model.get());
    if (!fittable)
        throw std::runtime_error("This reflectance model can't be fitted");
    // Ownership is given up only after the cast has succeeded, so a refused model is still deleted
    // when the exception leaves.
    model.release();
    return std::unique_ptr<FittableBrdfModel>(fittable);
}

std::pair<float, float> FittableBrdfModel::getEquivalentRoughnessXY(const float* lobe) const
{
    const float roughness = getEquivalentRoughness(lobe);
    return {roughness, roughness};
}

void FittableBrdfModel::initSpecularLobeParameters(float* lobe, float gloss, float) const
{
    // Every lobe parameter gets the same roughness; the aspect is ignored here.
    std::fill_n(lobe, getNumLobeParameters(), glossToRoughness(gloss));
}

void FittableBrdfModel::prepareSpecularParametersForBoundedOptimization(const float* lobe,
                                                                        const float* fresnel,
                                                                        float* variables) const
{
    // copy_n returns the position after the last value, so Fresnel variables follow the lobe's:
    // two lobe parameters put them at index 2, a null lobe at index 0.
    if (lobe)
        variables = std::copy_n(lobe, getNumLobeParameters(), variables);
    if (fresnel && hasFresnel())
        std::copy_n(fresnel, getNumFresnelParameters(), variables);
}

void FittableBrdfModel::restoreSpecularParametersFromBoundedOptimization(const float*, float*, uint32_t) const
{
    throwMissing("restoreSpecularParametersFromBoundedOptimization");
}

void FittableBrdfModel::initSheenLobeParameters(float* sheen, float roughness) const
{
    if (!hasSheen())
        throwMissing("initSheenLobeParameters");
    // Starting values outside the sheen range are moved to its nearest end.
    sheen[0] = kSheenRoughness.limit(roughness);
}

void FittableBrdfModel::prepareSheenLobeParametersForBoundedOptimization(const float* sheen,
                                                                         float* variables) const
{
    if (!hasSheen())
        throwMissing("prepareSheenLobeParametersForBoundedOptimization");
    // The optimizer works on a transformed roughness; the restore method must apply the matching
    // inverse with the same range.
    variables[0] = roughnessToVariable(sheen[0]);
}

void FittableBrdfModel::restoreSheenLobeParametersFromBoundedOptimization(const float* variables,
                                                                          float* sheen) const
{
    if (!hasSheen())
        throwMissing("restoreSheenLobeParametersFromBoundedOptimization");
    sheen[0] = roughnessFromVariable(variables[0], kSheenRoughness);
}

float FittableBrdfModel::sheenLobePrior(const float* sheen) const
{
    if (!hasSheen())
        return 1.0f;
    // The quadratic part starts above 0.9: a roughness of 1 gives beyond = 1 and adds 0.25. The
    // linear part only falls from 0.011 to 0.01 across the range.
    const float beyond = 10.0f * std::max(sheen[0] - 0.9f, 0.0f);
    return 0.001f * (kSheenRoughness.upper - sheen[0]) / kSheenRoughness.width() + 0.01f +
           0.25f * beyond * beyond;
}

float FittableBrdfModel::sheenLobeOutOfBoundsPenalty(const float* variables, float lowest) const
{
    // Without sheen the variables aren't read, so the pointer may be null.
    return hasSheen() ? roughnessVariablePenalty(variables[0], kSheenRoughness, lowest) : 0.0f;
}

} // namespace zel::brdf
