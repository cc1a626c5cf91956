#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "container/node_classes.h"

namespace zel::nodes {

using container::ZelChunkLookupOperatorNode;

// A bidirectional texture function is stored in chunks, each a resource of its own. A chunk look-up says
// which resource holds which chunk of which channel. Its table is read once and kept until somebody writes to
// the file. Where the table's columns aren't 32-bit integers, these functions throw.

struct ChunkSource
{
    int32_t channel = 0, chunk = 0;
    std::string location;
};
/// In stored order; empty when the table is incomplete.
const std::vector<ChunkSource>& getChunkSources(const ZelChunkLookupOperatorNode& lookup);

size_t getNumChannels(const ZelChunkLookupOperatorNode& lookup);
size_t getNumChunks(const ZelChunkLookupOperatorNode& lookup, int32_t channel);
/// The first source of the chunk. Null for what isn't below these counts, even if the table has it.
const ChunkSource* findChunkSource(const ZelChunkLookupOperatorNode& lookup, int32_t channel, int32_t chunk);
container::ZelResourceNode* getChunkResource(const ZelChunkLookupOperatorNode& lookup, int32_t channel,
                                             int32_t chunk);
/// Stands for all of them where sizes and colours are asked for.
container::ZelResourceNode* getFirstResource(const ZelChunkLookupOperatorNode& lookup);

} // namespace zel::nodes
