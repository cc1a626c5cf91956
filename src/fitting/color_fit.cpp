#include <algorithm>
#include <array>
#include <cmath>
#include <iostream>
#include <numbers>
#include <numeric>
#include <optional>
#include <random>

#include "brdf/half_difference.h"
#include "fitting/color_fitting_steps.h"
#include "minimizer/linear_minimizer.h"

namespace zel::fitting {
namespace {

constexpr int kMaxUnknowns = 6;

/// The colours that a system of equations asks for, the diffuse one first.
struct Unknowns
{
    bool hasDiffuse;
    bool hasSpecular;
    bool isSpecularShared;

    int count() const { return 3 * hasDiffuse + (hasSpecular ? isSpecularShared ? 1 : 3 : 0); }
    int specular(int channel) const { return 3 * hasDiffuse + (isSpecularShared ? 0 : channel); }
    bool areAll() const { return hasDiffuse && hasSpecular; }
};

/// What each unknown contributes to "row * colour", times `scale`.
std::array<float, kMaxUnknowns> makeCoefficients(const Unknowns& unknowns, const Xyz& row,
                                                 const BrdfTerms& terms, float scale)
{
    std::array<float, kMaxUnknowns> coefficients{};
    for (int c = 0; c < 3; ++c) {
        if (unknowns.hasDiffuse)
            coefficients[c] = row[c] * terms.diffuse * scale;
        if (unknowns.hasSpecular)
            coefficients[unknowns.specular(c)] += row[c] * terms.specular * scale;
    }
    return coefficients;
}

/// A colour that the unknowns are to give, as the eye compares them.
struct ColorTarget
{
    BrdfTerms terms;
    Xyz color;
    float weight;
};

/// The sample without the part whose colour is known.
ColorTarget removeKnownPart(ColorTarget target, const Unknowns& unknowns, const FittingData& data)
{
    if (unknowns.areAll())
        return target;
    for (int c = 0; c < 3; ++c)
        target.color[c] -= unknowns.hasDiffuse ? target.terms.specular * data.specularColor[c]
                                               : target.terms.diffuse * data.diffuseColor[c];
    if (unknowns.hasDiffuse) {
        // What the highlight outshines tells little of the diffuse colour.
        const float share = meanOfChannels(data.specularColor) * target.terms.specular /
                            std::max(0.01f, meanOfChannels(data.diffuseColor) * target.terms.diffuse);
        target.weight *= std::exp(-0.5f * share * share);
    }
    return target;
}

void addColorEquations(minimizer::LinearMinimizer& minimizer, const Unknowns& unknowns,
                       const ColorTarget& target, size_t numTargets)
{
    const auto matrix = linearizeOpponentColor(target.color);
    const Xyz seen = toOpponentColor(target.color);
    const float scale = std::sqrt(target.weight) / static_cast<float>(numTargets);
    for (int row = 0; row < 3; ++row)
        minimizer.addEquation(makeCoefficients(unknowns, matrix[row], target.terms, scale).data(),
                              seen[row] * scale);
}

/// Whether the samples tell both colours. They tell nothing of a part that hardly contributes to what is
/// seen. A channel weighs its terms by how much it changes with them.
struct VisibleParts
{
    bool diffuse = true;
    bool specular = true;
};
VisibleParts findVisibleParts(const std::vector<ColorTarget>& targets, const Unknowns& unknowns,
                              double smallestShare, NamedValues& namedValues)
{
    constexpr float kSmallestTerm = 1e-5f;

    std::array<float, kMaxUnknowns> sums{};
    std::array<float, kMaxUnknowns> weights{};
    for (const ColorTarget& target : targets) {
        const float scale = std::sqrt(target.weight);
        for (const Xyz& row : linearizeOpponentColor(target.color)) {
            const auto seen = makeCoefficients(unknowns, row, target.terms, scale);
            const auto weight = makeCoefficients(unknowns, row, {1.0f, 1.0f}, scale);
            for (int i = 0; i < kMaxUnknowns; ++i) {
                sums[i] += std::abs(seen[i]);
                weights[i] += std::abs(weight[i]);
            }
        }
    }
    VisibleParts visible;
    for (int c = 0; c < 3; ++c) {
        const int s = unknowns.specular(c);
        const float diffuse = sums[c] / weights[c];
        const float specular = sums[s] / weights[s];
        const float share = specular / (diffuse + specular);
        const bool seesDiffuse = diffuse >= kSmallestTerm && 1.0f - share >= smallestShare;
        const bool seesSpecular = specular >= kSmallestTerm && share >= smallestShare;
        visible.diffuse = visible.diffuse && seesDiffuse;
        visible.specular = visible.specular && seesSpecular;
        namedValues["mean specular term"].add(specular);
        namedValues["relative specular term"].add(share);
        namedValues["degenerated diffuse term"].add(!seesDiffuse);
        namedValues["degenerated specular term"].add(!seesSpecular);
    }
    return visible;
}

/// What the samples tell that the options leave open.
Unknowns chooseUnknowns(const ColorFitOptions& options, const std::vector<ColorTarget>& targets,
                        float meanSpecular, NamedValues& namedValues)
{
    constexpr float kNegligible = 1e-8f;

    Unknowns unknowns{true, true, options.hasSharedSpecular};
    if (options.fixDiffuse) {
        unknowns.hasDiffuse = false;
    } else if (options.fixSpecular || meanSpecular < kNegligible) {
        unknowns.hasSpecular = false;
    } else {
        const VisibleParts visible =
            findVisibleParts(targets, unknowns, options.relativeTermMinimum, namedValues);
        unknowns.hasSpecular = visible.specular;
        unknowns.hasDiffuse = visible.diffuse || !visible.specular;
    }
    return unknowns;
}

// Samples of brightness enter the equations by class: colours and brightness come from different instruments,
// whose ratio depends on the angles of view and light.

constexpr int kNumAngleClasses = 9;

int computeAngularBin(const BrdfSampleRecord& sample)
{
    const auto classOf = [](float cosine, std::array<double, 2> edges) {
        const double angle = brdf::angleOf(cosine) * 180.0 / std::numbers::pi;
        return (angle >= edges[0]) + (angle >= edges[1]);
    };
    return 3 * classOf(sample.view.z, {25.0, 56.5}) +
           classOf(sample.lights.front().direction.z, {37.5, 56.5});
}

/// How much brighter the colours of a class are. Classes without samples take over the value before them.
std::array<double, kNumAngleClasses> computeIntegralScales(const std::vector<BrdfSampleRecord>& colors)
{
    std::array<NamedValue, kNumAngleClasses> ratios;
    for (const BrdfSampleRecord& sample : colors) {
        const double mean = meanOfChannels({sample.channels[0], sample.channels[1], sample.channels[2]});
        const double scalar = sample.scalarValue;
        if (scalar > 0.001 && mean > 0.001 && mean / scalar > 0.5 && mean / scalar < 1.5)
            ratios[computeAngularBin(sample)].add(mean / scalar);
    }
    const auto first = std::ranges::find_if(ratios, [](const NamedValue& ratio) { return ratio.count > 0; });
    double scale = first == ratios.end() ? 1.0 : first->sum / first->count;
    std::array<double, kNumAngleClasses> scales;
    for (int i = 0; i < kNumAngleClasses; ++i) {
        if (ratios[i].count > 0)
            scale = ratios[i].sum / ratios[i].count;
        scales[i] = scale;
    }
    return scales;
}

constexpr Xyz kMean{1.0f / 3.0f, 1.0f / 3.0f, 1.0f / 3.0f};

struct Solution
{
    std::array<float, kMaxUnknowns> colors{};
    float condition = -1.0f;
};

/// Nothing when there is no finite solution.
std::optional<Solution> solve(minimizer::LinearMinimizer& minimizer)
{
    Solution solution;
    try {
        solution.condition = minimizer.solve(solution.colors.data());
    } catch (const std::exception&) {
        std::cout << "  [Color fitting] Warning: Least squares solve failed; using integral solution.\n";
        return std::nullopt;
    }
    if (!std::ranges::all_of(solution.colors, [](float value) { return std::isfinite(value); }))
        return std::nullopt;
    return solution;
}

/// The middle one; the upper of the two in an even number.
float medianOfValues(std::vector<float> values)
{
    const auto middle = values.begin() + static_cast<ptrdiff_t>(values.size() / 2);
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

} // namespace

ColorFittingStep::ColorFittingStep(const brdf::LambertBasedBrdfModel& model, const ColorFitOptions& options)
    : LinearColorFittingStep(model, options.useIntegralSamples, options.integralConfidence), options_(options)
{
    if (options.viewAngleThreshold > 0.0)
        weights_.push_back(BrdfSampleWeightThresholdViewAngle{
            static_cast<float>(options.viewAngleThreshold * std::numbers::pi / 180.0)});
}

void ColorFittingStep::run(const BrdfInputSamples& samples, FittingData& data)
{
    report_.namedValues.clear();
    prepareSampleTerms(samples, data);
    std::vector<float> residuals(samples.colors().size(), std::numeric_limits<float>::infinity());
    report_.error = fitColors(samples, data, {}, &residuals);
    if (options_.useRansac)
        report_.error = fitRansac(samples, data, residuals, report_.error);
}

float ColorFittingStep::fitColors(const BrdfInputSamples& samples, FittingData& data, const Subset& subset,
                                  std::vector<float>* residuals)
{
    if (samples.colors().empty())
        return 0.0f;
    if (options_.solver == ColorFitOptions::Solver::Refinement)
        refineColors(samples, data);
    else if (!fitColorsLinear(samples, data, subset))
        data.error = -1.0f;
    return computeColorError(samples, data, residuals);
}

bool ColorFittingStep::fitColorsLinear(const BrdfInputSamples& samples, FittingData& data,
                                       const Subset& subset)
{
    constexpr float kLargestCondition = 1000.0f;
    constexpr float kIntegralWeight = 5000.0f;
    constexpr float kMeanWeight = 1000.0f;

    if (model_.hasSheen())
        throw std::runtime_error("linear color fitting is not implemented for Brdfs with sheen lobe.");
    std::vector<ColorTarget> targets;
    const auto addTarget = [&](size_t i) {
        const std::vector<float>& color = samples.colors()[i].channels;
        targets.push_back({colorTerms_[i].terms, {color[0], color[1], color[2]}, colorTerms_[i].weight});
    };
    for (size_t i = 0; subset.empty() && i < colorTerms_.size(); ++i)
        addTarget(i);
    for (const size_t i : subset)
        addTarget(i);

    const int most = Unknowns{true, true, options_.hasSharedSpecular}.count();
    if (static_cast<int64_t>(3 * targets.size()) < int64_t{most} * options_.minimumEquationFactor)
        return false;
    const float meanSpecular = meanOfChannels(data.specularColor);
    const Unknowns unknowns = chooseUnknowns(options_, targets, meanSpecular, report_.namedValues);

    const std::vector<BrdfSampleRecord>& brightnesses = samples.brightnesses();
    const auto numIntegrals =
        useIntegralSamples_ ? std::ranges::count_if(brightnesses, &BrdfSampleRecord::hasPointLight) : 0;
    const bool keepsMean = unknowns.hasSpecular && (options_.keepMeanSpecular || samples.callerFlag());
    const auto minimizer = minimizer::createLinearMinimizer(
        static_cast<int64_t>(3 * targets.size()) + numIntegrals + keepsMean, unknowns.count(),
        options_.solver == ColorFitOptions::Solver::NonNegative, !unknowns.areAll());

    for (const ColorTarget& target : targets)
        addColorEquations(*minimizer, unknowns, removeKnownPart(target, unknowns, data), targets.size());
    if (numIntegrals > 0) {
        const auto scales = computeIntegralScales(samples.colors());
        for (size_t i = 0; i < static_cast<size_t>(numIntegrals); ++i) { // point lights come first
            const auto& [terms, weight] = integralTerms_[i];
            auto target = static_cast<float>(scales[computeAngularBin(brightnesses[i])] *
                                             brightnesses[i].channels.front());
            if (!unknowns.hasSpecular)
                target -= terms.specular * meanSpecular;
            if (!unknowns.hasDiffuse)
                target -= terms.diffuse * meanOfChannels(data.diffuseColor);
            const float scale = std::sqrt(weight) * kIntegralWeight / static_cast<float>(numIntegrals);
            minimizer->addEquation(makeCoefficients(unknowns, kMean, terms, scale).data(), target * scale);
        }
    }
    if (keepsMean)
        minimizer->addEquation(makeCoefficients(unknowns, kMean, {0.0f, 1.0f}, kMeanWeight).data(),
                               meanSpecular * kMeanWeight);

    const auto solution = solve(*minimizer);
    ++report_.iterations;
    if (!solution || (!unknowns.areAll() && solution->condition > kLargestCondition))
        return false;
    for (int c = 0; c < 3; ++c) {
        if (unknowns.hasDiffuse)
            data.diffuseColor[c] = solution->colors[c];
        if (unknowns.hasSpecular)
            data.specularColor[c] = solution->colors[unknowns.specular(c)];
    }
    return true;
}

float ColorFittingStep::fitRansac(const BrdfInputSamples& samples, FittingData& data,
                                  const std::vector<float>& residuals, float initialError)
{
    constexpr size_t kNumSamples = 3; // for each guess
    constexpr double kSuccess = 0.99;
    constexpr double kOutliers = 0.8;
    const auto numGuesses =
        static_cast<int>(std::log(1.0 - kSuccess) / std::log(1.0 - std::pow(1.0 - kOutliers, 3.0)));

    Subset valid;
    std::vector<float> validResiduals;
    for (size_t i = 0; i < residuals.size(); ++i)
        if (std::isfinite(residuals[i])) {
            valid.push_back(i);
            validResiduals.push_back(residuals[i]);
        }
    if (valid.size() <= kNumSamples)
        return initialError;
    const float threshold = medianOfValues(validResiduals);

    const FittingData start = data;
    std::mt19937 random;
    Subset best;
    for (int guess = 0; guess < numGuesses; ++guess) {
        for (size_t i = 1; i < valid.size(); ++i)
            std::swap(valid[i], valid[std::uniform_int_distribution<size_t>(0, i)(random)]);
        std::vector<float> distances(residuals.size(), std::numeric_limits<float>::infinity());
        fitColors(samples, data, {valid.begin(), valid.begin() + kNumSamples}, &distances);
        Subset agreeing;
        for (size_t i = 0; i < distances.size(); ++i)
            if (distances[i] < threshold)
                agreeing.push_back(i);
        if (agreeing.size() > best.size())
            best = std::move(agreeing);
    }

    const float error = fitColors(samples, data, best, nullptr);
    const bool isBetter = error < initialError;
    report_.namedValues["ransac-success"].add(isBetter);
    if (!isBetter) {
        data.diffuseColor = start.diffuseColor;
        data.specularColor = start.specularColor;
        return initialError;
    }
    const auto numBest = static_cast<double>(best.size());
    const auto numValid = static_cast<double>(valid.size());
    report_.namedValues["ransac-consensus"].add(numBest);
    report_.namedValues["ransac-consensus-percent"].add(numBest / numValid);
    report_.namedValues["ransac-valid-samples"].add(numValid);
    report_.namedValues["ransac-error-delta"].add(error - initialError);
    report_.namedValues["ransac-threshold"].add(threshold);
    return error;
}

} // namespace zel::fitting
