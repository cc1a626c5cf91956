/*
 * Passes a texture of refractive indices through the coat's own mapping, and makes a new resource
 * just when that would change a value.
 */
#include "decode/texture/coat_iors.h"

#include <algorithm>

#include "brdf/clear_coat.h"

namespace zel::decode {

items::ResourcePointer getShaderIors(const items::ResourcePointer& stored)
{
    const items::TexturePointer texture = stored ? stored->loadTexture({}) : nullptr;
    if (!texture || std::all_of(texture->data(), texture->dataEnd(),
                                [](float ior) { return brdf::getCoatIor(ior) == ior; }))
        return stored;
    // Works on a copy, so the stored resource keeps its values for others who hold it.
    auto levels = std::make_shared<items::MipChain>(1, *texture);
    base::Texture<float>& iors = levels->front();
    std::transform(iors.data(), iors.dataEnd(), iors.data(), brdf::getCoatIor);
    auto usable = std::make_shared<items::Resource>();
    usable->copyPropertiesFrom(*stored);
    usable->planes.push_back({std::move(levels), {}, {}});
    return usable;
}

} // namespace zel::decode
