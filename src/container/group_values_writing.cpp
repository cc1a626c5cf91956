/*
 * Writes datasets and attributes of one group so that a refused new dataset leaves the old one in
 * place. Every write first passes mayWrite, mostly through mayGrow, which also asks whether the
 * disk has room. Data of unchanged shape and type go into the present dataset; other data go into
 * an unnamed one that gets its name only once it is filled. Half, boolean and triple values then
 * get or lose a type tag through tagWritten. Refusals are logged and come back as false.
 */
#include <algorithm>
#include <limits>
#include <numeric>

#include "base/logging.h"
#include "container/attribute_values.h"
#include "container/chunk_writing.h"
#include "container/file_driver.h"
#include "container/group_values.h"
#include "container/hdf5_objects.h"
#include "container/hdf5_turns.h"
#include "container/open_dataset.h"
#include "container/stored_text.h"

namespace zel::container {
namespace {

// The constant result lets a call stand as the last operand of an `||` chain, where it runs only
// after the steps before it were refused.
bool failed(const std::string& name, const char* reason)
{
    const PauseFromHdf5 pause;
    ZEL_LOG(base::zelLogger, Error, "\"" << name << "\" can't be written: " << reason);
    return false;
}

/// A chunk of the whole extents, or of as many of the slowest as HDF5's limit of 4 GiB allows.
std::vector<hsize_t> chunkExtents(std::vector<hsize_t> extents, uint64_t elementSize)
{
    // The product starts with the element's size, so it counts bytes. For {4096, 2048, 1024}
    // elements of 4 bytes it is 2^35.
    const auto isTooLarge = [&] {
        return std::accumulate(extents.begin(), extents.end(), elementSize, std::multiplies()) >> 32 != 0;
    };
    // Halving starts at the slowest extent and goes on to the next only when this one is down to
    // 1. The example above ends as {256, 2048, 1024}, which is 2^31 bytes; 512 would give exactly
    // 2^32, one byte too many. Rounding up keeps an extent from reaching 0.
    for (hsize_t& extent : extents)
        while (extent > 1 && isTooLarge())
            extent = (extent + 1) / 2;
    return extents;
}

Hdf5Handle compactLayout()
{
    Hdf5Handle creation(H5Pcreate(H5P_DATASET_CREATE));
    H5Pset_layout(creation, H5D_COMPACT);
    return creation;
}

Hdf5Handle largeLayout(const FileSettings& settings, const std::vector<hsize_t>& extents,
                       uint64_t elementSize)
{
    Hdf5Handle creation(H5Pcopy(settings.datasetCreation));
    // HDF5 filters work on chunks only, so compression needs the chunked layout. Without it the
    // copied list stays as the settings have it.
    if (settings.deflateLevel() != 0) {
        const std::vector<hsize_t> chunk = chunkExtents(extents, elementSize);
        H5Pset_chunk(creation, static_cast<int>(chunk.size()), chunk.data());
        H5Pset_fill_time(creation, H5D_FILL_TIME_ALLOC);
    }
    return creation;
}

/// Packed data may wait in memory until the dataset is closed, which wouldn't tell that they can't be
/// written.
bool writeValues(hid_t dataset, hid_t type, const void* values, const FileSettings& settings)
{
    // The layout is asked from the dataset itself, since a present one may have been created with
    // other settings than today's.
    const Hdf5Handle creation(H5Dget_create_plist(dataset));
    return writeOnlyChunk(dataset, creation, values) ||
           (H5Dwrite(dataset, type, H5S_ALL, H5S_ALL, settings.textTransfer, values) >= 0 &&
            (H5Pget_layout(creation) != H5D_CHUNKED || H5Dflush(dataset) >= 0));
}

} // namespace

bool GroupValues::mayWrite() const
{
    const bool writable = settings_ && !settings_->readOnly;
    if (!writable) {
        const PauseFromHdf5 pause;
        ZEL_LOG(base::zelLogger, Warning, "File is read-only. No data written or removed.");
        return false;
    }
    if (!claimChanges(group_)) {
        const PauseFromHdf5 pause;
        ZEL_LOG(base::zelLogger, Error,
                "The file was opened before a fork, and another process uses it since. "
                "No data written or removed.");
        return false;
    }
    // Both counters count permissions, not finished writes: writeHalfDataset raises them twice, in
    // writeDataset and again in setDatasetDataType.
    ++settings_->numWrites;
    ++numWrites_;
    return true;
}

// HDF5 has some of what was written in its cache, which needs room too.
bool GroupValues::mayGrow(const std::string& name, uint64_t numBytes)
{
    if (!mayWrite())
        return false;
    const QuietHdf5 quiet; // a removed node has no group
    const Hdf5Handle file(H5Iget_file_id(group_));
    size_t waiting = 0;
    H5Fget_mdc_size(file, nullptr, nullptr, &waiting, nullptr);
    const uint64_t reserved = file ? reservedRoom(file) : 0;
    const uint64_t needed = reserved > 0 ? 0 : waiting + kSpareRoom; // whoever reserves room counts both
    std::error_code unknown;
    const uint64_t room = std::filesystem::space(settings_->path, unknown).available + reserved;
    // When the free space can't be found out, the write may go on. Comparing `needed` with `room`
    // first keeps the unsigned subtraction from wrapping to a huge number.
    return unknown || (needed <= room && numBytes <= room - needed) ||
           failed(name, "the disk has no room for it");
}

// A name that has no dataset counts as success, but only in a file that may be changed. Removal
// asks for no room on the disk.
bool GroupValues::removeDataset(const std::string& name)
{
    const QuietHdf5 quiet;
    return mayWrite() &&
           (!hasDataset(name) || removeLink(group_, name) || failed(name, "HDF5 keeps the old one"));
}

bool GroupValues::replaceDataset(const std::string& name, hid_t type, hid_t space, hid_t creation,
                                 const void* values)
{
    // Until linkObject names it, the dataset is anonymous, so a failure up to there leaves the old
    // one under its name. Null `values` leave the new one unwritten.
    const Hdf5Handle dataset(H5Dcreate_anon(group_, type, space, creation, H5P_DEFAULT));
    if (!dataset || (values && !writeValues(dataset, type, values, *settings_)))
        return failed(name, "HDF5 refuses the data");
    return linkObject(group_, name, dataset, hasDataset(name)) || failed(name, "HDF5 refuses the name");
}

bool GroupValues::writeDataset(const std::string& name, const void* values, hid_t memoryType,
                               std::span<const uint64_t> extents)
{
    const QuietHdf5 quiet;
    const std::vector<hsize_t> shape(extents.begin(), extents.end());
    const uint64_t elementSize = H5Tget_size(memoryType);
    uint64_t numBytes = elementSize;
    // An overflow sticks at the maximum, which mayGrow then finds larger than the room: 4 bytes
    // times 2^40 times 2^30 would be 2^72. A later extent of 0 still makes it 0, as the dataset is
    // empty.
    for (const uint64_t extent : extents)
        if (__builtin_mul_overflow(numBytes, extent, &numBytes))
            numBytes = std::numeric_limits<uint64_t>::max();
    if (!mayGrow(name, numBytes))
        return false;

    // H5Tequal is negative on errors, so only a positive answer counts as equal. The present
    // dataset is closed again before a new one replaces it.
    if (const OpenDataset present(group_, name, settings_);
        present && present.extents() == shape && H5Tequal(present.type(), memoryType) > 0) {
        // Without values the caller asks only for a dataset of this shape and type, so the present
        // content stays.
        if (!values)
            return true;
        if (objectInfo(present.id(), ".").numLinks <= 1) // else other groups keep the old values
            return writeValues(present.id(), memoryType, values, *settings_) ||
                   failed(name, "HDF5 refuses the data");
    }

    constexpr uint64_t kCompactLimit = 30 * 1024;
    const Hdf5Handle space(shape.empty()
                               ? H5Screate(H5S_SCALAR)
                               : H5Screate_simple(static_cast<int>(shape.size()), shape.data(), nullptr));
    // For example, 100 x 70 floats take 28,000 bytes and become compact, while 100 x 80 take
    // 32,000 and get the large layout.
    const Hdf5Handle creation =
        numBytes < kCompactLimit ? compactLayout() : largeLayout(*settings_, shape, elementSize);
    return replaceDataset(name, memoryType, space, creation, values);
}

bool GroupValues::writeHalfDataset(const std::string& name, const base::half* values,
                                   std::span<const uint64_t> extents)
{
    const QuietHdf5 quiet;
    // The bits are stored as plain 16-bit integers, and only the tag tells them from such
    // integers.
    return tagWritten(writeDataset(name, values, H5T_NATIVE_UINT16, extents), name, DatasetDataType::Half);
}

bool GroupValues::writeBooleanDataset(const std::string& name, bool value)
{
    const uint8_t stored = value;
    return tagWritten(writeDataset(name, &stored), name, DatasetDataType::Boolean);
}

bool GroupValues::writeInt32Triple(const std::string& name, std::span<const int32_t, 3> values)
{
    // The empty type removes a tag of earlier values, which would outlast a write into the present
    // dataset.
    return tagWritten(writeDataset(name, values.data(), {{3}}), name, {});
}

bool GroupValues::writeStringDataset(const std::string& name, const base::EncodedString& text)
{
    const QuietHdf5 quiet;
    // The terminating null is stored too. A text of 65,530 bytes is thus the longest that becomes
    // compact.
    const size_t size = text.bytes.size() + 1;
    constexpr size_t kLargestCompact = 65'531;
    const Hdf5Handle creation =
        size <= kLargestCompact ? compactLayout() : Hdf5Handle(H5Pcreate(H5P_DATASET_CREATE));
    return mayGrow(name, size) &&
           replaceDataset(name, textType(size, text.isUtf8), Hdf5Handle(H5Screate(H5S_SCALAR)), creation,
                          text.bytes.c_str());
}

bool GroupValues::writeEncodedStringList(const std::string& name, const StringList& list)
{
    // An empty list is stored as no dataset at all.
    if (list.strings.empty())
        return removeDataset(name);
    const QuietHdf5 quiet;
    uint64_t numBytes = 0;
    // These pointers lead into `list.strings`, which must stay unchanged until replaceDataset
    // returns.
    std::vector<const char*> texts;
    for (const std::string& text : list.strings) {
        texts.push_back(text.c_str());
        numBytes += text.size() + 32; // with the reference to it
    }
    const hsize_t count = texts.size();
    return mayGrow(name, numBytes) &&
           replaceDataset(name, textType(H5T_VARIABLE, list.isUtf8),
                          Hdf5Handle(H5Screate_simple(1, &count, nullptr)), H5P_DEFAULT, texts.data());
}

bool GroupValues::writeStringList(const std::string& name, std::span<const std::string> strings)
{
    return writeEncodedStringList(name, {{strings.begin(), strings.end()}, false});
}

bool GroupValues::writeWideStringList(const std::string& name, std::span<const std::wstring> texts)
{
    StringList list;
    // `|=` doesn't short-circuit, so each text gets its entry in `list.strings` even after one was
    // found that isn't Latin-1. The transform below relies on that size.
    for (const std::wstring& text : texts)
        list.isUtf8 |= !base::isLatin1(text, list.strings.emplace_back());
    // The dataset has one text type for all its strings, so a single text outside Latin-1 turns
    // the whole list into UTF-8.
    if (list.isUtf8)
        std::transform(texts.begin(), texts.end(), list.strings.begin(), base::wideToUtf8);
    return writeEncodedStringList(name, list);
}

bool GroupValues::setDatasetDataType(const std::string& name, DatasetDataType type)
{
    const QuietHdf5 quiet;
    const Hdf5Handle dataset = mayWrite() ? openDataset(group_, name, settings_) : Hdf5Handle();
    if (!dataset)
        return false;
    // The old tag goes first, so that an empty type leaves the dataset without one.
    removeAttribute(dataset, "zel.datatype");
    if (type != DatasetDataType::Boolean)
        removeAttribute(dataset, "zel.boolean");
    return type.empty() ||
           container::writeStringAttribute(dataset, "zel.datatype",
                                           base::EncodedString::fromWide(type.orEmptyWideString()));
}

// A failed write leaves the old data, and those keep their tag. In a read-only file both steps warn.
bool GroupValues::tagWritten(bool written, const std::string& name, DatasetDataType type)
{
    // In a read-only file the result is false all the same, since setDatasetDataType asks mayWrite
    // again.
    const bool failed = !written && settings_ && !settings_->readOnly;
    return !failed && setDatasetDataType(name, type);
}

bool GroupValues::writeDatasetFlags(const std::string& name)
{
    const QuietHdf5 quiet;
    const Hdf5Handle dataset = mayWrite() ? openDataset(group_, name, settings_) : Hdf5Handle();
    return dataset && container::writeInt32Attribute(dataset, "zel.flags", 1);
}

bool GroupValues::writeInt32Attribute(const std::string& name, int32_t value)
{
    return mayGrow(name) && container::writeInt32Attribute(group_, name, value);
}

bool GroupValues::writeStringAttribute(const std::string& name, const base::EncodedString& text)
{
    // The check comes before the removal, so that a full disk doesn't cost the old value.
    if (!mayGrow(name))
        return false;
    removeAttribute(group_, name);
    return container::writeStringAttribute(group_, name, text);
}

} // namespace zel::container
