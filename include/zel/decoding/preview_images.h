#pragma once

#include <zel/decoding/api.h>
#include <zel/decoding/handles.h>

namespace zel::decoding::v1_9 {

// A representation may carry small renderings of the material. Images are rows of pixels whose channels lie
// together, as 32-bit floats. Texture origins: 0 for a first row at the top left, 1 at the bottom left.

ZEL_API int zelGetNumPreviewImages(ZelRepresentationHandle* hZelRepresentation);
/// Answers the bytes that the name needs with its terminator; 0 when there is no such image.
ZEL_API int zelGetPreviewImageName(ZelRepresentationHandle* hZelRepresentation, int iImageIdx, char* sBuffer,
                                   int iBufferSize);
/// Images have 3 channels, or 4 with an alpha.
ZEL_API bool zelGetPreviewImageInfo(ZelRepresentationHandle* hZelRepresentation, int iImageIdx, int& iWidth,
                                    int& iHeight, int& iChannels, float& fWidthMM, float& fHeightMM);

/// The image in a colour space such as "sRGB,E". `pImage` holds as many values as the image has.
ZEL_API bool zelGetPreviewImage(ZelRepresentationHandle* hZelRepresentation, int iImageIdx,
                                const char* sTargetColorSpace, float* pImage, int iTextureOrigin);
/// The same with 3 or 4 channels as the host wants: without an alpha, what lets light through shows a
/// checkerboard. The width and the height must be those of the image.
ZEL_API bool zelGetPreviewImage(ZelRepresentationHandle* hZelRepresentation, int iImageIdx,
                                const char* sTargetColorSpace, float* pImage, int iWidth, int iHeight,
                                int iChannels, int iTextureOrigin);

/// Stores an image under a name, by default "default", in place of the one that has it. The file must be open
/// for writing. Answers how many images there are now, all of them safe on the disk, or -1.
ZEL_API int zelStorePreviewImage(ZelRepresentationHandle* hZelRepresentation, const float* pImage, int iWidth,
                                 int iHeight, int iChannels, float fWidthMM, float fHeightMM,
                                 const char* sSourceColorSpace, int iTextureOrigin, const char* sName);

} // namespace zel::decoding::v1_9
