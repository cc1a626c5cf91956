#pragma once

#include <optional>

#include "container/file_settings.h"

namespace zel::container {

/// What was read from a file, or found by walking its nodes, kept until somebody writes to that file.
template <class Value>
class UntilWritten
{
public:
    template <class Read>
    const Value& get(const FileSettings& settings, Read&& read)
    {
        if (!value_ || numWrites_ != settings.numWrites) {
            value_ = read();
            numWrites_ = settings.numWrites;
        }
        return *value_;
    }

private:
    std::optional<Value> value_;
    uint64_t numWrites_ = 0;
};

} // namespace zel::container
