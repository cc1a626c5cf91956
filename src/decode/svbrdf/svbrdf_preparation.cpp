// How a loaded SVBRDF is made ready for evaluations, with no more in memory than these read.

#include <algorithm>
#include <map>

#include "decode/svbrdf/svbrdf.h"
#include "decode/svbrdf/tinted_color.h"
#include "items/sole_holder.h"

namespace zel::decode {

using items::MipChain;
using items::Resource;
using P = RepresentationParameter;

void Svbrdf::prepareForEvaluation()
{
    item_ = nullptr;
    dropMipLevels();
    convertColors();
}

void Svbrdf::dropMipLevels()
{
    // Parameters share resources, and resources planes.
    std::map<ResourcePointer, long> resources;
    for (const ParameterTable* table : {&parameters, &coatParameters})
        for (const ResourcePointer& resource : *table)
            if (resource)
                ++resources[resource];
    std::map<std::shared_ptr<const MipChain>, long> chains;
    for (const auto& [resource, numHere] : resources)
        if (resource.use_count() == numHere + 1) // with the key
            for (const Resource::Plane& plane : resource->planes)
                ++chains[plane.levels];
    for (const auto& [levels, numHere] : chains)
        if (levels.use_count() == numHere + 1 && levels->size() > 1)
            const_cast<MipChain&>(*levels).resize(1);
}

/// Whether the texels go once the resource does, and can lie in one plane as they are.
static bool isReplaceable(const ResourcePointer& resource)
{
    return resource.use_count() == 1 && std::ranges::all_of(resource->planes, [&](const auto& plane) {
               return plane.levels.use_count() == 1 && !plane.levels->empty() &&
                      !plane.levels->front().isEmpty() &&
                      plane.levels->front().width() == resource->maxWidthPixel() &&
                      plane.levels->front().height() == resource->maxHeightPixel();
           });
}

void Svbrdf::convertColors()
{
    // A transmission model names the specular colour again, which would keep what is stored.
    if (parameters[P::TransmissionSpecularColor] == parameters[P::SpecularColor])
        parameters[P::TransmissionSpecularColor] = nullptr;

    const auto convert = [this](ResourcePointer& color, ResourcePointer& tint) {
        if (!isReplaceable(color))
            return;
        const auto transform = getTintedColorTransform(*color, tint.get(), colorSpec_).transform;
        const uint64_t numStored = color->getNumChannels();
        if (!transform || transform->getNumInputChannels() != numStored ||
            transform->getNumOutputChannels() > numStored)
            return;
        auto converted = std::make_shared<Resource>();
        converted->copyPropertiesFrom(*color);
        converted->setColorSpec(colorSpec_);
        const auto texture = takeTexture(std::exchange(color, converted), {.transform = transform});
        auto levels = std::make_shared<MipChain>();
        levels->push_back(std::move(*items::asSoleHolder(texture)));
        converted->planes.push_back({std::move(levels), {}, {}});
        tint = nullptr;
    };
    ResourcePointer none;
    convert(parameters[P::DiffuseColor], diffuseColorFactor);
    convert(parameters[P::SpecularColor], specularColorFactor);
    for (ResourcePointer* color : {&parameters[P::SheenColor], &parameters[P::TransmissionColor],
                                   &coatParameters[P::TransmissionColor]})
        convert(*color, none);
}

} // namespace zel::decode
