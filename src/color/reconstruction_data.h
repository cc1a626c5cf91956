#pragma once

#include <memory>
#include <unordered_map>

#include "color/color_transform.h"
#include "color/spectral_projection.h"
#include "color/spectral_reconstruction.h"
#include "color/spectrum.h"

namespace zel::color {

/// What leads from canonical channels to places that their projection doesn't: to spectra, and to other
/// canonical channels. Filled when it is made, then immutable and shared.
class SpectralReconstructionSpec
{
public:
    SpectralReconstructionSpec() = default;
    explicit SpectralReconstructionSpec(SpectrumArray toSpectralMatrix, bool isDefault = false)
        : toSpectralMatrix_(std::move(toSpectralMatrix)), isDefault_(isDefault)
    {
    }

    /// The spectrum of a unit value in each canonical channel; may be empty.
    const SpectrumArray& toSpectralMatrix() const { return toSpectralMatrix_; }
    /// Whether the spectra were fitted to nothing but built-in examples: they needn't be stored, and give way
    /// to better ones.
    bool isDefault() const { return isDefault_; }

    bool hasColorMatrices() const { return !colorMatrices_.empty(); }
    /// The transform to the channels of `target`, or null.
    MatrixColorTransformPointer findColorMatrix(const CanonicalProjectionPointer& target) const;
    /// Ignores a transform that is null or not finite, and one for a known target unless `overwrite`.
    void insertColorMatrix(const CanonicalProjectionPointer& target, MatrixColorTransformPointer transform,
                           bool overwrite);
    void insertColorMatrices(const SpectralReconstructionSpec& other, bool overwrite);

    bool isIdentical(const SpectralReconstructionSpec& other) const;
    bool equals(const SpectralReconstructionSpec& other) const;

private:
    struct Hash
    {
        size_t operator()(const CanonicalProjectionPointer& key) const { return key->projectionHash(); }
    };
    struct Equal
    {
        bool operator()(const CanonicalProjectionPointer& a, const CanonicalProjectionPointer& b) const
        {
            return a == b || a->isApprox(*b);
        }
    };

    bool isSame(const SpectralReconstructionSpec& other,
                bool (CanonicalSpectralProjectionSpec::*isSameTarget)(const CanonicalSpectralProjectionSpec&)
                    const) const;

    SpectrumArray toSpectralMatrix_;
    std::unordered_map<CanonicalProjectionPointer, MatrixColorTransformPointer, Hash, Equal> colorMatrices_;
    bool isDefault_ = false;
};
using ReconstructionPointer = std::shared_ptr<const SpectralReconstructionSpec>;

/// Fitted to example spectra of the material, or to built-in ones where there are none or too few. Without a
/// usable fit it is empty.
SpectralReconstructionSpec buildReconstructionSpec(const CanonicalSpectralProjectionSpec& canonical,
                                                   const SpectrumArray& examples, ExampleSpectra fallback);

// One object each for the process.
const ReconstructionPointer& emptyReconstructionSpec();
/// That of CIE XYZ, fitted to built-in reflectances.
const ReconstructionPointer& defaultSpectralReconstructionSpec();

} // namespace zel::color
