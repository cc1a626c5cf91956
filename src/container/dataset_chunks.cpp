#include "container/dataset_chunks.h"

#include <algorithm>
#include <memory>

#include <zlib.h>

namespace zel::container {
namespace {

std::unique_ptr<char[]> allocate(size_t size)
{
    return std::make_unique_for_overwrite<char[]>(size);
}

/// Undoes the shuffle filter, which stores first the first bytes of all elements, then the second ones, and
/// so on.
template <size_t elementSize>
void unshuffle(const char* planes, size_t count, char* values)
{
    for (size_t i = 0; i < count; ++i)
        for (size_t byte = 0; byte < elementSize; ++byte)
            values[i * elementSize + byte] = planes[byte * count + i];
}

void unshuffle(const char* planes, size_t count, size_t elementSize, char* values)
{
    switch (elementSize) {
    case 2:
        return unshuffle<2>(planes, count, values);
    case 4:
        return unshuffle<4>(planes, count, values);
    case 8:
        return unshuffle<8>(planes, count, values);
    default:
        for (size_t i = 0; i < count; ++i)
            for (size_t byte = 0; byte < elementSize; ++byte)
                values[i * elementSize + byte] = planes[byte * count + i];
    }
}

} // namespace

DatasetChunks::DatasetChunks(hid_t dataset, hid_t creation, const std::vector<hsize_t>& extents,
                             size_t elementSize, uint64_t fileSize)
    : dataset_(dataset), extents_(extents), chunk_(extents.size()), elementSize_(elementSize),
      fileSize_(fileSize), count_(1), chunkBytes_(elementSize)
{
    isPackingKnown_ = H5Pget_chunk(creation, static_cast<int>(chunk_.size()), chunk_.data()) >= 0;
    for (size_t i = 0; i < extents.size() && isPackingKnown_; ++i) {
        isPackingKnown_ = chunk_[i] != 0 && !__builtin_mul_overflow(chunkBytes_, chunk_[i], &chunkBytes_);
        count_ *= isPackingKnown_ ? (extents[i] - 1) / chunk_[i] + 1 : 1;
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
            isPackingKnown_ = false;
    }
}

bool DatasetChunks::find(const std::vector<hsize_t>& offset, Stored& stored) const
{
    uint32_t skippedFilters = 0;
    if (H5Dget_chunk_info_by_coord(dataset_, offset.data(), &skippedFilters, &stored.address, &stored.size) <
        0)
        return false;
    stored.isDeflated = (deflate_ & ~skippedFilters) != 0;
    stored.isShuffled = (shuffle_ & ~skippedFilters) != 0;
    return stored.address == HADDR_UNDEF || stored.size == chunkBytes_ ||
           (stored.isDeflated && stored.size <= fileSize_ && chunkBytes_ / kBestCompression <= stored.size);
}

bool DatasetChunks::unpack(const std::vector<hsize_t>& offset, const Stored& stored, char* values) const
{
    std::unique_ptr<char[]> data = allocate(stored.size);
    uint32_t skippedFilters = 0;
    if (H5Dread_chunk(dataset_, H5P_DEFAULT, offset.data(), &skippedFilters, data.get()) < 0)
        return false;
    if (stored.isDeflated) {
        std::unique_ptr<char[]> inflated = allocate(chunkBytes_);
        uLongf size = chunkBytes_;
        if (uncompress(reinterpret_cast<Bytef*>(inflated.get()), &size,
                       reinterpret_cast<const Bytef*>(data.get()), stored.size) != Z_OK ||
            size != chunkBytes_)
            return false;
        data = std::move(inflated);
    }
    if (stored.isShuffled)
        unshuffle(data.get(), chunkBytes_ / elementSize_, elementSize_, values);
    else
        std::copy_n(data.get(), chunkBytes_, values);
    return true;
}

bool DatasetChunks::readOnlyChunk(char* values) const
{
    const std::vector<hsize_t> origin(extents_.size());
    Stored stored;
    return !extents_.empty() && chunk_ == extents_ && find(origin, stored) && stored.address != HADDR_UNDEF &&
           unpack(origin, stored, values);
}

bool DatasetChunks::areSound() const
{
    std::unique_ptr<char[]> unused;
    std::vector<hsize_t> offset(extents_.size());
    for (uint64_t i = 0; i < count_; ++i) {
        Stored stored;
        if (!find(offset, stored))
            return false;
        if (stored.address != HADDR_UNDEF && stored.isDeflated) {
            unused = unused ? std::move(unused) : allocate(chunkBytes_);
            if (!unpack(offset, stored, unused.get()))
                return false;
        }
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
