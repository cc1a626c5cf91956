#pragma once

#include <array>
#include <atomic>
#include <string>
#include <string_view>

#include "color/color_transform.h"

namespace zel::measurement {

/// Keeps the first few colour transforms that it is given, for hosts that convert one pixel a call on many
/// threads. What is published never changes, so that finding it takes no lock and counts no references.
class TransformCache
{
public:
    TransformCache() = default;
    /// A copy begins empty.
    TransformCache(const TransformCache&) {}
    ~TransformCache();

    /// Null, or a pointer that is valid as long as the cache.
    color::ColorTransformPointer find(std::string_view key) const;
    void keep(std::string_view key, const color::ColorTransformPointer& transform) const;

private:
    struct Entry
    {
        std::string key;
        color::ColorTransformPointer transform;
    };
    mutable std::array<std::atomic<const Entry*>, 4> entries_{};
};

} // namespace zel::measurement
