/*
 * Checks the conversion of GGX materials to their energy-preserving form and back. readMaterial()
 * builds a small material from a Ggx description and reads it as an item, which the conversions
 * then change in place. Two kinds of evidence are taken before and after: valuesOf() loads the
 * parameter textures, and look() evaluates reflection and transmission along the normal. Further
 * tests cover materials that ask for more light than there is, textures that differ in size or
 * colour specification, compensation models in unusual places, and the messages of refused
 * conversions.
 */
#include "convert/energy_preserving_ggx.h"

#include <optional>

#include <gtest/gtest.h>

#include "decode/svbrdf/svbrdf_evaluation.h"
#include "items/compatibility_profiles.h"
#include "items/item_reading.h"
#include "items/parameter_resources.h"
#include "support/captured_log.h"
#include "support/material_builder.h"
#include "support/opened_file.h"
#include "support/recording_listener.h"

namespace zel::convert {

namespace {

using namespace test;
using items::RepresentationKind;
using items::ZelRepresentationItem;
using Floats = std::vector<float>;
using Item = std::unique_ptr<ZelRepresentationItem>;
using P = items::RepresentationParameter;

// Two by two texels with three channels each, listed row by row from the top, on a side of 10 mm.
TestTexture makeTexture(const Floats& fourTexels, std::string_view colorSpec = "sRGB,E")
{
    return {.width = 2,
            .height = 2,
            .values = fourTexels,
            .sizeMM = 10,
            .colorSpec = colorSpec,
            .origin = "TOP_LEFT"};
}

/// No texel of this one needs more light than there is.
struct Ggx
{
    // In the red of the first texel diffuse 0.4 and specular 0.5 add up to 0.9, which leaves the
    // conversion room. Texels that ask for more than 1 would make it approximate, and the test of
    // the way there and back expects that it doesn't.
    TestTexture diffuse =
        makeTexture({0.4f, 0.1f, 0, /**/ 0.2f, 0.3f, 0.1f, /**/ 0, 0, 0, /**/ 0.4f, 0.4f, 0.4f});
    TestTexture specular =
        makeTexture({0.5f, 0.5f, 0.5f, /**/ 0.1f, 0.2f, 0.05f, /**/ 0.3f, 0.1f, 0, /**/ 0, 0, 0});
    TestTexture f0 = {.values = {0.08f}};
    TestTexture lobes = {.values = {0.1f}};
    std::string_view fresnelVariant = "Schlick1994";
    bool isAnisotropic = false;
    // Factors that are stored as Modulate beside the textures; 1 leaves a colour as it is.
    Floats diffuseTint = {1, 1, 1}, specularTint = {1, 1, 1};
    // Without a value no transmission model is written at all, which differs from a black one.
    std::optional<TestTexture> transmission = {};
};

// The opened file ends with this function, so the item has to bring along whatever its textures
// need when they are loaded later.
Item readMaterial(const Ggx& ggx)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    const auto operands = material.addRepresentation("SummationOperator", "SVBRDF")
                              .group("@Operands", "Enumeration<Representation>");
    const auto diffuse = operands.group("0", "LambertDiffuseModel").set("Modulate", ggx.diffuseTint);
    material.set(diffuse, "Color", ggx.diffuse);
    const auto specular = operands.group("1", "GGXSpecularModel")
                              .set("Fresnel", true)
                              .set("FresnelVariant", ggx.fresnelVariant)
                              .set("Anisotropic", ggx.isAnisotropic)
                              .set("Modulate", ggx.specularTint);
    material.set(specular, "Color", ggx.specular);
    material.set(specular, "Fresnel", ggx.f0);
    material.set(specular, "Lobes", ggx.lobes);
    if (ggx.transmission)
        material.set(operands.group("2", "NonRefractiveDiracTransmissionModel")
                         .set("FresnelVariant", ggx.fresnelVariant),
                     "Color", *ggx.transmission);
    OpenedFile file(builder);
    return items::readRepresentationItem(file.representation());
}

// Takes the first model of the kind and loads the parameter at 2 by 2 texels whatever its stored
// size, so a single F0 comes back as four equal values. Lists from before and after a conversion
// therefore have the same length even if the size of the texture changed. Without a model of the
// kind, at() throws.
Floats valuesOf(const ZelRepresentationItem& item, RepresentationKind kind, P parameter)
{
    const auto models = findItemsOfKind(const_cast<ZelRepresentationItem&>(item), kind);
    const auto resource = items::getParameterResource(models.at(0), parameter);
    const items::TexturePointer texture =
        resource->loadTexture({.extents = base::ImageExtents{2, 2, 1, resource->getNumChannels()}});
    return Floats(texture->data(), texture->dataEnd());
}

// ASSERT_EQ leaves only this function, so the calling test goes on to its other checks. It also
// keeps the loop from reading beyond a shorter list.
void expectNear(const Floats& values, const Floats& expected, float tolerance, const std::string& name)
{
    ASSERT_EQ(values.size(), expected.size()) << name;
    for (size_t i = 0; i < values.size(); ++i)
        EXPECT_NEAR(values[i], expected[i], tolerance) << name << ", value " << i;
}

/// What the texels reflect and let through of light along the normal.
struct Seen
{
    // Four places with three channels each. The parentheses matter: Floats{12} would be a single
    // value of 12.
    Floats reflected = Floats(12), transmitted = Floats(12);
};
// Light and view both lie along the normal, where F0 alone decides the Fresnel term. Reflection
// and straight transmission come from separate calls and are kept apart, so a test can give each
// its own tolerance.
Seen look(ZelRepresentationItem& item)
{
    auto svbrdf = std::make_shared<decode::Svbrdf>();
    svbrdf->loadFromItem(item, color::defaultSrgbColorSpec(), nullptr);
    const decode::SampledSvbrdf surface(svbrdf, base::TextureOrigin::TopLeft);
    constexpr brdf::Vector3 kNormal{0, 0, 1};
    Seen seen;
    for (int i = 0; i < 4; ++i) {
        // The index walks the textures row by row: i / 2 is an integer division, so i = 1 gives
        // (0.8, 0.3) and i = 2 gives (0.3, 0.8).
        const decode::TexelPosition position{i % 2 * 0.5f + 0.3f, i / 2 * 0.5f + 0.3f};
        evalSvbrdf(surface, position, kNormal, kNormal, &seen.reflected[3 * i], nullptr);
        evalSvbrdfDiracTransmission(surface, position, kNormal, &seen.transmitted[3 * i]);
    }
    return seen;
}

// Converts each material to EP-GGX and back. In between, the look has to match within a tolerance;
// in the end, the colours, the info and the transmission have to be the stored ones again.
TEST(EnergyPreservingGgx, ThereAndBackIsTheSameMaterial)
{
    const TestTexture gray =
        makeTexture({0.5f, 0.5f, 0.5f, /**/ 0.4f, 0.4f, 0.4f, /**/ 0.3f, 0.3f, 0.3f, /**/ 0.1f, 0.1f, 0.1f});
    const struct
    {
        const char* name;
        Ggx ggx;
    } cases[] = {
        {"as it is", {}},
        {"tinted", {.diffuseTint = {1, 0.25f, 0.5f}, .specularTint = {0.5f, 1, 0.25f}}},
        // The brightness of this one goes over into the amount. A single color is left, and takes the tint
        // in.
        {"tinted gray", {.specular = gray, .specularTint = {1, 0.5f, 0.25f}}},
        {"one diffuse color", {.diffuse = {.values = {0.4f, 0.2f, 0.1f}, .colorSpec = "sRGB,E"}}},
        {"anisotropic",
         {.lobes = {.width = 2, .values = {0.1f, 0.4f, 0.3f, 0.3f}, .sizeMM = 10}, .isAnisotropic = true}},
        {"more lobe parameters than the model has", {.lobes = {.values = {0.1f, 0.1f}}}},
        {"F0 in the specular color", {.f0 = {.values = {1}}, .fresnelVariant = "Schlick1994Normalized"}},
        {"transmissive",
         {.transmission =
              makeTexture({0.5f, 0, 0.25f, /**/ 0.1f, 0.2f, 0.3f, /**/ 0.9f, 0.9f, 0.9f, /**/ 0, 0, 0})}},
        {"spectral",
         {.diffuse = {.values = {0.4f, 0.2f, 0.1f}, .colorSpec = "400,500,600 nm"},
          .specular = {.values = {0.1f, 0.2f, 0.4f}, .colorSpec = "400,500,600 nm"}}},
    };
    for (const auto& [name, ggx] : cases) {
        SCOPED_TRACE(name);
        const Item item = readMaterial(ggx);
        // Everything to compare with is taken now, because both conversions overwrite the item.
        const auto diffuse = valuesOf(*item, RepresentationKind::DiffuseModel, P::DiffuseColor);
        const auto specular = valuesOf(*item, RepresentationKind::SpecularModel, P::SpecularColor);
        const auto f0 = valuesOf(*item, RepresentationKind::SpecularModel, P::SpecularFresnel);
        const auto record = getRepresentationItemInfo(*item);
        const Seen before = look(*item);

        bool approximated = false;
        RecordingListener there, back;
        ASSERT_TRUE(convertGgxToEpGgx(*item, &there, &approximated));
        // The counts, 9 here and 6 on the way back, follow the steps that the conversions report.
        // A step added to or taken from a conversion changes them.
        EXPECT_EQ(there.fractions.size(), 9u);
        EXPECT_EQ(there.fractions.back(), 1);
        EXPECT_FALSE(approximated);
        EXPECT_EQ(getRepresentationItemInfo(*item).profile, base::CompatibilityProfile::EpSvbrdfGgx);
        // Only the profile may change on the way there; the version has to stay the same.
        EXPECT_EQ(getRepresentationItemInfo(*item).version, record.version);
        EXPECT_EQ(item->description, L"EP-Svbrdf [GGX]");
        const Seen between = look(*item);
        // Light that the facets reflect several times is new.
        expectNear(between.reflected, before.reflected, 1e-3f, "reflected");
        expectNear(between.transmitted, before.transmitted, 1e-4f, "transmitted");

        ASSERT_TRUE(convertEpGgxToGgx(*item, &back));
        EXPECT_EQ(back.fractions.size(), 6u);
        EXPECT_EQ(back.fractions.back(), 1);
        EXPECT_EQ(getRepresentationItemInfo(*item), record);
        expectNear(valuesOf(*item, RepresentationKind::DiffuseModel, P::DiffuseColor), diffuse, 1e-4f,
                   "diffuse");
        expectNear(valuesOf(*item, RepresentationKind::SpecularModel, P::SpecularColor), specular, 1e-4f,
                   "specular");
        // With the other variant the specular colour holds F0, and the check above covers it, so
        // the separate parameter may come back with another value.
        if (ggx.fresnelVariant == "Schlick1994")
            expectNear(valuesOf(*item, RepresentationKind::SpecularModel, P::SpecularFresnel), f0, 1e-4f,
                       "F0");
        expectNear(look(*item).transmitted, before.transmitted, 1e-4f, "transmitted in the end");
    }
}

// Gives the conversion materials with known sums of light and checks the amount, F0 and
// transmission it chooses, and whether it admits to an approximation.
TEST(EnergyPreservingGgx, NoTexelGivesBackMoreThanAllLight)
{
    const auto one = [](float value) {
        return TestTexture{.values = {value, value, value}, .colorSpec = "sRGB,E"};
    };
    const struct
    {
        // Inputs, each a grey constant over the whole surface, so the first channel of the first
        // texel stands for all of them.
        float diffuse, specular, f0, transmitted;
        // The diffuse part takes what is left of the light, and the amount of the specular part never leaves
        // it more than that.
        float amount, specularF0, newTransmitted;
        bool approximated;
    } cases[] = {
        {0.1f, 0.8f, 1, 0, 0.8f, 1, 0, false},
        // A mirror over 0.8 of the surface: nothing scatters 0.6 of the light in the rest.
        {0.6f, 0.8f, 1, 0, 0.8f, 1, 0, true},
        {0.5f, 0.8f, 0.1f, 0, 0.5f, 0.16f, 0, true},
        {0, 0, 0.1f, 1.2f, 0, 0.1f, 1, true},
        // Half passes, so half of what the facets reflect by themselves, and 0.5 / (1 - 0.05) of the rest
        // passes.
        {0, 0.5f, 0.1f, 0.5f, 0.5f, 0.1f, 0.5f / 0.95f, false},
        {0, 1, 0, 0, 1, 0, 0, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.diffuse) + ", " + std::to_string(c.specular));
        const Item item = readMaterial({.diffuse = one(c.diffuse),
                                        .specular = one(c.specular),
                                        .f0 = {.values = {c.f0}},
                                        .transmission = one(c.transmitted)});
        bool approximated = false;
        ASSERT_TRUE(convertGgxToEpGgx(*item, nullptr, &approximated));
        EXPECT_EQ(approximated, c.approximated);
        const auto valueOf = [&](P parameter) {
            return valuesOf(*item, RepresentationKind::SpecularModel, parameter)[0];
        };
        // With diffuse 0.5 and specular 0.8 the amount drops to 1 - 0.5 = 0.5, and F0 rises from
        // 0.1 to 0.16, which keeps the head-on reflection: 0.8 * 0.1 = 0.5 * 0.16 = 0.08. The
        // mirror can't make room this way. Diffuse 0.6 would leave it an amount of 0.4, which
        // needs an F0 of 2, so its amount stays 0.8.
        EXPECT_NEAR(valueOf(P::SpecularAmount), c.amount, 1e-6f);
        EXPECT_NEAR(valueOf(P::SpecularColor) * valueOf(P::SpecularFresnel), c.specularF0, 1e-6f);
        // Each case stores a transmission, a black one if need be, so there is a model to look up.
        EXPECT_NEAR(valuesOf(*item, RepresentationKind::TransmissionModel, P::TransmissionColor)[0],
                    c.newTransmitted, 1e-6f);
    }
}

