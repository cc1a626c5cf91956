#include "container/file_bytes.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <system_error>

namespace zel::container {
namespace {

constexpr size_t kWindowSize = 64 * 1024;

} // namespace

FileBytes::FileBytes(const char* path) : file_(open(path, O_RDONLY | O_CLOEXEC))
{
    struct stat status
    {
    };
    if (file_ < 0 || fstat(file_, &status) < 0) {
        const int error = errno;
        if (file_ >= 0)
            close(file_);
        throw std::system_error(error, std::generic_category());
    }
    size_ = status.st_size;
}

FileBytes::FileBytes(const void* image, size_t size)
    : size_(size), image_(std::make_unique_for_overwrite<char[]>(size))
{
    std::copy_n(static_cast<const char*>(image), size, image_.get());
}

FileBytes::~FileBytes()
{
    if (file_ >= 0)
        close(file_);
}

bool FileBytes::read(uint64_t address, void* to, size_t size)
{
    if (address > size_ || size > size_ - address)
        return false;
    if (image_) {
        std::memcpy(to, image_.get() + address, size);
        return true;
    }
    if (size > kWindowSize / 4)
        return readFromDisk(address, to, size);
    if (address < windowStart_ || address + size > windowStart_ + windowSize_) {
        if (!window_)
            window_ = std::make_unique_for_overwrite<char[]>(kWindowSize);
        windowStart_ = address;
        windowSize_ = std::min<uint64_t>(kWindowSize, size_ - address);
        if (!readFromDisk(windowStart_, window_.get(), windowSize_)) {
            windowSize_ = 0;
            return false;
        }
    }
    std::memcpy(to, window_.get() + (address - windowStart_), size);
    return true;
}

bool FileBytes::readFromDisk(uint64_t address, void* to, size_t size) const
{
    for (size_t done = 0; done < size;) {
        const ssize_t count =
            pread(file_, static_cast<char*>(to) + done, size - done, static_cast<off_t>(address + done));
        if (count == 0 || (count < 0 && errno != EINTR))
            return false;
        done += std::max<ssize_t>(count, 0);
    }
    return true;
}

bool FileBytes::lock() const
{
    // Some network drives have no locks.
    return file_ < 0 || flock(file_, LOCK_SH | LOCK_NB) == 0 || errno == ENOSYS;
}

} // namespace zel::container
