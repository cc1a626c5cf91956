/*
 * Pins the vocabulary of representation parameters: the key, file suffix, resource name, channel
 * layout and defaults that belong to each tested number. A second test turns the relation round
 * and collects the parameters of each representation kind, to show that together the kinds cover
 * the parameters without gap or overlap. The last test fills textures with defaults, where the
 * value can depend on the channel as well as on the parameter.
 */
#include <gtest/gtest.h>

#include "nodes/parameter_vocabulary.h"

namespace zel::nodes {
namespace {

using Parameter = RepresentationParameter;
using Layout = std::vector<std::wstring>;

TEST(ParameterVocabulary, NamesAndDefaultsByNumber)
{
    // Rows by the numbers that files and hosts use, so that an enumerator out of place shows.
    const struct
    {
        uint32_t number;
        // Neither key nor suffix identifies a parameter: 26, 34 and 36 all expect "Height" and
        // "_h", and only the resource name tells 26 from 36.
        std::string_view key, fileSuffix, resourceName;
        // 0 is expected for known parameters such as 5 as well as for numbers without a parameter,
        // so a count of 0 does not show that a number is unknown.
        uint32_t numValues;
        Layout layout;
        // The defaults for the flag false and true in the calls below. They can differ in both
        // directions: 5 goes from 0.5 to 0, and 13 from 0 to 1.
        float value, valueInCoat;
    } cases[] = {
        {0, "Color", "_d", "DiffuseModel/Color", 3, {L"V", L"U", L"R,G,B"}, 0, 0},
        {5, "Lobes", "_r", "SpecularModel/Lobes", 0, {L"V", L"U", L"Params"}, 0.5f, 0},
        {7, "AnisoRotation", "_ar", "SpecularModel/AnisotropicRotation", 1, {L"V", L"U", L"Angle"}, 0, 0},
        {8,
         "DiffuseRoughnessThreshold",
         "_diffrough",
         "SpecularModel/DiffuseRoughnessThreshold",
         1,
         {L"V", L"U", L"Params"},
         0.3f,
         0.3f},
        {9, "IOR", "_sior", "SpecularModel/IOR", 1, {L"V", L"U", L"IOR"}, 1, 1},
        {12, "Normal", "_shn", "SheenModel/Normal", 3, {L"V", L"U", L"X,Y,Z"}, 0, 0},
        {13, "Color", "_t", "TransmissionModel/Color", 3, {L"V", L"U", L"R,G,B"}, 0, 1},
        {15, "Lobes", "_tr", "TransmissionModel/Lobes", 1, {L"V", L"U", L"Params"}, 0.5f, 0},
        {16, "SpecularColor", "_ts", "TransmissionModel/SpecularColor", 3, {L"V", L"U", L"R,G,B"}, 1, 1},
        {18, "Fresnel", "_tf", "TransmissionModel/Fresnel", 0, {L"V", L"U", L"Params"}, 1, 1},
        {21, "Data", "_tabbrdf", "TabulatedBrdf/Color", 3, {L"ThetaH", L"ThetaD", L"R,G,B"}, 0, 0},
        {25, "Alpha", "_a", "TransparencyFilter/Alpha", 1, {L"V", L"U", L"Alpha"}, 1, 1},
        {26, "Height", "_h", "DisplacementFilter/Height", 1, {L"V", L"U", L"Height"}, 0, 0},
        {30, "IOR", "_vior", "Volumetric/IOR", 1, {L"V", L"U", L"IOR"}, 1, 1},
        {31,
         "SynthLUT",
         "_synthlut",
         "DecorrelatedFullMatrixFactorization/SynthLUT",
         1,
         {L"V", L"U", L"Index"},
         0,
         0},
        {32, "Lobes", "_r", "SpecularModel/GaussianLobes", 0, {L"Angles", L"V", L"U", L"Params"}, 0.5f, 0.5f},
        {34, "Height", "_h", "Svbrdf/Height", 1, {L"V", L"U", L"Height"}, 1, 1},
        {36, "Height", "_h", "DiffuseModel/Height", 1, {L"V", L"U", L"Height"}, 0, 0},
        {37, "", "_unknown", "", 0, {L"V", L"U", L"Params"}, 0, 0},
        {0xFFFFFFFF, "", "_unknown", "", 0, {L"V", L"U", L"Params"}, 0, 0},
    };
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.number);
        // The cast also lets numbers without a parameter through, 37 and 0xFFFFFFFF, for which the
        // functions must return the fallbacks of the last two rows.
        const auto parameter = static_cast<Parameter>(expected.number);
        EXPECT_EQ(getParameterKey(parameter), expected.key);
        EXPECT_EQ(getParameterFileSuffix(parameter), expected.fileSuffix);
        EXPECT_EQ(makeResourceNodeName(parameter), expected.resourceName);
        EXPECT_EQ(parameterChannelCount(parameter), expected.numValues);
        EXPECT_EQ(getParameterChannelLayout(parameter), expected.layout);
        EXPECT_EQ(getDefaultParameterValue(parameter, false), expected.value);
        EXPECT_EQ(getDefaultParameterValue(parameter, true), expected.valueInCoat);
    }
}

