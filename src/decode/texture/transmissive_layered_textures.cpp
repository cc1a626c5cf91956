/*
 * Splits a layered representation into a stack at loading and makes a decoder for each of its
 * layers on request. Loading adds only the alpha and height textures of the whole stack. The
 * coat's decoder is built straight from the stack, while the base layer goes through the general
 * creation of decoders as a material of its own.
 */
#include "decode/texture/transmissive_layered_textures.h"

#include <stdexcept>

#include "decode/texture/decoder_registry.h"
#include "decode/texture/svbsdf_textures.h"
#include "items/layers.h"

namespace zel::decode {

bool TransmissiveLayeredTextures::loadMaterial(std::unique_ptr<items::ZelMaterialItem> material,
                                               const TextureTarget& target, base::ProgressListener* listener)
{
    items::ZelRepresentationItem& item = *material->representations().front();
    if (!setup(item.getPixelSize(), item.getSizeMM(), target.colorSpec, target.origin))
        return false;
    targetSystem_ = target.system;

    // Without one the representation would be its own base layer, and a host that goes from layer to layer
    // would never end.
    if (!findSingleItemOfClass(&item, items::RepresentationKind::LayeringOperator))
        throw std::runtime_error("Layering operator is missing!");
    // The coat's cache is configured right after reading, because createLayerDecoder works on this
    // same coat and may run on several threads.
    stack_ = brdf::readLayeredRepresentation(item, listener);
    if (stack_.coat)
        stack_.coat->configureTextureCache(getCoatTextureSettings(target));

    description_.hasAlphaTransparency = stack_.alpha != nullptr;
    description_.hasDisplacement = stack_.height != nullptr;
    if (stack_.alpha)
        addResourceTexture(stack_.alpha, "Alpha");
    if (stack_.height)
        addResourceTexture(stack_.height, "Height");
    return true;
}

int TransmissiveLayeredTextures::getNumLayers() const
{
    return (stack_.coat != nullptr) + (stack_.baseItem != nullptr);
}

std::unique_ptr<TextureDecoder>
TransmissiveLayeredTextures::createLayerDecoder(int index, base::ProgressListener* listener) const
{
    // Rebuilt from what loading has kept, so layers get the target of the stack. The material must
    // be loaded first.
    const TextureTarget target{targetColorSpec_, textureOrigin_, targetSystem_};
    // The coat comes first if there is one: with both layers it is 0 and the base 1, without a
    // coat the base is 0. Any other index gives null, as does a coat whose decoder can't be built.
    const int numCoats = stack_.coat != nullptr;
    if (index >= 0 && index < numCoats) {
        auto decoder = std::make_unique<SvbsdfTextures>(RepresentationClass::Svbsdf);
        return decoder->buildFromLayer(*stack_.coat, target, listener) ? std::move(decoder) : nullptr;
    }
    return index == numCoats && stack_.baseItem ? createBaseDecoder(target, listener) : nullptr;
}

std::unique_ptr<TextureDecoder>
TransmissiveLayeredTextures::createBaseDecoder(const TextureTarget& target,
                                               base::ProgressListener* listener) const
{
    // The new decoder takes over its material, so it gets a copy of the base item. The stack keeps
    // its own and can serve further calls.
    auto material = std::make_unique<items::ZelMaterialItem>();
    material->exampleSpectra = stack_.exampleSpectra;
    material->appendRepresentation(
        std::make_unique<items::ZelRepresentationItem>(*stack_.baseItem, items::ResourceCopies::Shared));
    return createTextureDecoderFromItem(std::move(material), target, listener);
}

} // namespace zel::decode
