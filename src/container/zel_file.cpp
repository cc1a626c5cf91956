/*
 * Opens, creates and closes a file together with its tree of nodes, and keeps what they share: the
 * lock, the settings, the HDF5 handle and the nodes themselves. Both constructors prepare the
 * settings and pass an HDF5 file to `open`, which makes the root, settles the version and loads
 * the tree unless nodes are made on demand. A failure on the way ends in `close`, which leaves no
 * root. Changes go through `commit` or the destructor, and `report` turns their outcome into a log
 * entry and a yes or no. Nodes go before the HDF5 file, and the file before the lock.
 */
#include "container/zel_file.h"

#include <algorithm>
#include <array>
#include <stdexcept>

#include "base/logging.h"
#include "base/names.h"
#include "container/attribute_values.h"
#include "container/file_driver.h"
#include "container/file_packing.h"
#include "container/format_version.h"
#include "container/hdf5_file.h"
#include "container/hdf5_turns.h"
#include "container/journaled_file.h"
#include "container/material_node.h"
#include "container/node_walk.h"
#include "container/tree_loader.h"

namespace zel::container {
namespace {

using base::quotePathForMessage;

// In the order of the fields of Version; reading and writing both go by these positions.
constexpr const char* kVersionAttributes[] = {"zel.version.major", "zel.version.minor",
                                              "zel.version.revision"};

std::string rootNameFor(const std::filesystem::path& path)
{
    // Both would mean something else in a node's path.
    constexpr std::wstring_view escaped[] = {L"$(", L"."};
    // A name that can't be converted must not make the open fail, so the root then goes without
    // it.
    try {
        return "root (" + base::printableFileName(base::pathToWide(path.stem()), escaped) + ")";
    } catch (const std::exception&) {
        return "root";
    }
}

bool isOpen(hid_t file)
{
    const QuietHdf5 quiet;
    return H5Iis_valid(file) > 0; // until a host's H5close
}

} // namespace

ZelFile::ZelFile(const std::filesystem::path& path, bool readOnly, bool onDemand) : onDemand_(onDemand)
{
    ZEL_LOG(base::zelLogger, Info, "Opening Zel file" << quotePathForMessage(path, false));
    try {
        // The lock comes first, so that what the next lines find out about the path is asked while
        // it is held.
        lock_ = acquireFileLock(path, readOnly);
        if (readOnly && !std::filesystem::exists(path))
            throw std::runtime_error("Tried to create new read-only file.");
        const bool isNew = !readOnly && isNewFile(path);
        const QuietHdf5 quiet;
        // Has to exist before `open`, which hands its address to the root.
        settings_ = std::make_unique<FileSettings>(readOnly, path);
        open(isNew ? createHdf5File(path) : openHdf5File(path, readOnly), rootNameFor(path), isNew);
        if (!readOnly)
            removeUnfinishedPacking(path);
        path_ = path;
    } catch (const std::exception& failure) {
        close();
        ZEL_LOG(base::zelLogger, Error,
                "Zel file" << quotePathForMessage(path, true) << ": " << failure.what());
    }
}

ZelFile::ZelFile(const void* data, size_t size, bool onDemand) : onDemand_(onDemand)
{
    try {
        const QuietHdf5 quiet;
        settings_ = std::make_unique<FileSettings>(true, std::filesystem::path());
        open(openHdf5Image(data, size), "root", false);
    } catch (const std::exception& failure) {
        close();
        ZEL_LOG(base::zelLogger, Error, "In memory Zel file failed: " << failure.what());
    }
}

ZelFile::~ZelFile()
{
    // The host's callback may throw, and the file closes all the same.
    try {
        ZEL_LOG(base::zelLogger, Info, "Closing Zel file" << quotePathForMessage(path_, false));
    } catch (...) {
    }
    // Asked before `releaseNodes`, which sets `root_` to null. `root_` is also tested first
    // because a failed open may have left no settings for `isReadOnly` to look at.
    const bool isChanging = root_ && !isReadOnly() && isOpen(hdf5File_);
    releaseNodes();
    try {
        const bool hasChanged = isChanging && settings_->numWrites > 0;
        // How loosely the file is packed can only be measured while it is open, but the packing
        // itself waits until it is closed, and is left out when closing failed. The lock is held
        // until `close` below.
        const bool isLooselyPacked = hasChanged && container::isLooselyPacked(hdf5File_);
        if (report(closeFile(std::move(hdf5File_))) && isLooselyPacked)
            packFile(settings_->path);
    } catch (...) {
    }
    const QuietHdf5 quiet;
    close();
    // Done here and not left to the member's destructor, so that the HDF5 type in the settings is
    // released while `quiet` still exists.
    settings_.reset();
}

void ZelFile::open(Hdf5Handle file, const std::string& rootName, bool isNew)
{
    const QuietHdf5 quiet;
    hdf5File_ = std::move(file);
    auto root = std::make_unique<ZelRegularNode>();
    root_ = root.get();
    root_->name_ = rootName;
    root_->file_ = this;
    root_->settings_ = settings_.get();
    root_->group_ = Hdf5Handle(H5Gopen2(hdf5File_, "/", H5P_DEFAULT));
    root_->id_ = objectInfo(root_->group_, ".").id;
    // Only now, because `keep` files a node under its id.
    keep(std::move(root));

    const Version version = readVersion();
    H5G_info_t content;
    requireHdf5(H5Gget_info(root_->group_, &content));
    const PauseFromHdf5 pause; // the nodes take turns of their own
    // A writable file without version and content is treated like a new one. Anything else is
    // judged by the version it has, also an empty file that is open for reading only.
    if (isNew || (isUnversioned(version) && !isReadOnly() && content.nlinks == 0))
        writeVersion({1, 0, 0});
    else
        judgeFileVersion(version);
    // A new file goes to the disk at once, so a disk that refuses it makes the open fail and not
    // some later change.
    if (isNew && !commit())
        throw std::runtime_error("File could not be created");
    if (!onDemand_)
        TreeLoader().load(*root_);
}

// `root_` and `nodesOfGroups_` only point to nodes that `nodes_` owns, so they are emptied before
// it.
void ZelFile::releaseNodes()
{
    const QuietHdf5 quiet;
    colorSpecs_.clear();
    heldValues_ = {};
    root_ = nullptr;
    nodesOfGroups_.clear();
    nodes_.clear();
}

// Runs after a failed open and again in the destructor, so it has to cope with members that are
// already empty. The lock goes last, or others could get the path while the file is still open.
void ZelFile::close()
{
    releaseNodes();
    closeFile(std::move(hdf5File_));
    lock_ = {};
}

// The returned pointer stays valid when `nodes_` grows, since only the unique_ptrs move. Read-only
// files go without the index by group.
ZelBaseNode* ZelFile::keep(std::unique_ptr<ZelBaseNode> node)
{
    if (!isReadOnly())
        nodesOfGroups_[node->id_].push_back(node.get());
    return nodes_.emplace_back(std::move(node)).get();
}

// Returns a copy, so nodes that are kept later don't change the list under its user.
std::vector<ZelBaseNode*> ZelFile::nodesOfGroup(ZelBaseNode& node)
{
    std::vector<ZelBaseNode*>& nodes = nodesOfGroups_[node.id_];
    // HDF5 gives the place of a removed group to a new one.
    std::erase_if(nodes, [](const ZelBaseNode* other) { return !other->group_; });
    return nodes;
}

uint64_t ZelFile::countWrites(const ZelBaseNode& node) const
{
    uint64_t count = 0;
    const auto addGroup = [&](const ZelBaseNode& one) {
        count += one.numWrites();
        // Writes through other ways to the same group count as well: two nodes of one group with 2
        // and 3 writes give 5. Nodes without a group are left out here.
        if (const auto found = nodesOfGroups_.find(one.id_); found != nodesOfGroups_.end())
            for (const ZelBaseNode* other : found->second)
                count += other != &one && other->group_ ? other->numWrites() : 0;
        return true;
    };
    addGroup(node);
    walkDescendants(node, addGroup);
    return count;
}

bool ZelFile::mayHaveLinkedResources()
{
    // A remembered "no" counts as an answer too; only an empty optional starts the search.
    if (mayHaveLinkedResources_)
        return *mayHaveLinkedResources_;
    const QuietHdf5 quiet;
    bool isFound = false;
    const auto* materials = root_->find(kMaterials);
    for (size_t i = 0; !isFound && materials && i < materials->getNumChildren(); ++i) {
        const ZelBaseNode* material = materials->getChildByIndex(i);
        const ZelBaseNode* resources = material ? material->find(kResources) : nullptr;
        isFound = resources && mayHaveSoftLinks(resources->group());
    }
    mayHaveLinkedResources_ = isFound;
    return isFound;
}

bool ZelFile::isUsable() const
{
    return root_ && !isFileVersionTooOld(readVersion());
}

Version ZelFile::readVersion() const
{
    const auto read = [&](const char* name) { return readInt32Attribute(root_->group(), name).value_or(0); };
    return {read(kVersionAttributes[0]), read(kVersionAttributes[1]), read(kVersionAttributes[2])};
}

// Takes the lowest supported version among all representations, but at least 1.0.0, or 1.1.0 when
// the first representation of some material is newer than 1.0.0. A material with 1.5.0 and then
// 1.0.0 gives 1.1.0; in the other order it gives 1.0.0.
void ZelFile::updateFileVersion()
{
    if (readVersion().major < 1)
        return;
    Version lowest, floor{1, 0, 0};
    const auto* materials = root_->find(kMaterials);
    for (size_t i = 0; materials && i < materials->getNumChildren(); ++i) {
        const auto* material = dynamic_cast<ZelMaterialNode*>(materials->getChildByIndex(i));
        const auto* representations = material ? material->getRepresentations() : nullptr;
        for (size_t k = 0; representations && k < representations->getNumChildren(); ++k) {
            const Version version = material->getRepresentationVersion(k);
            // The stamp must never keep the library itself out.
            if (isSupportedRepresentationVersion(version) && (lowest == Version() || version < lowest))
                lowest = version;
            if (k == 0 && version > Version{1, 0, 0})
                floor = {1, 1, 0};
        }
    }
    // Without a supported representation `lowest` is still -1 in all fields, so `floor` wins.
    writeVersion(std::max(lowest, floor));
}

void ZelFile::writeVersion(const Version& version)
{
    // Returns without an error, so callers can't tell from this that nothing was written.
    if (!root_->mayWrite())
        return;
    const int32_t numbers[] = {version.major, version.minor, version.revision};
    for (size_t i = 0; i < std::size(numbers); ++i)
        if (!writeInt32Attribute(root_->group(), kVersionAttributes[i], numbers[i]))
            throw std::runtime_error("The version could not be written");
}

bool ZelFile::reserveRoom()
{
    if (!claimChanges(hdf5File_))
        return report(CommitResult::Outdated);
    // `report` returns false for NoRoom, so the right side only adds the log entry.
    return container::reserveRoom(hdf5File_, kSpareRoom) || report(CommitResult::NoRoom);
}

bool ZelFile::commit()
{
    return report(commitChanges(hdf5File_));
}

// Journaled changes count as success with a warning. The path comes from the settings because
// `path_` is still empty while a new file is committed during its open.
bool ZelFile::report(CommitResult result) const
{
    const auto path = [&] { return quotePathForMessage(settings_->path, true); };
    switch (result) {
    case CommitResult::Done:
        break;
    case CommitResult::Journaled:
        ZEL_LOG(base::zelLogger, Warning,
                "Zel file" << path() << ": The disk refuses some of the changes. They wait behind the file's "
                           << "end until it is opened for writing again");
        break;
    case CommitResult::NoRoom:
        ZEL_LOG(base::zelLogger, Error, "Zel file" << path() << ": The disk has no room for the changes");
        return false;
    case CommitResult::Outdated:
        ZEL_LOG(base::zelLogger, Error,
                "Zel file" << path() << ": It was opened before a fork, and another process uses it since");
        return false;
    case CommitResult::Unwritable:
        ZEL_LOG(base::zelLogger, Error,
                "Zel file" << path() << ": The file is damaged, and HDF5 can't write the changes");
        return false;
    }
    return true;
}

std::shared_ptr<const ColorSpecCacheEntry> ZelFile::findColorSpecCacheEntry(const std::string& path) const
{
    const auto found = colorSpecs_.find(path);
    return found == colorSpecs_.end() ? nullptr : found->second;
}

// Compares addresses, not contents: an equal specification in another object isn't found. When one
// is kept under several paths, the first in the map's order is returned.
std::string ZelFile::findColorSpecCachePath(const ColorSpecCacheEntry& entry) const
{
    for (const auto& [path, kept] : colorSpecs_)
        if (kept.get() == &entry)
            return path;
    return {};
}

void ZelFile::setColorSpecCacheEntry(const std::string& path,
                                     std::shared_ptr<const ColorSpecCacheEntry> entry)
{
    colorSpecs_[path] = std::move(entry);
}

} // namespace zel::container
