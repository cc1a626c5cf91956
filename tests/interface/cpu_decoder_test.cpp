/*
 * Tests the decoder that evaluates materials on the CPU: colours against values worked out by
 * hand, creation from good and bad arguments, prefetched texels, concurrent use, null arguments
 * and preview images. A material is described with MaterialBuilder, and decode() turns it into a
 * decoder whose file is already gone, so the decoder has to hold all that it needs. Tests that
 * need the handle again keep the file open instead. Refused calls are recognized by their exact
 * messages, and an empty log is checked where silence is expected.
 */
#include <zel/decoding/cpu_decoder.h>

#include <array>
#include <cmath>
#include <functional>
#include <limits>
#include <memory>
#include <thread>

#include <gtest/gtest.h>

#include "interface/owned.h"
#include "support/captured_log.h"
#include "support/material_builder.h"
#include "support/opened_file.h"

namespace zel::interface {
namespace {

using test::CapturedLog;
using test::MaterialBuilder;
using test::OpenedFile;
using test::ZelFileBuilder;
using Color = std::array<float, 3>;
using Messages = std::vector<std::string>;

constexpr float kPi = 3.14159265f;
constexpr float kUp[] = {0, 0, 1};
constexpr float kSlanted[] = {0.6f, 0, 0.8f};

using Decoder = Owned<CPUDecoder>;

/// From a file that is closed and gone by the time that the decoder is used.
Decoder decode(const ZelFileBuilder& builder, int origin = 0, const char* colorSpace = "sRGB,E")
{
    OpenedFile file(builder, true);
    return Decoder(CPUDecoder::create(firstRepresentation(file), colorSpace, origin));
}

// Samples one point without asking for alpha; the direction after the light is kUp throughout. An
// empty texel is passed as null, which makes the decoder look up the position itself.
Color eval(const CPUDecoder& decoder, std::array<float, 2> position, const float* light = kUp,
           const std::vector<char>& texel = {})
{
    // A valid colour isn't negative, so -1 left in the result shows that the call was refused and
    // wrote nothing.
    Color color{-1, -1, -1};
    decoder.eval(color.data(), nullptr, light, kUp, position.data(), texel.empty() ? nullptr : texel.data(),
                 static_cast<int>(texel.size()));
    return color;
}

/// Red above green, without specular reflection unless a test gives some.
MaterialBuilder::Svbrdf addRedAboveGreen(MaterialBuilder& material, float specular = 0)
{
    const auto svbrdf = material.addSvbrdf();
    // Two rows of one pixel, the first at the top. Red is 1 but green only 0.5, so a mix-up of
    // rows or of channels changes the numbers.
    material.set(svbrdf.diffuse, "Color",
                 {.height = 2,
                  .values = {1, 0, 0, /**/ 0, 0.5f, 0},
                  .sizeMM = 20,
                  .colorSpec = "sRGB,E",
                  .origin = "TOP_LEFT"});
    material.set(svbrdf.specular, "Color", {.values = {specular, specular, specular}, .colorSpec = "sRGB,E"});
    material.set(svbrdf.specular, "Lobes", {.values = {0.5f}});
    return svbrdf;
}

/// The same below a coat of glass that doesn't bend light.
void addCoated(MaterialBuilder& material)
{
    const auto coat = material.addRepresentation("ClearCoatFilter", "SVBRDF");
    coat.set("NoRefraction", true);
    material.set(coat, "IOR", {.values = {1.5f}});
    const auto models = coat.group("@Input", "Svbrdf").group("@Operands", "Enumeration<Representation>");
    material.set(models.group("0", "LambertDiffuseModel"), "Color",
                 {.values = {0.5f, 0.5f, 0.5f}, .colorSpec = "sRGB,E"});
    const auto specular = models.group("1", "WardSpecularModel");
    material.set(specular, "Color", {.values = {0, 0, 0}, .colorSpec = "sRGB,E"});
}

TEST(CPUDecoder, EvaluatesTheMaterialOfAClosedFile)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    addRedAboveGreen(material, 0.2f);
    // With origin 0 the second coordinate counts from the top, with 1 from the bottom, so the red
    // row is found at 0.25 or at 0.75. These are the centres of the two rows, where interpolation
    // between them would have no effect.
    for (const int origin : {0, 1}) {
        SCOPED_TRACE(origin);
        const Decoder decoder = decode(builder, origin);
        ASSERT_TRUE(decoder);
        EXPECT_EQ(decoder->getWidthPixel(), 1);
        EXPECT_EQ(decoder->getHeightPixel(), 2);
        EXPECT_EQ(decoder->getWidthMM(), 20);
        EXPECT_EQ(decoder->getHeightMM(), 20);
        EXPECT_EQ(decoder->getTargetTextureOrigin(), origin);
        EXPECT_FALSE(decoder->hasAlphaTransparency());
        EXPECT_FALSE(decoder->hasDiracTransmission());
        EXPECT_FALSE(decoder->hasCoatingWithDiracReflection());

        // Along the normal the GGX distribution is 1 / (pi a^2), and a quarter of it is reflected.
        const float lobe = 0.2f / (4 * kPi * 0.5f * 0.5f);
        // The lobe is 0.2 / (4 pi * 0.25) = 0.0637 and is added to each channel. Red comes to
        // 0.3183 + 0.0637 = 0.3820, and green in the other row to 0.1592 + 0.0637 = 0.2228.
        const Color red = eval(*decoder, {0.5f, origin == 0 ? 0.25f : 0.75f});
        EXPECT_NEAR(red[0], 1 / kPi + lobe, 1e-6f);
        EXPECT_NEAR(red[1], lobe, 1e-6f);
        const Color green = eval(*decoder, {0.5f, origin == 0 ? 0.75f : 0.25f});
        EXPECT_NEAR(green[0], lobe, 1e-6f);
        EXPECT_NEAR(green[1], 0.5f / kPi + lobe, 1e-6f);
    }
}

TEST(CPUDecoder, ASmoothCoatReflectsLikeAMirrorAndDimsTheRest)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    addCoated(material);
    const Decoder decoder = decode(builder);
    ASSERT_TRUE(decoder);
    EXPECT_TRUE(decoder->hasCoatingWithDiracReflection());

