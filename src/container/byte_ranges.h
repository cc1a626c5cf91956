#pragma once

#include <cstdint>
#include <map>
#include <optional>

namespace zel::container {

/// Parts of a file, by address. Those that touch become one.
class ByteRanges
{
public:
    void add(uint64_t address, uint64_t size);
    /// Takes so many bytes out of the smallest part that has them, and answers where they are.
    std::optional<uint64_t> take(uint64_t size);
    /// Removes the part that ends there. Answers its address, or `end` when there is none.
    uint64_t removeLast(uint64_t end);
    /// The bytes that follow `address` without a gap, itself included.
    uint64_t countFrom(uint64_t address) const;

    /// The addresses of the parts with those of their ends.
    const std::map<uint64_t, uint64_t>& parts() const { return parts_; }

private:
    std::map<uint64_t, uint64_t> parts_;
};

} // namespace zel::container
