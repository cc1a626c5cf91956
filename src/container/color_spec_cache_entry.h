#pragma once

namespace zel::container {

/// The base of colour specifications, for the open file that keeps those of its nodes.
struct ColorSpecCacheEntry
{
    virtual ~ColorSpecCacheEntry() = default;
};

} // namespace zel::container
