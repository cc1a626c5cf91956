/*
 * Supplies the resources of parameters and turns them into textures that can be combined. A
 * parameter's resource comes from its child item or, failing that, from a default; products can be
 * split into a texture and a constant factor, and colours converted to another spec. To combine
 * resources, findCommonPlacement comes first, and its result is then passed to the loading
 * functions for each resource, so that the textures match in size. storeTextureInResource takes a
 * finished texture back into a resource.
 */
#include "items/parameter_resources.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "items/sole_holder.h"
#include "items/texture_resizing.h"

namespace zel::items {

using base::TextureChannel;
using nodes::ResourceOperation;

ResourcePointer makeDefaultParameterResource(RepresentationParameter parameter, bool inCoat,
                                             uint64_t numChannels, color::ColorSpecPointer colorSpec)
{
    // The default values are written into a single texel, whose channels then become the constant.
    base::Texture<float> texel;
    nodes::makeDefaultParameterTexture(parameter, inCoat, texel, {1, 1, 1, numChannels});
    auto resource =
        makeConstantResource({texel.data(), numChannels}, nodes::textureChannelOfParameter(parameter));
    if (resource->channel == TextureChannel::Color) {
        // Without a spec, the sRGB one is assumed. A caller that wants another number of channels
        // must pass a spec that has it, or this throws.
        if (!colorSpec)
            colorSpec = color::defaultSrgbColorSpec();
        if (colorSpec->getNumChannels() != numChannels)
            throw std::runtime_error("Mismatching number of color channels!");
        resource->setColorSpec(std::move(colorSpec));
    }
    return resource;
}

ResourcePointer getParameterResource(const ZelRepresentationItem* item, RepresentationParameter parameter,
                                     ResourceCopies copies, const MissingParameter& missing)
{
    // A child that yields no resource is treated like a missing one and gets the default.
    if (const ZelResourceItem* child = item ? item->getKeyedChild(parameter) : nullptr)
        if (ResourcePointer resource = child->getResource(copies))
            return resource;

    const bool isColor = nodes::textureChannelOfParameter(parameter) == TextureChannel::Color;
    const color::ColorSpecPointer colorSpec = isColor ? getChildColorSpec(item, parameter) : nullptr;
    // Zero means unknown at each stage. The caller's number comes first, then that of the colour
    // spec or parameter, and last the model's through the callback. A caller's number that
    // contradicts the colour spec makes the creation below throw.
    uint64_t numChannels = missing.numChannels;
    if (numChannels == 0)
        numChannels = isColor ? colorSpec->getNumChannels() : nodes::parameterChannelCount(parameter);
    if (numChannels == 0 && missing.countModelChannels)
        numChannels = missing.countModelChannels(parameter);
    if (numChannels == 0)
        throw std::runtime_error("Resource could not be created.");
    return makeDefaultParameterResource(parameter, missing.inCoat, numChannels, colorSpec);
}

FactoredResource getParameterResourceAndFactor(const ZelRepresentationItem* item,
                                               RepresentationParameter parameter,
                                               const ChannelCounter& countModelChannels)
{
    FactoredResource product;
    const ZelResourceItem* child = item ? item->getKeyedChild(parameter) : nullptr;
    // Sorts the operands of an enabled product: textures are multiplied into `resource`, constants
    // into `factor`. A texture with the constants 0.5 and 0.2 gives that texture and the factor
    // 0.1.
    if (child && child->isEnabled() && child->operation == ResourceOperation::Multiply)
        for (const auto& operand : child->operands())
            if (const ResourcePointer resource = operand->getResource()) {
                ResourcePointer& part = resource->isTexture ? product.resource : product.factor;
                // The first operand is copied, since multiplying the next one into it would
                // otherwise change the item's own resource.
                if (!part)
                    part = std::make_shared<Resource>(*resource);
                else
                    part->multiply(*resource);
            }
    // With constants alone, their product becomes the resource and the factor is null again.
    if (!product.resource)
        product.resource = std::exchange(product.factor, nullptr);
    // Reached for anything but an enabled product, and for one whose operands yield nothing. The
    // resource is then taken as a whole, without a factor.
    if (!product.resource)
        product.resource = getParameterResource(item, parameter, ResourceCopies::Own,
                                                {.countModelChannels = countModelChannels});
    return product;
}

namespace {

/// That of the item, or else of its operands.
color::ColorSpecPointer findColorSpec(const ZelResourceItem& item)
{
    color::ColorSpecPointer found = item.resource() ? item.resource()->colorSpec() : nullptr;
    for (size_t i = 0; i < item.operands().size() && !found; ++i)
        found = findColorSpec(*item.operands()[i]);
    return found;
}

} // namespace

color::ColorSpecPointer getChildColorSpec(const ZelRepresentationItem* item,
                                          RepresentationParameter parameter)
{
    const ZelResourceItem* child = item ? item->getKeyedChild(parameter) : nullptr;
    const color::ColorSpecPointer found = child ? findColorSpec(*child) : nullptr;
    return found ? found : color::defaultSrgbColorSpec();
}

void convertChildResourcesToColorSpec(ZelRepresentationItem* item, RepresentationParameter parameter,
                                      const color::ColorSpecPointer& target, ConvertedResources& converted)
{
    ZelResourceItem* child = item ? item->getKeyedChild(parameter) : nullptr;
    if (!child || child->operands().empty()) {
        if (!child || !child->resource())
            return;
        // Items that shared a resource share its converted form too, as long as the caller passes
        // the same map. A null result is also remembered: the item keeps its resource, and no
        // second attempt is made.
        const auto [entry, isNew] = converted.try_emplace(child->resource());
        if (isNew)
            entry->second = convertResourceColorSpec(*child->resource(), target);
        if (entry->second)
            child->setResource(entry->second);
    } else if (const ResourcePointer whole = child->getResource()) {
        // Channels that were multiplied there aren't those of the target.
        const ResourcePointer inTarget = convertResourceColorSpec(*whole, target);
        // The computed product takes the operator's place even when the conversion gives null.
        item->setKeyedResource(parameter, inTarget ? inTarget : whole);
    }
}

base::TextureOrigin commonTextureOrigin(std::span<const ResourcePointer> resources)
{
    // The first texture with a listed origin decides for the others. Constants don't count, and
    // without a match the default origin is returned.
    const auto found = std::ranges::find_if(resources, [](const ResourcePointer& resource) {
        return resource && resource->isTexture && resource->textureOrigin.isListed();
    });
    return found == resources.end() ? base::TextureOrigin() : (*found)->textureOrigin;
}

CommonPlacement findCommonPlacement(std::span<const ResourcePointer> resources)
{
    uint64_t numChannels = 0;
    MeetingTextures textures;
    for (const ResourcePointer& resource : resources)
        if (resource) {
            // The highest channel count applies to the whole group: a single-channel constant and
            // a three-channel texture are checked with three.
            numChannels = std::max(numChannels, resource->getNumChannels());
            textures.add(resource->planes);
        }
    const auto [size, sizeMM] = findCommonSize(resources, numChannels);
    // Checked before any texture is loaded at the common size.
    if (!textures.mayBecome({size.width, size.height, 1, numChannels}))
        throw std::runtime_error("Resources could not be combined.");
    return {size, sizeMM, commonTextureOrigin(resources)};
}

namespace {

TexturePointer loadPlaced(const Resource& resource, const CommonPlacement& placement, bool isResized,
                          uint64_t expectedChannels)
{
    TextureRequest request{.origin = placement.origin, .sizeMM = placement.sizeMM};
    // Starts from the resource's own extent; the common size replaces it on request, but the
    // channel count stays its own.
    request.extents = resource.getLevelExtent(0);
    if (isResized)
        request.extents = {placement.size.width, placement.size.height, 1, resource.getNumChannels()};
    // One channel is widened to the expected number, such as 1 to 3. Nothing is narrowed: 3
    // channels where 1 is expected throws below. Zero accepts any count.
    if (request.extents->channels == 1 && expectedChannels != 0)
        request.extents->channels = expectedChannels;
    TexturePointer texture = resource.loadTexture(request);
    if (!texture)
        throw std::runtime_error("Texture retrieval failed.");
    if (expectedChannels != 0 && texture->channels() != expectedChannels)
        throw std::runtime_error("Resource has unexpected number of channels.");
    return texture;
}

} // namespace

TexelWalk getTextureFromResourceItem(const Resource* resource, const CommonPlacement& placement,
                                     uint64_t expectedChannels)
{
    if (!resource)
        return {};
    // A constant is loaded at its own extent and gets 0 in place of the channel count, so a walk
    // that advances by this number stays on its first texel.
    const TexturePointer texture = loadPlaced(*resource, placement, resource->isTexture, expectedChannels);
    return {texture, resource->isTexture ? texture->channels() : 0};
}

base::Texture<float> getTextureFromResourceItemScaled(const Resource* resource,
                                                      const CommonPlacement& placement,
                                                      uint64_t expectedChannels)
{
    if (!resource)
        return {};
    // Unlike in getTextureFromResourceItem, constants are brought to the common size as well.
    const TexturePointer texture = loadPlaced(*resource, placement, true, expectedChannels);
    // Moves the texels out if nobody else holds the texture; otherwise they are copied, as the
    // other holders still need them.
    base::Texture<float>* own = asSoleHolder(texture);
    return own ? std::move(*own) : *texture;
}

void storeTextureInResource(Resource& resource, base::Texture<float> texture, SizeMM sizeMM,
                            base::TextureOrigin origin, bool collapsesUniform)
{
    // Must be decided before the texture is moved below. A constant has no size or origin, so
    // these are reset along with the flag.
    resource.isTexture = !(collapsesUniform && isConstantImage(texture));
    resource.widthMM = resource.isTexture ? sizeMM.width : 0;
    resource.heightMM = resource.isTexture ? sizeMM.height : 0;
    resource.textureOrigin = resource.isTexture ? origin : base::TextureOrigin();
    if (resource.isTexture) {
        auto levels = std::make_shared<MipChain>();
        levels->push_back(std::move(texture));
        resource.planes.assign(1, {std::move(levels), {}, {}});
    } else {
        // The first texel stands for the whole image. It exists, because isConstantImage rejects
        // empty ones.
        resource.setConstantValues({texture.data(), texture.channels()});
    }
}

bool isConstantImage(const base::Texture<float>& image, float tolerance)
{
    const uint64_t numChannels = image.channels();
    // Compares each value with the same channel of the first texel: with 3 channels, value 7 with
    // value 1. The negated comparison makes NaN count as a difference. A single texel is constant
    // whatever it holds.
    for (uint64_t i = numChannels; i < image.numValues(); ++i)
        if (!(std::abs(image.data()[i] - image.data()[i % numChannels]) <= tolerance))
            return false;
    return !image.isEmpty();
}

// The median of the first channel. The image must have at least one texel, as the middle element
// is dereferenced unchecked.
float medianOfImage(const base::Texture<float>& image)
{
    std::vector<float> values;
    values.reserve(image.numPixels());
    for (const float* texel = image.data(); texel != image.dataEnd(); texel += image.channels())
        values.push_back(*texel);
    // For an even count this is the upper of the two middle values: of 4, the third smallest. NaN
    // sorts last, so 1, NaN, 2 gives 2.
    const auto middle = values.begin() + static_cast<ptrdiff_t>(values.size() / 2);
    // Texels may be NaN, which has no place in the order of numbers.
    std::ranges::nth_element(values, middle,
                             [](float a, float b) { return a < b || (std::isnan(b) && !std::isnan(a)); });
    return *middle;
}

} // namespace zel::items
