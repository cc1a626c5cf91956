#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "container/file_lock.h"
#include "container/node.h"
#include "container/version.h"

namespace zel::container {

/// An open file with its tree of nodes. One thread at a time uses a file and its nodes.
class ZelFile
{
public:
    /// The base of a colour specification that was read from a file or stored into it. Whoever else holds the
    /// specification may outlive the file, which then lets go of it.
    struct ColorSpecCacheEntry : std::enable_shared_from_this<ColorSpecCacheEntry>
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

    /// Whether the open succeeded. A file below version 0.6 has its nodes, and is refused all the same.
    bool isUsable() const;

    /// Null when the open failed.
    ZelRegularNode* root() const { return root_; }
    /// As the file was opened; empty for an image in memory.
    const std::filesystem::path& path() const { return path_; }
    bool isReadOnly() const { return settings_->readOnly; }
    /// Whether nodes are made when they are first asked for, not when the file is opened.
    bool isOnDemand() const { return onDemand_; }

    /// What the root's attributes say; a missing number counts as 0.
    Version readVersion() const;

    /// The colour specification that was read from or stored into the node at `path`, or null.
    std::shared_ptr<ColorSpecCacheEntry> findColorSpecCacheEntry(const std::string& path) const;
    /// Keeps `entry` under the path, in place of any other, and answers it.
    std::shared_ptr<ColorSpecCacheEntry> getColorSpecCacheEntry(const std::string& path,
                                                                std::shared_ptr<ColorSpecCacheEntry> entry);

private:
    friend class ZelBaseNode;

    void open(Hdf5Handle file, const std::string& rootName, bool isNew);
    void writeVersion(const Version& version);
    ZelBaseNode* keep(std::unique_ptr<ZelBaseNode> node);
    void detach(ColorSpecCacheEntry& entry) const;
    void close();

    std::filesystem::path path_;
    bool onDemand_;
    ZelRegularNode* root_ = nullptr;
    std::map<std::string, std::shared_ptr<ColorSpecCacheEntry>> colorSpecs_;

    // Closed from the last to the first.
    FileLock lock_;
    std::unique_ptr<FileSettings> settings_;
    Hdf5Handle hdf5File_;
    std::vector<std::unique_ptr<ZelBaseNode>> nodes_; ///< removed ones too: hosts may hold handles on them
};

} // namespace zel::container
