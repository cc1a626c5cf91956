/*
 * Asks the exported functions about the representations in a file: how many there are, which one
 * is preferred, what layers they have and which decoders support them. The tests write their files
 * with a builder, open them and pass nodes on as handles. Lookups that find nothing are expected
 * to give null, which pathOf() turns into an empty string.
 */
#include <zel/decoding/representations.h>

#include <gtest/gtest.h>

#include "container/material_node.h"
#include "decode/cpu/decoder_registry.h"
#include "decode/texture/decoder_registry.h"
#include "interface/handles.h"
#include "support/opened_file.h"
#include "support/stored_representations.h"

namespace zel::interface {
namespace {

using namespace test;
using Version = std::vector<int32_t>;

/// Adds a material whose representations have these versions, none for an empty one.
void addMaterial(const GroupBuilder& materials, const std::string& name, const std::vector<Version>& versions,
                 int preferred = -1)
{
    // A negative `preferred` stores no preference at all. The representations are named by their
    // place in `versions`, so an index in the tests is also the last part of the expected path.
    const auto material = materials.group(name, "Material");
    if (preferred >= 0)
        material.set("IndexOfPreferredRepresentation", preferred);
    const auto representations = material.group("@Representations", "Enumeration<Representation>");
    for (size_t i = 0; i < versions.size(); ++i) {
        const auto representation = representations.group(std::to_string(i), "GGXSpecularModel");
        if (!versions[i].empty())
            representation.set("Version", versions[i]);
    }
}

// This function hides the template of the same name in the enclosing namespace, which is why the
// tests below write interface::handleOn when they need the template.
ZelFileHandle* handleOn(OpenedFile& file)
{
    return reinterpret_cast<ZelFileHandle*>(&*file);
}

/// The path from the materials on; empty for null.
std::string pathOf(ZelRepresentationHandle* representation)
{
    // The parent is the group of representations and its parent the material, so the result reads
    // like "by version/1".
    const auto* node = nodeOf(representation);
    return node ? node->parent()->parent()->name() + "/" + node->name() : "";
}

TEST(Representations, AreFoundByNumberAndPreference)
{
    ZelFileBuilder builder;
    const auto materials = builder.group("@Materials", "Collection<Material>");
    addMaterial(materials, "by version", {{1, 2, 0}, {}, {1, 5, 0}, {2, 0, 0}});
    addMaterial(materials, "by choice", {{1, 2, 0}, {1, 3, 0}, {2, 0, 0}}, 2);
    addMaterial(materials, "a late one", {{2, 0, 0}, {}});
    OpenedFile file(builder);
    ZelFileHandle* handle = handleOn(file);

    EXPECT_EQ(zelGetNumberOfRepresentations(handle, "by version"), 4);
    EXPECT_EQ(pathOf(zelGetRepresentation(handle, "by version", 1)), "by version/1");
    for (const int none : {-1, 4})
        EXPECT_FALSE(zelGetRepresentation(handle, "by version", none)) << none;
    EXPECT_EQ(zelGetNumberOfRepresentations(handle, "missing"), 0);
    EXPECT_FALSE(zelGetRepresentation(handle, "missing", 0));

    // The highest supported version wins: 1.5.0 at index 2 comes before 1.2.0, while 2.0.0 is
    // beyond what is supported.
    EXPECT_EQ(pathOf(zelGetPreferredRepresentation(handle, "by version")), "by version/2");
    // The stored choice is index 2, whose version 2.0.0 is not supported. Index 0 is then the
    // answer, although index 1 has the higher version.
    EXPECT_EQ(pathOf(zelGetPreferredRepresentation(handle, "by choice")), "by choice/0");
    // A representation that doesn't state its version is never preferred.
    EXPECT_EQ(pathOf(zelGetPreferredRepresentation(handle, "a late one")), "");
    // Without a material name the search goes on past a material that has nothing to prefer. By
    // name "a late one" comes first but gives no answer, so "by choice" is next, ahead of "by
    // version", which was added before it.
    EXPECT_EQ(pathOf(zelGetPreferredRepresentation(handle)), "by choice/0");
    EXPECT_EQ(pathOf(zelGetPreferredRepresentation(handle, nullptr)), "by choice/0");
    EXPECT_EQ(pathOf(zelGetPreferredRepresentation(static_cast<ZelFileHandle*>(nullptr))), "");
}

TEST(Representations, OfTheDefaultMaterialAreTheOnlyOnesPreferred)
{
    for (const char* name : {"unsupported", "missing"}) {
        ZelFileBuilder builder;
        const auto materials =
            builder.group("@Materials", "Collection<Material>").set("DefaultItemName", name);
        addMaterial(materials, "supported", {{1, 0, 0}});
        addMaterial(materials, "unsupported", {{2, 0, 0}});
        OpenedFile file(builder);
        // A default that exists is binding: "unsupported" has nothing but version 2.0.0, so there
        // is no preferred representation even though the other material has one. A default that
        // names no material is passed over.
        EXPECT_EQ(pathOf(zelGetPreferredRepresentation(handleOn(file))),
                  std::string(name) == "missing" ? "supported/0" : "")
            << name;
    }
}

TEST(Representations, HaveTheLayersOfTheirLayeringOperator)
{
    ZelFileBuilder builder;
    const auto filter = addRepresentation(builder, "filtered", "TransparencyFilter");
    // The calls work from the inside out: the displacement filter becomes the input of the
    // transparency filter, and the layering operator the input of the displacement filter.
    const auto layers = addOperands(addRepresentation(
        addRepresentation(filter, "@Input", "DisplacementFilter"), "@Input", "LayeringOperator"));
    addSvbrdf(layers, "0");
    addSvbrdf(layers, "1");
    addSvbrdf(builder, "plain");
    OpenedFile file(builder);
    const auto get = [&](const char* path) {
        return interface::handleOn<ZelRepresentationHandle>(
            &file.get<container::ZelRepresentationNode>(path));
    };
    // The first path starts at the outermost filter and has to lead down through both filters, the
    // second is the operator itself. Both must give the same two layers.
    for (const char* path : {"filtered", "filtered/@Input/@Input"}) {
        EXPECT_EQ(zelGetNumberOfRepresentationLayers(get(path)), 2) << path;
        EXPECT_EQ(zelGetRepresentationLayer(get(path), 1), get("filtered/@Input/@Input/@Operands/1")) << path;
        EXPECT_FALSE(zelGetRepresentationLayer(get(path), 2) || zelGetRepresentationLayer(get(path), -1))
            << path;
    }
    EXPECT_EQ(zelGetNumberOfRepresentationLayers(get("plain")), 0);
    EXPECT_FALSE(zelGetRepresentationLayer(get("plain"), 0));
    EXPECT_EQ(zelGetNumberOfRepresentationLayers(nullptr), 0);
}

/// Takes what is named "good".
struct DecoderOfGoodNodes : decode::CPUDecoder
{
    // Writes no results, as the test evaluates nothing and relies on canDecode() alone.
    void eval(const decode::TexelPosition&, const brdf::Vector3&, const brdf::Vector3&, float*,
              float*) const override
    {
    }
    bool canDecode(const container::ZelRepresentationNode& node) const override
    {
        return node.name() == "good";
    }
};

TEST(Representations, AreSupportedByVersionAndDecoder)
{
    decode::registerCPUDecoderCreator("ClassForHosts", []() -> std::unique_ptr<decode::CPUDecoder> {
        return std::make_unique<DecoderOfGoodNodes>();
    });
    for (const char* key : {"ClassForHosts", "SVBSDF"})
        decode::registerTextureDecoderCreator(
            key, [] { return std::make_unique<decode::TextureDecoder>(decode::RepresentationClass()); });

    // `stored` goes into the file and `version` is what the call answers: a missing version and
    // 0.0.5 both come back as 1.5.0. Version 1.9.1 lies just above the highest supported one and
    // rules out both decoders. SVBSDF has a texture decoder registered above, and the answer for
    // it is still no.
    const struct
    {
        const char *name, *representationClass;
        Version stored, version;
        bool isSupported, byCPUDecoder, byTextureDecoder;
    } cases[] = {
        {"good", "ClassForHosts", {1, 9, 0}, {1, 9, 0}, true, true, true},
        {"bad", "ClassForHosts", {1, 9, 0}, {1, 9, 0}, true, false, true},
        {"good", "ClassForHosts", {1, 9, 1}, {1, 9, 1}, false, false, false},
        {"good", "ClassForHosts", {}, {1, 5, 0}, true, true, true},
        {"good", "ClassForHosts", {0, 0, 5}, {1, 5, 0}, true, true, true},
        {"good", "ClassWithoutDecoder", {1, 9, 0}, {1, 9, 0}, true, false, false},
        {"good", "SVBSDF", {1, 9, 0}, {1, 9, 0}, true, false, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.name) + " " + c.representationClass + testing::PrintToString(c.stored));
        ZelFileBuilder builder;
        const auto node =
            builder.group(c.name, "GGXSpecularModel").set("RepresentationClass", c.representationClass);
        if (!c.stored.empty())
            node.set("Version", c.stored);
        OpenedFile file(builder);
        auto* representation =
            interface::handleOn<ZelRepresentationHandle>(&file.get<container::ZelRepresentationNode>(c.name));
        Version version(3);
        EXPECT_TRUE(zelGetRepresentationVersion(representation, version[0], version[1], version[2]));
        EXPECT_EQ(version, c.version);
        EXPECT_EQ(zelIsRepresentationSupported(representation), c.isSupported);
        EXPECT_EQ(zelIsRepresentationSupportedByCPUDecoder(representation), c.byCPUDecoder);
        EXPECT_EQ(zelIsRepresentationSupportedByTextureDecoder(representation), c.byTextureDecoder);
    }
    // One variable stands for all three parts, so a write to any of them would show.
    int unchanged = 7;
    EXPECT_FALSE(zelGetRepresentationVersion(nullptr, unchanged, unchanged, unchanged));
    EXPECT_EQ(unchanged, 7);
    EXPECT_FALSE(zelIsRepresentationSupported(nullptr) || zelIsRepresentationSupportedByCPUDecoder(nullptr) ||
                 zelIsRepresentationSupportedByTextureDecoder(nullptr));
    Version highest(3);
    zelGetHighestSupportedRepresentationVersion(highest[0], highest[1], highest[2]);
    EXPECT_EQ(highest, (Version{1, 9, 0}));
}

} // namespace
} // namespace zel::interface
