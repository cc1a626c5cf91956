/*
 * Decodes small car paints that a builder has written and compares their evaluated colours with
 * sums worked out by hand. A test gets the nodes from addFirstCarPaint, changes some of them,
 * opens the file and asks the registry for a CarPaintCPU, which it evaluates at a position and for
 * a light. Decoding a builder opens its file anew, so changes made to the nodes between two
 * decodings count. Refusals come as exceptions, whose text the second decode function can hand
 * back.
 */
#include "decode/cpu/car_paint_cpu.h"

#include <cmath>
#include <functional>
#include <set>

#include <gtest/gtest.h>

#include "decode/cpu/decoder_registry.h"
#include "evaluated_color.h"
#include "nodes/representation_nodes.h"
#include "support/car_paint.h"
#include "support/opened_file.h"

namespace zel::decode {
namespace {

using test::addFirstCarPaint;
using test::FirstCarPaintNodes;
using test::MaterialBuilder;
using test::OpenedFile;
using test::ZelFileBuilder;

constexpr auto kTopLeft = base::TextureOrigin::TopLeft;

// Leaves the file with the caller, so that a test can decode one opened file twice, from both
// origins or after the first decoding has added something to it.
std::unique_ptr<CarPaintCPU> decode(OpenedFile& file, base::TextureOrigin::Value origin = kTopLeft)
{
    auto& node = file.representation();
    auto decoder = createAndLoadCPUDecoder(&node, color::defaultSrgbColorSpec(), origin, nullptr);
    return std::unique_ptr<CarPaintCPU>(dynamic_cast<CarPaintCPU*>(decoder.release()));
}

/// Null when it refuses, with the reason.
std::unique_ptr<CarPaintCPU> decode(const ZelFileBuilder& builder, std::string* reason = nullptr)
{
    // The opened file ends with this function while the decoder lives on, so evaluation must not
    // need the file any more.
    OpenedFile file(builder, true);
    try {
        return decode(file);
    } catch (const std::runtime_error& failure) {
        // A caller that passes no reason expects the paint to load, so the exception goes on and
        // fails the test. Exceptions of types other than runtime_error pass in either case.
        if (!reason)
            throw;
        *reason = failure.what();
        return nullptr;
    }
}

/// The node without what it has of that name, so that it can get another.
const test::GroupBuilder& without(const test::GroupBuilder& node, const std::string& name)
{
    // Deletes a link, which works for groups as well as datasets, so a node can lose a whole input
    // as easily as its patches.
    H5Ldelete(node.id(), name.c_str(), H5P_DEFAULT);
    return node;
}
const std::string kInput(container::kPrefixed<"Input">), kResources(container::kPrefixed<"Resources">);

/// A surface of 2 x 2 tiles, of two patches with 2 x 2 texels each: the first has all colours, the second is
/// black but for one texel. They are seen from the normal and lit from five sides.
void setFlakes(const test::GroupBuilder& flakes)
{
    using Imath::half;
    // The numbers of tiles in both directions come first, then the patch of each tile: here a
    // chequerboard of patches 0 and 1.
    const std::vector<int32_t> surface = {2, 2, 0, 1, 1, 0};
    std::vector<int32_t> map;
    // One view and five lights make five pairs, each of which needs a surface of its own in the
    // map. These are all alike.
    for (int i = 0; i < 5; ++i)
        map.insert(map.end(), surface.begin(), surface.end());
    std::vector<half> patches;
    // Sixteenths are exact in half precision, and no two texels of this patch share a colour.
    for (int i = 0; i < 12; ++i)
        patches.push_back(half(static_cast<float>(i + 1) / 16));
    // The twelve new values are 0. The next line then lights up the red of the second patch's
    // first texel.
    patches.resize(24);
    patches[12] = 1.0f;
    flakes.set("Views", {0.0f, 0.0f, 1.0f}, {1, 3})
        .set("Lights",
             {0.0f, 0.0f, 1.0f, 0.6f, 0.0f, 0.8f, 0.0f, 0.6f, 0.8f, -0.6f, 0.0f, 0.8f, 0.0f, -0.6f, 0.8f},
             {5, 3})
        .set("Patches", patches, {2, 2, 2, 3})
        .set("SynthSize", {2, 2})
        .set("SynthMap", map);
}

TEST(CarPaintCPU, AddsUpColouredLobesAndFlakes)
{
    for (const bool hasCoat : {false, true}) {
        ZelFileBuilder builder;
        MaterialBuilder material(builder);
        const FirstCarPaintNodes paint = addFirstCarPaint(material);
        if (hasCoat)
            paint.coat.set("BinderIOR", 1.5f);
        // One view, one light and one tile of a single texel: the flakes look the same at every
        // position.
        paint.flakes.set("Views", {0.0f, 0.0f, 1.0f})
            .set("Lights", {0.0f, 0.0f, 1.0f})
            .set("Patches", std::vector<Imath::half>{0.125f, 0.25f, 0.5f}, {1, 1, 1, 3})
            .set("SynthSize", {1, 1})
            .set("SynthMap", {1, 1, 0});
        const auto decoder = decode(builder);
        ASSERT_TRUE(decoder);
        // Glass reflects 4 % on the way in and as much on the way out. Flakes were measured with their coat.
        const float coat = hasCoat ? 0.96f * 0.96f : 1;
        // So the coat dims only the first part of each sum. Below glass, red is 0.9216 * 0.5 +
        // 0.125 = 0.5858.
        expectColor(eval(*decoder), {coat * 0.5f + 0.125f, coat * 0.25f + 0.25f, coat * 0.125f + 0.5f});
        decoder->flakeBoost = true; // f + 5 f^2
        // Leaves the flakes alone, so that the coat no longer matters: red is 0.125 + 5 * 0.015625
        // = 0.203125 with and without it.
        decoder->brdfScale = 0;
        expectColor(eval(*decoder), {0.203125f, 0.5625f, 1.75f});
        expectColor(eval(*decoder, {}, {1, 0, 0.001f}), {});

        Color mirrored;
        Vector3 direction;
        decoder->evalDiracReflection({}, {0.6f, 0, 0.8f}, mirrored.data(), direction);
        EXPECT_EQ(decoder->hasCoatingWithDiracReflection(), hasCoat);
        EXPECT_EQ(direction.x, hasCoat ? -0.6f : 0);
        decoder->evalDiracReflection({}, kUp, mirrored.data(), direction);
        // Along the normal, an index of 1.5 reflects ((1.5 - 1) / (1.5 + 1))^2 = 0.04.
        expectColor(mirrored, hasCoat ? Color{0.04f, 0.04f, 0.04f} : Color{});
    }
}

TEST(CarPaintCPU, ReadsWhichModelItsFileMeans)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    const FirstCarPaintNodes paint = addFirstCarPaint(material);
    paint.coat.set("BinderIOR", 2.0f).set("UseSolidAngleCompression", true);
    // Such a coat reflects a ninth, and solid angles grow by the square of 2.
    const float value = 0.5f * (8 / 9.0f) * (8 / 9.0f) / 4;
    expectColor(eval(*decode(builder)), {value, value / 2, value / 4});
    // With this model the paint turns black but still loads: a refusal would throw here, as no
    // reason is asked for.
    paint.whole.set("BrdfModel", "CpaTarvik");
    expectColor(eval(*decode(builder)), {});
}

TEST(CarPaintCPU, ShowsTheSameSurfaceFromEitherOrigin)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    setFlakes(addFirstCarPaint(material).flakes);
    OpenedFile file(builder, true);
    const auto fromTop = decode(file);
    const auto fromBottom = decode(file, base::TextureOrigin::BottomLeft);
    ASSERT_TRUE(fromTop && fromBottom);
    // Two tiles of two texels each make 4, in both directions.
    EXPECT_EQ(fromTop->getWidthPixel(), 4);
    EXPECT_EQ(fromTop->getHeightPixel(), 4);
    std::set<Color> colors;
    // A step of 0.17 is shorter than a texel, which is a quarter of the surface, so none is passed
    // over. The range also takes in repeats on both sides of 0.
    for (float v = -2.05f; v < 2; v += 0.17f)
        for (float u = -2.05f; u < 2; u += 0.17f) {
            const Color color = eval(*fromTop, {u, v});
            // The other origin counts v the other way round, so the same place has the opposite
            // sign.
            expectColor(eval(*fromBottom, {u, -v}), color);
            colors.insert(color);
        }
    EXPECT_EQ(colors.size(), 6); // the two patches' texels, of which three are black alike
}

