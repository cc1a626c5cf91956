#include "container/metadata_check.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <string_view>

namespace zel::container {
namespace {

/// The numbers of a block in their order.
class Fields
{
public:
    Fields(std::string_view block, size_t start) : left_(block.substr(std::min(start, block.size()))) {}
    /// Little-endian; 0 behind the end.
    uint64_t take(size_t size)
    {
        uint64_t value = 0;
        std::memcpy(&value, left_.data(), std::min({size, left_.size(), sizeof value}));
        skip(size);
        return value;
    }
    void skip(size_t size) { left_.remove_prefix(std::min(size, left_.size())); }

private:
    std::string_view left_;
};

size_t bytesFor(uint64_t largest)
{
    return (std::bit_width(largest) + 7) / 8;
}

/// Of a tree that lists the links or attributes of an object; 0 for others. HDF5 doesn't look whether it got
/// the kind that it asked for, and crashes over the wrong one. Zel files need no others, which list links
/// with endless names and the chunks of arrays that can grow in several directions.
size_t recordSize(uint64_t treeType)
{
    switch (treeType) {
    case 5: // links by name
        return 11;
    case 6: // links by creation order
        return 15;
    case 8: // attributes by name
        return 17;
    case 9: // attributes by creation order
        return 13;
    default:
        return 0;
    }
}

/// The header of a tree: its records must fit into its nodes, level by level.
bool isSoundTree(Fields header, size_t addressSize, uint64_t fileSize)
{
    constexpr uint64_t kNodeFrame = 10, kHighest = 16;
    const size_t record = recordSize(header.take(1));
    const uint64_t nodeSize = header.take(4), storedRecord = header.take(2), depth = header.take(2);
    header.skip(2 + addressSize);
    const uint64_t numInRoot = header.take(2);
    if (record == 0 || storedRecord != record || depth > kHighest || nodeSize > fileSize ||
        nodeSize < kNodeFrame + record)
        return false;

    uint64_t capacity = (nodeSize - kNodeFrame) / record; // of a node on that level
    uint64_t below = capacity;                            // and of all nodes under it
    const size_t countSize = bytesFor(capacity);
    for (uint64_t level = 1; level <= depth; ++level) {
        const uint64_t pointer = addressSize + countSize + (level > 1 ? bytesFor(below) : 0);
        if (nodeSize < kNodeFrame + 2 * pointer + record)
            return false;
        capacity = (nodeSize - kNodeFrame - pointer) / (record + pointer);
        if (__builtin_mul_overflow(capacity + 1, below, &below) ||
            __builtin_add_overflow(below, capacity, &below))
            return false;
    }
    return numInRoot <= capacity;
}

/// The header of a heap whose blocks double in size from row to row.
bool isSoundHeap(Fields header, size_t addressSize, size_t numberSize)
{
    constexpr uint64_t kLargestBlock = uint64_t{1} << 31;
    header.skip(2 + 2 + 1 + 4 + numberSize);
    const uint64_t listOfHuge = header.take(addressSize);
    header.skip(6 * numberSize + addressSize);
    const uint64_t numHuge = header.take(numberSize);
    // HDF5 would remove the list of large objects that are none, and then fail to close the file.
    if (numHuge == 0 && listOfHuge != ~uint64_t{0} >> (64 - 8 * addressSize))
        return false;
    header.skip(2 * numberSize);
    const uint64_t width = header.take(2), smallest = header.take(numberSize),
                   largest = header.take(numberSize), addressBits = header.take(2);
    header.skip(2 + addressSize);
    const uint64_t numRows = header.take(2);
    if (!std::has_single_bit(width) || !std::has_single_bit(smallest) || !std::has_single_bit(largest) ||
        smallest > largest || largest > kLargestBlock || addressBits > 64)
        return false;
    const uint64_t firstRowBits = std::countr_zero(width) + std::countr_zero(smallest);
    return firstRowBits <= addressBits && numRows <= addressBits - firstRowBits + 1;
}

/// The header of the names of a group's links. What is free among them forms a chain, each piece beginning
/// with the place of the next one and its own size.
bool isSoundNameHeap(Fields header, size_t addressSize, size_t numberSize, FileBytes& file, uint64_t origin)
{
    constexpr uint64_t kEnd = 1;
    const uint64_t size = header.take(numberSize);
    uint64_t free = header.take(numberSize);
    const uint64_t names = header.take(addressSize) + origin;
    if (size > file.size())
        return false;
    for (uint64_t left = size / (2 * numberSize); free != kEnd; --left) {
        char next[sizeof free];
        if (left == 0 || free >= size || !file.read(names + free, next, numberSize))
            return false;
        free = Fields({next, numberSize}, 0).take(numberSize);
    }
    return true;
}

} // namespace

bool MetadataCheck::accepts(const void* data, size_t size, FileBytes& file, uint64_t origin)
{
    constexpr std::string_view kFile = "\x89HDF\r\n\x1a\n";
    const std::string_view block(static_cast<const char*>(data), size);
    if (size > 15 && block.starts_with(kFile)) {
        const size_t sizes = block[kFile.size()] < 2 ? 13 : 9;
        addressSize_ = static_cast<unsigned char>(block[sizes]);
        numberSize_ = static_cast<unsigned char>(block[sizes + 1]);
        const auto isPossible = [](size_t size) { return size == 2 || size == 4 || size == 8; };
        return isPossible(addressSize_) && isPossible(numberSize_);
    }
    // Behind the name of the kind comes a version.
    if (block.starts_with("HEAP"))
        return isSoundNameHeap(Fields(block, 8), addressSize_, numberSize_, file, origin);
    if (block.starts_with("BTHD"))
        return isSoundTree(Fields(block, 5), addressSize_, file.size());
    return !block.starts_with("FRHP") || isSoundHeap(Fields(block, 5), addressSize_, numberSize_);
}

} // namespace zel::container
