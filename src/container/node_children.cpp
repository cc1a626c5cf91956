// How the links of a node's group become its children, and how they are made and removed.

#include <algorithm>
#include <map>
#include <stdexcept>

#include "base/logging.h"
#include "container/attribute_values.h"
#include "container/hdf5_turns.h"
#include "container/node.h"
#include "container/node_registry.h"
#include "container/zel_file.h"

namespace zel::container {
namespace {

bool recordsCreationOrder(hid_t group)
{
    unsigned recorded = 0;
    const Hdf5Handle settings(H5Gget_create_plist(group));
    return H5Pget_link_creation_order(settings, &recorded) >= 0 &&
           recorded == (H5P_CRT_ORDER_TRACKED | H5P_CRT_ORDER_INDEXED);
}

/// Also true when HDF5 can't tell.
bool mayHaveTypeKey(hid_t group)
{
    const QuietHdf5 quiet;
    return H5Aexists(group, "zel.type") != 0;
}

// HDF5 would take other names for paths, and "." for the group itself.
bool isChildName(std::string_view name)
{
    return !name.empty() && name != "." && name.find_first_of("/\\") == name.npos;
}

} // namespace

std::string toChildName(std::string_view text)
{
    std::string name(text);
    std::replace_if(
        name.begin(), name.end(), [](char c) { return c == '/' || c == '\\'; }, '_');
    return name;
}

std::string ZelBaseNode::readTypeKey(hid_t group) const
{
    base::EncodedString text;
    try {
        return container::readStringAttribute(group, "zel.type", text, *settings_) ? text.toAscii()
                                                                                   : std::string();
    } catch (const std::range_error&) { // no valid UTF-8
        return {};
    }
}

bool ZelBaseNode::writeTypeKey(hid_t group, std::string_view typeKey)
{
    return container::writeStringAttribute(group, "zel.type", {std::string(typeKey)});
}

int ZelBaseNode::depth() const
{
    int depth = 0;
    for (const ZelBaseNode* node = parent(); node; node = node->parent())
        ++depth;
    return depth;
}

bool ZelBaseNode::isBelow(const ZelBaseNode& other) const
{
    std::vector<const ZelBaseNode*> above{this};
    for (size_t i = 0; i < above.size(); ++i) {
        const ZelBaseNode* node = above[i];
        if (node->id_ == other.id_)
            return true;
        for (const ZelBaseNode* holder : node->holders_)
            if (std::find(above.begin(), above.end(), holder) == above.end())
                above.push_back(holder);
    }
    return false;
}

std::optional<ObjectInfo> ZelBaseNode::findMember(const Link& link) const
{
    const std::string& name = link.name;
    if (!isChildName(name) || !group_)
        return {};
    const auto skip = [&](const char* reason) {
        const PauseFromHdf5 pause;
        ZEL_LOG(base::zelLogger, Warning, "\"" << getPath() << "/" << name << "\" is skipped: " << reason);
        return std::nullopt;
    };
    std::optional<ObjectInfo> object;
    try {
        object = findObject(group_, link, settings_->linkAccess);
    } catch (const std::runtime_error&) {
        return skip("it can't be read");
    }
    if (!object || object->type != H5O_TYPE_GROUP)
        return {};
    for (const ZelBaseNode* node = this; node; node = node->parent())
        if (node->id_ == object->id)
            return skip("it leads back to a group above it");
    return depth() < kMaxTreeDepth ? object : skip("it is nested too deeply");
}

std::vector<ZelBaseNode::Member> ZelBaseNode::listMembers(bool byCreationOrder) const
{
    std::vector<Member> members;
    if (!group_)
        return members;
    const QuietHdf5 quiet;
    for (Link& link : listLinks(group_))
        if (const auto group = findMember(link))
            members.push_back({std::move(link.name), *group, link.creationOrder, link.type == H5L_TYPE_SOFT});
    if (byCreationOrder && members.size() > 1 && recordsCreationOrder(group_))
        std::sort(members.begin(), members.end(),
                  [](const Member& a, const Member& b) { return a.creationOrder < b.creationOrder; });
    return members;
}

ZelBaseNode::Positions& ZelBaseNode::positions(bool byCreationOrder) const
{
    auto& positions = positions_[byCreationOrder];
    if (positions)
        return *positions;
    Positions listed;
    if (byCreationOrder) {
        // The known ones are ordered. Listed anew, HDF5 would let objects pass whose damage it found before.
        listed.members = this->positions(false).members;
        const QuietHdf5 quiet;
        if (listed.members.size() > 1 && recordsCreationOrder(group_)) {
            std::map<std::string_view, int64_t> order;
            const std::vector<Link> links = listLinks(group_);
            for (const Link& link : links)
                order[link.name] = link.creationOrder;
            std::ranges::stable_sort(listed.members, {}, [&](const Member& m) { return order[m.name]; });
        }
    } else if (file_->isOnDemand())
        listed.members = listMembers(false);
    else
        for (const auto& [name, child] : children_) {
            listed.members.push_back({name});
            listed.children.push_back(child);
        }
    listed.children.resize(listed.members.size());
    return positions.emplace(std::move(listed));
}

ZelBaseNode* ZelBaseNode::getMember(const Member& member) const
{
    const auto known = children_.find(member.name);
    if (known != children_.end())
        return known->second;
    // In a file that may change, the name can lead to another group by now.
    return file_->isOnDemand() && settings_->readOnly ? openMember(member.name, member.group)
                                                      : getChild(member.name);
}

ZelBaseNode* ZelBaseNode::openMember(const std::string& name, const ObjectInfo& object) const
{
    const QuietHdf5 quiet;
    Hdf5Handle group = openObject(group_, object);
    if (!group)
        return nullptr;
    auto node = createRegisteredNode(resolveChildTypeKey(*this, readTypeKey(group)));
    return adopt(std::move(node), name, std::move(group), object.id);
}

ZelBaseNode* ZelBaseNode::adopt(std::unique_ptr<ZelBaseNode> node, const std::string& name, Hdf5Handle group,
                                const ObjectInfo::Id& id) const
{
    node->name_ = name;
    node->file_ = file_;
    node->settings_ = settings_;
    node->group_ = std::move(group);
    node->id_ = id;
    hold(*node, name);
    return file_->keep(std::move(node));
}

void ZelBaseNode::hold(ZelBaseNode& child, const std::string& name) const
{
    if (children_.try_emplace(name, &child).second)
        child.holders_.push_back(const_cast<ZelBaseNode*>(this)); // a child may change its parent's group
}

void ZelBaseNode::release(ZelBaseNode& child)
{
    const auto holder = std::find(child.holders_.begin(), child.holders_.end(), this);
    if (holder == child.holders_.end())
        return; // it went with another group
    child.holders_.erase(holder);
    const bool isInFile = objectInfo(child.group_, ".").numLinks > 0;
    if (isInFile && child.parent()) {
        child.takeNameFromParent();
        return;
    }

    const auto nodes = isInFile ? std::vector{&child} : file_->nodesOfGroup(child);
    for (ZelBaseNode* node : nodes) {
        for (ZelBaseNode* other : std::exchange(node->holders_, {}))
            other->followLinkAgain(*node);
        // HDF5 frees the space of what was unlinked only when nobody has it open.
        node->group_.close();
        for (auto& positions : node->positions_)
            positions.reset();
    }
    for (ZelBaseNode* node : nodes)
        for (const auto& [name, grandchild] : std::exchange(node->children_, {}))
            node->release(*grandchild);
}

void ZelBaseNode::takeNameFromParent()
{
    const auto& siblings = parent()->children_;
    const auto isThis = [this](const auto& entry) { return entry.second == this; };
    auto named = siblings.find(name_);
    if (named == siblings.end() || !isThis(*named))
        named = std::ranges::find_if(siblings, isThis);
    if (named != siblings.end()) // else the parent is about to go too
        name_ = named->first;
}

void ZelBaseNode::followLinkAgain(const ZelBaseNode& gone)
{
    const auto held = std::ranges::find(children_, &gone, [](const auto& entry) { return entry.second; });
    if (held == children_.end())
        return; // this one is about to go too
    const std::string name = held->first;
    children_.erase(held);
    for (auto& positions : positions_)
        positions.reset();
    if (file_->isOnDemand())
        return; // it is followed when somebody asks
    if (const auto member = findMember({name}))
        for (ZelBaseNode* node : file_->nodesOfGroups_[member->id])
            if (node->group_ && !isBelow(*node))
                hold(*node, name);
}

ZelBaseNode* ZelBaseNode::createChild(std::string_view requestedName, std::string_view typeKey,
                                      bool overwrite)
{
    const std::string name = toChildName(requestedName);
    if (!mayGrow(name) || !group_)
        return nullptr;
    auto node = createRegisteredNode(typeKey);
    if (!node || !isChildName(name) || depth() >= kMaxTreeDepth)
        return nullptr;
    const bool isTaken = hasChild(name);
    if (isTaken && !(overwrite && isLinkedByName(name)))
        return nullptr;

    const QuietHdf5 quiet;
    // A dataset or a link that leads nowhere may hold the name as well.
    if (!isTaken && H5Lexists(group_, name.c_str(), H5P_DEFAULT) > 0)
        return nullptr;
    Hdf5Handle group(H5Gcreate_anon(group_, settings_->groupCreation, H5P_DEFAULT));
    if (!writeTypeKey(group, typeKey) || !linkObject(group_, name, group, isTaken))
        requireHdf5(-1);
    if (isTaken)
        forgetChild(name);

    addPosition(name);
    const auto id = objectInfo(group, ".").id;
    return adopt(std::move(node), name, std::move(group), id);
}

ZelBaseNode* ZelBaseNode::replaceChild(std::string_view name, std::string_view typeKey)
{
    if (const ZelBaseNode* other = getChild(name);
        other && other->typeKey() == ZelRegularNode::staticTypeKey() && mayHaveTypeKey(other->group_)) {
        const std::string stored = readTypeKey(other->group_);
        if (stored != other->typeKey()) {
            ZEL_LOG(base::zelLogger, Warning,
                    "\"" << other->getPath() << "\" has "
                         << (stored.empty() ? "a type that can't be read" : "the unknown type " + stored)
                         << " and is kept");
            return nullptr;
        }
    }
    return createChild(name, typeKey, true);
}

bool ZelBaseNode::isLinkedByName(const std::string& name) const
{
    const auto member = findMember({name});
    const auto child = children_.find(name);
    return member && (child == children_.end() ? file_->isOnDemand() : child->second->id_ == member->id);
}

bool ZelBaseNode::removeChild(std::string_view childName)
{
    const std::string name(childName);
    if (!mayWrite() || !isLinkedByName(name))
        return false;
    const QuietHdf5 quiet;
    if (!removeLink(group_, name))
        return false;
    forgetChild(name);
    return true;
}

void ZelBaseNode::Positions::add(const std::string& name)
{
    const auto place = std::ranges::lower_bound(members, name, {}, &Member::name);
    children.insert(children.begin() + (place - members.begin()), nullptr);
    members.insert(place, {name});
}

bool ZelBaseNode::Positions::remove(const std::string& name)
{
    const auto place = std::ranges::lower_bound(members, name, {}, &Member::name);
    if (place == members.end() || place->name != name)
        return false;
    children.erase(children.begin() + (place - members.begin()));
    members.erase(place);
    return true;
}

void ZelBaseNode::addPosition(const std::string& name)
{
    for (ZelBaseNode* node : file_->nodesOfGroup(*this)) {
        if (auto& positions = node->positions_[false])
            positions->add(name);
        node->positions_[true].reset();
    }
}

void ZelBaseNode::forgetChild(const std::string& name)
{
    for (ZelBaseNode* node : file_->nodesOfGroup(*this)) {
        // A link that led back to a group above has no position, and becomes a child when the node is moved.
        if (auto& positions = node->positions_[false]; positions && !positions->remove(name))
            positions.reset();
        node->positions_[true].reset();
        if (const auto child = node->children_.extract(name))
            node->release(*child.mapped());
    }
}

} // namespace zel::container
