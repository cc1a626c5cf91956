#include "container/hdf5_file.h"

#include <algorithm>
#include <stdexcept>
#include <string>
#include <string_view>

#include "container/file_driver.h"
#include "container/hdf5_turns.h"
#include "container/journaled_file.h"

namespace zel::container {
namespace {

void checkHdf5Status(const char* operation, herr_t status)
{
    if (status < 0)
        throw std::runtime_error("Error when performing operation: " + std::string(operation) + ": " +
                                 std::to_string(status));
}

// HDF5 itself ends the process when it meets headers of another version.
void requireHdf5Version()
{
    unsigned major = 0, minor = 0, release = 0;
    H5get_libversion(&major, &minor, &release);
    if (major != H5_VERS_MAJOR || minor != H5_VERS_MINOR || release != H5_VERS_RELEASE)
        throw std::runtime_error("HDF5 " + std::to_string(major) + "." + std::to_string(minor) + "." +
                                 std::to_string(release) + " is loaded in place of " H5_VERS_INFO);
}

/// HDF5 keeps headers of objects in a cache that starts small and grows too slowly: a walk over 10,000
/// properties would read each header three times. Here it may use from the start what it may use in the end.
void useWholeMetadataCache(const Hdf5Handle& access)
{
    H5AC_cache_config_t cache{};
    cache.version = H5AC__CURR_CACHE_CONFIG_VERSION;
    checkHdf5Status("Get HDF5 metadata cache", H5Pget_mdc_config(access, &cache));
    cache.set_initial_size = true;
    cache.initial_size = cache.max_size;
    cache.decr_mode = H5C_decr__off;
    checkHdf5Status("Set HDF5 metadata cache", H5Pset_mdc_config(access, &cache));
}

Hdf5Handle makeFileAccess()
{
    requireHdf5Version();
    Hdf5Handle access(H5Pcreate(H5P_FILE_ACCESS));
    checkHdf5Status("Create file access property list", access ? 0 : -1);
    checkHdf5Status("Set HDF5 library version bounds",
                    H5Pset_libver_bounds(access, H5F_LIBVER_V18, H5F_LIBVER_V18));
    checkHdf5Status("Set HDF5 close strategy", H5Pset_fclose_degree(access, H5F_CLOSE_STRONG));
    useWholeMetadataCache(access);
    return access;
}

/// Whether the file has a later format than the one that this library asks HDF5 for.
bool hasNewerFormat(FileBytes& file)
{
    constexpr std::string_view kSignature = "\x89HDF\r\n\x1a\n";
    constexpr char kNewest = 2;
    char start[kSignature.size() + 1]; // a version follows
    for (uint64_t address = 0; file.read(address, start, sizeof start);
         address = std::max<uint64_t>(512, 2 * address)) // where HDF5 looks for it
        if (std::string_view(start, kSignature.size()) == kSignature)
            return start[kSignature.size()] > kNewest;
    return false;
}

/// `openBytes` is for a file that HDF5 hasn't opened, and throws if it can tell why.
template <class OpenBytes>
Hdf5Handle requireOpened(hid_t id, OpenBytes&& openBytes)
{
    Hdf5Handle file(id);
    if (!file)
        throw std::runtime_error(hasNewerFormat(*openBytes())
                                     ? "File could not be opened: HDF5 wrote it in a newer format than 1.8"
                                     : "File could not be opened");
    return file;
}

} // namespace

Hdf5Handle createHdf5File(const std::filesystem::path& path, hid_t creation)
{
    const QuietHdf5 quiet;
    const Hdf5Handle access = makeFileAccess();
    checkHdf5Status("Set HDF5 file driver", useFileDriver(access));
    Hdf5Handle file(H5Fcreate(path.string().c_str(), H5F_ACC_EXCL, creation, access));
    if (!file)
        throw std::runtime_error("File could not be created");
    acceptChanges(file);
    return file;
}

Hdf5Handle openHdf5File(const std::filesystem::path& path, bool readOnly)
{
    const QuietHdf5 quiet;
    const Hdf5Handle access = makeFileAccess();
    checkHdf5Status("Set HDF5 file driver", useFileDriver(access));
    Hdf5Handle file =
        requireOpened(H5Fopen(path.string().c_str(), readOnly ? H5F_ACC_RDONLY : H5F_ACC_RDWR, access), [&] {
            if (!readOnly)
                JournaledFile(path, false); // throws where nobody may write
            return openFileBytes(path.c_str());
        });
    if (!readOnly) {
        acceptChanges(file);
        reuseFreeParts(file);
    }
    return file;
}

Hdf5Handle openHdf5Image(const void* image, size_t size)
{
    const QuietHdf5 quiet;
    const Hdf5Handle access = makeFileAccess();
    checkHdf5Status("Set HDF5 memory buffer", useFileDriver(access, image, size));
    return requireOpened(H5Fopen("image in memory", H5F_ACC_RDONLY, access),
                         [&] { return copyFileBytes(image, size); });
}

} // namespace zel::container
