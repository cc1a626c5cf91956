/*
 * Answers questions about the tree from a node's point of view: upwards along parent_, downwards
 * by name, position or path. Looking down tries children_ and the listings first and turns to HDF5
 * when they hold nothing valid. Both carry a mark that is compared with settings_->numWrites, so a
 * write elsewhere in the file can make a look-up follow links again. Nodes are made on demand by
 * openMember, even from constant methods.
 */
#include "container/node.h"

#include <algorithm>

#include "container/hdf5_turns.h"
#include "container/node_registry.h"
#include "container/zel_file.h"

namespace zel::container {
namespace {

constexpr std::string_view kSeparators = "/\\";

} // namespace

ZelBaseNode::~ZelBaseNode() = default;

std::string ZelBaseNode::getPath() const
{
    std::string path;
    const ZelBaseNode* node = this;
    // Stops at the node without a parent and leaves out its name: "b" below "a" below the root
    // gives "/a/b".
    for (; node->parent(); node = node->parent())
        path = "/" + node->name_ + path;
    return path;
}

ZelBaseNode* ZelBaseNode::getAncestor(int n)
{
    ZelBaseNode* node = this;
    for (; node && n > 0; --n)
        node = node->parent();
    return node;
}

bool ZelBaseNode::isSelfOrAncestorOf(const ZelBaseNode* other) const
{
    while (other && other != this)
        other = other->parent();
    return other != nullptr;
}

size_t ZelBaseNode::getNumChildren() const
{
    return listing(false).members.size();
}

bool ZelBaseNode::hasChild(std::string_view name) const
{
    return findMember(std::string(name)).has_value();
}

ZelBaseNode* ZelBaseNode::getChild(std::string_view name) const
{
    // A soft link followed when numWrites was 7 holds until that becomes 8. Then it is followed
    // again, and openMember answers the same node if the group is still the same. Other links
    // carry kAlways.
    if (const auto known = children_.find(name);
        known != children_.end() && known->second->validUntil_ >= settings_->numWrites)
        return known->second;
    const QuietHdf5 quiet;
    const auto member = findMember(std::string(name));
    return member ? openMember(*member) : nullptr;
}

std::string ZelBaseNode::getChildName(size_t index, bool byCreationOrder) const
{
    const std::vector<Member>& members = listing(byCreationOrder).members;
    return index < members.size() ? members[index].name : std::string();
}

ZelBaseNode* ZelBaseNode::getChildByIndex(size_t index, bool byCreationOrder) const
{
    std::vector<Member>& members = listing(byCreationOrder).members;
    if (index >= members.size())
        return nullptr;
    Member& member = members[index];
    // Kept in the listing, so the next request for this position needs no look-up; a failed
    // opening is tried again.
    if (!member.node)
        member.node = openMember(member);
    return member.node;
}

std::vector<std::string> ZelBaseNode::listChildNames(std::string_view typeKey) const
{
    const QuietHdf5 quiet;
    const auto hasTypeKey = [&](const Member& member) {
        // An existing node knows its key. For other members the key is read from the group, and no
        // node is made.
        if (const auto known = children_.find(member.name);
            known != children_.end() && known->second->id_ == member.group.id)
            return known->second->typeKey() == typeKey;
        return resolveChildTypeKey(*this, readTypeKey(openObject(group_, member.group))) == typeKey;
    };
    std::vector<std::string> names;
    for (const Member& member : listing(false).members)
        if (typeKey.empty() || hasTypeKey(member))
            names.push_back(member.name);
    return names;
}

ZelBaseNode* ZelBaseNode::resolveRelativePath(std::string_view path) const
{
    auto* node = const_cast<ZelBaseNode*>(this); // as constant nodes answer their children
    while (node && !path.empty()) {
        // Separators in front are skipped, so "/a" starts at this node too, not at the root.
        path.remove_prefix(std::min(path.find_first_not_of(kSeparators), path.size()));
        const std::string_view element = path.substr(0, path.find_first_of(kSeparators));
        path.remove_prefix(std::min(element.size() + 1, path.size()));
        if (element == "..")
            node = node->parent();
        else if (element != ".")
            node = node->getChild(element);
    }
    return node;
}

} // namespace zel::container
