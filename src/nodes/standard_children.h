#pragma once

#include "container/node_classes.h"

namespace zel::nodes {

using container::ZelBaseNode;

// The children with a fixed role that representations, look-ups and resources share. Each is null when it is
// missing or of another class.

container::ZelMetaDataNode* findMetaData(const ZelBaseNode& node);
/// The node's own, or that of the nearest representation around it.
container::ZelRepresentationInfoNode* findRepresentationMetaData(const ZelBaseNode& node);
/// How the data of a representation were made. Older files name it in the metadata.
container::ZelProcessingInfoNode* findProcessingInfoNode(const ZelBaseNode& node);

/// A representation's parameters: an operator for each, which says where its data come from.
using ParameterCollectionNode = container::ZelCollectionNode<container::ZelResourceOperatorNode>;
ParameterCollectionNode* findResourcesCollection(const ZelBaseNode& representation);
ParameterCollectionNode* getOrCreateResourcesCollection(ZelBaseNode& representation);

} // namespace zel::nodes
