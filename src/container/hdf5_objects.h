#pragma once

#include <array>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "container/hdf5_handle.h"

namespace zel::container {

struct Link
{
    std::string name;
    H5L_type_t type = H5L_TYPE_ERROR; ///< which stands for any, when only the name is known
    int64_t creationOrder = 0;
};

/// What an object is, and which: two links lead to one object when `id` is equal.
struct ObjectInfo
{
    struct Id
    {
        unsigned long file = 0;
        std::array<unsigned char, 16> place{};
        auto operator<=>(const Id&) const = default;
    };
    H5O_type_t type = H5O_TYPE_UNKNOWN;
    Id id;
    unsigned numLinks = 0; ///< hard links that lead to the object
};
/// Throws like requireHdf5 when `name` leads nowhere or its object can't be read. "." is `location` itself.
/// `linkAccess` is FileSettings::linkAccess wherever `name` may be a link of an opened file.
ObjectInfo objectInfo(hid_t location, const std::string& name, hid_t linkAccess = H5P_DEFAULT);
/// The same for a link, but nothing for an empty name, for a missing link, and for a link that leads nowhere
/// or, which is logged, out of the file. Only an object that is there and can't be read throws.
std::optional<ObjectInfo> findObject(hid_t group, const Link& link, hid_t linkAccess);
/// The bytes that the heaps of an open object take in the file.
uint64_t heapSize(hid_t object);
/// Opens what was found. `location` is any object of the same file.
Hdf5Handle openObject(hid_t location, const ObjectInfo& object);

/// The links of a group in the bytes' order of their names.
std::vector<Link> listLinks(hid_t group);
/// The one of that name, if there is one.
std::optional<Link> findLink(hid_t group, const std::string& name);
/// Whether hard links lead from a group to the other one, by whatever way.
bool leadsTo(hid_t group, const ObjectInfo::Id& other);
/// Whether a link of the group, or of one below it, is soft, or can't be read.
bool mayHaveSoftLinks(hid_t group);

/// Whether the link could get that place, which must be free. H5Lmove would crash once the link by which one
/// of the groups was opened is gone, though others lead there.
bool moveLink(hid_t group, const std::string& name, hid_t target, const std::string& newName);
/// Whether the link is gone, and with it all to which no other link leads. Damaged objects stay in the file
/// without a name.
bool removeLink(hid_t group, const std::string& name);
/// Whether `place` could give the name to an object. What has the name so far, if it `isTaken`, goes only
/// when that has worked.
bool replaceLink(hid_t group, const std::string& name, bool isTaken, const std::function<bool()>& place);
/// Gives a new object its name in the same way.
bool linkObject(hid_t group, const std::string& name, hid_t object, bool isTaken);

} // namespace zel::container
