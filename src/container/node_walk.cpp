/*
 * Walks the tree depth first, with one set of visited ids for the whole walk.
 */
#include "container/node_walk.h"

#include <set>

namespace zel::container {
namespace {

void walkBelow(const ZelBaseNode& node, const std::function<bool(ZelBaseNode&)>& visit,
               std::set<ObjectInfo::Id>& visited)
{
    // The id goes in before `visit` is asked, so a node that it refuses isn't offered again
    // through another link.
    for (const std::string& name : node.listChildNames())
        if (ZelBaseNode* child = node.getChild(name);
            child && visited.insert(child->id()).second && visit(*child))
            walkBelow(*child, visit, visited);
}

} // namespace

void walkNodes(ZelBaseNode& start, const std::function<bool(ZelBaseNode&)>& visit)
{
    if (visit(start))
        walkDescendants(start, visit);
}

void walkDescendants(const ZelBaseNode& start, const std::function<bool(ZelBaseNode&)>& visit)
{
    // Holds the start already, so links back to it end there.
    std::set<ObjectInfo::Id> visited{start.id()};
    walkBelow(start, visit, visited);
}

} // namespace zel::container
