#include "container/file_driver.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstring>
#include <exception>
#include <optional>
#include <thread>
#include <utility>

#include "container/free_parts.h"
#include "container/hdf5_turns.h"
#include "container/journaled_file.h"
#include "container/metadata_check.h"

namespace zel::container {
namespace {

/// Answers `otherwise` for an exception, which may not cross HDF5.
template <class Result, class Run>
Result guarded(Result otherwise, Run&& run) noexcept
{
    try {
        return run();
    } catch (const std::exception&) {
        return otherwise;
    }
}

/// What HDF5 keeps in the access list, unless the file is on disk.
struct Image
{
    const void* bytes;
    size_t size;
};

struct OpenFile : H5FD_t
{
    explicit OpenFile(std::unique_ptr<FileBytes> bytes) : H5FD_t(), bytes(withJournal(std::move(bytes))) {}
    explicit OpenFile(std::unique_ptr<JournaledFile> file)
        : H5FD_t(), changing(file.get()), bytes(std::move(file))
    {
    }

    bool read(H5FD_mem_t kind, uint64_t address, void* to, size_t size)
    {
        if (sought && kind == H5FD_MEM_DRAW) {
            sought->address = address;
            sought->size = size;
            return true;
        }
        // What HDF5 has written itself may refer to what it hasn't written yet.
        return bytes->read(address, to, size) &&
               (kind == H5FD_MEM_DRAW || written.countFrom(address) != 0 ||
                check.accepts({address, {static_cast<const char*>(to), size}, kind == H5FD_MEM_OHDR}, *bytes,
                              base_addr));
    }
    haddr_t allocate(hsize_t size);
    void release(haddr_t address, hsize_t size);
    CommitResult commit();
    CommitResult letGo();
    void awaitCommit();

