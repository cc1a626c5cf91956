/*
 * Builds small materials with MaterialBuilder, loads them through Svbrdf::loadFromNode and
 * compares the evaluated reflection with values worked out by hand. load() turns a builder into a
 * SampledSvbrdf, and eval() asks that for three colour channels, with light and view along the
 * normal unless a test passes others. addChecker() gives a surface without specular reflection, so
 * the result is the diffuse texel over pi. The tests go from the choice of a texel over a tint and
 * a coat to prefetched texels, which have to match direct evaluation exactly.
 */
#include "decode/svbrdf/svbrdf_evaluation.h"

#include <cmath>
#include <limits>

#include <gtest/gtest.h>

#include "support/material_builder.h"
#include "support/opened_file.h"

namespace zel::decode {
namespace {

using brdf::Vector3;
using test::MaterialBuilder;
using test::OpenedFile;
using test::ZelFileBuilder;

constexpr Vector3 kNormal{0.0f, 0.0f, 1.0f};
constexpr float kPi = 3.14159265f;

SampledSvbrdf load(const ZelFileBuilder& builder, const char* colorSpace = "sRGB,E",
                   base::TextureOrigin origin = base::TextureOrigin::TopLeft)
{
    // The file is local to this function, so the Svbrdf has to stand on its own once loadFromNode
    // has returned.
    OpenedFile file(builder);
    auto svbrdf = std::make_shared<Svbrdf>();
    const auto& target =
        std::string(colorSpace) == "XYZ,E" ? color::defaultXyzColorSpec() : color::defaultSrgbColorSpec();
    svbrdf->loadFromNode(file.representation(), target, nullptr);
    return SampledSvbrdf(svbrdf, origin);
}

std::array<float, 3> eval(const SampledSvbrdf& surface, const TexelPosition& position,
                          const Vector3& light = kNormal, const Vector3& view = kNormal)
{
    std::array<float, 3> color;
    evalSvbrdf(surface, position, light, view, color.data(), nullptr);
    return color;
}

/// Two by two texels of one colour channel each, and no specular reflection.
MaterialBuilder::Svbrdf addChecker(MaterialBuilder& material, std::string_view origin = "TOP_LEFT")
{
    const auto svbrdf = material.addSvbrdf();
    // The values run along a row first: red and green, then blue and white. With matching origins,
    // v below 0.5 therefore meets red and green.
    material.set(svbrdf.diffuse, "Color",
                 {.width = 2,
                  .height = 2,
                  .values = {1, 0, 0, /**/ 0, 1, 0, /**/ 0, 0, 1, /**/ 1, 1, 1},
                  .sizeMM = 20.0f,
                  .colorSpec = "sRGB,E",
                  .origin = origin});
    material.set(svbrdf.specular, "Color", {.values = {0, 0, 0}, .colorSpec = "sRGB,E"});
    return svbrdf;
}

TEST(SvbrdfEvaluation, ATexelReflectsItsColorByPi)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    addChecker(material);
    const SampledSvbrdf surface = load(builder);

    const float nan = std::numeric_limits<float>::quiet_NaN();
    // Positions repeat with a period of 1: 1.25 falls on 0.25, and -0.25 on 0.75, the green
    // column. A NaN or a huge coordinate must still give a valid texel, here column 0 and row 0.
    const struct
    {
        float u, v;
        std::array<float, 3> texel;
    } cases[] = {
        {0.25f, 0.25f, {1, 0, 0}}, {0.75f, 0.25f, {0, 1, 0}}, {0.25f, 0.75f, {0, 0, 1}},
        {0.75f, 0.75f, {1, 1, 1}}, {1.25f, 0.25f, {1, 0, 0}}, {-0.25f, 0.25f, {0, 1, 0}},
        {nan, 1e30f, {1, 0, 0}},
    };
    for (const auto& [u, v, texel] : cases) {
        const auto color = eval(surface, {u, v});
        for (int c = 0; c < 3; ++c)
            EXPECT_NEAR(color[c], texel[c] / kPi, 1e-6f) << u << ", " << v << ", channel " << c;
    }
}

TEST(SvbrdfEvaluation, TheOtherOriginTurnsTheRowsAround)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    addChecker(material);
    const SampledSvbrdf surface = load(builder, "sRGB,E", base::TextureOrigin::BottomLeft);
    // With v counted from below, 0.25 lands in the second stored row, whose first texel is blue,
    // and 0.75 in the first one, which holds red.
    EXPECT_NEAR(eval(surface, {0.25f, 0.25f})[2], 1 / kPi, 1e-6f);
    EXPECT_NEAR(eval(surface, {0.25f, 0.75f})[0], 1 / kPi, 1e-6f);
}

