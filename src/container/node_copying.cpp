#include "container/node_registry.h"
#include "container/zel_file.h"

namespace zel::container {
namespace {

/// Copies a group with its attributes and datasets, but not the groups that it links to: HDF5 would follow
/// these links to any depth, and a damaged file could make that deeper than the stack.
Hdf5Handle copyWithoutGroups(hid_t source, hid_t target, const std::string& name)
{
    const Hdf5Handle settings(H5Pcreate(H5P_OBJECT_COPY));
    H5Pset_copy_object(settings, H5O_COPY_SHALLOW_HIERARCHY_FLAG);
    if (H5Ocopy(source, ".", target, name.c_str(), settings, H5P_DEFAULT) < 0)
        return {};
    Hdf5Handle copy(H5Gopen2(target, name.c_str(), H5P_DEFAULT));
    for (const Link& link : copy ? listLinks(copy) : std::vector<Link>())
        if (link.type == H5L_TYPE_HARD && objectInfo(copy, link.name).type == H5O_TYPE_GROUP)
            requireHdf5(H5Ldelete(copy, link.name.c_str(), H5P_DEFAULT));
    return copy;
}

} // namespace

ZelBaseNode* ZelBaseNode::copyChild(std::string_view name, ZelBaseNode& target, std::string_view targetName)
{
    const std::string newName = toChildName(targetName);
    const ZelBaseNode* child = getChild(name);
    if (!child || !target.mayGrow(newName) || target.file_ != file_ || target.depth() >= kMaxTreeDepth)
        return nullptr;
    const QuietHdf5 quiet;
    if (newName.empty() || newName == "." || H5Lexists(target.group_, newName.c_str(), H5P_DEFAULT) != 0)
        return nullptr;
    Copies copies;
    ZelBaseNode* copy = target.adoptCopy(*child, newName, copies);
    if (!copy)
        target.removeChild(newName);
    return copy;
}

/// `copies`: of what has been copied so far, by the groups that they are copies of.
ZelBaseNode* ZelBaseNode::adoptCopy(const ZelBaseNode& source, const std::string& name, Copies& copies)
{
    Hdf5Handle group = copyWithoutGroups(source.group_, group_, name);
    if (!group)
        return nullptr;
    addPosition(name);
    const ObjectInfo::Id id = objectInfo(group, ".").id;
    ZelBaseNode* copy = adopt(createRegisteredNode(source.typeKey()), name, std::move(group), id);
    copies[source.id_] = copy;
    const auto share = [&](ZelBaseNode* node) {
        if (node && !file_->isOnDemand())
            copy->hold(*node);
    };
    for (const Member& member : source.listMembers(true)) {
        ZelBaseNode* child = source.getMember(member);
        const auto known = copies.find(member.group.id);
        if (member.isSoft)
            share(child); // the copied link leads there, too
        else if (known != copies.end() && linkObject(copy->group_, member.name, known->second->group_, false))
            share(known->second);
        else if (known != copies.end() || !child || !copy->adoptCopy(*child, member.name, copies))
            return nullptr;
    }
    return copy;
}

} // namespace zel::container