    // Glass reflects 0.04 along the normal, in and out.
    const float position[] = {0, 0};
    // The index of refraction 1.5 gives (0.5 / 2.5)^2 = 0.04, which leaves 0.96 on the way in and
    // again on the way out: 0.1592 * 0.9216 = 0.1467. The mirror reflection isn't part of this
    // result, although both directions lie along the normal, just where it would be seen.
    EXPECT_NEAR(eval(*decoder, {})[0], 0.5f / kPi * 0.96f * 0.96f, 1e-6f);
    Color color;
    Color direction;
    // The mirrored share has a call of its own, which returns the direction along with the colour:
    // x changes its sign and z stays.
    decoder->evalDiracReflection(color.data(), kUp, direction.data(), position);
    EXPECT_NEAR(color[2], 0.04f, 1e-6f);
    decoder->evalDiracReflection(color.data(), kSlanted, direction.data(), position);
    EXPECT_NEAR(direction[0], -0.6f, 1e-6f);
    EXPECT_NEAR(direction[2], 0.8f, 1e-6f);
}

TEST(CPUDecoder, EvaluatesAtWavelengths)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    const auto svbrdf = material.addSvbrdf();
    material.set(svbrdf.diffuse, "Color", {.values = {0.1f, 0.2f, 0.3f}, .colorSpec = "400,500,600 nm"});
    material.set(svbrdf.specular, "Color", {.values = {0, 0, 0}, .colorSpec = "400,500,600 nm"});
    OpenedFile file(builder);
    auto* representation = firstRepresentation(file);
    // The fourth entry is only for the call below that passes a count of 4 and must be refused;
    // the decoder is made from the first three.
    const float wavelengths[] = {400, 500, 600, std::numeric_limits<float>::quiet_NaN()};
    const Decoder decoder(CPUDecoder::createSpectral(representation, wavelengths, 3, 0));
    ASSERT_TRUE(decoder);
    // A Color has room for three values, one per wavelength, so the helper fits only while three
    // wavelengths are asked for.
    const Color color = eval(*decoder, {});
    for (int i = 0; i < 3; ++i)
        EXPECT_NEAR(color[i], 0.1f * (i + 1) / kPi, 1e-6f) << wavelengths[i];

    CapturedLog log;
    const std::string prefix = "error: zel::decoding::v1_9::CPUDecoder::createSpectral(): Invalid value for ";
    EXPECT_FALSE(CPUDecoder::createSpectral(representation, wavelengths, 0, 0));
    EXPECT_EQ(log.take(), Messages{prefix + "iNumTargetWavelengths"});
    EXPECT_FALSE(CPUDecoder::createSpectral(representation, nullptr, 3, 0));
    EXPECT_EQ(log.take(), Messages{prefix + "pfTargetWavelengths"});
    EXPECT_FALSE(CPUDecoder::createSpectral(representation, wavelengths, 4, 0));
    EXPECT_EQ(log.take(), Messages{prefix + "pfTargetWavelengths"});
    // A null handle gives null without a message here, unlike in create(), for which the next test
    // expects one.
    EXPECT_FALSE(CPUDecoder::createSpectral(nullptr, wavelengths, 3, 0));
    EXPECT_EQ(log.take(), Messages());
}

