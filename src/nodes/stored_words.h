#pragma once

#include <string>

#include "base/smart_enum.h"
#include "container/group_values.h"

namespace zel::nodes {

/// The value of a named enumeration that a dataset names, which may be none; `otherwise` without a dataset.
template <class Enum>
Enum readWord(const container::GroupValues& node, const std::string& dataset, Enum otherwise = {})
{
    std::wstring word;
    return node.readWideStringDataset(dataset, word) ? Enum(word) : otherwise;
}

template <class Enum>
bool writeWord(container::GroupValues& node, const std::string& dataset, Enum value)
{
    return node.writeStringDataset(dataset, base::EncodedString::fromWide(value.orEmptyWideString()));
}

} // namespace zel::nodes
