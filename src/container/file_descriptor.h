#pragma once

#include <cstdint>
#include <filesystem>

namespace zel::container {

/// Owns an open file of the system.
class FileDescriptor
{
public:
    /// `flags` are those of POSIX's open. Throws std::system_error when the file can't be opened.
    FileDescriptor(const std::filesystem::path& path, int flags);
    ~FileDescriptor();
    FileDescriptor(const FileDescriptor&) = delete;
    FileDescriptor& operator=(const FileDescriptor&) = delete;

    /// Takes another file in the place of this one, in the same way.
    void open(const std::filesystem::path& path, int flags);

    operator int() const { return id_; }
    /// Whether this is still the file at that path, whose place another may have taken since.
    bool isAt(const std::filesystem::path& path) const;
    uint64_t size() const;
    /// When its bytes were changed last, in nanoseconds.
    int64_t timeWritten() const;
    /// The same for its names and rights, too.
    int64_t timeChanged() const;
    /// Zeros fill up what lies behind the file's end. False when the disk refuses.
    bool read(uint64_t address, void* to, size_t size) const;
    bool write(uint64_t address, const void* from, size_t size) const;
    /// Keeps others from writing, or from using the file at all; false when one of them has it open so.
    bool lock(bool forWriting) const;
    /// Closing the file does so too, but only in the last process that has it open.
    void unlock() const;

private:
    int id_ = -1;
};

} // namespace zel::container
