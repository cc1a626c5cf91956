#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <string_view>

namespace zel::container {

/// How many bytes a file's addresses and its sizes have.
struct FieldSizes
{
    size_t address = 8, number = 8;

    /// What stands for nothing.
    uint64_t noAddress() const { return ~uint64_t{0} >> (64 - 8 * address); }
};

/// The fields of a block in their order.
class StoredFields
{
public:
    explicit StoredFields(std::string_view block, size_t start = 0) : left_(block) { skip(start); }

    /// A little-endian number; 0 behind the end.
    uint64_t take(size_t size)
    {
        uint64_t value = 0;
        const std::string_view bytes = takeBytes(size);
        std::memcpy(&value, bytes.data(), std::min(bytes.size(), sizeof value));
        return value;
    }
    /// Fewer bytes at the end.
    std::string_view takeBytes(uint64_t size)
    {
        isWhole_ &= size <= left_.size();
        const std::string_view bytes = left_.substr(0, size);
        left_.remove_prefix(bytes.size());
        return bytes;
    }
    void skip(uint64_t size) { takeBytes(size); }

    std::string_view left() const { return left_; }
    /// Whether nothing was asked for that lies behind the end.
    bool isWhole() const { return isWhole_; }

private:
    std::string_view left_;
    bool isWhole_ = true;
};

} // namespace zel::container
