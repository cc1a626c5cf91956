#include "container/node_walk.h"

#include <set>

namespace zel::container {
namespace {

void walk(ZelBaseNode& node, const std::function<bool(ZelBaseNode&)>& visit, std::set<ObjectInfo::Id>& visited)
{
    if (!visited.insert(node.id()).second || !visit(node))
        return;
    for (const std::string& name : node.listChildNames())
        if (ZelBaseNode* child = node.getChild(name))
            walk(*child, visit, visited);
}

} // namespace

void walkNodes(ZelBaseNode& start, const std::function<bool(ZelBaseNode&)>& visit)
{
    std::set<ObjectInfo::Id> visited;
    walk(start, visit, visited);
}

} // namespace zel::container
