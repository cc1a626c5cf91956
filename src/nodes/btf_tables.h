#pragma once

#include <cstdint>
#include <vector>

#include "base/model_enumerations.h"
#include "container/node_classes.h"

namespace zel::nodes {

using container::ZelChunkedDataNode;
using container::ZelRepresentationNode;

/// The chunk look-up of a bidirectional texture function, or null.
container::ZelChunkLookupOperatorNode* findChunks(const ZelChunkedDataNode& representation);
base::BtfRepresentationVariant readRepresentationVariant(const ZelRepresentationNode& representation);

// The directions from which the material was lit and seen, one record for each. Readers answer an empty list
// when there is no table, and throw for one without the required columns.

struct BtfLightRecord
{
    int32_t lampId = 0, llsId = 0;
    float rotation = 0, llsAngle = 0, theta = 0, phi = 0;
};
std::vector<BtfLightRecord> readBtfLightTable(const ZelRepresentationNode& representation);

struct BtfViewRecord
{
    int32_t cameraId = 0;
    float rotation = 0, theta = 0, phi = 0;
};
std::vector<BtfViewRecord> readBtfViewTable(const ZelRepresentationNode& representation);

} // namespace zel::nodes
