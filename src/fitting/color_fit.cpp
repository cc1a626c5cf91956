/*
 * Solves for the diffuse and specular colours while the lobe stays fixed. run prepares the terms
 * of the samples, fitColors hands them to the linear solver or to refineColors, and fitRansac can
 * repeat that on small subsets to find samples that agree. The linear path first decides which
 * colours the samples can tell, moves the known part to the other side of the equations, and
 * writes colours back only after a usable solution. The fits share colorTerms_ and integralTerms_,
 * which works because a fit changes colours and not lobes.
 */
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

/// The colours that a system of equations asks for, the diffuse one first.
struct Unknowns
{
    size_t numChannels;
    bool isSpecularShared;
    bool hasDiffuse = true;
    bool hasSpecular = true;

    size_t numDiffuse() const { return hasDiffuse ? numChannels : 0; }
    size_t count() const { return numDiffuse() + (!hasSpecular ? 0 : isSpecularShared ? 1 : numChannels); }
    // With three channels and a shared coefficient, the diffuse colour takes the indices 0 to 2
    // and the specular index is 3 for every channel. Without diffuse unknowns the specular ones
    // start at 0.
    size_t specular(size_t channel) const { return numDiffuse() + (isSpecularShared ? 0 : channel); }
    bool areAll() const { return hasDiffuse && hasSpecular; }
};

/// Writes what each unknown contributes to "row * colour", times `scale`.
void writeCoefficients(const Unknowns& unknowns, const float* row, const BrdfTerms& terms, float scale,
                       std::vector<float>& coefficients)
{
    coefficients.assign(unknowns.count(), 0.0f);
    for (size_t c = 0; c < unknowns.numChannels; ++c) {
        if (unknowns.hasDiffuse)
            coefficients[c] = row[c] * terms.diffuse * scale;
        // Adds rather than assigns, because with a shared coefficient all channels fall on the
        // same unknown.
        if (unknowns.hasSpecular)
            coefficients[unknowns.specular(c)] += row[c] * terms.specular * scale;
    }
}

/// A colour that the unknowns are to give.
struct ColorTarget
{
    BrdfTerms terms;
    MetricSample seen;
};

/// The brightness of the colours where a fit starts.
struct MeanColors
{
    float diffuse;
    float specular;
};

/// The sample without the part whose colour is known. `rest` holds what remains.
ColorTarget removeKnownPart(ColorTarget target, const Unknowns& unknowns, const FittingData& data,
                            const MeanColors& means, std::vector<float>& rest)
{
    // With both colours unknown there is nothing to subtract, and `rest` stays untouched.
    if (unknowns.areAll())
        return target;
    auto& [terms, seen] = target;
    rest.assign(seen.channels.begin(), seen.channels.end());
    for (size_t c = 0; c < rest.size(); ++c)
        rest[c] -= unknowns.hasDiffuse ? terms.specular * data.specularColor[c]
                                       : terms.diffuse * data.diffuseColor[c];
    seen = {rest, seen.weight};
    if (unknowns.hasDiffuse) {
        // What the highlight outshines tells little of the diffuse colour.
        const float share = means.specular * terms.specular / std::max(0.01f, means.diffuse * terms.diffuse);
        // A highlight as bright as the diffuse part cuts the weight to exp(-0.5) = 0.61, one three
        // times as bright to 0.011. The lower bound of 0.01 above keeps a black diffuse part from
        // a division by zero.
        seen.weight *= std::exp(-0.5f * share * share);
    }
    return target;
}