TEST(CPUDecoder, SaysWhyItCantBeCreated)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    addRedAboveGreen(material);
    // Representation 1 is stored with a version that is too new for the decoder, and
    // representation 2 holds a model that it can't evaluate. Their order here gives the indices
    // used below.
    material.addRepresentation("Svbrdf", "SVBRDF", {2, 0, 0});
    material.addRepresentation("Svbrdf", "SVBRDF")
        .group("@Operands", "Enumeration<Representation>")
        .group("0", "CookTorranceSpecularModel")
        .set("Fresnel", true)
        .set("Anisotropic", true);
    OpenedFile file(builder);
    auto* good = firstRepresentation(file);
    auto* tooNew = handleOn<ZelRepresentationHandle>(&file.representation(1));
    auto* notEvaluated = handleOn<ZelRepresentationHandle>(&file.representation(2));
    // A real node of the wrong kind: the material itself and not one of its representations. The
    // cast is needed because the handle types would otherwise keep it out.
    auto* notOne =
        reinterpret_cast<ZelRepresentationHandle*>(&file.get<container::ZelBaseNode>("@Materials/Fabric"));
    const float wavelength = 500;

    const std::string prefix = "error: zel::decoding::v1_9::CPUDecoder::create";
    const struct
    {
        const char* name;
        std::function<CPUDecoder*()> create;
        // Empty where null is returned without a word, as for the later version. The expected
        // texts show that some messages don't name the function.
        Messages log;
    } cases[] = {
        {"material",
         [&] { return CPUDecoder::create(notOne, "sRGB,E", 0); },
         {prefix + "(): Invalid value for hZelRepresentation"}},
        {"null",
         [&] { return CPUDecoder::create(nullptr, "sRGB,E", 0); },
         {prefix + "(): Invalid value for hZelRepresentation"}},
        {"no colour space",
         [&] { return CPUDecoder::create(good, nullptr, 0); },
         {prefix + "(): Invalid value for sTargetColorSpace"}},
        {"unknown colour space",
         [&] { return CPUDecoder::create(good, "E", 0); },
         {prefix + "(): Invalid value for sTargetColorSpace"}},
        {"origin",
         [&] { return CPUDecoder::create(good, "sRGB,E", 2); },
         {"error: Invalid value for texture origin argument"}},
        {"later version", [&] { return CPUDecoder::create(tooNew, "sRGB,E", 0); }, {}},
        {"a model for textures alone",
         [&] { return CPUDecoder::create(notEvaluated, "sRGB,E", 0); },
         {"error: Anisotropic CookTorrance not implemented yet!"}},
        {"spectral material", [&] { return CPUDecoder::createSpectral(notOne, &wavelength, 1, 0); }, {}},
        {"no spectra",
         [&] { return CPUDecoder::createSpectral(good, &wavelength, 1, 0); },
         {prefix +
          "Spectral(): Cannot create a spectral decoder for a representation without spectral data"}},
    };
    CapturedLog log;
    for (const auto& c : cases) {
        EXPECT_FALSE(c.create()) << c.name;
        EXPECT_EQ(log.take(), c.log) << c.name;
    }
}

