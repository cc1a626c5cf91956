#include "convert/roughness_slopes.h"

#include <array>
#include <cfloat>
#include <vector>

#include "brdf/microfacet_model.h"
#include "convert/parameter_limits.h"
#include "convert/under_clear_coat.h"
#include "minimizer/nonlinear_minimizer.h"
#include "minimizer/normal_equations.h"

namespace zel::convert {
namespace {

constexpr int kNumDirections = 32;

/// How far the highlight without refraction has another shape than the one with it, looking back along the
/// light. The one parameter is the slope.
class RoughnessFitCostFunction final : public minimizer::NonlinearCostFunction
{
public:
    RoughnessFitCostFunction(const brdf::LambertBasedBrdfModel& model, float ior)
        : model_(model), ior_(ior), lobe_(model.getNumLobeParameters())
    {
        for (int i = 0; i < kNumDirections; ++i) {
            const float step = static_cast<float>(i) / kNumDirections;
            const brdf::Vector3 direction = makeDirection(90.0f * step * step, 0.0f);
            refracted_[i] = packRefractedRecord(model, ior, direction, direction);
            straight_[i] = model.packGeometryRecord(kNormal, 0.0f, 1.0f, direction, direction);
        }
    }

    /// That of the base below the refractive coat.
    void setRoughness(float roughness)
    {
        roughness_ = std::clamp(roughness, 0.0f, 1.0f);
        std::ranges::fill(lobe_, roughness_);
        for (int i = 0; i < kNumDirections; ++i)
            targets_[i] = model_.evaluateTexelRecord(lobe_.data(), refracted_[i]);
    }
    /// The slope at which the roughness reaches 1. It is infinite for a perfect mirror.
    float largestSlope() const { return (1.0f - roughness_) / ((ior_ - 1.0f) * roughness_); }
    float clampRoughnessSlope(float slope) const { return std::clamp(slope, 0.0f, largestSlope()); }

    void setParameters(const float* x) override
    {
        const float rougher = ((ior_ - 1.0f) * x[0] + 1.0f) * roughness_;
        std::ranges::fill(lobe_, std::clamp(rougher, roughness_, 1.0f));
    }
    int64_t getNumResiduals() const override { return 1; }
    void evaluateResiduals(float* out, int blockSize) override;

private:
    const brdf::LambertBasedBrdfModel& model_;
    float ior_;
    float roughness_ = 0.0f;
    std::vector<float> lobe_;
    std::array<brdf::GeometryRecord, kNumDirections> refracted_;
    std::array<brdf::GeometryRecord, kNumDirections> straight_;
    std::array<brdf::TexelRecordTerms, kNumDirections> targets_;
};

void RoughnessFitCostFunction::evaluateResiduals(float* out, int)
{
    for (int i = 0; i < kNumDirections; ++i)
        out[i] = model_.evaluateTexelRecord(lobe_.data(), straight_[i]).specular;

    // Both lobes count relative to their values along the normal. The diffuse part can make up for up to half
    // of the difference: the texels' colours are fitted later.
    const brdf::TexelRecordTerms& top = targets_[0];
    const float highest = std::max(out[0], FLT_MIN);
    double aa = 0.0;
    double ar = 0.0;
    for (int i = 0; i < kNumDirections; ++i) {
        const float relative = out[i] / highest;
        const double a = (top.diffuse - top.specular) * relative - targets_[i].diffuse + targets_[i].specular;
        aa += a * a;
        ar += a * (targets_[i].specular - top.specular * relative);
    }
    const auto diffuseShare = static_cast<float>(std::clamp(minimizer::solveOneUnknown(aa, ar), 0.0, 0.5));
    const auto blend = [&](const brdf::TexelRecordTerms& terms) {
        return diffuseShare * terms.diffuse + (1.0f - diffuseShare) * terms.specular;
    };
    const float scale = blend(top) / highest;
    for (int i = 0; i < kNumDirections; ++i)
        out[i] = scale * out[i] - blend(targets_[i]);
}

float meanIor(std::span<const float> iors)
{
    double sum = 0.0;
    for (float ior : iors)
        sum += limitIor(ior);
    return iors.empty() ? 1.0f : static_cast<float>(sum / static_cast<double>(iors.size()));
}

/// Damaged texels hold what no roughness can be, and would bend the parabola for all others.
brdf::Bounds findRoughnessBounds(const brdf::ModelForm& form, std::span<const float> lobes)
{
    brdf::Bounds bounds{1.0f, 0.0f};
    const size_t numParameters = form.numLobeParameters;
    for (size_t parameter = 0; parameter < numParameters; ++parameter)
        if (brdf::getLobeParameterKind(form, static_cast<int>(parameter)) ==
            brdf::LobeParameterKind::Roughness)
            for (size_t i = parameter; i < lobes.size(); i += numParameters)
                if (lobes[i] >= 0.0f && lobes[i] <= 1.0f) {
                    bounds.lower = std::min(bounds.lower, lobes[i]);
                    bounds.upper = std::max(bounds.upper, lobes[i]);
                }
    if (bounds.lower > bounds.upper)
        return {1.0f, 1.0f};
    // In this order, -0 becomes 0: the slope of a perfect mirror is infinite, and never negative.
    return {std::max(0.0f, bounds.lower), std::max(0.0f, bounds.upper)};
}

} // namespace

RoughnessSlopeMapping fitRoughnessSlopes(const brdf::LambertBasedBrdfModel& model,
                                         std::span<const float> iors, std::span<const float> lobes)
{
    const float ior = meanIor(iors);
    if (ior == 1.0f)
        return {};
    RoughnessFitCostFunction cost(model, ior);
    const auto minimizer = minimizer::createNonlinearMinimizer(cost, 1, kNumDirections);
    const auto fit = [&](float roughness, float start) {
        cost.setRoughness(roughness);
        // Above the largest slope, the roughness is 1 and no step changes anything.
        float slope = std::min(start, 0.5f * cost.largestSlope());
        minimizer->minimize(&slope, 1e-8f, 200);
        return slope;
    };

    const brdf::Bounds roughness = findRoughnessBounds(model.form(), lobes);
    const float atLower = cost.clampRoughnessSlope(fit(roughness.lower, 1.0f));
    if (roughness.width() == 0.0f)
        return makeConstantSlopeMapping(atLower);
    const float atUpper = cost.clampRoughnessSlope(fit(roughness.upper, 1.0f));
    const float atMiddle =
        std::clamp(fit(0.5f * (roughness.lower + roughness.upper), 0.5f * (atLower + atUpper)),
                   std::min(atLower, atUpper), std::max(atLower, atUpper));
    return makeQuadraticSlopeMapping(roughness, atLower, atMiddle, atUpper);
}

} // namespace zel::convert
