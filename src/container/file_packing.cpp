#include "container/file_packing.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "container/attribute_values.h"
#include "container/file_descriptor.h"
#include "container/file_driver.h"
#include "container/hdf5_file.h"
#include "container/hdf5_objects.h"
#include "container/hdf5_turns.h"
#include "container/open_dataset.h"

namespace zel::container {
namespace {

void require(bool isTrue)
{
    requireHdf5(isTrue ? 0 : -1);
}

/// Throws for a file that has what HDF5 can't copy as it is. Zel files have none of that.
class CopyableContent
{
public:
    CopyableContent(hid_t file, const FileSettings& settings) : settings_(settings)
    {
        H5F_info2_t info;
        requireHdf5(H5Fget_info2(file, &info));
        const Hdf5Handle creation(H5Fget_create_plist(file));
        hsize_t numForeignBytes = 0; // in front of what HDF5 knows
        size_t addressSize = 0, numberSize = 0;
        requireHdf5(H5Pget_userblock(creation, &numForeignBytes));
        requireHdf5(H5Pget_sizes(creation, &addressSize, &numberSize));
        require(info.super.version <= 2 && info.super.super_ext_size == 0 && numForeignBytes == 0 &&
                addressSize == sizeof(haddr_t) && numberSize == sizeof(hsize_t));
        requireMembers(Hdf5Handle(H5Gopen2(file, "/", H5P_DEFAULT)), 0);
    }

private:
    /// A reference would lead nowhere, and a type with a name would lose it. What lies in heaps can be read
    /// without harm only where all of it is texts.
    static void requireType(hid_t type)
    {
        require(H5Tdetect_class(type, H5T_REFERENCE) == 0 && H5Tcommitted(type) == 0 &&
                H5Tdetect_class(type, H5T_VLEN) == 0 &&
                (H5Tget_class(type) == H5T_STRING || H5Tdetect_class(type, H5T_STRING) == 0));
    }

    static void requireAttributes(hid_t object)
    {
        require(H5Oget_comment(object, nullptr, 0) == 0);
        forEachAttribute(object, [](hid_t, hid_t type) { requireType(type); });
    }

    void requireMembers(const Hdf5Handle& group, int depth)
    {
        constexpr int kMostDepth = 500; // of the stack
        require(depth < kMostDepth);
        requireAttributes(group);
        for (const Link& link : listLinks(group)) {
            if (link.type != H5L_TYPE_HARD)
                continue;
            const ObjectInfo info = objectInfo(group, link.name);
            if (!known_.insert(info.id).second)
                continue;
            const Hdf5Handle object = openObject(group, info);
            if (info.type == H5O_TYPE_GROUP) {
                requireMembers(object, depth + 1);
                continue;
            }
            const OpenDataset dataset(group, link.name, &settings_);
            require(bool(dataset));
            requireType(dataset.type());
            requireAttributes(object);
        }
    }

    const FileSettings& settings_;
    std::set<ObjectInfo::Id> known_;
};

/// How to create a group, or a file with a root, that keeps its members in the same way.
Hdf5Handle copyCreation(const Hdf5Handle& group, hid_t kind)
{
    const Hdf5Handle source(H5Gget_create_plist(group));
    Hdf5Handle copy(H5Pcreate(kind));
    for (const char* property : {"group info", "min dense attr", "max compact attr", "object header flags"}) {
        size_t size = 0;
        requireHdf5(H5Pget_size(source, property, &size));
        std::vector<char> value(size);
        requireHdf5(H5Pget(source, property, value.data())); // H5Pcopy_prop damages the list
        requireHdf5(H5Pset(copy, property, value.data()));
    }
    // As a property it has the places of the group's links, too.
    unsigned linkOrder = 0;
    requireHdf5(H5Pget_link_creation_order(source, &linkOrder));
    requireHdf5(H5Pset_link_creation_order(copy, linkOrder));
    return copy;
}

/// Copies the content of a file, each object once.
class FileCopier
{
public:
    explicit FileCopier(const FileSettings& settings) : settings_(settings) {}

    void copyRoot(hid_t source, Hdf5Handle target)
    {
        const hid_t id = target;
        copies_[objectInfo(source, ".").id] = std::move(target); // links may lead back to it
        copyMembers(source, id);
    }

private:
    void copyMembers(hid_t source, hid_t target)
    {
        copyAttributes(source, target, settings_);
        std::vector<Link> links = listLinks(source);
        std::ranges::stable_sort(links, {}, &Link::creationOrder);
        for (const Link& link : links)
            copyMember(link, source, target);
    }

    void copyMember(const Link& link, hid_t source, hid_t target)
    {
        const char* name = link.name.c_str();
        H5L_info_t info;
        requireHdf5(H5Lget_info(source, name, &info, H5P_DEFAULT));
        requireHdf5(H5Pset_char_encoding(linkCreation_, info.cset));
        if (link.type != H5L_TYPE_HARD) {
            requireHdf5(H5Lcopy(source, name, target, name, linkCreation_, H5P_DEFAULT));
            return;
        }
        const ObjectInfo object = objectInfo(source, link.name);
        if (const auto known = copies_.find(object.id); known != copies_.end()) {
            requireHdf5(H5Olink(known->second, target, name, linkCreation_, H5P_DEFAULT));
            return;
        }
        // A damaged file may lead in a circle, though each object says that it has a single name.
        require(object.numLinks > 1 || onlyNames_.insert(object.id).second);
        const Hdf5Handle original = openObject(source, object);
        Hdf5Handle copy;
        if (object.type == H5O_TYPE_GROUP) {
            copy = Hdf5Handle(H5Gcreate2(target, name, linkCreation_,
                                         copyCreation(original, H5P_GROUP_CREATE), H5P_DEFAULT));
        } else {
            // Not by H5Ocopy: HDF5 1.10 crashes there when an object is damaged, or has more than a few
            // attributes with texts.
            const OpenDataset dataset(source, link.name, &settings_);
            require(bool(dataset));
            copy = Hdf5Handle(H5Dcreate2(target, name, dataset.type(), dataset.space(), linkCreation_,
                                         Hdf5Handle(H5Dget_create_plist(dataset.id())), H5P_DEFAULT));
            require(copy && dataset.copyTo(copy));
        }
        const hid_t id = copy;
        require(id > 0);
        if (object.numLinks > 1)
            copies_[object.id] = std::move(copy);
        if (object.type == H5O_TYPE_GROUP)
            copyMembers(original, id);
        else
            copyAttributes(original, id, settings_);
    }

