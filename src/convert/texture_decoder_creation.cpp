/*
 * Turns a representation into a loaded decoder in one of two ways, chosen by whether the decoder
 * of its class can be created from an item. If so, the representation is read into a material
 * item, converted as far as allowed, and handed to a new decoder. Otherwise the decoder reads the
 * node itself and no conversion takes place. Both ways check the format version before they load
 * texture data, and throw rather than return a null decoder.
 */
#include "convert/texture_decoder_creation.h"

#include <stdexcept>

#include "base/logging.h"
#include "base/task_progress.h"
#include "convert/representation_conversion.h"
#include "decode/texture/decoder_registry.h"
#include "items/format_version_rules.h"
#include "nodes/representation_class.h"

namespace zel::convert {

using decode::TextureDecoder;
using decode::TextureTarget;

namespace {

constexpr char kFailure[] = "TextureDecoder creation failed";

TextureDecoderWithProfile loadFromItem(const container::ZelRepresentationNode& representation,
                                       const TextureTarget& target, base::ConversionSet allowed,
                                       base::ProgressListener* listener)
{
    ZEL_LOG(base::decodeLogger, Info,
            "Loading data for Zel representation " << decode::describeForLog(representation));
    // Before any texture is read.
    if (!items::isRepresentationVersionSupported(representation)) {
        // The log gets the class and the version, since the text of the exception names neither.
        decode::logUnsupportedRepresentation(nodes::getRepresentationClass(representation, true),
                                             items::getEffectiveRepresentationVersion(representation));
        throw std::runtime_error(kFailure);
    }
    auto material = std::make_unique<items::ZelMaterialItem>(&representation);
    // The calls of `front()` below rely on there being a representation.
    if (material->representations().empty())
        throw std::runtime_error("Loading of representation failed");

    // Each conversion that is allowed counts as a part of the job, and the decoder as one more.
    const double loadingStart = allowed.size() / (allowed.size() + 1.0);
    if (!allowed.empty()) {
        const base::SubProgress converting(listener, 0.0, loadingStart);
        auto converted = convertRepresentation(material->representations().front().get(), allowed,
                                               converting.listener(), target);
        if (!converted)
            throw std::runtime_error("Requested conversion of representation failed");
        // The conversion had just a plain pointer to the old item, which the material owned until
        // here.
        material->replaceRepresentation(0, std::move(converted));
        converting.progress(1.0);
    }
    // Taken after the conversions, so that it describes what the decoder will get, and before the
    // material is moved away.
    auto profile = getRepresentationItemInfo(*material->representations().front());
    // With three conversions allowed, loading covers the progress from 0.75 on; with none, the
    // whole of it.
    const base::SubProgress loading(listener, loadingStart, 1.0);
    loading.progress(0.0);
    auto decoder = createTextureDecoderFromItem(std::move(material), target, loading.listener());
    if (!decoder)
        throw std::runtime_error(kFailure);
    loading.progress(1.0);
    return {std::move(decoder), std::move(profile)};
}

TextureDecoderWithProfile loadFromNode(container::ZelRepresentationNode& representation,
                                       std::unique_ptr<TextureDecoder> decoder, const TextureTarget& target,
                                       base::ProgressListener* listener)
{
    // The caller's decoder, found by the narrow class name, may be null. The type key of the node
    // is the second try.
    if (!decoder)
        decoder = decode::createTextureDecoderByKey(representation.typeKey());
    if (!decoder || !items::isRepresentationVersionSupported(representation)) {
        decode::logUnsupportedRepresentation(nodes::getRepresentationClass(representation, true),
                                             items::getEffectiveRepresentationVersion(representation));
        throw std::runtime_error(kFailure);
    }
    if (!decoder->loadFromNode(representation, target, listener))
        throw std::runtime_error(kFailure);
    return {std::move(decoder), items::getRepresentationNodeInfo(representation)};
}

} // namespace

TextureDecoderWithProfile createAndLoadTextureDecoder(container::ZelRepresentationNode& representation,
                                                      const TextureTarget& target,
                                                      base::ConversionSet allowed,
                                                      base::ProgressListener* listener)
{
    auto decoder =
        decode::createTextureDecoderByKey(nodes::getRepresentationClass(representation, true).narrowName());
    // On the first way this decoder has served its purpose, and the item gets one of its own. On
    // the second it is the one that loads, and `allowed` has no effect.
    return decoder && decoder->canCreateFromItem()
               ? loadFromItem(representation, target, allowed, listener)
               : loadFromNode(representation, std::move(decoder), target, listener);
}

} // namespace zel::convert