    JournaledFile* changing = nullptr; ///< the bytes, if they may change
    bool isAccepted = false;           ///< by HDF5, which also closes what it couldn't open
    bool isUnwritable = false;         ///< for HDF5, which has failed to write its last changes
    std::unique_ptr<FileBytes> bytes;
    MetadataCheck check;
    ByteRanges written;            ///< by HDF5, of the file's structure
    StoredChunk* sought = nullptr; ///< gets to know where HDF5 looks for data, wherever that is
    haddr_t end = 0;               ///< of what HDF5 believes to be the file
    ByteRanges freeParts;
    uint64_t freeWhenOpened = 0, numWritten = 0;
    bool isNew = true;
    uint32_t numTextBytes = 0;              ///< that texts have got since the file was new
    std::vector<H5F_sect_info_t> hdf5Parts; ///< free ones that HDF5 keeps for itself, for the next commit
    std::optional<CommitResult>* result = nullptr; ///< tells whoever closes the file
    std::atomic<pid_t> committing = 0;             ///< the process that does so while others may use HDF5
};

haddr_t OpenFile::allocate(hsize_t size)
{
    if (const auto address = freeParts.take(size))
        return *address;
    end += size;
    return end - size;
}

void OpenFile::release(haddr_t address, hsize_t size)
{
    freeParts.add(address, size);
    end = freeParts.removeLast(end);
}

CommitResult OpenFile::commit()
{
    if (!isAccepted || !changing->claim().isHeld()) // what wasn't committed is another process's, too
        return CommitResult::Done;
    if (isUnwritable) // half of the changes may be here
        return CommitResult::Unwritable;
    ByteRanges unused = freeParts;
    for (const H5F_sect_info_t& part : std::exchange(hdf5Parts, {}))
        unused.add(base_addr + part.addr, part.size);
    const std::vector<char> packed = packFreeParts(unused, numTextBytes);
    changing->writeWithCommit(end, packed.data(), packed.size());
    if (!changing->commit(end + packed.size()))
        return CommitResult::NoRoom;
    changing->giveUp(end + packed.size(), std::move(unused));
    return changing->isAtItsPlace() ? CommitResult::Done : CommitResult::Journaled;
}

/// To be called before each change: hosts that end or call H5close close all files, even one that another
/// thread is just committing. Nobody waits for ever, since a signal may end the host from within that very
/// thread.
void OpenFile::awaitCommit()
{
    for (int i = 0; committing != 0 && committing == getpid(); ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        if (i == 10'000)
            committing = 0;
    }
}

/// Commits and closes the bytes. What HDF5 still asks for fails.
CommitResult OpenFile::letGo()
{
    const CommitResult last = guarded(CommitResult::NoRoom, [&] { return commit(); });
    changing = nullptr;
    isAccepted = false;
    bytes = copyFileBytes(nullptr, 0);
    return last;
}

uint64_t countBytes(const ByteRanges& ranges)
{
    uint64_t count = 0;
    for (const auto& [address, end] : ranges.parts())
        count += end - address;
    return count;
}

OpenFile& opened(H5FD_t* file)
{
    return static_cast<OpenFile&>(*file);
}

const OpenFile& opened(const H5FD_t* file)
{
    return static_cast<const OpenFile&>(*file);
}

OpenFile& openedForChange(H5FD_t* file)
{
    opened(file).awaitCommit();
    return opened(file);
}

H5FD_t* open(const char* path, unsigned flags, hid_t access, haddr_t)
{
    return guarded<H5FD_t*>(nullptr, [&] {
        if (flags != H5F_ACC_RDONLY)
            return new OpenFile(std::make_unique<JournaledFile>(path, (flags & H5F_ACC_CREAT) != 0));
        const auto* image = static_cast<const Image*>(H5Pget_driver_info(access));
        return new OpenFile(image ? copyFileBytes(image->bytes, image->size) : openFileBytes(path));
    });
}

// HDF5 marks a file that is open for writing, and takes the mark away just before it closes the file. So the
// last commit is here, also for a host that ends without closing its files.
herr_t close(H5FD_t* closing)
{
    const std::unique_ptr<OpenFile> file(&openedForChange(closing));
    const CommitResult last = guarded(CommitResult::NoRoom, [&] { return file->commit(); });
    if (file->result)
        *file->result = last;
    return 0;
}

/// By how much a heap of texts grows with what is about to be written there.
uint64_t measureTextGrowth(FileBytes& file, haddr_t address, size_t size, const void* from)
{
    struct
    {
        char magic[8];
        uint64_t size;
    } stored{};
    const auto isHeap = [](const void* bytes) { return std::memcmp(bytes, "GCOL", 4) == 0; };
    if (size < sizeof stored || !isHeap(from))
        return 0;
    const bool isPresent = file.read(address, &stored, sizeof stored) && isHeap(&stored);
    return size - (isPresent ? std::min<uint64_t>(stored.size, size) : 0);
}

herr_t write(H5FD_t* file, H5FD_mem_t kind, hid_t, haddr_t address, size_t size, const void* from)
{
    return guarded(-1, [&] {
        OpenFile& open = openedForChange(file);
        if (!open.changing)
            return -1;
        if (!open.isNew)
            open.numTextBytes += measureTextGrowth(*open.bytes, address, size, from);
        open.changing->write(address, from, size);
        open.numWritten += size;
        if (kind != H5FD_MEM_DRAW)
            open.written.add(address, size);
        return 0;
    });
}

OpenFile& openFileOf(hid_t file)
{
    void* found = nullptr;
    requireHdf5(H5Fget_vfd_handle(file, H5P_DEFAULT, &found));
    return *static_cast<OpenFile*>(found);
}

std::atomic<hid_t> registeredDriver{H5I_INVALID_HID};

/// HDF5's own end, which was set up earlier, follows this one.
struct EndOfProcess
{
    ~EndOfProcess()
    {
        const AwaitedByForks awaited;
        // It loses some memory whenever it reads damaged objects, and would complain about that on the host's
        // stderr.
        H5Eset_auto2(H5E_DEFAULT, nullptr, nullptr);
        guarded(false, closeOpenFiles);
    }

private:
    /// For a host that hasn't. HDF5 would forget which parts of them are free.
    static bool closeOpenFiles()
    {
        std::vector<hid_t> files(std::max<ssize_t>(H5Fget_obj_count(H5F_OBJ_ALL, H5F_OBJ_FILE), 0));
        H5Fget_obj_ids(H5F_OBJ_ALL, H5F_OBJ_FILE, files.size(), files.data());
        for (const hid_t file : files)
            if (H5Pget_driver(Hdf5Handle(H5Fget_access_plist(file))) == registeredDriver &&
                openFileOf(file).isAccepted)
                closeFile(Hdf5Handle(file));
        return true;
    }
};

/// HDF5 forgets its drivers when a host calls H5close.
hid_t registerDriver()
{
    if (registeredDriver > 0)
        return registeredDriver;
    H5FD_class_t driver{};
    driver.name = "zel";
    driver.maxaddr = HADDR_MAX;
    driver.fc_degree = H5F_CLOSE_STRONG;
    driver.terminate = [] {
        registeredDriver = H5I_INVALID_HID;
        return herr_t{0};
    };
    driver.fapl_size = sizeof(Image);
    driver.open = open;
    driver.close = close;
    driver.alloc = [](H5FD_t* file, H5FD_mem_t, hid_t, hsize_t size) {
        return openedForChange(file).allocate(size);
    };
    driver.free = [](H5FD_t* file, H5FD_mem_t, hid_t, haddr_t address, hsize_t size) {
        openedForChange(file).release(address, size);
        return herr_t{0};
    };
    driver.get_eoa = [](const H5FD_t* file, H5FD_mem_t type) {
        return opened(file).sought && type == H5FD_MEM_DRAW ? HADDR_MAX : opened(file).end;
    };
    driver.set_eoa = [](H5FD_t* file, H5FD_mem_t, haddr_t end) {
        openedForChange(file).end = end;
        return herr_t{0};
    };
    driver.get_eof = [](const H5FD_t* file, H5FD_mem_t) { return haddr_t{opened(file).bytes->size()}; };
    driver.get_handle = [](H5FD_t* file, hid_t, void** handle) {
        *handle = &opened(file);
        return herr_t{0};
    };
    driver.read = [](H5FD_t* file, H5FD_mem_t type, hid_t, haddr_t address, size_t size, void* to) {
        return guarded(false, [&] { return opened(file).read(type, address, to, size); }) ? 0 : -1;
    };
    driver.write = write;
    // Free parts of any kind become one when they touch.
    for (H5FD_mem_t& kind : driver.fl_map)
        kind = H5FD_MEM_SUPER;
    registeredDriver = H5FDregister(&driver);
    static const EndOfProcess end;
    return registeredDriver;
}

/// Whether all that HDF5 has changed is with the driver now. Only for a commit that follows at once: HDF5
/// gives free parts to the next data.
bool prepareCommit(hid_t file)
{
    openFileOf(file).awaitCommit();
    if (H5Fflush(file, H5F_SCOPE_GLOBAL) < 0)
        return false;
    const ssize_t count = H5Fget_free_sections(file, H5FD_MEM_DEFAULT, 0, nullptr);
    std::vector<H5F_sect_info_t>& parts = openFileOf(file).hdf5Parts;
    parts.resize(count > 0 ? count : 0);
    if (count > 0)
        H5Fget_free_sections(file, H5FD_MEM_DEFAULT, parts.size(), parts.data());
    return true;
}

} // namespace

void startFileDriver()
{
    const QuietHdf5 quiet;
    registerDriver();
}

herr_t useFileDriver(const Hdf5Handle& access)
{
    return H5Pset_driver(access, registerDriver(), nullptr);
}

herr_t useFileDriver(const Hdf5Handle& access, const void* image, size_t size)
{
    const Image source{image, size};
    return H5Pset_driver(access, registerDriver(), &source);
}

FileBytes* findFileBytes(hid_t file)
{
    return openFileOf(file).bytes.get();
}

// HDF5 1.10 goes through all chunks to tell the place of one. But to read a chunk, it looks that one up.
StoredChunk findChunk(hid_t dataset, const hsize_t* position)
{
    const QuietHdf5 quiet;
    OpenFile& open = openFileOf(Hdf5Handle(H5Iget_file_id(dataset)));
    StoredChunk chunk;
    open.sought = &chunk;
    if (H5Dread_chunk(dataset, H5P_DEFAULT, position, &chunk.skippedFilters, &chunk) >= 0)
        chunk.file = open.bytes.get();
    open.sought = nullptr;
    return chunk;
}

void acceptChanges(hid_t file)
{
    openFileOf(file).isAccepted = true;
}

void reuseFreeParts(hid_t file)
{
    OpenFile& open = openFileOf(file);
    open.isNew = false;
    open.freeParts = readFreeParts(*open.bytes, open.end, open.numTextBytes);
    open.freeWhenOpened = countBytes(open.freeParts);
    open.changing->giveUp(open.end + packFreeParts(open.freeParts, open.numTextBytes).size(), open.freeParts);
}

bool claimChanges(hid_t object)
{
    const QuietHdf5 quiet;
    const Hdf5Handle file(H5Iget_file_id(object));
    return !file || openFileOf(file).changing->claim().take();
}

bool reserveRoom(hid_t file, uint64_t more)
{
    const QuietHdf5 quiet;
    requireHdf5(H5Fflush(file, H5F_SCOPE_GLOBAL));
    return openFileOf(file).changing->reserveRoom(more);
}

uint64_t reservedRoom(hid_t file)
{
    return openFileOf(file).changing->reservedRoom();
}

FileUse measureUse(hid_t file)
{
    const QuietHdf5 quiet;
    const OpenFile& open = openFileOf(file);
    const hssize_t freeInHdf5 = H5Fget_freespace(file);
    const uint64_t free = countBytes(open.freeParts) + (freeInHdf5 > 0 ? freeInHdf5 : 0);
    return {open.end, free, open.numWritten + free - std::min(free, open.freeWhenOpened), open.numTextBytes};
}

CommitResult commitChanges(hid_t file)
{
    const QuietHdf5 quiet;
    if (!prepareCommit(file))
        return CommitResult::Unwritable;
    OpenFile& open = openFileOf(file);
    open.committing = getpid();
    const PauseFromHdf5 pause;
    const CommitResult result = guarded(CommitResult::NoRoom, [&] {
        return open.changing->claim().take() ? open.commit() : CommitResult::Outdated;
    });
    open.committing = 0;
    return result;
}

// HDF5 keeps a file open for ever once it has failed to remove an object, and with it the lock.
CommitResult closeFile(Hdf5Handle file)
{
    const QuietHdf5 quiet;
    if (H5Iis_valid(file) <= 0) // closed by the host's H5close
        return CommitResult::Done;
    OpenFile& open = openFileOf(file);
    std::optional<CommitResult> result;
    open.result = &result;
    open.isUnwritable = open.isAccepted && !prepareCommit(file);
    file.close();
    return result ? *result : open.letGo();
}

} // namespace zel::container
