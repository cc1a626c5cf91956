#include "decode/texture/texture_decoder.h"

#include <stdexcept>

#include "base/logging.h"
#include "nodes/representation_class.h"
#include "nodes/representation_size.h"

namespace zel::decode {

brdf::TextureCacheSettings getCoatTextureSettings(const TextureTarget& target)
{
    brdf::TextureCacheSettings settings{.origin = target.origin, .colorSpec = target.colorSpec};
    if (target.system == TargetSystem::PackedGlsl) {
        // Sizes of 0 stand for the coat's own.
        settings.pixelSize.emplace();
        settings.sizeMM.emplace();
        settings.keepUniformValues = false;
    }
    return settings;
}

bool TextureDecoder::createFromItem(std::unique_ptr<items::ZelMaterialItem> material,
                                    const TextureTarget& target, base::ProgressListener* listener)
{
    const items::ZelRepresentationItem& item = *material->representations().front();
    if (!item.isVersionSupported() || item.representationClass != representationClass_) {
        logUnsupportedRepresentation(item.representationClass, item.version);
        return false;
    }
    logCreation();
    try {
        return loadMaterial(std::move(material), target, listener);
    } catch (const std::exception& failure) {
        ZEL_LOG(base::decodeLogger, Error, failure.what());
        return false;
    }
}

void TextureDecoder::logCreation() const
{
    ZEL_LOG(base::decodeLogger, Info,
            "Creating texture decoder for Zel representation: " << representationClass_.orEmptyWideString());
}

bool TextureDecoder::beginLoading(const container::ZelRepresentationNode& representation,
                                  const TextureTarget& target)
{
    targetSystem_ = target.system;
    ZEL_LOG(base::decodeLogger, Info,
            "Creating texture decoder for Zel representation " << describeForLog(representation));
    return setup(representation, target.colorSpec, target.origin);
}

void TextureDecoder::addResourceTexture(const items::ResourcePointer& resource, std::string name)
{
    fillTextureFromResource(textures_.emplace_back(), resource, std::move(name));
}

void TextureDecoder::fillTextureFromResource(TextureEntry& entry, const items::ResourcePointer& resource,
                                             std::string name) const
{
    const items::TexturePointer texture =
        resource->loadTexture({.origin = textureOrigin_, .colorSpec = targetColorSpec_});
    if (!texture)
        throw std::runtime_error("Error retrieving texture");
    entry = {.name = std::move(name),
             .levels = TextureLevels<float>{texture},
             .sampler = kSurfaceSampler,
             .widthMM = static_cast<float>(resource->widthMM),
             .heightMM = static_cast<float>(resource->heightMM)};
    if (resource->storageKind == items::Resource::StorageKind::Half)
        entry.levels = makeHalfLevel(*texture);
}

void TextureDecoder::fillTextureFromUniformColor(TextureEntry& entry, const items::UniformColor& color,
                                                 std::string name) const
{
    const auto transform = color.colorSpec()->createTransformTo(*targetColorSpec_);
    if (!transform)
        throw std::runtime_error("Cannot transform uniform color to target color space");
    const std::vector<float>& values = color.values();
    auto texel = std::make_shared<base::Texture<float>>(1, 1, 1, numChannels_);
    transform->apply({values.data(), values.data() + values.size(), values.size()},
                     {texel->data(), numChannels_});
    entry = {.name = std::move(name), .levels = TextureLevels<float>{std::move(texel)}};
}

} // namespace zel::decode
