/*
 * Shows several representations of a file next to each other along u, each evaluated by a decoder
 * of its own. Loading follows the node's references, gets a decoder for each target and takes the
 * mean of their sizes as its own. One map of finished and unfinished decoders goes through the
 * whole recursion: repeated references share a decoder through it, and references that lead back
 * to where they came from are stopped. Evaluation only picks the layer and hands the call on.
 */
#include "decode/cpu/layered_cpu.h"

#include <stdexcept>

#include "base/logging.h"
#include "base/task_progress.h"
#include "base/texel_wrapping.h"
#include "container/node_paths.h"
#include "decode/cpu/decoder_registry.h"
#include "items/format_version_rules.h"
#include "nodes/representation_nodes.h"

namespace zel::decode {

using container::ZelLayeredNode;
using container::ZelRepresentationLookupNode;
using container::ZelRepresentationNode;

/// How many layered representations may lie within one another. Files have one, or two.
static constexpr int kMaxDepth = 16;

// Only u chooses, and the layer then gets the position as it is, not rescaled to its part. Needs a
// successful load, which guarantees at least one layer.
const CPUDecoder& LayeredCPU::decoderAt(const TexelPosition& position) const
{
    const double u = base::wrapTextureCoordinate(std::abs(position.u));
    return *layerDecoders_[base::texelAt(u, layerDecoders_.size())];
}

void LayeredCPU::eval(const TexelPosition& position, const Vector3& light, const Vector3& view, float* color,
                      float* alpha) const
{
    if (position.prefetched) // which no operand has filled
        return eval({position.u, position.v}, light, view, color, alpha);
    decoderAt(position).eval(position, light, view, color, alpha);
}

void LayeredCPU::evalDiracTransmission(const TexelPosition& position, const Vector3& light,
                                       float* color) const
{
    decoderAt(position).evalDiracTransmission({position.u, position.v}, light, color);
}

bool LayeredCPU::canDecode(const ZelRepresentationNode& representation) const
{
    return dynamic_cast<const ZelLayeredNode*>(&representation);
}

bool LayeredCPU::loadFromNode(ZelRepresentationNode& representation, const color::ColorSpecPointer& target,
                              base::TextureOrigin origin, base::ProgressListener* listener)
{
    // Starts with this node's own id and no decoder, so a layer that refers back to it finds null
    // and fails instead of recursing without end.
    Loaded loaded{{representation.id(), nullptr}};
    return load(representation, target, origin, listener, loaded, 0);
}

bool LayeredCPU::load(ZelRepresentationNode& representation, const color::ColorSpecPointer& target,
                      base::TextureOrigin origin, base::ProgressListener* listener, Loaded& loaded, int depth)
{
    if (!canDecode(representation)) {
        ZEL_LOG(base::decodeLogger, Error,
                "Corrupt Zel structure: expected TypeKey "
                    << base::writeBracketedList(ZelLayeredNode::staticTypeKey()) << " not found");
        return false;
    }
    ZEL_LOG(base::decodeLogger, Info,
            "Loading data for Zel representation " << describeForLog(representation));
    // Comes before the layers, because loadLayer reads the colour specification and the origin
    // back from this object.
    if (!CPUDecoder::loadFromNode(representation, target, origin, listener))
        return false;

    const auto* layers = nodes::getOperandsEnumeration(representation);
    const size_t numLayers = layers ? layers->getNumChildren() : 0;
    if (numLayers == 0) {
        ZEL_LOG(base::decodeLogger, Error, "Corrupt Zel structure: layered representation without layers");
        return false;
    }
    std::vector<DecoderPointer> decoders;
    widthPixel_ = heightPixel_ = 0;
    widthMM_ = heightMM_ = 0.0f;
    for (size_t i = 0; i < numLayers; ++i) {
        // Layer i of n reports within i/n to (i+1)/n: the second of four covers 0.25 to 0.5.
        const base::SubProgress ofLayer(listener, static_cast<double>(i) / numLayers, (i + 1.0) / numLayers);
        const auto* lookup = dynamic_cast<const ZelRepresentationLookupNode*>(layers->getElement(i));
        const DecoderPointer decoder =
            loadLayer(lookup ? lookup->findTarget() : nullptr, ofLayer.listener(), loaded, depth);
        // A decoder taken from the map has reported nothing, so the layer's share is completed
        // here.
        ofLayer.progress(1.0);
        if (!decoder) {
            // The index, counted from 0, stands for the layer when there is no lookup node to name
            // its target.
            std::string name = base::toDecimalString(uint64_t{i});
            if (lookup)
                container::readLinkDataset(*lookup, "LookupDestination", name);
            ZEL_LOG(base::decodeLogger, Error,
                    "Corrupt Zel structure: decoder for referenced representation "
                        << name << " could not be created");
            return false;
        }
        decoders.push_back(decoder);
        widthMM_ += decoder->getWidthMM();
        heightMM_ += decoder->getHeightMM();
        widthPixel_ += decoder->getWidthMM() > 0.0f ? decoder->getWidthPixel() : 0;
        heightPixel_ += decoder->getHeightMM() > 0.0f ? decoder->getHeightPixel() : 0;
    }
    widthPixel_ /= static_cast<int64_t>(numLayers);
    heightPixel_ /= static_cast<int64_t>(numLayers);
    widthMM_ /= static_cast<float>(numLayers);
    heightMM_ /= static_cast<float>(numLayers);
    layerDecoders_ = std::move(decoders);
    return true;
}

LayeredCPU::DecoderPointer LayeredCPU::loadLayer(ZelRepresentationNode* layer,
                                                 base::ProgressListener* listener, Loaded& loaded,
                                                 int depth) const
{
    if (!layer || !items::isRepresentationVersionSupported(*layer))
        return nullptr;
    // Inserting before loading marks the layer as in progress. The reference stays valid while
    // nested loads add entries, since a std::map doesn't move its elements.
    const auto [place, isNew] = loaded.try_emplace(layer->id());
    DecoderPointer& decoder = place->second;
    // Null here means that the layer is still being loaded further up or has failed before; either
    // makes the caller fail.
    if (!isNew)
        return decoder;
    try {
        // The outermost representation has depth 0, so one at depth 16 can't load any new layer.
        if (depth == kMaxDepth)
            throw std::runtime_error("Layered representations refer to one another too often");
        auto created = createCPUDecoderFor(*layer);
        auto* layered = dynamic_cast<LayeredCPU*>(created.get());
        const color::ColorSpecPointer& target = getTargetColorSpec();
        const base::TextureOrigin origin = getTargetTextureOrigin();
        // Nested layered decoders go through load, as loadFromNode would begin with a fresh map
        // and depth 0 and so miss cycles.
        if (layered ? layered->load(*layer, target, origin, listener, loaded, depth + 1)
                    : created && created->loadFromNode(*layer, target, origin, listener))
            decoder = std::move(created);
    } catch (const std::exception& failure) {
        ZEL_LOG(base::decodeLogger, Error, failure.what());
    }
    return decoder;
}

} // namespace zel::decode
