/*
 * Decodes materials made for each test and compares textures, names, profiles, progress and
 * messages with what is expected. A test describes its material with ZelFileBuilder and
 * MaterialBuilder, gets a decoder from decode() or straight from TextureDecoder, and reads
 * textures by name with findTexture() or all together with readTextures(). The material has to be
 * complete by the time it is decoded. Some tests measure the result against the CPU decoder or
 * against colorimetry instead of stored values. Where messages matter, a CapturedLog is set up
 * before the calls that may write them.
 */
#include <zel/decoding/texture_decoder.h>

#include <array>
#include <bit>
#include <cmath>
#include <limits>
#include <memory>

#include <gtest/gtest.h>
#include <zel/decoding/cpu_decoder.h>

#include "interface/decoded_textures.h"
#include "support/captured_log.h"
#include "support/coated_stack.h"
#include "support/material_builder.h"
#include "support/opened_file.h"
#include "support/stored_representations.h"

namespace zel::interface {
namespace {

using test::CapturedLog;
using test::GroupBuilder;
using test::MaterialBuilder;
using test::OpenedFile;
using test::TestTexture;
using test::ZelFileBuilder;
using Values = std::vector<float>;
using Messages = std::vector<std::string>;

// A diffuse surface reflects its colour divided by pi, which ties the CPU decoder's answers to the
// texture.
constexpr float kPi = 3.14159265f;

// Comparing bits finds a NaN equal to itself, which comparing floats would not, and tells 0 from
// -0.
std::vector<uint32_t> bitsOf(const Values& values)
{
    std::vector<uint32_t> bits;
    for (const float value : values)
        bits.push_back(std::bit_cast<uint32_t>(value));
    return bits;
}

/// The primaries above white and a texel that holds anything.
const Values kTopRow = {1, 0, 0, /**/ 0, 1, 0, /**/ 0, 0, 1};
// NaN, a negative and a huge number show whether something on the way clamps or replaces values.
const Values kBottomRow = {1, 1, 1, /**/ std::numeric_limits<float>::quiet_NaN(), -2, 1e30f, /**/ 0, 0.5f, 0};

Values join(Values a, const Values& b)
{
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

// Adds a 3 x 2 diffuse texture with the primaries in the top row, stored from the top left. The
// models are returned so that tests can add to them.
MaterialBuilder::Svbrdf addPrimaries(MaterialBuilder& material)
{
    const auto svbrdf = material.addSvbrdf();
    material.set(svbrdf.diffuse, "Color",
                 {.width = 3,
                  .height = 2,
                  .values = join(kTopRow, kBottomRow),
                  .sizeMM = 30,
                  .colorSpec = "sRGB,E",
                  .origin = "TOP_LEFT"});
    // Black, so that the diffuse colour alone decides what the CPU decoder evaluates.
    material.set(svbrdf.specular, "Color", {.values = {0, 0, 0}, .colorSpec = "sRGB,E"});
    return svbrdf;
}

TEST(TextureDecoder, StoredTexturesComeBackBitForBit)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    addPrimaries(material);
    // decode() without an origin means 0, which gives the top row first; 1 gives the bottom row
    // first.
    const Decoder upright = decode(builder);
    const Decoder reversed = decode(builder, "sRGB,E", 1);
    ASSERT_TRUE(upright && reversed);
    EXPECT_EQ(upright->getTargetTextureOrigin(), 0);
    EXPECT_EQ(reversed->getTargetTextureOrigin(), 1);

    const Texture texture = findTexture(*upright, "DiffuseColor");
    // In the order width, height, depth, channels.
    EXPECT_EQ(texture.extents, (std::array{3, 2, 1, 3}));
    EXPECT_EQ(texture.widthMM, 30);
    EXPECT_EQ(bitsOf(texture.values), bitsOf(join(kTopRow, kBottomRow)));
    // Whole rows change places; texels within a row keep their order.
    EXPECT_EQ(bitsOf(findTexture(*reversed, "DiffuseColor").values), bitsOf(join(kBottomRow, kTopRow)));
}

TEST(TextureDecoder, ColorsComeInTheSpaceOfTheHost)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    addPrimaries(material);
    for (const int origin : {0, 1}) {
        const Decoder decoder = decode(builder, "XYZ,E", origin);
        ASSERT_TRUE(decoder);
        const Values values = findTexture(*decoder, "DiffuseColor").values;
        // With origin 1 the bottom row comes first, so the primaries start after 3 texels of 3
        // channels.
        const float* primaries = values.data() + (origin == 0 ? 0 : 9);

        // What defines a colour space: the chromaticities of its primaries, and that they add up to white.
        const float chromaticities[][2] = {{0.64f, 0.33f}, {0.3f, 0.6f}, {0.15f, 0.06f}};
        Values white(3);
        for (int i = 0; i < 3; ++i) {
            const float* xyz = primaries + 3 * i;
            const float sum = xyz[0] + xyz[1] + xyz[2];
            for (int c = 0; c < 3; ++c)
                white[c] += xyz[c];
            // X / (X + Y + Z) and Y / (X + Y + Z) don't depend on brightness, which is why the sum
            // of the primaries is checked as well.
            EXPECT_NEAR(xyz[0] / sum, chromaticities[i][0], 1e-5f) << "primary " << i;
            EXPECT_NEAR(xyz[1] / sum, chromaticities[i][1], 1e-5f) << "primary " << i;
        }
        // Equal-energy white is (1, 1, 1) in XYZ,E, so each component of the three primaries adds
        // up to 1.
        for (const float component : white)
            EXPECT_NEAR(component, 1, 1e-5f);
    }
}

TEST(TextureDecoder, AShaderSeesWhatTheCPUDecoderEvaluates)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    const auto svbrdf = addPrimaries(material);
    // A different factor for each channel, which both decoders have to apply at the same point of
    // the colour conversion to agree.
    svbrdf.diffuse.set("Modulate", {0.5f, 1.0f, 0.25f});
    for (const char* colorSpace : {"sRGB,E", "XYZ,E", "sRGB,D65"})
        for (const int origin : {0, 1}) {
            SCOPED_TRACE(std::string(colorSpace) + ", origin " + std::to_string(origin));
            const Decoder decoder = decode(builder, colorSpace, origin);
            OpenedFile file(builder);
            const Owned<CPUDecoder> evaluator(
                CPUDecoder::create(firstRepresentation(file), colorSpace, origin));
            ASSERT_TRUE(decoder && evaluator);
            const Texture texture = findTexture(*decoder, "DiffuseColor");
            const float up[] = {0, 0, 1};
            for (int texel = 0; texel < 6; ++texel) {
                // Centres of texels, so that no neighbour is blended in: texel 4 is column 1 in
                // row 1, at (0.5, 0.75).
                const float position[] = {(texel % 3 + 0.5f) / 3, (texel / 3 + 0.5f) / 2};
                float color[3];
                evaluator->eval(color, nullptr, up, up, position);
                for (int c = 0; c < 3; ++c) {
                    // Both decoders got the same origin, so texel and position count rows from the
                    // same side.
                    const float expected = texture.values[3 * texel + c];
                    // Relative for large values, where floats are far apart: 1e30 may be off by
                    // 2e24.
                    const float tolerance = 2e-6f * std::max(1.0f, std::abs(expected));
                    // A NaN fails any comparison with a tolerance, so it has to be met by a NaN.
                    EXPECT_TRUE(std::isnan(expected) ? std::isnan(color[c])
                                                     : std::abs(color[c] * kPi - expected) <= tolerance)
                        << "texel " << texel << ", channel " << c << ": " << color[c] * kPi << " for "
                        << expected;
                }
            }
        }
}

