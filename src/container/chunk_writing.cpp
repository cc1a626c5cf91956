/*
 * Packs the values of a dataset that consists of one chunk and gives HDF5 the bytes as they are to
 * lie in the file. Shape, layout and filters are checked first, and false comes back before the
 * values are touched when they don't fit. Then shuffle and deflate run here in the order of the
 * dataset's filters, and a mask tells HDF5 whether the second one was left out.
 */
#include "container/chunk_writing.h"

#include <algorithm>
#include <memory>
#include <vector>

#include <libdeflate.h>

#include "container/hdf5_handle.h"
#include "container/hdf5_turns.h"
#include "container/stored_filters.h"

namespace zel::container {
namespace {

/// Puts the first bytes of all values first, then the second ones, and so on.
void shuffle(const char* values, uint64_t numValues, uint64_t elementSize, char* shuffled)
{
    // With 3 values of 4 bytes, byte 1 of value 2 moves from 2 * 4 + 1 = 9 to 1 * 3 + 2 = 5.
    for (uint64_t byte = 0; byte < elementSize; ++byte)
        for (uint64_t i = 0; i < numValues; ++i)
            shuffled[byte * numValues + i] = values[i * elementSize + byte];
}

/// The size that the bytes have then; 0 when that is no less than before.
uint64_t deflate(const char* bytes, uint64_t size, char* deflated)
{
    constexpr int kLevel = 2; // as small as with HDF5's level 1
    const std::unique_ptr<libdeflate_compressor, decltype(&libdeflate_free_compressor)> compressor(
        libdeflate_alloc_compressor(kLevel), libdeflate_free_compressor);
    // With room for one byte less than the input, libdeflate answers 0 for whatever wouldn't
    // shrink.
    return compressor ? libdeflate_zlib_compress(compressor.get(), bytes, size, deflated, size - 1) : 0;
}

bool hasFilters(hid_t creation, std::initializer_list<H5Z_filter_t> filters)
{
    unsigned index = 0;
    return H5Pget_nfilters(creation) == static_cast<int>(filters.size()) &&
           std::ranges::all_of(filters, [&](H5Z_filter_t filter) {
               unsigned flags = 0, config = 0;
               size_t numValues = 0;
               return H5Pget_filter2(creation, index++, &flags, &numValues, nullptr, 0, nullptr, &config) ==
                      filter;
           });
}

} // namespace

bool writeOnlyChunk(hid_t dataset, hid_t creation, const void* values)
{
    const Hdf5Handle space(H5Dget_space(dataset)), type(H5Dget_type(dataset));
    const int rank = H5Sget_simple_extent_ndims(space);
    std::vector<hsize_t> extents(std::max(rank, 0)), chunk(extents.size());
    H5Sget_simple_extent_dims(space, extents.data(), nullptr);
    if (H5Pget_layout(creation) != H5D_CHUNKED || H5Pget_chunk(creation, rank, chunk.data()) != rank ||
        chunk != extents || !hasFilters(creation, {H5Z_FILTER_SHUFFLE, H5Z_FILTER_DEFLATE}))
        return false;

    const uint64_t elementSize = H5Tget_size(type), numValues = H5Sget_simple_extent_npoints(space);
    uint64_t size = numValues * elementSize;
    ByteBuffer shuffled, deflated;
    {
        const PauseFromHdf5 pause;
        shuffle(static_cast<const char*>(values), numValues, elementSize, shuffled.reserve(size));
        deflated.reserve(size);
        // Either way `deflated` ends up with the bytes to write, and `size` with their number.
        if (const uint64_t deflatedSize = deflate(shuffled.data(), size, deflated.data()))
            size = deflatedSize;
        else
            std::swap(shuffled, deflated);
    }
    // Deflated bytes number `size - 1` at most, so an equal size means that deflate was skipped.
    // Bit 1 stands for that second filter. Bit 0 stays clear because the bytes are shuffled in
    // both cases.
    const uint32_t skippedFilters = size == numValues * elementSize ? 1 << 1 : 0;
    const std::vector<hsize_t> origin(extents.size());
    return H5Dwrite_chunk(dataset, H5P_DEFAULT, skippedFilters, origin.data(), size, deflated.data()) >= 0;
}

} // namespace zel::container
