#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/enumerations.h"
#include "base/image.h"
#include "base/representation_parameter.h"

namespace zel::nodes {

using base::parameterChannelCount;
using base::RepresentationParameter;

/// The kind of a representation node. Several classes may share one.
enum class RepresentationKind : int32_t {
    CarPaint,
    Svbrdf,
    Layered,
    DiffuseModel,
    SpecularModel,
    TransmissionModel,
    TabulatedBrdf,
    FlakesBtf,
    ClearCoatFilter,
    TransparencyFilter,
    DisplacementFilter,
    AdditionOperator,
    MultiplicationOperator,
    SubtractionOperator,
    DivisionOperator,
    LayeringOperator,
    Volumetric,
    FullMatrixFactorization,
    PerViewFactorization,
    DiffuseCompensationModel,
    SpecularCompensationModel,
    SheenCompensationModel,
    SheenModel,
    Other
};

/// The name under which a representation's resources hold the parameter. Parameters of different kinds share
/// names; so do the two kinds of specular lobes.
std::string_view getParameterKey(RepresentationParameter parameter);
/// Ends the name of a parameter's texture that has no name of its own.
std::string_view getParameterFileSuffix(RepresentationParameter parameter);
std::string_view getParameterDisplayText(RepresentationParameter parameter);

/// Empty for parameters that are plain numbers.
base::TextureChannel textureChannelOfParameter(RepresentationParameter parameter);

/// The names of a stored texture's axes, slowest first: "V" for rows, "U" for columns, and one that lists the
/// channels.
std::vector<std::wstring> getTextureChannelLayout(base::TextureChannel channel);
/// The same by parameter. Tabulated data and Gaussian lobes have axes of their own.
std::vector<std::wstring> getParameterChannelLayout(RepresentationParameter parameter);

/// What a missing parameter counts as. `inCoat`: it belongs to a layer over the base one.
float getDefaultParameterValue(RepresentationParameter parameter, bool inCoat);
/// Sizes `texture` and fills it with the default value, or for three-channel normals with (0, 0, 1).
void makeDefaultParameterTexture(RepresentationParameter parameter, bool inCoat,
                                 base::Texture<float>& texture, const base::ImageExtents& extents);
/// Gives every texel the values, one a channel.
void fillImageWithPixel(base::Texture<float>& texture, std::span<const float> values);

/// The parameters that a representation of that kind carries.
std::vector<RepresentationParameter> getRepresentationKindParameters(RepresentationKind kind);
std::string_view getRepresentationKindDisplayName(RepresentationKind kind);

/// Where a new resource of the parameter is stored, such as "SpecularModel/Color".
std::string makeResourceNodeName(RepresentationParameter parameter);

} // namespace zel::nodes
