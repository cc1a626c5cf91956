/*
 * Carries spectra from one set of wavelengths to another, and makes the grids and integration
 * weights for them. What depends on the wavelengths alone is computed once, in the resampler's
 * constructor: the ascending order, the filter's weights, the spline's rows and the targets'
 * factors. resample() then only sorts, filters, solves for the curvatures and sums. The functions
 * for whole spectra build their result apart and replace their argument last.
 */
#include "color/spectral_resampling.h"

#include <algorithm>
#include <cmath>
#include <compare>
#include <numeric>

namespace zel::color {

namespace {

bool areFinite(std::span<const float> values)
{
    return std::all_of(values.begin(), values.end(), [](float value) { return std::isfinite(value); });
}

// strong_order also gives a NaN its place, so sorting is safe before anything was checked.

std::vector<uint32_t> ascendingOrder(std::span<const float> wavelengths)
{
    // order[i] is the position of the i-th lowest wavelength: 500, 400, 450 give 1, 2, 0.
    std::vector<uint32_t> order(wavelengths.size());
    std::iota(order.begin(), order.end(), 0);
    std::sort(order.begin(), order.end(),
              [&](uint32_t a, uint32_t b) { return std::strong_order(wavelengths[a], wavelengths[b]) < 0; });
    return order;
}

std::vector<float> ascending(std::span<const float> wavelengths)
{
    std::vector<float> sorted(wavelengths.begin(), wavelengths.end());
    std::sort(sorted.begin(), sorted.end(), [](float a, float b) { return std::strong_order(a, b) < 0; });
    return sorted;
}

/// From the lowest wavelength to the next one; 0 when there is none.
double firstStep(std::span<const float> wavelengths)
{
    // There must be at least one wavelength, in any order. Repeats of the lowest are passed over:
    // 400, 400, 410 give 10.
    const float lowest = *std::min_element(wavelengths.begin(), wavelengths.end());
    double step = INFINITY;
    for (float wavelength : wavelengths)
        if (wavelength > lowest)
            step = std::min(step, double{wavelength} - lowest);
    return std::isfinite(step) ? step : 0.0;
}

/// For wavelengths in ascending order.
double averageStep(std::span<const float> wavelengths)
{
    return wavelengths.size() < 2
               ? 0.0
               : (double{wavelengths.back()} - wavelengths.front()) / (wavelengths.size() - 1.0);
}

} // namespace

bool areSampleWavelengths(std::span<const float> wavelengths)
{
    if (wavelengths.empty() || !areFinite(wavelengths))
        return false;
    const std::vector<float> sorted = ascending(wavelengths);
    // Sorting puts equal wavelengths side by side. The spline divides by the distance of
    // neighbours, so none may be 0.
    return std::adjacent_find(sorted.begin(), sorted.end()) == sorted.end();
}

SpectralResampler::SpectralResampler(std::span<const float> source, std::span<const float> target)
    : order_(ascendingOrder(source))
{
    // Returning here leaves targets_ empty, which is what isValid() reports.
    if (!areSampleWavelengths(source) || !areFinite(target) || target.empty())
        return;

    std::vector<double> x(source.size());
    for (size_t i = 0; i < x.size(); ++i)
        x[i] = source[order_[i]];
    targets_.resize(target.size());
    // One sample has no x[1] to build a spline from. Its value goes to the targets unchanged,
    // whatever their wavelengths.
    if (x.size() == 1) {
        for (Target& t : targets_)
            t.lower = 1.0;
        return;
    }
    prepareFilter(x[1] - x[0], firstStep(target));
    prepareSpline(x);

    for (size_t k = 0; k < target.size(); ++k) {
        const double wavelength = target[k];
        // The skipped target keeps its zero factors, so resample() writes 0 for it.
        if (wavelength < x.front() || wavelength > x.back())
            continue;
        // The interval ends at the first sample not below the wavelength, but at sample 1 for the
        // lowest wavelength, which would otherwise find sample 0. Between 400 and 410, a target of
        // 405 has d = 10, a = b = 0.5 and curvature factors of (0.125 - 0.5) * 100 / 6 = -6.25.
        const size_t upper =
            std::max<size_t>(std::lower_bound(x.begin(), x.end(), wavelength) - x.begin(), 1);
        const double d = x[upper] - x[upper - 1];
        const double a = (x[upper] - wavelength) / d;
        const double b = (wavelength - x[upper - 1]) / d;
        targets_[k] = {static_cast<uint32_t>(upper - 1), a, b, (a * a * a - a) * d * d / 6.0,
                       (b * b * b - b) * d * d / 6.0};
    }
}

void SpectralResampler::prepareFilter(double sourceStep, double targetStep)
{
    // A lone target has step 0 and gets no filter. resample() takes an empty kernel_ as the sign
    // to skip it.
    if (sourceStep >= targetStep)
        return;
    const double ratio = targetStep / sourceStep;
    const double sigma = ratio / 3.0;
    const size_t n = order_.size();
    // The weights end after two target steps or at the farthest sample. Steps of 5 and 10 give
    // ratio 2 and reach 4, and a direct neighbour weighs exp(-1.125), about 0.32.
    const size_t reach = static_cast<size_t>(std::min(std::ceil(2.0 * ratio), n - 1.0));

    kernel_.resize(reach + 1);
    for (size_t distance = 0; distance <= reach; ++distance)
        kernel_[distance] = std::exp(-0.5 * (distance / sigma) * (distance / sigma));

    std::vector<double> sums(kernel_.size());
    std::partial_sum(kernel_.begin(), kernel_.end(), sums.begin());
    kernelSums_.resize(n);
    // Both partial sums contain the sample's own weight, so one is taken off. Near an end, that
    // side's sum is shorter.
    for (size_t i = 0; i < n; ++i)
        kernelSums_[i] = sums[std::min(reach, i)] + sums[std::min(reach, n - 1 - i)] - kernel_[0];
}

void SpectralResampler::prepareSpline(const std::vector<double>& x)
{
    // The first and last rows stay zero: a natural spline has no curvature at its ends. Two
    // samples are joined by a straight line.
    rows_.resize(x.size());
    for (size_t i = 1; i + 1 < x.size(); ++i) {
        const double span = x[i + 1] - x[i - 1];
        const double share = (x[i] - x[i - 1]) / span;
        // The pivot stays above 1, since share lies between 0 and 1 and the previous row's `next`
        // above -1. With even spacing the first inner row has share 0.5, pivot 2 and next -0.25.
        const double pivot = share * rows_[i - 1].next + 2.0;
        rows_[i] = {6.0 / (span * pivot * (x[i] - x[i - 1])), 6.0 / (span * pivot * (x[i + 1] - x[i])),
                    share / pivot, (share - 1.0) / pivot};
    }
}

void SpectralResampler::filter(const std::vector<double>& y, std::vector<double>& filtered) const
{
    const size_t n = order_.size();
    const size_t reach = kernel_.size() - 1;
    for (size_t i = 0; i < n; ++i) {
        double sum = 0.0;
        // Distances count samples, not nanometres. The lower bound is clipped before subtracting,
        // as i - reach could wrap around. Dividing by the weights in reach keeps a constant
        // spectrum constant up to its ends.
        for (size_t j = i - std::min(i, reach); j <= std::min(n - 1, i + reach); ++j)
            sum += kernel_[j < i ? i - j : j - i] * y[j];
        filtered[i] = sum / kernelSums_[i];
    }
}

void SpectralResampler::computeCurvatures(const std::vector<double>& y, std::vector<double>& curvatures) const
{
    const size_t n = order_.size();
    // Forward, each row needs the result before it; backward, the finished curvature after it. The
    // first and last curvatures are read but not written here, so the caller must pass them as 0.
    for (size_t i = 1; i + 1 < n; ++i)
        curvatures[i] = rows_[i].lower * (y[i - 1] - y[i]) + rows_[i].upper * (y[i + 1] - y[i]) -
                        rows_[i].previous * curvatures[i - 1];
    for (size_t i = n - 1; i-- > 1;)
        curvatures[i] += rows_[i].next * curvatures[i + 1];
}

void SpectralResampler::resample(const float* in, uint64_t inStride, float* out, uint64_t outStride,
                                 uint64_t numSpectra) const
{
    // A single sample has no neighbour: its zero stands behind it.
    const size_t n = order_.size();
    std::vector<double> y(n + 1), filtered(kernel_.empty() ? 0 : n + 1), curvatures(n + 1);
    for (uint64_t spectrum = 0; spectrum < numSpectra; ++spectrum, in += inStride, out += outStride) {
        // The whole spectrum is copied before its results are written, which is why `out` may be
        // `in`.
        for (size_t i = 0; i < n; ++i)
            y[i] = in[order_[i]];
        if (!kernel_.empty()) {
            filter(y, filtered);
            y.swap(filtered);
        }
        computeCurvatures(y, curvatures);
        for (size_t k = 0; k < targets_.size(); ++k) {
            const Target& t = targets_[k];
            const size_t i = t.interval;
            out[k] =
                static_cast<float>(t.lower * y[i] + t.upper * y[i + 1] + t.lowerCurvature * curvatures[i] +
                                   t.upperCurvature * curvatures[i + 1]);
        }
    }
}

void resampleSampledSpectrum(SampledSpectrum& spectrum, std::span<const float> grid)
{
    if (spectrum.values.empty() || std::ranges::equal(spectrum.wavelengths, grid))
        return;
    const SpectralResampler resampler(spectrum.wavelengths, grid);
    SampledSpectrum resampled;
    // With fewer values than wavelengths, resample() would read past the end. A spectrum that
    // fails here becomes empty.
    if (resampler.isValid() && spectrum.values.size() == spectrum.wavelengths.size()) {
        resampled = {{grid.begin(), grid.end()}, std::vector<float>(grid.size())};
        resampler.resample(spectrum.values.data(), 0, resampled.values.data(), 0, 1);
    }
    spectrum = std::move(resampled);
}

void resampleSpectrumArray(SpectrumArray& spectra, std::span<const float> grid)
{
    if (std::ranges::equal(spectra.wavelengths, grid))
        return;
    const SpectralResampler resampler(spectra.wavelengths, grid);
    // An invalid resampler leaves an array without rows but with the grid's wavelengths, and
    // resample() isn't called.
    SpectrumArray resampled(grid, resampler.isValid() ? spectra.numSpectra() : 0);
    if (!resampled.empty())
        resampler.resample(spectra.values.data(), spectra.wavelengths.size(), resampled.values.data(),
                           grid.size(), spectra.numSpectra());
    spectra = std::move(resampled);
}

SampledSpectrum makeSpectrumOnGrid(SampledSpectrum spectrum, std::span<const float> grid)
{
    resampleSampledSpectrum(spectrum, grid);
    return spectrum;
}

SpectrumArray makeSpectrumArrayOnGrid(SpectrumArray spectra, std::span<const float> grid)
{
    resampleSpectrumArray(spectra, grid);
    return spectra;
}

std::vector<float> makeWavelengthGrid(double start, double end, double step)
{
    // Far beyond any measurement; a tiny step must not exhaust the memory.
    constexpr double kMaxWavelengths = 1 << 20;
    // Rounds to whole steps, at least one: 400 to 700 by 7 gives 43 steps, so 44 wavelengths about
    // 6.98 apart.
    const double count = std::max(std::trunc((end - start) / step + 0.5) + 1.0, 2.0);
    // Written as a negation so that NaN fails, too. A step of 0 fails as an infinite count.
    if (!(start < end && count <= kMaxWavelengths))
        return {};
    std::vector<float> grid(static_cast<size_t>(count));
    for (size_t i = 0; i < grid.size(); ++i)
        grid[i] = static_cast<float>(start + i * ((end - start) / (count - 1.0)));
    // Rounding could put the last wavelength just above `end`, and a source that stops there would
    // give it 0.
    grid.back() = static_cast<float>(end);
    return grid;
}

std::vector<float> makeCommonWavelengthGrid(std::span<const float> first, std::span<const float> second,
                                            std::optional<float> forcedStep)
{
    if (!areSampleWavelengths(first) || !areSampleWavelengths(second))
        return {};
    const std::vector<float> a = ascending(first);
    const std::vector<float> b = ascending(second);
    const double stepA = averageStep(a);
    const double stepB = averageStep(b);
    double step = std::min(stepA, stepB);
    if (forcedStep) {
        // With 5 forced, an average step of 4.97 becomes 5; with 10 forced, one of 5 stays.
        if (step > *forcedStep - 0.05)
            step = *forcedStep;
    } else {
        if (a.front() >= b.front() && a.back() <= b.back() && stepA <= stepB)
            return a;
        if (b.front() >= a.front() && b.back() <= a.back() && stepB <= stepA)
            return b;
    }
    // Sets that are apart or merely touch have no start below their end, which gives an empty
    // grid.
    return makeWavelengthGrid(std::max(a.front(), b.front()), std::min(a.back(), b.back()), step);
}

FloatMatrix makeSpectralWeightingMatrix(const SpectrumArray& curves, bool uniform)
{
    const std::vector<uint32_t> order = ascendingOrder(curves.wavelengths);
    const size_t n = order.size();
    Eigen::VectorXf weights = Eigen::VectorXf::Ones(n);
    const auto wavelength = [&](size_t i) { return curves.wavelengths[order[i]]; };
    for (size_t i = 0; n >= 2 && i < n; ++i) {
        const size_t below = i == 0 ? 0 : i - 1;
        const size_t above = std::min(i + 1, n - 1);
        // Weights go to the wavelength's stored position, so that rows match the curves' columns.
        // Wavelengths 400, 410, 430 weigh 10, 15, 20, or 15 each when uniform. A single one keeps
        // weight 1.
        weights[order[i]] = uniform ? (wavelength(n - 1) - wavelength(0)) / (n - 1)
                                    : (wavelength(above) - wavelength(below)) / (above - below);
    }
    return weights.asDiagonal() * curves.values.transpose();
}

} // namespace zel::color
