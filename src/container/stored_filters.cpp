/*
 * Undoes what HDF5's filters did to a stored chunk. The constructor reads the filters from a
 * dataset's creation properties and stops at the first one that can't be undone. undo() then goes
 * through them from last to first and swaps its two buffers whenever a step can't work in place,
 * so that the current bytes are in `data`. A shuffle at the very start of the list is left to the
 * caller, who can pick single values from the chunk with unshuffle().
 */
#include "container/stored_filters.h"

#include <algorithm>
#include <cstring>
#include <type_traits>

#include <libdeflate.h>

namespace zel::container {
namespace {

constexpr uint64_t kChecksumSize = 4;

bool inflate(const char* data, uint64_t size, char* inflated, uint64_t inflatedSize)
{
    const std::unique_ptr<libdeflate_decompressor, decltype(&libdeflate_free_decompressor)> decompressor(
        libdeflate_alloc_decompressor(), libdeflate_free_decompressor);
    // Without a place for the actual size, libdeflate insists on exactly `inflatedSize` bytes: a
    // stream that yields fewer fails just like one that yields more.
    return decompressor && libdeflate_zlib_decompress(decompressor.get(), data, size, inflated, inflatedSize,
                                                      nullptr) == LIBDEFLATE_SUCCESS;
}

/// Fletcher's checksum over words of 16 bits, high byte first, the last of which may lack its low byte.
uint32_t computeChecksum(const char* data, uint64_t size)
{
    const auto* bytes = reinterpret_cast<const unsigned char*>(data);
    // Adds the carry back in, which keeps the sum modulo 65535. Once may not do: 0x2ffff becomes
    // 0x10001, and only then 2.
    const auto fold = [](uint64_t sum) {
        while (sum >> 16 != 0)
            sum = (sum & 0xffff) + (sum >> 16);
        return static_cast<uint32_t>(sum);
    };
    // The sum of all words, and that of all sums on the way there, in blocks whose own sums fit into 32 bits.
    constexpr uint32_t kBlock = 256;
    // With 256 words of 0xffff, blockSumOfSums reaches 65535 * 32896 = 2155839360, which still
    // fits.
    uint64_t sum = 0, sumOfSums = 0;
    for (uint64_t left = size / 2; left > 0;) {
        const auto count = static_cast<uint32_t>(std::min<uint64_t>(left, kBlock));
        uint32_t blockSum = 0, blockSumOfSums = 0;
        for (uint32_t i = 0; i < count; ++i) {
            const uint32_t word = bytes[2 * i] << 8 | bytes[2 * i + 1];
            blockSum += word;
            // A word is part of every running sum from its own on: of three words, the first
            // counts three times, the last once.
            blockSumOfSums += (count - i) * word;
        }
        // Needs `sum` as it was before this block, since that is part of each of the block's
        // `count` running sums. So `sum` may only grow afterwards.
        sumOfSums = fold(sumOfSums + count * sum + blockSumOfSums);
        sum = fold(sum + blockSum);
        bytes += 2 * count;
        left -= count;
    }
    // The bytes 01 02 03 make the words 0x0102 and 0x0300, the sums 0x0402 and 0x0504, and the
    // checksum 0x05040402.
    if (size % 2 != 0) {
        sum += *bytes << 8;
        sumOfSums += sum;
    }
    return fold(sumOfSums) << 16 | fold(sum);
}

/// The checksum lies behind the data, its lowest byte first.
bool hasRightChecksum(const char* data, uint64_t size)
{
    unsigned char stored[kChecksumSize];
    std::memcpy(stored, data + size, kChecksumSize);
    return computeChecksum(data, size) ==
           (stored[0] | stored[1] << 8 | stored[2] << 16 | uint32_t{stored[3]} << 24);
}

} // namespace

StoredFilters::StoredFilters(hid_t creation, uint64_t elementSize) : elementSize_(elementSize)
{
    const int count = H5Pget_nfilters(creation);
    for (int i = 0; i < count && obstacle_.empty(); ++i) {
        unsigned flags = 0, value = 0, config = 0;
        size_t numValues = 1;
        char name[64] = "";
        // `numValues` goes in as the room in `value` and comes back as the number of values that
        // the filter has.
        const H5Z_filter_t filter =
            H5Pget_filter2(creation, i, &flags, &numValues, &value, sizeof name - 1, name, &config);
        // A second deflate is refused because the size between the two isn't known to
        // sizeBefore(). Checksums may repeat, as each adds a fixed size.
        const bool isRepeated = std::ranges::count(filters_, filter) != 0;
        if (filter == H5Z_FILTER_SHUFFLE && !isRepeated && (numValues == 0 || value == elementSize))
            canShuffle_ = numValues != 0; // texts of variable length list the filter and go without it
        else if (filter != H5Z_FILTER_FLETCHER32 && (filter != H5Z_FILTER_DEFLATE || isRepeated))
            obstacle_ = "it went through the filter \"" + std::string(name) + "\" (" +
                        std::to_string(filter) + "), which isn't supported";
        // Every filter gets its place, as the bits of `skipped` go by position.
        filters_.push_back(filter);
    }
}

uint64_t StoredFilters::sizeBefore(size_t index, uint64_t chunkSize, uint32_t skipped) const
{
    // After shuffle and checksum, a chunk of 1000 bytes reaches deflate with 1004, or with 1000 if
    // bit 1 of `skipped` is set.
    for (size_t i = 0; i < index; ++i)
        if (filters_[i] == H5Z_FILTER_FLETCHER32 && !(skipped >> i & 1))
            chunkSize += kChecksumSize;
    return chunkSize;
}

bool StoredFilters::undo(ByteBuffer& data, ByteBuffer& spare, uint64_t storedSize, uint64_t chunkSize,
                         uint32_t skipped, bool& isShuffled) const
{
    isShuffled = false;
    uint64_t size = storedSize;
    for (size_t i = filters_.size(); i-- > 0;) {
        if (skipped >> i & 1)
            continue;
        if (filters_[i] == H5Z_FILTER_FLETCHER32) {
            // The size comes first: with fewer than four bytes the subtraction would wrap around.
            if (size < kChecksumSize || !hasRightChecksum(data.data(), size - kChecksumSize))
                return false;
            size -= kChecksumSize;
        } else if (filters_[i] == H5Z_FILTER_DEFLATE) {
            const uint64_t inflatedSize = sizeBefore(i, chunkSize, skipped);
            if (!inflate(data.data(), size, spare.reserve(inflatedSize), inflatedSize))
                return false;
            std::swap(data, spare);
            size = inflatedSize;
        } else if (!canShuffle_) {
            // Whatever is neither checksum nor deflate is taken for a shuffle from here on, so
            // obstacle() must be empty before anybody calls this.
            return false;
        } else if (i == 0) {
            isShuffled = true;
        } else {
            // Bytes that don't fill an element stay unshuffled at the end. If a checksum came
            // before the shuffle, 80 bytes of 8-byte values became 84: ten values and a rest of 4.
            const uint64_t numValues = size / elementSize_, rest = size % elementSize_;
            unshuffle(data.data(), numValues, elementSize_, 0, 1, numValues, spare.reserve(size));
            std::copy_n(data.data() + size - rest, rest, spare.data() + size - rest);
            std::swap(data, spare);
        }
    }
    return size == chunkSize;
}

// With three values of two bytes, a chunk holds a0 b0 c0 a1 b1 c1. `first` 1, `step` 1 and `count`
// 2 read the positions 1, 4, 2, 5 and give b0 b1 c0 c1. The last value asked for must lie below
// `numValues`.
void unshuffle(const char* chunk, uint64_t numValues, uint64_t elementSize, uint64_t first, uint64_t step,
               uint64_t count, char* values)
{
    const auto interleave = [=](auto elementSize, auto step) {
        for (uint64_t i = 0; i < count; ++i)
            for (uint64_t byte = 0; byte < elementSize; ++byte)
                values[i * elementSize + byte] = chunk[byte * numValues + first + i * step];
    };
    const std::integral_constant<uint64_t, 1> one;
    if (step != 1)
        return interleave(elementSize, step);
    switch (elementSize) { // the compiler vectorises what has a constant size
    case 1:
        return interleave(one, one);
    case 2:
        return interleave(std::integral_constant<uint64_t, 2>(), one);
    case 4:
        return interleave(std::integral_constant<uint64_t, 4>(), one);
    case 8:
        return interleave(std::integral_constant<uint64_t, 8>(), one);
    default:
        return interleave(elementSize, one);
    }
}

} // namespace zel::container
