/*
 * Tests representations whose layers are links to other representations. The helpers append to one
 * material, and the tests refer to a representation by its number in the order of adding, both in
 * links and for decoding, so inserting one shifts the numbers of those after it. Checked are which
 * operand a place shows, that shared operands load once, and what the log says when an operand
 * can't be loaded.
 */
#include "decode/cpu/layered_cpu.h"

#include <array>
#include <limits>

#include <gtest/gtest.h>

#include "decode/cpu/decoder_registry.h"
#include "support/captured_log.h"
#include "support/coated_stack.h"
#include "support/opened_file.h"

namespace zel::decode {
namespace {

using test::CapturedLog;
using test::MaterialBuilder;
using test::OpenedFile;
using test::ZelFileBuilder;
using Messages = std::vector<std::string>;

// In these paths "@" is short for "org.zelmd.", which the log messages spell out.
constexpr char kRepresentations[] = "/@Materials/Fabric/@Representations/";

/// Each operand is the number of another representation.
void addLayered(MaterialBuilder& material, const std::vector<int>& operands)
{
    // The operands needn't exist yet: tests pass numbers that are added later or, like 99, not at
    // all.
    const auto layers = addOperandsOf(material.addRepresentation("Layered", "Layered"));
    for (size_t i = 0; i < operands.size(); ++i)
        layers.group(std::to_string(i), "Lookup<Representation>")
            .link("LookupDestination", kRepresentations + std::to_string(operands[i]));
}

void addGrey(MaterialBuilder& material, float grey, float sizeMM)
{
    const auto svbrdf = material.addSvbrdf();
    material.set(svbrdf.diffuse, "Color",
                 {.width = 2,
                  .values = {grey, grey, grey, grey, grey, grey},
                  .sizeMM = sizeMM,
                  .colorSpec = "sRGB,E"});
    // Black specular leaves the diffuse part alone, which makes the expected value grey / pi.
    material.set(svbrdf.specular, "Color", {.values = {0, 0, 0}, .colorSpec = "sRGB,E"});
}

std::unique_ptr<CPUDecoder> decode(OpenedFile& file, int representation)
{
    return createAndLoadCPUDecoder(
        &file.get<container::ZelRepresentationNode>(kRepresentations + std::to_string(representation)),
        color::defaultSrgbColorSpec(), base::TextureOrigin::TopLeft, nullptr);
}

TEST(LayeredCPU, ShowsItsOperandsSideBySide)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    addGrey(material, 0.25f, 100);
    addGrey(material, 0.75f, 200);
    addLayered(material, {0, 1});
    OpenedFile file(builder);
    const auto decoder = decode(file, 2);
    ASSERT_TRUE(decoder);
    // The mean of the operands' widths, (100 + 200) / 2.
    EXPECT_EQ(decoder->getWidthMM(), 150);
    EXPECT_EQ(decoder->getWidthPixel(), 2);

    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    // The two operands take half a unit of u each, and the pattern repeats: 1.0 is the start again
    // and 5.5 the middle. Left of zero, -0.75 shows the same as 0.75, whereas a wrap to 0.25 would
    // show the other grey. Infinity ends at the first operand.
    const std::pair<float, float> cases[] = {{0.25f, 0.25f},  {0.75f, 0.75f}, {1.0f, 0.25f},
                                             {-0.75f, 0.75f}, {5.5f, 0.75f},  {kInfinity, 0.25f}};
    for (const auto& [u, grey] : cases) {
        std::array<float, 3> color;
        decoder->eval({u, 0.0f}, {0, 0, 1}, {0, 0, 1}, color.data(), nullptr);
        EXPECT_NEAR(color[0], grey / brdf::kPi, 1e-6f) << u;
    }
}

TEST(LayeredCPU, LoadsWhatManyWaysLeadToOnce)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    addGrey(material, 0.5f, 100);
    // Representation n refers twice to n - 1. Loading anew for each way would load the grey 2^15 =
    // 32768 times. The 16 records expected are the grey and the 15 layered ones.
    for (int i = 0; i < 15; ++i)
        addLayered(material, {i, i});
    OpenedFile file(builder);
    // The records counted below are of info level, so the log has to capture that level.
    CapturedLog log(base::LogSeverityWords::Info);
    ASSERT_TRUE(decode(file, 15));
    const Messages records = log.take();
    EXPECT_EQ(std::ranges::count_if(records,
                                    [](const std::string& text) {
                                        return text.starts_with("info: Loading data for Zel representation");
                                    }),
              16);
}

TEST(LayeredCPU, TellsWhichOperandItCantLoad)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    // By number: 0 and 1 refer to each other, 2 has no operands, 3 refers to a missing one, 4 is
    // the stack, 5 refers to 4, 6 is grey, and 7 to 30 form a chain that ends at 6.
    addLayered(material, {1});
    addLayered(material, {0});
    addLayered(material, {});
    addLayered(material, {99});
    test::addCoatedStack(material, "GGXTransmissionModel");
    addLayered(material, {4});
    addGrey(material, 0.5f, 100);
    for (int i = 6; i < 30; ++i)
        addLayered(material, {i});
    OpenedFile file(builder);
    // Nothing checks the operands of a representation that states its version.
    const auto failureOf = [](int operand) {
        return "error: Corrupt Zel structure: decoder for referenced representation /org.zelmd.Materials/"
               "Fabric/org.zelmd.Representations/" +
               std::to_string(operand) + " could not be created";
    };
    CapturedLog log;
    EXPECT_FALSE(decode(file, 0));
    // The innermost failure comes first: 0 loads 1, which needs 0 again and reports it, and then 0
    // reports 1.
    EXPECT_EQ(log.take(), (Messages{failureOf(0), failureOf(1)})) << "a cycle";
    EXPECT_FALSE(decode(file, 2));
    EXPECT_EQ(log.take(), Messages{"error: Corrupt Zel structure: layered representation without layers"});
    EXPECT_FALSE(decode(file, 3));
    EXPECT_EQ(log.take(), Messages{failureOf(99)});
    EXPECT_FALSE(decode(file, 5));
    EXPECT_EQ(log.take(), (Messages{"error: GGX transmission not supported", failureOf(4)}));
    EXPECT_FALSE(decode(file, 30));
    // This chain has 24 layered representations, whereas the 15 of the test above load. Only the
    // first record is compared.
    EXPECT_EQ(log.take().front(), "error: Layered representations refer to one another too often");

    // Goes past the registry and hands an SVBRDF to the layered decoder, which has to notice by
    // the type key.
    EXPECT_FALSE(LayeredCPU().loadFromNode(
        file.get<container::ZelRepresentationNode>(std::string(kRepresentations) + "6"),
        color::defaultSrgbColorSpec(), base::TextureOrigin::TopLeft, nullptr));
    EXPECT_EQ(log.take(), Messages{"error: Corrupt Zel structure: expected TypeKey "
                                   "[o r g . z e l m d . L a y e r e d] not found"});
}

} // namespace
} // namespace zel::decode
