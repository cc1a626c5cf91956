/*
 * Finds routes between colour specifications and composes them into transforms. A spectral source
 * hands its wavelengths to the target; a source with projected channels tries the direct route,
 * then the inverse of the opposite route, and last a route through fitted spectra. Fitting yields
 * another specification, so the source stays unchanged. A missing route travels back as null, and
 * getTrichromaticConversionMatrix turns it into an exception.
 */
#include <stdexcept>

#include "color/color_spec.h"
#include "color/spectral_resampling.h"

namespace zel::color {

// From spectra.

ColorTransformPointer SpectralColorSpec::createTransformTo(const ColorSpec& target,
                                                           SpectralResampling resampling,
                                                           ExampleSpectra) const
{
    // The virtual call on the target picks resampling or projection, so its kind needn't be tested
    // here. The fallback goes unused, as the spectra are already known.
    return target.createTransformFromSpectra(wavelengths_, resampling);
}

ColorTransformPointer SpectralColorSpec::createTransformToProjection(const SpectralProjectionSpec& target,
                                                                     SpectralResampling resampling) const
{
    return target.makeTransformFromSpectra(wavelengths_, resampling);
}

ColorTransformPointer SpectralColorSpec::createTransformFromSpectra(std::span<const float> wavelengths,
                                                                    SpectralResampling) const
{
    // The source grid comes first: here it is the caller's, while createTransformToSpectra passes
    // the two the other way round.
    return makeSpectralResampleTransform(wavelengths, wavelengths_);
}

ColorTransformPointer SpectralColorSpec::createTransformToSpectra(std::span<const float> wavelengths) const
{
    return makeSpectralResampleTransform(wavelengths_, wavelengths);
}

ColorSpecPointer SpectralColorSpec::withSpectralReconstruction(const SpectrumArray&, ExampleSpectra,
                                                               bool) const
{
    // Requires that a shared pointer already owns the object; otherwise this throws
    // std::bad_weak_ptr.
    return shared_from_this();
}

// From the channels of a projection.

ColorTransformPointer NonSpectralColorSpec::createTransformFromSpectra(std::span<const float> wavelengths,
                                                                       SpectralResampling resampling) const
{
    return projection_->makeTransformFromSpectra(wavelengths, resampling);
}

ColorTransformPointer NonSpectralColorSpec::createTransformToSpectra(std::span<const float> wavelengths) const
{
    const SpectrumArray& spectra = reconstruction_->toSpectralMatrix();
    // Both steps are needed: channels to canonical values, then canonical values to spectra.
    if (!projection_->matrix() || spectra.empty())
        return nullptr;
    return makeTransformThenMatrix(projection_->matrix(),
                                   makeSpectrumArrayOnGrid(spectra, wavelengths).values);
}

ColorTransformPointer NonSpectralColorSpec::createTransformToProjection(const SpectralProjectionSpec& target,
                                                                        SpectralResampling resampling) const
{
    const MatrixColorTransformPointer &toCanonical = projection_->matrix(),
                                      &fromCanonical = target.inverseMatrix();
    // The pointers are compared first, which spares shared projections the comparison of their
    // contents.
    const bool isSameCanonical = projection_->canonical() == target.canonical() ||
                                 projection_->canonical()->isApprox(*target.canonical());
    // Also a matrix that has no inverse leads to itself.
    if (isSameCanonical && toCanonical && target.matrix() &&
        !colorTransformsDiffer(toCanonical, target.matrix()))
        return std::make_shared<IdentityColorTransform>(getNumChannels());
    if (!toCanonical || !fromCanonical)
        return nullptr;
    // With the same canonical values in the middle no spectra are needed, and the two matrices
    // simply follow each other.
    if (isSameCanonical)
        return toCanonical->concatenate(fromCanonical);

    // A known matrix between the canonical projections takes precedence over the detour through
    // spectra. Once one is found, a failure to chain it ends in null and the spectra aren't tried.
    if (const auto matrix = reconstruction_->findColorMatrix(target.canonical())) {
        const auto toTargetCanonical = toCanonical->matrixConcatenate(matrix);
        return toTargetCanonical ? toTargetCanonical->concatenate(fromCanonical) : nullptr;
    }

    const SpectrumArray& spectra = reconstruction_->toSpectralMatrix();
    // The spectra and the target's curves must be sampled at the same wavelengths before they can
    // be multiplied; without such a grid there is no route.
    const std::vector<float> grid = makeCommonWavelengthGrid(
        spectra.wavelengths, target.canonical()->canonicalProjection().wavelengths, forcedStep(resampling));
    if (grid.empty())
        return nullptr;
    // The order is that of the data: channels, canonical values, spectrum, the target's canonical
    // values, the target's channels.
    return chainMatrixTransforms(
        toCanonical, makeSpectrumArrayOnGrid(spectra, grid).values,
        target.canonical()->projectionMatrix(grid, resampling == SpectralResampling::FineGrid),
        fromCanonical);
}

ColorTransformPointer NonSpectralColorSpec::createTransformTo(const ColorSpec& target,
                                                              SpectralResampling resampling,
                                                              ExampleSpectra fallback) const
{
    // Spectra are fitted last: what is known of either side is better.
    const bool mayFit = fallback != ExampleSpectra::None && !canReconstructSpectra(false);
    // A spectral target has no reverse route to try, so missing spectra are fitted at once if that
    // is allowed.
    if (const auto* spectral = dynamic_cast<const SpectralColorSpec*>(&target))
        return mayFit ? withSpectralReconstruction({}, fallback, false)
                            ->createTransformToSpectra(spectral->wavelengths())
                      : createTransformToSpectra(spectral->wavelengths());

    // The cast is to a reference, so a further kind of ColorSpec would throw std::bad_cast here.
    const auto& other = dynamic_cast<const NonSpectralColorSpec&>(target);
    if (auto direct = createTransformToProjection(*other.projection_, resampling))
        return direct;
    // The opposite direction can use the matrices and spectra that the target knows. It helps only
    // if the result can be inverted; otherwise control goes on to the fit.
    if (const auto reverse = other.createTransformToProjection(*projection_, resampling))
        if (auto inverse = reverse->inverse())
            return inverse;
    return mayFit ? withSpectralReconstruction({}, fallback, false)
                        ->createTransformToProjection(*other.projection_, resampling)
                  : nullptr;
}

ColorSpecPointer NonSpectralColorSpec::withSpectralReconstruction(const SpectrumArray& examples,
                                                                  ExampleSpectra fallback, bool refit) const
{
    const CanonicalSpectralProjectionSpec& canonical = *projection_->canonical();
    // Counted after filtering, so examples of which none is usable are treated like no examples.
    const bool hasExamples = usableSpectra(examples.values.cast<double>()).rows() > 0;
    const bool mayReplace = hasExamples && (refit || reconstruction_->isDefault());
    // This also makes repeated calls cheap: a specification that has its spectra comes back as the
    // same object.
    if (!canonical.isValid() || (!reconstruction_->toSpectralMatrix().empty() && !mayReplace))
        return shared_from_this();

    // The shared built-in reconstruction replaces a fit here. It can't take on this
    // specification's colour matrices, so their presence rules the shortcut out.
    if (canonical.isXyzBased() && !hasExamples && fallback == ExampleSpectra::Reflectances &&
        !reconstruction_->hasColorMatrices())
        return std::make_shared<NonSpectralColorSpec>(name(), projection_,
                                                      defaultSpectralReconstructionSpec());

    auto reconstruction =
        std::make_shared<SpectralReconstructionSpec>(buildReconstructionSpec(canonical, examples, fallback));
    // Matrices known so far are handed to the new reconstruction while it is still modifiable; the
    // specification below holds it as const. The flag is false only for a refit with usable
    // examples.
    reconstruction->insertColorMatrices(*reconstruction_, !(refit && hasExamples));
    return std::make_shared<NonSpectralColorSpec>(name(), projection_, std::move(reconstruction));
}

std::optional<base::Matrix3> NonSpectralColorSpec::getMatrixToXyz() const
{
    if (getNumChannels() != 3)
        return std::nullopt;
    // The temporary projection lives until the end of this statement, which is long enough for the
    // reference passed to the call.
    const auto toXyz = createTransformToProjection(*makeXyzProjection(), SpectralResampling::CommonGrid);
    return toXyz ? toXyz->getTrichromaticMatrix() : std::nullopt;
}

base::Matrix3 getTrichromaticConversionMatrix(const ColorSpec& source, const ColorSpec& target)
{
    // Only the target is tested up front. A source that leads to no three-channel matrix ends at
    // the second exception.
    if (target.isSpectral() || target.getNumChannels() != 3)
        throw std::runtime_error("Only trichromatic color spaces supported");
    // The default arguments apply, so the matrix may come from spectra fitted to the built-in
    // reflectances when no better route exists.
    const auto transform = source.createTransformTo(target);
    const auto matrix = transform ? transform->getTrichromaticMatrix() : std::nullopt;
    if (!matrix)
        throw std::runtime_error("Cannot derive trichromatic color space matrix");
    return *matrix;
}

} // namespace zel::color
