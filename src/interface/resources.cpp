/*
 * Lists the resources that a representation uses, finds them by index or by a look-up text, and
 * copies their values to the host as floats. A look-up text is a path or name followed by a
 * selector in brackets; splitSelector parts the two, a search finds the look-up node, and select
 * applies the selector to it. zelGetResourceLookupPath goes the other way and builds such a text
 * from a resource. To read data, hosts ask for the extents or the number of elements, provide a
 * buffer of that many floats, and pass its size in bytes to zelGetResourceData.
 */
#include <zel/decoding/resources.h>

#include "container/node_paths.h"
#include "container/node_walk.h"
#include "interface/handles.h"
#include "interface/text_output.h"
#include "nodes/resource_listing.h"
#include "nodes/resource_nodes.h"
#include "nodes/resource_operators.h"
#include "nodes/texture_layout.h"
#include "nodes/texture_reading.h"

namespace zel::decoding::v1_9 {

using namespace interface;

namespace {

using container::ZelAbstractLookupOperatorNode;

/// The text up to its selector, and the selector with its brackets. Null counts as empty.
std::pair<std::string_view, std::string_view> splitSelector(const char* lookupText)
{
    // The last character decides which bracket to look for, and rfind takes the last opening one:
    // "a[b][c]" splits into "a[b]" and "[c]", "a(b)" into "a" and "(b)". Text without a closing
    // bracket at its end, or without the opening one, has no selector. Both results are views into
    // the caller's text and mustn't outlive it.
    const std::string_view text = lookupText ? lookupText : "";
    const size_t bracket = text.ends_with(']')   ? text.rfind('[')
                           : text.ends_with(')') ? text.rfind('(')
                                                 : text.npos;
    // The first substr accepts npos as "to the end", but the second would throw for a start beyond
    // the text. Clamping to the size gives an empty selector instead.
    return {text.substr(0, bracket), text.substr(std::min(bracket, text.size()))};
}

/// Null for a node that isn't a look-up.
ZelResourceHandle* select(const container::ZelBaseNode* node, std::string_view selector)
{
    const auto* lookup = dynamic_cast<const ZelAbstractLookupOperatorNode*>(node);
    return lookup ? handleOn<ZelResourceHandle>(nodes::findByText(*lookup, selector)) : nullptr;
}

// A look-up in the representation's own collection of resources goes before one of the same name
// elsewhere. The wider search runs only on request and takes the first match in the order of the
// walk.
ZelAbstractLookupOperatorNode* findLookup(const container::ZelRepresentationNode& representation,
                                          std::string_view name, bool searchAll)
{
    const auto* parameters = nodes::findResourcesCollection(representation);
    if (auto* own = parameters ? parameters->getChild<ZelAbstractLookupOperatorNode>(name) : nullptr)
        return own;
    if (searchAll)
        for (auto* lookup : container::collectDescendants<ZelAbstractLookupOperatorNode>(representation))
            if (lookup->name() == name)
                return lookup;
    return nullptr;
}

// Copies all of the texture or reports 0, never a part. A texture of 4 by 2 texels with 3 channels
// needs room for 24 floats.
int copyTexture(const container::ZelResourceNode& texture, float* buffer, size_t room)
{
    const auto extents = nodes::getTextureExtents(texture, 0, true);
    const uint64_t count = extents ? extents->width * extents->height * extents->channels : 0;
    // The room has to be checked before the read, since readTexture is handed the host's buffer
    // directly. Missing extents show up here as a count of 0.
    if (count == 0 || count > room || !nodes::readTexture(texture, 0, true, {buffer, count}))
        return 0;
    // The product is 0 if either length is 0, so a texture of 50 by 0 mm counts as having no size
    // and keeps its row order. Only textures with a size and a top left origin are flipped.
    const bool hasSize = nodes::getWidthMM(texture) * nodes::getHeightMM(texture) != 0;
    if (hasSize &&
        nodes::getTextureOrigin(texture, base::TextureOrigin::TopLeft) == base::TextureOrigin::TopLeft)
        base::flipImageVertically(buffer, *extents);
    return static_cast<int>(count);
}

// Like copyTexture, all or nothing. A resource without values returns 0 as well, so 0 alone
// doesn't show that the buffer was too small.
int copyValues(const container::ZelResourceNode& resource, float* buffer, size_t room)
{
    const std::vector<float> values = nodes::getValues(resource);
    if (values.size() > room)
        return 0;
    std::copy(values.begin(), values.end(), buffer);
    return static_cast<int>(values.size());
}

} // namespace

// Counts the same list that zelGetRepresentationResourceFromIndex reads, so valid indices run from
// 0 to this count less one.
int zelGetNumberOfRepresentationResources(ZelRepresentationHandle* hZelRepresentation)
{
    return guarded("zelGetNumberOfRepresentationResources", 0, [&] {
        const auto* representation = nodeOf(hZelRepresentation);
        return representation ? checkedCount(nodes::resolveResourceLookup(*representation).size()) : 0;
    });
}

ZelResourceHandle* zelGetRepresentationResourceFromIndex(ZelRepresentationHandle* hZelRepresentation,
                                                         int iResourceIndex)
{
    return guarded<ZelResourceHandle*>("zelGetRepresentationResourceFromIndex", nullptr, [&] {
        const auto* representation = nodeOf(hZelRepresentation);
        // The list is held by address, not copied, which also lets null stand for a missing
        // representation.
        const auto* resources = representation ? &nodes::resolveResourceLookup(*representation) : nullptr;
        const auto index = static_cast<size_t>(iResourceIndex); // beyond every list for a negative one
        return resources && index < resources->size() ? handleOn<ZelResourceHandle>((*resources)[index])
                                                      : nullptr;
    });
}

// The path is resolved relative to the representation. A path that leads to a node other than a
// look-up gives null, even if that node exists.
ZelResourceHandle* zelGetRepresentationResourceFromLookupPath(ZelRepresentationHandle* hZelRepresentation,
                                                              const char* sLookupPath)
{
    return guarded<ZelResourceHandle*>("zelGetRepresentationResourceFromLookupPath", nullptr, [&] {
        auto* representation = nodeOf(hZelRepresentation);
        const auto [path, selector] = splitSelector(sLookupPath);
        return select(representation ? representation->resolveRelativePath(path) : nullptr, selector);
    });
}

ZelResourceHandle* zelGetRepresentationResourceFromLookupName(ZelRepresentationHandle* hZelRepresentation,
                                                              const char* sLookupName, bool bSearchLookups)
{
    return guarded<ZelResourceHandle*>("zelGetRepresentationResourceFromLookupName", nullptr, [&] {
        const auto* representation = nodeOf(hZelRepresentation);
        const auto [name, selector] = splitSelector(sLookupName);
        return select(representation ? findLookup(*representation, name, bSearchLookups) : nullptr, selector);
    });
}

// Returns 0 if a handle has no node, if no look-up selects the resource, or if none of those
// look-ups has a path below the representation.
int zelGetResourceLookupPath(ZelRepresentationHandle* hZelRepresentation, ZelResourceHandle* hResource,
                             char* sBuffer, int iBufferSize)
{
    return guarded("zelGetResourceLookupPath", 0, [&] {
        const auto* representation = nodeOf(hZelRepresentation);
        const auto* resource = nodeOf(hResource);
        if (!representation || !resource)
            return 0;
        const auto& selections = nodes::buildResourceLookupMap(*representation);
        const auto found = selections.find(resource);
        if (found == selections.end())
            return 0;
        for (const auto& [lookup, selector] : found->second) {
            // A look-up in a group with several links may have its place elsewhere.
            const std::string path = makeLocationPath(*representation, lookup, true, false);
            // Only paths below the representation can be resolved from it again. The leading "./"
            // is dropped and the selector added, so "./a/b" with "[c]" becomes "a/b[c]", the form
            // that splitSelector takes apart. The first look-up that fits is used.
            if (path.starts_with("./"))
                return writeNarrowStringToBuffer(sBuffer, iBufferSize, path.substr(2) + selector);
        }
        return 0;
    });
}

int zelGetResourceNodePath(ZelResourceHandle* hResource, char* sBuffer, int iBufferSize)
{
    return guarded("zelGetResourceNodePath", 0, [&] {
        const auto* resource = nodeOf(hResource);
        return resource
                   ? writeNarrowStringToBuffer(sBuffer, iBufferSize, nodes::buildResourceNodePath(*resource))
                   : 0;
    });
}

int zelGetResourceDataNumDims(ZelResourceHandle* hResource)
{
    return guarded("zelGetResourceDataNumDims", 0, [&] {
        const auto* resource = nodeOf(hResource);
        return resource ? checkedCount(nodes::getDataNumDims(*resource)) : 0;
    });
}

// iDim counts in the order that readDimensions gives, not in the order of storage. With an order
// of {1, 0}, asking for dimension 0 returns the extent of stored axis 1. A missing resource has an
// empty order, so every index is out of range and gives 0.
int zelGetResourceDataDimExtent(ZelResourceHandle* hResource, int iDim)
{
    return guarded("zelGetResourceDataDimExtent", 0, [&] {
        const auto* resource = nodeOf(hResource);
        const auto order = resource ? nodes::readDimensions(*resource) : std::vector<uint64_t>();
        if (iDim < 0 || static_cast<size_t>(iDim) >= order.size())
            return 0;
        return checkedCount(nodes::getDataDimExtent(*resource, order[iDim]));
    });
}

int zelGetResourceDataNumElems(ZelResourceHandle* hResource)
{
    return guarded("zelGetResourceDataNumElems", 0, [&] {
        const auto* resource = nodeOf(hResource);
        if (!resource)
            return 0;
        // The product is the same in any order, so the stored axes are used directly, without
        // readDimensions. Starting at 1 makes a resource with no dimensions count as one element,
        // while a single extent of 0 makes the whole count 0.
        uint64_t count = 1;
        for (size_t i = 0; i < nodes::getDataNumDims(*resource); ++i)
            count *= nodes::getDataDimExtent(*resource, i);
        return checkedCount(count);
    });
}

int zelGetResourceData(ZelResourceHandle* hResource, float* pfBuffer, int iBufferSize)
{
    return guarded("zelGetResourceData", 0, [&] {
        const auto* resource = nodeOf(hResource);
        // A negative size must be turned away before the division below: sizeof is unsigned, so -4
        // would be converted to a huge number and pass as plenty of room.
        if (!resource || !pfBuffer || iBufferSize < 0)
            return 0;
        // The size is in bytes and only whole floats count: 10 bytes leave room for 2.
        const size_t room = iBufferSize / sizeof(float);
        return nodes::isTexture(*resource) ? copyTexture(*resource, pfBuffer, room)
                                           : copyValues(*resource, pfBuffer, room);
    });
}

} // namespace zel::decoding::v1_9
