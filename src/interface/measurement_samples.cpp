/*
 * Answers questions about measured samples and their geometries, and converts measured values to
 * other colour spaces, wavelengths or reflectance factors. Each exported object is a Measured
 * wrapper round a small record, which recordOf gets back: a shared sample, or a shared geometry
 * with a row and a column. getGeometry leads from the first kind to the second, and the result
 * stays usable after the sample object is destroyed because it shares the geometry. The four getAs
 * functions for colours and spectra check and compute in convert.
 */
#include <zel/decoding/measurements.h>

#include <cmath>
#include <numbers>

#include "interface/frame.h"
#include "interface/measured_objects.h"
#include "interface/text_output.h"
#include "measurement/geometry_names.h"
#include "measurement/sample_conversion.h"

namespace zel::decoding::v1_9 {

using namespace interface;
using container::kVendorPrefix;

namespace {

// Negative indices must be refused before the casts, where -1 would become the largest uint64_t.
// The upper ends are exclusive: of 3 rows, row 2 is inside and row 3 is not.
bool isInside(int row, int column, uint64_t numRows, uint64_t numColumns)
{
    return row >= 0 && column >= 0 && static_cast<uint64_t>(row) < numRows &&
           static_cast<uint64_t>(column) < numColumns;
}

bool hasPosition(const measurement::Sample& sample, int row, int column)
{
    // Rows run along the height of the stored values and columns along their width.
    return isInside(row, column, sample.values->height(), sample.values->width());
}

// What convert is asked for: the measured value itself, or the value scaled to a reflectance
// factor, which is given for reflectance samples only.
enum class Quantity { Value, ReflectanceFactor };

/// `target` is one of findTransform.
template <class Target>
bool convert(const measurement::Sample& sample, Quantity quantity, int row, int column, const Target& target,
             float* output)
{
    // A null output throws and is logged, whereas a conversion that isn't possible is answered
    // with a quiet false below.
    require(output, "Invalid output argument (null pointer)");
    const auto transform = measurement::findTransform(sample, target);
    const bool isFactor = quantity == Quantity::ReflectanceFactor;
    // All the reasons to refuse are tested before anything is written, so the output is untouched
    // when the answer is false.
    if (!transform || (isFactor && sample.kind != measurement::Sample::Kind::Reflectance) ||
        !hasPosition(sample, row, column))
        return false;
    const std::span<const float> value = sample.getValue(row, column);
    const float scale = isFactor ? sample.getReflectanceFactorScale() : 1;
    // Writes one float per output channel of the transform, so the host's buffer must have room
    // for that many.
    transform->apply(value, output);
    // One scale serves all channels and is applied to the converted values: with a scale of 2, the
    // outputs 0.1, 0.2 and 0.3 become 0.2, 0.4 and 0.6.
    if (isFactor)
        for (uint64_t i = 0; i < transform->getNumOutputChannels(); ++i)
            output[i] *= scale;
    return true;
}

std::string_view colorSpaceFrom(const char* name)
{
    // A string_view must not be built from a null pointer, so null is replaced first.
    return name ? name : ""; // which is no colour space
}

std::span<const float> wavelengthsFrom(const float* wavelengths, int count)
{
    // An empty list passes, with or without a pointer, and becomes an empty span. A negative
    // count, or null with a count above 0, throws.
    require(count >= 0 && (wavelengths || count == 0), "Invalid value for iNumWavelengths");
    return {wavelengths, static_cast<size_t>(count)};
}

bool writeTypeKey(char* buffer, int size, std::string_view word)
{
    // The prefix is added here, so callers pass the bare word.
    return writeStringToBuffer(buffer, size, std::string(kVendorPrefix).append(word));
}

// The remainder folds whole turns away: 3 pi gives 540 degrees and then 180. It keeps the sign of
// its input, so callers must pass angles that aren't negative to get a result from 0 to below 360.
float toDegrees(float radians)
{
    return std::fmod(radians * 180 / std::numbers::pi_v<float>, 360.0f);
}

// Expects a direction of unit length, since theta is taken from z alone. The direction (0, -1, 0)
// gives theta 90; its azimuth of -90 degrees gets a full turn added and becomes phi 270.
void writePolarCoordinates(const measurement::Direction& direction, float& theta, float& phi)
{
    const Eigen::Vector3f d = direction.cast<float>();
    const float azimuth = std::atan2(d.y(), d.x());
    // Rounding can push z slightly beyond 1, where acos would answer NaN; the clamp prevents that.
    theta = toDegrees(std::acos(std::clamp(d.z(), -1.0f, 1.0f)));
    phi = toDegrees(azimuth < 0 ? azimuth + 2 * std::numbers::pi_v<float> : azimuth);
}

// Null if the emitter is of another kind. The pointer leads into the shared geometry, so it must
// not outlive the records that hold it.
template <class Emitter>
const Emitter* emitterOf(const MeasurementGeometry& geometry)
{
    return std::get_if<Emitter>(&recordOf(geometry).geometry->emitter);
}

} // namespace

MeasurementSample& MeasurementSample::operator=(const MeasurementSample& other)
{
    // Copies the shared pointer and not the values, so both objects then stand for the same
    // sample.
    return assign(*this, other);
}

void MeasurementSample::destroy(MeasurementSample** ppSample)
{
    // Also nulls the host's pointer, so calling it again with the same variable does nothing.
    destroyObject(ppSample);
}

void MeasurementSample::destroy()
{
    // Frees the wrapper; the sample itself lives on while other records share it.
    destroyObject(this);
}

int MeasurementSample::getName(wchar_t* sBuffer, int iBufferSize) const
{
    return guarded("MeasurementSample::getName", 0, [&] {
        // A sample without a name is answered with an empty text, not as a failure.
        return writeWideStringToBuffer(sBuffer, iBufferSize, recordOf(*this)->name.value_or(L""));
    });
}

bool MeasurementSample::getSampleType(char* sBuffer, int iBufferSize) const
{
    return guarded("MeasurementSample::getSampleType", false, [&] {
        // Whatever isn't transmittance is reported as reflectance, gloss samples included; isGloss
        // tells those apart.
        const bool isTransmittance = recordOf(*this)->kind == measurement::Sample::Kind::Transmittance;
        return writeTypeKey(sBuffer, iBufferSize,
                            isTransmittance ? "TransmittanceSample" : "ReflectanceSample");
    });
}

bool MeasurementSample::getIlluminationCondition(char* sBuffer, int iBufferSize) const
{
    return guarded("MeasurementSample::getIlluminationCondition", false, [&] {
        // The illumination needn't be a MeasurementCondition, and anything else is called Custom.
        // A condition that isn't listed gives an empty text.
        const auto* condition =
            std::get_if<nodes::MeasurementCondition>(&recordOf(*this)->geometry->illumination);
        return writeStringToBuffer(sBuffer, iBufferSize,
                                   !condition              ? "Custom"
                                   : condition->isListed() ? condition->narrowName()
                                                           : "");
    });
}

int MeasurementSample::getRows() const
{
    return guarded("MeasurementSample::getRows", 0,
                   [&] { return checkedCount(recordOf(*this)->values->height()); });
}

int MeasurementSample::getColumns() const
{
    return guarded("MeasurementSample::getColumns", 0,
                   [&] { return checkedCount(recordOf(*this)->values->width()); });
}

int MeasurementSample::getChannels() const
{
    return guarded("MeasurementSample::getChannels", 0,
                   [&] { return checkedCount(measurement::getNumChannels(recordOf(*this)->colorSpec)); });
}

MeasurementGeometry* MeasurementSample::getGeometry(int iRow, int iColumn) const
{
    return guarded<MeasurementGeometry*>("MeasurementSample::getGeometry", nullptr, [&] {
        const measurement::GeometryPointer& geometry = recordOf(*this)->geometry;
        // The bounds are those of the geometry's grid, not of the sample's values. The host owns
        // the new object and gives it back through destroy.
        return isInside(iRow, iColumn, geometry->grid.rows, geometry->grid.columns)
                   ? new Measured<MeasurementGeometry>(
                         {geometry, static_cast<uint64_t>(iRow), static_cast<uint64_t>(iColumn)})
                   : nullptr;
    });
}

bool MeasurementSample::isSpectral() const
{
    // The type held in colorSpec decides: a list of wavelengths means spectral, a matrix means
    // trichromatic. The kind of the sample plays no part.
    return std::holds_alternative<std::vector<float>>(recordOf(*this)->colorSpec);
}

bool MeasurementSample::isTrichromatic() const
{
    return std::holds_alternative<base::Matrix3>(recordOf(*this)->colorSpec);
}

bool MeasurementSample::isGloss() const
{
    return recordOf(*this)->kind == measurement::Sample::Kind::Gloss;
}

bool MeasurementSample::getWavelengths(float* pfWavelengths) const
{
    return guarded("MeasurementSample::getWavelengths", false, [&] {
        const auto* wavelengths = std::get_if<std::vector<float>>(&recordOf(*this)->colorSpec);
        // Tested before the pointer, so a sample without wavelengths gives a quiet false even for
        // a null output.
        if (!wavelengths)
            return false;
        require(pfWavelengths, "Invalid output argument (null pointer)");
        // Copies the whole list, so the buffer needs one float for each wavelength of the sample.
        std::ranges::copy(*wavelengths, pfWavelengths);
        return true;
    });
}

bool MeasurementSample::getColorSpace(char* sBuffer, int iBufferSize) const
{
    return guarded("MeasurementSample::getColorSpace", false, [&] {
        const auto* matrix = std::get_if<base::Matrix3>(&recordOf(*this)->colorSpec);
        if (!matrix)
            return false;
        // The sample keeps a matrix and no name, so the name is found by trying these spaces in
        // turn. The first match wins, and a matrix that fits none of them gives false.
        for (const char* name : {"XYZ", "sRGB,E", "AdobeRGB,E", "WideGamutRGB,E", "ProPhotoRGB,E", "P3,E",
                                 "Rec2020,E", "ACEScg,E"}) {
            const auto space = color::parseColorSpaceString(name, false);
            // Matrices match if all entries differ by less than 0.00005, which lets rounded ones
            // through: 0.41240 fits 0.41244 but not 0.41246.
            if (space && std::ranges::equal(*matrix, space->matrix,
                                            [](float a, float b) { return std::abs(a - b) < 5e-5f; }))
                return writeStringToBuffer(sBuffer, iBufferSize, name);
        }
        return false;
    });
}

bool MeasurementSample::getValue(float* pfValue, int iRow, int iColumn) const
{
    return guarded("MeasurementSample::getValue", false, [&] {
        const measurement::Sample& sample = *recordOf(*this);
        // A position outside the sample is an ordinary false; only a null output at a valid
        // position is logged as an error.
        if (!hasPosition(sample, iRow, iColumn))
            return false;
        require(pfValue, "Invalid output argument (null pointer)");
        // Copies all channels of the position without conversion, and the buffer's size can't be
        // checked here.
        std::ranges::copy(sample.getValue(iRow, iColumn), pfValue);
        return true;
    });
}

bool MeasurementSample::getAsTrichromaticValue(float* pfValue, int iRow, int iColumn,
                                               const char* sColorSpace) const
{
    return guarded("MeasurementSample::getAsTrichromaticValue", false, [&] {
        return convert(*recordOf(*this), Quantity::Value, iRow, iColumn, colorSpaceFrom(sColorSpace),
                       pfValue);
    });
}

bool MeasurementSample::getAsSpectralValue(float* pfValue, int iRow, int iColumn, const float* pfWavelengths,
                                           int iNumWavelengths) const
{
    return guarded("MeasurementSample::getAsSpectralValue", false, [&] {
        return convert(*recordOf(*this), Quantity::Value, iRow, iColumn,
                       wavelengthsFrom(pfWavelengths, iNumWavelengths), pfValue);
    });
}

bool MeasurementSample::getAsTrichromaticReflectanceFactors(float* pfFactors, int iRow, int iColumn,
                                                            const char* sColorSpace) const
{
    return guarded("MeasurementSample::getAsTrichromaticReflectanceFactors", false, [&] {
        // convert refuses samples of any kind but reflectance, so transmittance and gloss samples
        // give false here whatever the colour space.
        return convert(*recordOf(*this), Quantity::ReflectanceFactor, iRow, iColumn,
                       colorSpaceFrom(sColorSpace), pfFactors);
    });
}

bool MeasurementSample::getAsSpectralReflectanceFactors(float* pfFactors, int iRow, int iColumn,
                                                        const float* pfWavelengths, int iNumWavelengths) const
{
    return guarded("MeasurementSample::getAsSpectralReflectanceFactors", false, [&] {
        // Bad wavelength arguments throw before convert looks at the sample, so they are logged
        // even if the sample couldn't be converted anyway.
        return convert(*recordOf(*this), Quantity::ReflectanceFactor, iRow, iColumn,
                       wavelengthsFrom(pfWavelengths, iNumWavelengths), pfFactors);
    });
}

bool MeasurementSample::getAsGlossValue(float& fValue) const
{
    return guarded("MeasurementSample::getAsGlossValue", false, [&] {
        const measurement::Sample& sample = *recordOf(*this);
        if (sample.kind != measurement::Sample::Kind::Gloss)
            return false;
        // Takes the first channel at row 0, column 0, and scales it by a factor that depends on
        // the geometry: a stored 0.5 with a factor of 100 would give 50. For other kinds of sample
        // fValue is left as it was.
        fValue = sample.getValue(0, 0)[0] * sample.geometry->getGlossFactor();
        return true;
    });
}

MeasurementGeometry& MeasurementGeometry::operator=(const MeasurementGeometry& other)
{
    // Takes over the row and column along with the shared geometry, so the object then stands for
    // the same grid position.
    return assign(*this, other);
}

void MeasurementGeometry::destroy(MeasurementGeometry** ppGeometry)
{
    destroyObject(ppGeometry);
}

void MeasurementGeometry::destroy()
{
    destroyObject(this);
}

int MeasurementGeometry::getName(wchar_t* sBuffer, int iBufferSize) const
{
    return guarded("MeasurementGeometry::getName", 0, [&] {
        // The name belongs to the geometry as a whole, so it is the same for all positions of the
        // grid.
        return writeWideStringToBuffer(sBuffer, iBufferSize, recordOf(*this).geometry->name);
    });
}

bool MeasurementGeometry::getEmitterType(char* sBuffer, int iBufferSize) const
{
    return guarded("MeasurementGeometry::getEmitterType", false, [&] {
        // AnnularLight is what remains when the other two tests fail, so a further kind of emitter
        // would need a test of its own before it.
        return writeTypeKey(sBuffer, iBufferSize,
                            emitterOf<measurement::SingleDirection>(*this)            ? "DirectionalLight"
                            : emitterOf<measurement::IdealDiffuseIllumination>(*this) ? "SphereGeometry"
                                                                                      : "AnnularLight");
    });
}

bool MeasurementGeometry::getPickupType(char* sBuffer, int iBufferSize) const
{
    // Doesn't look at the record: the answer is the same for each geometry.
    return guarded("MeasurementGeometry::getPickupType", false,
                   [&] { return writeTypeKey(sBuffer, iBufferSize, "OrthographicView"); });
}

float MeasurementGeometry::getApertureDiameter() const
{
    return guarded("MeasurementGeometry::getApertureDiameter", 0.0f, [&] {
        // The names bind to the members of GeometryPosition in the order of their declaration. Row
        // and column have the same type, so swapping them there would compile and pick the wrong
        // aperture.
        const auto& [geometry, row, column] = recordOf(*this);
        return static_cast<float>(geometry->getAperture(row, column).getDiameter());
    });
}

int MeasurementGeometry::getApertureName(wchar_t* sBuffer, int iBufferSize) const
{
    return guarded("MeasurementGeometry::getApertureName", 0, [&] {
        const auto& [geometry, row, column] = recordOf(*this);
        // Apertures are looked up by grid position, so two objects on the same geometry may give
        // different names.
        return writeWideStringToBuffer(sBuffer, iBufferSize, geometry->getAperture(row, column).name);
    });
}

bool MeasurementGeometry::getTransmissionFlag(bool& bTransmission) const
{
    const auto* sphere = emitterOf<measurement::IdealDiffuseIllumination>(*this);
    // The host's variable is written only for diffuse illumination; otherwise it keeps its value
    // and the null pointer becomes the answer false.
    if (sphere)
        bTransmission = sphere->isTransmission;
    return sphere;
}

bool MeasurementGeometry::getSpecularIncludedFlag(bool& bSpecularIncluded) const
{
    const auto* sphere = emitterOf<measurement::IdealDiffuseIllumination>(*this);
    // The flag has a meaning only for diffuse illumination in reflection, so transmission is
    // answered with false as well.
    if (!sphere || sphere->isTransmission)
        return false;
    // Without an excluded cone the specular part is included.
    bSpecularIncluded = !sphere->excludedCone;
    return true;
}

bool MeasurementGeometry::getAnnularEmitterInclination(float& fInclination) const
{
    const auto* ring = emitterOf<measurement::IdealAnnularIllumination>(*this);
    // The inclination goes out in the unit in which it is stored; toDegrees isn't applied as it is
    // for the polar coordinates.
    if (ring)
        fInclination = static_cast<float>(ring->inclination);
    return ring;
}

bool MeasurementGeometry::getPolarEmitterCoordinates(float& fTheta, float& fPhi) const
{
    const auto* light = emitterOf<measurement::SingleDirection>(*this);
    // Gives degrees, with theta from 0 to 180 and phi from 0 to below 360. Emitters without a
    // single direction leave both variables alone.
    if (light)
        writePolarCoordinates(light->direction, fTheta, fPhi);
    return light;
}

bool MeasurementGeometry::getPolarPickupCoordinates(float& fTheta, float& fPhi) const
{
    // The pickup is a plain direction in every geometry, whatever the emitter, so this can't be
    // refused.
    writePolarCoordinates(recordOf(*this).geometry->pickup, fTheta, fPhi);
    return true;
}

bool MeasurementGeometry::getThetaAspecularCoordinates(float& fTheta, float& fAspecular,
                                                       float& fAzimuth) const
{
    const auto* light = emitterOf<measurement::SingleDirection>(*this);
    // The aspecular angle relates the pickup to one direction of light, which ring and diffuse
    // emitters don't have.
    if (!light)
        return false;
    // The order matters: the direction of the light comes first and the pickup second.
    const auto angles =
        measurement::anglesFromDirections({light->direction, recordOf(*this).geometry->pickup});
    fTheta = static_cast<float>(angles.illumination);
    fAspecular = static_cast<float>(angles.aspecular);
    fAzimuth = static_cast<float>(angles.azimuth);
    return true;
}

} // namespace zel::decoding::v1_9
