// SVBRDFs for shaders that take their parameters from one texture array.

#include <gtest/gtest.h>

#include "brdf/layers/coating_layer.h"
#include "decode/cpu/svbrdf_cpu.h"
#include "decode/texture/svbrdf_textures.h"
#include "loaded_textures.h"
#include "support/captured_log.h"
#include "support/material_builder.h"

namespace zel::decode {
namespace {

using base::half;
using base::SpecularModelType;
using base::TextureChannel;
using Extents = base::ImageExtents;
using Floats = std::vector<float>;
using Messages = std::vector<std::string>;
using P = RepresentationParameter;
using Range = std::vector<int32_t>;

// The decoder logs this once for each parameter whose number of channels fits neither its slot nor
// a conversion to it. The text has to match to the letter, since the tests compare whole messages.
const std::string kInvalid =
    "warning: Invalid resource for given SVBRDF representation encountered that couldn't be converted to the "
    "target system (e.g. wrong number of channels)! Reverting to default texture.";

// The origin is top left, as in makeMap, so the rows of a test map keep their order in the array
// unless a test changes the origin.
TextureTarget packedFor(color::ColorSpecPointer colorSpec = color::defaultSrgbColorSpec())
{
    return {std::move(colorSpec), base::TextureOrigin::TopLeft, TargetSystem::PackedGlsl};
}

// The number of slices follows from the number of values: 16 values for 1 x 2 texels of 4 channels
// give 16 / 8 = 2 slices. The values must therefore fill whole slices. Width and height in
// millimetres are both sizeMM, whatever the shape of the map.
ResourcePointer makeMap(uint64_t width, uint64_t height, uint64_t numChannels, const Floats& values,
                        double sizeMM = 10)
{
    auto levels = std::make_shared<items::MipChain>(1);
    levels->front().assignFromBuffer(width, height, values.size() / (width * height * numChannels),
                                     numChannels, values.data());
    auto resource = std::make_shared<items::Resource>();
    resource->planes.push_back({std::move(levels), {}, {}});
    resource->isTexture = true;
    resource->widthMM = resource->heightMM = sizeMM;
    resource->textureOrigin = base::TextureOrigin::TopLeft;
    return resource;
}

// A constant instead of a map: it has one value per channel and brings no texel grid, so it never
// makes the packed array larger than one texel.
ResourcePointer makeValues(const Floats& values)
{
    return items::makeConstantResource(values, {});
}

Svbrdf makeSvbrdf(const brdf::BrdfModelInfo& info)
{
    Svbrdf svbrdf;
    svbrdf.setBrdfModelInfo(info);
    return svbrdf;
}

// The plainest model of these tests: without Fresnel, compensation or sheen, so the slots behind
// the lobe are empty unless a test adds parameters.
Svbrdf makeWard(bool isAnisotropic = false)
{
    return makeSvbrdf({.model = SpecularModelType::Ward,
                       .variant = base::SpecularModelVariant::Ward1992,
                       .isAnisotropic = isAnisotropic});
}

/// With all that models have.
Svbrdf makeSheen()
{
    return makeSvbrdf({.model = SpecularModelType::GGX,
                       .variant = base::SpecularModelVariant::Ross2005,
                       .hasFresnel = true,
                       .fresnelVariant = base::FresnelVariant::Schlick1994Colored,
                       .hasEnergyCompensation = true,
                       .specularCompensation = base::EnergyCompensationVariant::TabulatedAlbedos,
                       .diffuseCompensation = base::EnergyCompensationVariant::TabulatedAlbedos,
                       .hasSheen = true,
                       .sheenType = base::SheenModelType::Charlie,
                       .sheenVariant = base::SheenModelVariant::Estevez2017});
}

// Computes the textures once, in the constructor, and keeps both the result and whether it worked.
// Members are initialised in the order of their declaration, and isLoaded is computed by means of
// textures, so textures has to stay declared first.
struct Packed
{
    explicit Packed(Svbrdf svbrdf)
        : isLoaded(textures.computeTextures(std::move(svbrdf), packedFor(), nullptr))
    {
    }

    SvbrdfTextures textures{RepresentationClass::Svbrdf};
    bool isLoaded;

