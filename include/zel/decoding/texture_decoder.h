#pragma once

#include <zel/decoding/api.h>
#include <zel/decoding/handles.h>
#include <zel/decoding/progress.h>

namespace zel::decoding::v1_9 {

/// Hands a representation to a shader: its textures, further properties, and the names of the models that the
/// shader has to evaluate with them. It holds all that it needs, so its file may be closed.
///
/// Texts go to a buffer of the host. Where nothing else is said, a buffer that doesn't hold the whole text is
/// an error, which leaves a record in the log.
class TextureDecoder
{
public:
    /// `sTargetColorSpace` is such as "sRGB,E" or "XYZ,D65" (decoding.h lists them). The textures begin in
    /// the top left corner for the texture origin 0, in the bottom left one for 1.
    ///
    /// `iConversionFlags` is the sum of the conversions that the representation may go through when they
    /// apply to it: 0x1 car paint to GGX, 0x10 GGX to energy-preserving GGX or 0x20 back, 0x1000 a clear coat
    /// that refracts to one that doesn't, 0x2000 that to a simpler one.
    ///
    /// Null, with the reason in the log, when there are no textures to have. Like CPUDecoder::create, this
    /// may store tables in a file that is open for writing.
    ZEL_API static TextureDecoder* create(ZelRepresentationHandle* hZelRepresentation,
                                          const char* sTargetColorSpace, int iTextureOrigin,
                                          int iConversionFlags, ProgressCallback pProgressCallback = nullptr,
                                          void* pUserData = nullptr);
    /// The same at wavelengths in nanometres, for representations with spectral data.
    ZEL_API static TextureDecoder* createSpectral(ZelRepresentationHandle* hZelRepresentation,
                                                  const float* pfTargetWavelengths, int iNumTargetWavelengths,
                                                  int iTextureOrigin, int iConversionFlags,
                                                  ProgressCallback pProgressCallback = nullptr,
                                                  void* pUserData = nullptr);
    /// Sets the host's pointer to null.
    ZEL_API static void destroy(TextureDecoder** ppDecoder);
    ZEL_API void destroy();

    /// Layers are decoders of their own: coats first, the base layer last. They may outlive this one.
    ZEL_API int getNumLayers() const;
    ZEL_API TextureDecoder* createLayerDecoder(int iLayerIndex, ProgressCallback pProgressCallback = nullptr,
                                               void* pUserData = nullptr) const;

    // The size of the material; 0 when unknown.
    ZEL_API int getWidthPixel() const;
    ZEL_API int getHeightPixel() const;
    ZEL_API float getWidthMM() const;
    ZEL_API float getHeightMM() const;

    ZEL_API int getTargetTextureOrigin() const;

    ZEL_API bool hasAlphaTransparency() const;
    ZEL_API bool hasTransmissionModel() const;
    ZEL_API bool hasDisplacement() const;
    ZEL_API bool hasFlakes() const;
    ZEL_API bool hasClearCoat() const;
    ZEL_API bool hasSheen() const;

    // What the shader evaluates. Models have the type keys of the file format, and variants the names there.
    // False where the material has no such model.

    /// Such as "SVBRDF".
    ZEL_API bool getRepresentationClass(char* sBuffer, int iBufferSize) const;
    ZEL_API bool getBrdfDiffuseModelType(char* sBuffer, int iBufferSize) const;
    ZEL_API bool getBrdfSpecularModelType(char* sBuffer, int iBufferSize) const;
    /// Without a buffer only the flags are answered.
    ZEL_API bool getBrdfSpecularModelVariant(char* sBuffer, int iBufferSize, bool& bAnisotropic,
                                             bool& bFresnel) const;
    ZEL_API bool getBrdfSpecularFresnelVariant(char* sBuffer, int iBufferSize) const;
    ZEL_API bool getBrdfSheenModelType(char* sBuffer, int iBufferSize) const;
    ZEL_API bool getBrdfSheenModelVariant(char* sBuffer, int iBufferSize) const;
    ZEL_API bool getBrdfEnergyCompensationVariant(char* sBuffer, int iBufferSize) const;
    ZEL_API bool getBtfRepresentationType(char* sBuffer, int iBufferSize) const;
    ZEL_API bool getBtfRepresentationVariant(char* sBuffer, int iBufferSize) const;
    ZEL_API bool getClearCoatTransmissionModelType(char* sBuffer, int iBufferSize) const;
    ZEL_API bool getClearCoatTransmissionModelVariant(char* sBuffer, int iBufferSize) const;
    ZEL_API bool getTransmissionModelType(char* sBuffer, int iBufferSize) const;
    ZEL_API bool getTransmissionModelVariant(char* sBuffer, int iBufferSize) const;

