// What hosts get from a decoder with values of every kind.

#include <zel/decoding/texture_decoder.h>

#include <array>
#include <limits>
#include <memory>

#include <gtest/gtest.h>

#include "decode/texture/decoder_registry.h"
#include "interface/owned.h"
#include "support/captured_log.h"
#include "support/material_builder.h"
#include "support/opened_file.h"

namespace zel::interface {
namespace {

using base::half;
using Bytes = std::vector<unsigned char>;
using Floats = std::vector<float>;
using Messages = std::vector<std::string>;

constexpr float kNan = std::numeric_limits<float>::quiet_NaN();

// Makes a row of texels with one channel. T has to be named in calls with braces, as it can't be
// deduced from them.
template <class T>
std::shared_ptr<const base::Texture<T>> makeLevel(const std::vector<T>& values)
{
    auto level = std::make_shared<base::Texture<T>>();
    level->assignFromBuffer(values.size(), 1, 1, 1, values.data());
    return level;
}

/// Hands out one texture of each type and an empty one, and has a layer.
class MadeTextures final : public decode::TextureDecoder
{
public:
    MadeTextures() : TextureDecoder(decode::RepresentationClass::Svbsdf) {}

    int getNumLayers() const override { return 1; }
    std::unique_ptr<TextureDecoder> createLayerDecoder(int index, base::ProgressListener*) const override
    {
        // Index 0 is the one layer; null for others makes the public createLayerDecoder() report a
        // failure.
        return index == 0 ? std::make_unique<MadeTextures>() : nullptr;
    }
    color::ColorTransformPointer getTextureDataColorTransform(size_t texture) const override
    {
        // Null means that there is no matrix to give, which getTextureDataToSpectralTransform()
        // answers with false and no message.
        return texture == 0 ? color::makeMatrixColorTransform(color::FloatMatrix{{1, 2, 3}, {4, 5, 6}})
                            : nullptr;
    }
    bool loadFromNode(container::ZelRepresentationNode& node, const decode::TextureTarget& target,
                      base::ProgressListener*) override
    {
        // The values leave the range of bytes on both sides and include a NaN, so that conversions
        // have to clamp. The second level of the floats and the texture without levels are for the
        // bounds checks.
        textures_ = {
            {"bytes", decode::TextureLevels<unsigned char>{makeLevel<unsigned char>({0, 51, 255})}},
            {"halves", decode::TextureLevels<half>{makeLevel<half>({half(0.5f), half(-1.0f), half(3.0f)})}},
            {"floats", decode::TextureLevels<float>{makeLevel<float>({-0.2f, 0.5f, kNan}),
                                                    makeLevel<float>({1 / 3.0f})}},
            {"nothing", decode::TextureLevels<float>{}},
        };
        // Texture 0 alone gets a sampler, the array flag and a size; the others show the defaults.
        textures_[0].sampler = decode::kSurfaceSampler;
        textures_[0].isTextureArray = true;
        textures_[0].heightMM = 20;
        // Not sorted by name, unlike what hosts see. The values have the types 5, 4, 3 and 2, in
        // this order.
        properties_ = {{"cc_uv_scale", Floats{10, 5, 2.5f}},
                       {"IOR", 1.5f},
                       {"textureSize", std::vector<int32_t>{640, 480}},
                       {"a flag", 1}};
        return beginLoading(node, target);
    }
};

class AnswersOfTextureDecoders : public testing::Test
{
protected:
    AnswersOfTextureDecoders()
    {
        // Has to come before create(), which then builds MadeTextures for this type of
        // representation. The fixture is built anew for each test, so the creator is registered
        // each time.
        decode::registerTextureDecoderCreator(
            "org.zelmd.Bdi",
            []() -> std::unique_ptr<decode::TextureDecoder> { return std::make_unique<MadeTextures>(); });
        test::ZelFileBuilder builder;
        test::MaterialBuilder material(builder);
        // A colour with wavelengths, since createSpectral() refuses representations without
        // spectral data.
        material.set(material.addRepresentation("Bdi", "Unknown"), "Color",
                     {.values = {1, 1, 1}, .colorSpec = "400,500,600 nm"});
        // The file and the wavelengths go away with this constructor, while the decoders serve the
        // whole test.
        test::OpenedFile file(builder);
        auto* handle = firstRepresentation(file);
        decoder_ = TextureDecoder::create(handle, "sRGB,E", 0, 0);
        const float wavelengths[] = {450, 550, 650};
        spectralDecoder_ = TextureDecoder::createSpectral(handle, wavelengths, 3, 1, 0);
    }
    ~AnswersOfTextureDecoders() override
    {
        // Destroys through the address of the pointer; the test of layers uses the member
        // destroy() instead.
        TextureDecoder::destroy(&decoder_);
        TextureDecoder::destroy(&spectralDecoder_);
    }

