/*
 * Finds the resource that holds a chunk of a channel. tableOf builds a ChunkTable once for a
 * look-up, from a table of pairs or from nested enumerations, and the public functions answer from
 * it. An incomplete table still gives its counts, but neither its list of sources nor a single
 * source. getFirstResource is less strict and takes whatever resolves.
 */
#include "nodes/chunk_table.h"

#include <map>

#include "container/resource_locations.h"

namespace zel::nodes {
namespace {

/// The chunks of a channel, or the channels. Older files keep a look-up for each chunk.
using ChunkEnumerationNode =
    container::ZelEnumerationNode<container::ZelRegularNode, container::ZelRegularNode>;
constexpr container::TypedChild<ChunkEnumerationNode> kChannels{container::kPrefixed<"ResourceLocations">};

// Keeps every row in stored order and an index to the first row of each chunk.
struct ChunkTable
{
    std::vector<ChunkSource> sources;
    bool isComplete = false;
    std::map<int32_t, std::map<int32_t, size_t>> rows; ///< in `sources`, by channel and chunk

    void add(int32_t channel, int32_t chunk, std::string location)
    {
        // The size before the push is the index of the row to come. When a pair is stored twice,
        // try_emplace keeps the first index: two rows for channel 0, chunk 0 leave rows[0][0] at 0
        // and two entries in `sources`, and the chunk counts once.
        rows[channel].try_emplace(chunk, sources.size());
        sources.push_back({channel, chunk, std::move(location)});
    }
};

ChunkTable readPairs(const ZelChunkLookupOperatorNode& lookup)
{
    container::TableColumns columns;
    lookup.readCompoundDataset("ChannelChunkPairs", columns, {{"Channel", "Chunk"}});
    const auto& channels = container::getColumn<int32_t>(columns, "Channel");
    const auto& chunks = container::getColumn<int32_t>(columns, "Chunk");
    std::vector<std::string> locations;
    lookup.readStringListDataset("ResourceLocations", locations);

    ChunkTable table;
    // Each pair needs a location of its own, matched by position.
    table.isComplete = locations.size() == channels.size();
    // Makes the loop's indexing valid for a list of another length: missing locations become
    // empty, surplus ones are dropped. The pairs still count in an incomplete table.
    locations.resize(channels.size());
    for (size_t i = 0; i < channels.size(); ++i)
        table.add(channels[i], chunks[i], std::move(locations[i]));
    return table;
}

ChunkTable readEnumerations(const ZelChunkLookupOperatorNode& lookup)
{
    ChunkTable table;
    const auto* channels = lookup.find(kChannels);
    // Without the enumeration of channels the loop doesn't run, and the table stays empty and
    // incomplete.
    table.isComplete = channels;
    for (size_t channel = 0; channels && channel < channels->getNumChildren(); ++channel) {
        const auto* chunks =
            channels->getChild<ChunkEnumerationNode>(base::toDecimalString(uint64_t{channel}));
        table.isComplete &= chunks != nullptr;
        // Enters the channel even if its node is missing or has no chunks, so that getNumChannels
        // counts it.
        table.rows[channel];
        for (size_t chunk = 0; chunks && chunk < chunks->getNumChildren(); ++chunk) {
            const auto* source =
                dynamic_cast<const container::ZelResourceLookupOperatorNode*>(chunks->getElement(chunk));
            table.isComplete &= source != nullptr;
            const auto locations = source ? readResourceLocations(*source) : std::vector<std::string>();
            // Only the first location of a chunk's look-up is used. An empty list gives an empty
            // location but doesn't make the table incomplete.
            table.add(channel, chunk, locations.empty() ? std::string() : locations[0]);
        }
    }
    return table;
}

const ChunkTable& tableOf(const ZelChunkLookupOperatorNode& lookup)
{
    return lookup.remember<ChunkTable>([&] {
        // Both datasets are needed for the form with pairs; with just one of them the enumerations
        // are read.
        const bool hasPairs =
            lookup.hasDataset("ChannelChunkPairs") && lookup.hasDataset("ResourceLocations");
        return hasPairs ? readPairs(lookup) : readEnumerations(lookup);
    });
}

} // namespace

const std::vector<ChunkSource>& getChunkSources(const ZelChunkLookupOperatorNode& lookup)
{
    // Static, because the function returns a reference that must outlive the call.
    static const std::vector<ChunkSource> none;
    const ChunkTable& table = tableOf(lookup);
    return table.isComplete ? table.sources : none;
}

size_t getNumChannels(const ZelChunkLookupOperatorNode& lookup)
{
    return tableOf(lookup).rows.size();
}

size_t getNumChunks(const ZelChunkLookupOperatorNode& lookup, int32_t channel)
{
    // Counts different chunk numbers, not rows, and doesn't ask whether the table is complete.
    const auto& rows = tableOf(lookup).rows;
    const auto chunks = rows.find(channel);
    return chunks == rows.end() ? 0 : chunks->second.size();
}

const ChunkSource* findChunkSource(const ZelChunkLookupOperatorNode& lookup, int32_t channel, int32_t chunk)
{
    const ChunkTable& table = tableOf(lookup);
    const auto rows = table.rows.find(channel);
    // A negative number is beyond every count.
    if (!table.isComplete || rows == table.rows.end() || static_cast<size_t>(channel) >= table.rows.size() ||
        static_cast<size_t>(chunk) >= rows->second.size())
        return nullptr;
    // With chunks 0, 1 and 5 the count is 3: chunk 2 passes the test above and isn't found here,
    // while 5 is already refused there.
    const auto row = rows->second.find(chunk);
    return row == rows->second.end() ? nullptr : &table.sources[row->second];
}

container::ZelResourceNode* getChunkResource(const ZelChunkLookupOperatorNode& lookup, int32_t channel,
                                             int32_t chunk)
{
    const ChunkSource* source = findChunkSource(lookup, channel, chunk);
    return source ? resolveResourceLocation(lookup, source->location) : nullptr;
}

container::ZelResourceNode* getFirstResource(const ZelChunkLookupOperatorNode& lookup)
{
    std::vector<std::string> locations;
    // Tried before the table, so a list that doesn't match the pairs can still give a resource.
    lookup.readStringListDataset("ResourceLocations", locations);
    for (const std::string& location : locations)
        if (auto* resource = resolveResourceLocation(lookup, location))
            return resource;
    // Reached when the look-up's own list leads nowhere, as in files with a look-up for each
    // chunk. Completeness isn't asked for.
    for (const ChunkSource& source : tableOf(lookup).sources)
        if (auto* resource = resolveResourceLocation(lookup, source.location))
            return resource;
    return nullptr;
}

} // namespace zel::nodes