    // Throws for a missing name, so a test stops with that name instead of reading a wrong entry.
    // The reference points into this object and is valid only as long as it lives.
    const TextureEntry& operator[](const std::string& name) const
    {
        for (const TextureEntry& entry : textures.textures())
            if (entry.name == name)
                return entry;
        throw std::runtime_error("no texture " + name);
    }
    template <class Value>
    Value property(const std::string& name) const
    {
        return getProperty<Value>(textures, name);
    }
};

/// The channels of one texel across the layers.
Floats texelOf(const base::Texture<half>& layers, uint64_t x, uint64_t y, uint64_t first, uint64_t end)
{
    // Channels are numbered through all layers, four to a layer: channel 9 is component 1 of layer
    // 2, since 9 / 4 = 2 and 9 % 4 = 1. The end is exclusive, as in the ranges that the properties
    // give.
    Floats channels;
    for (uint64_t channel = first; channel < end; ++channel)
        channels.push_back(layers.pixel(x, y, channel / 4)[channel % 4]);
    return channels;
}

// Decodes one material in three ways: to separate textures, to the packed array, and to the packed
// array by way of the CPU decoder. Every channel range of both arrays must then hold the texels of
// the separate texture for the same parameter.
TEST(PackedTextures, HoldWhatSeparateTexturesDo)
{
    // Twelve texels, given from the other corner and in another colour space than the target's.
    test::ZelFileBuilder builder;
    test::MaterialBuilder material(builder);
    const auto svbrdf = material.addSvbrdf();
    const auto set = [&](const test::GroupBuilder& model, const char* parameter, int numChannels,
                         const char* colorSpec) {
        // The values lie between 0.1 and 0.88. As 7 and 36 have no common factor, the 36 values of
        // a three-channel map all differ, and so do the 12 of a single-channel one. A swapped
        // texel, row or channel thus shows up.
        Floats values(12 * numChannels);
        for (size_t i = 0; i < values.size(); ++i)
            values[i] = 0.1f + 0.8f * static_cast<float>((7 * i + parameter[0]) % 36) / 36;
        // Normals have to be of unit length, so each group of three values is divided by its
        // length.
        if (parameter == std::string("Normal"))
            for (auto n = values.begin(); n != values.end(); n += 3) {
                // The length is a copy taken before the transform, which overwrites the same three
                // values one after the other.
                const float length = std::hypot(n[0], n[1], n[2]);
                std::transform(n, n + 3, n, [length](float value) { return value / length; });
            }
        material.set(model, parameter,
                     {.width = 4,
                      .height = 3,
                      .values = values,
                      .sizeMM = 20,
                      .colorSpec = colorSpec,
                      .origin = "TOP_LEFT"});
    };
    set(svbrdf.diffuse, "Color", 3, "sRGB,E");
    set(svbrdf.diffuse, "Normal", 3, "");
    set(svbrdf.specular, "Color", 3, "sRGB,E");
    set(svbrdf.specular, "Lobes", 1, "");
    set(svbrdf.specular, "Fresnel", 1, "");
    test::OpenedFile file(builder);
    auto& node = file.representation();
    const auto load = [&](TargetSystem system) {
        return createTextureDecoderFromItem(
            std::make_unique<items::ZelMaterialItem>(&node),
            {color::defaultXyzColorSpec(), base::TextureOrigin::BottomLeft, system}, nullptr);
    };
    // Both loads differ in the target system alone, so a difference between their texels can only
    // come from the packing.
    const auto separate = load(TargetSystem::SeparateTextures), packed = load(TargetSystem::PackedGlsl);
    SvbrdfCPU cpuDecoder;
    ASSERT_TRUE(cpuDecoder.loadFromNode(node, color::defaultXyzColorSpec(), base::TextureOrigin::BottomLeft,
                                        nullptr));
    SvbrdfTextures fromCpu(RepresentationClass::Svbrdf);
    // The CPU decoder has already brought the values to XYZ and to its own origin. No colour spec
    // is given here, and the origin is the decoder's own, so the texels must come out like those
    // converted directly.
    ASSERT_TRUE(fromCpu.computeTextures(
        cpuDecoder.svbrdf(), {nullptr, cpuDecoder.getTargetTextureOrigin(), TargetSystem::PackedGlsl},
        nullptr));

    // Pairs the name of each separate texture with the property that tells the channel range of
    // the same parameter in the array. A parameter added to the material above needs a row here,
    // as the sizes are compared.
    constexpr std::pair<const char*, const char*> kPlaces[] = {{"DiffuseColor", "PARAM_DIFFUSEMODEL_COLOR"},
                                                               {"Normal", "PARAM_DIFFUSEMODEL_NORMAL"},
                                                               {"SpecularColor", "PARAM_SPECULARMODEL_COLOR"},
                                                               {"SpecularLobe", "PARAM_SPECULARMODEL_LOBE"},
                                                               {"Fresnel", "PARAM_SPECULARMODEL_FRESNEL"}};
    ASSERT_TRUE(separate && packed);
    ASSERT_EQ(separate->textures().size(), std::size(kPlaces));
    for (TextureDecoder* decoder : {packed.get(), static_cast<TextureDecoder*>(&fromCpu)}) {
        ASSERT_EQ(decoder->textures().size(), 1u);
        const TextureEntry& entry = decoder->textures().front();
        const base::Texture<half>& layers = levelOf(entry);
        // The extents are width, height, layers and channels. The five parameters need 3 + 3 + 3 +
        // 1 + 1 = 11 channels, which take three layers of four and leave one component over.
        EXPECT_EQ(layers.extents(), (Extents{4, 3, 3, 4}));
        EXPECT_TRUE(entry.isTextureArray);
        EXPECT_EQ(entry.widthMM, 20);
        EXPECT_EQ(decoder->getTargetSystem(), TargetSystem::PackedGlsl);
        for (size_t i = 0; i < std::size(kPlaces); ++i) {
            const auto [name, property] = kPlaces[i];
            const TextureEntry& own = *std::ranges::find(separate->textures(), name, &TextureEntry::name);
            // The separate textures hold floats and the array holds halves. Rounding the expected
            // values to halves first lets the texels be compared exactly.
            const auto levels = makeHalfLevel(levelOf<float>(own));
            const base::Texture<half>& expected = *levels.front();
            const auto& range = getProperty<Range>(*decoder, property);
            ASSERT_EQ(range[1] - range[0], static_cast<int>(expected.channels())) << name;
            for (uint64_t y = 0; y < 3; ++y)
                for (uint64_t x = 0; x < 4; ++x)
                    EXPECT_EQ(texelOf(layers, x, y, range[0], range[1]),
                              Floats(expected.pixel(x, y), expected.pixel(x, y) + expected.channels()))
                        << name << " at " << x << ", " << y;
        }
    }
}

// A coat with a specular model of its own, here GGX, which makes it a rough one. That is what
// gives the array a channel for internal reflection.
const brdf::CoatingSpec kRoughCoat{base::TransmissionModelType::RefractiveDirac,
                                   {},
                                   SpecularModelType::GGX,
                                   base::SpecularModelVariant::Ross2005,
                                   base::FresnelVariant::SimpleFresnel};

// The layer has to be set up with its resources before the SVBRDF loads it. The base below the
// coat is an isotropic Ward model, whose own parameters end at channel 10.
Svbrdf makeCoated(const brdf::CoatResources& resources)
{
    brdf::CoatingLayer layer;
    layer.setUp(kRoughCoat, resources, color::defaultSrgbColorSpec());
    Svbrdf svbrdf = makeWard();
    svbrdf.loadCoatingLayer(layer, nullptr);
    return svbrdf;
}

// Checks the layout itself: which channels each parameter gets, that the slots follow each other
// without gaps, and which textures come beside the array.
TEST(PackedTextures, PropertiesTellWhereEachParameterLies)
{
    // Takes the SVBRDF by value and returns the changed copy. One value of 0.5 serves for each
    // parameter, even where the slot has three channels.
    const auto withParameters = [](Svbrdf svbrdf, std::initializer_list<P> parameters) {
        for (const P parameter : parameters)
            svbrdf.parameters[parameter] = makeValues({0.5f});
        return svbrdf;
    };
    using Names = std::vector<std::string>;
    const struct
    {
        const char* name;
        Svbrdf svbrdf;
        // An end equal to the one before it means an empty slot. For Ward, 3, 6, 9, 10 gives the
        // normal channels 0 to 2, the two colours 3 to 8 and the lobe channel 9; all later slots
        // are empty ranges at 10. An anisotropic model takes two channels for the lobe and two for
        // the rotation, so it ends at 13.
        std::array<int32_t, 12> ends; ///< of the slots, which begin where the one before them ends
        Names textures;
    } cases[] = {
        {"Ward", makeWard(), {3, 6, 9, 10, 10, 10, 10, 10, 10, 10, 10, 10}, {"svbrdfTex"}},
        {"anisotropic", makeWard(true), {3, 6, 9, 11, 13, 13, 13, 13, 13, 13, 13, 13}, {"svbrdfTex"}},
        {"a Gaussian model has no lobe here",
         makeSvbrdf({.model = SpecularModelType::Gaussian}),
         {3, 6, 9, 9, 9, 9, 9, 9, 9, 9, 9, 9},
         {"svbrdfTex", "gaussianTex"}},
        {"all that there is",
         withParameters(makeSheen(),
                        {P::TransparencyAlpha, P::TransmissionColor, P::DisplacementHeight, P::ClearCoatIor}),
         {3, 6, 9, 10, 10, 11, 12, 13, 16, 16, 19, 20},
         {"svbrdfTex", "clearcoatTex", "displacementTex", "sheenETex"}},
        {"only rough coats reflect inside",
         makeCoated({}),
         {3, 6, 9, 10, 10, 10, 10, 10, 10, 11, 11, 11},
         {"svbrdfTex", "clearcoatTex"}},
    };
    // The order is that of the slots in the array and has to match the ends above. The normal
    // comes first here, before the diffuse colour.
    constexpr const char* kProperties[] = {
        "PARAM_DIFFUSEMODEL_NORMAL",    "PARAM_DIFFUSEMODEL_COLOR",
        "PARAM_SPECULARMODEL_COLOR",    "PARAM_SPECULARMODEL_LOBE",
        "PARAM_SPECULARMODEL_ANISOROT", "PARAM_SPECULARMODEL_FRESNEL",
        "PARAM_TRANSPARENCY_ALPHA",     "PARAM_COMPENSATIONMODEL_SPECULARAMOUNT",
        "PARAM_TRANSMISSION_COLOR",     "PARAM_COATING_INTERNALREFLAMOUNT",
        "PARAM_SHEENMODEL_COLOR",       "PARAM_SHEENMODEL_LOBE"};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const Packed packed(c.svbrdf);
        ASSERT_TRUE(packed.isLoaded);
        EXPECT_EQ(namesOf(packed.textures), c.textures);
        // Carries the end of one slot over as the beginning of the next, so a gap or an overlap
        // fails at the first slot concerned. After the loop it is the total number of channels.
        int32_t first = 0;
        for (size_t i = 0; i < c.ends.size(); ++i) {
            EXPECT_EQ(packed.property<Range>(kProperties[i]), (Range{first, c.ends[i]})) << kProperties[i];
            first = c.ends[i];
        }
        // The layers are the channels divided by four and rounded up: 10 channels need (10 + 3) /
        // 4 = 3 layers, 13 need 4 and 20 need exactly 5.
        EXPECT_EQ(levelOf(packed["svbrdfTex"]).extents(),
                  (Extents{1, 1, static_cast<uint64_t>(first + 3) / 4, 4}));
        // Constants alone need no more than one texel.
        EXPECT_EQ(packed.property<Floats>("textureSize"), (Floats{1, 1}));
    }
}

// Maps of 2 x 1 and 1 x 2 texels share an array of 2 x 2, the larger of each dimension. Values
// that a half can't hold are brought to the largest finite one.
TEST(PackedTextures, MeetAtTheLargestSizeWithinTheRangeOfHalves)
{
    constexpr float kNan = std::numeric_limits<float>::quiet_NaN();
    Svbrdf svbrdf = makeWard();
    // The first texel has what halves can't hold: 1e6 becomes 65504, -1e6 becomes -65504, and the
    // NaN becomes 65504 too. The second texel has ordinary values.
    svbrdf.parameters[P::DiffuseColor] = makeMap(2, 1, 3, {1e6f, -1e6f, kNan, 0.5f, 0.25f, 0});
    svbrdf.parameters[P::SpecularLobes] = makeMap(1, 2, 1, {0.25f, 0.75f});
    // A single value for a colour is spread to all three of its channels.
    svbrdf.parameters[P::SpecularColor] = makeValues({0.125f});
    const Packed packed(svbrdf);
    ASSERT_TRUE(packed.isLoaded);
    const base::Texture<half>& layers = levelOf(packed["svbrdfTex"]);
    ASSERT_EQ(layers.extents(), (Extents{2, 2, 3, 4}));
    EXPECT_EQ(packed["svbrdfTex"].widthMM, 10);
    for (uint64_t y = 0; y < 2; ++y) {
        // The lobe map is enlarged from 1 x 2 to 2 x 2. Its first row is read halfway between 0.25
        // and 0.75, which gives 0.5; the last row has none after it and stays 0.75.
        const float lobe = y == 0 ? 0.5f : 0.75f; // enlarged textures are read half a texel further
        // In order: the default normal 0, 0, 1, the limited diffuse colour, the specular colour
        // and the lobe. The last two zeros fill up the third layer, as Ward uses only 10 of the 12
        // channels.
        EXPECT_EQ(texelOf(layers, 0, y, 0, 12),
                  (Floats{0, 0, 1, 65504, -65504, 65504, 0.125f, 0.125f, 0.125f, lobe, 0, 0}));
        EXPECT_EQ(texelOf(layers, 1, y, 3, 6), (Floats{0.5f, 0.25f, 0}));
    }
}

TEST(PackedTextures, AreAsLargeAsAHeightMapBesideThem)
{
    constexpr uint64_t kSize = 2400; // with twelve channels more than narrow textures may ask for
    Svbrdf svbrdf = makeWard();
    // The height map gets a texture of its own but still decides the size of the array; the other
    // parameters are defaults, which alone would give one texel.
    svbrdf.parameters[P::DisplacementHeight] = makeMap(kSize, kSize, 1, Floats(kSize * kSize));
    const Packed packed(svbrdf);
    ASSERT_TRUE(packed.isLoaded);
    EXPECT_EQ(levelOf(packed["svbrdfTex"]).extents(), (Extents{kSize, kSize, 3, 4}));
}

// A parameter with an unsuitable number of channels is replaced by its default and logged, while
// its slot keeps its width. The parameters behind it thus stay where the properties say.
TEST(PackedTextures, WhatDoesNotFitKeepsItsPlace)
{
    Svbrdf svbrdf = makeWard(true);
    // Three values are one too many for the lobe's two channels, two are too many for a rotation
    // angle, and three are too many for an index of refraction.
    svbrdf.parameters[P::SpecularLobes] = makeValues({0.1f, 0.2f, 0.3f});
    svbrdf.parameters[P::AnisotropicRotation] = makeValues({1, 2});
    svbrdf.parameters[P::ClearCoatIor] = makeValues({1.5f, 1.5f, 1.5f});
    // Has to exist before the textures are computed, since the messages are logged in the
    // constructor of Packed.
    test::CapturedLog log;
    const Packed packed(svbrdf);
    EXPECT_EQ(log.take(), Messages(3, kInvalid));
    // Isotropic, and not turned.
    EXPECT_EQ(texelOf(levelOf(packed["svbrdfTex"]), 0, 0, 9, 13), (Floats{0.5f, 0, 1, 0}));
    // The coat's texture starts with its normal in three channels, followed by the index of
    // refraction; the defaults are 0, 0, 1 and 1.
    EXPECT_EQ(texelOf(levelOf(packed["clearcoatTex"]), 0, 0, 0, 4), (Floats{0, 0, 1, 1}));

    // Nor is there less than a texel when the file has none.
    svbrdf.parameters[P::ClearCoatNormal] = svbrdf.parameters[P::ClearCoatIor] =
        std::make_shared<items::Resource>();
    EXPECT_EQ(texelOf(levelOf(Packed(svbrdf)["clearcoatTex"]), 0, 0, 0, 4), (Floats{0, 0, 1, 1}));
}

// The normal, index of refraction, transmission colour and lobe of the coat share clearcoatTex,
// while its internal reflection goes into the array of the base. The textures have different
// sizes, so a property tells how to scale the coordinates for the coat.
TEST(PackedTextures, ARoughColoredCoatHasATextureOfItsOwn)
{
    Svbrdf svbrdf = makeCoated({.normal = makeMap(1, 2, 3, {0, 0.6f, 0.8f, 0, 0, 1}, 5),
                                .ior = makeValues({1.5f}),
                                .specularLobe = makeValues({0.25f}),
                                .transmissionColor = makeValues({0.5f, 0.25f, 1}),
                                .internalReflection = makeValues({0.75f})});
    svbrdf.parameters[P::DiffuseColor] = makeMap(1, 1, 1, {0.5f}, 20);
    const Packed packed(svbrdf);
    const base::Texture<half>& layers = levelOf(packed["clearcoatTex"]);
    // The coat needs 3 + 1 + 3 + 1 = 8 channels, thus two full layers. Its two rows come from the
    // normal map, the only map among its resources.
    ASSERT_EQ(layers.extents(), (Extents{1, 2, 2, 4}));
    EXPECT_EQ(texelOf(layers, 0, 1, 0, 8), (Floats{0, 0, 1, 1.5f, 0.5f, 0.25f, 1, 0.25f}));
    // Neither 0.6 nor 0.8 is exact in a half, so the expected values are rounded in the same way;
    // the other values of the coat are exact.
    EXPECT_EQ(texelOf(layers, 0, 0, 1, 3), (Floats{half(0.6f), half(0.8f)}));
    // Ward's own parameters take channels 0 to 9, so the internal reflection follows at 10.
    EXPECT_EQ(texelOf(levelOf(packed["svbrdfTex"]), 0, 0, 10, 11), Floats{0.75f});
    EXPECT_EQ(packed.property<int32_t>("cc_no_refraction"), 0);
    // The base is 20 mm wide and the coat 5 mm, so the coat repeats 20 / 5 = 4 times across the
    // base.
    EXPECT_EQ(packed.property<Floats>("cc_uv_scale"), (Floats{4, 4}));

    // Without a size of its own, the material has the coat's.
    svbrdf.parameters[P::DiffuseColor] = nullptr;
    const Packed withoutSize(svbrdf);
    EXPECT_EQ(withoutSize.property<Floats>("cc_uv_scale"), (Floats{1, 1}));
    EXPECT_EQ(withoutSize.textures.getWidthMM(), 5);
}

TEST(PackedTextures, HeightsAndSheenAreBesideTheArray)
{
    Svbrdf svbrdf = makeSheen();
    svbrdf.parameters[P::DisplacementHeight] = makeMap(2, 1, 1, {1.5f, 2.5f});
    const Packed packed(svbrdf);
    // A height is a length and not a share, so 2.5 must arrive without being limited to 1.
    EXPECT_EQ(texelOf(levelOf(packed["displacementTex"]), 1, 0, 0, 1), Floats{2.5f});
    EXPECT_EQ(packed["displacementTex"].widthMM, 10);
    EXPECT_FALSE(packed["displacementTex"].isTextureArray);

    // The corners of the published table, with the roughness along x.
    const auto& albedos = levelOf<float>(packed["sheenETex"]);
    // The table is one value per texel and is read as floats. Its smallest corner, about 2.4e-06,
    // would lose most of its digits in a half.
    ASSERT_EQ(albedos.extents(), (Extents{16, 16, 1, 1}));
    EXPECT_FLOAT_EQ(*albedos.pixel(0, 0), 0.612733305f);
    EXPECT_FLOAT_EQ(*albedos.pixel(0, 15), 2.39393421e-06f);
    EXPECT_FLOAT_EQ(*albedos.pixel(15, 0), 0.872847497f);
}

// Each layer holds the four parameters of one lobe at one angle. The lobes of the first angle come
// first, then those of the second, so the layer is angle * 2 + lobe.
TEST(PackedTextures, GaussianLobesAreLayers)
{
    constexpr float kPi = 3.14159265f;
    // Two texels below each other with two angles of two lobes: one has the angles as slices, as they are
    // stored.
    Svbrdf svbrdf = makeSvbrdf({.model = SpecularModelType::Gaussian,
                                .isAnisotropic = true,
                                .numGaussLobes = 2,
                                .numGaussParams = 4,
                                .gaussThetaAngles = {0, 1}});
    // The first lobe: 16 values make two slices of two rows, one slice per angle. Row 0 is 1 to 4
    // at the first angle and 11 to 14 at the second.
    const ResourcePointer slices = makeMap(1, 2, 4, {1, 2, 3, 4, 5, 6, 7, 8, 11, 12, 13, 14, 15, 16, 17, 18});
    // The second lobe has both angles in one slice with eight channels: row 0 is 21 to 24 for the
    // first angle, then 31 to 34 for the second.
    const ResourcePointer channels =
        makeMap(1, 2, 8, {21, 22, 23, 24, 31, 32, 33, 34, 25, 26, 27, 28, 35, 36, 37, 38});
    // Each plane of the resource is one lobe. The added plane comes under the origin of the
    // resource it joins, so both lobes are turned around together.
    slices->planes.push_back(channels->planes.front());
    slices->textureOrigin = base::TextureOrigin::BottomLeft;
    svbrdf.parameters[P::GaussianLobes] = slices;
    // This map keeps the top left origin and isn't turned around, so the quarter turn belongs to
    // the lower row of the result, which has the values of the upper source row.
    svbrdf.parameters[P::AnisotropicRotation] = makeMap(1, 2, 1, {0, kPi / 2});
    test::CapturedLog log;
    const Packed packed(svbrdf);
    EXPECT_EQ(log.take(), Messages{});
    // The angles are filled up with zeros to four, the most that the shaders take.
    EXPECT_EQ(packed.property<Floats>("gaussian_thetas"), (Floats{0, 1, 0, 0}));
    const base::Texture<half>& layers = levelOf(packed["gaussianTex"]);
    ASSERT_EQ(layers.extents(), (Extents{1, 2, 4, 4}));
    // The rows are turned around, and the lower one's lobes by a quarter.
    EXPECT_EQ(texelOf(layers, 0, 0, 0, 16),
              (Floats{5, 6, 7, 8, 25, 26, 27, 28, 15, 16, 17, 18, 35, 36, 37, 38}));
    // A quarter turn takes the first two parameters x, y to y, -x: 1, 2 becomes 2, -1. The other
    // two don't depend on the direction and stay 3, 4.
    EXPECT_EQ(texelOf(layers, 0, 1, 0, 16),
              (Floats{2, -1, 3, 4, 22, -21, 23, 24, 12, -11, 13, 14, 32, -31, 33, 34}));

    // Too large for a half, at the second angle only.
    svbrdf.parameters[P::AnisotropicRotation] = nullptr;
    // One plane for a model of two lobes, hence the message below. The value 70000 lies above
    // 65504, the largest half, so the whole texture has to be of floats.
    svbrdf.parameters[P::GaussianLobes] = makeMap(1, 1, 8, {1, 2, 3, 4, 5, 70000, 7, 8});
    const Packed large(svbrdf);
    EXPECT_EQ(log.take().size(), 1u) << "a lobe is missing";
    const auto& floats = levelOf<float>(large["gaussianTex"]);
    // With a single lobe the second angle is layer 1. Its values are 5, 70000, 7, 8, so the large
    // one is component 1.
    EXPECT_EQ(floats.pixel(0, 0, 1)[1], 70000);
}

// Too many angles leave gaussianTex out altogether. Values that don't fit the model are only
// logged, and the texture is still there.
TEST(PackedTextures, TellWhichGaussianLobesShadersCannotDraw)
{
    const struct
    {
        SpecularModelType model;
        // The number of regular angles. Each case also has one integral angle, which the message
        // for Gaussian2 counts separately.
        size_t numAngles;
        Floats values;
        std::vector<std::string> textures;
        Messages messages;
    } cases[] = {
        {SpecularModelType::Gaussian2, 1, {0.25f, 0.5f}, {"svbrdfTex", "gaussianTex"}, {}},
        {SpecularModelType::Gaussian2,
         1,
         Floats(5),
         {"svbrdfTex", "gaussianTex"},
         {"warning: Invalid or unsupported resources for Gaussian2 model encountered."}},
        {SpecularModelType::Gaussian2,
         5,
         Floats(2),
         {"svbrdfTex"},
         {"warning: Unsupported Gaussian2 model with 5 regular and 1 integral theta angles encountered."}},
        {SpecularModelType::Gaussian,
         5,
         Floats(2),
         {"svbrdfTex"},
         {"warning: Unsupported Gaussian model with 5 theta angles encountered. (Only up to 4 angles are "
          "supported.)"}},
        {SpecularModelType::Gaussian,
         1,
         Floats(3),
         {"svbrdfTex", "gaussianTex"},
         {"warning: Invalid size of Gaussian lobe resource.",
          "warning: Invalid or unsupported resources for Gaussian model encountered. (For Gaussian lobes, "
          "only "
          "resource lookups with exactly one resource per lobe are supported yet.)"}},
    };
    for (const auto& c : cases) {
        // One lobe with two parameters, so two values are right for a single angle, while the
        // cases with three or five values don't fit.
        Svbrdf svbrdf = makeSvbrdf({.model = c.model,
                                    .variant = base::SpecularModelVariant::Ward1992,
                                    .originalModel = SpecularModelType::Ward,
                                    .numGaussLobes = 1,
                                    .numGaussParams = 2,
                                    .gaussThetaAngles = Floats(c.numAngles),
                                    .integralThetaAngles = {0}});
        svbrdf.parameters[P::GaussianLobes] = makeValues(c.values);
        test::CapturedLog log;
        const Packed packed(svbrdf);
        EXPECT_EQ(log.take(), c.messages);
        EXPECT_EQ(namesOf(packed.textures), c.textures);
        if (c.messages.empty()) {
            EXPECT_EQ(texelOf(levelOf(packed["gaussianTex"]), 0, 0, 0, 2), c.values);
        }
    }
}

// The array covers the largest map at the density of the finest one. The colour has 2 texels on 10
// mm, or 5 mm each; the lobes cover 20 mm, so the width is 20 / 5 = 4 texels.
TEST(PackedTextures, KeepTheDetailOfAFineMapBesideALargeOne)
{
    Svbrdf svbrdf = makeWard();
    svbrdf.parameters[P::DiffuseColor] = makeMap(2, 1, 3, {0, 0, 0, 1, 1, 1}, 10);
    svbrdf.parameters[P::SpecularLobes] = makeMap(2, 1, 1, {0.5f, 0.5f}, 20);
    const Packed packed(svbrdf);
    EXPECT_EQ(packed.property<Floats>("textureSize"), (Floats{4, 1}));
    // The colour map is 10 mm wide and repeats twice over the 20 mm, giving 0, 1, 0, 1. Channel 3
    // is the first of the diffuse colour.
    for (uint64_t x = 0; x < 4; ++x)
        EXPECT_EQ(texelOf(levelOf(packed["svbrdfTex"]), x, 0, 3, 4), Floats{x % 2 == 0 ? 0.0f : 1.0f});
}

TEST(PackedTextures, RefuseWhatNoShaderCanTake)
{
    const auto spectral = color::makeSpectralColorSpec(Floats{400, 500, 600}, "spectral");
    Svbrdf forSpectra = makeWard();
    // The SVBRDF's own colour spec is what counts here: the target that Packed asks for is still
    // sRGB.
    forSpectra.setTargetColorSpec(spectral, false);
    Svbrdf tooLarge = makeWard();
    // Each map is small, but an array for both would need 65536 x 65536 texels, more than four
    // thousand million, so it must be refused before anything of that size is made.
    tooLarge.parameters[P::DiffuseColor] = makeMap(65536, 1, 1, Floats(65536));
    tooLarge.parameters[P::SpecularLobes] = makeMap(1, 65536, 1, Floats(65536));
    const std::pair<Svbrdf, const char*> cases[] = {
        {forSpectra, "error: ID_MELIDUS_GLSL requires trichromatic target color spec"},
        {tooLarge, "error: The sizes of the textures are too different for one texture"},
        {Svbrdf(), "error: Invalid texture index (no textures available)"},
    };
    for (const auto& [svbrdf, reason] : cases) {
        test::CapturedLog log;
        EXPECT_FALSE(Packed(svbrdf).isLoaded);
        EXPECT_EQ(log.take(), Messages{reason});
    }
}

} // namespace
} // namespace zel::decode
