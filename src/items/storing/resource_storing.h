#pragma once

#include <set>
#include <vector>

#include "items/representation_item.h"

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

/// Writes the item as that parameter of the representation, and the data where they are new, below `map`.
/// With `onlyValid`, what is disabled or has no data is left out, and removed where it was stored. Whether
/// all of it is in the file; the locations are those of the stored data then.
bool store(ZelResourceItem& item, container::ZelRepresentationNode& representation,
           nodes::RepresentationParameter parameter, bool onlyValid, ResourceLookupMap& map);

/// Removes the parameters that would be read from the node though the item lacks them. What isn't read stays,
/// such as a Fresnel map with the reflection switched off. To be called when the node's datasets are those of
/// the item, and before its parameters are written.
bool removeOtherParameters(const ZelRepresentationItem& item, container::ZelRepresentationNode& node);

} // namespace zel::items