/// A clear-coat filter around models that a test completes.
struct Coated
{
    GroupBuilder coat, diffuse, specular;
};
// Nests an Svbrdf with a Lambert and a Ward model in the coat's @Input. None of them has resources
// yet, so a test adds just what it is about.
Coated addCoated(MaterialBuilder& material)
{
    const auto coat = material.addRepresentation("ClearCoatFilter", "SVBRDF");
    const auto models = coat.group("@Input", "Svbrdf").group("@Operands", "Enumeration<Representation>");
    return {coat, models.group("0", "LambertDiffuseModel"), models.group("1", "WardSpecularModel")};
}

TEST(TextureDecoder, SpectraAreTintedBeforeTheyBecomeColors)
{
    // Returns the XYZ values of two equal texels whose spectrum is multiplied by tint.
    const auto decodeColor = [](const Values& texel, std::initializer_list<float> tint) {
        ZelFileBuilder builder;
        MaterialBuilder material(builder);
        const auto svbrdf = material.addSvbrdf();
        material.set(svbrdf.diffuse, "Color",
                     {.width = 2, .values = join(texel, texel), .sizeMM = 20, .colorSpec = "400,500,600 nm"});
        svbrdf.diffuse.set("Modulate", tint);
        return findTexture(*decode(builder, "XYZ,E"), "DiffuseColor").values;
    };
    // The second call has the products worked out: 0.1 * 0.5 = 0.05, 0.2 * 0.25 = 0.05 and 0.8 *
    // 0.75 = 0.6. Tinting X, Y and Z after the conversion would give other colours.
    const Values tinted = decodeColor({0.1f, 0.2f, 0.8f}, {0.5f, 0.25f, 0.75f});
    const Values multiplied = decodeColor({0.05f, 0.05f, 0.6f}, {1, 1, 1});
    ASSERT_EQ(tinted.size(), 6u);
    for (size_t i = 0; i < tinted.size(); ++i)
        EXPECT_NEAR(tinted[i], multiplied[i], 1e-6f) << i;
}

