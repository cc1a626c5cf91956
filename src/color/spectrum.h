#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

#include <Eigen/Core>

namespace zel::color {

/// A dense matrix, stored row by row.
using FloatMatrix = Eigen::Matrix<float, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;

/// One spectrum: a value for each of its own wavelengths, which are in nanometres.
struct SampledSpectrum
{
    std::vector<float> wavelengths;
    std::vector<float> values;

    bool operator==(const SampledSpectrum&) const = default;
};

/// Several spectra over the same wavelengths: spectrum i is row i of `values`, wavelength j its column j.
struct SpectrumArray
{
    std::vector<float> wavelengths;
    FloatMatrix values;

    SpectrumArray() = default;
    SpectrumArray(std::vector<float> wavelengths, FloatMatrix values)
        : wavelengths(std::move(wavelengths)), values(std::move(values))
    {
    }
    /// All values zero.
    SpectrumArray(std::span<const float> wavelengths, uint64_t numSpectra)
        : wavelengths(wavelengths.begin(), wavelengths.end()),
          values(FloatMatrix::Zero(numSpectra, wavelengths.size()))
    {
    }

    uint64_t numSpectra() const { return values.rows(); }
    bool empty() const { return values.rows() == 0; }

    /// Drops what was held: all wavelengths and values become zero.
    void resize(uint64_t numWavelengths, uint64_t numSpectra)
    {
        wavelengths.assign(numWavelengths, 0.0f);
        values.setZero(numSpectra, numWavelengths);
    }

    SampledSpectrum getSpectrum(uint64_t i) const
    {
        return {wavelengths, {values.row(i).begin(), values.row(i).end()}};
    }
    void setSpectrum(uint64_t i, std::span<const float> spectrum)
    {
        std::copy(spectrum.begin(), spectrum.end(), values.row(i).begin());
    }

    bool operator==(const SpectrumArray& other) const
    {
        return wavelengths == other.wavelengths && values.rows() == other.values.rows() &&
               values.cols() == other.values.cols() && values == other.values;
    }
};

} // namespace zel::color
