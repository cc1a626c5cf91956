/*
 * Reads resources through the exported functions, both as arrays of floats and by the paths and
 * names under which a representation looks them up. The first test compares extents, values and
 * node paths for several ways of storing data. The second goes from an index to a resource, on to
 * its lookup path and back, and expects the same handle each time.
 */
#include <cstring>

#include <gtest/gtest.h>

#include "interface/handles.h"
#include "support/opened_file.h"

#include <zel/decoding/resources.h>

namespace zel::interface {
namespace {

using test::OpenedFile;
using test::ZelFileBuilder;
using Floats = std::vector<float>;

TEST(ResourceExports, DataFillTheBufferOrLeaveItAlone)
{
    ZelFileBuilder builder;
    const auto resources = builder.group("resources", "ResourceCollection");
    const auto sized =
        resources.group("sized", "ResourceCollection").set("WidthMM", 2.0f).set("HeightMM", 1.0f);
    // Rows are handed out from the bottom up. The same four values therefore come as 3, 4, 1, 2
    // when they are stored from the top, and unchanged when stored from the bottom.
    sized.group("top", "Data").set("Data", {1.0f, 2.0f, 3.0f, 4.0f}, {2, 2}).set("TextureOrigin", "TOP_LEFT");
    sized.group("bottom", "Data")
        .set("Data", {1.0f, 2.0f, 3.0f, 4.0f}, {2, 2})
        .set("TextureOrigin", "BOTTOM_LEFT");
    resources.group("sizeless", "Data").set("Data", {1.0f, 2.0f, 3.0f, 4.0f}, {2, 2});
    // The result puts V before U. With extents U 3 and V 2 the value at (u, v) is number u * 2 +
    // v, counted from 0, so the first row gathers 1, 3, 5 and the second 2, 4, 6.
    resources.group("columnsFirst", "Data")
        .set("Data", {1.0f, 2.0f, 3.0f, 4.0f, 5.0f, 6.0f}, {3, 2, 1})
        .list("Layout", {"U", "V", "Height"});
    // The first axis moves to third place, so the values of both slices end up side by side for
    // each pixel: 1 and 4, 2 and 5, 3 and 6.
    resources.group("slices", "Data").set("Data", {1.0f, 2.0f, 3.0f, 4.0f, 5.0f, 6.0f}, {2, 1, 3, 1});
    resources.group("uniform", "Uniform").set("Data", {1.0f, 2.0f, 3.0f});
    resources.group("color", "TrichromaticColor").set("Values", {1.0f, 2.0f, 3.0f});
    resources.group("empty", "MipMap");
    OpenedFile file(builder);

    const struct
    {
        const char* name;
        std::vector<int> extents;
        Floats data;
    } cases[] = {
        {"sized/top", {2, 2}, {3, 4, 1, 2}},
        {"sized/bottom", {2, 2}, {1, 2, 3, 4}},
        {"sizeless", {2, 2}, {1, 2, 3, 4}},
        {"columnsFirst", {2, 3, 1}, {1, 3, 5, 2, 4, 6}},
        {"slices", {1, 3, 2, 1}, {1, 4, 2, 5, 3, 6}},
        {"uniform", {3}, {1, 2, 3}},
        {"color", {3}, {1, 2, 3}},
        {"empty", {}, {}},
    };
    for (const auto& [name, extents, data] : cases) {
        SCOPED_TRACE(name);
        auto* resource = handleOn<ZelResourceHandle>(&file.get(std::string("resources/") + name));
        ASSERT_EQ(zelGetResourceDataNumDims(resource), static_cast<int>(extents.size()));
        // The product of no extents is 1, so "empty" is expected to count one element, while
        // reading its data gives 0 values.
        int count = 1;
        for (size_t i = 0; i < extents.size(); ++i) {
            EXPECT_EQ(zelGetResourceDataDimExtent(resource, static_cast<int>(i)), extents[i]);
            count *= extents[i];
        }
        EXPECT_EQ(zelGetResourceDataDimExtent(resource, static_cast<int>(extents.size())), 0);
        EXPECT_EQ(zelGetResourceDataDimExtent(resource, -1), 0);
        EXPECT_EQ(zelGetResourceDataNumElems(resource), count);

        const int size = static_cast<int>(data.size() * sizeof(float));
        Floats buffer(data.size(), -1);
        // Sizes are in bytes, and one byte too few refuses the whole call. The -1 in the buffer is
        // not among the stored values, so it shows that not even a part was written.
        for (const int tooSmall : {size - 1, 0, -1})
            EXPECT_EQ(zelGetResourceData(resource, buffer.data(), tooSmall), 0);
        EXPECT_EQ(buffer, Floats(data.size(), -1));
        EXPECT_EQ(zelGetResourceData(resource, nullptr, size), 0);
        EXPECT_EQ(zelGetResourceData(resource, buffer.data(), size), static_cast<int>(data.size()));
        EXPECT_EQ(buffer, data);

        char path[32];
        // The path begins below the outermost collection, even though "sized" is a collection as
        // well. The length counts the closing null, so "sized/top" gives 10.
        EXPECT_EQ(zelGetResourceNodePath(resource, path, sizeof path), static_cast<int>(strlen(name)) + 1);
        EXPECT_STREQ(path, name);
    }
    EXPECT_EQ(zelGetResourceDataNumDims(nullptr), 0);
    EXPECT_EQ(zelGetResourceDataDimExtent(nullptr, 0), 0);
    EXPECT_EQ(zelGetResourceDataNumElems(nullptr), 0);
    EXPECT_EQ(zelGetResourceNodePath(nullptr, nullptr, 0), 0);
}

TEST(ResourceExports, LookupsLeadToResourcesAndBack)
{
    ZelFileBuilder builder;
    const auto material = builder.group("@Materials", "Collection<Material>").group("Fabric", "Material");
    const auto resources = material.group("@Resources", "ResourceCollection");
    resources.group("Lobes", "ResourceCollection");
    for (const char* name : {"Color", "Lobes/1", "Lobes/2", "Normal", "Chunk0", "Chunk1", "Unused"})
        resources.group(name, "Uniform").set("Data", 1.0f);
    const auto svbrdf =
        material.group("@Representations", "Enumeration<Representation>").group("0", "Svbrdf");
    const auto parameters = svbrdf.group("@Resources", "Collection<ResourceOperator>");
    parameters.group("Color", "ResourceLookupOperator").list("Sources", {"Color"});
    parameters.group("Lobes", "ResourceLookupOperator").list("ResourceLocations", {"Lobes/1", "Lobes/2"});
    parameters.group("Missing", "ResourceLookupOperator").list("ResourceLocations", {"Nowhere"});
    svbrdf.group("@Operands/0/@Resources/Normal", "ResourceLookupOperator")
        .list("ResourceLocations", {"Normal"});
    const auto chunks = svbrdf.group("@Operands/0/@Resources/Chunks", "ChunkLookupOperator");
    chunks.list("ResourceLocations", {"Chunk0", "Chunk1"});
    // Each pair belongs to the location at the same place in the list: Chunk1 has channel 0 and
    // chunk 1 and is looked up as "Chunks(0,1)".
    chunks.table("ChannelChunkPairs", {{"Channel", std::vector{0, 0}}, {"Chunk", std::vector{0, 1}}});
    OpenedFile file(builder);

    const std::string path = "@Materials/Fabric/@Representations/0";
    auto* representation =
        handleOn<ZelRepresentationHandle>(&file.get<container::ZelRepresentationNode>(path));
    std::string operand = "@Operands/0/@Resources/";
    const auto expand = [](std::string text) {
        // The loop ends when no @ is left, so the prefix itself must not contain one.
        for (size_t at; (at = text.find('@')) != text.npos;)
            text.replace(at, 1, container::kVendorPrefix);
        return text;
    };
    const struct
    {
        const char* resource;
        std::string lookupPath;
        const char* lookupName;
        bool isParameter;
    } cases[] = {
        {"Normal", operand + "Normal", "Normal", false},
        {"Color", "@Resources/Color", "Color", true},
        {"Lobes/1", "@Resources/Lobes[0]", "Lobes[0]", true},
        {"Lobes/2", "@Resources/Lobes[1]", "Lobes[1]", true},
        {"Chunk0", operand + "Chunks(0,0)", "Chunks(0,0)", false},
        {"Chunk1", operand + "Chunks(0,1)", "Chunks(0,1)", false},
    };
    // One normal, one colour, two lobes and two chunks make 6. The lookup that leads nowhere and
    // the resource that no lookup names do not count. The table has to keep the order of the
    // indices, as `i` runs along with it.
    ASSERT_EQ(zelGetNumberOfRepresentationResources(representation), std::size(cases));
    for (int i = 0; const auto& [name, lookupPath, lookupName, isParameter] : cases) {
        SCOPED_TRACE(name);
        auto* resource = zelGetRepresentationResourceFromIndex(representation, i++);
        char text[128];
        zelGetResourceNodePath(resource, text, sizeof text);
        EXPECT_STREQ(text, name);
        EXPECT_EQ(zelGetResourceLookupPath(representation, resource, text, sizeof text),
                  static_cast<int>(expand(lookupPath).size()) + 1);
        EXPECT_EQ(text, expand(lookupPath));
        // `text` holds the lookup path written by the call before, so this has to follow it.
        EXPECT_EQ(zelGetRepresentationResourceFromLookupPath(representation, text), resource);
        EXPECT_EQ(zelGetRepresentationResourceFromLookupName(representation, lookupName, true), resource);
        // With false, the search covers the representation's own parameters alone, so what an
        // operand looks up is not found.
        EXPECT_EQ(zelGetRepresentationResourceFromLookupName(representation, lookupName, false),
                  isParameter ? resource : nullptr);
    }

    EXPECT_EQ(zelGetRepresentationResourceFromLookupName(representation, "Lobes", false),
              zelGetRepresentationResourceFromLookupName(representation, "Lobes[0]", false));
    // Chunks need their pair of numbers, whereas a bare "Lobes" means the first entry. The
    // bracketed names ask for an entry past the end, a negative one, one with a broken bracket and
    // a channel that the table lacks.
    for (const char* wrong :
         {"", "Nowhere", "Missing", "Lobes[2]", "Lobes[-1]", "Lobes]", "Chunks(1,0)", "Chunks"})
        EXPECT_EQ(zelGetRepresentationResourceFromLookupName(representation, wrong, true), nullptr) << wrong;
    EXPECT_EQ(zelGetRepresentationResourceFromLookupPath(representation, nullptr), nullptr);
    for (const int index : {-1, 6})
        EXPECT_EQ(zelGetRepresentationResourceFromIndex(representation, index), nullptr);
    auto* unused = handleOn<ZelResourceHandle>(&file.get("@Materials/Fabric/@Resources/Unused"));
    EXPECT_EQ(zelGetResourceLookupPath(representation, unused, nullptr, 0), 0);
    EXPECT_EQ(zelGetNumberOfRepresentationResources(nullptr), 0);
}

} // namespace
} // namespace zel::interface
