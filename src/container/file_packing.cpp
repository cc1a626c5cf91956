#include "container/file_packing.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <map>
#include <vector>

#include "container/file_descriptor.h"
#include "container/file_driver.h"
#include "container/hdf5_file.h"
#include "container/hdf5_objects.h"

namespace zel::container {
namespace {

/// Calls `use` for each attribute of an object.
template <class Use>
void forEachAttribute(hid_t object, Use use)
{
    const int count = H5Aget_num_attrs(object);
    requireHdf5(count);
    for (int i = 0; i < count; ++i) {
        const Hdf5Handle attribute(
            H5Aopen_by_idx(object, ".", H5_INDEX_NAME, H5_ITER_INC, i, H5P_DEFAULT, H5P_DEFAULT));
        use(attribute, Hdf5Handle(H5Tcopy(Hdf5Handle(H5Aget_type(attribute)))));
    }
}

/// References would lead nowhere in another file. Zel files have none.
void requireNoReferences(hid_t type)
{
    requireHdf5(H5Tdetect_class(type, H5T_REFERENCE) == 0 ? 0 : -1);
}

void copyAttributes(hid_t source, hid_t target)
{
    forEachAttribute(source, [&](hid_t attribute, hid_t type) {
        requireNoReferences(type);
        const Hdf5Handle space(H5Aget_space(attribute));
        std::vector<char> name(H5Aget_name(attribute, 0, nullptr) + 1);
        H5Aget_name(attribute, name.size(), name.data());
        std::vector<char> values(H5Tget_size(type) *
                                 std::max<hssize_t>(H5Sget_simple_extent_npoints(space), 1));
        requireHdf5(H5Aread(attribute, type, values.data()));
        const Hdf5Handle copy(H5Acreate2(target, name.data(), type, space, H5P_DEFAULT, H5P_DEFAULT));
        const herr_t status = copy ? H5Awrite(copy, type, values.data()) : -1;
        H5Dvlen_reclaim(type, space, H5P_DEFAULT, values.data());
        requireHdf5(status);
    });
}

/// Whether a group has recorded it. HDF5 would also give other settings of the group to a new one, with the
/// places of its links.
unsigned getLinkOrder(hid_t group)
{
    unsigned order = 0;
    requireHdf5(H5Pget_link_creation_order(Hdf5Handle(H5Gget_create_plist(group)), &order));
    return order;
}

/// Copies the content of a file, each object once.
class FileCopier
{
public:
    void copyMembers(hid_t source, hid_t target, int depth = 0)
    {
        constexpr int kMostDepth = 500; // of the stack
        if (depth > kMostDepth)
            requireHdf5(-1);
        copyAttributes(source, target);
        std::vector<Link> links = listLinks(source);
        std::ranges::stable_sort(links, {}, &Link::creationOrder);
        for (const Link& link : links)
            copyMember(link, source, target, depth);
    }

private:
    void copyMember(const Link& link, hid_t source, hid_t target, int depth)
    {
        const char* name = link.name.c_str();
        if (link.type != H5L_TYPE_HARD) {
            requireHdf5(H5Lcopy(source, name, target, name, H5P_DEFAULT, H5P_DEFAULT));
            return;
        }
        const ObjectInfo object = objectInfo(source, link.name);
        if (const auto known = copies_.find(object.id); known != copies_.end()) {
            requireHdf5(H5Olink(known->second, target, name, H5P_DEFAULT, H5P_DEFAULT));
            return;
        }
        Hdf5Handle copy;
        if (object.type == H5O_TYPE_GROUP) {
            const Hdf5Handle group = openObject(source, object);
            const Hdf5Handle creation(H5Pcreate(H5P_GROUP_CREATE));
            H5Pset_link_creation_order(creation, getLinkOrder(group));
            copy = Hdf5Handle(H5Gcreate2(target, name, H5P_DEFAULT, creation, H5P_DEFAULT));
            requireHdf5(copy ? 0 : -1);
            const hid_t id = copy;
            if (object.numLinks > 1)
                copies_[object.id] = std::move(copy);
            copyMembers(group, id, depth + 1);
        } else {
            const Hdf5Handle original = openObject(source, object);
            forEachAttribute(original, [](hid_t, hid_t type) { requireNoReferences(type); });
            if (object.type == H5O_TYPE_DATASET)
                requireNoReferences(Hdf5Handle(H5Dget_type(original)));
            requireHdf5(H5Ocopy(source, name, target, name, H5P_DEFAULT, H5P_DEFAULT));
            if (object.numLinks > 1)
                copies_[object.id] = Hdf5Handle(H5Oopen(target, name, H5P_DEFAULT));
        }
    }

    std::map<ObjectInfo::Id, Hdf5Handle> copies_; ///< of objects with several names
};

bool copyFile(hid_t source, const std::filesystem::path& path)
{
    const Hdf5Handle root(H5Gopen2(source, "/", H5P_DEFAULT));
    hsize_t numForeignBytes = 0;
    H5Pget_userblock(Hdf5Handle(H5Fget_create_plist(source)), &numForeignBytes);
    if (numForeignBytes != 0) // in front of what HDF5 knows
        return false;
    Hdf5Handle target = createHdf5File(path, getLinkOrder(root));
    FileCopier().copyMembers(root, Hdf5Handle(H5Gopen2(target, "/", H5P_DEFAULT)));
    return closeChanged(std::move(target));
}

/// Whether the new file belongs to the same people, who may do the same with it.
bool copyOwners(const std::filesystem::path& from, const std::filesystem::path& to)
{
    struct stat old, created;
    return stat(from.c_str(), &old) == 0 && stat(to.c_str(), &created) == 0 && old.st_nlink == 1 &&
           ((old.st_uid == created.st_uid && old.st_gid == created.st_gid) ||
            chown(to.c_str(), old.st_uid, old.st_gid) == 0) &&
           chmod(to.c_str(), old.st_mode & 07777) == 0;
}

/// Brings a file, or the names in a folder, to the disk.
bool isOnDisk(const std::filesystem::path& path)
{
    return fsync(FileDescriptor(path, O_RDONLY)) == 0;
}

} // namespace

bool isLooselyPacked(hid_t file)
{
    constexpr uint64_t kFewBytes = 1 << 16;
    const auto [size, free, freeWhenOpened] = measureFreeRoom(file);
    // A small change shouldn't make a large file wait, unless there is much to win.
    const bool isMuchChanged = free > freeWhenOpened + size / 16;
    return free > kFewBytes && free > (isMuchChanged ? size / 4 : size / 3);
}

void packFile(const std::filesystem::path& path)
{
    const QuietHdf5 quiet;
    const std::filesystem::path place = std::filesystem::canonical(path);
    // It stays open, and nobody else may use it, until the new one is there.
    const Hdf5Handle file = openHdf5File(place, false);
    // A process that was killed may have left one.
    std::filesystem::path packed = place;
    packed.replace_filename(".packing-");
    packed += place.filename();
    std::error_code failure;
    std::filesystem::remove(packed, failure);
    if (std::filesystem::space(place, failure).available < std::filesystem::file_size(place))
        return;
    try {
        if (copyFile(file, packed) && copyOwners(place, packed) && isOnDisk(packed)) {
            std::filesystem::rename(packed, place);
            isOnDisk(place.parent_path());
            return;
        }
    } catch (const std::exception&) { // a file that HDF5 can't copy stays as it is
    }
    std::filesystem::remove(packed, failure);
}

} // namespace zel::container
