#pragma once

#include <cstdint>
#include <memory>

namespace zel::container {

/// The bytes of a file that is only read: on disk, or an image in memory.
class FileBytes
{
public:
    /// Throws std::system_error when the file can't be opened.
    explicit FileBytes(const char* path);
    /// Copies the image.
    FileBytes(const void* image, size_t size);
    ~FileBytes();
    FileBytes(const FileBytes&) = delete;
    FileBytes& operator=(const FileBytes&) = delete;

    uint64_t size() const { return size_; }
    /// False when they don't all lie in the file, or when the disk refuses.
    bool read(uint64_t address, void* to, size_t size);
    /// Keeps programs away that would write to the file; false when one has it open. Holds until the end.
    bool lock() const;

private:
    bool readFromDisk(uint64_t address, void* to, size_t size) const;

    int file_ = -1;
    uint64_t size_ = 0;
    std::unique_ptr<char[]> image_;

    // Many small reads are neighbours, so a file on disk is read ahead.
    std::unique_ptr<char[]> window_;
    uint64_t windowStart_ = 0, windowSize_ = 0;
};

} // namespace zel::container
