/*
 * Wraps the system calls for one open file: reads and writes at given addresses, its size and
 * times, and a lock on the whole file. Reads and writes share a loop that carries on after short
 * transfers and signals. The lock belongs to the open file rather than to the process, so forked
 * processes share it.
 */
#include "container/file_descriptor.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <system_error>

namespace zel::container {
namespace {

/// Calls `transfer` until all bytes have moved or none does. Answers how many are left; -1 for a failure.
template <class Transfer>
ssize_t moveBytes(uint64_t address, size_t size, const Transfer& transfer)
{
    // When 100 bytes are asked for and the file ends after 30, the first call moves 30, the next
    // one none, and the answer is 70. An interrupted call counts as 0 bytes and is repeated.
    for (size_t done = 0; done < size;) {
        const ssize_t count = transfer(done, size - done, static_cast<off_t>(address + done));
        if (count == 0)
            return static_cast<ssize_t>(size - done);
        if (count < 0 && errno != EINTR)
            return -1;
        done += count < 0 ? 0 : count;
    }
    return 0;
}

struct stat statusOf(int file)
{
    // Zeroed, so that size and times are 0 when fstat fails.
    struct stat status = {};
    fstat(file, &status);
    return status;
}

int64_t toNanoseconds(const timespec& time)
{
    return time.tv_sec * int64_t{1'000'000'000} + time.tv_nsec;
}

} // namespace

FileDescriptor::FileDescriptor(const std::filesystem::path& path, int flags)
{
    open(path, flags);
}

FileDescriptor::~FileDescriptor()
{
    close(id_);
}

void FileDescriptor::open(const std::filesystem::path& path, int flags)
{
    // Programs that the host starts don't inherit the file, nor its lock with it.
    const int id = ::open(path.c_str(), flags | O_CLOEXEC, 0666);
    // Thrown before the old file is closed, which thus stays in use. After a success its lock is
    // gone, and the new file has none yet.
    if (id < 0)
        throw std::system_error(errno, std::generic_category());
    if (id_ >= 0)
        close(id_);
    id_ = id;
}

bool FileDescriptor::isAt(const std::filesystem::path& path) const
{
    // Compares device and inode, as a file that was renamed into this place has the same path but
    // another inode.
    struct stat own, present;
    return fstat(id_, &own) == 0 && stat(path.c_str(), &present) == 0 && own.st_dev == present.st_dev &&
           own.st_ino == present.st_ino;
}

uint64_t FileDescriptor::size() const
{
    return statusOf(id_).st_size;
}

int64_t FileDescriptor::timeWritten() const
{
    return toNanoseconds(statusOf(id_).st_mtim);
}

int64_t FileDescriptor::timeChanged() const
{
    return toNanoseconds(statusOf(id_).st_ctim);
}

bool FileDescriptor::read(uint64_t address, void* to, size_t size) const
{
    auto* bytes = static_cast<char*>(to);
    const ssize_t missing = moveBytes(address, size, [&](size_t done, size_t count, off_t place) {
        return pread(id_, bytes + done, count, place);
    });
    if (missing > 0)
        std::memset(bytes + size - missing, 0, missing);
    return missing >= 0;
}

bool FileDescriptor::write(uint64_t address, const void* from, size_t size) const
{
    const auto* bytes = static_cast<const char*>(from);
    // Bytes that are left over count as a failure here, unlike in `read`.
    return moveBytes(address, size, [&](size_t done, size_t count, off_t place) {
               return pwrite(id_, bytes + done, count, place);
           }) == 0;
}

// Some network drives have no locks.
bool FileDescriptor::lock(bool forWriting) const
{
    // Doesn't wait. Just EWOULDBLOCK means that someone else has the lock; other errors pass as
    // success.
    return flock(id_, (forWriting ? LOCK_EX : LOCK_SH) | LOCK_NB) == 0 || errno != EWOULDBLOCK;
}

void FileDescriptor::unlock() const
{
    flock(id_, LOCK_UN);
}

} // namespace zel::container