TEST(CPUDecoder, APrefetchedTexelGivesTheSameBits)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    addRedAboveGreen(material, 0.2f);
    const Decoder decoder = decode(builder);
    std::vector<char> texel(decoder->getTexelPrefetchBufferSize());
    for (const float v : {0.2f, 0.7f}) {
        const float position[] = {0.5f, v};
        decoder->prefetchTexelForEval(position, texel.data(), static_cast<int>(texel.size()));
        // The prefetched call is given position (0, 0) and must still match the direct one at v,
        // so the texel takes the place of the position. The comparison is exact, without a
        // tolerance.
        EXPECT_EQ(eval(*decoder, {}, kSlanted, texel), eval(*decoder, {0.5f, v}, kSlanted)) << v;
    }

    CapturedLog log;
    const std::string prefix = "error: zel::decoding::v1_9::CPUDecoder::";
    // One byte more makes the size wrong for eval() and also leaves room for the shifted pointer
    // further down.
    texel.resize(texel.size() + 1);
    EXPECT_EQ(eval(*decoder, {}, kUp, texel), (Color{-1, -1, -1}));
    EXPECT_EQ(log.take(), Messages{prefix + "eval(): Invalid size of prefetch buffer"});
    const float position[] = {0, 0};
    // The size is still wrong here, but the pointer is what gets reported.
    decoder->prefetchTexelForEval(position, nullptr, static_cast<int>(texel.size()));
    EXPECT_EQ(log.take(), Messages{prefix + "prefetchTexelForEval(): Invalid value for pPrefetchBuf"});
    // With one byte taken off the size is right again, so it is the odd address that is refused: a
    // buffer has to be aligned as well as of the right size.
    decoder->prefetchTexelForEval(position, texel.data() + 1, static_cast<int>(texel.size() - 1));
    EXPECT_EQ(log.take(), Messages{prefix + "prefetchTexelForEval(): Invalid value for pPrefetchBuf"});
}

TEST(CPUDecoder, ServesManyThreadsAtOnce)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    addRedAboveGreen(material, 0.2f);
    const Decoder decoder = decode(builder);
    // The position runs up to 1999 * 0.013 = 25.987, far beyond a single repeat of the texture,
    // and the light changes at every step, so the threads keep asking the shared decoder for
    // different things.
    const auto evaluateAll = [&] {
        std::vector<Color> colors;
        for (int i = 0; i < 2000; ++i)
            colors.push_back(eval(*decoder, {0.5f, i * 0.013f}, i % 2 ? kUp : kSlanted));
        return colors;
    };
    const auto expected = evaluateAll();
    // Each thread writes to an element of its own, so no lock is needed. The array has to outlive
    // the threads, and its contents may be compared only after they are joined.
    std::array<std::vector<Color>, 8> results;
    std::vector<std::thread> threads;
    for (auto& result : results)
        threads.emplace_back([&] { result = evaluateAll(); });
    for (auto& thread : threads)
        thread.join();
    for (const auto& result : results)
        EXPECT_EQ(result, expected);
}

