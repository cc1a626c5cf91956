#pragma once

#include <filesystem>
#include <memory>
#include <string_view>
#include <vector>

#include "container/dataset_chunks.h"
#include "container/hdf5_handle.h"
#include "container/hdf5_objects.h"

namespace zel::container {

/// What stays free on the disk whenever a file grows, for all the small things that HDF5 writes beside.
inline constexpr uint64_t kSpareRoom = 1 << 20;

/// One of the heaps that texts of variable length lie in.
struct TextHeap
{
    uint64_t address = 0;
    std::vector<char> bytes;
    std::vector<std::string_view> texts; ///< in `bytes`, by their index; null where there is none
};

/// The chunk from which a block was read last: the next block mostly lies in it, too.
struct LastChunk
{
    ObjectInfo::Id dataset;
    uint64_t numWrites = 0; ///< the file's, when the chunk was read
    UnpackedChunk chunk;
};

struct StoredDataset;

/// How an open file is read and written. The file owns it, and each of its nodes refers to it.
struct FileSettings
{
    /// `path` is empty for a file image in memory, which is always read-only, and for no other file: it tells
    /// where the file's bytes are.
    FileSettings(bool readOnly, const std::filesystem::path& path);

    /// The deflate level that large datasets are written with; 0 when HDF5 was built without that filter.
    unsigned deflateLevel() const;

    bool readOnly;
    std::filesystem::path path;     ///< absolute, so that it holds after a change of folder
    Hdf5Handle datasetCreation;     ///< for large datasets
    Hdf5Handle groupCreation;       ///< groups remember the order in which their children were created
    Hdf5Handle linkAccess;          ///< never follows a link into another file, not even behind a soft link
    Hdf5Handle textReference;       ///< for areTextsSound, as the known texts
    Hdf5Handle textTransfer;        ///< with a small buffer, since HDF5 clears it for each list of texts
    mutable TextHeap knownTexts;    ///< the heap that was read last: neighbours mostly share one
    mutable uint64_t numWrites = 0; ///< grows with each change of the file
    mutable LastChunk lastChunk;
    /// Stays open until the next one opens: whoever asks for a dataset's shape also reads it. Never in a file
    /// that may change, where it would keep the space of a removed dataset.
    mutable std::shared_ptr<StoredDataset> lastDataset;
};

} // namespace zel::container