// The diffuse colour is in XYZ and the specular one in sRGB. Bringing them together is reported as
// an approximation, even though the look stays within the usual 1e-3.
TEST(EnergyPreservingGgx, ColorsMeetInOneSpecification)
{
    const Item item = readMaterial({.diffuse = makeTexture(Floats(12, 0.25f), "XYZ,E")});
    const Seen before = look(*item);
    bool approximated = false;
    ASSERT_TRUE(convertGgxToEpGgx(*item, nullptr, &approximated));
    EXPECT_TRUE(approximated);
    expectNear(look(*item).reflected, before.reflected, 1e-3f, "reflected");
}

// Four texels over 20 mm and two over 10 mm both make 5 mm a texel, but the specular texture
// covers twice the length and starts at the opposite edge. The conversion has to bring both onto
// one grid without shifting either.
TEST(EnergyPreservingGgx, TexturesOfOtherSizesMeet)
{
    Floats colors(4 * 4 * 3);
    // The values end at 0.47, so together with a diffuse part of at most 0.4 no texel asks for
    // more than all light.
    for (size_t i = 0; i < colors.size(); ++i)
        colors[i] = static_cast<float>(i) / 100;
    const Item item = readMaterial({.specular = {.width = 4,
                                                 .height = 4,
                                                 .values = colors,
                                                 .sizeMM = 20,
                                                 .colorSpec = "sRGB,E",
                                                 .origin = "BOTTOM_LEFT"}});
    const Seen before = look(*item);
    ASSERT_TRUE(convertGgxToEpGgx(*item, nullptr));
    expectNear(look(*item).reflected, before.reflected, 1e-3f, "there");
    ASSERT_TRUE(convertEpGgxToGgx(*item, nullptr));
    // The tolerance is tighter than on the way there, because the light from repeated reflections
    // is gone again.
    expectNear(look(*item).reflected, before.reflected, 1e-4f, "and back");
}

