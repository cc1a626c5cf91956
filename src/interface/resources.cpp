#include <zel/decoding/resources.h>

#include "interface/handles.h"
#include "interface/text_output.h"
#include "nodes/resource_nodes.h"
#include "nodes/texture_layout.h"
#include "nodes/texture_reading.h"

namespace zel::decoding::v1_9 {

using namespace interface;
using nodes::ResourceKind;

namespace {

int copyTexture(const container::ZelResourceNode& texture, float* buffer, size_t room)
{
    const auto extents = nodes::getTextureExtents(texture, 0, true);
    const uint64_t count = extents ? extents->width * extents->height * extents->channels : 0;
    if (count == 0 || count > room || !nodes::readTexture(texture, 0, true, {buffer, count}))
        return 0;
    const bool hasSize = nodes::getWidthMM(texture) * nodes::getHeightMM(texture) != 0;
    if (hasSize &&
        nodes::getTextureOrigin(texture, base::TextureOrigin::TopLeft) == base::TextureOrigin::TopLeft)
        base::flipImageVertically(buffer, *extents);
    return static_cast<int>(count);
}

int copyValues(const container::ZelResourceNode& resource, float* buffer, size_t room)
{
    const std::vector<float> values = nodes::getValues(resource);
    if (values.size() > room)
        return 0;
    std::copy(values.begin(), values.end(), buffer);
    return static_cast<int>(values.size());
}

} // namespace

int zelGetResourceNodePath(ZelResourceHandle* hResource, char* sBuffer, int iSize)
{
    return guarded("zelGetResourceNodePath", 0, [&] {
        const auto* resource = nodeOf(hResource);
        return resource ? writeNarrowStringToBuffer(sBuffer, iSize, nodes::buildResourceNodePath(*resource))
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
        uint64_t count = 1;
        for (size_t i = 0; i < nodes::getDataNumDims(*resource); ++i)
            count *= nodes::getDataDimExtent(*resource, i);
        return checkedCount(count);
    });
}

int zelGetResourceData(ZelResourceHandle* hResource, float* pfBuffer, int iSize)
{
    return guarded("zelGetResourceData", 0, [&] {
        const auto* resource = nodeOf(hResource);
        if (!resource || !pfBuffer || iSize < 0)
            return 0;
        const size_t room = iSize / sizeof(float);
        return nodes::isTexture(*resource) ? copyTexture(*resource, pfBuffer, room)
                                           : copyValues(*resource, pfBuffer, room);
    });
}

} // namespace zel::decoding::v1_9
