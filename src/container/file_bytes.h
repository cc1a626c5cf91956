#pragma once

#include <cstdint>
#include <memory>

namespace zel::container {

/// The bytes of an open file as HDF5 sees them.
class FileBytes
{
public:
    FileBytes() = default;
    virtual ~FileBytes() = default;
    FileBytes(const FileBytes&) = delete;
    FileBytes& operator=(const FileBytes&) = delete;

    virtual uint64_t size() const = 0;
    /// False when they don't all lie in the file, or when the disk refuses.
    virtual bool read(uint64_t address, void* to, size_t size) = 0;
};

/// A file on disk, to be read. Keeps programs away that would write to it. Throws std::runtime_error when one
/// has it open, or when it can't be opened.
std::unique_ptr<FileBytes> openFileBytes(const char* path);
/// A copy of an image in memory.
std::unique_ptr<FileBytes> copyFileBytes(const void* image, size_t size);

} // namespace zel::container