// The specular texture has a size of 0 mm, so there is no length to align it by. The diffuse part
// is a black constant, and the look shows whether the specular texels stayed in place.
TEST(EnergyPreservingGgx, TexturesWithoutASizeStayAsTheyLie)
{
    TestTexture specular = Ggx().specular;
    specular.sizeMM = 0;
    specular.origin = "";
    const Item item =
        readMaterial({.diffuse = {.values = {0, 0, 0}, .colorSpec = "sRGB,E"}, .specular = specular});
    const Seen before = look(*item);
    ASSERT_TRUE(convertGgxToEpGgx(*item, nullptr));
    expectNear(look(*item).reflected, before.reflected, 1e-3f, "reflected");
}

// The separate F0 is 0 while the specular colour, which holds F0 in this variant, isn't black. The
// highlight has to survive the conversion all the same.
TEST(EnergyPreservingGgx, ABlackF0InTheSpecularColorLeavesTheColor)
{
    const Item item = readMaterial({.f0 = {.values = {0}}, .fresnelVariant = "Schlick1994Normalized"});
    const Seen before = look(*item);
    ASSERT_TRUE(convertGgxToEpGgx(*item, nullptr));
    expectNear(look(*item).reflected, before.reflected, 1e-3f, "reflected");
}

// The model carries two variant names, and each has to be translated by itself in both directions.
// Deriving one from the other would lose the difference that this file has.
TEST(EnergyPreservingGgx, FilesMayHaveAnotherFresnelVariant)
{
    const Item item = readMaterial({.fresnelVariant = "Schlick1994Normalized"});
    // This reference is used again after both conversions, so the test relies on them changing the
    // specular model where it stands instead of putting a new one in its place.
    ZelRepresentationItem& specular = *findItemsOfKind(*item, RepresentationKind::SpecularModel).front();
    setStringParameter(specular, "FresnelVariantExternal", "Schlick1994");
    const auto variants = [&] {
        return getStringParameterOr(specular, "FresnelVariant") + L", " +
               getStringParameterOr(specular, "FresnelVariantExternal");
    };
    ASSERT_TRUE(convertGgxToEpGgx(*item, nullptr));
    EXPECT_EQ(variants(), L"Schlick1994ColoredNoSeparateF0, Schlick1994Colored");
    ASSERT_TRUE(convertEpGgxToGgx(*item, nullptr));
    EXPECT_EQ(variants(), L"Schlick1994Normalized, Schlick1994");
}

