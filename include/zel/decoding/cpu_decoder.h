#pragma once

#include <zel/decoding/api.h>
#include <zel/decoding/handles.h>
#include <zel/decoding/progress.h>

namespace zel::decoding::v1_9 {

/// Tells how a representation reflects light. It holds all that it needs, so its file may be closed, and any
/// number of threads may use it at once.
///
/// A colour has three floats, or one for each wavelength. Directions are unit vectors of three floats that
/// point away from the surface: x along the rows of its textures, y towards their top, z straight up. Texture
/// coordinates are two floats, of which 0 to 1 span the material once; it repeats beyond. v counts from the
/// origin that the decoder was created with: 0 is the top left corner of the textures, 1 the bottom left one.
/// From there, column x of a texture with n columns begins at x / n, and so do rows. Neighbouring texels
/// aren't blended, but for the normals of a car paint's coat. Those of BTFs lie half a texel nearer to the
/// texture origin of their file.
class CPUDecoder
{
public:
    /// `sTargetColorSpace` is such as "sRGB,E" or "XYZ,D65" (decoding.h lists them). Null, with the reason in
    /// the log, when loading fails; where zelIsRepresentationSupportedByCPUDecoder says no, maybe null
    /// without a record.
    ///
    /// Materials that were measured from many directions need tables of these. Where the file lacks them,
    /// they are computed, and stored in it if it is open for writing, so that the next decoder loads faster.
    ZEL_API static CPUDecoder* create(ZelRepresentationHandle* hZelRepresentation,
                                      const char* sTargetColorSpace, int iTextureOrigin,
                                      ProgressCallback pProgressCallback = nullptr,
                                      void* pUserData = nullptr);
    /// The same at wavelengths in nanometres, for representations with spectral data.
    ZEL_API static CPUDecoder* createSpectral(ZelRepresentationHandle* hZelRepresentation,
                                              const float* pfTargetWavelengths, int iNumTargetWavelengths,
                                              int iTextureOrigin,
                                              ProgressCallback pProgressCallback = nullptr,
                                              void* pUserData = nullptr);
    /// Sets the host's pointer to null.
    ZEL_API static void destroy(CPUDecoder** ppDecoder);
    ZEL_API void destroy();

    /// The reflectance for light from `pfLight` that is seen from `pfView`, times the cosine of the light.
    /// `pfAlpha` receives how opaque the material is there, unless it is null. No colour is multiplied by it:
    /// that is up to the host.
    ZEL_API void eval(float* pfColor, float* pfAlpha, const float* pfLight, const float* pfView,
                      const float* pfTexCoord, const void* pPrefetchBuf = nullptr,
                      int iPrefetchBufSize = 0) const;
    /// The light that passes straight through the material.
    ZEL_API void evalDiracTransmission(float* pfColor, const float* pfLight, const float* pfTexCoord,
                                       const void* pPrefetchBuf = nullptr, int iPrefetchBufSize = 0) const;
    /// What a smooth coat reflects like a mirror, which `eval` leaves out, and where to. That may be below
    /// the surface where the coat is tilted, and is (0, 0, 0) without such a coat.
    ZEL_API void evalDiracReflection(float* pfColor, const float* pfLight, float* pfReflected,
                                     const float* pfTexCoord, const void* pPrefetchBuf = nullptr,
                                     int iPrefetchBufSize = 0) const;

    /// Reads the textures once for many pairs of directions. The buffer, aligned for floats and of exactly
    /// getTexelPrefetchBufferSize() bytes, then goes to the functions above.
    ZEL_API void prefetchTexelForEval(const float* pfTexCoord, void* pPrefetchBuf,
                                      int iPrefetchBufSize) const;
    /// 0 for materials that do without the function above.
    ZEL_API int getTexelPrefetchBufferSize() const;

    // Previews show the material from straight above, lit by a lamp over their centre. Their size in
    // millimetres says how much of it; a material without a size fills them once. Rows come top first, or
    // bottom first if the decoder was created with the texture origin 1. Only for three-channel colours.

    /// `iChannels` is 3, or 4 with alpha. With 3, materials that are seen through lie on a checkerboard. With
    /// 4, only those do that light passes straight through, and their alpha is 1.
    ZEL_API void computePreviewImage(float* pImage, int iWidthPixel, int iHeightPixel, int iChannels,
                                     float fWidthMM, float fHeightMM) const;
    /// The same as with 4 channels, but with an image for alpha, which may be null.
    ZEL_API void computePreviewImage(float* pColorImage, float* pAlpha, int iWidthPixel, int iHeightPixel,
                                     float fWidthMM, float fHeightMM) const;
    /// Never draws a checkerboard, so that hosts can lay the material over anything. `pAlpha` has a float a
    /// pixel, `pTransmission` a colour. Either may be null.
    ZEL_API void computePreviewImage(float* pColorImage, float* pAlpha, float* pTransmission, int iWidthPixel,
                                     int iHeightPixel, float fWidthMM, float fHeightMM) const;
    ZEL_API void computePreviewImage(float* pColorImage, float* pAlpha, int iSizePixel, float fSizeMM) const;

    // The size of the largest texture; 0 when there is none.
    ZEL_API int getWidthPixel() const;
    ZEL_API int getHeightPixel() const;
    ZEL_API float getWidthMM() const;
    ZEL_API float getHeightMM() const;

    /// Whether `eval` ever gives an alpha below 1.
    ZEL_API bool hasAlphaTransparency() const;
    ZEL_API bool hasDiracTransmission() const;
    ZEL_API bool hasCoatingWithDiracReflection() const;

    ZEL_API int getTargetTextureOrigin() const;

    CPUDecoder(const CPUDecoder&) = delete;
    CPUDecoder& operator=(const CPUDecoder&) = delete;

private:
    friend struct LoadedCPUDecoder;
    CPUDecoder() = default;
    ~CPUDecoder() = default;
};

} // namespace zel::decoding::v1_9
