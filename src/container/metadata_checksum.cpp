/*
 * Hashes the bytes twelve at a time into three 32-bit words, mixes them between steps and answers
 * the third word after a closing round.
 */
#include "container/metadata_checksum.h"

#include <bit>

#include "container/stored_fields.h"

namespace zel::container {

uint32_t computeMetadataChecksum(std::string_view bytes)
{
    // The length is part of the start value, so blocks that differ in trailing zeros alone still
    // start differently.
    uint32_t a = 0xdeadbeef + static_cast<uint32_t>(bytes.size()), b = a, c = a;
    const auto mix = [](uint32_t& x, uint32_t y, uint32_t& z, int shift) {
        x = (x - z) ^ std::rotl(z, shift);
        z += y;
    };
    const auto finish = [](uint32_t& x, uint32_t y, int shift) { x = (x ^ y) - std::rotl(y, shift); };
    for (StoredFields words(bytes);;) { // zeros follow the last byte
        a += static_cast<uint32_t>(words.take(4));
        b += static_cast<uint32_t>(words.take(4));
        c += static_cast<uint32_t>(words.take(4));
        // The last 1 to 12 bytes skip the mixing: 13 bytes are mixed once, 12 not at all.
        if (words.left().empty())
            break;
        mix(a, b, c, 4);
        mix(b, c, a, 6);
        mix(c, a, b, 8);
        mix(a, b, c, 16);
        mix(b, c, a, 19);
        mix(c, a, b, 4);
    }
    finish(c, b, 14);
    finish(a, c, 11);
    finish(b, a, 25);
    finish(c, b, 16);
    finish(a, c, 4);
    finish(b, a, 14);
    finish(c, b, 24);
    return c;
}

} // namespace zel::container
