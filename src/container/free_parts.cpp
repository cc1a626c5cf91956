/*
 * Packs free byte ranges into a header and an array of address pairs, and reads them back. Structs
 * are copied byte by byte, so the layout of Header and Part is the stored format. The reader takes
 * a list only when marker, count, checksum and ranges hold; otherwise it answers with no ranges.
 */
#include "container/free_parts.h"

#include <libdeflate.h>

#include <algorithm>
#include <cstring>

namespace zel::container {
namespace {

struct Header
{
    // Never "zel.free.parts": lists of that name may call data free that are still there.
    char magic[16] = "zel.free.room";
    uint64_t count = 0;
    uint32_t checksum = 0;
    uint32_t numTextBytes = 0; // programs that don't count them ignore a list where it isn't 0
};
struct Part
{
    uint64_t address, end;
};

uint32_t checksumOf(const std::vector<Part>& parts)
{
    return libdeflate_crc32(0, parts.data(), parts.size() * sizeof(Part));
}

} // namespace

std::vector<char> packFreeParts(const ByteRanges& ranges, uint32_t numTextBytes)
{
    std::vector<Part> parts;
    for (const auto& [address, end] : ranges.parts())
        parts.push_back({address, end});
    // Without free ranges the list is still written when there are text bytes to remember.
    if (parts.empty() && numTextBytes == 0)
        return {};
    Header header;
    header.numTextBytes = numTextBytes;
    header.count = parts.size();
    header.checksum = checksumOf(parts);
    std::vector<char> packed(sizeof header);
    std::memcpy(packed.data(), &header, sizeof header);
    const auto* bytes = reinterpret_cast<const char*>(parts.data());
    packed.insert(packed.end(), bytes, bytes + parts.size() * sizeof(Part));
    return packed;
}

// `numTextBytes` is set only when the list is accepted; otherwise the caller's value stays.
ByteRanges readFreeParts(FileBytes& file, uint64_t address, uint32_t& numTextBytes)
{
    Header header;
    // Dividing the bytes behind the header avoids an overflowing product and bounds the allocation
    // below: 100 bytes there allow 6 parts of 16 bytes.
    if (address + sizeof header > file.size() || !file.read(address, &header, sizeof header) ||
        !std::ranges::equal(header.magic, Header().magic) ||
        header.count > (file.size() - address - sizeof header) / sizeof(Part))
        return {};
    std::vector<Part> parts(header.count);
    // The list lies behind all it describes, so a range that is empty or reaches past `address`
    // makes it invalid.
    const auto isInside = [&](const Part& part) { return part.address < part.end && part.end <= address; };
    if (!file.read(address + sizeof header, parts.data(), parts.size() * sizeof(Part)) ||
        checksumOf(parts) != header.checksum || !std::ranges::all_of(parts, isInside))
        return {};
    numTextBytes = header.numTextBytes;
    ByteRanges ranges;
    for (const auto& [start, end] : parts)
        ranges.add(start, end - start);
    return ranges;
}

} // namespace zel::container
