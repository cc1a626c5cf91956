#include "decode/texture/decoder_registry.h"

#include "base/immortal.h"
#include "base/named_creators.h"
#include "nodes/representation_class.h"

namespace zel::decode {
namespace {

using TextureDecoderRegistry = base::NamedCreators<TextureDecoderInterface>;

TextureDecoderRegistry& decoders()
{
    static base::Immortal<TextureDecoderRegistry> registry(TextureDecoderRegistry{
        // A line for each decoder.
    });
    return *registry;
}

} // namespace

bool registerTextureDecoderCreator(std::string_view key, TextureDecoderCreator creator)
{
    return decoders().add(key, creator);
}

std::unique_ptr<TextureDecoderInterface> createTextureDecoderByKey(std::string_view key)
{
    const TextureDecoderCreator create = decoders().find(key);
    return create ? create() : nullptr;
}

bool isRepresentationSupportedByTextureDecoder(std::string_view key)
{
    return decoders().find(key);
}

bool isRepresentationSupportedByTextureDecoder(const container::ZelRepresentationNode& node)
{
    const auto representationClass = nodes::getRepresentationClass(node, true);
    return representationClass != nodes::RepresentationClass::Svbsdf &&
           (isRepresentationSupportedByTextureDecoder(representationClass.narrowName()) ||
            isRepresentationSupportedByTextureDecoder(node.typeKey()));
}

} // namespace zel::decode