TEST(TextureDecoder, HasATextureForWhatTheMaterialHasOrItsModelsNeed)
{
    using Names = std::vector<std::string>;
    const Names plain = {"DiffuseColor", "Normal", "SpecularColor", "SpecularLobe"};
    // Puts the textures that all cases share first; the comparison below also checks the order.
    const auto with = [&](Names names) {
        names.insert(names.begin(), plain.begin(), plain.end());
        return names;
    };
    const struct
    {
        const char* name;
        // A plain function pointer, which the generic lambdas below can become because they
        // capture nothing.
        void (*build)(MaterialBuilder&);
        Names textures;
        bool hasCoat;
    } cases[] = {
        {"GGX with a Fresnel term", [](auto& material) { material.addSvbrdf(); }, with({"Fresnel"}), false},
        {"coat without resources", [](auto& material) { addCoated(material); },
         with({"ClearcoatNormal", "ClearcoatIOR"}), true},
        {"covariances turn the lobes",
         [](auto& material) {
             const auto svbrdf = material.addRepresentation("Svbrdf", "SVBRDF");
             const auto models = svbrdf.group("@Operands", "Enumeration<Representation>");
             models.group("0", "LambertDiffuseModel");
             const auto specular = models.group("1", "WardSpecularModel");
             // The material stores no rotation, yet AnisoRotation is expected, because the angle
             // comes out of the covariance.
             specular.set("Anisotropic", true).set("AnisotropyVariant", "Covariance");
             material.set(specular, "Lobes", {.values = {0.04f, 0.0f, 0.01f}});
         },
         with({"AnisoRotation"}), false},
        {"Gaussian lobes take the place of others",
         [](auto& material) {
             const auto svbrdf = material.addRepresentation("Svbrdf", "SVBRDF");
             const auto models = svbrdf.group("@Operands", "Enumeration<Representation>");
             models.group("0", "LambertDiffuseModel");
             models.group("1", "GaussianSpecularModel");
         },
         plain, false},
        {"filters and sheen",
         [](auto& material) {
             // Each filter holds the next one in its @Input, down to the sum of the models.
             // Textures of the models come first, those of the filters last.
             const auto alpha = material.addRepresentation("TransparencyFilter", "SVBRDF");
             material.set(alpha, "Alpha", {.values = {0.5f}});
             const auto height = alpha.group("@Input", "DisplacementFilter");
             material.set(height, "Height", {.values = {2}});
             const auto models = height.group("@Input", "SummationOperator")
                                     .group("@Operands", "Enumeration<Representation>");
             models.group("0", "LambertDiffuseModel");
             models.group("1", "GGXSpecularModel").set("Fresnel", true).set("FresnelVariant", "Schlick1994");
             models.group("2", "CharlieSheenModel");
         },
         with({"Fresnel", "SheenColor", "SheenLobe", "Alpha", "Height"}), false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        ZelFileBuilder builder;
        MaterialBuilder material(builder);
        c.build(material);
        const Decoder decoder = decode(builder);
        ASSERT_TRUE(decoder);
        Names names;
        for (const auto& [name, texture] : readTextures(*decoder))
            names.push_back(name);
        EXPECT_EQ(names, c.textures);
        EXPECT_EQ(decoder->hasClearCoat(), c.hasCoat);
    }
}

TEST(TextureDecoder, ACoatHasTheRefractiveIndex1WhereThereIsNone)
{
    // 0, NaN and infinity are no refractive indices and become 1; usable values stay.
    const TestTexture stored{.width = 5, .values = {1.5f, 0, NAN, INFINITY, 1.25f}, .sizeMM = 10};
    const Values expected = {1.5f, 1, 1, 1, 1.25f};
    ZelFileBuilder filtered, layered;
    MaterialBuilder filter(filtered), stack(layered);
    filter.set(addCoated(filter).coat, "IOR", stored);
    stack.set(test::addCoatedStack(stack, "RefractiveDiracTransmissionModel").coatTransmission, "IOR",
              stored);
    // The same index went into a filter around an Svbrdf and into a layer of a stack, whose
    // decoders name it ClearcoatIOR and IOR.
    EXPECT_EQ(findTexture(*decode(filtered), "ClearcoatIOR").values, expected);
    // Decoder takes over the pointer from createLayerDecoder() and frees it at the end of the
    // statement.
    EXPECT_EQ(findTexture(*Decoder(decode(layered)->createLayerDecoder(0)), "IOR").values, expected);
}

TEST(TextureDecoder, EveryTexelOfACovarianceHasItsOwnAngle)
{
    // Rough along the first axis, then along the second, which stands a quarter turn from it.
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    const auto models =
        material.addRepresentation("Svbrdf", "SVBRDF").group("@Operands", "Enumeration<Representation>");
    models.group("0", "LambertDiffuseModel");
    const auto specular = models.group("1", "WardSpecularModel").set("Anisotropic", true);
    // The three channels are a symmetric 2 x 2 matrix: first diagonal element, the element beside
    // it, second diagonal element. With zeros off the diagonal the axes stay where they are, so
    // the lobes are 0.4 and 0.2 in both texels, the larger first.
    material.set(specular, "Lobes", {.width = 2, .values = {0.4f, 0, 0.2f, 0.2f, 0, 0.4f}, .sizeMM = 20});
    material.set(specular, "AnisoRotation", {.values = {-0.5f}});
    const Decoder decoder = decode(builder);
    ASSERT_TRUE(decoder);
    const Texture lobes = findTexture(*decoder, "SpecularLobe");
    const Texture angles = findTexture(*decoder, "AnisoRotation");
    // The stored rotation is a single texel; the result has an angle for each texel of Lobes and
    // takes over their width.
    EXPECT_EQ(angles.extents, (std::array{2, 1, 1, 1}));
    EXPECT_EQ(angles.widthMM, 20);
    for (int i = 0; i < 2; ++i) {
        EXPECT_NEAR(lobes.values[2 * i], 0.4f, 1e-6f);
        EXPECT_NEAR(lobes.values[2 * i + 1], 0.2f, 1e-6f);
        // The stored rotation is added to the angle of the matrix: 0 - 0.5 in the first texel, pi
        // / 2 - 0.5 = 1.07 in the second.
        EXPECT_NEAR(angles.values[i], i == 0 ? -0.5f : kPi / 2 - 0.5f, 1e-6f);
    }
}

TEST(TextureDecoder, ARefractiveIndexIsTheFresnelTextureWhereNoVariantIsNamed)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    const auto svbrdf = material.addRepresentation("Svbrdf", "SVBRDF");
    const auto models = svbrdf.group("@Operands", "Enumeration<Representation>");
    models.group("0", "LambertDiffuseModel");
    const auto specular = models.group("1", "CookTorranceSpecularModel");
    // FresnelVariant is left out; the index then arrives unchanged as the texture named Fresnel.
    specular.set("Fresnel", true);
    material.set(specular, "IOR", {.values = {1.5f}});
    const Decoder decoder = decode(builder);
    ASSERT_TRUE(decoder);
    EXPECT_EQ(findTexture(*decoder, "Fresnel").values, Values{1.5f});
}

