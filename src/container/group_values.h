#pragma once

#include <concepts>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/image.h"
#include "base/text.h"
#include "container/dataset_types.h"
#include "container/file_settings.h"
#include "container/hdf5_objects.h"
#include "container/hdf5_turns.h"

namespace zel::container {

/// HDF5's type of a number in memory.
template <class T>
hid_t nativeType()
{
    static_assert(std::is_arithmetic_v<T> && !std::same_as<T, bool>);
    if constexpr (std::floating_point<T>)
        return sizeof(T) == 4 ? H5T_NATIVE_FLOAT : H5T_NATIVE_DOUBLE;
    else if constexpr (sizeof(T) == 1)
        return std::is_signed_v<T> ? H5T_NATIVE_INT8 : H5T_NATIVE_UINT8;
    else if constexpr (sizeof(T) == 2)
        return std::is_signed_v<T> ? H5T_NATIVE_INT16 : H5T_NATIVE_UINT16;
    else if constexpr (sizeof(T) == 4)
        return std::is_signed_v<T> ? H5T_NATIVE_INT32 : H5T_NATIVE_UINT32;
    else
        return std::is_signed_v<T> ? H5T_NATIVE_INT64 : H5T_NATIVE_UINT64;
}

/// A group of an open file and the typed values that its datasets and attributes hold. Nothing is kept in
/// memory: each call reads or writes the file. ZelBaseNode derives from it, and that is how every node
/// answers these calls.
///
/// A dataset is absent when its name is empty or leads to no dataset of this file. Reads answer false for an
/// absent dataset and for one of another shape or type. One that takes its data from other files, or claims
/// more than this file can hold, has its name listed, but no extents, no type and no values, and a warning
/// tells why: memory for the extents of a dataset can be allocated without further checks. An object whose
/// header HDF5 can't read throws std::runtime_error "HDF5 call failed".
///
/// Writes answer whether the data are in the file. A failure is logged and leaves the file's data as they
/// were; on a read-only file that is a warning.
class GroupValues
{
public:
    GroupValues() = default;
    GroupValues(Hdf5Handle group, const FileSettings& settings)
        : group_(std::move(group)), settings_(&settings)
    {
    }

    hid_t group() const { return group_; }
    /// Whether the file may be changed. When it may not, that is logged: whoever asks is about to write.
    bool mayWrite() const;
    /// How often somebody was about to write to this group.
    uint64_t numWrites() const { return numWrites_; }
    /// The same for what makes the file grow, so the disk needs room for it. `name` is for the record.
    bool mayGrow(const std::string& name, uint64_t numBytes = 0);

    /// More than all datasets of an honest file have together, so that links can't ask for any amount.
    uint64_t getMostValuesInFile() const;
    bool hasDataset(const std::string& name) const;
    /// In the bytes' order.
    std::vector<std::string> listDatasetNames() const;
    /// The groups and datasets of this file to which soft links of the group lead.
    std::vector<ObjectInfo::Id> listSoftlyLinked() const;
    /// 1 for a scalar, 0 when absent.
    uint64_t getDatasetNumElements(const std::string& name) const;
    /// A scalar counts as one dimension of extent 1; 0 when absent.
    int getDatasetRank(const std::string& name) const;
    /// Fills `extents`, slowest first, when the dataset has that many dimensions; whether it has.
    bool getDatasetExtents(const std::string& name, std::span<uint64_t> extents) const;
    /// Throws std::runtime_error "Unknown scalar type" for what DatasetScalarType doesn't name. Half data
    /// count as what they are stored as unless `allowHalf`.
    DatasetScalarType getDatasetScalarType(const std::string& name, bool allowHalf,
                                           bool* isUtf8 = nullptr) const;
    DatasetDataType getDatasetDataType(const std::string& name) const;

