/*
 * Keeps address ranges in a map from start to end. add() joins whatever overlaps or touches, so
 * parts are separate and never empty, and the other methods rely on that.
 */
#include "container/byte_ranges.h"

#include <algorithm>
#include <iterator>

namespace zel::container {

void ByteRanges::add(uint64_t address, uint64_t size)
{
    uint64_t end = address + size;
    auto next = parts_.upper_bound(address);
    // With 10-20 and 30-40 held, adding 20-30 starts from the part before it, swallows both and
    // leaves 10-40.
    if (next != parts_.begin() && std::prev(next)->second >= address)
        address = (--next)->first;
    while (next != parts_.end() && next->first <= end) {
        end = std::max(end, next->second);
        next = parts_.erase(next);
    }
    if (address < end)
        parts_[address] = end;
}

std::optional<uint64_t> ByteRanges::take(uint64_t size)
{
    const auto sizeOf = [](const auto& part) { return part.second - part.first; };
    auto best = parts_.end();
    for (auto part = parts_.begin(); part != parts_.end(); ++part)
        if (sizeOf(*part) >= size && (best == parts_.end() || sizeOf(*part) < sizeOf(*best)))
            best = part;
    if (best == parts_.end())
        return {};
    const auto [address, end] = *best;
    parts_.erase(best);
    // Taking 4 from 10-20 answers 10 and leaves 14-20. An exact fit leaves nothing, as add()
    // ignores empty ranges.
    add(address + size, end - address - size);
    return address;
}

uint64_t ByteRanges::removeLast(uint64_t end)
{
    if (parts_.empty() || std::prev(parts_.end())->second != end)
        return end;
    return parts_.extract(std::prev(parts_.end())).key();
}

uint64_t ByteRanges::countFrom(uint64_t address) const
{
    const auto next = parts_.upper_bound(address);
    // In 10-20, address 14 has 6 bytes; for 25, max() prevents a wrap below 0.
    return next == parts_.begin() ? 0 : std::max(std::prev(next)->second, address) - address;
}

} // namespace zel::container
