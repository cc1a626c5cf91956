/*
 * Finds, for each channel of a projection, the spectrum that a unit value most plausibly stands
 * for. computeReconstruction drops unusable examples, solves a least-squares problem over the rest
 * through a pseudo-inverse, and repeats the fit once with built-in spectra mixed in when the
 * examples leave the channels hard to tell apart. computeReconstructionXyzMatrix does this on a
 * fixed grid and integrates the result to XYZ. Projection and examples have to share one grid,
 * since their columns are matched by position.
 */
#include "color/spectral_reconstruction.h"

#include <cmath>
#include <limits>

#include <Eigen/SVD>

#include "color/cie_illuminants.h"
#include "color/cie_observers.h"
#include "color/reference_reflectances.h"
#include "color/spectral_resampling.h"

namespace zel::color {

namespace {

DoubleMatrix makeReferenceReflectanceSet(std::span<const float> grid)
{
    return makeSpectrumArrayOnGrid(makeReferenceSpectraTable(), grid).values.cast<double>();
}

DoubleMatrix makeIlluminantSet(std::span<const float> grid,
                               std::initializer_list<CieSpectralIlluminant> illuminants)
{
    // The values are stored under the first illuminant's wavelengths, so the list can't be empty
    // and the others have to be sampled alike.
    SpectrumArray spectra(getCieIlluminantSpectrum(*illuminants.begin()).wavelengths, illuminants.size());
    uint64_t row = 0;
    for (CieSpectralIlluminant illuminant : illuminants)
        spectra.setSpectrum(row++, getCieIlluminantSpectrum(illuminant).values);
    return makeSpectrumArrayOnGrid(std::move(spectra), grid).values.cast<double>();
}

/// Each spectrum of `x` under each of `y`.
DoubleMatrix multiplySpectraPairwise(const DoubleMatrix& x, const DoubleMatrix& y)
{
    // The rows run through all of y for each row of x: with three illuminants, row 7 is patch 2
    // under illuminant 1, counted from 0.
    DoubleMatrix products(x.rows() * y.rows(), x.cols());
    for (Eigen::Index i = 0; i < x.rows(); ++i)
        products.middleRows(i * y.rows(), y.rows()) = y * x.row(i).asDiagonal();
    return products;
}

struct PseudoInverse
{
    DoubleMatrix matrix;
    double condition;
};

PseudoInverse pseudoInverse(const DoubleMatrix& matrix)
{
    constexpr double kTolerance = 1e-9;
    constexpr double nan = std::numeric_limits<double>::quiet_NaN();
    if (!matrix.allFinite())
        return {DoubleMatrix::Constant(matrix.cols(), matrix.rows(), nan), nan};

    const Eigen::JacobiSVD<Eigen::MatrixXd> svd(matrix, Eigen::ComputeThinU | Eigen::ComputeThinV);
    const Eigen::VectorXd& sigma = svd.singularValues();
    // Singular values come largest first. For a 3 by 3 matrix whose largest is 2 the threshold is
    // 6e-9; what doesn't exceed it gets 0 instead of a huge inverse, so a matrix of zeros gives
    // zeros.
    const double threshold = std::max(matrix.rows(), matrix.cols()) * kTolerance * sigma[0];
    const Eigen::VectorXd inverse = (sigma.array() > threshold).select(sigma.cwiseInverse(), 0.0);
    return {svd.matrixV() * inverse.asDiagonal() * svd.matrixU().transpose(),
            sigma[0] / sigma[sigma.size() - 1]};
}

/// The linear least-squares estimate of spectra that are distributed like the examples. With the examples E
/// as rows and the projection A, it is (A EᵀE Aᵀ)⁺ A EᵀE; the examples' channels keep every product as small
/// as its factors.
PseudoInverse fitReconstruction(const DoubleMatrix& projection, const DoubleMatrix& examples)
{
    const DoubleMatrix channels = examples * projection.transpose();
    // Only a matrix with one row and column a channel is inverted: 3 by 3 for three channels,
    // however many wavelengths there are.
    const PseudoInverse inverse = pseudoInverse(channels.transpose() * channels);
    return {inverse.matrix * (channels.transpose() * examples), inverse.condition};
}

} // namespace

DoubleMatrix makeExampleSpectraSet(std::span<const float> grid, ExampleSpectra set)
{
    using enum CieSpectralIlluminant;
    switch (set) {
    case ExampleSpectra::None:
        break;
    case ExampleSpectra::Reflectances:
        return makeReferenceReflectanceSet(grid);
    case ExampleSpectra::ThreeIlluminants:
        return makeIlluminantSet(grid, {D65, D50, A});
    case ExampleSpectra::FiveIlluminants:
        return makeIlluminantSet(grid, {D65, D50, A, F4, F12});
    case ExampleSpectra::ReflectancesUnderThreeIlluminants:
        return multiplySpectraPairwise(makeReferenceReflectanceSet(grid),
                                       makeIlluminantSet(grid, {D65, D50, A}));
    case ExampleSpectra::ReflectancesUnderFiveIlluminants:
        return multiplySpectraPairwise(makeReferenceReflectanceSet(grid),
                                       makeIlluminantSet(grid, {D65, D50, A, F4, F12}));
    }
    return {};
}

DoubleMatrix usableSpectra(const DoubleMatrix& spectra)
{
    std::vector<Eigen::Index> usable;
    // One NaN would spread through the products of the fit, and a black spectrum adds nothing to
    // them.
    for (Eigen::Index i = 0; i < spectra.rows(); ++i)
        if (spectra.row(i).allFinite() && !spectra.row(i).isZero(0.0))
            usable.push_back(i);
    return spectra(usable, Eigen::all);
}

DoubleMatrix appendScaledSpectra(const DoubleMatrix& spectra, const DoubleMatrix& added, double weight)
{
    DoubleMatrix all(spectra.rows() + added.rows(), spectra.cols());
    all.topRows(spectra.rows()) = spectra;
    // With 10 spectra of mean 0.5, 24 added ones of mean 1 and a weight of 0.25 the factor is 0.25
    // * 0.5 * 10 / 24, about 0.052, so the added values total a quarter of the others.
    all.bottomRows(added.rows()) =
        added * (weight * (spectra.mean() / added.mean()) * spectra.rows() / added.rows());
    return all;
}

DoubleMatrix computeReconstruction(std::span<const float> grid, const DoubleMatrix& projection,
                                   const DoubleMatrix& examples, ExampleSpectra fallback)
{
    DoubleMatrix spectra = usableSpectra(examples);
    // With nothing to fit to, the pseudo-inverse gives the spectra of least norm.
    if (spectra.rows() == 0 && fallback == ExampleSpectra::None)
        return pseudoInverse(projection).matrix.transpose();
    const DoubleMatrix fallbackSpectra = usableSpectra(makeExampleSpectraSet(grid, fallback));
    if (spectra.rows() == 0)
        spectra = fallbackSpectra;

    // Examples that don't tell the channels apart are helped out once.
    constexpr double kMaxCondition = 1e6;
    constexpr double kFallbackWeight = 0.25;
    PseudoInverse reconstruction = fitReconstruction(projection, spectra);
    // The negated test catches a NaN condition as well. The second fit is returned whatever its
    // condition.
    if (!(reconstruction.condition <= kMaxCondition) && fallbackSpectra.rows() > 0)
        reconstruction =
            fitReconstruction(projection, appendScaledSpectra(spectra, fallbackSpectra, kFallbackWeight));
    return reconstruction.matrix;
}

DoubleMatrix computeReconstructionXyzMatrix(const SpectrumArray& projection, const SpectrumArray& examples,
                                            ExampleSpectra fallback)
{
    const std::vector<float> grid = makeWavelengthGrid(380, 730, 2);
    const auto onGrid = [&](const SpectrumArray& spectra) -> DoubleMatrix {
        return makeSpectrumArrayOnGrid(spectra, grid).values.cast<double>();
    };
    const DoubleMatrix observer = onGrid(makeCie1931Observer());
    // Row 1 of the observer is Y; dividing by its sum gives a constant spectrum of 1 the luminance
    // 1. The product has a row for each channel and the columns X, Y and Z.
    return computeReconstruction(grid, onGrid(projection), onGrid(examples), fallback) *
           (observer / observer.row(1).sum()).transpose();
}

} // namespace zel::color
