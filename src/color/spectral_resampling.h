#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "color/spectrum.h"

namespace zel::color {

// All wavelengths are in nanometres. Files and hosts supply them, so they come in any order: each value
// belongs to the wavelength at its own position.

/// Whether spectra can be sampled there: at least one wavelength, all of them finite, none of them twice.
bool areSampleWavelengths(std::span<const float> wavelengths);

/// Brings spectra from one set of wavelengths to another by a natural cubic spline, after a Gaussian low-pass
/// filter when the target is coarser. Targets outside the source's range get 0. A single sample stands for a
/// constant.
class SpectralResampler
{
public:
    SpectralResampler(std::span<const float> source, std::span<const float> target);

    /// False when the source can't carry samples, or when the target is empty or not finite. Only a valid
    /// resampler may resample.
    bool isValid() const { return !targets_.empty(); }

    /// Reads a value for each source wavelength, writes one for each target wavelength, and goes on to the
    /// next spectrum by the strides. A spectrum may be written over itself.
    void resample(const float* in, uint64_t inStride, float* out, uint64_t outStride,
                  uint64_t numSpectra) const;

private:
    void prepareFilter(double sourceStep, double targetStep);
    void prepareSpline(const std::vector<double>& x);
    void filter(const std::vector<double>& y, std::vector<double>& filtered) const;
    void computeCurvatures(const std::vector<double>& y, std::vector<double>& curvatures) const;

    /// The spline's second derivatives solve a tridiagonal system. This is a row's part in both passes of the
    /// solution, all but the values.
    struct Row
    {
        double lower, upper; ///< factors of the differences to the values at both sides
        double previous;     ///< factor of the previous row's intermediate result
        double next;         ///< factor of the next second derivative
    };
    /// A target's value is a sum over the samples at both sides, of their values and their second
    /// derivatives.
    struct Target
    {
        uint32_t interval = 0; ///< the lower sample's position
        double lower = 0, upper = 0, lowerCurvature = 0, upperCurvature = 0;
    };

    std::vector<uint32_t> order_;    ///< the positions of the source wavelengths in ascending order
    std::vector<double> kernel_;     ///< the filter's weights by distance in samples; empty without a filter
    std::vector<double> kernelSums_; ///< the sum of the weights that reach a sample of the source
    std::vector<Row> rows_;
    std::vector<Target> targets_;
};

// These change nothing when the wavelengths are the grid already. Spectra whose wavelengths can't carry
// samples, or that are to go onto an empty grid, are dropped.
void resampleSampledSpectrum(SampledSpectrum& spectrum, std::span<const float> grid);
void resampleSpectrumArray(SpectrumArray& spectra, std::span<const float> grid);
SampledSpectrum makeSpectrumOnGrid(SampledSpectrum spectrum, std::span<const float> grid);
SpectrumArray makeSpectrumArrayOnGrid(SpectrumArray spectra, std::span<const float> grid);

/// Evenly spaced from `start` to `end`, both included, in steps as close to `step` as that allows. Empty when
/// there is no such grid, or none of a reasonable size.
std::vector<float> makeWavelengthGrid(double start, double end, double step);

/// The wavelengths on which spectra of two sets meet: one of the sets if it lies inside the other and isn't
/// coarser, else their overlap in the finer set's average steps, or in steps of `forcedStep` unless a set is
/// finer than that. Empty when the sets don't overlap.
std::vector<float> makeCommonWavelengthGrid(std::span<const float> first, std::span<const float> second,
                                            std::optional<float> forcedStep = std::nullopt);

/// The matrix W that integrates a spectrum s against curves on the same wavelengths, as s W: a row for each
/// wavelength, a column for each curve. Wavelengths weigh by the distance of their neighbours, the two at the
/// ends by that to their only one; or all by the average distance when `uniform`.
FloatMatrix makeSpectralWeightingMatrix(const SpectrumArray& curves, bool uniform);

} // namespace zel::color