TEST(ParameterVocabulary, EveryParameterHasOneKind)
{
    // One counter for each number below None. A kind that listed None or a greater number would
    // make the loop write past the end.
    std::vector<int> holders(static_cast<size_t>(Parameter::None));
    for (int kind = 0; kind <= 23; ++kind)
        for (const Parameter parameter :
             getRepresentationKindParameters(static_cast<RepresentationKind>(kind)))
            ++holders[static_cast<size_t>(parameter)];
    // Comparing with a vector of ones catches both errors at once: a parameter that no kind lists
    // leaves a 0, and one listed twice leaves a 2.
    EXPECT_EQ(holders, std::vector<int>(holders.size(), 1));

    // The vectors are compared element by element, so the order of the parameters within a kind is
    // fixed here too.
    EXPECT_EQ(getRepresentationKindParameters(RepresentationKind::SpecularModel),
              (std::vector{Parameter::SpecularColor, Parameter::SpecularAmount, Parameter::SpecularNormal,
                           Parameter::SpecularLobes, Parameter::SpecularFresnel, Parameter::SpecularIor,
                           Parameter::AnisotropicRotation, Parameter::DiffuseRoughnessThreshold,
                           Parameter::SpecularHeight, Parameter::GaussianLobes}));
    EXPECT_EQ(getRepresentationKindDisplayName(static_cast<RepresentationKind>(22)), "Sheen Model");
    // Kind 22 is the last with a name. The numbers on either side of the range, 23 and -1, must
    // give an empty name.
    EXPECT_EQ(getRepresentationKindDisplayName(static_cast<RepresentationKind>(23)), "");
    EXPECT_EQ(getRepresentationKindDisplayName(static_cast<RepresentationKind>(-1)), "");
}

TEST(ParameterVocabulary, DefaultTexturesPointNormalsUp)
{
    const struct
    {
        Parameter parameter;
        uint64_t channels;
        std::vector<float> texel;
    } cases[] = {
        {Parameter::ClearCoatNormal, 3, {0, 0, 1}},
        {Parameter::ClearCoatNormal, 1, {0}},
        {Parameter::TransmissionColor, 3, {1, 1, 1}},
    };
    for (const auto& [parameter, channels, texel] : cases) {
        base::Texture<float> texture;
        // With the flag true, TransmissionColor fills with 1, as the table above expects of
        // "TransmissionModel/Color", which is 0 without the flag.
        makeDefaultParameterTexture(parameter, true, texture, {2, 1, 2, channels});
        // This has to stop the test on a mismatch: the loop below ends only when it meets dataEnd
        // exactly, and a float count that is no multiple of channels would carry it past.
        ASSERT_EQ(texture.extents(), (base::ImageExtents{2, 1, 2, channels}));
        // Steps over one texel at a time, 2 * 1 * 2 = 4 in each case. With three channels a normal
        // is (0, 0, 1), but with one channel it is just 0.
        for (const float* values = texture.data(); values != texture.dataEnd(); values += channels)
            EXPECT_EQ(std::vector(values, values + channels), texel) << getParameterFileSuffix(parameter);
    }
}

} // namespace
} // namespace zel::nodes
