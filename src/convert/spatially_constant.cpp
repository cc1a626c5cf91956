/*
 * Replaces the textures of a representation, including those of the representations nested in it,
 * by single values. The item is first searched for resources that vary; then a constant is
 * computed for each, and only when all are ready do they take the places of the textures. Colours
 * and other plain values are averaged with the material's alpha as weight, while normals, heights,
 * rotations and alpha itself have rules of their own.
 */
#include "convert/spatially_constant.h"

#include <stdexcept>

#include "base/progress_counter.h"
#include "items/conversion_rules.h"
#include "items/layers.h"
#include "items/parameter_resources.h"

namespace zel::convert {

using base::TextureChannel;
using items::Resource;
using items::ResourceCopies;
using items::ResourcePointer;
using items::ZelRepresentationItem;
using items::ZelResourceItem;
using P = items::RepresentationParameter;

namespace {

using Values = std::vector<float>;

// Turns a null texture into an exception, so callers can dereference the result unchecked.
items::TexturePointer loadTexture(const Resource& resource, const items::TextureRequest& request)
{
    items::TexturePointer texture = resource.loadTexture(request);
    if (!texture)
        throw std::runtime_error("Texture retrieval failed.");
    return texture;
}

/// Cut-outs have edges of one texel, which must not make the whole material translucent; holes don't count at
/// all. A material of nothing but holes stays one.
float reduceAlpha(const base::Texture<float>& texture)
{
    uint64_t numOpaque = 0, numPartial = 0;
    double sum = 0.0;
    for (const float* value = texture.data(); value != texture.dataEnd(); ++value)
        if (*value >= 0.03f) {
            ++(*value >= 0.97f ? numOpaque : numPartial);
            sum += *value;
        }
    // As a double, count keeps the division below from truncating. With 50 holes, 45 opaque texels
    // and 5 of 0.5, the opaque share is 45 / 50 = 0.9 and the result 1. With 30 opaque and 20 of
    // 0.5, it is 0.6 and the result is the mean, 40 / 50 = 0.8.
    const auto count = static_cast<double>(numOpaque + numPartial);
    return count == 0 ? 0.0f : numOpaque / count > 0.75 ? 1.0f : static_cast<float>(sum / count);
}

/// Texels that can't be seen may hold anything.
Values computeVisibleMeans(const Resource& resource, const Resource& alpha)
{
    const items::TexturePointer texture = loadTexture(resource, {});
    base::ImageExtents extents = texture->extents();
    extents.channels = 1;
    // The alpha is requested with the extents, size and origin of the resource, since the loop
    // below advances both textures in step and pairs their texels by position alone.
    const items::TexturePointer weights =
        loadTexture(alpha, {.origin = resource.textureOrigin,
                            .extents = extents,
                            .sizeMM = items::SizeMM{resource.widthMM, resource.heightMM}});

    std::vector<double> sums(texture->channels());
    double total = 0.0;
    const float* texel = texture->data();
    for (const float* weight = weights->data(); weight != weights->dataEnd(); ++weight, texel += sums.size())
        if (*weight > 0.0f) {
            // Partly visible texels count by their alpha: 0.2 at alpha 1 and 0.8 at alpha 0.5 give
            // 0.6 / 1.5 = 0.4. If nothing is visible, the means are 0.
            total += *weight;
            for (size_t i = 0; i < sums.size(); ++i)
                sums[i] += double{texel[i]} * *weight;
        }
    Values means;
    for (const double sum : sums)
        means.push_back(static_cast<float>(total > 0.0 ? sum / total : 0.0));
    return means;
}

Values reduceTexels(const Resource& resource, TextureChannel channel, const Resource* alpha)
{
    switch (channel.value()) {
    case TextureChannel::Normal:
        return {0.0f, 0.0f, 1.0f};
    case TextureChannel::Height:
    // Angles have no useful plain mean: 10° and 350° would give 180°.
    case TextureChannel::AnisoRotation:
        return {0.0f};
    case TextureChannel::Alpha:
        return {reduceAlpha(*loadTexture(resource, {}))};
    default:
        return alpha ? computeVisibleMeans(resource, *alpha) : resource.channelMeans();
    }
}

/// A texture of the item, and the constant that takes its place.
struct Reduction
{
    ZelRepresentationItem* item;
    P parameter;
    // Null until reduce() fills it, and moved into the item at the end.
    ResourcePointer constant = nullptr;
    bool isEnabled = false;
};

std::vector<Reduction> listTextures(ZelRepresentationItem& root)
{
    std::vector<Reduction> found;
    // The walk ends at the first item after the root's own subtree, as the root may be part of a
    // larger tree.
    const items::ZelItem* end = nextItemInPreOrder(&root, true);
    for (items::ZelItem* item = &root; item != end; item = nextItemInPreOrder(item))
        if (auto* representation = dynamic_cast<ZelRepresentationItem*>(item))
            for (const auto& [parameter, resource] : representation->keyedChildren())
                if (isSpatiallyVarying(*resource))
                    found.push_back({representation, parameter});
    return found;
}

void reduce(Reduction& reduction, const Resource* alpha)
{
    auto& [item, parameter, constant, isEnabled] = reduction;
    const ZelResourceItem& child = *item->getKeyedChild(parameter);
    constant = child.getResource(ResourceCopies::Own);
    if (constant) {
        reduceResourceToConstant(*constant, parameter, alpha);
        // An upright normal has no effect, so its constant is stored disabled, like the defaults
        // below.
        isEnabled = nodes::textureChannelOfParameter(parameter) != TextureChannel::Normal;
    } else {
        constant = getParameterResource(
            item, parameter, ResourceCopies::Own,
            {.inCoat = findLayerRole(item) != items::LayerRole::Base, .numChannels = child.getNumChannels()});
    }
}

} // namespace

bool isSpatiallyVarying(const items::ZelItem& item)
{
    const auto [width, height] = item.getPixelSize();
    const items::SizeMM size = item.getSizeMM();
    // Widened before multiplying, as 65536 × 65536 texels don't fit into 32 bits.
    return uint64_t{width} * height > 1 && size.width > 0 && size.height > 0;
}

void reduceResourceToConstant(Resource& resource, P parameter, const Resource* alpha)
{
    // This must come before the size and origin are cleared below: the weighted means need them to
    // line up the alpha.
    resource.setConstantValues(reduceTexels(resource, nodes::textureChannelOfParameter(parameter), alpha));
    // Tables are looked up as textures, however small they are.
    resource.isTexture = parameter == P::TabulatedBrdf || parameter == P::FlakesBtf;
    if (resource.isTexture)
        return;
    resource.widthMM = resource.heightMM = 0;
    resource.textureOrigin = {};
}

bool convertToSpatiallyConstant(ZelRepresentationItem& item, base::ProgressListener* listener)
{
    if (!isUniformConvertible(getRepresentationItemInfo(item), {}))
        return false;

    std::vector<Reduction> reductions = listTextures(item);
    // The first varying alpha in the walk weights the textures of all layers. Without one, plain
    // channel means are used.
    const auto alpha = std::ranges::find(reductions, P::TransparencyAlpha, &Reduction::parameter);
    const ResourcePointer weight =
        alpha == reductions.end() ? nullptr : alpha->item->getKeyedChild(alpha->parameter)->getResource();
    base::ProgressCounter progress(listener, reductions.size());
    for (Reduction& reduction : reductions) {
        reduce(reduction, weight.get());
        progress.increment();
    }
    // Kept apart from the loop above so that a texture that can't be loaded throws before any
    // child is replaced.
    for (Reduction& reduction : reductions)
        reduction.item->setKeyedResource(reduction.parameter, std::move(reduction.constant))->enabled =
            reduction.isEnabled;
    return true;
}

} // namespace zel::convert
