#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "container/node_classes.h"

namespace zel::container {

// Operations that change the shape of the tree, over ZelBaseNode::moveChild and removeChild. A failure leaves
// every child reachable, though some may have their new names already.

struct RemoveNode
{
    void operator()(ZelBaseNode* node) const;
};
/// A node that is written under a name of its own, to take the place of another once it is complete. Until
/// then it goes again with its owner.
using DraftNode = std::unique_ptr<ZelBaseNode, RemoveNode>;
/// Moves a draft to where it belongs, and removes what is there. Null when that fails.
ZelBaseNode* publish(DraftNode& draft, ZelBaseNode* parent, std::string_view name);

/// Gives `target` a dataset of another node, under a name that it has free. Both have the same values until
/// somebody writes to one.
bool shareDataset(const ZelBaseNode& source, const std::string& name, ZelBaseNode& target);

/// Whether every child could be removed.
bool removeAllChildren(ZelBaseNode& node);

/// Moves the node under `newParent`, and closes the gap when it leaves a list. Null when it stays where it
/// was.
ZelBaseNode* moveTo(ZelBaseNode* node, ZelBaseNode* newParent, std::string_view newName, bool overwrite);

/// Moves the node at `path` below `source` to the same path below `target`, but for its name. What is missing
/// on the way is created, and what the node leaves empty is removed.
ZelBaseNode* moveToPath(ZelBaseNode* source, std::string_view path, ZelBaseNode* target,
                        std::string_view newName);

/// Whether the node is a collection whose children are all named like those of a list.
bool hasNumericChildNames(const ZelBaseNode& node);

/// Names the children of a list "0", "1" and so on in the order of their numbers.
bool renumberEnumerationChildren(ZelBaseNode& node);

/// Makes the child of number order[i] the one of number i. Children that `order` leaves out are removed.
/// Nothing changes when it names one twice or, in an enumeration, a missing one.
bool reorderEnumerationChildren(ZelBaseNode& node, std::span<const uint64_t> order);
/// The same, and all links of the file that lead into the list follow.
bool reorderLinkedChildren(ZelBaseNode& node, std::span<const uint64_t> order);

} // namespace zel::container
