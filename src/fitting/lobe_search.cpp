/*
 * Finds a lobe by trying roughnesses on a grid and then ever closer around the best one. For each
 * roughness the lobe is evaluated once; each F0 of a short list then scales it, and a linear
 * system with two unknowns gives both scales. The metric, not that system, decides which
 * combination is kept.
 */
#include "fitting/lobe_search.h"

#include <cmath>
#include <limits>

#include "fitting/brdf_terms.h"
#include "minimizer/normal_equations.h"

namespace zel::fitting {
namespace {

class LobeSearch
{
public:
    LobeSearch(const brdf::FittableBrdfModel& model, const FitMetric& metric,
               const std::vector<BrdfSampleRecord>& samples)
        : model_(model), metric_(metric), directions_(model, samples, {}), seen_(metric, samples),
          lobeTerms_(samples.size()), terms_(samples.size())
    {
        for (size_t i = 0; i < seen_.size(); ++i) {
            const double scale = metric.linearScale(seen_[i], 0);
            equations_.push_back({scale, scale * seen_[i].channels.front()});
        }
    }

    /// Keeps the lobe if it is the best one so far.
    void tryRoughness(float roughness)
    {
        // Has to come first: solveScales() builds terms_ from the lobeTerms_ that this fills, and
        // computeError() reads the terms_ that solveScales() left.
        evaluateLobe(roughness);
        // An F0 of 1 is never skipped below, so at least one lobe of each roughness reaches the
        // comparison of errors.
        for (const float f0 : {0.02f, 0.04f, 0.08f, 0.16f, 0.32f, 0.64f, 1.0f}) {
            FittingData data;
            data.lobe = {roughness};
            data.fresnel = {f0};
            solveScales(data);
            // A colour brighter than white would reflect more than all light from the side.
            if (data.specularScale > f0 && f0 < 1.0f)
                continue;
            const double error = computeError(data);
            if (error < leastError_) {
                leastError_ = error;
                best_ = std::move(data);
            }
        }
    }
    const FittingData& best() const { return best_; }

private:
    /// Most of the time goes into the lobe itself, which F0 only scales.
    void evaluateLobe(float roughness)
    {
        FittingData data;
        data.lobe = {roughness};
        // At an F0 of 1 the specular term carries the bare lobe, which solveScales() multiplies by
        // the Fresnel factor of each F0 in turn.
        data.fresnel = {1.0f};
        for (size_t i = 0; i < seen_.size(); ++i)
            lobeTerms_[i] = computeBrdfTerms(model_, directions_[i], data);
    }
    void solveScales(FittingData& data)
    {
        minimizer::TwoUnknownsSums<double> sums;
        for (size_t i = 0; i < seen_.size(); ++i) {
            terms_[i] = lobeTerms_[i];
            terms_[i].specular *= model_.evaluateFresnel(
                std::max(0.0f, directions_[i].front().pair.cosViewHalf), 1.0f, data.fresnel.data());
            const auto [scale, target] = equations_[i];
            sums.add(scale * terms_[i].diffuse, scale * terms_[i].specular, target);
        }
        const auto [diffuse, specular] = sums.solveNonNegative();
        data.diffuseScale = static_cast<float>(diffuse);
        data.specularScale = static_cast<float>(specular);
    }
    double computeError(const FittingData& data) const
    {
        // The equations only stand for the metric near each sample's brightness, so candidates are
        // compared by the metric's own residuals.
        double error = 0;
        for (size_t i = 0; i < seen_.size(); ++i) {
            const float reflected = terms_[i].reconstruct(data.diffuseScale, data.specularScale, 0.0f);
            const double difference = metric_.computeChannelResidual(seen_[i], 0, reflected);
            error += difference * difference;
        }
        return error;
    }

    const brdf::FittableBrdfModel& model_;
    const FitMetric& metric_;
    const PackedSamples directions_;
    const MetricSamples seen_;
    /// "scale * brightness = target" for each sample: linear around it, as the metric counts brightness.
    struct Equation
    {
        double scale;
        double target;
    };
    std::vector<Equation> equations_;
    std::vector<BrdfTerms> lobeTerms_; ///< of the roughness that is tried
    std::vector<BrdfTerms> terms_;     ///< with the F0 that is tried
    FittingData best_;
    double leastError_ = std::numeric_limits<double>::infinity();
};

} // namespace

FittingData searchLobe(const brdf::FittableBrdfModel& model, const FitMetric& metric,
                       const std::vector<BrdfSampleRecord>& samples)
{
    constexpr float kCoarseStep = 1.25f;
    constexpr float kFinestStep = 1.01f;
    const brdf::Bounds& range = brdf::kRoughnessRanges[0];

    LobeSearch search(model, metric, samples);
    // The steps are factors, so the lower bound must be above 0 for the loop to advance.
    for (float roughness = range.lower; roughness < range.upper; roughness *= kCoarseStep)
        search.tryRoughness(roughness);
    // Each round halves the gap on a logarithmic scale: the factors are about 1.118, 1.057, 1.028
    // and 1.014, and the next, 1.007, ends the loop. Around a best roughness of 0.4, the first
    // round tries about 0.358 and 0.447.
    for (float step = std::sqrt(kCoarseStep); step > kFinestStep; step = std::sqrt(step)) {
        // Read once per round, so that a success of the first try doesn't shift the second.
        const float middle = search.best().lobe.at(0);
        search.tryRoughness(range.limit(middle / step));
        search.tryRoughness(range.limit(middle * step));
    }
    return search.best();
}

} // namespace zel::fitting