/// Compilers and sanitizers object if they notice.
[[gnu::no_sanitize("null")]] void destroyNull()
{
    CPUDecoder* volatile null = nullptr;
    null->destroy();
}

TEST(CPUDecoder, OutputsAndHandlesMayBeNull)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    addRedAboveGreen(material);
    CPUDecoder* decoder = decode(builder).release();
    CapturedLog log;
    decoder->eval(nullptr, nullptr, kUp, kUp, nullptr);
    EXPECT_EQ(log.take(), Messages{"error: zel::decoding::v1_9::CPUDecoder::eval(): Invalid output argument "
                                   "(null pointer)"});
    Color color;
    // Without a light the result is black and not an error, and the empty log at the end confirms
    // that. The colour isn't initialized, so the zeros have to come from eval().
    decoder->eval(color.data(), nullptr, nullptr, kUp, nullptr);
    EXPECT_EQ(color, Color()) << "no light";

    // Destroying also sets the caller's pointer to null. The second call therefore finds nothing
    // to destroy, and like the one with a null address it has to stay silent.
    CPUDecoder::destroy(&decoder);
    EXPECT_FALSE(decoder);
    CPUDecoder::destroy(&decoder);
    CPUDecoder::destroy(nullptr);
    destroyNull();
    EXPECT_EQ(log.take(), Messages());
}

/// The previews of one material, two columns by four rows, from every overload.
struct Previews
{
    static constexpr int kWidth = 2, kHeight = 4, kNumPixels = kWidth * kHeight;
    using Colors = std::array<Color, kNumPixels>;

    explicit Previews(const CPUDecoder& decoder)
    {
        // The address of the first pixel stands for the whole image, as the pixels follow each
        // other directly. Size and extent are the same in all four calls, so the results can be
        // compared pixel by pixel.
        decoder.computePreviewImage(three[0].data(), kWidth, kHeight, 3, 20, 20);
        decoder.computePreviewImage(four[0].data(), kWidth, kHeight, 4, 20, 20);
        decoder.computePreviewImage(apart[0].data(), apartAlpha.data(), kWidth, kHeight, 20, 20);
        decoder.computePreviewImage(alone[0].data(), aloneAlpha.data(), transmission[0].data(), kWidth,
                                    kHeight, 20, 20);
        for (int i = 0; i < kNumPixels; ++i) {
            fourColors[i] = {four[i][0], four[i][1], four[i][2]};
            fourAlpha[i] = four[i][3];
        }
    }

    Colors three{}, fourColors{}, apart{}, alone{}, transmission{};
    std::array<std::array<float, 4>, kNumPixels> four{};
    std::array<float, kNumPixels> fourAlpha{}, apartAlpha{}, aloneAlpha{};
};

