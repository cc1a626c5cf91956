#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

namespace zel::container {

class ZelBaseNode;

/// Which nodes of an open file hold values that are in memory, so that nobody stores them a second time. The
/// values aren't kept: a node is forgotten when everybody has let go of them, or when it was written to.
class HeldValues
{
public:
    using Values = std::weak_ptr<const void>;
    /// One node, or several that hold a part each.
    using Holders = std::vector<const ZelBaseNode*>;

    void add(const Values& values, Holders holders);
    /// All that hold them.
    std::vector<Holders> find(const Values& values) const;

private:
    struct Entry
    {
        Holders holders;
        uint64_t numWrites; ///< to the holders, when they got the values
    };
    std::multimap<Values, Entry, std::owner_less<>> entries_;
};

} // namespace zel::container
