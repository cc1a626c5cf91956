#include "container/dataset_chunks.h"

#include <algorithm>
#include <memory>
#include <type_traits>

#include <zlib.h>

namespace zel::container {
namespace {

std::unique_ptr<char[]> allocate(size_t size)
{
    return std::make_unique_for_overwrite<char[]>(size);
}

/// Undoes the shuffle filter, which stores first the first bytes of all elements, then the second ones, and
/// so on.
void unshuffle(const char* planes, size_t count, size_t elementSize, char* values)
{
    const auto interleave = [=](auto elementSize) {
        for (size_t i = 0; i < count; ++i)
            for (size_t byte = 0; byte < elementSize; ++byte)
                values[i * elementSize + byte] = planes[byte * count + i];
    };
    switch (elementSize) { // the compiler vectorises what has a constant size
    case 2:
        return interleave(std::integral_constant<size_t, 2>());
    case 4:
        return interleave(std::integral_constant<size_t, 4>());
    case 8:
        return interleave(std::integral_constant<size_t, 8>());
    default:
        return interleave(elementSize);
    }
}

} // namespace

DatasetChunks::DatasetChunks(hid_t dataset, const std::vector<hsize_t>& extents, size_t elementSize,
                             uint64_t fileSize)
    : dataset_(dataset), extents_(extents), chunk_(extents.size()), elementSize_(elementSize),
      fileSize_(fileSize), count_(1), chunkBytes_(elementSize)
{
    const Hdf5Handle creation(H5Dget_create_plist(dataset));
    // HDF5 1.10 never finishes reading chunks of more dimensions than their array has.
    const int rank = static_cast<int>(chunk_.size());
    isReadable_ = H5Pget_chunk(creation, rank, chunk_.data()) == rank;
    for (size_t i = 0; i < extents.size() && isReadable_; ++i) {
        isReadable_ = chunk_[i] != 0 && !__builtin_mul_overflow(chunkBytes_, chunk_[i], &chunkBytes_);
        count_ *= isReadable_ ? (extents[i] - 1) / chunk_[i] + 1 : 1;
    }
    const int numFilters = H5Pget_nfilters(creation);
    for (int i = 0; i < numFilters; ++i) {
        unsigned flags = 0, value = 0, config = 0;
        size_t numValues = 1;
        const H5Z_filter_t filter =
            H5Pget_filter2(creation, i, &flags, &numValues, &value, 0, nullptr, &config);
        if (filter == H5Z_FILTER_SHUFFLE && i == 0 && value == elementSize)
            shuffle_ = 1u << i;
        else if (filter == H5Z_FILTER_DEFLATE && i == numFilters - 1)
            deflate_ = 1u << i;
        else
            isReadable_ = false;
    }
    // Looking for one that isn't packed takes HDF5 the longer the more there are.
    isReadable_ &= isPacked() || count_ <= 10'000;
}

bool DatasetChunks::unpack(const std::vector<hsize_t>& offset, hsize_t storedSize, char* values) const
{
    if (storedSize > fileSize_ || storedSize < chunkBytes_ / kBestCompression)
        return false;
    std::unique_ptr<char[]> data = allocate(storedSize);
    uint32_t skippedFilters = 0;
    if (H5Dread_chunk(dataset_, H5P_DEFAULT, offset.data(), &skippedFilters, data.get()) < 0)
        return false;
    if (deflate_ & ~skippedFilters) {
        std::unique_ptr<char[]> inflated = allocate(chunkBytes_);
        uLongf size = chunkBytes_;
        if (uncompress(reinterpret_cast<Bytef*>(inflated.get()), &size,
                       reinterpret_cast<const Bytef*>(data.get()), storedSize) != Z_OK)
            return false;
        data = std::move(inflated);
        storedSize = size;
    }
    if (storedSize != chunkBytes_)
        return false;
    if (values && (shuffle_ & ~skippedFilters))
        unshuffle(data.get(), chunkBytes_ / elementSize_, elementSize_, values);
    else if (values)
        std::copy_n(data.get(), chunkBytes_, values);
    return true;
}

bool DatasetChunks::readOnlyChunk(char* values) const
{
    const std::vector<hsize_t> origin(extents_.size());
    hsize_t storedSize = 0;
    return isPacked() && chunk_ == extents_ &&
           H5Dget_chunk_storage_size(dataset_, origin.data(), &storedSize) >= 0 &&
           unpack(origin, storedSize, values);
}

bool DatasetChunks::isSound(const std::vector<hsize_t>& offset) const
{
    hsize_t storedSize = 0;
    if (isPacked()) {
        if (H5Dget_chunk_storage_size(dataset_, offset.data(), &storedSize) < 0)
            return true; // never written
        if (storedSize != 0)
            return unpack(offset, storedSize, nullptr);
    }
    // That call is the faster one, but gives 0 while the dataset has no chunk at all, and for chunks that
    // aren't packed the size that they should have.
    uint32_t skippedFilters = 0;
    haddr_t address = HADDR_UNDEF;
    return H5Dget_chunk_info_by_coord(dataset_, offset.data(), &skippedFilters, &address, &storedSize) >= 0 &&
           (address == HADDR_UNDEF || storedSize == chunkBytes_);
}

bool DatasetChunks::areSound() const
{
    std::vector<hsize_t> offset(extents_.size());
    for (uint64_t i = 0; i < count_; ++i) {
        if (!isSound(offset))
            return false;
        for (size_t d = offset.size(); d-- > 0;) {
            offset[d] += chunk_[d];
            if (offset[d] < extents_[d])
                break;
            offset[d] = 0;
        }
    }
    return true;
}

} // namespace zel::container
