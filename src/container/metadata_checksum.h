#pragma once

#include <cstdint>
#include <string_view>

namespace zel::container {

/// What newer blocks of a file's structure end with: Bob Jenkins' "lookup3" hash of all bytes before.
uint32_t computeMetadataChecksum(std::string_view bytes);

} // namespace zel::container