/// Whether the samples tell both colours. They tell nothing of a part that hardly contributes to what is
/// seen. A channel weighs its terms by how much it changes with them.
struct VisibleParts
{
    bool diffuse = true;
    bool specular = true;
};
VisibleParts findVisibleParts(const FitMetric& metric, const std::vector<ColorTarget>& targets,
                              const Unknowns& unknowns, double smallestShare, NamedValues& namedValues)
{
    constexpr float kSmallestTerm = 1e-5f;

    const size_t numChannels = unknowns.numChannels;
    std::vector<float> matrix(numChannels * numChannels);
    std::vector<float> seen, weight;
    std::vector<float> sums(unknowns.count()), weights(unknowns.count());
    for (const ColorTarget& target : targets) {
        metric.linearMatrix(target.seen, matrix.data());
        for (size_t row = 0; row < numChannels; ++row) {
            writeCoefficients(unknowns, &matrix[row * numChannels], target.terms, 1.0f, seen);
            // Unit terms give the factor that the metric puts on each unknown, so that sums /
            // weights below is a weighted mean of the term itself.
            writeCoefficients(unknowns, &matrix[row * numChannels], {1.0f, 1.0f}, 1.0f, weight);
            for (size_t i = 0; i < sums.size(); ++i) {
                sums[i] += std::abs(seen[i]);
                weights[i] += std::abs(weight[i]);
            }
        }
    }
    VisibleParts visible;
    for (size_t c = 0; c < numChannels; ++c) {
        const size_t s = unknowns.specular(c);
        const float diffuse = sums[c] / weights[c];
        const float specular = sums[s] / weights[s];
        // Means of 0.3 diffuse and 0.001 specular give a share of 0.0033, which is below the
        // default minimum of 0.005, so the specular part doesn't count as seen. When both means
        // are 0 the share is NaN, which fails the comparisons, and neither part is seen.
        const float share = specular / (diffuse + specular);
        const bool seesDiffuse = diffuse >= kSmallestTerm && 1.0f - share >= smallestShare;
        const bool seesSpecular = specular >= kSmallestTerm && share >= smallestShare;
        // A single channel that can't tell a part takes that part from the unknowns for all
        // channels.
        visible.diffuse = visible.diffuse && seesDiffuse;
        visible.specular = visible.specular && seesSpecular;
        namedValues["mean specular term"].add(specular);
        namedValues["relative specular term"].add(share);
        // Added as 0 or 1, so that the sum over the count is the fraction of channels that failed.
        namedValues["degenerated diffuse term"].add(!seesDiffuse);
        namedValues["degenerated specular term"].add(!seesSpecular);
    }
    return visible;
}

/// What the samples tell that the options leave open.
Unknowns chooseUnknowns(Unknowns unknowns, const ColorFitOptions& options, const FitMetric& metric,
                        const std::vector<ColorTarget>& targets, float meanSpecular, NamedValues& namedValues)
{
    constexpr float kNegligible = 1e-8f;

    // fixDiffuse is looked at first and wins when both colours are fixed. Whatever the branch, at
    // least one part stays unknown, so the system never ends up without unknowns.
    if (options.fixDiffuse) {
        unknowns.hasDiffuse = false;
    } else if (options.fixSpecular || meanSpecular < kNegligible) {
        unknowns.hasSpecular = false;
    } else {
        const VisibleParts visible =
            findVisibleParts(metric, targets, unknowns, options.relativeTermMinimum, namedValues);
        unknowns.hasSpecular = visible.specular;
        // When neither part is visible, the diffuse colour is solved for all the same.
        unknowns.hasDiffuse = visible.diffuse || !visible.specular;
    }
    return unknowns;
}

// Samples of brightness enter the equations by class: colours and brightness come from different instruments,
// whose ratio depends on the angles of view and light.

constexpr int kNumAngleClasses = 9;
using AngleScales = std::array<double, kNumAngleClasses>;

int computeAngularBin(const BrdfSampleRecord& sample)
{
    // Gives 0, 1 or 2. An angle right on an edge belongs to the class above it.
    const auto classOf = [](float cosine, std::array<double, 2> edges) {
        const double angle = brdf::angleOf(cosine) * 180.0 / std::numbers::pi;
        return (angle >= edges[0]) + (angle >= edges[1]);
    };
    // The view picks the group of three and the light the place within it: a view at 45 degrees
    // and a light at 60 give 3 * 1 + 2 = 5. Only the first light counts, and the sample needs to
    // have one.
    return 3 * classOf(sample.view.z, {25.0, 56.5}) +
           classOf(sample.lights.front().direction.z, {37.5, 56.5});
}

