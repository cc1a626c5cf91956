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
    return file_->isOnDemand() ? positions(false).members.size() : children_.size();
}

bool ZelBaseNode::hasChild(std::string_view name) const
{
    return children_.contains(name) || (file_->isOnDemand() && findMember({std::string(name)}));
}

ZelBaseNode* ZelBaseNode::getChild(std::string_view name) const
{
    if (const auto found = children_.find(name); found != children_.end())
        return found->second;
    if (!file_->isOnDemand())
        return nullptr;
    const QuietHdf5 quiet;
    const Link link{std::string(name)};
    const auto object = findMember(link);
    return object ? openMember(link.name, *object) : nullptr;
}

std::string ZelBaseNode::getChildName(size_t index, bool byCreationOrder) const
{
    const std::vector<Member>& members = positions(byCreationOrder).members;
    return index < members.size() ? members[index].name : std::string();
}

ZelBaseNode* ZelBaseNode::getChildByIndex(size_t index, bool byCreationOrder) const
{
    Positions& positions = this->positions(byCreationOrder);
    if (index >= positions.members.size())
        return nullptr;
    ZelBaseNode*& child = positions.children[index];
    if (!child)
        child = getMember(positions.members[index]);
    return child;
}

std::vector<std::string> ZelBaseNode::listChildNames(std::string_view typeKey) const
{
    std::vector<std::string> names;
    if (file_->isOnDemand()) {
        for (const Member& member : positions(false).members)
            names.push_back(member.name);
        const QuietHdf5 quiet;
        if (!typeKey.empty())
            std::erase_if(names, [&](const std::string& name) {
                const Hdf5Handle group(H5Oopen(group_, name.c_str(), settings_->linkAccess));
                return resolveChildTypeKey(*this, readTypeKey(group)) != typeKey;
            });
    } else {
        for (const auto& [name, child] : children_)
            if (typeKey.empty() || child->typeKey() == typeKey)
                names.push_back(name);
    }
    return names;
}

ZelBaseNode* ZelBaseNode::resolveRelativePath(std::string_view path) const
{
    auto* node = const_cast<ZelBaseNode*>(this); // as constant nodes answer their children
    while (node && !path.empty()) {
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