    const FileSettings& settings_;
    Hdf5Handle linkCreation_{H5Pcreate(H5P_LINK_CREATE)};
    std::map<ObjectInfo::Id, Hdf5Handle> copies_; ///< of objects with several names
    std::set<ObjectInfo::Id> onlyNames_;          ///< the other objects that were copied
};

using ExtendedAttributes = std::map<std::string, std::vector<char>>;

/// Access lists are among them.
ExtendedAttributes readExtendedAttributes(const std::filesystem::path& path)
{
    const auto readAll = [](const auto& read) {
        std::vector<char> bytes(std::max<ssize_t>(read(nullptr, 0), 0));
        bytes.resize(std::max<ssize_t>(read(bytes.data(), bytes.size()), 0));
        return bytes;
    };
    const std::vector<char> names =
        readAll([&](char* to, size_t size) { return listxattr(path.c_str(), to, size); });
    ExtendedAttributes attributes;
    for (auto name = names.begin(); name != names.end(); name = std::find(name, names.end(), '\0') + 1)
        attributes[&*name] =
            readAll([&](char* to, size_t size) { return getxattr(path.c_str(), &*name, to, size); });
    return attributes;
}

/// Whether the new file belongs to the same people, who may do the same with it.
bool copyRights(const std::filesystem::path& from, const std::filesystem::path& to)
{
    struct stat old, created;
    if (stat(from.c_str(), &old) != 0 || stat(to.c_str(), &created) != 0 ||
        ((old.st_uid != created.st_uid || old.st_gid != created.st_gid) &&
         chown(to.c_str(), old.st_uid, old.st_gid) != 0))
        return false;
    const ExtendedAttributes attributes = readExtendedAttributes(from);
    for (const auto& [name, value] : readExtendedAttributes(to)) // from the folder
        if (!attributes.contains(name))
            removexattr(to.c_str(), name.c_str());
    for (const auto& [name, value] : attributes)
        setxattr(to.c_str(), name.c_str(), value.data(), value.size(), 0);
    return chmod(to.c_str(), old.st_mode & 07777) == 0 && readExtendedAttributes(to) == attributes;
}

bool hasOneName(const std::filesystem::path& path)
{
    return std::filesystem::hard_link_count(path) == 1;
}

bool copyFile(hid_t source, const FileSettings& settings, const std::filesystem::path& to)
{
    const Hdf5Handle root(H5Gopen2(source, "/", H5P_DEFAULT));
    Hdf5Handle target = createHdf5File(to, copyCreation(root, H5P_FILE_CREATE));
    const FileUse use = measureUse(source);
    if (!copyRights(settings.path, to) || !reserveRoom(target, use.size - use.free))
        return false;
    FileCopier(settings).copyRoot(root, Hdf5Handle(H5Gopen2(target, "/", H5P_DEFAULT)));
    // A commit lets others use HDF5 meanwhile, and leaves nothing to do to the close.
    return commitChanges(target) == CommitResult::Done && closeFile(std::move(target)) == CommitResult::Done;
}

std::filesystem::path unfinishedPath(const std::filesystem::path& path)
{
    return path.parent_path() / (".packing-" + path.filename().string());
}

/// Brings a file, or the names in a folder, to the disk.
bool isOnDisk(const std::filesystem::path& path)
{
    const PauseFromHdf5 pause;
    return fsync(FileDescriptor(path, O_RDONLY)) == 0;
}

} // namespace

bool isLooselyPacked(hid_t file)
{
    constexpr uint64_t kFewBytes = 1 << 16;
    const auto [size, free, changed, texts] = measureUse(file);
    // A small change shouldn't make a large file wait.
    return (free > kFewBytes && free > size / 4 && changed > size / 16) || texts > size / 8;
}

void removeUnfinishedPacking(const std::filesystem::path& path)
{
    std::error_code failure;
    std::filesystem::remove(unfinishedPath(std::filesystem::canonical(path, failure)), failure);
}

void packFile(const std::filesystem::path& path)
{
    const QuietHdf5 quiet;
    const std::filesystem::path place = std::filesystem::canonical(path);
    // It stays open, and nobody else may use it, until the new one is there.
    const Hdf5Handle file = openHdf5File(place, false);
    const std::filesystem::path packed = unfinishedPath(place);
    removeUnfinishedPacking(place);
    try {
        if (!hasOneName(place))
            return;
        const FileSettings settings(false, place);
        CopyableContent(file, settings);
        if (copyFile(file, settings, packed) && isOnDisk(packed)) {
            std::filesystem::rename(packed, place);
            isOnDisk(place.parent_path());
            return;
        }
    } catch (const std::exception&) { // such a file stays as it is
    }
    removeUnfinishedPacking(place);
}

} // namespace zel::container