/// How much brighter the colours of a class are. Classes without samples take over the value before them.
AngleScales computeIntegralScales(const BrdfInputSamples& samples)
{
    std::array<NamedValue, kNumAngleClasses> ratios;
    for (const BrdfSampleRecord& sample : samples.colors()) {
        const double mean = samples.toScalar(sample.channels);
        const double scalar = sample.scalarValue;
        // Dark samples would make the ratio unstable, and ratios outside 0.5 to 1.5 are left out
        // so that they can't pull the mean of their class.
        if (scalar > 0.001 && mean > 0.001 && mean / scalar > 0.5 && mean / scalar < 1.5)
            ratios[computeAngularBin(sample)].add(mean / scalar);
    }
    // Empty classes at the front have no value before them and take that of the first filled
    // class. With samples only in class 2 (ratio 1.1) and class 5 (ratio 0.9), classes 0 to 4 get
    // 1.1 and 5 to 8 get 0.9. With no samples at all the scale is 1.
    const auto first = std::ranges::find_if(ratios, [](const NamedValue& ratio) { return ratio.count > 0; });
    double scale = first == ratios.end() ? 1.0 : first->sum / first->count;
    AngleScales scales;
    for (int i = 0; i < kNumAngleClasses; ++i) {
        if (ratios[i].count > 0)
            scale = ratios[i].sum / ratios[i].count;
        scales[i] = scale;
    }
    return scales;
}

struct Solution
{
    std::vector<float> colors;
    // Starts below any limit, so that a condition nobody computed can't reject a solution.
    float condition = -1.0f;
};

/// Linear equations for the unknown colours.
class ColorEquations
{
public:
    // fitColorsLinear counts the equations beforehand: one for each channel of a colour sample,
    // one for each point light and one for the mean. A new kind of equation has to enter that sum
    // too. The last argument is true just when a part is left out, the case in which the caller
    // looks at the condition.
    ColorEquations(const Unknowns& unknowns, size_t numEquations, bool nonNegative)
        : unknowns_(unknowns), minimizer_(minimizer::createLinearMinimizer(static_cast<int64_t>(numEquations),
                                                                           static_cast<int>(unknowns.count()),
                                                                           nonNegative, !unknowns.areAll()))
    {
    }

    /// "row * colour = target", which counts `scale` times as much as others.
    void add(const float* row, const BrdfTerms& terms, float target, float scale)
    {
        // Both sides get the factor. An equation that can be met exactly stays the same, but its
        // squared error counts scale * scale times.
        writeCoefficients(unknowns_, row, terms, scale, coefficients_);
        minimizer_->addEquation(coefficients_.data(), target * scale);
    }
    /// Nothing when there is no finite solution.
    std::optional<Solution> solve()
    {
        Solution solution{std::vector<float>(unknowns_.count())};
        try {
            solution.condition = minimizer_->solve(solution.colors.data());
        } catch (const std::exception&) {
            std::cout << "  [Color fitting] Warning: Least squares solve failed; using integral solution.\n";
            return std::nullopt;
        }
        // NaN or infinite values count as a failure too, so that they never reach the colours of
        // the fit.
        if (!std::ranges::all_of(solution.colors, [](float value) { return std::isfinite(value); }))
            return std::nullopt;
        return solution;
    }

private:
    const Unknowns unknowns_;
    const std::unique_ptr<minimizer::LinearMinimizer> minimizer_;
    std::vector<float> coefficients_;
};

// A sample gives one equation per channel, whose row can draw on all channels of the colour. The
// colours of the known part are read from `data`, so they must not be overwritten until all
// equations are in.
void addColorEquations(ColorEquations& equations, const Unknowns& unknowns, const FitMetric& metric,
                       const std::vector<ColorTarget>& targets, const FittingData& data,
                       const MeanColors& means)
{
    const size_t numChannels = unknowns.numChannels;
    std::vector<float> rest, matrix(numChannels * numChannels), seen(numChannels);
    for (const ColorTarget& whole : targets) {
        // `rest` is one buffer for all samples. Each target is used up before the next round
        // overwrites it.
        const ColorTarget target = removeKnownPart(whole, unknowns, data, means, rest);
        metric.linearMatrix(target.seen, matrix.data());
        metric.linearTargets(target.seen, seen.data());
        for (size_t row = 0; row < numChannels; ++row)
            equations.add(&matrix[row * numChannels], target.terms, seen[row],
                          1.0f / static_cast<float>(targets.size()));
    }
}

