/*
 * Fits a uniform SVBRDF to a car paint, starting from values that are read off the paint's own
 * model. The samples come from a measurement, or from a simulated one that is made by running the
 * paint's decoder without flakes. Both ways meet in fitSvbrdfToMeasurement, which converts the
 * samples and collects the coat and the start values.
 */
#include "fitting/car_paint_fit.h"

#include "fitting/measured_samples.h"
#include "fitting/uniform_svbrdf_fit.h"
#include "measurement/rusinkiewicz_device.h"
#include "measurement/simulation.h"

namespace zel::fitting {
namespace {

using decode::carpaint2::CarPaintBRDF;

/// The texel of the colour table that shows the diffuse colour best: the last one, from the most grazing
/// light, that isn't empty.
uint64_t findDiffuseTexel(const CarPaintBRDF::ColorTable& table)
{
    uint64_t texel = table.numPixels() - 1;
    // Only the first channel is tested, and NaN counts as empty. With 0.8, 0.5, 0.2, 0 and 0 the
    // answer is 2; if all are empty it is 0. The table must have at least one texel.
    while (texel > 0 && !(table.data()[texel * table.extents().channels] > 0.0f))
        --texel;
    return texel;
}

FittingCoat getCoat(const CarPaintBRDF& paint)
{
    // Without a coating item the fit gets a default coat.
    if (!paint.coating.item())
        return {};
    return {paint.getCoatIor(),
            paint.coating.spec().transmissionModel != base::TransmissionModelTypeWords::NonRefractiveDirac};
}

SvbrdfFitStartValues getStartValues(const CarPaintBRDF& paint)
{
    const uint64_t numChannels = paint.colorTable.extents().channels;
    // Three channels without a colour space are taken as sRGB. Any other number can't be
    // interpreted and ends the fit.
    if (!paint.colorTableSpec && numChannels != 3)
        throw std::runtime_error("Unknown spectral src color space");
    const FittingColorSpace source{paint.colorTableSpec ? paint.colorTableSpec
                                                        : color::defaultSrgbColorSpec()};
    const auto toXyz = source.forwardTransform();
    if (!toXyz)
        throw std::runtime_error("the colours of \"" + source.colorSpec->name() + "\" have no way to XYZ");

    const auto getColor = [&](uint64_t texel, float coefficient) {
        const float* values = paint.colorTable.data() + texel * numChannels;
        Xyz color;
        // Converted to XYZ before scaling, so the coefficient acts equally on all three channels.
        toXyz->apply({values, values + numChannels, numChannels}, {color.data(), color.size()});
        for (float& channel : color)
            channel *= coefficient;
        return color;
    };
    // Only the first lobe gives start values. Its colour is taken from texel 0, while the diffuse
    // one comes from the far end of the table.
    const CarPaintBRDF::Lobe lobe = paint.lobes.empty() ? CarPaintBRDF::Lobe{} : paint.lobes.front();
    return {getColor(findDiffuseTexel(paint.colorTable), paint.diffuse), getColor(0, lobe.coefficient),
            lobe.roughness, lobe.f0};
}

} // namespace

bool fitSvbrdfToMeasurement(const measurement::Measurement& measurement, const CarPaintBRDF& paint,
                            const color::ColorSpecPointer& target, decode::Svbrdf& svbrdf)
{
    // Without a device, or with one of another kind, the SVBRDF stays as it was.
    if (!measurement.device || measurement.device->kind != measurement::DeviceDescription::Kind::MultiAngle)
        return false;
    fitUniformSvbrdf(convertSamplesToFittingColorSpace(measurement), getCoat(paint), getStartValues(paint),
                     target, svbrdf);
    return true;
}

bool fitSvbrdfToCarPaint(decode::Cpa2CPU& decoder, const color::ColorSpecPointer& target,
                         decode::Svbrdf& svbrdf, const base::Progress& progress)
{
    // Must be set before the simulation reads the decoder. The caller's decoder keeps this value
    // afterwards.
    decoder.flakeScale = 0.0f;
    const auto device =
        std::make_shared<measurement::DeviceDescription>(measurement::makeRusinkiewiczDeviceDescription(
            {.thetaHalf = 200, .thetaDiff = 10, .phiDiff = 1}, 75));
    const auto measurement =
        measurement::CPUDecoderMeasurementSimulation{decoder, 100}.simulate(device, progress);
    // A simulation without a result gives false, and then nothing is fitted.
    return measurement && fitSvbrdfToMeasurement(*measurement, decoder.paint(), target, svbrdf);
}

} // namespace zel::fitting
