#pragma once

#include <zel/decoding/api.h>
#include <zel/decoding/handles.h>

namespace zel::decoding::v1_9 {

// What instruments measured of a material. Each object belongs to the host, which destroys it. It shares the
// data that it needs, so the object that it came from may go before it, and the file may be closed. An
// assignment makes an object stand for the same as the other one. Any number of threads may ask one at once.
//
// Functions with an int answer for a text answer the bytes that it needs with its terminator. They cut a text
// that doesn't fit its buffer, and a null buffer only asks for the size. Where the answer is a bool, a buffer
// that doesn't hold the whole text is an error, which leaves a record in the log.

/// An instrument, as far as the file describes it.
class Instrument
{
public:
    ZEL_API Instrument& operator=(const Instrument& other);
    /// Sets the host's pointer to null.
    ZEL_API static void destroy(Instrument** ppInstrument);
    ZEL_API void destroy();

    // Buffer sizes of wide texts are in bytes too.
    ZEL_API int getManufacturer(wchar_t* sBuffer, int iBufferSize) const;
    ZEL_API int getModel(wchar_t* sBuffer, int iBufferSize) const;
    ZEL_API int getSerialNumber(wchar_t* sBuffer, int iBufferSize) const;
    ZEL_API int getCalibrationStandard(wchar_t* sBuffer, int iBufferSize) const;
    /// "SingleAngle", "MultiAngle" or "Sphere".
    ZEL_API bool getInstrumentClass(char* sBuffer, int iBufferSize) const;

    Instrument(const Instrument&) = delete;

private:
    template <class>
    friend struct Measured;
    Instrument() = default;
    ~Instrument() = default;
};

/// From where one position of a sample was lit and seen. Angles are in degrees, those of directions from the
/// sample's normal (theta) and around it (phi).
class MeasurementGeometry
{
public:
    ZEL_API MeasurementGeometry& operator=(const MeasurementGeometry& other);
    /// Sets the host's pointer to null.
    ZEL_API static void destroy(MeasurementGeometry** ppGeometry);
    ZEL_API void destroy();

    /// The same for all positions.
    ZEL_API int getName(wchar_t* sBuffer, int iBufferSize) const;

    // Type keys of the file format: "DirectionalLight", "SphereGeometry" or "AnnularLight" behind its prefix,
    // and "OrthographicView".
    ZEL_API bool getEmitterType(char* sBuffer, int iBufferSize) const;
    ZEL_API bool getPickupType(char* sBuffer, int iBufferSize) const;

    /// In millimetres; the diagonal of a rectangle.
    ZEL_API float getApertureDiameter() const;
    ZEL_API int getApertureName(wchar_t* sBuffer, int iBufferSize) const;

    // False, with nothing written, for an emitter of another type.

    /// For a sphere: whether it lights the far side of the sample.
    ZEL_API bool getTransmissionFlag(bool& bTransmission) const;
    /// For a sphere that measures reflection: whether its light includes the mirror direction of the view.
    ZEL_API bool getSpecularIncludedFlag(bool& bSpecularIncluded) const;
    /// For a ring of light.
    ZEL_API bool getAnnularEmitterInclination(float& fInclination) const;
    /// For a directional light.
    ZEL_API bool getPolarEmitterCoordinates(float& fTheta, float& fPhi) const;
    ZEL_API bool getPolarPickupCoordinates(float& fTheta, float& fPhi) const;
    /// For a directional light, in degrees: its angle from the normal, that of the view from the light's
    /// mirror direction, and the view's azimuth around that direction, from 0 to below 180. In the light's
    /// plane the azimuth is 0, and a positive angle is on the light's side. Any other azimuth counts from the
    /// side away from the light.
    ZEL_API bool getThetaAspecularCoordinates(float& fTheta, float& fAspecular, float& fAzimuth) const;

    MeasurementGeometry(const MeasurementGeometry&) = delete;

private:
    template <class>
    friend struct Measured;
    MeasurementGeometry() = default;
    ~MeasurementGeometry() = default;
};

/// What an instrument saw in one geometry, at one position or at each pixel of an image. Row 0 is the top
/// one.
class MeasurementSample
{
public:
    ZEL_API MeasurementSample& operator=(const MeasurementSample& other);
    /// Sets the host's pointer to null.
    ZEL_API static void destroy(MeasurementSample** ppSample);
    ZEL_API void destroy();

