#pragma once

#include <functional>
#include <vector>

#include "container/node.h"

namespace zel::container {

/// Calls `visit` for `start` and for the nodes below it, each before its own children and these in the bytes'
/// order of their names. A group to which several links lead is visited once, since a few dozen links can
/// make more paths than anybody can walk. `visit` answers whether the walk goes on below the node.
void walkNodes(ZelBaseNode& start, const std::function<bool(ZelBaseNode&)>& visit);
/// The same without `start` itself.
void walkDescendants(const ZelBaseNode& start, const std::function<bool(ZelBaseNode&)>& visit);

/// The nodes of a class below `start`, in the order of the walk.
template <class Node>
std::vector<Node*> collectDescendants(const ZelBaseNode& start)
{
    std::vector<Node*> found;
    walkDescendants(start, [&](ZelBaseNode& node) {
        if (auto* own = dynamic_cast<Node*>(&node))
            found.push_back(own);
        return true;
    });
    return found;
}

/// The first of them, or null.
template <class Node>
Node* findDescendant(const ZelBaseNode& start)
{
    Node* found = nullptr;
    walkDescendants(start, [&](ZelBaseNode& node) {
        if (!found)
            found = dynamic_cast<Node*>(&node);
        return !found;
    });
    return found;
}

} // namespace zel::container
