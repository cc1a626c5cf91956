#pragma once

#include <array>
#include <span>
#include <vector>

namespace zel::base {

/// The values of one texel, on the stack unless there are unusually many.
class TexelBuffer
{
public:
    explicit TexelBuffer(size_t count) : many_(count > few_.size() ? count : 0), count_(count) {}
    TexelBuffer(const TexelBuffer&) = delete;
    TexelBuffer& operator=(const TexelBuffer&) = delete;

    std::span<float> values() { return {many_.empty() ? few_.data() : many_.data(), count_}; }

private:
    std::array<float, 64> few_;
    std::vector<float> many_;
    size_t count_;
};

} // namespace zel::base
