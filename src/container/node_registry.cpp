#include "container/node_registry.h"

namespace zel::container {

std::unique_ptr<ZelBaseNode> createRegisteredNode(std::string_view typeKey)
{
    if (typeKey == ZelRegularNode::staticTypeKey())
        return std::make_unique<ZelRegularNode>();
    return nullptr;
}

std::string resolveChildTypeKey(const ZelBaseNode&, std::string_view)
{
    return std::string(ZelRegularNode::staticTypeKey());
}

} // namespace zel::container