TEST(EnergyPreservingGgx, NoCompensationIsLeftWhereverItStands)
{
    const Item item = readMaterial({});
    ASSERT_TRUE(convertGgxToEpGgx(*item, nullptr));
    // The diffuse model's product, the specular model and its compensation.
    ASSERT_EQ(item->children().size(), 3u);
    // Moves the compensation from the end to the front: a copy goes in at index 0, which pushes
    // the original from index 2 to 3, where it is then removed. The way back has to find it by
    // what it is, not by its position.
    item->insertChild(
        std::make_unique<ZelRepresentationItem>(*item->children()[2], items::ResourceCopies::Shared), 0);
    item->removeChild(3);

    ASSERT_TRUE(convertEpGgxToGgx(*item, nullptr));
    ASSERT_EQ(item->children().size(), 2u);
    EXPECT_EQ(item->children()[0]->kind, RepresentationKind::DiffuseModel);
    EXPECT_EQ(item->children()[1]->kind, RepresentationKind::SpecularModel);
}

// Puts one compensation model of each kind in front of a plain GGX material. The conversion has to
// accept them, and the result must still be recognized as EP-GGX.
TEST(EnergyPreservingGgx, CompensationsThatGgxHasAlreadyAreReplaced)
{
    const Item item = readMaterial({});
    for (const auto kind :
         {RepresentationKind::SpecularCompensationModel, RepresentationKind::DiffuseCompensationModel})
        item->insertChild(std::make_unique<ZelRepresentationItem>(kind, container::Version{1, 7, 0}), 0);
    ASSERT_TRUE(convertGgxToEpGgx(*item, nullptr));
    EXPECT_EQ(getRepresentationItemInfo(*item).profile, base::CompatibilityProfile::EpSvbrdfGgx);
}

