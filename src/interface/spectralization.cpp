/*
 * Computes for a representation the matrix between a named three-channel colour space and the
 * wavelengths that a host lists. The arguments are checked first, then both colour specifications
 * are built, and the transform between them is copied to the host's array as plain floats.
 */
#include <zel/decoding/spectralization.h>

#include "interface/frame.h"
#include "interface/handles.h"
#include "measurement/spectralization.h"

namespace zel::decoding::v1_9 {

using namespace interface;

bool zelGetSpectralizationTrafo(ZelRepresentationHandle* hZelRepresentation, const char* sSourceColorSpace,
                                const float* pfTargetWavelengths, int iNumTargetWavelengths,
                                float* pOutMatrix, bool bTransposed)
{
    return guarded("zelGetSpectralizationTrafo", false, [&] {
        auto& representation = requireRepresentation(hZelRepresentation);
        require(sSourceColorSpace, "Invalid value for sSourceColorSpace");
        require(pfTargetWavelengths, "Invalid value for pfTargetWavelengths");
        // One wavelength is refused, and so are zero and negative counts, which the cast to size_t
        // below would turn into huge ones.
        require(iNumTargetWavelengths >= 2, "Invalid value for iNumTargetWavelengths: must be >= 2");
        require(pOutMatrix, "Invalid value for pOutMatrix");
        const auto source = color::parseColorSpaceString(sSourceColorSpace, false);
        require(source.has_value(), "Invalid value for sSourceColorSpace");

        const std::span wavelengths(pfTargetWavelengths, static_cast<size_t>(iNumTargetWavelengths));
        const auto transform = measurement::makeSpectralizationTransform(
            representation, color::makeTrichromaticColorSpec(*source, false, "custom"),
            *color::makeSpectralColorSpec(wavelengths, "spectral"));
        // Without a transform the answer is false and pOutMatrix stays untouched.
        if (!transform)
            return false;
        color::FloatMatrix matrix = transform->getMatrix();
        // The host passes no size for pOutMatrix, which must hold three floats for each
        // wavelength, 93 for 31 of them. This check keeps the copy within that.
        require(matrix.rows() == 3 && matrix.cols() == iNumTargetWavelengths,
                "Internal error: unexpected size of transform matrix");
        // Transposing turns 3 x 31 into 31 x 3, so the number of floats copied stays the same.
        if (bTransposed)
            matrix.transposeInPlace();
        std::copy_n(matrix.data(), matrix.size(), pOutMatrix);
        return true;
    });
}

} // namespace zel::decoding::v1_9
