#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "color/color_space_string.h"
#include "color/color_transform.h"
#include "color/reconstruction_data.h"
#include "color/spectral_projection.h"
#include "container/color_spec_cache_entry.h"
#include "container/version.h"

namespace zel::color {

using ColorSpecPointer = std::shared_ptr<const class ColorSpec>;

/// What the channels of stored data, of a measurement or of a caller's target mean. Immutable, owned by
/// shared pointers, and used by any number of threads at once.
class ColorSpec : public container::ColorSpecCacheEntry, public std::enable_shared_from_this<ColorSpec>
{
public:
    /// "sRGB,E", or the name of the node that it was read from.
    const std::string& name() const { return name_; }

    virtual bool isSpectral() const = 0;
    virtual bool isValid() const = 0;
    virtual uint64_t getNumChannels() const = 0;
    /// Whether a real spectrum may have negative channels.
    virtual bool mayHaveNegativeValues() const = 0;
    /// With `specificOnly`, only by spectra that fit more than the built-in examples.
    virtual bool canReconstructSpectra(bool specificOnly) const = 0;

    /// Sets `reason` where a file of that version can't hold it.
    virtual bool isSupportedByFormatVersion(const container::Version& version,
                                            std::wstring* reason = nullptr) const = 0;
    /// Nothing when no version can hold it.
    virtual std::optional<container::Version> getMinimumFormatVersion() const = 0;

    /// The transform to another specification; null when there is no route. Where it leads through spectra
    /// that this specification doesn't know, they are fitted to the `fallback` examples.
    virtual ColorTransformPointer
    createTransformTo(const ColorSpec& target, SpectralResampling resampling = SpectralResampling::CommonGrid,
                      ExampleSpectra fallback = ExampleSpectra::Reflectances) const = 0;
    virtual ColorTransformPointer createTransformToProjection(const SpectralProjectionSpec& target,
                                                              SpectralResampling resampling) const = 0;
    virtual ColorTransformPointer createTransformFromSpectra(std::span<const float> wavelengths,
                                                             SpectralResampling resampling) const = 0;
    virtual ColorTransformPointer createTransformToSpectra(std::span<const float> wavelengths) const = 0;

    /// This specification, or one that differs in knowing spectra for its channels, fitted to `examples` if
    /// there are any and to the `fallback` otherwise. Spectra that are known already stay, unless they are
    /// built-in ones and there are examples, or `refit` is set and there are examples.
    virtual ColorSpecPointer
    withSpectralReconstruction(const SpectrumArray& examples,
                               ExampleSpectra fallback = ExampleSpectra::Reflectances,
                               bool refit = false) const = 0;

    /// The same definition.
    virtual bool isIdentical(const ColorSpec& other) const = 0;
    /// The same meaning.
    virtual bool equals(const ColorSpec& other) const = 0;
    /// The same meaning up to rounding.
    virtual bool isApprox(const ColorSpec& other) const = 0;

protected:
    explicit ColorSpec(std::string name) : name_(std::move(name)) {}

private:
    std::string name_;
};

/// Channel k is the value at wavelength k, in nanometres.
class SpectralColorSpec final : public ColorSpec
{
public:
    /// More than twice as many as any spectrometer has. Transforms grow with their square.
    static constexpr size_t kMaxWavelengths = 4096;

    SpectralColorSpec(std::span<const float> wavelengths, std::string name)
        : ColorSpec(std::move(name)), wavelengths_(wavelengths.begin(), wavelengths.end())
    {
    }

    const std::vector<float>& wavelengths() const { return wavelengths_; }

