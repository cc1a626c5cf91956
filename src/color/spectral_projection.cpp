/*
 * Turns spectra into the channels of a colour space, in two immutable layers. The canonical layer
 * multiplies response curves by an illuminant once, in its constructor, and keeps the product
 * together with a hash of the curves and the light; an empty product marks it as invalid. The
 * upper layer settles on one matrix from the channels to the canonical ones and on its inverse,
 * without which it is invalid. makeTransformFromSpectra then chains resampling, the normalised
 * projection and that inverse. Both layers compare at several degrees of strictness, from the
 * stored form to equality up to rounding.
 */
#include "color/spectral_projection.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "base/immortal.h"
#include "base/logging.h"
#include "color/cie_illuminants.h"
#include "color/cie_observers.h"
#include "color/spectral_resampling.h"

namespace zel::color {

namespace {

using base::CieIlluminant;
using base::CieObserver;

// Projections that differ by rounding alone count as one: their wavelengths and values are compared, and
// hashed, as multiples of these.
constexpr float kWavelengthsPerNanometre = 10.0f;
constexpr float kValuesPerUnit = 1e8f;

/// The nearest multiple of 1 / scale, as far as the integers reach.
int64_t quantize(float value, float scale)
{
    // 2^63 is exact as a float, while the largest int64_t is not. Casting a float at or above it
    // would be undefined, so such values are clamped first.
    constexpr float kLimit = 0x1p63f;
    // Rounds halves up: at a scale of 10, 380.04 nm becomes 3800 and 380.06 nm becomes 3801.
    const float scaled = std::floor(scale * value + 0.5f);
    // Comparing NaN with >= gives false, so the negated test sends NaN and values below -2^63 to
    // the same integer. Two NaNs thus count as equal up to rounding, though not exactly.
    if (!(scaled >= -kLimit)) // not a number, too
        return std::numeric_limits<int64_t>::min();
    return scaled >= kLimit ? std::numeric_limits<int64_t>::max() : static_cast<int64_t>(scaled);
}

uint64_t hashQuantized(std::span<const float> values, float scale, uint64_t hash)
{
    constexpr uint64_t kMultiplier = 0xc6a4a7935bd1e995; // MurmurHash2
    for (float value : values) {
        uint64_t k = static_cast<uint64_t>(quantize(value, scale)) * kMultiplier;
        k = (k ^ (k >> 47)) * kMultiplier;
        hash = (hash ^ k) * kMultiplier + 0xe6546b64;
    }
    return hash;
}

bool areEqual(std::span<const float> a, std::span<const float> b, float scale, bool exactly)
{
    return std::ranges::equal(
        a, b, [&](float x, float y) { return exactly ? x == y : quantize(x, scale) == quantize(y, scale); });
}

bool areEqual(const SampledSpectrum& a, const SampledSpectrum& b, bool exactly)
{
    return areEqual(a.wavelengths, b.wavelengths, kWavelengthsPerNanometre, exactly) &&
           areEqual(a.values, b.values, kValuesPerUnit, exactly);
}

std::span<const float> allValues(const SpectrumArray& spectra)
{
    return {spectra.values.data(), static_cast<size_t>(spectra.values.size())};
}

/// Without `exactly`, up to rounding. Nothing is the same as a missing matrix.
bool areSameMatrix(const MatrixColorTransformPointer& a, const MatrixColorTransformPointer& b, bool exactly)
{
    if (!a || !b)
        return false;
    return a == b || (exactly ? !colorTransformsDiffer(a, b) : colorTransformsApproxEqual(a, b));
}

} // namespace

bool areApprox(const SampledSpectrum& a, const SampledSpectrum& b)
{
    return areEqual(a, b, false);
}

// Each early return leaves canonicalProjection_ empty, which is what isValid tests, and the hash
// at 0. definition_ has to be set first, since the methods called here read it.
CanonicalSpectralProjectionSpec::CanonicalSpectralProjectionSpec(Definition definition)
    : definition_(std::move(definition))
{
    const size_t numNormalized = definition_.illuminantNormalization.size();
    if (numNormalized != 0 && numNormalized != getNumChannels())
        return;
    // No device has more channels, and a fit of spectra to them would take too long.
    constexpr uint64_t kMaxChannels = 256;
    SpectrumArray projection = multiplyByIlluminant();
    if (projection.empty() || projection.numSpectra() > kMaxChannels ||
        !areSampleWavelengths(projection.wavelengths))
        return;
    canonicalProjection_ = std::move(projection);

    const SpectrumArray curves = responseCurves();
    const SampledSpectrum light = illuminantSpectrum();
    // Hashes the curves and the light apart rather than their product, as hasSameMeaning compares
    // them apart. The rounding scales have to stay those of that comparison, or projections that
    // are equal up to rounding would get different hashes.
    projectionHash_ = hashQuantized(curves.wavelengths, kWavelengthsPerNanometre, 0);
    projectionHash_ = hashQuantized(allValues(curves), kValuesPerUnit, projectionHash_);
    projectionHash_ = hashQuantized(light.wavelengths, kWavelengthsPerNanometre, projectionHash_);
    projectionHash_ = hashQuantized(light.values, kValuesPerUnit, projectionHash_);
}

CanonicalSpectralProjectionSpec
CanonicalSpectralProjectionSpec::create(SpectrumArray spectralResponse, SampledSpectrum lightSpectrum,
                                        std::vector<float> illuminantNormalization)
{
    Definition definition;
    // Without a method effectiveIlluminant answers E and the light would be ignored, so a light
    // with values brings the default method with it.
    if (!lightSpectrum.values.empty())
        definition.method = base::TristimulusMethod::Default;
    definition.spectralResponse = std::move(spectralResponse);
    definition.lightSpectrum = std::move(lightSpectrum);
    definition.illuminantNormalization = std::move(illuminantNormalization);
    return CanonicalSpectralProjectionSpec(std::move(definition));
}

uint64_t CanonicalSpectralProjectionSpec::getNumChannels() const
{
    return definition_.observer.isListed() ? 3 : definition_.spectralResponse.numSpectra();
}

bool CanonicalSpectralProjectionSpec::isXyzBased() const
{
    return definition_.observer == CieObserver::Cie1931 && effectiveIlluminant() == CieIlluminant::E;
}

CieIlluminant CanonicalSpectralProjectionSpec::effectiveIlluminant() const
{
    return definition_.method.empty() ? CieIlluminant(CieIlluminant::E) : definition_.illuminant;
}

SpectrumArray CanonicalSpectralProjectionSpec::responseCurves() const
{
    switch (definition_.observer.value()) {
    case CieObserver::Cie1931:
        return makeCie1931Observer();
    case CieObserver::Cie1964:
        return makeCie1964Observer();
    case CieObserver::Cie2006:
        return makeCie2006Observer();
    default:
        return definition_.spectralResponse;
    }
}

SampledSpectrum CanonicalSpectralProjectionSpec::illuminantSpectrum() const
{
    const CieIlluminant illuminant = effectiveIlluminant();
    return illuminant.isListed() ? color::illuminantSpectrum(illuminant) : definition_.lightSpectrum;
}

SpectrumArray CanonicalSpectralProjectionSpec::multiplyByIlluminant() const
{
    SpectrumArray curves = responseCurves();
    if (effectiveIlluminant() == CieIlluminant::E)
        return curves;
    SampledSpectrum light = illuminantSpectrum();
    const std::vector<float> grid = makeCommonWavelengthGrid(curves.wavelengths, light.wavelengths);
    if (grid.empty())
        return {};
    resampleSpectrumArray(curves, grid);
    resampleSampledSpectrum(light, grid);
    // The diagonal product needs one light value for each column of the curves. The empty result
    // makes the constructor leave the projection invalid.
    if (light.values.size() != grid.size())
        return {};
    // Scales each column, a wavelength, by the light there: a curve of 0.2 and 0.5 under a light
    // of 100 and 50 becomes 20 and 25.
    curves.values *= Eigen::Map<const Eigen::VectorXf>(light.values.data(), light.values.size()).asDiagonal();
    return curves;
}

bool CanonicalSpectralProjectionSpec::hasSameMeaning(const CanonicalSpectralProjectionSpec& other,
                                                     bool exactly) const
{
    const Definition &a = definition_, &b = other.definition_;
    // A missing method counts as the default one, because the difference it makes, illuminant E,
    // is compared below.
    const auto methodOf = [](const Definition& definition) {
        return definition.method.empty() ? base::TristimulusMethod(base::TristimulusMethod::Default)
                                         : definition.method;
    };
    if (projectionHash_ != other.projectionHash_ || methodOf(a) != methodOf(b))
        return false;

    // Two named observers are compared by name. If either is missing, the curves decide, so
    // explicit curves can equal a named observer.
    if (!a.observer.empty() && !b.observer.empty()) {
        if (a.observer != b.observer)
            return false;
    } else {
        const SpectrumArray x = responseCurves(), y = other.responseCurves();
        if (x.numSpectra() != y.numSpectra() ||
            !areEqual(x.wavelengths, y.wavelengths, kWavelengthsPerNanometre, exactly) ||
            !areEqual(allValues(x), allValues(y), kValuesPerUnit, exactly))
            return false;
    }

    const CieIlluminant x = effectiveIlluminant(), y = other.effectiveIlluminant();
    if (!x.empty() && !y.empty())
        return x == y;
    return areEqual(illuminantSpectrum(), other.illuminantSpectrum(), exactly);
}

FloatMatrix CanonicalSpectralProjectionSpec::projectionMatrix(std::span<const float> grid,
                                                              bool uniformWeights) const
{
    return normalize(
        makeSpectralWeightingMatrix(makeSpectrumArrayOnGrid(canonicalProjection_, grid), uniformWeights));
}

FloatMatrix CanonicalSpectralProjectionSpec::normalize(const FloatMatrix& matrix) const
{
    const std::vector<float>& white = definition_.illuminantNormalization;
    // A spectrum of 1 gives each channel the sum of its column. Scaling each column by white over
    // sum turns that into the white: sums of 4 and 2 with a white of 1 and 0.5 give a factor of
    // 0.25 for both.
    if (!white.empty() && white.size() == static_cast<size_t>(matrix.cols()))
        return matrix * Eigen::Map<const Eigen::RowVectorXf>(white.data(), white.size())
                            .cwiseQuotient(matrix.colwise().sum())
                            .asDiagonal();
    // Column 1 is Y. One common factor keeps the ratios of the channels: sums of 95, 100 and 108
    // become 0.95, 1 and 1.08.
    if (!definition_.observer.empty() && matrix.cols() == 3)
        return matrix / matrix.col(1).sum();
    // Without a luminance channel to go by, the columns' sums are brought to 1 on average: four
    // columns with a total of 8 are halved.
    return matrix * (matrix.cols() / matrix.sum());
}

const CanonicalProjectionPointer& defaultCanonicalProjection()
{
    static base::Immortal<CanonicalProjectionPointer> projection(
        std::make_shared<CanonicalSpectralProjectionSpec>(
            CanonicalSpectralProjectionSpec::Definition{.observer = CieObserver::Cie1931}));
    return *projection;
}

SpectralProjectionSpec::SpectralProjectionSpec(CanonicalProjectionPointer canonical,
                                               std::optional<ColorSpaceChromaticities> chromaticities,
                                               MatrixColorTransformPointer matrix)
    : canonical_(std::move(canonical)), chromaticities_(std::move(chromaticities)), matrix_(std::move(matrix))
{
    if (chromaticities_) {
        // Chromaticities need three channels; returning here leaves inverseMatrix_ null, and so
        // the object invalid.
        if (getNumChannels() != 3)
            return;
        // A matrix over other canonical channels than XYZ is dropped without a warning, since the
        // test stops before agreesWithChromaticities, which logs. The next step puts one derived
        // from the chromaticities in its place.
        if (!canonical_->isXyzBased() || (matrix_ && !agreesWithChromaticities(*matrix_)))
            matrix_ = nullptr;
        if (!matrix_) {
            const base::Matrix3 toXyz = rgbToXyzMatrix(*chromaticities_);
            if (toXyz == base::Matrix3{})
                return;
            matrix_ = std::make_shared<TrichromaticColorTransform>(toXyz);
        }
    }
    if (!matrix_)
        matrix_ = std::make_shared<IdentityColorTransform>(getNumChannels());
    // Only a square matrix over all channels is inverted. Any other stays stored, but without an
    // inverse the object is invalid.
    if (matrix_->getNumInputChannels() == getNumChannels() &&
        matrix_->getNumOutputChannels() == getNumChannels())
        inverseMatrix_ = matrix_->matrixInverse();
}

bool SpectralProjectionSpec::agreesWithChromaticities(const MatrixColorTransform& matrix) const
{
    // Matrices beside a white point that was rounded to 0.3333 are known not to fit, and nobody needs to hear
    // of it.
    const auto [x, y] = chromaticities_->whitePoint;
    if (std::abs(x - 0.3333f) <= 5e-6f && std::abs(y - 0.3333f) <= 5e-6f)
        return false;
    const auto m = matrix.getTrichromaticMatrix();
    if (m && colorSpacesApproxEqual(chromaticitiesFromXyzMatrix(*m), *chromaticities_))
        return true;
    ZEL_LOG(base::zelLogger, Warning,
            "XYZ color matrix of Zel color spec inconsistent with chromaticity specification. Ignored.");
    return false;
}

bool SpectralProjectionSpec::isIdentical(const SpectralProjectionSpec& other) const
{
    return (canonical_ == other.canonical_ || canonical_->isIdentical(*other.canonical_)) &&
           chromaticities_ == other.chromaticities_ && areSameMatrix(matrix_, other.matrix_, true);
}

bool SpectralProjectionSpec::equals(const SpectralProjectionSpec& other) const
{
    // One side may lack chromaticities, for instance when it was given the very matrix that the
    // other derived from its own; the matrices then decide.
    return (canonical_ == other.canonical_ || canonical_->equals(*other.canonical_)) &&
           (!chromaticities_ || !other.chromaticities_ || chromaticities_ == other.chromaticities_) &&
           areSameMatrix(matrix_, other.matrix_, true);
}

bool SpectralProjectionSpec::isApprox(const SpectralProjectionSpec& other) const
{
    if (canonical_ != other.canonical_ && !canonical_->isApprox(*other.canonical_))
        return false;
    // When both sides have chromaticities these decide alone: with three channels, the constructor
    // keeps only a matrix that agrees with them or is derived from them.
    if (chromaticities_ && other.chromaticities_)
        return colorSpacesApproxEqual(*chromaticities_, *other.chromaticities_);
    return areSameMatrix(matrix_, other.matrix_, false);
}

ColorTransformPointer SpectralProjectionSpec::makeTransformFromSpectra(std::span<const float> wavelengths,
                                                                       SpectralResampling resampling) const
{
    if (!isValid() || !areSampleWavelengths(wavelengths))
        return nullptr;
    std::vector<float> grid(wavelengths.begin(), wavelengths.end());
    // With None the grid stays that of the spectra, so the resampling step is the identity and
    // only the curves are brought to other wavelengths.
    if (resampling != SpectralResampling::None)
        grid = makeCommonWavelengthGrid(wavelengths, canonical_->canonicalProjection().wavelengths,
                                        forcedStep(resampling));
    const ColorTransformPointer resample = makeSpectralResampleTransform(wavelengths, grid);
    // matrix_ leads from the channels to the canonical ones, so its inverse comes after the
    // projection.
    const auto toChannels =
        makeMatrixThenTransform(canonical_->projectionMatrix(grid, false), inverseMatrix_);
    return resample && toChannels ? resample->concatenate(toChannels) : nullptr;
}

const ProjectionPointer& makeXyzProjection()
{
    static base::Immortal<ProjectionPointer> projection(
        std::make_shared<SpectralProjectionSpec>(defaultCanonicalProjection(), kXyzWithE, nullptr));
    return *projection;
}

} // namespace zel::color
