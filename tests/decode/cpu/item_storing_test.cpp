// Materials decode to the same bits after their items were stored.

#include <functional>

#include <gtest/gtest.h>

#include "decode/cpu/decoder_registry.h"
#include "items/material_item.h"
#include "items/storing/item_storing.h"
#include "support/captured_log.h"
#include "support/car_paint.h"
#include "support/coated_stack.h"
#include "support/opened_file.h"
#include "support/stored_representations.h"

namespace zel::decode {
namespace {

using items::ZelMaterialItem;
using test::MaterialBuilder;
using test::representationOf;
using test::TestTexture;
using test::ZelFileBuilder;

/// Colours at some places, for some pairs of directions; nothing without a decoder.
std::vector<float> evaluate(container::ZelFile& file)
{
    const auto decoder = createAndLoadCPUDecoder(&representationOf(file), color::defaultSrgbColorSpec(),
                                                 base::TextureOrigin::TopLeft, nullptr);
    std::vector<float> colors;
    // Straight up and two tilted directions of unit length, as 0.6 * 0.6 + 0.8 * 0.8 = 1. Two
    // places, three lights, three views and four channels give 72 numbers.
    const Vector3 directions[] = {{0, 0, 1}, {0.6f, 0, 0.8f}, {0, -0.8f, 0.6f}};
    // On a texture two texels wide, these places fall into different halves.
    for (const float u : {0.1f, 0.6f})
        for (const Vector3& light : directions)
            for (const Vector3& view : directions) {
                // Set to zero so that a channel the decoder doesn't write can't bring a chance
                // value into the comparison.
                std::array<float, 4> color{};
                if (decoder)
                    decoder->eval({u, 0.3f}, light, view, color.data(), &color[3]);
                colors.insert(colors.end(), color.begin(), color.end());
            }
    // The empty result tells the test that loading failed. Without it, two failed loads would give
    // equal zeros and pass.
    return decoder ? colors : std::vector<float>();
}

/// Two texels, the second twice as bright.
TestTexture makeTexture(std::vector<float> texel, std::string_view colorSpec = "")
{
    TestTexture texture{.width = 2, .values = texel, .sizeMM = 10, .colorSpec = colorSpec};
    // Runs over the argument, because appending to the vector being walked could invalidate its
    // iterators. {0.1, 0.2, 0.3} becomes {0.1, 0.2, 0.3, 0.2, 0.4, 0.6}.
    for (const float value : texel)
        texture.values.push_back(2 * value);
    return texture;
}

// Diffuse and specular colour have different colour specifications, so one that gets lost or mixed
// up in storing changes the result. The normal is a single tilted texel of unit length.
void setSvbrdf(MaterialBuilder& material, const test::GroupBuilder& diffuse,
               const test::GroupBuilder& specular)
{
    material.set(diffuse, "Color", makeTexture({0.1f, 0.2f, 0.3f}, "sRGB,E"));
    material.set(specular, "Color", makeTexture({0.3f, 0.2f, 0.1f}, "XYZ,E"));
    material.set(specular, "Lobes", makeTexture({0.25f}));
    material.set(specular, "Normal", {.values = {0.6f, 0, 0.8f}});
}

// Each case builds a material, saves it and keeps its colours as the reference. The item read from
// that file is then stored twice, back into the same file and into a new one. Both must decode to
// the reference without any tolerance, the new file where the case fits one.
TEST(StoredItems, DecodeToTheSameBits)
{
    const struct
    {
        const char* name;
        std::function<void(MaterialBuilder&)> build;
        // Whether store succeeds for a new file. Where this is false, the test demands the failure
        // and compares no colours of that file.
        bool fitsNewFile = true;
    } cases[] = {
        {"SVBRDF",
         [](MaterialBuilder& material) {
             const auto svbrdf = material.addSvbrdf();
             setSvbrdf(material, svbrdf.diffuse, svbrdf.specular);
         }},
        {"energy-preserving",
         [](MaterialBuilder& material) {
             const auto list = material.group().group("@Representations", "Enumeration<Representation>");
             const auto svbrdf = test::addEnergyPreservingSvbrdf(list, "0");
             const auto specular = svbrdf.group("@Operands/1");
             // The diffuse model lies one level deeper than the specular one, inside operand 0.
             setSvbrdf(material, svbrdf.group("@Operands/0/@Operands/0"), specular);
             material.set(specular, "SpecularAmount", makeTexture({0.25f}));
         }},
        {"clear coat",
         [](MaterialBuilder& material) {
             const auto coat = material.addRepresentation("ClearCoatFilter", "SVBRDF");
             material.set(coat, "IOR", makeTexture({0.8f}));
             // NoRefraction is set on the coat, and the sum of models becomes the coat's input.
             const auto sum = coat.set("NoRefraction", true).group("@Input", "SummationOperator");
             test::addWhiteModels(material, sum);
         }},
        {"layers",
         [](MaterialBuilder& material) {
             const auto stack = test::addCoatedStack(material, "RefractiveDiracTransmissionModel");
             material.set(stack.coatTransmission, "IOR", {.values = {1.5f}});
             material.set(stack.coatSpecular, "Lobes", makeTexture({0.3f}));
         }},
        {"car paint",
         [](MaterialBuilder& material) {
             const auto paint = test::addCarPaint(material, "CookTorranceSpecularModel", true);
             material.set(paint.table, "Data", {.values = {1, 0.5f, 0.25f}, .colorSpec = "sRGB,E"});
             material.set(paint.diffuse, "Color", {.values = {0.7f}});
             material.setEach(paint.specular, "Lobes",
                              {{.values = {0.4f, 0.5f, 0.25f}}, {.values = {1, 1, 0.25f}}});
             material.set(paint.whole, "IOR", {.values = {1.5f}});
             test::addFlakes(
                 material, paint, 2, {0, 1}, 1,
                 {makeTexture({0.1f, 0.2f, 0.3f}, "sRGB,E"), makeTexture({0.3f, 0.2f, 0.1f}, "sRGB,E")});
         }},
        {"first car paint", [](MaterialBuilder& material) { test::addFirstCarPaint(material); }, false},
        {"first car paint with a coat",
         [](MaterialBuilder& material) {
             test::addFirstCarPaint(material)
                 .coat.set("BinderIOR", 1.5f)
                 .set("UseSolidAngleCompression", true);
         },
         false},
        {"layers elsewhere",
         [](MaterialBuilder& material) {
             // The operand is a link to representation 1, the SVBRDF added below, so the colours
             // depend on data outside the layered representation.
             test::addOperandsOf(material.addRepresentation("Layered", "Layered"))
                 .group("0", "Lookup<Representation>")
                 .link("LookupDestination", "/@Materials/Fabric/@Representations/1");
             const auto svbrdf = material.addSvbrdf();
             setSvbrdf(material, svbrdf.diffuse, svbrdf.specular);
         },
         false},
    };
    const test::TemporaryFolder folder;
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        ZelFileBuilder builder;
        MaterialBuilder material(builder);
        test.build(material);
        // The next case uses the same name. This object is local to the loop body, so it's gone
        // before the file is written again.
        container::ZelFile file(builder.save(folder / "file.zel"), false, false);
        const std::vector<float> before = evaluate(file);
        ASSERT_FALSE(before.empty());

        ZelMaterialItem item(&representationOf(file));
        // One map for each target, so that what the first store enters doesn't reach the second.
        items::ResourceLookupMap map, newMap;
        // Storing into the file that the item came from has to work for all cases, even for those
        // that don't fit a new file.
        EXPECT_TRUE(store(item, file, "Fabric", false, map));
        // A new decoder is loaded here, so this shows what the file holds now and not what an
        // earlier decoder remembers.
        EXPECT_EQ(evaluate(file), before);
        // Named after the case, unlike the source file, so that no case meets the new file of
        // another.
        container::ZelFile newFile(folder / (std::string(test.name) + ".zel"), false, false);
        ASSERT_EQ(store(item, newFile, "Fabric", false, newMap), test.fitsNewFile);
        if (test.fitsNewFile) {
            EXPECT_EQ(evaluate(newFile), before);
        }
    }
}

} // namespace
} // namespace zel::decode
