/*
 * Checks which resources a representation uses and by which selections each is reached. The
 * fixture builds a material and a file with resources, the tests add lookups or chunk tables to
 * the representation, and describe turns the result into lines of text to compare. These lines
 * hold the order of the resources, where each was found and its selectors. The last test changes
 * an opened file to show that the listing is kept only as long as it is valid.
 */
#include "nodes/resource_listing.h"

#include <gtest/gtest.h>

#include "nodes/resource_operators.h"
#include "support/opened_file.h"

namespace zel::nodes {
namespace {

using test::GroupBuilder;
using test::OpenedFile;
using test::ZelFileBuilder;
using Names = std::vector<std::string>;

/// A representation "0" of a material. The material has the resources "a" to "c", the file "c" and "d".
class ResourceListing : public testing::Test
{
protected:
    ResourceListing()
    {
        const auto ofMaterial = material.group("@Resources", "ResourceCollection");
        for (const char* name : {"a", "b", "c"})
            ofMaterial.group(name, "Data");
        // "c" exists in both places, and the one of the material has to win. "d" can be found only
        // in the file.
        const auto ofFile = builder.group("@Resources", "ResourceCollection");
        for (const char* name : {"c", "d"})
            ofFile.group(name, "Data");
    }

    void addLookup(const std::string& path, const Names& locations, const char* list = "ResourceLocations")
    {
        parameters.group(path, "ResourceLookupOperator").list(list, locations);
    }
    void addChunks(const std::string& path, const std::vector<int32_t>& chunks, const Names& locations)
    {
        // Row i of the table belongs to location i. Each channel is 0, so a selector reads (0,
        // chunk).
        parameters.group(path, "ChunkLookupOperator")
            .table("ChannelChunkPairs", {{"Channel", std::vector<int32_t>(chunks.size())}, {"Chunk", chunks}})
            .list("ResourceLocations", locations);
    }

    // Has to stay the first member: the two below are initialised from it, in the order of
    // declaration, and the constructor's body uses them.
    ZelFileBuilder builder;
    GroupBuilder material = builder.group("@Materials", "Collection<Material>").group("M", "Material");
    GroupBuilder parameters = material.group("@Representations", "Enumeration<Representation>")
                                  .group("0", "Dfmf")
                                  .group("@Resources", "Collection<ResourceOperator>");
};

constexpr char kRepresentation[] = "@Materials/M/@Representations/0";

/// Each resource by its path, with the selections that lead to it.
Names describe(const ZelBaseNode& representation)
{
    Names lines;
    const ResourceLookupMap& map = buildResourceLookupMap(representation);
    for (const ZelResourceNode* resource : resolveResourceLookup(representation)) {
        // Three steps up from a resource of the file lead beyond the root and give null. From one
        // of the material they end at "@Materials".
        std::string line =
            resource->name() + (resource->parent()->parent()->parent() ? ":" : " of the file:");
        // at() throws for a missing key, so each listed resource needs an entry in the map, even
        // one without selections.
        for (const auto& [lookup, selector] : map.at(resource)) {
            line += " " + lookup->name() + selector;
            // The way back: the selector text, given to its lookup, must find the same resource
            // again.
            EXPECT_EQ(findByText(*lookup, selector), resource) << line;
        }
        lines.push_back(line);
    }
    return lines;
}

TEST_F(ResourceListing, NamesEachResourceOnceAndAllWaysToIt)
{
    addLookup("one", {"b"});
    // Names that find nothing are skipped but still count, so "/a/", which finds "a", is B[3]. The
    // lookups come in the order of their names, "B" before "one".
    addLookup("B", {"d", "missing", "", "/a/"});
    // Selects the same as "one" and is left out of the line for "b". A lookup with a single
    // location has an empty selector.
    addLookup("same as one", {"b"}, "Sources");
    addLookup("two", {"b", "c"}, "Sources");
    OpenedFile file(builder);
    EXPECT_EQ(describe(file.get<ZelBaseNode>(kRepresentation)),
              (Names{"d of the file: B[0]", "a: B[3]", "b: one two[0]", "c: two[1]"}));
}

TEST_F(ResourceListing, HoldsChunksBehindOtherResources)
{
    addLookup("z", {"b"});
    // Chunk 4 is beyond the count, and only the first chunk 0 can be selected.
    addChunks("Chunks", {1, 0, 4, 0}, {"a", "d", "c", "b"});
    OpenedFile file(builder);
    EXPECT_EQ(describe(file.get<ZelBaseNode>(kRepresentation)),
              (Names{"b: z", "a: Chunks(0,1)", "d of the file: Chunks(0,0)", "c:"}));
}

TEST_F(ResourceListing, ListsChunksWithLookupsOfTheirOwnByThese)
{
    addChunks("Chunks", {0}, {"c"});
    const std::string list = "Chunks/@ResourceLocations";
    // Two nested levels lead to the lookups, which are then listed by their own names "0" and "1".
    // The "c" from the chunk table does not appear.
    parameters.group(list, "Enumeration<Regular,Regular>").group("0", "Enumeration<Regular,Regular>");
    addLookup(list + "/0/0", {"a"});
    addLookup(list + "/0/1", {"b"});
    OpenedFile file(builder);
    EXPECT_EQ(describe(file.get<ZelBaseNode>(kRepresentation)), (Names{"a: 0", "b: 1"}));
}

TEST_F(ResourceListing, FollowsChangesOfTheFile)
{
    addLookup("one", {"b"});
    OpenedFile file(builder);
    auto& representation = file.get<ZelBaseNode>(kRepresentation);
    // Equal addresses show that a second call returns the stored listing instead of building
    // another.
    EXPECT_EQ(&resolveResourceLookup(representation), &resolveResourceLookup(representation));
    EXPECT_EQ(describe(representation), (Names{"b: one"}));
    const std::string locations[] = {"a"};
    // The write goes to the lookup, not to the representation, yet it has to make the listing
    // stored for the representation out of date.
    file.get<ZelBaseNode>(kRepresentation + std::string("/@Resources/one"))
        .writeStringList("ResourceLocations", locations);
    EXPECT_EQ(describe(representation), (Names{"a: one"}));
}

} // namespace
} // namespace zel::nodes
