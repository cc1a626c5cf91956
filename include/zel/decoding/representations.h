#pragma once

#include <zel/decoding/api.h>
#include <zel/decoding/handles.h>

namespace zel::decoding::v1_9 {

// A material may be described by several representations: a simple one for real-time rendering, say, and one
// that needs a newer library. What there is none of is 0, false or null, and so is a representation of a
// class that the library doesn't know, although it counts.

ZEL_API int zelGetNumberOfRepresentations(ZelMaterialHandle* hZelMaterial);
ZEL_API int zelGetNumberOfRepresentations(ZelFileHandle* hZelFile, const char* sMaterialID);
ZEL_API ZelRepresentationHandle* zelGetRepresentation(ZelMaterialHandle* hZelMaterial,
                                                      int iRepresentationIndex);
ZEL_API ZelRepresentationHandle* zelGetRepresentation(ZelFileHandle* hZelFile, const char* sMaterialID,
                                                      int iRepresentationIndex);

/// The representation that the material prefers among those whose format version the library reads.
ZEL_API ZelRepresentationHandle* zelGetBestSDKSupportedRepresentation(ZelMaterialHandle* hZelMaterial);
ZEL_API ZelRepresentationHandle* zelGetPreferredRepresentation(ZelMaterialHandle* hZelMaterial);
/// Without an ID as below.
ZEL_API ZelRepresentationHandle* zelGetPreferredRepresentation(ZelFileHandle* hZelFile,
                                                               const char* sMaterialID);
/// Of the file's default material, or else of the first material that has one.
ZEL_API ZelRepresentationHandle* zelGetPreferredRepresentation(ZelFileHandle* hZelFile);

/// Layers are representations too. They are counted from the topmost coat down to the base layer.
ZEL_API int zelGetNumberOfRepresentationLayers(ZelRepresentationHandle* hZelRepresentation);
ZEL_API ZelRepresentationHandle* zelGetRepresentationLayer(ZelRepresentationHandle* hZelRepresentation,
                                                           int iLayerIndex);

/// The format version of the representation, or the lowest one that can hold it when the file doesn't say.
ZEL_API bool zelGetRepresentationVersion(ZelRepresentationHandle* hZelRepresentation, int& iMajor,
                                         int& iMinor, int& iRevision);
ZEL_API void zelGetHighestSupportedRepresentationVersion(int& iMajor, int& iMinor, int& iRevision);

// Whether the library can use a representation as a whole. For a model in it the answers mean nothing.

/// Whether its format version is one that the library reads.
ZEL_API bool zelIsRepresentationSupported(ZelRepresentationHandle* hZelRepresentation);
/// Whether there is a decoder for it as it is stored.
ZEL_API bool zelIsRepresentationSupportedByCPUDecoder(ZelRepresentationHandle* hZelRepresentation);
ZEL_API bool zelIsRepresentationSupportedByTextureDecoder(ZelRepresentationHandle* hZelRepresentation);

// What a representation is. A text must fit the buffer's `iBufferSize` bytes with its terminating zero:
// otherwise the result is false.

/// Such as "SVBRDF" or "CarPaint2".
ZEL_API bool zelGetRepresentationClass(ZelRepresentationHandle* hZelRepresentation, char* sBuffer,
                                       int iBufferSize);
/// The name of the class of the stored node.
ZEL_API bool zelGetRepresentationTypeKey(ZelRepresentationHandle* hZelRepresentation, char* sBuffer,
                                         int iBufferSize);
/// Only factorized BTFs have one.
ZEL_API bool zelGetRepresentationVariant(ZelRepresentationHandle* hZelRepresentation, char* sBuffer,
                                         int iBufferSize);
/// For people, such as "Svbrdf [GGX]"; many have an empty one. Answers the bytes that the text needs, as
/// file.h says.
ZEL_API int zelGetRepresentationDescriptionText(ZelRepresentationHandle* hZelRepresentation, wchar_t* sBuffer,
                                                int iBufferSize);
/// Only of a representation as a whole: a model in it answers false.
ZEL_API bool zelGetRepresentationIsSpectral(ZelRepresentationHandle* hZelRepresentation);
/// The wavelengths in nanometres that all spectral data of the representation cover, evenly spaced.
ZEL_API bool zelGetRepresentationWavelengthRange(ZelRepresentationHandle* hZelRepresentation, float& fMinimum,
                                                 float& fMaximum, int& iNumWavelengths);

// The reflectance models of which a representation is made. A layered one has none itself: ask its layers.

ZEL_API ZelRepresentationHandle*
zelGetCarPaintFlakesBtfRepresentation(ZelRepresentationHandle* hZelRepresentation);
ZEL_API ZelRepresentationHandle*
zelGetCarPaintTabulatedBrdfRepresentation(ZelRepresentationHandle* hZelRepresentation);
ZEL_API ZelRepresentationHandle*
zelGetSvbrdfDiffuseModelRepresentation(ZelRepresentationHandle* hZelRepresentation);
ZEL_API ZelRepresentationHandle*
zelGetSvbrdfSpecularModelRepresentation(ZelRepresentationHandle* hZelRepresentation);
ZEL_API ZelRepresentationHandle*
zelGetSvbrdfSheenModelRepresentation(ZelRepresentationHandle* hZelRepresentation);
ZEL_API ZelRepresentationHandle*
zelGetSvbrdfSheenCompensationModelRepresentation(ZelRepresentationHandle* hZelRepresentation);
ZEL_API ZelRepresentationHandle*
zelGetSvbsdfTransmissionModelRepresentation(ZelRepresentationHandle* hZelRepresentation);
ZEL_API ZelRepresentationHandle*
zelGetEPSvbrdfDiffuseCompensationModelRepresentation(ZelRepresentationHandle* hZelRepresentation);
ZEL_API ZelRepresentationHandle*
zelGetEPSvbrdfSpecularCompensationModelRepresentation(ZelRepresentationHandle* hZelRepresentation);

// Which form of its formula a model uses. These take a model, as the functions above answer it.

/// A null buffer of size 0 asks only for the two flags.
ZEL_API bool zelGetSvbrdfSpecularModelVariant(ZelRepresentationHandle* hSpecularModel, char* sBuffer,
                                              int iBufferSize, bool& bAnisotropic, bool& bFresnel);
/// False for a model without a Fresnel term.
ZEL_API bool zelGetSvbrdfSpecularFresnelVariant(ZelRepresentationHandle* hSpecularModel, char* sBuffer,
                                                int iBufferSize);
ZEL_API bool zelGetSvbrdfSheenModelVariant(ZelRepresentationHandle* hSheenModel, char* sBuffer,
                                           int iBufferSize);
ZEL_API bool zelGetSvbsdfTransmissionModelVariant(ZelRepresentationHandle* hTransmissionModel, char* sBuffer,
                                                  int iBufferSize);
ZEL_API bool zelGetEPSvbrdfCompensationModelVariant(ZelRepresentationHandle* hCompensationModel,
                                                    char* sBuffer, int iBufferSize);

} // namespace zel::decoding::v1_9