    bool isSpectral() const override { return true; }
    bool isValid() const override;
    uint64_t getNumChannels() const override { return wavelengths_.size(); }
    bool mayHaveNegativeValues() const override { return false; }
    bool canReconstructSpectra(bool) const override { return true; }
    bool isSupportedByFormatVersion(const container::Version& version, std::wstring* reason) const override;
    std::optional<container::Version> getMinimumFormatVersion() const override;
    ColorTransformPointer
    createTransformTo(const ColorSpec& target, SpectralResampling resampling = SpectralResampling::CommonGrid,
                      ExampleSpectra fallback = ExampleSpectra::Reflectances) const override;
    ColorTransformPointer createTransformToProjection(const SpectralProjectionSpec& target,
                                                      SpectralResampling resampling) const override;
    ColorTransformPointer createTransformFromSpectra(std::span<const float> wavelengths,
                                                     SpectralResampling resampling) const override;
    ColorTransformPointer createTransformToSpectra(std::span<const float> wavelengths) const override;
    ColorSpecPointer withSpectralReconstruction(const SpectrumArray& examples,
                                                ExampleSpectra fallback = ExampleSpectra::Reflectances,
                                                bool refit = false) const override;
    bool isIdentical(const ColorSpec& other) const override { return equals(other); }
    bool equals(const ColorSpec& other) const override;
    bool isApprox(const ColorSpec& other) const override;

private:
    std::vector<float> wavelengths_;
};

/// A fixed number of channels, mostly three, that a projection defines.
class NonSpectralColorSpec final : public ColorSpec
{
public:
    NonSpectralColorSpec(std::string name, ProjectionPointer projection,
                         ReconstructionPointer reconstruction = emptyReconstructionSpec())
        : ColorSpec(std::move(name)), projection_(std::move(projection)),
          reconstruction_(std::move(reconstruction))
    {
    }

    const ProjectionPointer& projection() const { return projection_; }
    const ReconstructionPointer& reconstruction() const { return reconstruction_; }
    /// Nothing unless there are three channels.
    std::optional<base::Matrix3> getMatrixToXyz() const;

    bool isSpectral() const override { return false; }
    bool isValid() const override { return projection_->isValid(); }
    uint64_t getNumChannels() const override { return projection_->getNumChannels(); }
    bool mayHaveNegativeValues() const override;
    bool canReconstructSpectra(bool specificOnly) const override;
    bool isSupportedByFormatVersion(const container::Version& version, std::wstring* reason) const override;
    std::optional<container::Version> getMinimumFormatVersion() const override;
    ColorTransformPointer
    createTransformTo(const ColorSpec& target, SpectralResampling resampling = SpectralResampling::CommonGrid,
                      ExampleSpectra fallback = ExampleSpectra::Reflectances) const override;
    ColorTransformPointer createTransformToProjection(const SpectralProjectionSpec& target,
                                                      SpectralResampling resampling) const override;
    ColorTransformPointer createTransformFromSpectra(std::span<const float> wavelengths,
                                                     SpectralResampling resampling) const override;
    ColorTransformPointer createTransformToSpectra(std::span<const float> wavelengths) const override;
    ColorSpecPointer withSpectralReconstruction(const SpectrumArray& examples, ExampleSpectra fallback,
                                                bool refit) const override;
    bool isIdentical(const ColorSpec& other) const override;
    bool equals(const ColorSpec& other) const override;
    bool isApprox(const ColorSpec& other) const override;

private:
    ProjectionPointer projection_;
    ReconstructionPointer reconstruction_;
};

std::shared_ptr<const SpectralColorSpec> makeSpectralColorSpec(std::span<const float> wavelengths,
                                                               std::string name);

/// Named after the known colour space that it is, such as "sRGB,D65", or else by the fallback name. The
/// channels are defined by the chromaticities, or by the definition's matrix if `useMatrix` is set and the
/// two agree.
std::shared_ptr<const NonSpectralColorSpec>
makeTrichromaticColorSpec(const TrichromaticDefinition& definition, bool useMatrix,
                          const std::string& fallbackName);

// "sRGB,E" and "XYZ,E": one object each for the process.
const std::shared_ptr<const NonSpectralColorSpec>& defaultSrgbColorSpec();
const std::shared_ptr<const NonSpectralColorSpec>& defaultXyzColorSpec();

/// From the source's three channels to the target's. Throws std::runtime_error when they aren't three or
/// there is no such matrix.
base::Matrix3 getTrichromaticConversionMatrix(const ColorSpec& source, const ColorSpec& target);

} // namespace zel::color