TEST(CarPaintCPU, FollowsTheDefaultPreset)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    const FirstCarPaintNodes paint = addFirstCarPaint(material);
    // Pure red makes a turn of the hue easy to read, as 120 degrees take it to pure green.
    paint.table.set("Data", {1.0f, 0.0f, 0.0f}, {1, 1, 1, 3});
    const auto presets = material.group()
                             .group("@Melidus", "Collection<MelidusTool>")
                             .group("melidus.edit", "MelidusEdit")
                             .group("Presets", "Collection<Preset>");
    const auto preset = presets.group("Sunset", "Preset");
    // The decoder has no use for the second property, yet has to put up with an array of one
    // dimension.
    preset.set("BRDF_Scale", 2.0f).set("Anything", {1, 2});
    expectColor(eval(*decode(builder)), {0.5f, 0, 0}); // there is no default

    // From here on the preset counts, and its scale of 2 lifts the strongest channel from 0.5 to
    // 1.
    presets.set("DefaultPreset", "Sunset");
    // Angles wrap around in both directions: -660 + 720 = 60 degrees, which turns red into yellow.
    const std::pair<float, Color> angles[] = {
        {120, {0, 1, 0}}, {-120, {0, 0, 1}}, {-660, {1, 1, 0}}, {30, {1, 0.5f, 0}}, {360, {1, 0, 0}}};
    preset.set("hue_rot", 0.0f);
    for (const auto& [angle, expected] : angles) {
        preset.set("hue_rot", angle);
        SCOPED_TRACE(angle);
        expectColor(eval(*decode(builder)), expected);
    }

    std::string reason;
    // As a float, 120 was accepted above; as an integer it isn't.
    preset.set("hue_rot", 120);
    EXPECT_FALSE(decode(builder, &reason));
    EXPECT_EQ(reason, "A preset of the car paint is no number");
    // hue_rot is still the integer that was refused before, yet the message is another one.
    // Properties of an unknown shape, here 1 x 2, stop the reading before the numbers are looked
    // at.
    preset.set("Anything", {1, 2}, {1, 2});
    EXPECT_FALSE(decode(builder, &reason));
    EXPECT_EQ(reason, "CarpaintBase: property not supported yet");
    preset.set("Anything", "text");
    EXPECT_FALSE(decode(builder, &reason));
    EXPECT_EQ(reason, "CarpaintBase: scalar type not supported yet");
}

