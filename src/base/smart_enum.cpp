/*
 * Keeps the words of named enumerations so that within a table a name leads to one entry,
 * whichever thread asks. The constructor fills listed_, which doesn't change afterwards and can be
 * read without a lock; fromName adds further words to byName_ only.
 */
#include "base/smart_enum.h"

#include <mutex>

#include "base/text.h"

namespace zel::base {

EnumTable::EnumTable(std::span<const char* const> words)
{
    listed_.reserve(words.size());
    byName_.reserve(words.size());
    for (const char* word : words) {
        auto entry =
            std::make_unique<EnumEntry>(EnumEntry{narrowToWide(word), static_cast<int32_t>(listed_.size())});
        listed_.push_back(entry.get());
        // The key is a view of the entry's own name. It stays valid when the map rehashes, because
        // the entry is on the heap.
        byName_.emplace(entry->name, std::move(entry));
    }
}

const EnumEntry* EnumTable::fromName(std::wstring_view name)
{
    {
        std::shared_lock lock(mutex_);
        if (auto found = byName_.find(name); found != byName_.end())
            return found->second.get();
    }
    std::unique_lock lock(mutex_);
    // Another thread may have added the name between the two locks.
    if (auto found = byName_.find(name); found != byName_.end())
        return found->second.get();
    auto entry =
        std::make_unique<EnumEntry>(EnumEntry{std::wstring(name), static_cast<int32_t>(listed_.size())});
    const EnumEntry* result = entry.get();
    byName_.emplace(result->name, std::move(entry));
    return result;
}

const std::wstring& emptyWideString()
{
    static Immortal<std::wstring> empty;
    return *empty;
}

std::string narrowEnumName(const EnumEntry* entry)
{
    return entry ? narrowWithReplacement(entry->name) : std::string();
}

} // namespace zel::base
