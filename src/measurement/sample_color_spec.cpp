/*
 * Translates between full color specifications and the small variant that samples carry. One
 * direction reduces a specification to wavelengths, a matrix to XYZ or a sensor curve, and throws
 * for the rest. The other builds a specification from whichever of the three the variant holds,
 * and hands out a shared default for a matrix that matches one.
 */
#include "measurement/sample_color_spec.h"

#include <stdexcept>

namespace zel::measurement {

namespace {

color::ColorSpecPointer createCustomColorSpec(const base::Matrix3& toXyz)
{
    const auto custom =
        color::makeTrichromaticColorSpec({toXyz, color::chromaticitiesFromXyzMatrix(toXyz)}, true, "custom");
    // Specifications are approximately equal whatever the scale of their channels, such as percent.
    const auto isSame = [&](const color::NonSpectralColorSpec& shared) {
        using Values = Eigen::Map<const Eigen::Matrix<float, 9, 1>>;
        // isApprox alone would also accept a matrix that differs by a factor such as 100, so the
        // nine matrix elements are compared too, within a relative tolerance of 1e-4.
        return shared.isApprox(*custom) &&
               Values(shared.getMatrixToXyz()->data()).isApprox(Values(toXyz.data()), 1e-4f);
    };
    for (const auto& shared : {color::defaultSrgbColorSpec(), color::defaultXyzColorSpec()})
        if (isSame(*shared))
            return shared;
    return custom;
}

color::ColorSpecPointer createSystemResponseColorSpec(const color::SampledSpectrum& response)
{
    // The one curve goes into both the projection from spectra and the reconstruction of them.
    color::SpectrumArray curve(response.wavelengths, 1);
    curve.setSpectrum(0, response.values);
    const auto canonical = std::make_shared<color::CanonicalSpectralProjectionSpec>(
        color::CanonicalSpectralProjectionSpec::create(curve));
    return std::make_shared<color::NonSpectralColorSpec>(
        "System Response", std::make_shared<color::SpectralProjectionSpec>(canonical, std::nullopt, nullptr),
        std::make_shared<color::SpectralReconstructionSpec>(curve));
}

} // namespace

SampleColorSpec toSampleColorSpec(const color::ColorSpec& colorSpec)
{
    // This test has to come first: a spectral specification with three wavelengths would otherwise
    // enter the branch for three channels.
    if (const auto* spectral = dynamic_cast<const color::SpectralColorSpec*>(&colorSpec))
        return spectral->wavelengths();
    if (colorSpec.getNumChannels() == 3) {
        // A transform that is missing or isn't a plain matrix falls through to the exception at
        // the end.
        const auto toXyz = colorSpec.createTransformTo(*color::defaultXyzColorSpec());
        if (const auto matrix = toXyz ? toXyz->getTrichromaticMatrix() : std::nullopt)
            return *matrix;
    } else if (const auto* other = dynamic_cast<const color::NonSpectralColorSpec*>(&colorSpec)) {
        const color::SpectrumArray& curves = other->projection()->canonical()->canonicalProjection();
        // SampledSpectrum holds a single curve, so specifications with two or four curves end in
        // the exception.
        if (curves.numSpectra() == 1)
            return curves.getSpectrum(0);
    }
    throw std::runtime_error("unsupported sample color spec");
}

color::ColorSpecPointer createColorSpec(const SampleColorSpec& colorSpec)
{
    if (const auto* wavelengths = std::get_if<std::vector<float>>(&colorSpec))
        return color::makeSpectralColorSpec(*wavelengths, "spectral");
    if (const auto* toXyz = std::get_if<base::Matrix3>(&colorSpec))
        return createCustomColorSpec(*toXyz);
    return createSystemResponseColorSpec(std::get<color::SampledSpectrum>(colorSpec));
}

} // namespace zel::measurement