TEST(CPUDecoder, PreviewsLieOnACheckerboardWhereTheHostCantLayThemOverAnything)
{
    ZelFileBuilder halfThere, glass;
    MaterialBuilder lace(halfThere), pane(glass);
    const auto filter = lace.addRepresentation("TransparencyFilter", "SVBRDF");
    lace.set(filter, "Alpha", {.values = {0.5f}});
    const auto models = filter.group("@Input", "Svbrdf").group("@Operands", "Enumeration<Representation>");
    lace.set(models.group("0", "LambertDiffuseModel"), "Color",
             {.height = 2,
              .values = {1, 0, 0, /**/ 0, 0.5f, 0},
              .sizeMM = 20,
              .colorSpec = "sRGB,E",
              .origin = "TOP_LEFT"});
    lace.set(models.group("1", "WardSpecularModel"), "Color", {.values = {0, 0, 0}, .colorSpec = "sRGB,E"});
    const auto transmission = pane.addSvbrdf()
                                  .representation.group("@Operands")
                                  .group("2", "NonRefractiveDiracTransmissionModel")
                                  .set("FresnelVariant", "Schlick1994Normalized");
    pane.set(transmission, "Color", {.values = {0.5f, 0.5f, 0.5f}, .colorSpec = "sRGB,E"});

    const Decoder laceDecoder = decode(halfThere);
    ASSERT_TRUE(laceDecoder);
    const Previews seenThrough(*laceDecoder);
    for (int i = 0; i < Previews::kNumPixels; ++i) {
        const Color& color = seenThrough.apart[i];
        // Pixels run row by row from the top, and the image shows the 20 mm of the texture once.
        // So 0 to 3, the upper two rows, are red and 4 to 7 are green.
        const bool isRed = i < Previews::kNumPixels / 2;
        EXPECT_GT(color[isRed ? 0 : 1], 0.01f) << i;
        // A checkerboard mixed into the colour would lift this channel above zero.
        EXPECT_EQ(color[isRed ? 1 : 0], 0) << i;
        EXPECT_EQ(seenThrough.apartAlpha[i], 0.5f) << i;
    }
    EXPECT_EQ(seenThrough.fourColors, seenThrough.apart);
    EXPECT_EQ(seenThrough.alone, seenThrough.apart);
    EXPECT_EQ(seenThrough.fourAlpha, seenThrough.apartAlpha);
    EXPECT_EQ(seenThrough.aloneAlpha, seenThrough.apartAlpha);
    EXPECT_EQ(seenThrough.transmission, Previews::Colors());
    // Three channels leave no place for alpha, so this overload alone has to put the checkerboard
    // behind the lace itself.
    EXPECT_NE(seenThrough.three, seenThrough.apart);

    const Decoder paneDecoder = decode(glass);
    ASSERT_TRUE(paneDecoder);
    const Previews lit(*paneDecoder);
    // The light that passes through the pane is returned only by the overload with a transmission
    // image. The others show the checkerboard behind it and report the pixel as opaque, with alpha
    // 1, so that the host doesn't blend it a second time.
    EXPECT_EQ(lit.fourColors, lit.three);
    EXPECT_EQ(lit.apart, lit.three);
    EXPECT_NE(lit.alone, lit.three);
    EXPECT_EQ(lit.fourAlpha[0], 1);
    EXPECT_EQ(lit.apartAlpha[0], 1);
    EXPECT_GT(lit.transmission[0][0], 0);
}

TEST(CPUDecoder, RefusesPreviewsThatItCantRender)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    const auto svbrdf = addRedAboveGreen(material);
    const Decoder decoder = decode(builder);
    float image[4];
    // Rows with two mistakes pin down the order of the checks: the image pointer comes before the
    // size, and the size before the channels. The first row has neither an image nor a width, and
    // the image is reported.
    const struct
    {
        const char* reason;
        std::function<void()> render;
    } cases[] = {
        {"Invalid value for pImage", [&] { decoder->computePreviewImage(nullptr, 0, 1, 3, 1, 1); }},
        {"Invalid value for iWidthPixel / iHeightPixel",
         [&] { decoder->computePreviewImage(image, 0, 1, 5, 1, 1); }},
        {"Invalid value for iChannels", [&] { decoder->computePreviewImage(image, 1, 1, 5, 1, 1); }},
        {"Invalid value for pColorImage", [&] { decoder->computePreviewImage(nullptr, image, 1, 1); }},
        {"Invalid value for iWidthPixel / iHeightPixel",
         [&] { decoder->computePreviewImage(image, image, image, 1, 0, 1, 1); }},
    };
    CapturedLog log;
    for (const auto& [reason, render] : cases) {
        render();
        EXPECT_EQ(log.take(),
                  Messages{std::string("error: zel::decoding::v1_9::CPUDecoder::computePreviewImage(): ") +
                           reason});
    }
}

} // namespace
} // namespace zel::interface