TEST(TextureDecoder, WhatIsMissingOrDoesNotFitIsADefaultTexel)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    const auto svbrdf = material.addSvbrdf();
    material.set(svbrdf.specular, "Color",
                 {.width = 2, .values = {1, 2, 3, 4}, .sizeMM = 20}); // two channels are no colour
    material.set(svbrdf.specular, "Normal", {.width = 2, .values = {0, 0, 1, 0.6f, 0, 0.8f}, .sizeMM = 10});
    // The tint doesn't reach the default: SpecularColor is expected to be 1 and not 0.5.
    svbrdf.specular.set("Modulate", {0.5f, 0.5f, 0.5f});
    CapturedLog log;
    const Decoder decoder = decode(builder);
    ASSERT_TRUE(decoder);
    // The one message is for the colour with two channels; resources that aren't there are no
    // reason for one.
    EXPECT_EQ(log.take().size(), 1u);
    const std::pair<const char*, Values> cases[] = {
        {"DiffuseColor", {0, 0, 0}},
        {"Normal", {0, 0, 1, 0.6f, 0, 0.8f}}, // both models have the same
        {"SpecularColor", {1, 1, 1}},
        {"SpecularLobe", {0.5f}},
        {"Fresnel", {1}},
    };
    const Textures textures = readTextures(*decoder);
    // Stops here if the counts differ, as the loop indexes both lists together.
    ASSERT_EQ(textures.size(), std::size(cases));
    for (size_t i = 0; i < textures.size(); ++i) {
        EXPECT_EQ(textures[i].first, cases[i].first);
        EXPECT_EQ(textures[i].second.values, cases[i].second) << cases[i].first;
    }
}

