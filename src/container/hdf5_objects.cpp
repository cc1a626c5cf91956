#include "container/hdf5_objects.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <stdexcept>

#include "base/logging.h"
#include "base/names.h"
#include "container/hdf5_turns.h"

namespace zel::container {

namespace {

herr_t readObjectInfo(hid_t location, const std::string& name, hid_t linkAccess, ObjectInfo& result)
{
#if H5_VERSION_GE(1, 12, 0)
    H5O_info2_t info;
    const herr_t status = H5Oget_info_by_name3(location, name.c_str(), &info, H5O_INFO_BASIC, linkAccess);
    const void* place = &info.token;
    constexpr size_t size = sizeof info.token;
#else
    H5O_info_t info;
    const herr_t status = H5Oget_info_by_name2(location, name.c_str(), &info, H5O_INFO_BASIC, linkAccess);
    const void* place = &info.addr;
    constexpr size_t size = sizeof info.addr;
#endif
    if (status >= 0) {
        result.type = info.type;
        result.numLinks = info.rc;
        result.id.file = info.fileno;
        std::memcpy(result.id.place.data(), place, size);
    }
    return status;
}

/// Whether HDF5 can remove the object and all below it. When it fails half-way, it never closes the file
/// again, and it doesn't end where links lead in a circle of which the objects know nothing.
bool canRemove(hid_t group, const std::string& name, std::set<ObjectInfo::Id>& known, int depth = 0)
{
    constexpr int kDeepest = 1000;
    try {
        const ObjectInfo info = objectInfo(group, name);
        if (!known.insert(info.id).second || depth > kDeepest)
            return info.numLinks > 1;
        const Hdf5Handle object = openObject(group, info);
        heapSize(object); // looks through all that belongs to the object
        const auto canRemoveMember = [&](const Link& link) {
            return link.type != H5L_TYPE_HARD || canRemove(object, link.name, known, depth + 1);
        };
        return info.type != H5O_TYPE_GROUP || std::ranges::all_of(listLinks(object), canRemoveMember);
    } catch (const std::runtime_error&) {
        return false;
    }
}

/// Whether hard links lead to a group that `isWanted`, by its id and its links, which a damaged one doesn't
/// tell. They lead to `start`, too.
template <class IsWanted>
bool reachesGroup(hid_t start, IsWanted isWanted)
{
    const QuietHdf5 quiet;
    std::set<ObjectInfo::Id> known;
    std::vector<ObjectInfo> reached{objectInfo(start, ".")};
    while (!reached.empty()) {
        const ObjectInfo next = reached.back();
        reached.pop_back();
        if (next.type != H5O_TYPE_GROUP || !known.insert(next.id).second)
            continue;
        std::optional<std::vector<Link>> links;
        try {
            const Hdf5Handle group = openObject(start, next);
            links = listLinks(group);
            for (const Link& link : *links)
                if (link.type == H5L_TYPE_HARD)
                    reached.push_back(objectInfo(group, link.name));
        } catch (const std::runtime_error&) {
            links.reset();
        }
        if (isWanted(next.id, links))
            return true;
    }
    return false;
}

} // namespace

ObjectInfo objectInfo(hid_t location, const std::string& name, hid_t linkAccess)
{
    ObjectInfo result;
    requireHdf5(readObjectInfo(location, name, linkAccess, result));
    return result;
}

std::optional<ObjectInfo> findObject(hid_t group, const Link& link, hid_t linkAccess)
{
    const std::string& name = link.name;
    if (link.type == H5L_TYPE_HARD)
        return objectInfo(group, name);
    const QuietHdf5 quiet;
    if (name.empty() || H5Lexists(group, name.c_str(), linkAccess) <= 0)
        return {};
    ObjectInfo result;
    // HDF5 would go through the whole file for the path of a group that has a link into another one.
    if (link.type != H5L_TYPE_EXTERNAL && readObjectInfo(group, name, linkAccess, result) >= 0)
        return result;
    H5L_info_t info;
    requireHdf5(H5Lget_info(group, name.c_str(), &info, linkAccess));
    if (info.type == H5L_TYPE_HARD)
        requireHdf5(-1);
    const PauseFromHdf5 pause;
    if (info.type == H5L_TYPE_EXTERNAL)
        ZEL_LOG(base::zelLogger, Warning, "Link \"" << name << "\" leads into another file and is skipped");
    return {};
}

uint64_t heapSize(hid_t object)
{
#if H5_VERSION_GE(1, 12, 0)
    H5O_native_info_t info{};
    requireHdf5(H5Oget_native_info(object, &info, H5O_NATIVE_INFO_META_SIZE));
#else
    H5O_info_t info{};
    requireHdf5(H5Oget_info2(object, &info, H5O_INFO_META_SIZE));
#endif
    return info.meta_size.obj.heap_size;
}

Hdf5Handle openObject(hid_t location, const ObjectInfo& object)
{
#if H5_VERSION_GE(1, 12, 0)
    H5O_token_t place;
    std::memcpy(&place, object.id.place.data(), sizeof place);
    return Hdf5Handle(H5Oopen_by_token(location, place));
#else
    haddr_t place;
    std::memcpy(&place, object.id.place.data(), sizeof place);
    return Hdf5Handle(H5Oopen_by_addr(location, place));
#endif
}

std::vector<Link> listLinks(hid_t group)
{
    std::vector<Link> links;
    // HDF5 1.10 frees memory that it never had when it lists a link that can't be decoded. Looking for a name
    // that no link has decodes them all.
    requireHdf5(H5Lexists(group, "\x7f", H5P_DEFAULT) == 0 ? 0 : -1);
    // An exception may not cross HDF5, which would keep its lock.
    const auto add = [](hid_t, const char* name, const H5L_info_t* info, void* links) noexcept -> herr_t {
        try {
            static_cast<std::vector<Link>*>(links)->push_back({name, info->type, info->corder});
            return 0;
        } catch (...) {
            return -1;
        }
    };
    // HDF5 1.10 can crash when it sorts the links of a damaged group itself.
    requireHdf5(H5Literate(group, H5_INDEX_NAME, H5_ITER_NATIVE, nullptr, add, &links));
    std::ranges::sort(links, {}, &Link::name);
    return links;
}

std::optional<Link> findLink(hid_t group, const std::string& name)
{
    H5L_info_t info;
    if (H5Lexists(group, name.c_str(), H5P_DEFAULT) <= 0 ||
        H5Lget_info(group, name.c_str(), &info, H5P_DEFAULT) < 0)
        return {};
    return Link{name, info.type, info.corder};
}

bool leadsTo(hid_t group, const ObjectInfo::Id& other)
{
    return reachesGroup(group, [&](const ObjectInfo::Id& id, const auto&) { return id == other; });
}

bool mayHaveSoftLinks(hid_t group)
{
    return reachesGroup(group, [](const auto&, const std::optional<std::vector<Link>>& links) {
        return !links || std::ranges::count(*links, H5L_TYPE_SOFT, &Link::type) > 0;
    });
}

bool moveLink(hid_t group, const std::string& name, hid_t target, const std::string& newName)
{
    if (H5Lcopy(group, name.c_str(), target, newName.c_str(), H5P_DEFAULT, H5P_DEFAULT) < 0)
        return false;
    if (H5Ldelete(group, name.c_str(), H5P_DEFAULT) >= 0)
        return true;
    H5Ldelete(target, newName.c_str(), H5P_DEFAULT);
    return false;
}

bool removeLink(hid_t group, const std::string& name)
{
    const QuietHdf5 quiet;
    H5L_info_t info;
    std::set<ObjectInfo::Id> known;
    if (H5Lget_info(group, name.c_str(), &info, H5P_DEFAULT) < 0)
        return false;
    if (info.type == H5L_TYPE_HARD && !canRemove(group, name, known) &&
        H5Oincr_refcount(Hdf5Handle(H5Oopen(group, name.c_str(), H5P_DEFAULT))) < 0)
        return false;
    return H5Ldelete(group, name.c_str(), H5P_DEFAULT) >= 0;
}

bool replaceLink(hid_t group, const std::string& name, bool isTaken, const std::function<bool()>& place)
{
    if (!isTaken)
        return place();
    const std::string aside = base::makeUniqueChildName(
        name, [&](const std::string& other) { return H5Lexists(group, other.c_str(), H5P_DEFAULT) != 0; },
        ".");
    if (!moveLink(group, name, group, aside))
        return false;
    if (!place()) {
        moveLink(group, aside, group, name);
        return false;
    }
    return removeLink(group, aside);
}

bool linkObject(hid_t group, const std::string& name, hid_t object, bool isTaken)
{
    return replaceLink(group, name, isTaken,
                       [&] { return H5Olink(object, group, name.c_str(), H5P_DEFAULT, H5P_DEFAULT) >= 0; });
}

} // namespace zel::container
