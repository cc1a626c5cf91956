/*
 * Answers what can be asked of a colour specification without building a transform: validity, the
 * sign of its channels, the format versions that can hold it, and how it compares with another.
 * Spectral specifications answer from their wavelengths, the others from their projection and
 * reconstruction. The factories at the end create specifications behind shared pointers, two of
 * them once for the process.
 */
#include "color/color_spec.h"

#include <algorithm>
#include <cmath>

#include "base/immortal.h"
#include "base/text.h"
#include "color/named_color_spaces.h"
#include "container/format_version.h"

namespace zel::color {

namespace {

constexpr container::Version kFirstSpectralVersion{1, 6, 1};

/// Why no file of any version can hold it; empty when some can.
std::string findObstacle(const SpectralProjectionSpec& projection)
{
    // Without a real transform nothing has to be stored, so the limits below don't apply, whatever
    // the number of channels.
    if (!projection.matrix() || isIdentityColorTransform(projection.matrix()))
        return {};
    if (projection.getNumChannels() != 3)
        return "does not support linear transforms for non-trichromatic color spaces.";
    // A transform known only as a matrix passes just when the canonical projection is based on
    // XYZ.
    if (!projection.chromaticities() && !projection.canonical()->isXyzBased())
        return "requires the given linear transform to be specified via chromaticities rather than via "
               "matrix.";
    return {};
}

} // namespace

bool SpectralColorSpec::isValid() const
{
    // Only the count and finiteness matter here; the order of the wavelengths isn't looked at.
    return !wavelengths_.empty() && wavelengths_.size() <= kMaxWavelengths &&
           std::ranges::all_of(wavelengths_, [](float wavelength) { return std::isfinite(wavelength); });
}

bool SpectralColorSpec::isSupportedByFormatVersion(const container::Version& version,
                                                   std::wstring* reason) const
{
    if (version >= kFirstSpectralVersion)
        return true;
    // `reason` is written on failure only, so a caller's text survives success.
    if (reason)
        *reason = base::narrowToWide("Zel " + versionToString(version, true) +
                                     " does not support spectral color specs (requires version " +
                                     versionToString(kFirstSpectralVersion, true) + ").");
    return false;
}

std::optional<container::Version> SpectralColorSpec::getMinimumFormatVersion() const
{
    return kFirstSpectralVersion;
}

bool SpectralColorSpec::equals(const ColorSpec& other) const
{
    // The cast gives null for a specification of the other kind, which then compares as unequal.
    const auto* spectral = dynamic_cast<const SpectralColorSpec*>(&other);
    return spectral && wavelengths_ == spectral->wavelengths_;
}

bool SpectralColorSpec::isApprox(const ColorSpec& other) const
{
    const auto* spectral = dynamic_cast<const SpectralColorSpec*>(&other);
    // The sizes must agree before Eigen compares the vectors, as it requires equal dimensions.
    if (!spectral || wavelengths_.size() != spectral->wavelengths_.size())
        return false;
    const auto vector = [](const std::vector<float>& values) {
        return Eigen::Map<const Eigen::VectorXf>(values.data(), values.size());
    };
    // The tolerance is relative to the norm of the whole vector, not to each wavelength. For 100
    // values near 500 nm the norm is about 5000, so the norm of the difference may reach about
    // 0.05 nm.
    return vector(wavelengths_).isApprox(vector(spectral->wavelengths_), 1e-5f);
}

bool NonSpectralColorSpec::mayHaveNegativeValues() const
{
    // The cautious answer, which also keeps the inverse matrix below from being used for an
    // invalid projection.
    if (!isValid())
        return true;
    // Each row is the response of one channel along the wavelengths. The matrix is transposed
    // because channels are row vectors elsewhere. A negative entry means that a spectrum with
    // power at that wavelength alone would give a negative channel.
    const FloatMatrix sensitivities = projection_->inverseMatrix()->getMatrix().transpose() *
                                      projection_->canonical()->canonicalProjection().values;
    return (sensitivities.array() < 0.0f).any();
}

bool NonSpectralColorSpec::canReconstructSpectra(bool specificOnly) const
{
    // An invalid canonical projection counts as yes, which keeps createTransformTo from attempting
    // a fit for it.
    return (!reconstruction_->toSpectralMatrix().empty() &&
            !(specificOnly && reconstruction_->isDefault())) ||
           !projection_->canonical()->isValid();
}

bool NonSpectralColorSpec::isSupportedByFormatVersion(const container::Version& version,
                                                      std::wstring* reason) const
{
    // The obstacles don't depend on `version`, which only appears in the message.
    std::string obstacle = findObstacle(*projection_);
    if (obstacle.empty() && reconstruction_->hasColorMatrices() && getNumChannels() != 3)
        obstacle = "does not support direct transform maps for non-trichromatic color spaces.";
    if (reason && !obstacle.empty())
        *reason = base::narrowToWide("Zel " + versionToString(version, false) + " " + obstacle);
    return obstacle.empty();
}

std::optional<container::Version> NonSpectralColorSpec::getMinimumFormatVersion() const
{
    constexpr container::Version kFirstVersion{1, 0, 0};
    // One test settles it, since what the first version can't hold is refused for the later ones
    // too.
    return isSupportedByFormatVersion(kFirstVersion, nullptr) ? std::optional(kFirstVersion) : std::nullopt;
}

bool NonSpectralColorSpec::isIdentical(const ColorSpec& other) const
{
    const auto* same = dynamic_cast<const NonSpectralColorSpec*>(&other);
    // Equal pointers settle the question cheaply; the contents are compared only for distinct
    // objects.
    return same && (projection_ == same->projection_ || projection_->isIdentical(*same->projection_)) &&
           (reconstruction_ == same->reconstruction_ || reconstruction_->isIdentical(*same->reconstruction_));
}

bool NonSpectralColorSpec::equals(const ColorSpec& other) const
{
    const auto* same = dynamic_cast<const NonSpectralColorSpec*>(&other);
    return same && (projection_ == same->projection_ || projection_->equals(*same->projection_)) &&
           (reconstruction_ == same->reconstruction_ || reconstruction_->equals(*same->reconstruction_));
}

bool NonSpectralColorSpec::isApprox(const ColorSpec& other) const
{
    const auto* same = dynamic_cast<const NonSpectralColorSpec*>(&other);
    // The reconstruction is left out on purpose of this comparison: specifications that differ
    // only in their known spectra count as approximately the same, though equals may tell them
    // apart.
    return same && (projection_ == same->projection_ || projection_->isApprox(*same->projection_));
}

std::shared_ptr<const SpectralColorSpec> makeSpectralColorSpec(std::span<const float> wavelengths,
                                                               std::string name)
{
    return std::make_shared<SpectralColorSpec>(wavelengths, std::move(name));
}

std::shared_ptr<const NonSpectralColorSpec>
makeTrichromaticColorSpec(const TrichromaticDefinition& definition, bool useMatrix,
                          const std::string& fallbackName)
{
    // A null matrix leaves the chromaticities as the only definition of the channels.
    const auto matrix = useMatrix ? std::make_shared<TrichromaticColorTransform>(definition.matrix) : nullptr;
    return std::make_shared<NonSpectralColorSpec>(
        colorSpaceToString(definition.chromaticities).value_or(fallbackName),
        std::make_shared<SpectralProjectionSpec>(defaultCanonicalProjection(), definition.chromaticities,
                                                 matrix));
}

const std::shared_ptr<const NonSpectralColorSpec>& defaultSrgbColorSpec()
{
    // The initialisation runs once, on the first call, even when several threads arrive together.
    static base::Immortal<std::shared_ptr<const NonSpectralColorSpec>> spec(
        makeTrichromaticColorSpec(defaultSrgbProjection(), false, {}));
    return *spec;
}

const std::shared_ptr<const NonSpectralColorSpec>& defaultXyzColorSpec()
{
    static base::Immortal<std::shared_ptr<const NonSpectralColorSpec>> spec(
        std::make_shared<NonSpectralColorSpec>("XYZ,E", makeXyzProjection()));
    return *spec;
}

} // namespace zel::color
