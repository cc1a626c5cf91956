/*
 * Remembers nodes by the values they got, and gives them back from find() while their parents and
 * write counts still allow it.
 */
#include "container/held_values.h"

#include <algorithm>

#include "container/zel_file.h"

namespace zel::container {
namespace {

uint64_t countWrites(const HeldValues::Holders& holders)
{
    uint64_t count = 0;
    for (const ZelBaseNode* holder : holders)
        count += holder->file()->countWrites(*holder);
    return count;
}

} // namespace

void HeldValues::add(const Values& values, Holders holders)
{
    // Expired keys would otherwise pile up, as find() is const and removes nothing.
    std::erase_if(entries_, [](const auto& entry) { return entry.first.expired(); });
    // Has to come before the holders are moved away.
    const uint64_t numWrites = countWrites(holders);
    entries_.emplace(values, Entry{std::move(holders), numWrites});
}

std::vector<HeldValues::Holders> HeldValues::find(const Values& values) const
{
    std::vector<Holders> found;
    const auto [first, last] = entries_.equal_range(values);
    for (auto entry = first; entry != last; ++entry) {
        const auto& [holders, numWrites] = entry->second;
        // Every parent is checked before the writes are counted, so countWrites() isn't asked
        // about a node without one.
        if (std::ranges::all_of(holders, [](const ZelBaseNode* node) { return node->parent(); }) &&
            numWrites == countWrites(holders))
            found.push_back(holders);
    }
    return found;
}

} // namespace zel::container
