// How a loaded SVBRDF is made ready for evaluations, with no more in memory than these read.

#include <algorithm>
#include <map>

#include "decode/svbrdf/svbrdf.h"
#include "decode/svbrdf/texel_view.h"
#include "decode/svbrdf/tinted_color.h"
#include "items/sole_holder.h"

namespace zel::decode {

using items::MipChain;
using items::Resource;
using P = RepresentationParameter;

// The item goes first because its resource items may share the parameters' resources, and those
// references would raise the use counts that the next two steps test. Texels are cut down and
// normalised before colours are converted, so that a conversion runs over one level only.
void Svbrdf::prepareForEvaluation()
{
    item_ = nullptr;
    prepareOwnTexels();
    convertColors();
}

/// Those of files rarely have unit length: eight bits can't say it.
static void normalizeTexels(base::Texture<float>& normals)
{
    // Steps in threes, so the caller must pass a texture with three channels. Vectors already
    // within tolerance stay bit for bit as they are, and zero vectors stay zero.
    for (float* n = normals.data(); n != normals.dataEnd(); n += 3)
        if (const brdf::Vector3 stored = vectorAt(n); !isUnitOrZero(stored)) {
            const brdf::Vector3 unit = normalizeVector3(stored);
            n[0] = unit.x;
            n[1] = unit.y;
            n[2] = unit.z;
        }
}

// Changes texels in place, which is allowed only if nobody outside this object sees them. To find
// that out, it compares the references found in the two tables with the use counts.
void Svbrdf::prepareOwnTexels()
{
    // Parameters share resources, and resources planes.
    std::map<ResourcePointer, long> resources;
    // A normal resource standing in two slots counts 2 here. The map's key is one more reference,
    // so a use count of 3 means that there are no others.
    for (const ParameterTable* table : {&parameters, &coatParameters})
        for (const ResourcePointer& resource : *table)
            if (resource)
                ++resources[resource];
    struct Holders
    {
        long count = 0;
        bool wantNormals = true;
    };
    std::map<std::shared_ptr<const MipChain>, Holders> chains;
    for (const auto& [resource, numHere] : resources)
        if (resource.use_count() == numHere + 1) // with the key
            for (const Resource::Plane& plane : resource->planes) {
                // Planes of resources held elsewhere never get here, so a chain they share shows
                // more users than counted and stays untouched.
                Holders& holders = chains[plane.levels];
                ++holders.count;
                holders.wantNormals =
                    holders.wantNormals && resource->channel == base::TextureChannel::Normal;
            }
    for (const auto& [levels, holders] : chains)
        if (MipChain* own = items::asSoleHolder(levels, holders.count + 1); own && !own->empty()) {
            // Coarser levels are freed. The check for an empty chain matters, as resizing would
            // otherwise add a level.
            own->resize(1);
            if (holders.wantNormals && own->front().channels() == 3)
                normalizeTexels(own->front());
        }
}

/// Whether the texels go once the resource does, and can lie in one plane as they are.
static bool isReplaceable(const ResourcePointer& resource)
{
    // A null pointer has a use count of 0 and fails before it is dereferenced.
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
        // Without a transform there is nothing to compute or no way to do it. Results may not need
        // more room than the source: three channels to three pass, one to three doesn't.
        if (!transform || transform->getNumInputChannels() != numStored ||
            transform->getNumOutputChannels() > numStored)
            return;
        auto converted = std::make_shared<Resource>();
        converted->copyPropertiesFrom(*color);
        converted->setColorSpec(colorSpec_);
        // The exchange hands over the slot's own reference, so the properties had to be copied
        // before it.
        const auto texture = takeTexture(std::exchange(color, converted), {.transform = transform});
        auto levels = std::make_shared<MipChain>();
        levels->push_back(std::move(*items::asSoleHolder(texture)));
        converted->planes.push_back({std::move(levels), {}, {}});
        // The texels now contain the tint, and keeping it would apply it twice.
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
