/*
 * Answers what a representation parameter is called, how its texture is laid out and what it holds
 * by default, mostly from the one table kParameters. rowOf finds the row and the getters return a
 * column of it. The order of the rows matters: parameters are listed in it, and the last row
 * stands for whatever isn't found. The names of kinds are in a second table, indexed by the value
 * of the kind, and makeResourceNodeName joins texts of both.
 */
#include "nodes/parameter_vocabulary.h"

#include <algorithm>
#include <iterator>

namespace zel::nodes {
namespace {

using Parameter = RepresentationParameter;
using Kind = RepresentationKind;
using Channel = base::TextureChannelWords;
using base::kDefaultLobeParameter;

constexpr int kNoChannel = -1;

struct ParameterRow
{
    Parameter parameter;
    Kind holder;
    // Neither key nor suffix identifies a parameter. "_h" belongs to four heights, and
    // SpecularLobes and GaussianLobes share both "Lobes" and "_r" within one kind.
    std::string_view key, fileSuffix, displayText;
    int textureChannel;
    float defaultValue;
    // Takes the value of the column before it unless a row says otherwise. Three rows do:
    // TransmissionColor is 0 alone but 1 in a coat, and the lobes of specular and transmission
    // models become 0 there.
    float defaultInCoat = defaultValue;
};

// Each kind lists its parameters in the order of these rows.
// clang-format off
constexpr ParameterRow kParameters[] = {
    {Parameter::SvbrdfAlpha, Kind::Svbrdf, "Alpha", "_a", "Alpha", Channel::Alpha, 1},
    {Parameter::SvbrdfHeight, Kind::Svbrdf, "Height", "_h", "Height", Channel::Height, 1},

    {Parameter::DiffuseColor, Kind::DiffuseModel, "Color", "_d", "Color", Channel::Color, 0},
    {Parameter::DiffuseNormal, Kind::DiffuseModel, "Normal", "_n", "Normal", Channel::Normal, 0},
    {Parameter::DiffuseHeight, Kind::DiffuseModel, "Height", "_h", "Height", Channel::Height, 0},

    {Parameter::SpecularColor, Kind::SpecularModel, "Color", "_s", "Color", Channel::Color, 1},
    {Parameter::SpecularAmount, Kind::SpecularModel, "SpecularAmount", "_sa", "Specular Amount", Channel::SpecularAmount, 1},
    {Parameter::SpecularNormal, Kind::SpecularModel, "Normal", "_sn", "Normal", Channel::Normal, 0},
    {Parameter::SpecularLobes, Kind::SpecularModel, "Lobes", "_r", "Lobes", Channel::Lobe, kDefaultLobeParameter, 0},
    {Parameter::SpecularFresnel, Kind::SpecularModel, "Fresnel", "_f", "Fresnel", Channel::Fresnel, 1},
    {Parameter::SpecularIor, Kind::SpecularModel, "IOR", "_sior", "IOR", Channel::Ior, 1},
    {Parameter::AnisotropicRotation, Kind::SpecularModel, "AnisoRotation", "_ar", "Anisotropic Rotation", Channel::AnisoRotation, 0},
    {Parameter::DiffuseRoughnessThreshold, Kind::SpecularModel, "DiffuseRoughnessThreshold", "_diffrough", "Diffuse Roughness Threshold", kNoChannel, 0.3f},
    {Parameter::SpecularHeight, Kind::SpecularModel, "Height", "_h", "Height", Channel::Height, 1},
    {Parameter::GaussianLobes, Kind::SpecularModel, "Lobes", "_r", "Gaussian Lobes", Channel::Lobe, kDefaultLobeParameter},

    {Parameter::TransmissionColor, Kind::TransmissionModel, "Color", "_t", "Color", Channel::Color, 0, 1},
    {Parameter::TransmissionNormal, Kind::TransmissionModel, "Normal", "_tn", "Normal", Channel::Normal, 0},
    {Parameter::TransmissionLobes, Kind::TransmissionModel, "Lobes", "_tr", "Lobes", Channel::Lobe, kDefaultLobeParameter, 0},
    {Parameter::TransmissionSpecularColor, Kind::TransmissionModel, "SpecularColor", "_ts", "Specular Color", Channel::Color, 1},
    {Parameter::TransmissionSpecularAmount, Kind::TransmissionModel, "SpecularAmount", "_tsa", "Specular Amount", Channel::SpecularAmount, 1},
    {Parameter::TransmissionFresnel, Kind::TransmissionModel, "Fresnel", "_tf", "Fresnel", Channel::Fresnel, 1},
    {Parameter::TransmissionIor, Kind::TransmissionModel, "IOR", "_tior", "IOR", Channel::Ior, 1},
    {Parameter::InternalReflectionAmount, Kind::TransmissionModel, "InternalReflectionAmount", "_ir", "Internal Reflection Amount", kNoChannel, 0},

    {Parameter::TabulatedBrdf, Kind::TabulatedBrdf, "Data", "_tabbrdf", "Color", Channel::Color, 0},
    {Parameter::FlakesBtf, Kind::FlakesBtf, "Data", "_flakes", "Color", Channel::Color, 0},
    {Parameter::ClearCoatNormal, Kind::ClearCoatFilter, "Normal", "_ccn", "Normal", Channel::Normal, 0},
    {Parameter::ClearCoatIor, Kind::ClearCoatFilter, "IOR", "_ccior", "IOR", Channel::Ior, 1},
    {Parameter::TransparencyAlpha, Kind::TransparencyFilter, "Alpha", "_a", "Alpha", Channel::Alpha, 1},
    {Parameter::DisplacementHeight, Kind::DisplacementFilter, "Height", "_h", "Height", Channel::Height, 0},

    {Parameter::Absorption, Kind::Volumetric, "SigmaA", "_sigmaa", "SigmaA", Channel::Color, 0},
    {Parameter::Scattering, Kind::Volumetric, "SigmaS", "_sigmas", "SigmaS", Channel::Color, 0},
    {Parameter::PhaseFunctionAsymmetry, Kind::Volumetric, "PhaseFuncG", "_g", "PhaseFuncG", kNoChannel, 0},
    {Parameter::VolumeIor, Kind::Volumetric, "IOR", "_vior", "IOR", Channel::Ior, 1},
    {Parameter::SynthesisLut, Kind::FullMatrixFactorization, "SynthLUT", "_synthlut", "SynthLUT", kNoChannel, 0},

    {Parameter::SheenColor, Kind::SheenModel, "Color", "_shc", "Color", Channel::Color, 0},
    {Parameter::SheenLobes, Kind::SheenModel, "Lobes", "_shr", "Lobes", Channel::Lobe, kDefaultLobeParameter},
    {Parameter::SheenNormal, Kind::SheenModel, "Normal", "_shn", "Normal", Channel::Normal, 0},

    {Parameter::None, Kind::Other, "", "_unknown", "", kNoChannel, 0},
};
// clang-format on
static_assert(std::size(kParameters) == static_cast<size_t>(Parameter::None) + 1,
              "a new parameter has to have a row");

// The value of a kind is the index, so the names have to keep the order of the enumeration. The
// assertion below notices a missing name but not two that are swapped.
constexpr std::string_view kKindDisplayNames[] = {
    "Car Paint",
    "Svbrdf",
    "Layered",
    "Diffuse Model",
    "Specular Model",
    "Transmission Model",
    "Tabulated Brdf",
    "Flakes Btf",
    "Clear Coat Filter",
    "Transparency Filter",
    "Displacement Filter",
    "Addition Operator",
    "Multiplication Operator",
    "Subtraction Operator",
    "Division Operator",
    "Layering Operator",
    "Volumetric",
    "Decorrelated Full Matrix Factorization",
    "Decorrelated Per View Factorization",
    "Diffuse Energy Compensation Model",
    "Specular Energy Compensation Model",
    "Sheen Energy Compensation Model",
    "Sheen Model",
};
// Other has to stay directly behind the named kinds, as it marks the end of the table.
static_assert(std::size(kKindDisplayNames) == static_cast<size_t>(Kind::Other));

const ParameterRow& rowOf(Parameter parameter)
{
    const auto row = std::ranges::find(kParameters, parameter, &ParameterRow::parameter);
    // Without a match the iterator is at the end, and the one before it is the row of None. That
    // row must therefore stay last, with new ones above it. The reference points into a constant
    // table, so the views that the getters return stay valid.
    return row != std::end(kParameters) ? *row : *std::prev(row);
}

std::string withoutSpaces(std::string_view text)
{
    std::string result(text);
    std::erase(result, ' ');
    return result;
}

} // namespace

std::string_view getParameterKey(Parameter parameter)
{
    return rowOf(parameter).key;
}

std::string_view getParameterFileSuffix(Parameter parameter)
{
    return rowOf(parameter).fileSuffix;
}

std::string_view getParameterDisplayText(Parameter parameter)
{
    return rowOf(parameter).displayText;
}

base::TextureChannel textureChannelOfParameter(Parameter parameter)
{
    // Rows without a channel pass kNoChannel on to fromValue, so callers have to expect an answer
    // that is none of the named channels.
    return base::TextureChannel::fromValue(rowOf(parameter).textureChannel);
}

std::vector<std::wstring> getTextureChannelLayout(base::TextureChannel channel)
{
    // The value of the channel is the index, so the entries follow the order of
    // TextureChannelWords, and a new word needs its entry before the last one. Each entry names a
    // whole axis: the components share one string, separated by commas.
    constexpr const wchar_t* kChannelAxes[] = {
        L"R,G,B",  L"X,Y,Z",       L"Params", L"Height", L"Alpha", L"Angle",
        L"Params", L"R,G,B,Alpha", L"IOR",    L"Params", L"Params"}; // the last for every other channel
    static_assert(std::size(kChannelAxes) == base::TextureChannel::count + 1);
    return {L"V", L"U", kChannelAxes[channel.value()]};
}

std::vector<std::wstring> getParameterChannelLayout(Parameter parameter)
{
    // These don't have the usual axes V, U and channel. Going by its channel, TabulatedBrdf would
    // count as a colour image and GaussianLobes would lose the axis of angles, so both have to be
    // caught before the default.
    switch (parameter) {
    case Parameter::TabulatedBrdf:
        return {L"ThetaH", L"ThetaD", L"R,G,B"};
    case Parameter::SynthesisLut:
        return {L"V", L"U", L"Index"};
    case Parameter::GaussianLobes:
        return {L"Angles", L"V", L"U", L"Params"};
    default:
        return getTextureChannelLayout(textureChannelOfParameter(parameter));
    }
}

float getDefaultParameterValue(Parameter parameter, bool inCoat)
{
    const ParameterRow& row = rowOf(parameter);
    return inCoat ? row.defaultInCoat : row.defaultValue;
}

void makeDefaultParameterTexture(Parameter parameter, bool inCoat, base::Texture<float>& texture,
                                 const base::ImageExtents& extents)
{
    // Comes first because the number of channels and the range to fill are those of the resized
    // texture.
    texture.setSize(extents);
    // A normal can't use the single default of its row, since 0 in all three channels has no
    // direction. Each texel gets (0, 0, 1) instead. With any other number of channels the texture
    // is filled with the plain 0.
    if (textureChannelOfParameter(parameter) == base::TextureChannel::Normal && texture.channels() == 3)
        fillImageWithPixel(texture, {{0, 0, 1}});
    else
        std::fill(texture.data(), texture.dataEnd(), getDefaultParameterValue(parameter, inCoat));
}

// Needs at least as many values as the texture has channels, since that many are copied without a
// check. Further values are ignored.
void fillImageWithPixel(base::Texture<float>& texture, std::span<const float> values)
{
    // Channels of a texel lie side by side, so a step of channels() leads to the next texel and
    // ends exactly at dataEnd().
    for (float* texel = texture.data(); texel != texture.dataEnd(); texel += texture.channels())
        std::copy_n(values.begin(), texture.channels(), texel);
}

// For specular models the list has both SpecularLobes and GaussianLobes, so a caller that goes by
// keys meets "Lobes" twice. Other gives an empty list, because its only row is that of None.
std::vector<Parameter> getRepresentationKindParameters(Kind kind)
{
    std::vector<Parameter> parameters;
    for (const ParameterRow& row : kParameters)
        if (row.holder == kind && row.parameter != Parameter::None)
            parameters.push_back(row.parameter);
    return parameters;
}

std::string_view getRepresentationKindDisplayName(Kind kind)
{
    const auto index = static_cast<uint32_t>(kind);
    // One comparison is enough, as a negative value would turn into a large unsigned one. Other is
    // the first index outside and gets an empty name.
    return index < std::size(kKindDisplayNames) ? kKindDisplayNames[index] : std::string_view();
}

std::string makeResourceNodeName(Parameter parameter)
{
    const ParameterRow& row = rowOf(parameter);
    // Only None has no text. Without this it would be given a name that ends in a bare slash.
    if (row.displayText.empty())
        return {};
    // Built from the displayed texts, not from the key: AnisotropicRotation gives
    // "SpecularModel/AnisotropicRotation", though its key is "AnisoRotation". This keeps
    // "SpecularModel/Lobes" and "SpecularModel/GaussianLobes" apart, and it means that rewording a
    // displayed text also changes the names of nodes.
    return withoutSpaces(getRepresentationKindDisplayName(row.holder)) + "/" + withoutSpaces(row.displayText);
}

} // namespace zel::nodes
