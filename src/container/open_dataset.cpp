#include "container/open_dataset.h"

#include <algorithm>
#include <functional>
#include <numeric>

#include "base/logging.h"
#include "container/attribute_values.h"
#include "container/hdf5_objects.h"
#include "container/hdf5_turns.h"
#include "container/text_heap.h"

namespace zel::container {
namespace {

/// Values that nobody wrote take no room in a file, but in memory. Accepted are as many as a texture of 4K
/// has with four channels.
constexpr uint64_t kMostNeverWritten = uint64_t{64} << 20;

/// The bytes that stand for a text of variable length: its length, and its place in a heap.
uint64_t textReferenceSize(hid_t dataset)
{
    size_t addressSize = 0;
    H5Pget_sizes(Hdf5Handle(H5Fget_create_plist(Hdf5Handle(H5Iget_file_id(dataset)))), &addressSize, nullptr);
    return 8 + addressSize;
}

/// The bytes of a dataset's value in the file. H5Tget_size counts a text of variable length as the pointer
/// that it becomes.
uint64_t storedSize(hid_t dataset, hid_t type)
{
    uint64_t size = H5Tget_size(type);
    switch (H5Tget_class(type)) {
    case H5T_STRING:
        return H5Tis_variable_str(type) > 0 ? textReferenceSize(dataset) : size;
    case H5T_ARRAY: {
        const Hdf5Handle element(H5Tget_super(type));
        return size / H5Tget_size(element) * storedSize(dataset, element);
    }
    case H5T_COMPOUND:
        for (int i = 0; i < H5Tget_nmembers(type); ++i) {
            const Hdf5Handle member(H5Tget_member_type(type, i));
            size += storedSize(dataset, member) - H5Tget_size(member);
        }
        return size;
    default:
        return size;
    }
}

/// Tells the layout from what HDF5 knows of an open dataset, external data counting as virtual ones. Its
/// creation list says the same, but making that list takes a third of the time that opening the dataset took.
H5D_layout_t findLayout(hid_t dataset)
{
    if (H5Dget_offset(dataset) != HADDR_UNDEF)
        return H5D_CONTIGUOUS;
    H5D_chunk_index_t chunkIndex{};
    if (H5Dget_chunk_index_type(dataset, &chunkIndex) >= 0)
        return H5D_CHUNKED;
    if (heapSize(dataset) != 0) // it holds the names of other files
        return H5D_VIRTUAL;
    H5D_space_status_t status{};
    H5Dget_space_status(dataset, &status);
    return status == H5D_SPACE_STATUS_ALLOCATED ? H5D_COMPACT : H5D_CONTIGUOUS; // without data yet
}

uint64_t fileSizeOf(hid_t object)
{
    const QuietHdf5 quiet;
    hsize_t size = 0;
    H5Fget_filesize(Hdf5Handle(H5Iget_file_id(object)), &size);
    return size;
}

} // namespace

uint64_t mostValuesInFile(hid_t object)
{
    return kMostNeverWritten + kBestCompression * fileSizeOf(object);
}

Hdf5Handle openDataset(hid_t group, const std::string& name, const FileSettings* settings)
{
    const QuietHdf5 quiet;
    if (!settings || name.empty() || H5Lexists(group, name.c_str(), settings->linkAccess) <= 0)
        return {};
    Hdf5Handle object(H5Oopen(group, name.c_str(), settings->linkAccess));
    if (!object)
        findObject(group, {name}, settings->linkAccess); // throws unless the link leads nowhere
    if (H5Iget_type(object) != H5I_DATASET)
        return {};
    return object;
}

DatasetDataType readDataType(hid_t dataset, const FileSettings& settings)
{
    base::EncodedString name;
    if (hasAttribute(dataset, "zel.datatype"))
        return readStringAttribute(dataset, "zel.datatype", name, settings) ? DatasetDataType(name.toWide())
                                                                            : DatasetDataType();
    return hasAttribute(dataset, "zel.boolean") ? DatasetDataType::Boolean : DatasetDataType();
}

OpenDataset::OpenDataset(hid_t group, const std::string& name, const FileSettings* settings)
    : settings_(settings)
{
    if (settings && settings->lastDataset && settings->lastDataset->group == group &&
        settings->lastDataset->name == name) {
        stored_ = settings->lastDataset;
        return;
    }
    stored_ = std::make_shared<StoredDataset>();
    stored_->dataset = openDataset(group, name, settings);
    if (!stored_->dataset)
        return;
    if (const std::string obstacle = findObstacle(); !obstacle.empty()) {
        const PauseFromHdf5 pause;
        ZEL_LOG(base::zelLogger, Warning, "Dataset \"" << name << "\" is skipped: " << obstacle);
        stored_ = std::make_shared<StoredDataset>();
    } else if (settings->readOnly) {
        stored_->group = group;
        stored_->name = name;
        settings->lastDataset = stored_;
    }
}

DatasetDataType OpenDataset::dataType() const
{
    if (!stored_->dataType)
        stored_->dataType = readDataType(stored_->dataset, *settings_);
    return *stored_->dataType;
}

std::string OpenDataset::findObstacle()
{
    auto& [group, name, dataset, space, type, extents, chunks, numElements, dataType] = *stored_;
    // Ask this first: a virtual dataset opens its sources as soon as somebody wants to know its extents.
    const H5D_layout_t layout = findLayout(dataset);
    if (layout == H5D_VIRTUAL)
        return "its data lie in other files";

    space = Hdf5Handle(H5Dget_space(dataset));
    type = Hdf5Handle(H5Dget_type(dataset));
    const int rank = H5Sget_simple_extent_ndims(space);
    if (rank < 0 || !type)
        return "its shape or type can't be read";
    extents.resize(rank);
    H5Sget_simple_extent_dims(space, extents.data(), nullptr);

    constexpr const char* kTooMuch = "it claims more data than the file can hold";
    const uint64_t elementSize = storedSize(dataset, type);
    uint64_t numBytes = elementSize;
    numElements = H5Sget_simple_extent_type(space) != H5S_NULL;
    for (const hsize_t extent : extents)
        if (__builtin_mul_overflow(numElements, extent, &numElements) ||
            __builtin_mul_overflow(numBytes, extent, &numBytes))
            return kTooMuch;
    if (numElements != 0) {
        chunks = DatasetChunks(dataset, type, extents, elementSize, layout == H5D_CHUNKED);
        if (!chunks.obstacle().empty())
            return chunks.obstacle();
        if (chunks.count() > fileSize())
            return kTooMuch;
    }
    // HDF5 would read on behind the end of a dataset's header.
    if (layout == H5D_COMPACT && numBytes > H5Dget_storage_size(dataset))
        return kTooMuch;
    return isPlausible(numBytes) ? "" : kTooMuch;
}

// Texts of variable length and the like lie elsewhere in the file, where only HDF5 finds them.
bool OpenDataset::readChunks(hid_t memoryType, const std::vector<hsize_t>& start,
                             const std::vector<hsize_t>& counts, std::span<const uint64_t> order,
                             void* values, UnpackedChunk& chunk) const
{
    return (stored_->chunks.count() != 0 || !order.empty()) &&
           H5Tget_size(stored_->type) == storedSize(stored_->dataset, stored_->type) &&
           H5Tdetect_class(stored_->type, H5T_VLEN) == 0 &&
           stored_->chunks.read(memoryType, start, counts, order, values, chunk);
}

bool OpenDataset::read(hid_t memoryType, void* values, std::span<const uint64_t> order) const
{
    UnpackedChunk chunk;
    return stored_->numElements == 0 ||
           readChunks(memoryType, std::vector<hsize_t>(stored_->extents.size()), stored_->extents, order,
                      values, chunk) ||
           (order.empty() && stored_->chunks.areSound() &&
            H5Dread(stored_->dataset, memoryType, H5S_ALL, H5S_ALL, H5P_DEFAULT, values) >= 0);
}

bool OpenDataset::readBlock(hid_t memoryType, const std::vector<hsize_t>& start,
                            const std::vector<hsize_t>& counts, void* values) const
{
    const size_t rank = stored_->extents.size();
    if (rank == 0 || start.size() != rank || counts.size() != rank ||
        H5Sselect_hyperslab(stored_->space, H5S_SELECT_SET, start.data(), nullptr, counts.data(), nullptr) <
            0 ||
        H5Sselect_valid(stored_->space) <= 0)
        return false;
    const hsize_t total = std::accumulate(counts.begin(), counts.end(), hsize_t{1}, std::multiplies());
    if (total == 0)
        return true;
    LastChunk& last = settings_->lastChunk;
    if (const ObjectInfo::Id id = objectInfo(stored_->dataset, ".").id;
        last.dataset != id || last.numWrites != settings_->numWrites) {
        last.dataset = id;
        last.numWrites = settings_->numWrites;
        last.chunk = {};
    }
    return readChunks(memoryType, start, counts, {}, values, last.chunk) ||
           (stored_->chunks.areSound() &&
            H5Dread(stored_->dataset, memoryType, Hdf5Handle(H5Screate_simple(1, &total, nullptr)),
                    stored_->space, H5P_DEFAULT, values) >= 0);
}

bool OpenDataset::copyTo(hid_t target) const
{
    H5D_space_status_t status{};
    H5Dget_space_status(id(), &status);
    if (numElements() == 0 || status == H5D_SPACE_STATUS_NOT_ALLOCATED)
        return true;
    const Hdf5Handle type(H5Tcopy(stored_->type)); // of what is in memory
    const bool areTexts = H5Tis_variable_str(type) > 0;
    if (stored_->chunks.count() != 0 && !areTexts)
        return stored_->chunks.copyTo(target);
    std::vector<char> values(numElements() * H5Tget_size(type));
    if (!areChunksSound() || (areTexts && !areTextsSound(id(), numElements(), settings())) ||
        H5Dread(id(), type, H5S_ALL, H5S_ALL, H5P_DEFAULT, values.data()) < 0)
        return false;
    const herr_t written = H5Dwrite(target, type, H5S_ALL, H5S_ALL, H5P_DEFAULT, values.data());
    if (areTexts)
        H5Dvlen_reclaim(type, space(), H5P_DEFAULT, values.data());
    return written >= 0;
}

// A few bytes can declare terabytes. For data that aren't packed HDF5 gives that claim as the stored size,
// too.
bool OpenDataset::isPlausible(uint64_t numBytes) const
{
    return (numElements() <= kMostNeverWritten && numBytes <= sizeof(float) * kMostNeverWritten) ||
           numBytes / kBestCompression <=
               std::min<uint64_t>(H5Dget_storage_size(stored_->dataset), fileSize());
}

uint64_t OpenDataset::fileSize() const
{
    return fileSizeOf(stored_->dataset);
}

bool OpenDataset::holdsHalfBits() const
{
    return H5Tget_class(stored_->type) == H5T_INTEGER && dataType() == DatasetDataType::Half;
}

} // namespace zel::container