TEST(TextureDecoder, ColorsHaveAChannelForEachWavelength)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    material.set(material.addSvbrdf().diffuse, "Color",
                 {.values = {0.1f, 0.2f, 0.3f}, .colorSpec = "400,500,600 nm"});
    OpenedFile file(builder);
    const float wavelengths[] = {400, 450, 500, 550};
    const Decoder decoder(TextureDecoder::createSpectral(firstRepresentation(file), wavelengths, 4, 0, 0));
    ASSERT_TRUE(decoder);
    const Values diffuse = findTexture(*decoder, "DiffuseColor").values;
    // 450 and 550 lie halfway between stored wavelengths and get the mean of their neighbours:
    // (0.1 + 0.2) / 2 = 0.15.
    const Values expected = {0.1f, 0.15f, 0.2f, 0.25f};
    ASSERT_EQ(diffuse.size(), 4u);
    for (int i = 0; i < 4; ++i)
        EXPECT_NEAR(diffuse[i], expected[i], 1e-6f) << wavelengths[i];
    EXPECT_EQ(findTexture(*decoder, "SpecularColor").values, (Values{1, 1, 1, 1})) << "a default";
}

TEST(TextureDecoder, NamesTheModelsThatAShaderEvaluates)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    const Coated coated = addCoated(material);
    // Leads to the non-refractive transmission model and the profile CCNoRefract, and shows up as
    // a property.
    coated.coat.set("NoRefraction", true);
    const Decoder decoder = decode(builder);
    ASSERT_TRUE(decoder);
    using Answer = bool (TextureDecoder::*)(char*, int) const;
    // Null stands for an answer of false that leaves the buffer alone. An empty string is a
    // success: the coat has a model, but no variant.
    const std::pair<Answer, const char*> cases[] = {
        {&TextureDecoder::getRepresentationClass, "SVBRDF"},
        {&TextureDecoder::getBrdfDiffuseModelType, "org.zelmd.LambertDiffuseModel"},
        {&TextureDecoder::getBrdfSpecularModelType, "org.zelmd.WardSpecularModel"},
        {&TextureDecoder::getBrdfSpecularFresnelVariant, nullptr},
        {&TextureDecoder::getBrdfSheenModelType, nullptr},
        {&TextureDecoder::getBrdfSheenModelVariant, nullptr},
        {&TextureDecoder::getBrdfEnergyCompensationVariant, nullptr},
        {&TextureDecoder::getBtfRepresentationType, nullptr},
        {&TextureDecoder::getBtfRepresentationVariant, nullptr},
        {&TextureDecoder::getClearCoatTransmissionModelType, "org.zelmd.NonRefractiveDiracTransmissionModel"},
        {&TextureDecoder::getClearCoatTransmissionModelVariant, ""},
        {&TextureDecoder::getTransmissionModelType, nullptr},
        {&TextureDecoder::getTransmissionModelVariant, nullptr},
    };
    for (const auto& [answer, expected] : cases) {
        char text[64] = "unchanged";
        EXPECT_EQ(((*decoder).*answer)(text, sizeof text), expected != nullptr);
        EXPECT_STREQ(text, expected ? expected : "unchanged");
    }
    char profile[64];
    int version = 0;
    EXPECT_TRUE(decoder->getRepresentationCompatibilityProfile(profile, sizeof profile, version));
    EXPECT_STREQ(profile, "ZelSvbrdfWard");
    EXPECT_TRUE(decoder->getClearCoatCompatibilityProfile(profile, sizeof profile, version));
    EXPECT_STREQ(profile, "CCNoRefract");
    // Both calls write to version, so this is the one of the coat's profile.
    EXPECT_EQ(version, 1);

    int noRefraction = 0;
    // Properties are sorted by their bytes; one that sorts before cc_no_refraction would move it
    // from index 0.
    EXPECT_TRUE(decoder->getPropertyName(0, profile, sizeof profile));
    EXPECT_STREQ(profile, "cc_no_refraction");
    EXPECT_TRUE(decoder->getProperty(0, &noRefraction, 0, sizeof noRefraction));
    EXPECT_EQ(noRefraction, 1);
}