    /// The named combination of models, after conversions, and which version of it the material needs.
    ZEL_API bool getRepresentationCompatibilityProfile(char* sBuffer, int iBufferSize, int& iVersion) const;
    ZEL_API bool getClearCoatCompatibilityProfile(char* sBuffer, int iBufferSize, int& iVersion) const;

    // Properties are numbers beside the textures, ordered by their names. A name that doesn't fit its buffer
    // is cut. An index that none has is answered with false or 0.

    ZEL_API int getNumProperties() const;
    ZEL_API bool getPropertyName(int iPropertyIndex, char* sBuffer, int iBufferSize) const;
    /// 2: an int, 3: a list of ints, 4: a float, 5: a list of floats.
    ZEL_API int getPropertyType(int iPropertyIndex) const;
    /// In bytes.
    ZEL_API int getPropertySize(int iPropertyIndex) const;
    /// The same as getPropertySize.
    ZEL_API int getPropertyLen(int iPropertyIndex) const;
    ZEL_API int getPropertyNumElems(int iPropertyIndex) const;
    /// Copies the whole value, or nothing into a buffer that is too small. `iReserved` isn't used.
    ZEL_API bool getProperty(int iPropertyIndex, void* pBuffer, int iReserved, int iBufferSize) const;

    // Textures. An index or mip level that there isn't is answered with false or 0. shading.h tells
    // which files have the code with which a shader makes a reflectance of them. These say what each means.

    ZEL_API int getNumTextures() const;
    /// A name that doesn't fit its buffer is cut.
    ZEL_API bool getTextureName(int iTextureIndex, char* sBuffer, int iBufferSize) const;
    /// How to read the texture, by OpenGL's numbers. The slices of a texture array are layers and no third
    /// dimension. Many textures lack mip levels that their filter needs: OpenGL reads black unless the host
    /// makes these, or sets GL_TEXTURE_MAX_LEVEL to the last one that there is.
    ZEL_API bool getTextureParams(int iTextureIndex, int& iMinFilter, int& iMagFilter, int& iWrapS,
                                  int& iWrapT, int& iWrapR, bool& bTextureArray) const;
    ZEL_API int getTextureNumMipLevels(int iTextureIndex) const;
    /// `iDataType` is that of the stored values: 0 half floats, 4 floats, 6 bytes that stand for 0 to 1. A
    /// grey colour may have a single channel.
    ZEL_API bool getTextureSize(int iTextureIndex, int iMipLevel, int& iWidth, int& iHeight, int& iDepth,
                                int& iChannels, int& iDataType) const;
    /// False for a texture without a size.
    ZEL_API bool getTextureSizeMM(int iTextureIndex, float& fWidth, float& fHeight) const;
    /// Writes width x height x depth x channels values of the data type that the host wants: channels vary
    /// fastest, then columns, then rows.
    ZEL_API bool getTextureData(int iTextureIndex, int iMipLevel, int iDataType, void* pBuffer) const;
    /// The matrix from a texture's values to the wavelengths of a spectral decoder: a row for each value, a
    /// column for each wavelength, or the other way with `bTransposed`. False for textures that hold the
    /// wavelengths themselves.
    ZEL_API bool getTextureDataToSpectralTransform(int iTextureIndex, float* pOutMatrix,
                                                   int iNumMatrixEntries, bool bTransposed) const;

    TextureDecoder(const TextureDecoder&) = delete;
    TextureDecoder& operator=(const TextureDecoder&) = delete;

private:
    friend struct LoadedTextureDecoder;
    TextureDecoder() = default;
    ~TextureDecoder() = default;
};

} // namespace zel::decoding::v1_9