// Each direction refuses a material that isn't in its source form, so converting twice in a row
// fails as well. Every take() is expected to give only the messages since the one before.
TEST(EnergyPreservingGgx, RefusalsAreLogged)
{
    using Messages = std::vector<std::string>;
    CapturedLog log;
    const Item item = readMaterial({});
    EXPECT_FALSE(convertEpGgxToGgx(*item, nullptr));
    EXPECT_EQ(log.take(), Messages{"warning: Representation cannot be converted to GGX."});
    ASSERT_TRUE(convertGgxToEpGgx(*item, nullptr));
    EXPECT_FALSE(convertGgxToEpGgx(*item, nullptr));
    EXPECT_EQ(log.take(), Messages{"warning: Representation cannot be converted to EP-GGX."});

    // Four values over two texels make two channels, which is no colour. The material has the
    // right form, so this ends as an error with a reason and not as the plain warning above.
    const Item unfit = readMaterial({.transmission = TestTexture{.width = 2, .values = Floats(4, 0.3f)}});
    EXPECT_FALSE(convertGgxToEpGgx(*unfit, nullptr));
    EXPECT_EQ(log.take(),
              Messages{"error: Representation cannot be converted to EP-GGX: Resource has unexpected "
                       "number of channels."});
}

} // namespace

} // namespace zel::convert