TEST(TextureDecoder, ConversionsAreAllowedAndNotDemanded)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    const auto representations = material.group().group("@Representations", "Enumeration<Representation>");
    const auto models = test::addSvbrdf(representations, "0").group("@Operands");
    // No texture can hold both, texel by texel.
    material.set(models.group("0"), "Color", {.width = 65536, .values = Values(65536, 0.3f)});
    // One texture is 65536 x 1 and the other 1 x 65536, so a common one would need 65536 * 65536 =
    // 2^32 texels.
    material.set(models.group("1"), "Color", {.height = 65536, .values = Values(65536, 0.3f)});
    CapturedLog log;
    // Nothing in this material is a car paint, preserves energy or has a coat.
    EXPECT_TRUE(decode(builder, "sRGB,E", 0, 0x3021));
    // Flags that find nothing to convert are no error and leave no message.
    EXPECT_EQ(log.take(), Messages{});
    // Flag 0x10 does call for a conversion of this material, and its failure means that there is
    // no decoder.
    EXPECT_FALSE(decode(builder, "sRGB,E", 0, 0x10));
    EXPECT_EQ(log.take().back(),
              "error: zel::decoding::v1_9::TextureDecoder::create(): Requested conversion of "
              "representation failed");
}

TEST(TextureDecoder, TellsWhyThereIsNone)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    material.addSvbrdf();
    material.addRepresentation("LayeringOperator", "Layered");
    material.addRepresentation("Svbrdf", "SVBRDF", {1, 10, 0});
    OpenedFile file(builder);
    const auto representation = [&](int index) {
        return handleOn<ZelRepresentationHandle>(&file.representation(index));
    };
    // Representation 1 can't be decoded with valid arguments either; that the combination 0x30 is
    // named as the reason shows that flags are checked before decoding. Origin 2 isn't refused by
    // name and counts as a failed creation.
    const struct
    {
        ZelRepresentationHandle* handle;
        const char* colorSpace;
        int origin, flags;
        const char* reason;
    } cases[] = {
        {nullptr, "sRGB,E", 0, 0, "Invalid value for hZelRepresentation"},
        {representation(0), nullptr, 0, 0, "Invalid value for sTargetColorSpace"},
        {representation(0), "ultraviolet", 0, 0, "Invalid value for sTargetColorSpace"},
        {representation(0), "sRGB,E", 2, 0, "TextureDecoder creation failed"},
        {representation(0), "sRGB,E", 0, 2, "Invalid value for iConversionFlags"},
        {representation(1), "sRGB,E", 0, 0x30, "Invalid combination of conversion flags"},
        {representation(1), "sRGB,E", 0, 0, "TextureDecoder creation failed"},
        {representation(2), "sRGB,E", 0, 0, "TextureDecoder creation failed"},
    };
    CapturedLog log;
    for (const auto& c : cases) {
        EXPECT_FALSE(TextureDecoder::create(c.handle, c.colorSpace, c.origin, c.flags)) << c.reason;
        const Messages messages = log.take();
        // back() on an empty list would be undefined, so the test stops here.
        ASSERT_FALSE(messages.empty()) << c.reason;
        EXPECT_EQ(messages.back(),
                  std::string("error: zel::decoding::v1_9::TextureDecoder::create(): ") + c.reason);
    }
    // The wavelengths are null and their number is -1, yet the lack of spectral data is what gets
    // reported.
    EXPECT_FALSE(TextureDecoder::createSpectral(representation(0), nullptr, -1, 0, 0));
    EXPECT_EQ(log.take(), Messages{"error: zel::decoding::v1_9::TextureDecoder::createSpectral(): Cannot "
                                   "create a spectral texture decoder for a representation without spectral "
                                   "data"});
}

TEST(TextureDecoder, ReportsProgressUpToExactlyOne)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    addPrimaries(material);
    OpenedFile file(builder);
    // In these cases the first report is n / (n + 1) for n bits set in the flags: 0x21 has two,
    // which gives 2 / 3.
    const std::pair<int, float> cases[] = {{0, 0.0f}, {0x1, 0.5f}, {0x21, 2.0f / 3}};
    for (const auto& [flags, start] : cases) {
        Values fractions;
        const Decoder decoder(TextureDecoder::create(
            firstRepresentation(file), "sRGB,E", 0, flags,
            [](float fraction, void* all) { static_cast<Values*>(all)->push_back(fraction); }, &fractions));
        // More than a first and a last report, so that the order in between is checked too.
        ASSERT_GT(fractions.size(), 5u) << flags;
        EXPECT_TRUE(std::ranges::is_sorted(fractions)) << flags;
        // Both ends are compared exactly: a host that waits for 1.0f would miss a sum that stops
        // just below it.
        EXPECT_EQ(fractions.front(), start) << flags;
        EXPECT_EQ(fractions.back(), 1.0f) << flags;
    }
}

} // namespace
} // namespace zel::interface
