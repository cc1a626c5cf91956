/*
 * Lists the resources that a node's look-ups lead to, together with the look-ups and selectors
 * that reach each one. Ordinary look-ups are gathered first, and chunk tables are read only if
 * none of the look-ups counted there lies within a chunk. Both public functions read the same
 * remembered Listing, so the vector and the map hold the same resources.
 */
#include "nodes/resource_listing.h"

#include <set>

#include "base/text.h"
#include "container/node_walk.h"
#include "container/resource_locations.h"
#include "nodes/chunk_table.h"

namespace zel::nodes {
namespace {

using container::ZelResourceLookupOperatorNode;

// A sole location needs no selector and gets empty text. Of three locations, the last gets "[2]".
std::string getSelectorText(size_t index, size_t numLocations)
{
    if (numLocations == 1)
        return {};
    return std::string("[").append(base::toDecimalString(uint64_t{index})).append("]");
}

// Channel 1 and chunk 4 give "(1,4)".
std::string getSelectorText(int32_t channel, int32_t chunk)
{
    return std::string("(")
        .append(base::toDecimalString(channel))
        .append(",")
        .append(base::toDecimalString(chunk))
        .append(")");
}

class Listing
{
public:
    explicit Listing(const ZelBaseNode& node)
    {
        // The chunks of older files have look-ups of their own.
        if (!addLookups(node))
            addChunks(node);
    }

    // In the order in which they were first found, each once, whereas the map beside it is keyed
    // by resource.
    std::vector<ZelResourceNode*> resources;
    ResourceLookupMap selections;

private:
    std::vector<ResourceSelection>& add(ZelResourceNode* resource)
    {
        // A resource found again keeps its place in the vector, and the caller appends to the
        // selections it already has.
        const auto [entry, isNew] = selections.try_emplace(resource);
        if (isNew)
            resources.push_back(resource);
        return entry->second;
    }

    /// Whether any of them belongs to a chunk.
    bool addLookups(const ZelBaseNode& node)
    {
        bool haveChunks = false;
        std::set<std::vector<std::string>> known;
        for (auto* lookup : container::collectDescendants<ZelResourceLookupOperatorNode>(node)) {
            // Look-ups with equal lists of locations are entered once, under the first of them.
            // The list is then read from the set through the iterator.
            const auto [locations, isNew] = known.insert(readResourceLocations(*lookup));
            if (!isNew)
                continue;
            haveChunks |= lookup->findAncestor<ZelChunkLookupOperatorNode>() != nullptr;
            // A location that resolves to nothing is skipped, but the index still advances, so
            // selectors keep counting positions in the stored list.
            for (size_t i = 0; i < locations->size(); ++i)
                if (auto* resource = resolveResourceLocation(*lookup, (*locations)[i]))
                    add(resource).push_back({lookup, getSelectorText(i, locations->size())});
        }
        return haveChunks;
    }

    void addChunks(const ZelBaseNode& node)
    {
        for (auto* lookup : container::collectDescendants<ZelChunkLookupOperatorNode>(node))
            for (const ChunkSource& source : getChunkSources(*lookup))
                if (auto* resource = resolveResourceLocation(*lookup, source.location)) {
                    auto& selections = add(resource);
                    // Several sources may share a channel and a chunk. Comparing addresses gives a
                    // selector only to the one that findChunkSource picks, while the resources of
                    // the others are still listed, possibly without selections.
                    if (findChunkSource(*lookup, source.channel, source.chunk) == &source)
                        selections.push_back({lookup, getSelectorText(source.channel, source.chunk)});
                }
    }
};

const Listing& list(const ZelBaseNode& node)
{
    return node.remember<Listing>([&] { return Listing(node); });
}

} // namespace

const std::vector<ZelResourceNode*>& resolveResourceLookup(const ZelBaseNode& node)
{
    return list(node).resources;
}

const ResourceLookupMap& buildResourceLookupMap(const ZelBaseNode& node)
{
    return list(node).selections;
}

} // namespace zel::nodes
