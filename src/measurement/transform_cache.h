#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "color/color_transform.h"

namespace zel::measurement {

/// Converts single values. The usual 3 x 3 matrix costs no call.
class ValueTransform
{
public:
    explicit ValueTransform(color::ColorTransformPointer transform)
        : transform_(std::move(transform)), matrix_(transform_->getTrichromaticMatrix()),
          numOutputs_(transform_->getNumOutputChannels())
    {
    }

    uint64_t getNumOutputChannels() const { return numOutputs_; }
    void apply(std::span<const float> value, float* output) const
    {
        if (!matrix_)
            return transform_->apply({value.data(), value.data() + value.size(), value.size()},
                                     {output, numOutputs_});
        const auto [x, y, z] = base::multiplyVector3({value[0], value[1], value[2]}, *matrix_);
        output[0] = x;
        output[1] = y;
        output[2] = z;
    }

private:
    color::ColorTransformPointer transform_;
    std::optional<base::Matrix3> matrix_;
    uint64_t numOutputs_;
};

using ValueTransformPointer = std::shared_ptr<const ValueTransform>;

/// Keeps the first few transforms that it is given, for hosts that convert one pixel a call on many threads.
/// What is published never changes, so that finding it takes no lock and counts no references.
class TransformCache
{
public:
    TransformCache() = default;
    /// A copy begins empty.
    TransformCache(const TransformCache&) {}
    ~TransformCache();

    /// Null, or a pointer that is valid as long as the cache.
    ValueTransformPointer find(std::string_view key) const
    {
        for (const auto& entry : entries_) {
            const Entry* published = entry.load(std::memory_order_acquire);
            if (!published)
                break;
            if (published->key == key)
                return {ValueTransformPointer(), published->transform.get()}; // without a count
        }
        return nullptr;
    }
    void keep(std::string_view key, const ValueTransformPointer& transform) const;

private:
    struct Entry
    {
        std::string key;
        ValueTransformPointer transform;
    };
    mutable std::array<std::atomic<const Entry*>, 4> entries_{};
};

} // namespace zel::measurement
