// How the links of a node's group become its children, and how they are made and removed.

#include <algorithm>
#include <stdexcept>

#include "base/logging.h"
#include "container/attribute_values.h"
#include "container/hdf5_turns.h"
#include "container/node.h"
#include "container/node_registry.h"
#include "container/zel_file.h"

namespace zel::container {
namespace {

// An order that is tracked but not indexed does not count, and a failed query means that there is
// none.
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

// Replaces characters one for one: "a/b" becomes "a_b". An empty name and "." pass unchanged, so
// createChild still has to ask isChildName.
std::string toChildName(std::string_view text)
{
    std::string name(text);
    std::replace_if(
        name.begin(), name.end(), [](char c) { return c == '/' || c == '\\'; }, '_');
    return name;
}

// A missing key and one that is no valid UTF-8 both come back empty. Where the difference matters,
// as in replaceChild, mayHaveTypeKey tells them apart.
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
    for (const ZelBaseNode* node = parent_; node; node = node->parent_)
        ++depth;
    return depth;
}

// Compares groups and not nodes, since one group can have several nodes.
bool ZelBaseNode::isWithin(const ObjectInfo::Id& group) const
{
    const ZelBaseNode* node = this;
    while (node && node->id_ != group)
        node = node->parent_;
    return node;
}

uint64_t ZelBaseNode::validUntil(const Link& link) const
{
    // Any other link may be on the way of a soft one.
    return link.type == H5L_TYPE_SOFT ? settings_->numWrites : kAlways;
}

std::optional<ZelBaseNode::Member> ZelBaseNode::followLink(const Link& link) const
{
    const auto skip = [&](const char* reason) {
        const PauseFromHdf5 pause;
        ZEL_LOG(base::zelLogger, Warning,
                "\"" << getPath() << "/" << link.name << "\" is skipped: " << reason);
        return std::nullopt;
    };
    std::optional<ObjectInfo> object;
    // Caught here, so that one damaged link costs its own child and not the whole listing.
    try {
        object = findObject(group_, link, settings_->linkAccess);
    } catch (const std::runtime_error&) {
        return skip("it can't be read");
    }
    if (!object || object->type != H5O_TYPE_GROUP)
        return {};
    if (isWithin(object->id))
        return skip("it leads back to a group above it");
    // The root has depth 0, so a node at depth 199 can still have children, and those at depth 200
    // have none.
    if (depth() >= kMaxTreeDepth)
        return skip("it is nested too deeply");
    return Member{link, *object};
}

std::optional<ZelBaseNode::Member> ZelBaseNode::findMember(const std::string& name) const
{
    if (!isChildName(name) || !group_)
        return {};
    // Uses a valid listing but doesn't make one: that would follow every link of the group to find
    // a single name.
    if (auto& listed = listings_[false]; listed && listed->validUntil >= settings_->numWrites) {
        const auto member = listed->find(name);
        return member == listed->members.end() ? std::nullopt : std::optional(*member);
    }
    const QuietHdf5 quiet;
    const auto link = findLink(group_, name);
    return link ? followLink(*link) : std::nullopt;
}

ZelBaseNode::Listing ZelBaseNode::listMembers() const
{
    Listing listing;
    if (!group_)
        return listing;
    const QuietHdf5 quiet;
    // The links have to come in the bytes' order of their names, because Listing::find and
    // Listing::add search by halving.
    for (const Link& link : listLinks(group_)) {
        if (const auto member = isChildName(link.name) ? followLink(link) : std::nullopt)
            listing.members.push_back(*member);
        // Skipped links count too: a soft link that leads nowhere now may lead to a group after
        // the next write.
        listing.validUntil = std::min(listing.validUntil, validUntil(link));
    }
    return listing;
}

// The reference holds until the listing is reset or made anew, so don't keep it across a change to
// the group's links.
ZelBaseNode::Listing& ZelBaseNode::listing(bool byCreationOrder) const
{
    auto& listing = listings_[byCreationOrder];
    if (listing && listing->validUntil >= settings_->numWrites)
        return *listing;
    if (!byCreationOrder)
        return listing.emplace(listMembers());
    // Only ordered: listed anew, HDF5 would let objects pass whose damage it found before.
    listing = this->listing(false);
    const QuietHdf5 quiet;
    // Without a recorded order the copy stays sorted by name, so positions mean the same in both
    // listings.
    if (listing->members.size() > 1 && recordsCreationOrder(group_))
        std::ranges::sort(listing->members, {}, &Member::creationOrder);
    return *listing;
}

ZelBaseNode* ZelBaseNode::openMember(const Member& member) const
{
    if (const auto known = children_.find(member.name); known != children_.end()) {
        ZelBaseNode* child = known->second;
        // The name still leads to the group that this node has open. The node is kept, along with
        // the handles on it, and just its mark is renewed.
        if (child->group_ && child->id_ == member.group.id) {
            child->validUntil_ = validUntil(member);
            return child;
        }
        // The name leads to another group now, or the node was released. The old node gives up its
        // group before a new one takes its place.
        children_.erase(known);
        child->release();
    }
    const QuietHdf5 quiet;
    Hdf5Handle group = openObject(group_, member.group);
    if (!group)
        return nullptr;
    auto node = createRegisteredNode(resolveChildTypeKey(*this, readTypeKey(group)));
    return adopt(std::move(node), member, std::move(group));
}

// Ties a new node to its place in the tree. The file takes ownership through keep, and children_
// holds a plain pointer. The child takes over settings_, through which nodes share the count of
// writes.
ZelBaseNode* ZelBaseNode::adopt(std::unique_ptr<ZelBaseNode> node, const Member& member,
                                Hdf5Handle group) const
{
    node->name_ = member.name;
    node->file_ = file_;
    node->settings_ = settings_;
    node->parent_ = const_cast<ZelBaseNode*>(this); // a child may change its parent's group
    node->group_ = std::move(group);
    node->id_ = member.group.id;
    node->validUntil_ = validUntil(member);
    return children_[member.name] = file_->keep(std::move(node));
}

std::optional<ZelBaseNode::Member> ZelBaseNode::addMember(const std::string& name)
{
    // Taken out before forgetListings resets it, then put back with the new member, so that adding
    // many children doesn't list the group each time. The link must exist in the file already, and
    // a replaced member of that name must be gone, or the name would be listed twice.
    auto listing = std::move(listings_[false]);
    forgetListings();
    const auto link = findLink(group_, name);
    const auto member = link ? followLink(*link) : std::nullopt;
    if (listing && member) {
        listing->add(*member, validUntil(*member));
        listings_[false] = std::move(listing);
    }
    return member;
}

// The higher count outdates what came from soft links anywhere in the file. Listings without soft
// links never expire by count, so those of the group's nodes are reset by hand.
void ZelBaseNode::forgetListings()
{
    ++settings_->numWrites;
    for (ZelBaseNode* node : file_->nodesOfGroup(*this))
        for (auto& listing : node->listings_)
            listing.reset();
}

void ZelBaseNode::removeMember(const std::string& name)
{
    ++settings_->numWrites;
    for (ZelBaseNode* node : file_->nodesOfGroup(*this)) {
        // This listing isn't sorted by name, so Listing::remove can't search it. It is made again
        // from the other one when needed.
        node->listings_[true].reset();
        if (auto& listing = node->listings_[false])
            listing->remove(name);
        if (const auto child = node->children_.extract(name))
            child.mapped()->release();
    }
}

void ZelBaseNode::release()
{
    if (!group_)
        return;
    // Soft links may still show a group that is gone.
    const bool isInFile = objectInfo(group_, ".").numLinks > 0;
    const auto nodes = isInFile ? std::vector{this} : file_->nodesOfGroup(*this);
    for (ZelBaseNode* node : nodes) {
        node->parent_ = nullptr;
        // HDF5 frees the space of what was unlinked only when nobody has it open.
        node->group_.close();
        for (auto& listing : node->listings_)
            listing.reset();
    }
    // A second loop, because HDF5 deletes an unlinked group with its last handle, and only then do
    // the link counts of the groups below it fall. Their own release() relies on those counts. The
    // map is emptied first, so no released child stays in it.
    for (ZelBaseNode* node : nodes)
        for (const auto& [name, child] : std::exchange(node->children_, {}))
            child->release();
}

void ZelBaseNode::followLinksAgain()
{
    // Zero lies below the count once there was a write, so getChild follows the link again. The
    // nodes stay in children_, and openMember reuses those whose links still lead to the same
    // group.
    validUntil_ = 0;
    for (auto& listing : listings_)
        listing.reset();
    for (const auto& [name, child] : children_)
        child->followLinksAgain();
}

std::vector<ZelBaseNode::Member>::iterator ZelBaseNode::Listing::find(std::string_view name)
{
    // Right only for the order by name; in the order by creation the search could miss a member
    // that exists.
    const auto place = std::ranges::lower_bound(members, name, {}, &Member::name);
    return place != members.end() && place->name == name ? place : members.end();
}

void ZelBaseNode::Listing::add(const Member& member, uint64_t validUntil)
{
    members.insert(std::ranges::lower_bound(members, member.name, {}, &Member::name), member);
    // One soft link is enough to limit the whole listing, so the smaller mark wins.
    this->validUntil = std::min(this->validUntil, validUntil);
}

void ZelBaseNode::Listing::remove(std::string_view name)
{
    if (const auto member = find(name); member != members.end())
        members.erase(member);
}

ZelBaseNode* ZelBaseNode::createChild(std::string_view requestedName, std::string_view typeKey,
                                      bool overwrite)
{
    const std::string name = toChildName(requestedName);
    if (!mayGrow(name) || !group_)
        return nullptr;
    // Made before the file is touched, so a key that yields no node changes nothing.
    auto node = createRegisteredNode(typeKey);
    if (!node || !isChildName(name) || depth() >= kMaxTreeDepth)
        return nullptr;
    const bool isTaken = hasChild(name);
    if (isTaken && !overwrite)
        return nullptr;

    const QuietHdf5 quiet;
    // A dataset or a link that leads nowhere may hold the name as well.
    if (!isTaken && H5Lexists(group_, name.c_str(), H5P_DEFAULT) > 0)
        return nullptr;
    // The group gets its key while no link leads to it yet. If that fails, the name still leads to
    // what it led to before.
    Hdf5Handle group(H5Gcreate_anon(group_, settings_->groupCreation, H5P_DEFAULT));
    if (!writeTypeKey(group, typeKey) || !linkObject(group_, name, group, isTaken))
        requireHdf5(-1);
    // Comes after the new link has taken the name, since release() counts the links that the old
    // group has left, and before addMember lists the name again.
    if (isTaken)
        removeMember(name);
    return adopt(std::move(node), addMember(name).value(), std::move(group));
}

ZelBaseNode* ZelBaseNode::replaceChild(std::string_view name, std::string_view typeKey)
{
    if (const ZelBaseNode* other = getChild(name);
        other && other->typeKey() == ZelRegularNode::staticTypeKey() && mayHaveTypeKey(other->group_)) {
        // Regular nodes stand for a missing key as well as an unknown one. An attribute that reads
        // as empty or as anything but the Regular key marks data to keep, and the answer is null.
        // A group without the attribute is replaced.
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

bool ZelBaseNode::removeChild(std::string_view childName)
{
    const std::string name(childName);
    if (!mayWrite() || !hasChild(name))
        return false;
    const QuietHdf5 quiet;
    // The link goes first: if that fails, the nodes are unchanged, and release() must find the
    // link count already lowered.
    if (!removeLink(group_, name))
        return false;
    removeMember(name);
    return true;
}

} // namespace zel::container
