#pragma once

#include <zel/decoding/api.h>
#include <zel/decoding/handles.h>

namespace zel::decoding::v1_9 {

/// The matrix that turns colours of `sSourceColorSpace`, such as "sRGB,E", into spectra that suit the
/// material. Writes the weights of the first channel for all wavelengths, then those of the second and of the
/// third, or, with `bTransposed`, the three weights of each wavelength in turn: three floats a wavelength in
/// any case. Wavelengths are in nanometres, at least two. False when there is no such matrix.
ZEL_API bool zelGetSpectralizationTrafo(ZelRepresentationHandle* hZelRepresentation,
                                        const char* sSourceColorSpace, const float* pfTargetWavelengths,
                                        int iNumTargetWavelengths, float* pOutMatrix, bool bTransposed);

} // namespace zel::decoding::v1_9
