#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "container/dataset_chunks.h"
#include "container/dataset_types.h"
#include "container/file_settings.h"
#include "container/hdf5_turns.h"

namespace zel::container {

/// The dataset of that name in this file; false when there is none. Throws when it is there and can't be
/// opened.
Hdf5Handle openDataset(hid_t group, const std::string& name, const FileSettings* settings);
DatasetDataType readDataType(hid_t dataset, const FileSettings& settings);

/// More than all datasets of an honest file have together. `object` is any of that file.
uint64_t mostValuesInFile(hid_t object);

/// What is known of an open dataset.
struct StoredDataset
{
    hid_t group = H5I_INVALID_HID;
    std::string name;
    Hdf5Handle dataset, space, type;
    std::vector<hsize_t> extents;
    DatasetChunks chunks;
    uint64_t numElements = 0;
    std::optional<DatasetDataType> dataType; ///< once somebody has asked
};

/// An open dataset whose data can be asked for without a surprise: they lie in this file, and there can be as
/// many as its extents say. False for any other, which is logged unless there is no dataset of that name.
class OpenDataset
{
public:
    OpenDataset(hid_t group, const std::string& name, const FileSettings* settings);

    explicit operator bool() const { return bool(stored_->dataset); }
    hid_t id() const { return stored_->dataset; }
    hid_t type() const { return stored_->type; }
    hid_t space() const { return stored_->space; }
    const std::vector<hsize_t>& extents() const { return stored_->extents; }
    /// 0 for what is false.
    uint64_t numElements() const { return stored_->numElements; }
    uint64_t fileSize() const;
    const FileSettings& settings() const { return *settings_; }

    DatasetDataType dataType() const;
    /// Whether the values are the bits of 16-bit floats. The tag alone doesn't tell: on floats it means
    /// nothing.
    bool holdsHalfBits() const;

    /// All values, converted by HDF5 to `memoryType`: numbers, texts of fixed length, or rows of those. The
    /// axes may get another `order`, slowest first.
    bool read(hid_t memoryType, void* values, std::span<const uint64_t> order = {}) const;
    /// The same for the block that starts at `start` and spans `counts`, packed.
    bool readBlock(hid_t memoryType, const std::vector<hsize_t>& start, const std::vector<hsize_t>& counts,
                   void* values) const;
    /// Gives all values to an empty dataset of the same type, shape and settings.
    bool copyTo(hid_t target) const;
    /// Ask before any other read.
    bool areChunksSound() const { return stored_->chunks.areSound(); }

private:
    /// Why the data can't be had from this file; empty when they can.
    std::string findObstacle();
    bool isPlausible(uint64_t numBytes) const;
    bool readChunks(hid_t memoryType, const std::vector<hsize_t>& start, const std::vector<hsize_t>& counts,
                    std::span<const uint64_t> order, void* values, UnpackedChunk& chunk) const;

    QuietHdf5 quiet_;
    const FileSettings* settings_;
    std::shared_ptr<StoredDataset> stored_;
};

} // namespace zel::container
