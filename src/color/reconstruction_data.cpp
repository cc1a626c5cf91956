/*
 * Fits what leads from canonical channels back to spectra and, for three channels not based on
 * XYZ, on to CIE XYZ. buildReconstructionSpec picks a wavelength grid and the usable examples, has
 * fitSpectra and fitXyzMatrix do the fits and collects their results in a
 * SpectralReconstructionSpec. Both fits end with one common scale factor and are dropped if a
 * value isn't finite. The colour matrices are kept in a map by target, which compares its keys
 * approximately.
 */
#include "color/reconstruction_data.h"

#include <algorithm>

#include "base/immortal.h"
#include "color/spectral_resampling.h"

namespace zel::color {

namespace {

/// Row c is the spectrum of a unit value in canonical channel c. Empty without a fit. `examples` may be
/// empty.
SpectrumArray fitSpectra(const CanonicalSpectralProjectionSpec& canonical, const std::vector<float>& grid,
                         const DoubleMatrix& examples, ExampleSpectra fallback)
{
    if (grid.empty())
        return {};
    const DoubleMatrix projection = canonical.projectionMatrix(grid, false).cast<double>();
    const DoubleMatrix spectra = computeReconstruction(grid, projection.transpose(), examples, fallback);

    // Projecting the spectra gives the channels back, on average where the fit can't do it for each.
    const DoubleMatrix channels = spectra * projection;
    // Weights for a mixture of the channels; there must be one for each channel. Where the
    // definition has none, all count as 1.
    const std::vector<float>& white = canonical.definition().illuminantNormalization;
    const Eigen::VectorXd v =
        white.empty() ? Eigen::VectorXd::Ones(spectra.rows()).eval()
                      : Eigen::Map<const Eigen::VectorXf>(white.data(), white.size()).cast<double>();
    // Each quotient tells how much of its channel the mixture v gets back after fit and
    // projection. With 0.9, 0.8 and 0.7 the sum is 2.4 and the factor below is 3 / 2.4 = 1.25,
    // which brings the average to 1. One factor for all spectra keeps their proportions.
    const double sum = (channels.transpose() * v).cwiseQuotient(v).sum();
    const FloatMatrix scaled = (spectra * (spectra.rows() / sum)).cast<float>();
    // A sum of zero gives an infinite factor, which is caught here.
    return scaled.allFinite() ? SpectrumArray(grid, scaled) : SpectrumArray();
}

/// From the canonical channels to CIE XYZ; null without a fit.
MatrixColorTransformPointer fitXyzMatrix(const CanonicalSpectralProjectionSpec& canonical,
                                         const SpectrumArray& examples, ExampleSpectra fallback)
{
    SpectrumArray curves = canonical.canonicalProjection();
    // The curves lie in rows but normalize takes channels in columns, hence the two
    // transpositions. The right side is evaluated in full first, because it reads the values that
    // it replaces.
    curves.values = canonical.normalize(curves.values.transpose()).transpose().eval();
    const FloatMatrix matrix = computeReconstructionXyzMatrix(
                                   curves, makeSpectrumArrayOnGrid(examples, curves.wavelengths), fallback)
                                   .cast<float>();

    // Perfect white has other channels under each illuminant, but always the sum 3 in XYZ.
    const FloatMatrix white = canonical.projectionMatrix(curves.wavelengths, false).colwise().sum();
    // If white comes out with the sum 4, the factor is 0.75. It applies to the whole matrix, so
    // the ratios between X, Y and Z stay as fitted.
    const FloatMatrix scaled = matrix * (3.0f / (white * matrix).sum());
    return scaled.allFinite() ? makeMatrixColorTransform(scaled) : nullptr;
}

} // namespace

SpectralReconstructionSpec buildReconstructionSpec(const CanonicalSpectralProjectionSpec& canonical,
                                                   const SpectrumArray& examples, ExampleSpectra fallback)
{
    if (!canonical.isValid())
        return {};
    // Without examples the range from 380 to 730 stands in for their wavelengths.
    const std::vector<float> grid =
        makeCommonWavelengthGrid(canonical.canonicalProjection().wavelengths,
                                 examples.empty() ? makeWavelengthGrid(380, 730, 10) : examples.wavelengths);
    const DoubleMatrix usable = usableSpectra(makeSpectrumArrayOnGrid(examples, grid).values.cast<double>());
    // The grid was made from the wavelengths of examples that turned out unusable, so all starts
    // again without them. The second call has no examples and can't get here again.
    if (usable.rows() == 0 && !examples.empty())
        return buildReconstructionSpec(canonical, {}, fallback);

    // With another fallback the spectra aren't marked as default, so isSame takes them into
    // account.
    SpectralReconstructionSpec reconstruction(fitSpectra(canonical, grid, usable, fallback),
                                              examples.empty() && fallback == ExampleSpectra::Reflectances);
    // Without a fit the transform is null, which insertColorMatrix ignores, so the spectra are
    // kept even then.
    if (canonical.getNumChannels() == 3 && !canonical.isXyzBased())
        reconstruction.insertColorMatrix(defaultCanonicalProjection(),
                                         fitXyzMatrix(canonical, examples, fallback), true);
    return reconstruction;
}

MatrixColorTransformPointer
SpectralReconstructionSpec::findColorMatrix(const CanonicalProjectionPointer& target) const
{
    // Keys match by projectionHash and isApprox, so another object with nearly the same projection
    // finds the entry. The hash reads through the pointer, so the target must not be null.
    const auto found = colorMatrices_.find(target);
    return found == colorMatrices_.end() ? nullptr : found->second;
}

void SpectralReconstructionSpec::insertColorMatrix(const CanonicalProjectionPointer& target,
                                                   MatrixColorTransformPointer transform, bool overwrite)
{
    if (!transform || !transform->getMatrix().allFinite())
        return;
    // try_emplace gets a copy of the pointer, which leaves transform intact for the move below.
    // Overwriting replaces the transform only; the key stays the object that was inserted first.
    const auto [entry, isNew] = colorMatrices_.try_emplace(target, transform);
    if (!isNew && overwrite)
        entry->second = std::move(transform);
}

void SpectralReconstructionSpec::insertColorMatrices(const SpectralReconstructionSpec& other, bool overwrite)
{
    for (const auto& [target, transform] : other.colorMatrices_)
        insertColorMatrix(target, transform, overwrite);
}

bool SpectralReconstructionSpec::isSame(
    const SpectralReconstructionSpec& other,
    bool (CanonicalSpectralProjectionSpec::*isSameTarget)(const CanonicalSpectralProjectionSpec&) const) const
{
    // Spectra that anybody can fit again make no difference.
    const auto isIgnorable = [](const SpectralReconstructionSpec& spec) {
        return spec.toSpectralMatrix_.empty() || spec.isDefault_;
    };
    // Spectra are left out only if both sides are ignorable: a default set equals an empty one,
    // but is compared with one fitted to given examples.
    if (!(isIgnorable(*this) && isIgnorable(other)) && toSpectralMatrix_ != other.toSpectralMatrix_)
        return false;
    // A file holds the product of these matrices with others, so they come back rounded.
    return colorMatrices_.size() == other.colorMatrices_.size() &&
           std::ranges::all_of(colorMatrices_, [&](const auto& entry) {
               // The search accepts targets that are approximately the same, so the test chosen by
               // the caller follows on the two keys.
               const auto found = other.colorMatrices_.find(entry.first);
               return found != other.colorMatrices_.end() && ((*entry.first).*isSameTarget)(*found->first) &&
                      colorTransformsApproxEqual(entry.second, found->second);
           });
}

// Differs from equals only in the test for targets; spectra and matrices are compared in the same
// way.
bool SpectralReconstructionSpec::isIdentical(const SpectralReconstructionSpec& other) const
{
    return isSame(other, &CanonicalSpectralProjectionSpec::isIdentical);
}

bool SpectralReconstructionSpec::equals(const SpectralReconstructionSpec& other) const
{
    return isSame(other, &CanonicalSpectralProjectionSpec::equals);
}

const ReconstructionPointer& emptyReconstructionSpec()
{
    static base::Immortal<ReconstructionPointer> reconstruction(
        std::make_shared<SpectralReconstructionSpec>());
    return *reconstruction;
}

// The fit runs once, on the first call, and other threads wait for it, as the language guarantees
// for a local static.
const ReconstructionPointer& defaultSpectralReconstructionSpec()
{
    static base::Immortal<ReconstructionPointer> reconstruction(std::make_shared<SpectralReconstructionSpec>(
        buildReconstructionSpec(*defaultCanonicalProjection(), {}, ExampleSpectra::Reflectances)));
    return *reconstruction;
}

} // namespace zel::color
