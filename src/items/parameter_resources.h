#pragma once

#include <functional>
#include <map>

#include "items/representation_item.h"

namespace zel::items {

// How conversions read the parameters of a representation item, and write them back.

/// How many values a reflectance model gives a parameter.
using ChannelCounter = std::function<uint64_t(RepresentationParameter)>;

/// One texel with the parameter's default value. Colours without a specification are "sRGB,E". Throws
/// std::runtime_error when a specification has another number of channels.
ResourcePointer makeDefaultParameterResource(RepresentationParameter parameter, bool inCoat,
                                             uint64_t numChannels,
                                             color::ColorSpecPointer colorSpec = nullptr);

struct MissingParameter
{
    bool inCoat = false;
    uint64_t numChannels = 0; ///< 0: what the parameter has, or else the model says
    ChannelCounter countModelChannels = {};
};
/// The parameter's resource, or one with its default value. With `ResourceCopies::Own` the caller may change
/// it. Throws std::runtime_error "Resource could not be created." when nothing tells the number of channels.
ResourcePointer getParameterResource(const ZelRepresentationItem* item, RepresentationParameter parameter,
                                     ResourceCopies copies = ResourceCopies::Shared,
                                     const MissingParameter& missing = {});

struct FactoredResource
{
    ResourcePointer resource;
    ResourcePointer factor; ///< constant; null without one
};
/// The same, with a product taken apart into its textures and its constants. The caller may change both.
FactoredResource getParameterResourceAndFactor(const ZelRepresentationItem* item,
                                               RepresentationParameter parameter,
                                               const ChannelCounter& countModelChannels = {});

/// That of the first resource that has one; "sRGB,E" when none has.
color::ColorSpecPointer getChildColorSpec(const ZelRepresentationItem* item,
                                          RepresentationParameter parameter);

/// Converted resources by their originals: what was shared before is converted once and shared again.
using ConvertedResources = std::map<ResourcePointer, ResourcePointer>;
/// Resources that can't be converted stay as they are. Products become a single resource.
void convertChildResourcesToColorSpec(ZelRepresentationItem* item, RepresentationParameter parameter,
                                      const color::ColorSpecPointer& target, ConvertedResources& converted);

// What textures have in common that are worked on texel by texel. Null resources are skipped.

base::TextureOrigin commonTextureOrigin(std::span<const ResourcePointer> resources);
struct CommonPlacement
{
    PixelSize size;
    SizeMM sizeMM;
    base::TextureOrigin origin;
};
/// Where all of them fit. Textures without a size have no origin: it stays unknown, as that of the material's
/// other textures does. Throws std::runtime_error for textures so long and narrow that one which holds them
/// all would be absurdly large.
CommonPlacement findCommonPlacement(std::span<const ResourcePointer> resources);

/// Texels to walk over. A constant has one, and a stride of 0.
struct TexelWalk
{
    TexturePointer texture;
    uint64_t stride = 0;

    const float* texels() const { return texture ? texture->data() : nullptr; }
};
// Both throw std::runtime_error when the texture can't be loaded and when it has another number of channels
// than expected; 0 expects any, and a single channel serves any number. A null resource has no texels.
TexelWalk getTextureFromResourceItem(const Resource* resource, const CommonPlacement& placement,
                                     uint64_t expectedChannels = 0);
/// A texture of the common size to change, of a constant too.
base::Texture<float> getTextureFromResourceItemScaled(const Resource* resource,
                                                      const CommonPlacement& placement,
                                                      uint64_t expectedChannels = 0);

/// Replaces the resource's texels by the texture. With `collapsesUniform`, one that is constant becomes a
/// single texel without a size.
void storeTextureInResource(Resource& resource, base::Texture<float> texture, SizeMM sizeMM,
                            base::TextureOrigin origin, bool collapsesUniform);

constexpr float kSameValue = 5e-5f;
/// Whether each value differs from that of the first texel by at most the tolerance. An empty image isn't
/// constant.
bool isConstantImage(const base::Texture<float>& image, float tolerance = kSameValue);
/// Of the first channel; the upper of the two in the middle. The image has at least one texel.
float medianOfImage(const base::Texture<float>& image);

} // namespace zel::items
