/*
 * Fills the places from the front, each once and by compare-and-swap, so that a reader may stop at
 * the first null. A full cache drops what it is given.
 */
#include "measurement/transform_cache.h"

namespace zel::measurement {

TransformCache::~TransformCache()
{
    for (const auto& entry : entries_)
        delete entry.load(std::memory_order_relaxed);
}

void TransformCache::keep(std::string_view key, const ValueTransformPointer& transform) const
{
    auto entry = std::make_unique<const Entry>(Entry{std::string(key), transform});
    for (auto& place : entries_) {
        const Entry* published = nullptr;
        if (place.compare_exchange_strong(published, entry.get(), std::memory_order_acq_rel)) {
            // From here on the array owns the entry.
            entry.release();
            return;
        }
        if (published->key == key)
            return; // another thread was faster
    }
}

} // namespace zel::measurement
