#include <stdexcept>

#include "container/attribute_values.h"
#include "container/hdf5_turns.h"
#include "container/node_registry.h"
#include "container/zel_file.h"

namespace zel::container {
namespace {

// Not by H5Ocopy: HDF5 1.10 loses its way there when the copy gets the room of something that was removed,
// and it follows a damaged file's links until the stack ends.

/// A group with the same attributes and the same links, but not those to other groups. Datasets are shared
/// until somebody writes to one.
Hdf5Handle copyWithoutGroups(hid_t source, hid_t target, const std::string& name,
                             const FileSettings& settings)
{
    Hdf5Handle copy(H5Gcreate_anon(target, settings.groupCreation, H5P_DEFAULT));
    copyAttributes(source, copy, settings);
    for (const Link& link : listLinks(source)) {
        const bool isGroup =
            link.type == H5L_TYPE_HARD && objectInfo(source, link.name).type == H5O_TYPE_GROUP;
        if (!isGroup &&
            H5Lcopy(source, link.name.c_str(), copy, link.name.c_str(), H5P_DEFAULT, H5P_DEFAULT) < 0)
            return {};
    }
    return linkObject(target, name, copy, false) ? std::move(copy) : Hdf5Handle();
}

} // namespace

ZelBaseNode* ZelBaseNode::copyChild(std::string_view name, ZelBaseNode& target, std::string_view targetName)
{
    const std::string newName = toChildName(targetName);
    const ZelBaseNode* child = getChild(name);
    if (!child || !target.mayGrow(newName) || !target.canTake(*child))
        return nullptr;
    const QuietHdf5 quiet;
    if (newName.empty() || newName == "." || H5Lexists(target.group_, newName.c_str(), H5P_DEFAULT) != 0)
        return nullptr;
    Copies copies;
    ZelBaseNode* copy = nullptr;
    try {
        copy = target.adoptCopy(*child, newName, copies);
    } catch (const std::runtime_error&) { // something in it is damaged
    }
    if (!copy)
        target.removeChild(newName);
    return copy;
}

/// `copies`: of what has been copied so far, by the groups that they are copies of.
ZelBaseNode* ZelBaseNode::adoptCopy(const ZelBaseNode& source, const std::string& name, Copies& copies)
{
    Hdf5Handle group = copyWithoutGroups(source.group_, group_, name, *settings_);
    if (!group)
        return nullptr;
    const auto member = addMember(name);
    if (!member)
        return nullptr;
    ZelBaseNode* copy = adopt(createRegisteredNode(source.typeKey()), *member, std::move(group));
    copies[source.id_] = copy;
    for (const Member& inner : source.listing(true).members) {
        if (inner.type == H5L_TYPE_SOFT)
            continue; // copied already
        if (const auto known = copies.find(inner.group.id); known != copies.end()) {
            if (!linkObject(copy->group_, inner.name, known->second->group_, false))
                return nullptr;
            continue;
        }
        const ZelBaseNode* child = source.openMember(inner);
        if (!child || !copy->adoptCopy(*child, inner.name, copies))
            return nullptr;
    }
    return copy;
}

} // namespace zel::container
