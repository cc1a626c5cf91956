/*
 * Maps names to functions that make empty decoders, and picks the decoder for a node. The node's
 * class is tried first and its TypeKey second; the loading itself is left to the decoder.
 * LayeredCPU comes back here for its layers, so an added entry works inside layered
 * representations as well.
 */
#include "decode/cpu/decoder_registry.h"

#include "base/immortal.h"
#include "base/named_creators.h"
#include "decode/cpu/car_paint_cpu.h"
#include "decode/cpu/cpa2_cpu.h"
#include "decode/cpu/layered_cpu.h"
#include "decode/cpu/mat_fac_cpu.h"
#include "decode/cpu/svbrdf_cpu.h"
#include "decode/cpu/transmissive_layered_cpu.h"
#include "items/format_version_rules.h"
#include "nodes/representation_class.h"

namespace zel::decode {
namespace {

template <class Decoder>
std::unique_ptr<CPUDecoder> create()
{
    return std::make_unique<Decoder>();
}

using CPUDecoderRegistry = base::NamedCreators<CPUDecoder>;

// A static inside a function is built at its first use, so registration also works from the
// initialisers of globals in other files. The built-in keys are in place before any addition,
// which therefore can't take them.
CPUDecoderRegistry& decoders()
{
    static base::Immortal<CPUDecoderRegistry> registry(CPUDecoderRegistry{
        {"SVBRDF", create<SvbrdfCPU>},
        {"EnergyPreservingSVBRDF", create<SvbrdfCPU>},
        {"CarPaint", create<CarPaintCPU>},
        {"CarPaint2", create<Cpa2CPU>},
        {"TransmissiveLayered", create<TransmissiveLayeredCPU>},
        {"Layered", create<LayeredCPU>},
        {container::ZelDfmfNode::staticTypeKey(), create<DfmfCPU>},
        {container::ZelDpvfNode::staticTypeKey(), create<DpvfCPU>},
    });
    return *registry;
}

} // namespace

bool registerCPUDecoderCreator(std::string_view key, CPUDecoderCreator creator)
{
    return decoders().add(key, creator);
}

std::unique_ptr<CPUDecoder> createCPUDecoderByKey(std::string_view key)
{
    const CPUDecoderCreator create = decoders().find(key);
    return create ? create() : nullptr;
}

std::unique_ptr<CPUDecoder> createCPUDecoderFor(const container::ZelRepresentationNode& node)
{
    // The class wins over the TypeKey. A Dfmf node whose class has no entry still gets DfmfCPU
    // from the second lookup.
    auto decoder = createCPUDecoderByKey(nodes::getRepresentationClass(node, true).narrowName());
    return decoder ? std::move(decoder) : createCPUDecoderByKey(node.typeKey());
}

std::unique_ptr<CPUDecoder> createAndLoadCPUDecoder(container::ZelRepresentationNode* node,
                                                    const color::ColorSpecPointer& target,
                                                    base::TextureOrigin origin,
                                                    base::ProgressListener* listener)
{
    // Checked first, so that a node of an unsupported version never reaches a decoder.
    if (!node || !items::isRepresentationVersionSupported(*node))
        return nullptr;
    auto decoder = createCPUDecoderFor(*node);
    return decoder && decoder->loadFromNode(*node, target, origin, listener) ? std::move(decoder) : nullptr;
}

bool isRepresentationSupportedByCPUDecoder(const container::ZelRepresentationNode* node)
{
    // Makes a decoder just to ask it and drops it unloaded, so true doesn't promise that loading
    // will succeed.
    const auto decoder = node ? createCPUDecoderFor(*node) : nullptr;
    return decoder && decoder->canDecode(*node);
}

} // namespace zel::decode
