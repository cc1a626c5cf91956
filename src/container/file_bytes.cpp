/*
 * Serves reads from a copy in memory or from a locked file on disk, behind one interface. Both
 * refuse a range that doesn't lie wholly in the file. On disk, small reads go through a window
 * that moves to the address asked for, and large ones go past it. Before the disk is read, a
 * forked process has to get the lock for itself.
 */
#include "container/file_bytes.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "container/file_descriptor.h"

namespace zel::container {
namespace {

// Subtracts instead of adding, since `address + size` could overflow. In a file of 100 bytes, 40
// bytes at 60 fit and 41 don't.
bool isInside(uint64_t address, size_t size, uint64_t fileSize)
{
    return address <= fileSize && size <= fileSize - address;
}

class ImageBytes : public FileBytes
{
public:
    ImageBytes(const void* image, size_t size)
        : bytes_(std::make_unique_for_overwrite<char[]>(size)), size_(size)
    {
        std::copy_n(static_cast<const char*>(image), size, bytes_.get());
    }

    uint64_t size() const override { return size_; }
    bool read(uint64_t address, void* to, size_t size) override
    {
        if (!isInside(address, size, size_))
            return false;
        std::memcpy(to, bytes_.get() + address, size);
        return true;
    }

private:
    std::unique_ptr<char[]> bytes_;
    size_t size_;
};

/// Reads ahead, since many small reads are neighbours.
class DiskBytes : public FileBytes
{
public:
    explicit DiskBytes(const char* path) : file_(path, O_RDONLY)
    {
        if (!file_.lock(false))
            throw std::runtime_error("Another process writes to the file");
        // Taken under the lock, so that no program that respects it can change them in between.
        size_ = file_.size();
        timeWritten_ = file_.timeWritten();
    }
    ~DiskBytes() override
    {
        // The lock is shared after a fork, so a child that unlocked here would take it from its
        // host.
        if (process_ == getpid())
            file_.unlock();
    }

    uint64_t size() const override { return size_; }
    bool read(uint64_t address, void* to, size_t size) override
    {
        if (!isInside(address, size, size_))
            return false;
        // From 16 KiB on, a read would use up much of the window. Smaller ones fit into it
        // wherever they start.
        if (size > kWindowSize / 4)
            return isLocked() && file_.read(address, to, size);
        if ((address < start_ || address + size > end_) && !moveWindow(address))
            return false;
        std::memcpy(to, window_.get() + (address - start_), size);
        return true;
    }

private:
    static constexpr size_t kWindowSize = 64 * 1024;

    /// A forked process shares the lock with its host, which gives it up when it closes the file.
    bool isLocked() const
    {
        // The lock alone isn't enough for a child: someone may have written after the host gave it
        // up, which the time tells.
        return process_ == getpid() || (file_.lock(false) && file_.timeWritten() == timeWritten_);
    }

    bool moveWindow(uint64_t start)
    {
        if (!window_)
            window_ = std::make_unique_for_overwrite<char[]>(kWindowSize);
        const uint64_t size = std::min<uint64_t>(kWindowSize, size_ - start);
        // Empties the window first, so that after a failed read no stale or partial bytes are
        // taken for the file's.
        start_ = end_ = start;
        if (!isLocked() || !file_.read(start, window_.get(), size))
            return false;
        end_ = start + size;
        return true;
    }

    FileDescriptor file_;
    const int process_ = getpid();
    int64_t timeWritten_ = 0;
    uint64_t size_ = 0;
    std::unique_ptr<char[]> window_;
    uint64_t start_ = 0, end_ = 0; ///< of the window in the file
};

} // namespace

std::unique_ptr<FileBytes> openFileBytes(const char* path)
{
    return std::make_unique<DiskBytes>(path);
}

std::unique_ptr<FileBytes> copyFileBytes(const void* image, size_t size)
{
    return std::make_unique<ImageBytes>(image, size);
}

} // namespace zel::container
