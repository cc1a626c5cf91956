#pragma once

#include <algorithm>
#include <cstddef>
#include <numeric>
#include <vector>

namespace zel::decode {

/// A density over 0 to 1 that is constant in each of some equal bins.
class Density1D
{
public:
    /// Of the given shape: values of at least 0, one or more.
    explicit Density1D(std::vector<float> values) : values_(std::move(values)), cumulated_{0.0f}
    {
        for (const float value : values_)
            cumulated_.push_back(cumulated_.back() + value / static_cast<float>(values_.size()));
        integral_ = cumulated_.back();
        const float scale = integral_ > 1.1920929e-7f ? 1.0f / integral_ : 0.0f;
        for (float& value : values_)
            value *= scale;
        for (float& value : cumulated_)
            value *= scale;
    }

    /// Of the values as they were given.
    float integral() const { return integral_; }

    /// 0 everywhere where all values are.
    float at(float position) const
    {
        const float bin = std::clamp(position, 0.0f, 1.0f) * static_cast<float>(values_.size());
        return values_[std::min(static_cast<size_t>(bin), values_.size() - 1)];
    }

    struct Draw
    {
        float position, density;
    };
    Draw sample(float random) const
    {
        const auto above = std::upper_bound(cumulated_.begin(), cumulated_.end() - 1, random);
        const size_t bin = std::max<std::ptrdiff_t>(above - cumulated_.begin(), 1) - 1;
        const float width = cumulated_[bin + 1] - cumulated_[bin];
        const float within = width > 0.0f ? std::min((random - cumulated_[bin]) / width, 1.0f) : 0.0f;
        return {(static_cast<float>(bin) + within) / static_cast<float>(values_.size()), values_[bin]};
    }

private:
    std::vector<float> values_;
    std::vector<float> cumulated_; ///< where each bin begins, and the end of the last
    float integral_;
};

} // namespace zel::decode
