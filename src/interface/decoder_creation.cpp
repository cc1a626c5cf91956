/*
 * Builds the colour targets that decoders are created for, either from the name of a colour space
 * or from a list of wavelengths.
 */
#include "interface/decoder_creation.h"

#include "color/color_space_string.h"

namespace zel::interface {

color::ColorSpecPointer makeTrichromaticTarget(const char* colorSpace)
{
    const auto definition = color::parseColorSpaceString(colorSpace ? colorSpace : "", false);
    require(definition.has_value(), "Invalid value for sTargetColorSpace");
    return color::makeTrichromaticColorSpec(*definition, false, "custom");
}

color::ColorSpecPointer makeSpectralTarget(const float* wavelengths, int numWavelengths)
{
    // Must come before the cast below, where a negative count would become a huge size_t.
    require(numWavelengths >= 1, "Invalid value for iNumTargetWavelengths");
    require(wavelengths, "Invalid value for pfTargetWavelengths");
    const auto target =
        color::makeSpectralColorSpec({wavelengths, static_cast<size_t>(numWavelengths)}, "spectral");
    require(target->isValid(), "Invalid value for pfTargetWavelengths");
    return target;
}

} // namespace zel::interface