    /// Empty for a sample without a name of its own.
    ZEL_API int getName(wchar_t* sBuffer, int iBufferSize) const;
    /// Type keys of the file format: "ReflectanceSample" or "TransmittanceSample" behind its prefix.
    ZEL_API bool getSampleType(char* sBuffer, int iBufferSize) const;
    /// Such as "M1_Daylight", or "Custom" for any other light.
    ZEL_API bool getIlluminationCondition(char* sBuffer, int iBufferSize) const;

    ZEL_API int getRows() const;
    ZEL_API int getColumns() const;
    ZEL_API int getChannels() const;
    /// Null for a position that there isn't.
    ZEL_API MeasurementGeometry* getGeometry(int iRow, int iColumn) const;

    // What the channels are: values at wavelengths, a colour, or the response of a sensor if neither.
    ZEL_API bool isSpectral() const;
    ZEL_API bool isTrichromatic() const;
    ZEL_API bool isGloss() const;
    /// In nanometres, one a channel. False unless the sample is spectral.
    ZEL_API bool getWavelengths(float* pfWavelengths) const;
    /// Such as "sRGB,E". False for a colour without named primaries or with another white point than E.
    ZEL_API bool getColorSpace(char* sBuffer, int iBufferSize) const;

    // False for a position that there isn't, and for a colour space that isn't known.

    /// The channels as they are stored. For a directional light or a ring they are what CPUDecoder::eval
    /// gives: the cosine of the light over pi for perfect white.
    ZEL_API bool getValue(float* pfValue, int iRow, int iColumn) const;
    /// Three floats in a colour space such as "sRGB,E" or "XYZ,D65".
    ZEL_API bool getAsTrichromaticValue(float* pfValue, int iRow, int iColumn, const char* sColorSpace) const;
    /// One float for each of the wavelengths, which are in nanometres.
    ZEL_API bool getAsSpectralValue(float* pfValue, int iRow, int iColumn, const float* pfWavelengths,
                                    int iNumWavelengths) const;

    // The same as reflectance factors, which are 1 for perfect white. Only for reflectance samples that
    // aren't gloss.
    ZEL_API bool getAsTrichromaticReflectanceFactors(float* pfFactors, int iRow, int iColumn,
                                                     const char* sColorSpace) const;
    ZEL_API bool getAsSpectralReflectanceFactors(float* pfFactors, int iRow, int iColumn,
                                                 const float* pfWavelengths, int iNumWavelengths) const;
    /// In gloss units. False unless the sample is gloss.
    ZEL_API bool getAsGlossValue(float& fValue) const;

    MeasurementSample(const MeasurementSample&) = delete;

private:
    template <class>
    friend struct Measured;
    MeasurementSample() = default;
    ~MeasurementSample() = default;
};

/// The samples that one instrument took of a material at one time.
class Measurement
{
public:
    /// Null for a handle that is no measurement's. A measurement that the library doesn't support has a name
    /// and a version, and nothing else; the log tells why.
    ZEL_API static Measurement* create(ZelMeasurementHandle* hZelMeasurement);
    ZEL_API Measurement& operator=(const Measurement& other);
    /// Sets the host's pointer to null.
    ZEL_API static void destroy(Measurement** ppMeasurement);
    ZEL_API void destroy();

    ZEL_API int getName(wchar_t* sBuffer, int iBufferSize) const;
    /// The format version that the measurement needs. False, with nothing written, when it isn't known.
    ZEL_API bool getVersion(int& iMajor, int& iMinor, int& iRevision) const;
    ZEL_API bool isSupported() const;
    /// Such as "2021-03-04T05:06:07Z"; "1970-01-01T00:00:00Z" when the file doesn't say.
    ZEL_API int getDateTime(char* sBuffer, int iBufferSize) const;
    ZEL_API Instrument* getInstrument() const;

    ZEL_API int getNumSamples() const;
    /// Null for an index that there isn't.
    ZEL_API MeasurementSample* getSample(int iSampleIndex) const;

    // Pictures of the samples that show the material best, in reflectance factors.

    ZEL_API int getNumPreviewSamples() const;
    /// The size of the sample itself, in pixels.
    ZEL_API bool getPreviewImageInfo(int iPreviewIndex, int& iWidth, int& iHeight) const;
    /// Writes width x height x 3 floats, for any width and height. The first row is the top one for the
    /// texture origin 0, and the bottom one for 1.
    ZEL_API bool getPreviewImage(int iPreviewIndex, const char* sTargetColorSpace, float* pImage, int iWidth,
                                 int iHeight, int iTextureOrigin) const;

    Measurement(const Measurement&) = delete;

private:
    template <class>
    friend struct Measured;
    Measurement() = default;
    ~Measurement() = default;
};

} // namespace zel::decoding::v1_9
