/*
 * Answers what datasets a group has and reads their numbers and tables into the caller's memory.
 * The readers open the dataset by name on each call, compare its size or shape with what is asked
 * for and only then read, so nothing is carried from one call to the next. Data stored as the bits
 * of 16-bit floats are fetched as 16-bit integers and converted here, while HDF5 converts the
 * other number types. Tables are read as packed rows and then split into columns.
 */
#include <algorithm>
#include <cstring>
#include <limits>
#include <stdexcept>

#include "base/half_conversion.h"
#include "container/group_values.h"
#include "container/hdf5_objects.h"
#include "container/hdf5_turns.h"
#include "container/open_dataset.h"

namespace zel::container {
namespace {

// An absent dataset fails even for a `count` of 0, which its number of elements alone would match.
bool holds(const OpenDataset& dataset, uint64_t count)
{
    return dataset && dataset.numElements() == count;
}

/// Infinity and NaN become what HDF5 makes of them in float data.
int32_t truncate(base::half value)
{
    constexpr auto kLimits = std::numeric_limits<int32_t>();
    if (value.isInfinity())
        return value.isNegative() ? kLimits.min() : kLimits.max();
    // The fraction is cut off, so -2.75 becomes -2. A finite half is at most 65504 in size and
    // always fits.
    return value.isNan() ? 0 : static_cast<int32_t>(value);
}

/// A column of `count` values of the native number `type`; none when that isn't a number.
template <size_t... i>
std::optional<TableColumn> makeColumn(hid_t type, uint64_t count, std::index_sequence<i...>)
{
    // The position in this table selects the alternative of TableColumn, so both must keep the
    // same order. The assertion below compares only their lengths.
    const hid_t types[] = {H5T_NATIVE_FLOAT,  H5T_NATIVE_DOUBLE, H5T_NATIVE_SCHAR, H5T_NATIVE_SHORT,
                           H5T_NATIVE_INT,    H5T_NATIVE_LONG,   H5T_NATIVE_LLONG, H5T_NATIVE_UCHAR,
                           H5T_NATIVE_USHORT, H5T_NATIVE_UINT,   H5T_NATIVE_ULONG, H5T_NATIVE_ULLONG};
    static_assert(std::size(types) == sizeof...(i));
    std::optional<TableColumn> column;
    // The fold stops at the first equal type. Where long and long long both have 64 bits, such a
    // column therefore becomes one of long. A failed comparison is negative and counts as unequal.
    static_cast<void>(
        ((H5Tequal(type, types[i]) > 0 && (column.emplace(std::in_place_index<i>, count), true)) || ...));
    return column;
}

std::string memberName(hid_t compoundType, int index)
{
    // HDF5 allocates the name, so it has to be given back to HDF5 once it is copied.
    char* text = H5Tget_member_name(compoundType, index);
    std::string name(text ? text : "");
    H5free_memory(text);
    return name;
}

} // namespace

uint64_t GroupValues::getMostValuesInFile() const
{
    return mostValuesInFile(group_);
}

bool GroupValues::hasDataset(const std::string& name) const
{
    return isDataset({name});
}

bool GroupValues::isDataset(const Link& link) const
{
    // A default-made object has no settings and therefore no datasets. What counts is the object
    // that the link leads to, so a link to a group is no dataset.
    const auto object = settings_ ? findObject(group_, link, settings_->linkAccess) : std::nullopt;
    return object && object->type == H5O_TYPE_DATASET;
}

std::vector<std::string> GroupValues::listDatasetNames() const
{
    const QuietHdf5 quiet;
    std::vector<std::string> names;
    for (Link& link : listLinks(group_))
        if (isDataset(link))
            names.push_back(std::move(link.name));
    return names;
}

std::vector<ObjectInfo::Id> GroupValues::listSoftlyLinked() const
{
    const QuietHdf5 quiet;
    std::vector<ObjectInfo::Id> objects;
    // Soft links whose object isn't found are left out. An object that two soft links lead to is
    // listed twice.
    for (const Link& link : listLinks(group_))
        if (const auto object =
                link.type == H5L_TYPE_SOFT ? findObject(group_, link, settings_->linkAccess) : std::nullopt)
            objects.push_back(object->id);
    return objects;
}

uint64_t GroupValues::getDatasetNumElements(const std::string& name) const
{
    return OpenDataset(group_, name, settings_).numElements();
}

int GroupValues::getDatasetRank(const std::string& name) const
{
    const OpenDataset dataset(group_, name, settings_);
    // Extents are empty for a scalar and for an absent dataset alike. The number of elements, 1 or
    // 0, tells them apart, and the comparison itself serves as the rank.
    return dataset.extents().empty() ? dataset.numElements() == 1
                                     : static_cast<int>(dataset.extents().size());
}

bool GroupValues::getDatasetExtents(const std::string& name, std::span<uint64_t> extents) const
{
    const OpenDataset dataset(group_, name, settings_);
    if (!dataset || extents.empty())
        return false;
    const std::vector<hsize_t> stored =
        dataset.extents().empty() ? std::vector<hsize_t>{dataset.numElements()} : dataset.extents();
    // With another number of dimensions, such as a span of 3 for a 4 x 5 dataset, the caller's
    // extents stay untouched.
    if (stored.size() != extents.size())
        return false;
    std::copy(stored.begin(), stored.end(), extents.begin());
    return true;
}

DatasetScalarType GroupValues::getDatasetScalarType(const std::string& name, bool allowHalf,
                                                    bool* isUtf8) const
{
    const OpenDataset dataset(group_, name, settings_);
    const H5T_class_t type = dataset ? H5Tget_class(dataset.type()) : H5T_NO_CLASS;
    // This is set ahead of the switch, so the caller gets an answer even when the type is None or
    // the switch throws.
    if (isUtf8)
        *isUtf8 = type == H5T_STRING && H5Tget_cset(dataset.type()) == H5T_CSET_UTF8;
    switch (type) {
    case H5T_INTEGER:
        // The Boolean tag counts on integers only, whereas Half is looked for on integers and
        // floats, hence the fallthrough.
        if (dataset.dataType() == DatasetDataType::Boolean)
            return DatasetScalarType::Boolean;
        [[fallthrough]];
    case H5T_FLOAT:
        if (allowHalf && dataset.dataType() == DatasetDataType::Half)
            return DatasetScalarType::Half;
        return type == H5T_FLOAT ? DatasetScalarType::Float : DatasetScalarType::Integer;
    case H5T_STRING:
        return DatasetScalarType::String;
    case H5T_COMPOUND:
        return DatasetScalarType::Compound;
    default:
        // An absent dataset also ends up here, as H5T_NO_CLASS, and must not throw.
        if (dataset)
            throw std::runtime_error("Unknown scalar type");
        return DatasetScalarType::None;
    }
}

DatasetDataType GroupValues::getDatasetDataType(const std::string& name) const
{
    const QuietHdf5 quiet;
    const Hdf5Handle dataset = openDataset(group_, name, settings_);
    return dataset ? readDataType(dataset, *settings_) : DatasetDataType();
}

bool GroupValues::readDataset(const std::string& name, void* values, uint64_t count, hid_t memoryType) const
{
    const OpenDataset dataset(group_, name, settings_);
    return holds(dataset, count) && dataset.read(memoryType, values);
}

bool GroupValues::readFloatDataset(const std::string& name, float* values, uint64_t count,
                                   std::span<const uint64_t> order) const
{
    const OpenDataset dataset(group_, name, settings_);
    if (!holds(dataset, count))
        return false;
    if (!dataset.holdsHalfBits())
        return dataset.read(H5T_NATIVE_FLOAT, values, order);
    // The halves are read into the end of the caller's own buffer, which saves a second one. With
    // 4 values they take bytes 8 to 15 of 16, and writing float 2 to bytes 8 to 11 destroys only
    // halves 0 and 1. The conversion therefore has to run from the front.
    base::half* halves = base::halvesAtEnd(values, count);
    if (!dataset.read(H5T_NATIVE_UINT16, halves, order))
        return false;
    // The pause may begin only after the last read, since the conversion works on plain memory.
    const PauseFromHdf5 pause;
    base::convertHalfToFloat(halves, values, count);
    return true;
}

bool GroupValues::readHalfDataset(const std::string& name, base::half* values, uint64_t count) const
{
    const OpenDataset dataset(group_, name, settings_);
    if (!holds(dataset, count))
        return false;
    if (dataset.holdsHalfBits())
        return dataset.read(H5T_NATIVE_UINT16, values);
    // Other numbers take the way over float, as HDF5 is asked only for its native types here.
    // Stored doubles are thus rounded twice.
    std::vector<float> floats(count);
    if (!dataset.read(H5T_NATIVE_FLOAT, floats.data()))
        return false;
    const PauseFromHdf5 pause;
    base::convertFloatToHalf(floats.data(), values, count);
    return true;
}

bool GroupValues::readIntDataset(const std::string& name, int32_t* values, uint64_t count) const
{
    const OpenDataset dataset(group_, name, settings_);
    if (!holds(dataset, count))
        return false;
    if (!dataset.holdsHalfBits())
        return dataset.read(H5T_NATIVE_INT32, values);
    // Read directly as integers, the halves would yield their bit patterns: 1.0 would arrive as
    // 15360.
    std::vector<base::half> halves(count);
    if (!dataset.read(H5T_NATIVE_UINT16, halves.data()))
        return false;
    std::transform(halves.begin(), halves.end(), values, truncate);
    return true;
}

bool GroupValues::readDatasetHyperslab(const std::string& name, void* values, hid_t memoryType,
                                       std::span<const uint64_t> offsets,
                                       std::span<const uint64_t> counts) const
{
    return OpenDataset(group_, name, settings_)
        .readBlock(memoryType, {offsets.begin(), offsets.end()}, {counts.begin(), counts.end()}, values);
}

bool GroupValues::readCompoundDataset(const std::string& name, TableColumns& columns,
                                      std::span<const std::string> wantedColumns) const
{
    // Cleared first, so a failed read leaves no columns of an earlier table behind.
    columns.clear();
    const OpenDataset dataset(group_, name, settings_);
    // The extents are tested before the type is used. They are empty for an absent dataset and for
    // a single scalar row, so both are refused.
    if (dataset.extents().size() != 1 || H5Tget_class(dataset.type()) != H5T_COMPOUND)
        return false;

    // Rows are read packed and in native numbers, whatever their stored form.
    struct Member
    {
        std::string name;
        size_t offset;
        Hdf5Handle type;
        TableColumn values;
    };
    std::vector<Member> members;
    size_t rowSize = 0;
    for (int i = 0; i < H5Tget_nmembers(dataset.type()); ++i) {
        std::string member = memberName(dataset.type(), i);
        // Skipped members may be of any type. A wanted name that the table lacks is no error as
        // long as another one matches.
        if (!wantedColumns.empty() && std::ranges::find(wantedColumns, member) == wantedColumns.end())
            continue;
        const Hdf5Handle stored(H5Tget_member_type(dataset.type(), i));
        // HDF5 1.10 reads members of a damaged type where their offsets say, even outside the row.
        if (H5Tget_member_offset(dataset.type(), i) + H5Tget_size(stored) > H5Tget_size(dataset.type()))
            return false;
        Hdf5Handle type(H5Tget_native_type(stored, H5T_DIR_ASCEND));
        auto column = makeColumn(type, dataset.numElements(),
                                 std::make_index_sequence<std::variant_size_v<TableColumn>>());
        // One chosen column that isn't a number makes the whole read fail.
        if (!column)
            return false;
        // The row size so far is the offset of the new member: a double, an int and a float get 0,
        // 8 and 12, and the row ends at 16.
        members.push_back({std::move(member), rowSize, std::move(type), std::move(*column)});
        rowSize += H5Tget_size(members.back().type);
    }
    if (members.empty())
        return false;

    // HDF5 matches the members of two compound types by name, so this smaller type makes it pick
    // out and convert just the chosen columns.
    const Hdf5Handle row(H5Tcreate(H5T_COMPOUND, rowSize));
    for (const Member& member : members)
        H5Tinsert(row, member.name.c_str(), member.offset, member.type);
    std::vector<std::byte> rows(dataset.numElements() * rowSize);
    if (!dataset.read(row, rows.data()))
        return false;
    for (Member& member : members) {
        // `from` starts at the member in the first row and moves on by whole rows. Packed rows may
        // leave a value unaligned, such as a float at offset 1 behind an 8-bit number, so it is
        // copied bytewise.
        std::visit(
            [from = rows.data() + member.offset, rowSize](auto& values) mutable {
                for (auto& value : values) {
                    std::memcpy(&value, from, sizeof value);
                    from += rowSize;
                }
            },
            member.values);
        columns.emplace(std::move(member.name), std::move(member.values));
    }
    return true;
}

} // namespace zel::container
