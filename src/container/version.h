#pragma once

#include <compare>
#include <cstdint>

namespace zel::container {

/// The format version of a file, a representation or another part of one. Unset by default.
struct Version
{
    int32_t major = -1;
    int32_t minor = -1;
    int32_t revision = -1;

    auto operator<=>(const Version&) const = default;
};

/// What the library reads and writes in full: representations from the first of these versions to the second.
inline constexpr Version kLowestRepresentationVersion{0, 1, 0};
inline constexpr Version sdkRepresentationVersion{1, 9, 0};
constexpr bool isSupportedRepresentationVersion(const Version& version)
{
    return kLowestRepresentationVersion <= version && version <= sdkRepresentationVersion;
}

} // namespace zel::container
