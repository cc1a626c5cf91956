#pragma once

#include <vector>

#include "items/resource_item.h"

namespace zel::items {

/// The resources that one store writes into a file. They lie beside those that were there, which other
/// representations may look up: nothing old is changed or removed.
class ResourceLookupMap
{
public:
    /// After a store that failed: the file is as it was.
    void removeCreated();
    /// Once the look-ups of the new resources are where they belong.
    void keepCreated() { created_.clear(); }

    void addCreated(container::ZelResourceNode& resource) { created_.push_back(&resource); }

private:
    std::vector<container::ZelResourceNode*> created_;
};

} // namespace zel::items
