#include <algorithm>
#include <iostream>
#include <optional>

#include "fitting/brdf_terms.h"
#include "fitting/fitting_steps.h"
#include "minimizer/linear_minimizer.h"

namespace zel::fitting {
namespace {

/// "term * colour = target" as the eye compares both sides.
struct ColorEquation
{
    float term;
    Xyz target;
    float weight = 1.0f;
};

std::vector<BrdfTerms> computeAllTerms(const brdf::LambertBasedBrdfModel& model,
                                       const BrdfInputSamples& samples, const FittingData& data)
{
    std::vector<BrdfTerms> terms;
    terms.reserve(samples.size());
    for (const brdf::GeometryRecord& record : packGeometryRecords(model, samples, data))
        terms.push_back(computeBrdfTerms(model, record, data.lobe.data(), data.fresnelOrNull()));
    return terms;
}

template <size_t N>
struct ColorSolution
{
    std::array<float, N> colors;
    float condition;
};

/// Nothing when there is no finite solution.
template <size_t N>
std::optional<ColorSolution<N>> solveColors(minimizer::LinearMinimizer& minimizer)
{
    ColorSolution<N> solution;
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

/// One colour, when the other is known. `color` stays where the equations hardly tell it.
void fitOneColor(const std::vector<ColorEquation>& equations, Xyz& color)
{
    constexpr float kLargestCondition = 1000.0f;

    const auto minimizer =
        minimizer::createLinearMinimizer(3 * static_cast<int64_t>(equations.size()), 3, true, true);
    for (const ColorEquation& equation : equations) {
        const auto matrix = linearizeOpponentColor(equation.target);
        const Xyz target = toOpponentColor(equation.target);
        const float scale = std::sqrt(equation.weight) / static_cast<float>(equations.size());
        for (int row = 0; row < 3; ++row) {
            Xyz coefficients = matrix[row];
            for (float& coefficient : coefficients)
                coefficient *= equation.term * scale;
            minimizer->addEquation(coefficients.data(), target[row] * scale);
        }
    }
    if (const auto solution = solveColors<3>(*minimizer);
        solution && solution->condition <= kLargestCondition)
        color = solution->colors;
}

void fitDiffuseColor(const std::vector<BrdfTerms>& terms, const BrdfInputSamples& samples, FittingData& data)
{
    std::vector<ColorEquation> equations;
    for (size_t i = 0; i < terms.size(); ++i) {
        ColorEquation equation{terms[i].diffuse, samples[i].color};
        for (int c = 0; c < 3; ++c)
            equation.target[c] -= terms[i].specular * data.specularColor[c];
        // What the highlight outshines tells little of the diffuse colour.
        const float share = meanOfChannels(data.specularColor) * terms[i].specular /
                            std::max(0.01f, meanOfChannels(data.diffuseColor) * terms[i].diffuse);
        equation.weight = std::exp(-0.5f * share * share);
        equations.push_back(equation);
    }
    fitOneColor(equations, data.diffuseColor);
}

void fitSpecularColor(const std::vector<BrdfTerms>& terms, const BrdfInputSamples& samples, FittingData& data)
{
    std::vector<ColorEquation> equations;
    for (size_t i = 0; i < terms.size(); ++i) {
        ColorEquation equation{terms[i].specular, samples[i].color};
        for (int c = 0; c < 3; ++c)
            equation.target[c] -= terms[i].diffuse * data.diffuseColor[c];
        equations.push_back(equation);
    }
    fitOneColor(equations, data.specularColor);
}

enum class VisibleParts { Both, OnlyDiffuse, OnlySpecular };

/// The samples tell nothing of a part that hardly contributes to them. A channel weighs its terms by how much
/// it changes with them.
VisibleParts findVisibleParts(const std::vector<BrdfTerms>& terms, const BrdfInputSamples& samples)
{
    constexpr float kSmallestTerm = 1e-5f;
    constexpr float kSmallestShare = 0.005f;

    bool seesDiffuse = true;
    bool seesSpecular = true;
    for (int c = 0; c < 3; ++c) {
        BrdfTerms sum{0.0f, 0.0f};
        float weights = 0.0f;
        for (size_t i = 0; i < terms.size(); ++i) {
            const auto matrix = linearizeOpponentColor(samples[i].color);
            const float weight = std::abs(matrix[0][c]) + std::abs(matrix[1][c]) + std::abs(matrix[2][c]);
            sum.diffuse += weight * terms[i].diffuse;
            sum.specular += weight * terms[i].specular;
            weights += weight;
        }
        const auto isSeen = [&](float part) {
            return part >= kSmallestTerm * weights && part >= kSmallestShare * (sum.diffuse + sum.specular);
        };
        seesDiffuse = seesDiffuse && isSeen(sum.diffuse);
        seesSpecular = seesSpecular && isSeen(sum.specular);
    }
    return !seesSpecular ? VisibleParts::OnlyDiffuse
           : seesDiffuse ? VisibleParts::Both
                         : VisibleParts::OnlySpecular;
}

void fitBothColors(const std::vector<BrdfTerms>& terms, const BrdfInputSamples& samples, FittingData& data)
{
    const auto minimizer =
        minimizer::createLinearMinimizer(3 * static_cast<int64_t>(terms.size()), 6, true, false);
    const float scale = 1.0f / static_cast<float>(terms.size());
    for (size_t i = 0; i < terms.size(); ++i) {
        const auto matrix = linearizeOpponentColor(samples[i].color);
        const Xyz target = toOpponentColor(samples[i].color);
        for (int row = 0; row < 3; ++row) {
            std::array<float, 6> coefficients;
            for (int c = 0; c < 3; ++c) {
                coefficients[c] = matrix[row][c] * terms[i].diffuse * scale;
                coefficients[3 + c] = matrix[row][c] * terms[i].specular * scale;
            }
            minimizer->addEquation(coefficients.data(), target[row] * scale);
        }
    }
    if (const auto solution = solveColors<6>(*minimizer)) {
        std::copy_n(solution->colors.begin(), 3, data.diffuseColor.begin());
        std::copy_n(solution->colors.begin() + 3, 3, data.specularColor.begin());
    }
}

} // namespace

void fitColors(const brdf::LambertBasedBrdfModel& model, const BrdfInputSamples& samples, FittingData& data)
{
    constexpr size_t kFewestSamples = 4; // two equations for each unknown
    constexpr float kNegligible = 1e-8f;

    if (samples.size() < kFewestSamples)
        return;
    const std::vector<BrdfTerms> terms = computeAllTerms(model, samples, data);
    const VisibleParts parts = meanOfChannels(data.specularColor) < kNegligible
                                   ? VisibleParts::OnlyDiffuse
                                   : findVisibleParts(terms, samples);
    switch (parts) {
    case VisibleParts::Both:
        return fitBothColors(terms, samples, data);
    case VisibleParts::OnlyDiffuse:
        return fitDiffuseColor(terms, samples, data);
    case VisibleParts::OnlySpecular:
        return fitSpecularColor(terms, samples, data);
    }
}

float computeFittingError(const brdf::LambertBasedBrdfModel& model, const BrdfInputSamples& samples,
                          const FittingData& data)
{
    const std::vector<BrdfTerms> terms = computeAllTerms(model, samples, data);
    float sum = 0.0f;
    for (size_t i = 0; i < terms.size(); ++i) {
        Xyz color;
        for (int c = 0; c < 3; ++c)
            color[c] = data.diffuseColor[c] * terms[i].diffuse + data.specularColor[c] * terms[i].specular;
        const Xyz actual = toOpponentColor(color);
        const Xyz expected = toOpponentColor(samples[i].color);
        for (int c = 0; c < 3; ++c)
            sum += (actual[c] - expected[c]) * (actual[c] - expected[c]);
    }
    return samples.empty() ? 0.0f : std::sqrt(sum) / static_cast<float>(samples.size());
}

} // namespace zel::fitting
