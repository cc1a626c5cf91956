#pragma once

#include <cstdint>

namespace zel::base {

/// What a texture or value of a representation means. The numbers are exchanged with the item layer and in
/// messages; every one from `None` on means no parameter.
enum class RepresentationParameter : uint32_t {
    DiffuseColor,
    DiffuseNormal,
    SpecularColor,
    SpecularAmount,
    SpecularNormal,
    SpecularLobes, ///< of every specular model but the Gaussian one
    SpecularFresnel,
    AnisotropicRotation,
    DiffuseRoughnessThreshold,
    SpecularIor,
    SheenColor,
    SheenLobes,
    SheenNormal,
    TransmissionColor,
    TransmissionNormal,
    TransmissionLobes,
    TransmissionSpecularColor,
    TransmissionSpecularAmount,
    TransmissionFresnel,
    TransmissionIor,
    InternalReflectionAmount,
    TabulatedBrdf,
    FlakesBtf,
    ClearCoatNormal,
    ClearCoatIor,
    TransparencyAlpha,
    DisplacementHeight,
    Absorption,
    Scattering,
    PhaseFunctionAsymmetry,
    VolumeIor,
    SynthesisLut,
    GaussianLobes,
    SvbrdfAlpha,
    SvbrdfHeight,
    SpecularHeight,
    DiffuseHeight,
    None
};

/// Values a texel; 0 where the reflectance model decides.
constexpr uint32_t parameterChannelCount(RepresentationParameter parameter)
{
    using enum RepresentationParameter;
    switch (parameter) {
    case DiffuseColor:
    case DiffuseNormal:
    case SpecularColor:
    case SpecularNormal:
    case SheenColor:
    case SheenNormal:
    case TransmissionColor:
    case TransmissionNormal:
    case TransmissionSpecularColor:
    case TabulatedBrdf:
    case FlakesBtf:
    case ClearCoatNormal:
    case Absorption:
    case Scattering:
        return 3;
    case SpecularLobes:
    case SpecularFresnel:
    case TransmissionFresnel:
    case GaussianLobes:
        return 0;
    default:
        return parameter < None ? 1 : 0;
    }
}

/// What lobe parameters count as where a material stores none. In a coat they count as 0.
inline constexpr float kDefaultLobeParameter = 0.5f;

} // namespace zel::base
