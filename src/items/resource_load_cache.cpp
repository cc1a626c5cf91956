/*
 * Keeps the resources read through readResource, keyed by locations and channel, and hands the
 * same object to later look-ups that match both.
 */
#include "items/resource_load_cache.h"

#include <algorithm>

#include "container/resource_locations.h"
#include "items/resource_reading.h"
#include "nodes/resource_operators.h"

namespace zel::items {

ResourcePointer ResourceLoadCache::load(const container::ZelResourceLookupOperatorNode& lookup)
{
    std::string locations;
    // The zero after each name keeps lists apart: "a", "bc" and "ab", "c" would otherwise give the
    // same key.
    for (const std::string& location : container::readResourceLocations(lookup))
        locations += location + '\0';
    std::vector<Loaded>& loaded = loaded_[locations];
    const auto channel = nodes::textureChannelOfParameter(nodes::getResourceParameterId(lookup));
    if (const auto found = std::ranges::find(loaded, channel, &Loaded::channel); found != loaded.end())
        return found->resource;

    // If this throws, no resource is remembered.
    const auto [resource, isDefault] = readResource(lookup, planes_);
    // What stands in for missing data is another parameter's default too, though its value may differ.
    if (!isDefault)
        loaded.push_back({channel, resource});
    return resource;
}

} // namespace zel::items
