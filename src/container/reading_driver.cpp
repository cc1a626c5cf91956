/*
 * Lets HDF5 read files through FileBytes, by way of a driver made of callbacks. Both
 * useReadingDriver functions register it when needed and put it into an access list. HDF5 then
 * calls open, which wraps the bytes of a path or of an image in an OpenFile, and hands that back
 * to the callbacks for the file until close deletes it. The access lists share one driver id.
 */
#include "container/reading_driver.h"

#include <atomic>
#include <exception>
#include <utility>

#include "container/metadata_check.h"

namespace zel::container {
namespace {

/// What HDF5 keeps in the access list, unless the file is on disk.
struct Image
{
    const void* bytes;
    size_t size;
};

struct OpenFile : H5FD_t
{
    explicit OpenFile(std::unique_ptr<FileBytes> bytes) : H5FD_t(), bytes(std::move(bytes)) {}

    bool read(uint64_t address, void* to, size_t size, bool isMetadata)
    {
        // Metadata that the check turns down makes the whole read fail. A failed read never gets
        // as far as the check, and raw data goes without it.
        return bytes->read(address, to, size) && (!isMetadata || check.accepts(to, size, *bytes, base_addr));
    }

    std::unique_ptr<FileBytes> bytes;
    MetadataCheck check;
    haddr_t end = 0; ///< of what HDF5 believes to be the file
};

OpenFile& opened(H5FD_t* file)
{
    return static_cast<OpenFile&>(*file);
}

const OpenFile& opened(const H5FD_t* file)
{
    return static_cast<const OpenFile&>(*file);
}

H5FD_t* open(const char* path, unsigned flags, hid_t access, haddr_t)
{
    // H5F_ACC_RDONLY is 0, so a single flag for writing or creating is enough to refuse the file.
    if (flags != H5F_ACC_RDONLY)
        return nullptr;
    const auto* image = static_cast<const Image*>(H5Pget_driver_info(access));
    try {
        return new OpenFile(image ? copyFileBytes(image->bytes, image->size) : openFileBytes(path));
    } catch (const std::exception&) { // may not cross HDF5
        return nullptr;
    }
}

std::atomic<hid_t> registeredDriver{H5I_INVALID_HID};

/// HDF5 forgets its drivers when a host calls H5close.
hid_t registerDriver()
{
    // Valid ids are positive. After a failed registration or a shutdown the id is negative, and
    // the next call registers again.
    if (registeredDriver > 0)
        return registeredDriver;
    H5FD_class_t driver{};
    driver.name = "zel_reading";
    driver.maxaddr = HADDR_MAX;
    driver.fc_degree = H5F_CLOSE_STRONG;
    driver.terminate = [] {
        registeredDriver = H5I_INVALID_HID;
        return herr_t{0};
    };
    // HDF5 copies this many bytes of the Image into the access list, but not what its pointer
    // leads to: the caller's bytes must stay until the file is opened.
    driver.fapl_size = sizeof(Image);
    driver.open = open;
    driver.close = [](H5FD_t* file) {
        delete &opened(file);
        return herr_t{0};
    };
    driver.get_eoa = [](const H5FD_t* file, H5FD_mem_t) { return opened(file).end; };
    driver.set_eoa = [](H5FD_t* file, H5FD_mem_t, haddr_t end) {
        opened(file).end = end;
        return herr_t{0};
    };
    // The real size, whereas get_eoa returns what HDF5 set itself. HDF5 compares the two to notice
    // a truncated file.
    driver.get_eof = [](const H5FD_t* file, H5FD_mem_t) { return haddr_t{opened(file).bytes->size()}; };
    driver.get_handle = [](H5FD_t* file, hid_t, void** handle) {
        *handle = opened(file).bytes.get();
        return herr_t{0};
    };
    driver.read = [](H5FD_t* file, H5FD_mem_t type, hid_t, haddr_t address, size_t size, void* to) {
        return opened(file).read(address, to, size, type != H5FD_MEM_DRAW) ? 0 : -1;
    };
    driver.write = [](H5FD_t*, H5FD_mem_t, hid_t, haddr_t, size_t, const void*) { return -1; };
    driver.lock = [](H5FD_t* file, hbool_t) { return opened(file).bytes->lock() ? 0 : -1; };
    return registeredDriver = H5FDregister(&driver);
}

} // namespace

herr_t useReadingDriver(const Hdf5Handle& access)
{
    return H5Pset_driver(access, registerDriver(), nullptr);
}

herr_t useReadingDriver(const Hdf5Handle& access, const void* image, size_t size)
{
    const Image source{image, size};
    return H5Pset_driver(access, registerDriver(), &source);
}

FileBytes* findFileBytes(hid_t file)
{
    // Stays null if HDF5 has no handle to give. The pointer is only lent, as OpenFile owns the
    // bytes.
    void* bytes = nullptr;
    H5Fget_vfd_handle(file, H5P_DEFAULT, &bytes);
    return static_cast<FileBytes*>(bytes);
}

} // namespace zel::container
