#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/color_enumerations.h"
#include "color/chromaticities.h"
#include "color/color_transform.h"
#include "color/spectrum.h"

namespace zel::color {

/// How spectra are brought to the wavelengths of a projection's curves before they are integrated.
enum class SpectralResampling {
    None,       ///< The curves are brought to the wavelengths of the spectra.
    CommonGrid, ///< Both are brought to the finer of their wavelengths.
    FineGrid    ///< The same, in steps of 1 nm.
};

/// For makeCommonWavelengthGrid.
constexpr std::optional<float> forcedStep(SpectralResampling resampling)
{
    return resampling == SpectralResampling::FineGrid ? std::optional(1.0f) : std::nullopt;
}

/// The same wavelengths and values up to rounding.
bool areApprox(const SampledSpectrum& a, const SampledSpectrum& b);

/// The channels that a spectrum has before any matrix: those of an observer or of explicit response curves,
/// under an illuminant. Immutable, and shared by all colour spaces that build on it.
class CanonicalSpectralProjectionSpec
{
public:
    struct Definition
    {
        base::CieObserver observer = {};
        SpectrumArray spectralResponse = {}; ///< one curve a channel; used without a known observer
        base::TristimulusMethod method = {}; ///< without one the illuminant is E
        base::CieIlluminant illuminant = {};
        SampledSpectrum lightSpectrum = {}; ///< used without a known illuminant
        /// The channels' values for the white that is normalised to; mostly empty.
        std::vector<float> illuminantNormalization = {};

        bool operator==(const Definition&) const = default;
    };

    /// A definition without a meaning gives an invalid projection.
    explicit CanonicalSpectralProjectionSpec(Definition definition);
    /// Channels with explicit curves, under a light of its own if it has values.
    static CanonicalSpectralProjectionSpec create(SpectrumArray spectralResponse,
                                                  SampledSpectrum lightSpectrum = {},
                                                  std::vector<float> illuminantNormalization = {});

    bool isValid() const { return !canonicalProjection_.empty(); }
    const Definition& definition() const { return definition_; }
    uint64_t getNumChannels() const;
    /// Whether the channels are CIE 1931 XYZ.
    bool isXyzBased() const;
    /// The curves times the illuminant, one a channel; empty when the projection is invalid.
    const SpectrumArray& canonicalProjection() const { return canonicalProjection_; }
    /// Equal for projections that isApprox finds equal.
    uint64_t projectionHash() const { return projectionHash_; }

    /// The same stored form.
    bool isIdentical(const CanonicalSpectralProjectionSpec& other) const
    {
        return definition_ == other.definition_;
    }
    /// The same meaning.
    bool equals(const CanonicalSpectralProjectionSpec& other) const { return hasSameMeaning(other, true); }
    /// The same meaning up to rounding.
    bool isApprox(const CanonicalSpectralProjectionSpec& other) const { return hasSameMeaning(other, false); }

    /// The matrix from spectra on the grid to the channels, scaled so that a white spectrum of 1 has the
    /// luminance 1. Not finite when the grid and the curves don't meet.
    FloatMatrix projectionMatrix(std::span<const float> grid, bool uniformWeights) const;
    /// Scales a matrix with a column for each channel in the same way.
    FloatMatrix normalize(const FloatMatrix& projectionMatrix) const;

private:
    base::CieIlluminant effectiveIlluminant() const;
    SpectrumArray responseCurves() const;
    SampledSpectrum illuminantSpectrum() const;
    SpectrumArray multiplyByIlluminant() const;
    bool hasSameMeaning(const CanonicalSpectralProjectionSpec& other, bool exactly) const;

    Definition definition_;
    SpectrumArray canonicalProjection_;
    uint64_t projectionHash_ = 0;
};
using CanonicalProjectionPointer = std::shared_ptr<const CanonicalSpectralProjectionSpec>;

/// CIE 1931 XYZ: one object for the process.
const CanonicalProjectionPointer& defaultCanonicalProjection();

/// The channels of a colour space: the canonical ones, and the matrix between the two. Immutable and shared.
class SpectralProjectionSpec
{
public:
    /// The matrix may be null. What contradicts the chromaticities is ignored, with a warning.
    SpectralProjectionSpec(CanonicalProjectionPointer canonical,
                           std::optional<ColorSpaceChromaticities> chromaticities,
                           MatrixColorTransformPointer matrix);

    bool isValid() const { return canonical_->isValid() && inverseMatrix_; }
    uint64_t getNumChannels() const { return canonical_->getNumChannels(); }
    const CanonicalProjectionPointer& canonical() const { return canonical_; }
    const std::optional<ColorSpaceChromaticities>& chromaticities() const { return chromaticities_; }
    /// From the channels to the canonical ones. Null, like its inverse, when there is none.
    const MatrixColorTransformPointer& matrix() const { return matrix_; }
    const MatrixColorTransformPointer& inverseMatrix() const { return inverseMatrix_; }

    bool isIdentical(const SpectralProjectionSpec& other) const;
    bool equals(const SpectralProjectionSpec& other) const;
    bool isApprox(const SpectralProjectionSpec& other) const;

    /// From spectra at these wavelengths to the channels; null when there is no way.
    ColorTransformPointer makeTransformFromSpectra(std::span<const float> wavelengths,
                                                   SpectralResampling resampling) const;

private:
    bool agreesWithChromaticities(const MatrixColorTransform& matrix) const;

    CanonicalProjectionPointer canonical_;
    std::optional<ColorSpaceChromaticities> chromaticities_;
    MatrixColorTransformPointer matrix_;
    MatrixColorTransformPointer inverseMatrix_;
};
using ProjectionPointer = std::shared_ptr<const SpectralProjectionSpec>;

/// CIE 1931 XYZ: one object for the process.
const ProjectionPointer& makeXyzProjection();

} // namespace zel::color
