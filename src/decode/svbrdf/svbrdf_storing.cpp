// How conversions and fits put their textures into an SVBRDF.

#include "decode/svbrdf/svbrdf.h"

namespace zel::decode {

void Svbrdf::setParameterResource(RepresentationParameter parameter, const ResourceDescription& description,
                                  std::shared_ptr<const items::MipChain> levels, bool replace)
{
    ResourcePointer& resource = parameters[parameter];
    if (!resource || replace) {
        const items::SizeMM size = description.sizeMM.value_or(items::SizeMM{});
        const bool hasSize = size.width != 0 || size.height != 0;
        resource = std::make_shared<items::Resource>();
        resource->channel = description.channel;
        resource->isTexture = hasSize || (!levels->empty() && levels->front().numPixels() >= 2);
        resource->widthMM = size.width;
        resource->heightMM = size.height;
        if (hasSize)
            resource->textureOrigin = description.origin;
        resource->dimensionNames = nodes::getParameterChannelLayout(parameter);
        if (description.colorSpec)
            resource->setColorSpec(description.colorSpec);
    } else {
        // Decoders may hold the resource already.
        resource = std::make_shared<items::Resource>(*resource);
    }
    resource->planes.push_back({std::move(levels), {}, {}});
}

void Svbrdf::setParameterResourceFromItem(RepresentationParameter parameter, const ResourcePointer& resource)
{
    if (resource && !resource->planes.empty())
        setParameterResource(parameter,
                             {resource->channel, resource->colorSpec(),
                              items::SizeMM{resource->widthMM, resource->heightMM}, resource->textureOrigin},
                             resource->planes.front().levels, false);
}

} // namespace zel::decode