TEST(SvbrdfEvaluation, ATintMultipliesInTheStoredPrimaries)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    const auto svbrdf = addChecker(material);
    svbrdf.diffuse.set("Modulate", {0.5f, 1.0f, 1.0f});
    // The luminance of red, from the primaries of sRGB and the white of illuminant E: 0.33 of a sum of
    // 0.77644.
    const float whole = eval(load(builder, "XYZ,E"), {0.25f, 0.25f})[1] * kPi;
    // The tint halves red before the conversion to XYZ, so Y halves too, to about 0.12811. Applied
    // to XYZ instead, its second factor of 1 would leave Y at 0.25622.
    EXPECT_NEAR(whole, 0.5f * 0.25622f, 1e-5f);
    EXPECT_NEAR(eval(load(builder), {0.25f, 0.25f})[0] * kPi, 0.5f, 1e-6f);
}

TEST(SvbrdfEvaluation, ACoatReflectsAndDimsWhatLiesBelow)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    // The coat is the outer representation and takes the layers below as its input: operand 0 is
    // the diffuse model, operand 1 the specular one.
    const auto filter = material.addRepresentation("ClearCoatFilter", "SVBRDF");
    filter.set("NoRefraction", true);
    material.set(filter, "IOR", {.values = {1.5f}});
    const auto models = filter.group("@Input", "Svbrdf").group("@Operands", "Enumeration<Representation>");
    const auto diffuse = models.group("0", "LambertDiffuseModel");
    const auto specular = models.group("1", "WardSpecularModel");
    material.set(diffuse, "Color", {.values = {0.5f, 0.5f, 0.5f}, .colorSpec = "sRGB,E"});
    material.set(specular, "Color", {.values = {0, 0, 0}, .colorSpec = "sRGB,E"});
    const SampledSvbrdf surface = load(builder);

    // Glass reflects 0.04 along the normal, in and out.
    EXPECT_NEAR(eval(surface, {})[0], 0.5f / kPi * 0.96f * 0.96f, 1e-6f);
    std::array<float, 3> color;
    Vector3 mirrored;
    evalSvbrdfDiracReflection(surface, {}, {0.6f, 0.0f, 0.8f}, color.data(), mirrored);
    // Mirroring about (0, 0, 1) keeps z and negates x. The second call has the light on the
    // normal, where ((1.5 - 1) / (1.5 + 1))^2 = 0.04 comes back.
    EXPECT_NEAR(mirrored.x, -0.6f, 1e-6f);
    evalSvbrdfDiracReflection(surface, {}, kNormal, color.data(), mirrored);
    EXPECT_NEAR(color[1], 0.04f, 1e-6f);
}

TEST(SvbrdfEvaluation, APrefetchedTexelGivesTheSameBits)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    const auto svbrdf = addChecker(material);
    material.set(svbrdf.specular, "Lobes",
                 {.width = 2, .height = 1, .values = {0.2f, 0.6f}, .sizeMM = 20.0f});
    material.set(svbrdf.diffuse, "Normal",
                 {.width = 2, .height = 1, .values = {0.3f, 0.1f, 0.9f, 0, 0, 1}, .sizeMM = 10.0f});
    const SampledSvbrdf surface = load(builder);
    std::vector<float> texel(getSvbrdfTexelPrefetchSize(surface) / sizeof(float));
    // The normals repeat every 10 mm, twice over the checker's 20 mm. So the four positions pair
    // both checker columns with both normals: 0.1 has the first of each, 0.3 the second normal,
    // 0.6 the second colour, 0.9 the second of each.
    for (const float u : {0.1f, 0.3f, 0.6f, 0.9f}) {
        prefetchSvbrdfTexel(surface, {u, 0.4f}, texel.data());
        EXPECT_EQ(eval(surface, {u, 0.4f, texel.data()}, {0.6f, 0, 0.8f}),
                  eval(surface, {u, 0.4f}, {0.6f, 0, 0.8f}))
            << u;
    }
}

} // namespace
} // namespace zel::decode
