#pragma once

#include <concepts>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "container/color_spec_cache_entry.h"
#include "container/file_driver.h"
#include "container/file_lock.h"
#include "container/held_values.h"
#include "container/node.h"
#include "container/version.h"

namespace zel::container {

/// An open file with its tree of nodes. One thread at a time uses a file and its nodes.
class ZelFile
{
public:
    /// Opens a file, or creates it when it is missing and not `readOnly`. Waits while another thread holds
    /// the same path open in a way that excludes this one. A failure is logged and leaves no root.
    ZelFile(const std::filesystem::path& path, bool readOnly, bool onDemand);
    /// The same for a plain text, which would otherwise be taken for an image of one byte.
    ZelFile(const char* path, std::same_as<bool> auto readOnly, bool onDemand)
        : ZelFile(std::filesystem::path(path), readOnly, onDemand)
    {
    }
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

    /// What the root's attributes say; a missing number counts as 0.
    Version readVersion() const;
    /// Writes the version that the materials' representations need. Files below version 1 keep theirs: their
    /// data are laid out as it says.
    void updateFileVersion();

    // Changes wait until `commit` brings them to the disk, all of them or none: a process that is killed, or
    // a disk without room, leaves the file as it was after the last one. To replace something, write what is
    // new beside it, ask `reserveRoom`, exchange the two and `commit`. The room that the old data leave is
    // used again, and a file that has much of it is packed when it closes.

    /// Whether `commit` will find room for all changes so far, and for a few small ones more.
    bool reserveRoom();
    /// Whether the changes are on the disk now. If not, they are kept, and tried again when the file closes.
    bool commit();

    // The colour specifications that were read from the file's nodes or stored into them, by the nodes'
    // paths. They are shared with whoever else holds them, in other files too.

    /// Null when there is none.
    std::shared_ptr<const ColorSpecCacheEntry> findColorSpecCacheEntry(const std::string& path) const;
    /// Empty when the specification is none of them.
    std::string findColorSpecCachePath(const ColorSpecCacheEntry& entry) const;
    /// Takes the place of any other under that path.
    void setColorSpecCacheEntry(const std::string& path, std::shared_ptr<const ColorSpecCacheEntry> entry);

    /// Which of its nodes hold values that are in memory.
    HeldValues& heldValues() { return heldValues_; }
    /// Whether materials may have resources by soft links. Nobody makes such links while the file is open, so
    /// what thousands of materials hold is looked through only once.
    bool mayHaveLinkedResources();
    /// How often somebody was about to write to the node's group, or to one below it.
    uint64_t countWrites(const ZelBaseNode& node) const;

private:
    friend class ZelBaseNode;

    void open(Hdf5Handle file, const std::string& rootName, bool isNew);
    void writeVersion(const Version& version);
    /// Whether the changes are on the disk. Logs what went wrong.
    bool report(CommitResult result) const;
    ZelBaseNode* keep(std::unique_ptr<ZelBaseNode> node);
    /// The node and those that were made for other ways to its group.
    std::vector<ZelBaseNode*> nodesOfGroup(ZelBaseNode& node);
    void releaseNodes();
    void close();

    std::filesystem::path path_;
    bool onDemand_; ///< nodes are made when they are first asked for, not when the file is opened
    ZelRegularNode* root_ = nullptr;
    std::map<std::string, std::shared_ptr<const ColorSpecCacheEntry>> colorSpecs_;
    HeldValues heldValues_;
    std::optional<bool> mayHaveLinkedResources_;

    // Closed from the last to the first.
    FileLock lock_;
    std::unique_ptr<FileSettings> settings_;
    Hdf5Handle hdf5File_;
    std::vector<std::unique_ptr<ZelBaseNode>> nodes_; ///< removed ones too: hosts may hold handles on them
    std::map<ObjectInfo::Id, std::vector<ZelBaseNode*>> nodesOfGroups_; ///< where there can be several
};

} // namespace zel::container