    // Whole datasets of exactly `count` values, read straight into the caller's memory. HDF5 converts between
    // number types; the float, half and int readers also convert from and to 16-bit floats.
    bool readDataset(const std::string& name, void* values, uint64_t count, hid_t memoryType) const;
    template <class T>
    bool readDataset(const std::string& name, T* values, uint64_t count) const
    {
        const QuietHdf5 quiet; // the type is a call of HDF5, too
        return readDataset(name, values, count, nativeType<T>());
    }
    /// The axes of an array may get another `order` in memory, slowest first.
    bool readFloatDataset(const std::string& name, float* values, uint64_t count,
                          std::span<const uint64_t> order = {}) const;
    bool readHalfDataset(const std::string& name, base::half* values, uint64_t count) const;
    bool readIntDataset(const std::string& name, int32_t* values, uint64_t count) const;
    /// The block that starts at `offsets` and spans `counts`, packed; both have one entry a dimension.
    bool readDatasetHyperslab(const std::string& name, void* values, hid_t memoryType,
                              std::span<const uint64_t> offsets, std::span<const uint64_t> counts) const;

    // One text. `text` becomes empty when there is none.
    bool readStringDataset(const std::string& name, base::EncodedString& text) const;
    bool readWideStringDataset(const std::string& name, std::wstring& text) const;
    bool readLatin1StringDataset(const std::string& name, std::string& text) const;
    bool readUtf8StringDataset(const std::string& name, std::string& text) const;
    std::wstring readWideStringDatasetOr(const std::string& name, std::wstring_view otherwise) const;

    struct StringList
    {
        std::vector<std::string> strings;
        bool isUtf8 = false;
    };
    bool readStringListDatasetEx(const std::string& name, StringList& list) const;
    bool readStringListDataset(const std::string& name, std::vector<std::string>& strings) const;
    /// All texts of the group's datasets and of attributes, for whoever looks for paths. None when something
    /// here may lead to objects in another way, such as by references.
    std::optional<std::vector<std::string>> listTexts() const;

    /// Units of 100 ns since 1970, UTC.
    bool readTimestampDataset(const std::string& name, int64_t& ticks) const;

    /// A table's columns by name; all of them when `wantedColumns` is empty.
    bool readCompoundDataset(const std::string& name, TableColumns& columns,
                             std::span<const std::string> wantedColumns = {}) const;

    bool removeDataset(const std::string& name);
    /// Numbers of `memoryType`, a scalar when there are no `extents`. A dataset of the same type and shape is
    /// written in place and keeps its tags, unless other groups have it too; any other of that name is
    /// replaced. Null `values` leave the values unset, or as they are.
    bool writeDataset(const std::string& name, const void* values, hid_t memoryType,
                      std::span<const uint64_t> extents = {});
    template <class T>
    requires std::is_arithmetic_v<T>
    bool writeDataset(const std::string& name, const T* values, std::span<const uint64_t> extents = {})
    {
        const QuietHdf5 quiet;
        return writeDataset(name, values, nativeType<T>(), extents);
    }
    bool writeHalfDataset(const std::string& name, const base::half* values,
                          std::span<const uint64_t> extents = {});
    bool writeBooleanDataset(const std::string& name, bool value);
    bool writeInt32Triple(const std::string& name, std::span<const int32_t, 3> values);
    bool writeStringDataset(const std::string& name, const base::EncodedString& text);
    /// An empty list removes the dataset.
    bool writeEncodedStringList(const std::string& name, const StringList& list);
    bool writeStringList(const std::string& name, std::span<const std::string> strings);
    bool writeWideStringList(const std::string& name, std::span<const std::wstring> texts);

    /// Tags the dataset, or removes its tag for an empty `type`.
    bool setDatasetDataType(const std::string& name, DatasetDataType type);
    void clearDatasetDataType(const std::string& name) { setDatasetDataType(name, {}); }
    /// Marks a node's small parameters, as their other readers expect it.
    bool writeDatasetFlags(const std::string& name);

    // Attributes of the group itself; one of that name is replaced.
    bool writeInt32Attribute(const std::string& name, int32_t value);
    bool writeStringAttribute(const std::string& name, const base::EncodedString& text);

protected:
    /// The second step of writing a dataset of a logical type.
    bool tagWritten(bool written, const std::string& name, DatasetDataType type);

    Hdf5Handle group_;
    const FileSettings* settings_ = nullptr;

private:
    mutable uint64_t numWrites_ = 0;

    bool isDataset(const Link& link) const;
    /// Writes a new dataset aside and then puts it in the place of the old one.
    bool replaceDataset(const std::string& name, hid_t type, hid_t space, hid_t creation, const void* values);
};

} // namespace zel::container
