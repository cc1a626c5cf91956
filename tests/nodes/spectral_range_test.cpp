/*
 * Checks which range of wavelengths a representation gets from the spectra and colours its
 * operators look up, and whether it counts as spectral at all. Two materials with the same
 * resources are built, one of them with example spectra in addition, and each case becomes a
 * representation in both. Every case is then read with and without use of the examples, and at
 * last once more under a lower version number.
 */
#include "nodes/spectral_range.h"

#include <gtest/gtest.h>

#include "support/opened_file.h"

namespace zel::nodes {
namespace {

using container::ZelRepresentationNode;
using test::GroupBuilder;
using test::OpenedFile;
using test::ZelFileBuilder;

// The step may be negative or 0, for falling or constant lists. The last value is first + (count -
// 1) * step: 380, 5, 81 ends at 780.
std::vector<float> makeWavelengths(float first, float step, int count)
{
    std::vector<float> wavelengths(count);
    for (int i = 0; i < count; ++i)
        wavelengths[i] = first + i * step;
    return wavelengths;
}

// Returns the material so that the caller can add to it. The spectra differ in range, step and
// direction: "infrared" starts at 800, beyond the 700 where "coarse" ends, and "falling" covers
// the same 400 to 700 as "coarse" from the other end.
GroupBuilder addMaterial(const GroupBuilder& materials, const char* name)
{
    const auto material = materials.group(name, "Material");
    material.group("@Representations", "Enumeration<Representation>");
    const auto resources = material.group("@Resources", "ResourceCollection");
    const std::pair<const char*, std::vector<float>> spectra[] = {
        {"fine", makeWavelengths(380, 5, 81)},    {"coarse", makeWavelengths(400, 10, 31)},
        {"sparse", makeWavelengths(400, 50, 7)},  {"infrared", makeWavelengths(800, 10, 31)},
        {"constant", makeWavelengths(500, 0, 3)}, {"falling", makeWavelengths(700, -10, 31)},
    };
    for (const auto& [name, wavelengths] : spectra)
        resources.group(name, "Spectrum").set("Wavelengths", wavelengths);
    // RColorSpec names a group in "@ColorSpecs". Of the two, only "lifted" has a matrix with
    // wavelengths there.
    resources.group("rgb", "Data").set("Type", "Color").set("RColorSpec", "rgb");
    resources.group("lifted", "Data").set("Type", "Color").set("RColorSpec", "lifted");
    resources.group("normal", "Data").set("Type", "Normal");
    return material;
}

TEST(SpectralRange, IsWhatAllSpectraOfTheRepresentationCover)
{
    ZelFileBuilder builder;
    const auto specs = builder.group("@ColorSpecs", "Collection<ColorSpec>");
    specs.group("rgb", "ColorSpec");
    specs.group("lifted", "ColorSpec")
        .group("ToSpectralMatrix", "SpectrumArray")
        .set("Wavelengths", makeWavelengths(420, 10, 20));
    const auto materials = builder.group("@Materials", "Collection<Material>");
    addMaterial(materials, "plain");
    addMaterial(materials, "examples")
        .group("ExampleReflectanceSpectra", "SpectrumArray")
        .set("Data", std::vector<float>(11), {1, 11})
        .set("Wavelengths", makeWavelengths(450, 20, 11));

    // The two kinds of answer are independent: spectra without common wavelengths are spectral but
    // have no range, and a colour alone can have a range from the examples without being spectral.
    struct Answers
    {
        bool isSpectral;
        float minimum, maximum;
        uint32_t count; ///< 0 for no range
    };
    // The range is the overlap, and its count follows from the step: 400 to 700 by 10 gives 300 /
    // 10 + 1 = 31. Steps of 5 and 50 together also give 31, a step that neither has. Examples from
    // 450 to 650 by 20 give 11 alone, but 21 beside a spectrum with a step of 10.
    const struct
    {
        const char* name;
        std::vector<std::string> resources;
        Answers plain, examples;
    } cases[] = {
        {"5 nm", {"fine"}, {true, 380, 780, 81}, {true, 380, 780, 81}},
        {"5 and 10 nm", {"fine", "coarse"}, {true, 400, 700, 31}, {true, 400, 700, 31}},
        {"5 and 50 nm", {"fine", "sparse"}, {true, 400, 700, 31}, {true, 400, 700, 31}},
        {"from long to short", {"falling"}, {true, 400, 700, 31}, {true, 400, 700, 31}},
        {"nothing in common", {"coarse", "infrared"}, {true, 0, 0, 0}, {true, 0, 0, 0}},
        {"no step", {"constant"}, {true, 0, 0, 0}, {true, 0, 0, 0}},
        // A colour has the wavelengths of its own spectra, or else of the examples.
        {"lifted colour", {"lifted", "coarse"}, {true, 420, 610, 20}, {true, 420, 610, 20}},
        {"colour and spectrum", {"rgb", "coarse"}, {false, 0, 0, 0}, {true, 450, 650, 21}},
        {"colour", {"rgb"}, {false, 0, 0, 0}, {false, 450, 650, 11}},
        {"no colour", {"normal"}, {false, 0, 0, 0}, {false, 0, 0, 0}},
    };
    // The groups named without a type here were already made by addMaterial.
    for (const char* material : {"plain", "examples"})
        for (const auto& c : cases)
            materials.group(material)
                .group("@Representations")
                .group(c.name, "Svbrdf")
                .set("Version", {1, 6, 0})
                .group("@Resources", "Collection<ResourceOperator>")
                .group("Color", "ResourceLookupOperator")
                .list("ResourceLocations", c.resources);
    OpenedFile file(builder);

    // A std::string rather than a pointer, so that + joins and == compares the text.
    for (const std::string material : {"plain", "examples"})
        for (const auto& c : cases) {
            SCOPED_TRACE(material + ", " + c.name);
            auto& node =
                file.get<ZelRepresentationNode>("@Materials/" + material + "/@Representations/" + c.name);
            const Answers& expected = material == "plain" ? c.plain : c.examples;
            EXPECT_EQ(hasSpectralRepresentationData(node), expected.isSpectral);
            for (const bool useExamples : {false, true}) {
                // Without use of the examples, the material that has them must answer just like
                // the plain one.
                const Answers& answers = useExamples ? expected : c.plain;
                // No range becomes a default one, which is compared with the zeros of the table.
                const auto range =
                    readRepresentationSpectralData(node, useExamples).value_or(SpectralRange());
                EXPECT_EQ(range.minimum, answers.minimum);
                EXPECT_EQ(range.maximum, answers.maximum);
                EXPECT_EQ(range.count, answers.count);
            }
            // Comes last because it changes the node. The data are still those written with
            // version 1.6.0, yet under 1.5.9 none of the cases may count as spectral.
            node.setVersion({1, 5, 9}, false, false);
            EXPECT_FALSE(hasSpectralRepresentationData(node));
        }
}

} // namespace
} // namespace zel::nodes
