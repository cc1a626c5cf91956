#include "measurement/transform_cache.h"

#include <memory>

namespace zel::measurement {

TransformCache::~TransformCache()
{
    for (const auto& entry : entries_)
        delete entry.load(std::memory_order_relaxed);
}

color::ColorTransformPointer TransformCache::find(std::string_view key) const
{
    for (const auto& entry : entries_) {
        const Entry* published = entry.load(std::memory_order_acquire);
        if (!published)
            break;
        if (published->key == key)
            return {color::ColorTransformPointer(), published->transform.get()}; // without a count
    }
    return nullptr;
}

void TransformCache::keep(std::string_view key, const color::ColorTransformPointer& transform) const
{
    auto entry = std::make_unique<const Entry>(Entry{std::string(key), transform});
    for (auto& place : entries_) {
        const Entry* published = nullptr;
        if (place.compare_exchange_strong(published, entry.get(), std::memory_order_acq_rel)) {
            entry.release();
            return;
        }
        if (published->key == key)
            return; // another thread was faster
    }
}

} // namespace zel::measurement
