#include "container/hdf5_handle.h"

#include <cstring>
#include <stdexcept>

#include "base/logging.h"
#include "base/names.h"

namespace zel::container {

void Hdf5Handle::close() noexcept
{
    const hid_t id = std::exchange(id_, H5I_INVALID_HID);
    if (id <= 0)
        return;
    switch (H5Iget_type(id)) {
    case H5I_FILE:
        H5Fclose(id);
        break;
    case H5I_GROUP:
        H5Gclose(id);
        break;
    case H5I_DATATYPE:
        H5Tclose(id);
        break;
    case H5I_DATASPACE:
        H5Sclose(id);
        break;
    case H5I_DATASET:
        H5Dclose(id);
        break;
    case H5I_ATTR:
        H5Aclose(id);
        break;
    case H5I_GENPROP_LST:
        H5Pclose(id);
        break;
    default: // closed already with its file, or by the host's H5close
        break;
    }
}

// HDF5 has one handler a thread, and only the outermost of these objects changes it.
static thread_local int numQuietScopes = 0;

// A host that still uses the first version of HDF5's error interface can only be asked through that version.
QuietHdf5::QuietHdf5()
{
    if (numQuietScopes++ > 0)
        return;
    H5Eauto_is_v2(H5E_DEFAULT, &isVersion2_);
    if (isVersion2_) {
        H5Eget_auto2(H5E_DEFAULT, &handler2_, &data_);
        H5Eset_auto2(H5E_DEFAULT, nullptr, nullptr);
    } else {
        H5Eget_auto1(&handler1_, &data_);
        H5Eset_auto1(nullptr, nullptr);
    }
}

QuietHdf5::~QuietHdf5()
{
    if (--numQuietScopes > 0)
        return;
    if (isVersion2_)
        H5Eset_auto2(H5E_DEFAULT, handler2_, data_);
    else
        H5Eset_auto1(handler1_, data_);
}

void requireHdf5(herr_t status)
{
    if (status < 0)
        throw std::runtime_error("HDF5 call failed");
}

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

} // namespace

ObjectInfo objectInfo(hid_t location, const std::string& name, hid_t linkAccess)
{
    ObjectInfo result;
    requireHdf5(readObjectInfo(location, name, linkAccess, result));
    return result;
}

std::optional<ObjectInfo> findObject(hid_t group, const std::string& name, hid_t linkAccess)
{
    const QuietHdf5 quiet;
    if (name.empty() || H5Lexists(group, name.c_str(), linkAccess) <= 0)
        return {};
    ObjectInfo result;
    if (readObjectInfo(group, name, linkAccess, result) >= 0)
        return result;
    H5L_info_t link;
    requireHdf5(H5Lget_info(group, name.c_str(), &link, linkAccess));
    if (link.type == H5L_TYPE_HARD)
        requireHdf5(-1);
    if (link.type == H5L_TYPE_EXTERNAL)
        ZEL_LOG(base::zelLogger, Warning, "Link \"" << name << "\" leads into another file and is skipped");
    return {};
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

bool replaceLink(hid_t group, const std::string& name, bool isTaken, const std::function<bool()>& place)
{
    if (!isTaken)
        return place();
    const auto move = [&](const std::string& from, const std::string& to) {
        return H5Lmove(group, from.c_str(), group, to.c_str(), H5P_DEFAULT, H5P_DEFAULT) >= 0;
    };
    const std::string aside = base::makeUniqueChildName(
        name, [&](const std::string& other) { return H5Lexists(group, other.c_str(), H5P_DEFAULT) != 0; },
        ".");
    if (!move(name, aside))
        return false;
    if (!place()) {
        move(aside, name);
        return false;
    }
    return H5Ldelete(group, aside.c_str(), H5P_DEFAULT) >= 0;
}

bool linkObject(hid_t group, const std::string& name, hid_t object, bool isTaken)
{
    return replaceLink(group, name, isTaken,
                       [&] { return H5Olink(object, group, name.c_str(), H5P_DEFAULT, H5P_DEFAULT) >= 0; });
}

} // namespace zel::container
