/*
 * Builds small files in memory-side builders, opens them and checks which format version the rules
 * give to a stored representation. In the first test a table of builders fills one node, and the
 * version is computed twice, from the stored node and from the item read out of it, so both paths
 * have to agree. The other tests cover a version that the file states itself, and graphs of links
 * in which nodes are shared or lead back to themselves. Where the content belongs to no known
 * version, the expected answer is kUnsupportedVersion.
 */
#include "items/format_version_rules.h"

#include <functional>

#include <gtest/gtest.h>

#include "items/item_reading.h"
#include "support/opened_file.h"
#include "support/stored_representations.h"

namespace zel::items {

namespace {

using container::Version;
using container::ZelRepresentationNode;
using test::addParameter;
using test::GroupBuilder;
using test::OpenedFile;
using test::ZelFileBuilder;

/// A diffuse and a specular model side by side; the answer is the specular one.
GroupBuilder addModels(const GroupBuilder& place, const std::string& specularTypeKey)
{
    // The specular builder is what comes back, so a caller can chain its settings onto it; the
    // diffuse model stays as operand 0 without any.
    const auto operands = place.group("@Operands", "Enumeration<Representation>");
    operands.group("0", "LambertDiffuseModel");
    return operands.group("1", specularTypeKey);
}

/// The colour "plain" is a number, and "measured" has two wavelengths.
void addColors(const ZelFileBuilder& file)
{
    // The resources lie at the root of the file, beside the tested node "it". "measured" has one
    // value for each wavelength.
    const auto resources = file.group("@Resources", "ResourceCollection");
    resources.group("plain", "Uniform").set("Data", {0.5f});
    resources.group("measured", "Spectrum").set("Data", {0.1f, 0.2f}).set("Wavelengths", {400.0f, 500.0f});
}

TEST(FormatVersionRules, WhatAnUnversionedRepresentationUsesDecidesItsVersion)
{
    // The loop creates the node with typeKey, and build then fills it, so a case without settings
    // needs only an empty function.
    const struct
    {
        const char* name;
        const char* typeKey;
        std::function<void(const GroupBuilder&)> build;
        Version expected;
    } cases[] = {
        {"Ward without Fresnel",
         "Svbrdf",
         [](auto& node) { addModels(node, "WardSpecularModel"); },
         {1, 0, 0}},
        {"Ward with Fresnel",
         "Svbrdf",
         [](auto& node) {
             // The models are those of the case before; Fresnel alone lifts the answer from 1.0.0
             // to 1.1.0.
             addModels(node, "WardSpecularModel").set("Fresnel", true).set("FresnelVariant", "Schlick1994");
         },
         {1, 1, 0}},
        {"two lobes with Fresnel in a car paint",
         "Carpaint",
         [](auto& node) {
             // These Fresnel settings need 1.1.0 in an Svbrdf, but a car paint may have them at
             // 1.0.0. The rule therefore depends on the enclosing representation and not on the
             // model alone.
             const auto model = addModels(node, "WardSpecularModel")
                                    .set("Fresnel", true)
                                    .set("FresnelVariant", "Schlick1994");
             addParameter(model, "Lobes", "plain", "plain");
         },
         {1, 0, 0}},
        {"GGX", "Svbrdf", [](auto& node) { addModels(node, "GGXSpecularModel"); }, {1, 5, 0}},
        {"a variant of later formats", "WardSpecularModel",
         [](auto& node) { node.set("Variant", "Other2030"); }, kUnsupportedVersion},
        {"a colour",
         "LambertDiffuseModel",
         [](auto& node) { addParameter(node, "Color", "plain"); },
         {1, 0, 0}},
        {"a spectral colour",
         "LambertDiffuseModel",
         [](auto& node) { addParameter(node, "Color", "measured"); },
         {1, 6, 1}},
        {"a spectral colour in a car paint",
         "SummationOperator",
         [](auto& node) {
             // The class makes a car paint of a plain sum. That matters for the answer: a spectral
             // colour in a lone diffuse model needs 1.6.1, in a car paint 1.8.0.
             node.set("RepresentationClass", "CarPaint2");
             addParameter(addModels(node, "WardSpecularModel"), "Color", "measured");
         },
         {1, 8, 0}},
        {"a simple coat",
         "ClearCoatFilter",
         [](auto& node) { node.set("NoRefraction", true).set("TransmissionVariant", "DSPBR2020x"); },
         {1, 7, 1}},
        {"a compressed coat", "ClearCoatFilter",
         [](auto& node) { node.set("UseSolidAngleCompression", true); }, kUnsupportedVersion},
        {"a filter over GGX",
         "TransparencyFilter",
         [](auto& node) { node.group("@Input", "GGXSpecularModel"); },
         {1, 5, 0}},
        {"a table", "TabulatedBrdf", [](auto& node) { addParameter(node, "Data", "plain"); }, {1, 2, 0}},
        {"a volume", "Volumetric", [](auto&) {}, {1, 6, 0}},
        {"a volume that refracts",
         "Volumetric",
         [](auto& node) { addParameter(node, "IOR", "plain"); },
         {1, 8, 0}},
        {"sheen", "CharlieSheenModel", [](auto&) {}, {1, 9, 0}},
        {"sheen of no variant", "CharlieSheenModel", [](auto& node) { node.set("Variant", ""); },
         kUnsupportedVersion},
        {"transmission",
         "GGXTransmissionModel",
         [](auto& node) { node.set("GeometryTerm", "Ross2005"); },
         {1, 8, 0}},
        {"a look-up that leads nowhere", "Lookup<Representation>",
         [](auto& node) { node.link("LookupDestination", "/nowhere"); }, kUnsupportedVersion},
    };
    for (const auto& c : cases) {
        ZelFileBuilder builder;
        // Added for all cases before build runs, so that any of them can refer to "plain" or
        // "measured".
        addColors(builder);
        c.build(builder.group("it", c.typeKey));
        OpenedFile file(builder);
        // The node is a reference obtained from the opened file, which has to stay alive until
        // both checks are done.
        const auto& node = file.get<ZelRepresentationNode>("it");
        EXPECT_EQ(computeMinimumRepresentationVersion(node), c.expected) << c.name;
        // Reading has to yield an item even where the version is unsupported, as the result is
        // dereferenced at once.
        EXPECT_EQ(computeMinimumItemVersion(*readRepresentationItem(node)), c.expected)
            << c.name << ", in memory";
    }
}

TEST(FormatVersionRules, AStoredVersionDecidesWhatIsSupported)
{
    // 1.9.0 is the last supported version here and 1.9.1 is already too new. A stored 0.1.0 is
    // kept as it is, while 0.0.5 counts as no version and gives 1.0.0, just like a node that has
    // none.
    const struct
    {
        std::vector<int32_t> stored;
        const char* typeKey;
        Version effective;
        bool isSupported;
    } cases[] = {
        {{1, 9, 0}, "SparseRepresentation", {1, 9, 0}, true},
        {{1, 9, 1}, "SparseRepresentation", {1, 9, 1}, false},
        {{0, 1, 0}, "SparseRepresentation", {0, 1, 0}, true},
        {{0, 0, 5}, "SparseRepresentation", {1, 0, 0}, true},
        {{}, "SparseRepresentation", {1, 0, 0}, true},
    };
    for (const auto& c : cases) {
        ZelFileBuilder builder;
        const auto node = builder.group("it", c.typeKey);
        // An empty list means that the attribute is absent, not that it is stored without
        // elements.
        if (!c.stored.empty())
            node.set("Version", c.stored);
        OpenedFile file(builder);
        const auto& representation = file.get<ZelRepresentationNode>("it");
        const std::string name = testing::PrintToString(c.stored);
        EXPECT_EQ(getEffectiveRepresentationVersion(representation), c.effective) << name;
        EXPECT_EQ(isRepresentationVersionSupported(representation), c.isSupported) << name;
    }
}

TEST(FormatVersionRules, LayersInOtherMaterialsAreAskedOnceAndEndWhenTheyNameThemselves)
{
    // Each layered node names the next one twice: 2^60 paths lead to the last.
    constexpr int kNumLayers = 60;
    ZelFileBuilder builder;
    // Both operands link to the same target by path. The target may be created later: layer 0
    // names "/1" before that group is there.
    const auto layer = [&](const std::string& name, const std::string& target) {
        const auto operands =
            builder.group(name, "Layered").group("@Operands", "Enumeration<Representation>");
        for (const char* number : {"0", "1"})
            operands.group(number, "Lookup<Representation>").link("LookupDestination", target);
    };
    // The last pass, with i = 59, links to "/60", the GGX model added after the loop.
    for (int i = 0; i < kNumLayers; ++i)
        layer(std::to_string(i), '/' + std::to_string(i + 1));
    builder.group(std::to_string(kNumLayers), "GGXSpecularModel");
    // These two name each other, so a walk without a memory of the nodes it is in would never end.
    layer("first", "/second");
    layer("second", "/first");
    OpenedFile file(builder);
    // The 1.5.0 comes from the single GGX model at the end and has to travel up through all 60
    // layers. This finishes in reasonable time only if the answer for a node is remembered.
    EXPECT_EQ(computeMinimumRepresentationVersion(file.get<ZelRepresentationNode>("0")), (Version{1, 5, 0}));
    EXPECT_EQ(computeMinimumRepresentationVersion(file.get<ZelRepresentationNode>("first")),
              kUnsupportedVersion);
}

} // namespace

} // namespace zel::items
