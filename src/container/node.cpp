#include "container/node.h"

namespace zel::container {

ZelBaseNode::~ZelBaseNode() = default;

ZelBaseNode* ZelBaseNode::getChild(std::string_view name) const
{
    const auto found = children_.find(name);
    return found == children_.end() ? nullptr : *found;
}

} // namespace zel::container
