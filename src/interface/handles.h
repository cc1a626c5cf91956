#pragma once

#include "container/node_classes.h"
#include "interface/frame.h"

#include <zel/decoding/handles.h>

namespace zel::container {
class ZelFile;
struct ZelMaterialNode;
} // namespace zel::container

namespace zel::interface {

using namespace decoding::v1_9;

// Declared only, to tell the class of the nodes that each kind of handle stands for.
container::ZelMaterialNode* classBehind(ZelMaterialHandle*);
container::ZelRepresentationNode* classBehind(ZelRepresentationHandle*);
container::ZelResourceNode* classBehind(ZelResourceHandle*);
container::ZelMetaDataNode* classBehind(ZelMetadataDocumentHandle*);
container::ZelMeasurementNode* classBehind(ZelMeasurementHandle*);

/// Null for a null handle and for one on a node of another class: hosts mix handles up.
template <class Handle>
auto nodeOf(Handle* handle)
{
    return dynamic_cast<decltype(classBehind(handle))>(reinterpret_cast<container::ZelBaseNode*>(handle));
}

/// Throws std::runtime_error where nodeOf answers null.
inline container::ZelRepresentationNode& requireRepresentation(ZelRepresentationHandle* handle)
{
    auto* representation = nodeOf(handle);
    require(representation, "Invalid value for hZelRepresentation");
    return *representation;
}

/// Null for a node of a class that this kind of handle doesn't stand for.
template <class Handle>
Handle* handleOn(container::ZelBaseNode* node)
{
    Handle* handle = reinterpret_cast<Handle*>(node);
    return nodeOf(handle) ? handle : nullptr;
}

/// A file handle is the file itself.
inline container::ZelFile* fileOf(ZelFileHandle* handle)
{
    return reinterpret_cast<container::ZelFile*>(handle);
}

} // namespace zel::interface