TEST(CarPaintCPU, StoresTheTableOfItsLights)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    const FirstCarPaintNodes paint = addFirstCarPaint(material);
    setFlakes(paint.flakes);
    // Starts out empty. The table that is looked up below has to come from the decoder.
    paint.whole.group("@HemisphereLUTCollection", "Collection<HemisphereLUT>");
    OpenedFile file(builder);
    // None of the five lights in setFlakes, so the colour depends on how they are blended.
    const Vector3 light{0.3f, 0.3f, 0.9f};
    const Color color = eval(*decode(file), {}, light);
    const std::string path =
        "@Materials/Fabric/@Representations/0/@HemisphereLUTCollection/FlakesLightInterp";
    EXPECT_EQ(file.get<container::ZelHemisphereLUTNode>(path).getDatasetNumElements("Lines"), 3 * 1024);
    // This time the file already has its table, which must not change the colour.
    expectColor(eval(*decode(file), {}, light), color);
}

TEST(CarPaintCPU, RefusesPaintsThatDontFitTogether)
{
    constexpr char kNoTable[] = "Incompatible TabulatedBrdf Node", kBadTable[] = "Corrupt TabulatedBrdf Node",
                   kNoDiffuse[] = "Diffuse color could not be read.", kNoLobes[] = "Corrupt SVBRDF Node",
                   kNoFlakes[] = "Corrupt CarpaintFlakes Node",
                   kColors[] = "The colors of a car paint need 3 channels";
    const struct
    {
        const char* name;
        // Breaks or alters one thing about a paint that would load, before its file is opened.
        std::function<void(const FirstCarPaintNodes&, MaterialBuilder&)> change;
        const char* reason; ///< null when it's no reason
    } cases[] = {
        {"a table of another kind", [](auto& paint, auto&) { paint.table.set("Type", "ThetaFI"); }, kNoTable},
        {"a table that names its kind",
         [](auto& paint, auto&) { paint.table.set("Type", "HalfDiffIsotropicNonreciprocal"); }, nullptr},
        {"nothing below the coat", [&](auto& paint, auto&) { without(paint.coat, kInput); }, kNoTable},
        {"a table by three angles",
         [](auto& paint, auto&) {
             // The three values would do for one colour, but the table lacks a dimension.
             paint.table.set("Data", {1.0f, 1.0f, 1.0f}, {1, 1, 3});
         },
         kBadTable},
        {"a grey table",
         [](auto& paint, auto&) {
             paint.table.set("Data", {1.0f}, {1, 1, 1, 1});
         },
         kColors},
        {"a coloured diffuse share",
         [](auto& paint, auto& material) {
             // The old resources have to go first. A diffuse share is a single number, as the
             // colour comes from the table.
             material.set(without(paint.diffuse, kResources), "Color", {.values = {1, 1, 1}});
         },
         kNoDiffuse},
        {"six lobes",
         [](auto& paint, auto& material) {
             material.setEach(without(paint.specular, kResources), "Lobes",
                              std::vector<test::TestTexture>(6, {.values = {1, 1}}));
         },
         kNoLobes},
        {"no lobes", [&](auto& paint, auto&) { without(paint.specular, kResources); }, nullptr},
        {"patches of one channel",
         [](auto& paint, auto&) {
             // Eight values fill two patches of 2 x 2 texels, but with one channel instead of
             // three.
             paint.flakes.set("Patches", std::vector<Imath::half>(8, 1.0f), {2, 2, 2, 1});
         },
         kColors},
        {"a black texel in place of patches",
         [](auto& paint, auto&) {
             // One channel is fine here, unlike in the case before, because the map below has no
             // tile that would show the texel.
             paint.flakes.set("Patches", std::vector<Imath::half>{0.0f}, {1, 1, 1, 1});
             // Two numbers of tiles for each of the five lights, all 0, so no patch numbers
             // follow.
             paint.flakes.set("SynthMap", std::vector<int32_t>(10));
         },
         nullptr},
        {"no patches", [&](auto& paint, auto&) { without(paint.flakes, "Patches"); }, nullptr},
        {"no views", [&](auto& paint, auto&) { without(paint.flakes, "Views"); }, nullptr},
        {"a patch that there isn't",
         [](auto& paint, auto&) {
             // Only patch 0 is left, while the map still names patch 1.
             paint.flakes.set("Patches", std::vector<Imath::half>(12), {1, 2, 2, 3});
         },
         kNoFlakes},
        {"tiles without a patch",
         [](auto& paint, auto&) {
             // Six tiles are asked for, but each surface in the map lists the patches of four.
             paint.flakes.set("SynthSize", {2, 3});
         },
         kNoFlakes},
        {"lights without a map",
         [](auto& paint, auto&) {
             // The surface of one light, where five lights need one each.
             paint.flakes.set("SynthMap", {2, 2, 0, 1, 1, 0});
         },
         kNoFlakes},
        {"a map with its numbers of tiles only",
         [](auto& paint, auto&) {
             // Four empty surfaces, then one of 2 x 2 tiles at which the map ends before any patch
             // number.
             paint.flakes.set("SynthMap", {0, 0, 0, 0, 0, 0, 0, 0, 2, 2});
         },
         kNoFlakes},
        {"lights that show nothing",
         [](auto& paint, auto&) { paint.flakes.set("SynthMap", std::vector<int32_t>(10)); }, nullptr},
    };
    for (const auto& [name, change, reason] : cases) {
        SCOPED_TRACE(name);
        ZelFileBuilder builder;
        MaterialBuilder material(builder);
        const FirstCarPaintNodes paint = addFirstCarPaint(material);
        setFlakes(paint.flakes);
        change(paint, material);
        std::string given;
        const auto decoder = decode(builder, &given);
        // Stays empty unless decode caught an exception, so paints that should load are checked
        // for an unexpected reason as well.
        EXPECT_EQ(given, reason ? reason : "");
        EXPECT_EQ(decoder != nullptr, reason == nullptr);
        if (decoder) {
            // A paint that has lost its lobes or its flakes still has to show what is left.
            EXPECT_GE(eval(*decoder)[0], 0.25f);
        }
    }
}

} // namespace
} // namespace zel::decode