/// The middle one; the upper of the two in an even number.
float medianOfValues(std::vector<float> values)
{
    // Works on a copy, since nth_element reorders the values. There has to be at least one; 1, 2,
    // 3, 4 give index 2 and so the value 3.
    const auto middle = values.begin() + static_cast<ptrdiff_t>(values.size() / 2);
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

} // namespace

ColorFittingStep::ColorFittingStep(const brdf::FittableBrdfModel& model, FitMetric& metric,
                                   const ColorFitOptions& options)
    : LinearColorFittingStep(model, metric, options.useIntegralSamples, options.integralConfidence),
      options_(options)
{
    // The option is in degrees and the weight takes radians: 60 becomes 1.047.
    if (options.viewAngleThreshold > 0.0)
        weights_.push_back(BrdfSampleWeightThresholdViewAngle{
            static_cast<float>(options.viewAngleThreshold * std::numbers::pi / 180.0)});
}

void ColorFittingStep::run(const BrdfInputSamples& samples, FittingData& data)
{
    report_.namedValues.clear();
    // Has to come before any fit, as fitColors and computeColorError only read the prepared terms.
    // Once is enough for all the guesses of fitRansac as well.
    prepareSampleTerms(samples, data);
    std::vector<float> residuals;
    report_.error = fitColors(samples, data, {}, &residuals);
    if (options_.useRansac)
        report_.error = fitRansac(samples, data, residuals, report_.error);
}

