/*
 * Checks how a look-up turns a channel and a chunk number into a resource, for both ways of
 * storing it. The newer one pairs the rows of a table with a list of locations, the older one
 * nests an operator for each chunk in a group for each channel. The same functions have to answer
 * for both, from the tree as it is at the time of the call.
 */
#include "nodes/chunk_table.h"

#include <gtest/gtest.h>

#include "support/opened_file.h"

namespace zel::nodes {
namespace {

using test::GroupBuilder;
using test::OpenedFile;
using test::ZelFileBuilder;
using Integers = std::vector<int32_t>;

/// A material with the resources "a", "b" and "c" and a representation, whose chunk look-up this is.
GroupBuilder addChunkLookup(const ZelFileBuilder& file)
{
    // The locations in a look-up are names within this material's resources, so the look-up has to
    // stand in the same material as "a", "b" and "c".
    const auto material = file.group("@Materials", "Collection<Material>").group("M", "Material");
    const auto resources = material.group("@Resources", "ResourceCollection");
    for (const char* name : {"a", "b", "c"})
        resources.group(name, "Data");
    return material.group("@Representations", "Enumeration<Representation>")
        .group("0", "Dfmf")
        .group("@Resources", "Collection<ResourceOperator>")
        .group("Chunks", "ChunkLookupOperator");
}

// Gives a missing node a name of its own, so that the cases can list it as text beside real
// resources.
std::string nameOf(const container::ZelBaseNode* node)
{
    return node ? node->name() : "none";
}

constexpr char kLookup[] = "@Materials/M/@Representations/0/@Resources/Chunks";

TEST(ChunkTable, FindsChunksByChannelAndNumber)
{
    // Row i of the pairs belongs to location i. In "complete", row 0 is channel 1, chunk 0 and
    // names "c", so "c" is the first resource although it isn't in channel 0.
    const struct
    {
        const char* name;
        Integers channels, chunks;
        std::vector<std::string> locations;
        size_t numSources, numChannels, numChunksOfFirst;
        std::string resources[4]; // of (0,0), (0,1), (1,0) and (2,0)
        const char* first;
    } cases[] = {
        {"complete", {1, 0, 0}, {0, 1, 0}, {"c", "b", "a"}, 3, 2, 2, {"a", "b", "c", "none"}, "c"},
        {"channel beyond the count", {0, 2}, {0, 0}, {"a", "b"}, 2, 2, 1, {"a", "none", "none", "none"}, "a"},
        {"named twice", {0, 0}, {0, 0}, {"b", "a"}, 2, 1, 1, {"b", "none", "none", "none"}, "b"},
        {"dead location", {0, 0}, {0, 1}, {"x", "b"}, 2, 1, 2, {"none", "b", "none", "none"}, "b"},
        {"too few locations",
         {0, 0, 1},
         {0, 1, 0},
         {"a", "b"},
         0,
         2,
         2,
         {"none", "none", "none", "none"},
         "a"},
    };
    for (const auto& [name, channels, chunks, locations, numSources, numChannels, numChunks, resources,
                      first] : cases) {
        // A new builder for each case keeps the look-ups apart, since they all have the same path.
        ZelFileBuilder builder;
        addChunkLookup(builder)
            .table("ChannelChunkPairs", {{"Channel", channels}, {"Chunk", chunks}})
            .list("ResourceLocations", locations);
        OpenedFile file(builder);
        const auto& lookup = file.get<ZelChunkLookupOperatorNode>(kLookup);
        // With three pairs but two locations, no row can be trusted to its location, so there are
        // no sources and no resource is found. The counts still come from the pairs, and the first
        // resource from the list.
        EXPECT_EQ(getChunkSources(lookup).size(), numSources) << name;
        EXPECT_EQ(getNumChannels(lookup), numChannels) << name;
        EXPECT_EQ(getNumChunks(lookup, 0), numChunks) << name;
        EXPECT_EQ(nameOf(getChunkResource(lookup, 0, 0)), resources[0]) << name;
        EXPECT_EQ(nameOf(getChunkResource(lookup, 0, 1)), resources[1]) << name;
        EXPECT_EQ(nameOf(getChunkResource(lookup, 1, 0)), resources[2]) << name;
        EXPECT_EQ(nameOf(getChunkResource(lookup, 2, 0)), resources[3]) << name;
        // Negative numbers are answered with null and not with an exception.
        EXPECT_EQ(getChunkResource(lookup, -1, 0), nullptr) << name;
        EXPECT_EQ(getChunkResource(lookup, 0, -1), nullptr) << name;
        // A location that leads nowhere is passed over: "dead location" gives "b", its second
        // entry.
        EXPECT_EQ(nameOf(getFirstResource(lookup)), first) << name;
    }
}

TEST(ChunkTable, OlderFilesKeepALookupForEachChunk)
{
    ZelFileBuilder builder;
    // The outer groups are the channels and the inner ones their chunks, both named by number.
    const auto channels = addChunkLookup(builder).group("@ResourceLocations", "Enumeration<Regular,Regular>");
    const auto chunks = channels.group("0", "Enumeration<Regular,Regular>");
    chunks.group("0", "ResourceLookupOperator").list("Sources", {"b"});
    // This chunk has no list of locations. It still counts as a source and as a chunk, but has no
    // resource.
    chunks.group("1", "ResourceLookupOperator");
    const auto last = channels.group("1", "Enumeration<Regular,Regular>");
    // Of several locations the first counts, so channel 1 has "c" and not "a".
    last.group("0", "ResourceLookupOperator").list("ResourceLocations", {"c", "a"});
    OpenedFile file(builder);
    auto& lookup = file.get<ZelChunkLookupOperatorNode>(kLookup);

    ASSERT_EQ(getChunkSources(lookup).size(), 3);
    EXPECT_EQ(getChunkSources(lookup)[1].location, "");
    EXPECT_EQ(getNumChannels(lookup), 2);
    EXPECT_EQ(getNumChunks(lookup, 0), 2);
    EXPECT_EQ(nameOf(getChunkResource(lookup, 0, 0)), "b");
    EXPECT_EQ(nameOf(getChunkResource(lookup, 0, 1)), "none");
    EXPECT_EQ(nameOf(getChunkResource(lookup, 1, 0)), "c");
    EXPECT_EQ(nameOf(getFirstResource(lookup)), "b");

    auto& first = file.get<container::ZelBaseNode>(std::string(kLookup) + "/@ResourceLocations/0");
    // Taking chunk 0 away leaves channel 0 with chunk 1 only. The gap empties the list of sources,
    // while the count drops to 1 and the first resource becomes that of the next channel. An
    // answer remembered from the calls above would fail here.
    ASSERT_TRUE(first.removeChild("0"));
    EXPECT_TRUE(getChunkSources(lookup).empty()) << "a chunk is missing since the last call";
    EXPECT_EQ(getNumChunks(lookup, 0), 1);
    EXPECT_EQ(nameOf(getFirstResource(lookup)), "c");
}

TEST(ChunkTable, ColumnsOfAnotherTypeAreAnError)
{
    ZelFileBuilder builder;
    // Only the chunk column has a wrong type, yet counting the channels has to throw as well.
    addChunkLookup(builder)
        .table("ChannelChunkPairs", {{"Channel", Integers{0}}, {"Chunk", std::vector<float>{0}}})
        .list("ResourceLocations", {"a"});
    OpenedFile file(builder);
    const auto& lookup = file.get<ZelChunkLookupOperatorNode>(kLookup);
    EXPECT_THROW(getChunkSources(lookup), std::runtime_error);
    EXPECT_THROW(getNumChannels(lookup), std::runtime_error);
    EXPECT_THROW(getChunkResource(lookup, 0, 0), std::runtime_error);
}

} // namespace
} // namespace zel::nodes
