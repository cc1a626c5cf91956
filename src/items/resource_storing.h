#pragma once

#include <set>
#include <vector>

#include "items/resource_item.h"

namespace zel::items {

/// The resources that stores write into a file. New ones lie beside those that were there, which other
/// representations may look up: nothing old is changed or removed.
///
/// One map can serve several materials of a file. Textures that they have in common are then stored once, in
/// the file's own resources.
class ResourceLookupMap
{
public:
    /// After a store that failed. Whatever it has written goes again.
    void removeCreated();
    /// When the look-ups of the new resources are where they belong.
    void keepCreated() { created_.clear(); }

private:
    friend class ParameterWriter;

    std::vector<std::pair<container::ZelResourceCollectionNode*, std::string>> created_; ///< by location
    std::set<ResourcePointer> stored_;
};

} // namespace zel::items