float ColorFittingStep::fitColors(const BrdfInputSamples& samples, FittingData& data, const Subset& subset,
                                  std::vector<float>* residuals)
{
    // Leaves `residuals` empty, upon which fitRansac finds no valid sample and hands the error of
    // 0 back.
    if (samples.colors().empty())
        return 0.0f;
    if (options_.solver == ColorFitOptions::Solver::Refinement)
        refineColors(samples, data);
    else if (!fitColorsLinear(samples, data, subset))
        data.error = -1.0f;
    // The error covers all colour samples even when the fit saw only a subset, which makes the
    // errors of different subsets comparable. After a failed linear fit it is that of the colours
    // as they were.
    return computeColorError(data, residuals);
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
    for (size_t i = 0; subset.empty() && i < colorTerms_.terms.size(); ++i)
        targets.push_back({colorTerms_.terms[i], colorTerms_.seen[i]});
    for (const size_t i : subset)
        targets.push_back({colorTerms_.terms[i], colorTerms_.seen[i]});

    const size_t numEquations = samples.maxChannels() * targets.size();
    const Unknowns all{samples.maxChannels(), options_.hasSharedSpecular};
    // Three channels with separate specular colours make 6 unknowns, so the default factor of 2
    // asks for 12 equations, or 4 samples. A shared coefficient leaves 4 unknowns, for which 3
    // samples do.
    if (static_cast<int64_t>(numEquations) <
        static_cast<int64_t>(all.count()) * options_.minimumEquationFactor)
        return false;
    // Taken before anything is solved: these are the brightnesses of the starting colours, which
    // stand for the known part and for the mean to keep.
    const MeanColors means{samples.toScalar(data.diffuseColor), samples.toScalar(data.specularColor)};
    const Unknowns unknowns =
        chooseUnknowns(all, options_, metric_, targets, means.specular, report_.namedValues);

    const std::vector<BrdfSampleRecord>& brightnesses = samples.brightnesses();
    const size_t numIntegrals =
        useIntegralSamples_ ? std::ranges::count_if(brightnesses, &BrdfSampleRecord::hasPointLight) : 0;
    // Only an unknown specular colour needs holding. As a bool it adds 0 or 1 to the number of
    // equations below.
    const bool keepsMean = unknowns.hasSpecular && (options_.keepMeanSpecular || samples.callerFlag());
    ColorEquations equations(unknowns, numEquations + numIntegrals + keepsMean,
                             options_.solver == ColorFitOptions::Solver::NonNegative);
    addColorEquations(equations, unknowns, metric_, targets, data, means);
    const std::vector<float> channelWeights = samples.channelWeights();
    const auto scales = numIntegrals > 0 ? computeIntegralScales(samples) : AngleScales();
    for (size_t i = 0; i < numIntegrals; ++i) { // point lights come first
        const BrdfTerms& terms = integralTerms_.terms[i];
        // The class ratio lifts the brightness to the level of the colours: 0.20 with a ratio of
        // 1.1 becomes 0.22. What the known part contributes is then subtracted, as removeKnownPart
        // does for colours.
        auto target =
            static_cast<float>(scales[computeAngularBin(brightnesses[i])] * brightnesses[i].channels.front());
        if (!unknowns.hasSpecular)
            target -= terms.specular * means.specular;
        if (!unknowns.hasDiffuse)
            target -= terms.diffuse * means.diffuse;
        // The channel weights turn the unknown colour into its brightness, so one equation covers
        // all channels. The root is taken because least squares squares the factor again. Dividing
        // by the number keeps many brightness samples from drowning the colours.
        equations.add(channelWeights.data(), terms, target,
                      std::sqrt(integralTerms_.seen[i].weight) * kIntegralWeight /
                          static_cast<float>(numIntegrals));
    }
    // With a diffuse term of 0 and a specular term of 1, this asks that the brightness of the
    // specular colour stay where it started, while its hue is free. It is a heavily weighted wish
    // and not a strict constraint.
    if (keepsMean)
        equations.add(channelWeights.data(), {0.0f, 1.0f}, means.specular, kMeanWeight);

    const auto solution = equations.solve();
    if (!solution)
        return false;
    ++report_.iterations;
    // A badly conditioned system is given up only when one part was left out. The colours are
    // still untouched here, so each failure up to this point keeps the old ones.
    if (!unknowns.areAll() && solution->condition > kLargestCondition)
        return false;
    for (size_t c = 0; c < all.numChannels; ++c) {
        if (unknowns.hasDiffuse)
            data.diffuseColor[c] = solution->colors[c];
        // A shared coefficient is written to every channel.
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
    // Three samples are all good with a chance of 0.2^3 = 0.008, so log(0.01) / log(0.992) = 573
    // guesses hit such a triple with 99 percent certainty. The exponent 3.0 has to follow
    // kNumSamples.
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
    // The median of the first fit is the yardstick for all guesses, so fewer than about half of
    // the valid samples lie below it at the start.
    const float threshold = medianOfValues(validResiduals);

    const FittingData start = data;
    // The default seed draws the same random numbers in every run, which keeps fits repeatable.
    std::mt19937 random;
    Subset best;
    for (int guess = 0; guess < numGuesses; ++guess) {
        // Shuffles the whole list, so that the first three are distinct samples.
        for (size_t i = 1; i < valid.size(); ++i)
            std::swap(valid[i], valid[std::uniform_int_distribution<size_t>(0, i)(random)]);
        std::vector<float> distances;
        fitColors(samples, data, {valid.begin(), valid.begin() + kNumSamples}, &distances);
        Subset agreeing;
        for (size_t i = 0; i < distances.size(); ++i)
            if (distances[i] < threshold)
                agreeing.push_back(i);
        // Only a larger set replaces the best one, so the earliest wins a tie.
        if (agreeing.size() > best.size())
            best = std::move(agreeing);
    }

    // Fits once more to all samples that agreed with the best guess. If none ever did, the empty
    // subset stands for all samples.
    const float error = fitColors(samples, data, best, nullptr);
    // A NaN error compares as not better, and the first fit's diffuse and specular colours return.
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
    // A fraction: 30 agreeing samples of 60 give 0.5.
    report_.namedValues["ransac-consensus-percent"].add(numBest / numValid);
    report_.namedValues["ransac-valid-samples"].add(numValid);
    report_.namedValues["ransac-error-delta"].add(error - initialError);
    report_.namedValues["ransac-threshold"].add(threshold);
    return error;
}

} // namespace zel::fitting
