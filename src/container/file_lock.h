#pragma once

#include <filesystem>
#include <memory>

namespace zel::container {

/// One open's hold on a path within this process, from before the file is touched until it is closed. Any
/// number of read-only opens share a path; a writable one excludes all others. Any thread may let go of it.
class FileLock
{
public:
    FileLock() = default;
    FileLock(FileLock&& other) noexcept = default;
    FileLock& operator=(FileLock&& other) noexcept = default;

    struct Hold;

private:
    friend FileLock acquireFileLock(const std::filesystem::path&, bool);
    struct Release
    {
        void operator()(Hold* hold) const noexcept;
    };
    std::unique_ptr<Hold, Release> hold_;
};

/// Waits until the path is free. What would wait for an open of its own thread throws std::runtime_error.
FileLock acquireFileLock(const std::filesystem::path& path, bool readOnly);

} // namespace zel::container
