/*
 * Keeps a table from string keys to functions that create empty decoders. Creation from an item
 * looks up the class of its first representation, has the new decoder load the material and passes
 * the decoder on if that worked. Queries for a node try both kinds of keys, its class and its
 * type.
 */
#include "decode/texture/decoder_registry.h"

#include "base/immortal.h"
#include "base/named_creators.h"
#include "decode/texture/btf_textures.h"
#include "decode/texture/car_paint_textures.h"
#include "decode/texture/cpa2_textures.h"
#include "decode/texture/svbrdf_textures.h"
#include "decode/texture/svbsdf_textures.h"
#include "decode/texture/transmissive_layered_textures.h"
#include "decode/texture/volumetric_textures.h"
#include "nodes/representation_class.h"

namespace zel::decode {
namespace {

/// For decoders that serve several classes.
template <class Decoder, RepresentationClass::Value representationClass>
std::unique_ptr<TextureDecoder> create()
{
    // Gives a plain function for each pair, which fits TextureDecoderCreator and lets
    // SvbrdfTextures serve two classes.
    return std::make_unique<Decoder>(representationClass);
}

using TextureDecoderRegistry = base::NamedCreators<TextureDecoder>;

TextureDecoderRegistry& decoders()
{
    // Built on the first call, so a registration from a static initialiser finds it ready. The
    // DFMF and DPVF decoders share a representation class, so the type keys of their nodes tell
    // them apart.
    static base::Immortal<TextureDecoderRegistry> registry(TextureDecoderRegistry{
        {"SVBRDF", create<SvbrdfTextures, RepresentationClass::Svbrdf>},
        {"EnergyPreservingSVBRDF", create<SvbrdfTextures, RepresentationClass::EnergyPreservingSvbrdf>},
        {"SVBSDF", create<SvbsdfTextures, RepresentationClass::Svbsdf>},
        {"TransmissiveLayered",
         create<TransmissiveLayeredTextures, RepresentationClass::TransmissiveLayered>},
        {"Volumetric", create<VolumetricTextures, RepresentationClass::Volumetric>},
        {container::ZelDfmfNode::staticTypeKey(), create<DfmfTextures, RepresentationClass::FactorizedBtf>},
        {container::ZelDpvfNode::staticTypeKey(), create<DpvfTextures, RepresentationClass::FactorizedBtf>},
        {"CarPaint", create<CarPaintTextures, RepresentationClass::CarPaint>},
        {"CarPaint2", create<Cpa2Textures, RepresentationClass::CarPaint2>},
    });
    return *registry;
}

} // namespace

bool registerTextureDecoderCreator(std::string_view key, TextureDecoderCreator creator)
{
    return decoders().add(key, creator);
}

std::unique_ptr<TextureDecoder> createTextureDecoderByKey(std::string_view key)
{
    const TextureDecoderCreator create = decoders().find(key);
    return create ? create() : nullptr;
}

std::unique_ptr<TextureDecoder> createTextureDecoderFromItem(std::unique_ptr<items::ZelMaterialItem> material,
                                                             const TextureTarget& target,
                                                             base::ProgressListener* listener)
{
    // Reads the key before the material is moved away. The material is used up even when the
    // result is null.
    auto decoder =
        createTextureDecoderByKey(material->representations().front()->representationClass.narrowName());
    return decoder && decoder->createFromItem(std::move(material), target, listener) ? std::move(decoder)
                                                                                     : nullptr;
}

bool isRepresentationSupportedByTextureDecoder(std::string_view key)
{
    return decoders().find(key);
}

bool isRepresentationSupportedByTextureDecoder(const container::ZelRepresentationNode& node)
{
    const auto representationClass = nodes::getRepresentationClass(node, true);
    // The class is checked first because a decoder is registered under "SVBSDF", and the lookup by
    // key alone would accept it.
    return representationClass != nodes::RepresentationClass::Svbsdf &&
           (isRepresentationSupportedByTextureDecoder(representationClass.narrowName()) ||
            isRepresentationSupportedByTextureDecoder(node.typeKey()));
}

} // namespace zel::decode