    TextureDecoder* decoder_;
    TextureDecoder* spectralDecoder_;
};

// T and type have to agree: unsigned char with 6, float with 4, half with 0. getTextureData()
// isn't told the size of the buffer, so count must cover the whole level.
template <class T>
std::vector<T> readData(const TextureDecoder& decoder, int texture, int level, int type, size_t count = 3)
{
    std::vector<T> values(count);
    EXPECT_TRUE(decoder.getTextureData(texture, level, type, values.data())) << texture << ", " << type;
    return values;
}

TEST_F(AnswersOfTextureDecoders, TexelsComeInTheTypeThatTheHostWants)
{
    // A half has 11 digits: the nearest to 1 / 5 is 1638 / 8192.
    EXPECT_EQ(readData<unsigned char>(*decoder_, 0, 0, 6), (Bytes{0, 51, 255}));
    EXPECT_EQ(readData<float>(*decoder_, 0, 0, 4), (Floats{0, 0.2f, 1}));
    EXPECT_EQ(readData<half>(*decoder_, 0, 0, 0),
              (std::vector<half>{half(0.0f), half(1638 / 8192.0f), half(1.0f)}));
    // 0.5 * 255 = 127.5 is rounded up to 128; -1 and 3 are clamped to 0 and 255.
    EXPECT_EQ(readData<unsigned char>(*decoder_, 1, 0, 6), (Bytes{128, 0, 255}));
    EXPECT_EQ(readData<float>(*decoder_, 1, 0, 4), (Floats{0.5f, -1, 3}));
    // -0.2 is clamped to 0, and NaN becomes 0 as well.
    EXPECT_EQ(readData<unsigned char>(*decoder_, 2, 0, 6), (Bytes{0, 128, 0}));
    // Between 1/4 and 1/2 halves are 1 / 4096 apart, and 4096 / 3 = 1365.33 is nearest to 1365.
    EXPECT_EQ(readData<half>(*decoder_, 2, 1, 0, 1)[0], half(1365 / 4096.0f));
}

TEST_F(AnswersOfTextureDecoders, ATextureOrLevelThatThereIsNotIsFalse)
{
    // Textures run from 0 to 3. The pair {2, 2} is just past two levels, and {3, 0} asks a texture
    // that has none.
    const struct
    {
        int texture, level;
    } cases[] = {{-1, 0}, {4, 0}, {0, -1}, {0, 1}, {1, 1}, {2, 2}, {3, 0}};
    test::CapturedLog log;
    for (const auto& [texture, level] : cases) {
        // The 7s show that a refused call writes nothing; one int can stand for all five outputs
        // because none may change.
        float value = 7;
        int unchanged = 7;
        EXPECT_FALSE(decoder_->getTextureData(texture, level, 4, &value)) << texture << ", " << level;
        EXPECT_FALSE(
            decoder_->getTextureSize(texture, level, unchanged, unchanged, unchanged, unchanged, unchanged))
            << texture << ", " << level;
        EXPECT_TRUE(value == 7 && unchanged == 7) << texture << ", " << level;
    }
    EXPECT_FALSE(decoder_->getTextureData(0, 0, 4, nullptr));
    EXPECT_EQ(log.take(), Messages{});
    float value;
    // A texture that exists, asked for in a type that isn't offered, is the case that gets logged.
    EXPECT_FALSE(decoder_->getTextureData(0, 0, 5, &value));
    EXPECT_EQ(log.take(), Messages{"error: getTextureData(): unsupported datatype"});

    EXPECT_EQ(decoder_->getTextureNumMipLevels(2), 2);
    EXPECT_EQ(decoder_->getTextureNumMipLevels(3), 0);
    EXPECT_EQ(decoder_->getTextureNumMipLevels(4), 0);
}

TEST_F(AnswersOfTextureDecoders, TexturesTellHowToReadThem)
{
    // The names below refer to the elements of this array, so one comparison covers all five
    // answers.
    std::array<int, 5> sampler{};
    auto& [minFilter, magFilter, wrapS, wrapT, wrapR] = sampler;
    bool isArray = false;
    EXPECT_TRUE(decoder_->getTextureParams(0, minFilter, magFilter, wrapS, wrapT, wrapR, isArray));
    EXPECT_EQ(sampler, (std::array{0x2703, 0x2601, 0x2901, 0x2901, 0x812F}));
    EXPECT_TRUE(isArray);
    EXPECT_TRUE(decoder_->getTextureParams(1, minFilter, magFilter, wrapS, wrapT, wrapR, isArray));
    EXPECT_EQ(sampler, (std::array{0x2600, 0x2600, 0x812F, 0x812F, 0x812F}));

    float width, height;
    EXPECT_TRUE(decoder_->getTextureSizeMM(0, width, height));
    EXPECT_EQ(height, 20);
    EXPECT_FALSE(decoder_->getTextureSizeMM(1, width, height));

    // Three characters and the zero fit, and a cut name still counts as success.
    char name[4];
    EXPECT_TRUE(decoder_->getTextureName(0, name, sizeof name));
    EXPECT_STREQ(name, "byt");
    EXPECT_TRUE(decoder_->getTextureName(0, nullptr, 0));
    EXPECT_FALSE(decoder_->getTextureName(-1, name, sizeof name));
}

TEST_F(AnswersOfTextureDecoders, PropertiesAreOrderedByTheirBytes)
{
    // 'I' is 73 and 'a' is 97, so the capital comes first whatever the order of insertion. The
    // single values have types 4 and 2, the arrays 5 and 3.
    const struct
    {
        const char* name;
        int type, numElements;
    } cases[] = {{"IOR", 4, 1}, {"a flag", 2, 1}, {"cc_uv_scale", 5, 3}, {"textureSize", 3, 2}};
    ASSERT_EQ(decoder_->getNumProperties(), 4);
    for (int i = 0; i < 4; ++i) {
        char name[32];
        EXPECT_TRUE(decoder_->getPropertyName(i, name, sizeof name));
        EXPECT_STREQ(name, cases[i].name);
        EXPECT_EQ(decoder_->getPropertyType(i), cases[i].type) << name;
        EXPECT_EQ(decoder_->getPropertyNumElems(i), cases[i].numElements) << name;
        EXPECT_EQ(decoder_->getPropertySize(i), 4 * cases[i].numElements) << name;
        EXPECT_EQ(decoder_->getPropertyLen(i), 4 * cases[i].numElements) << name;
    }
    Floats scale(3);
    // Three floats need 12 bytes: with 11 nothing is copied at all, not even the first two.
    EXPECT_FALSE(decoder_->getProperty(2, scale.data(), 0, 11));
    EXPECT_EQ(scale, Floats(3));
    EXPECT_TRUE(decoder_->getProperty(2, scale.data(), 0, 12));
    EXPECT_EQ(scale, (Floats{10, 5, 2.5f}));
    EXPECT_FALSE(decoder_->getProperty(2, scale.data(), 0, -1) || decoder_->getProperty(2, nullptr, 0, 12));
    for (const int index : {-1, 4}) {
        char name[32];
        EXPECT_FALSE(decoder_->getPropertyName(index, name, sizeof name));
        EXPECT_EQ(decoder_->getPropertyType(index) + decoder_->getPropertySize(index) +
                      decoder_->getPropertyNumElems(index),
                  0);
    }
}

TEST_F(AnswersOfTextureDecoders, LayersHaveDecodersOfTheirOwn)
{
    EXPECT_EQ(decoder_->getNumLayers(), 1);
    // The caller owns the layer's decoder and has to destroy it.
    TextureDecoder* layer = decoder_->createLayerDecoder(0);
    ASSERT_TRUE(layer);
    EXPECT_TRUE(layer->hasTransmissionModel());
    layer->destroy();
    test::CapturedLog log;
    for (const int index : {-1, 1}) {
        EXPECT_FALSE(decoder_->createLayerDecoder(index));
        EXPECT_EQ(log.take(), Messages{"error: zel::decoding::v1_9::TextureDecoder::createLayerDecoder(): "
                                       "TextureDecoder creation failed"});
    }
}

TEST_F(AnswersOfTextureDecoders, TheWayToSpectraIsAMatrix)
{
    Floats matrix(6);
    EXPECT_TRUE(spectralDecoder_->getTextureDataToSpectralTransform(0, matrix.data(), 6, false));
    EXPECT_EQ(matrix, (Floats{1, 2, 3, 4, 5, 6}));
    EXPECT_TRUE(spectralDecoder_->getTextureDataToSpectralTransform(0, matrix.data(), 6, true));
    // Transposed, the 2 x 3 matrix is written column by column, so 1 and 4 come first.
    EXPECT_EQ(matrix, (Floats{1, 4, 2, 5, 3, 6}));

    // The number of entries must match exactly: 9 is refused although 6 would fit.
    const struct
    {
        const TextureDecoder* decoder;
        int texture;
        float* matrix;
        int numEntries;
        const char* reason;
    } cases[] = {
        {decoder_, 0, matrix.data(), 6, "This function requires a spectral TextureDecoder"},
        {spectralDecoder_, 4, matrix.data(), 6, "Invalid value for index"},
        {spectralDecoder_, 0, nullptr, 6, "Invalid value for pOutMatrix"},
        {spectralDecoder_, 0, matrix.data(), 9, "Invalid value for iNumMatrixEntries: expected 6"},
        {spectralDecoder_, 1, matrix.data(), 6, nullptr}, // holds the spectra themselves
    };
    test::CapturedLog log;
    for (const auto& c : cases) {
        EXPECT_FALSE(c.decoder->getTextureDataToSpectralTransform(c.texture, c.matrix, c.numEntries, false));
        const std::string function =
            "error: zel::decoding::v1_9::TextureDecoder::getTextureDataToSpectralTransform(): ";
        EXPECT_EQ(log.take(), c.reason ? Messages{function + c.reason} : Messages{});
    }
}

} // namespace
} // namespace zel::interface
