#pragma once

#include <hdf5.h>

#include <filesystem>
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "container/node.h"

namespace zel::container {

/// An open file with its tree of nodes. One thread at a time uses a file and its nodes.
class ZelFile
{
public:
    /// The base of a colour specification that was read from a file or stored into it. Whoever else holds the
    /// specification may outlive the file, which then lets go of it.
    struct ColorSpecCacheEntry
    {
        virtual ~ColorSpecCacheEntry() = default;

        ZelFile* cacheFile = nullptr;
        std::string cachePath;
    };

    /// Opens a file, or creates it when it is missing and not `readOnly`. Waits while another thread holds
    /// the same path open in a way that excludes this one. A failure is logged and leaves no root.
    ZelFile(const std::filesystem::path& path, bool readOnly, bool onDemand);
    /// Opens the image of a file, always read-only. The image may be freed afterwards.
    ZelFile(const void* data, size_t size, bool onDemand);
    ~ZelFile();
    ZelFile(const ZelFile&) = delete;
    ZelFile& operator=(const ZelFile&) = delete;

    /// Null when the open was refused.
    ZelRegularNode* root() const { return root_; }
    /// Empty for an image in memory.
    const std::filesystem::path& path() const { return path_; }
    bool isReadOnly() const { return readOnly_; }
    bool isOnDemand() const { return onDemand_; }

private:
    std::filesystem::path path_;
    bool readOnly_ = true;
    bool onDemand_ = false;
    ZelRegularNode* root_ = nullptr;
    std::map<std::string, std::shared_ptr<ColorSpecCacheEntry>> colorSpecs_;
};

} // namespace zel::container
