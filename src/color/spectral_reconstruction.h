#pragma once

#include <span>

#include "color/spectrum.h"

namespace zel::color {

using DoubleMatrix = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;

/// The built-in example spectra that a reconstruction is fitted to.
enum class ExampleSpectra {
    None,
    Reflectances,     ///< 24 patches of a colour chart
    ThreeIlluminants, ///< D65, D50, A
    FiveIlluminants,  ///< and F4, F12
    ReflectancesUnderThreeIlluminants,
    ReflectancesUnderFiveIlluminants
};

// Matrices of spectra hold one spectrum a row, over the wavelengths of a grid.

/// Empty for None.
DoubleMatrix makeExampleSpectraSet(std::span<const float> grid, ExampleSpectra set);

/// Without the spectra that no fit can use: those that are black or not finite.
DoubleMatrix usableSpectra(const DoubleMatrix& spectra);

/// `spectra` with `added` below, whose mean and number are brought to `weight` times those of `spectra`.
DoubleMatrix appendScaledSpectra(const DoubleMatrix& spectra, const DoubleMatrix& added, double weight);

/// The spectrum that a unit value in each channel most plausibly stands for, one a row. `projection` holds
/// the curves that give the channels' values for a spectrum, one a row. `examples` are spectra of the kind to
/// expect; where they are missing or too few, those of `fallback` take their place or stand by. Not finite
/// where there is no solution.
DoubleMatrix computeReconstruction(std::span<const float> grid, const DoubleMatrix& projection,
                                   const DoubleMatrix& examples, ExampleSpectra fallback);

/// CIE XYZ of these spectra, one a row.
DoubleMatrix computeReconstructionXyzMatrix(const SpectrumArray& projection, const SpectrumArray& examples,
                                            ExampleSpectra fallback);

} // namespace zel::color
