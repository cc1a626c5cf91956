#include "decode/cpu/decoder_registry.h"

#include "base/immortal.h"
#include "base/named_creators.h"
#include "nodes/representation_class.h"

namespace zel::decode {
namespace {

using CPUDecoderRegistry = base::NamedCreators<CPUDecoderInterface>;

CPUDecoderRegistry& decoders()
{
    static base::Immortal<CPUDecoderRegistry> registry(CPUDecoderRegistry{
        // A line for each decoder.
    });
    return *registry;
}

} // namespace

bool registerCPUDecoderCreator(std::string_view key, CPUDecoderCreator creator)
{
    return decoders().add(key, creator);
}

std::unique_ptr<CPUDecoderInterface> createCPUDecoderByKey(std::string_view key)
{
    const CPUDecoderCreator create = decoders().find(key);
    return create ? create() : nullptr;
}

std::unique_ptr<CPUDecoderInterface> createCPUDecoderFor(const container::ZelRepresentationNode& node)
{
    auto decoder = createCPUDecoderByKey(nodes::getRepresentationClass(node, true).narrowName());
    return decoder ? std::move(decoder) : createCPUDecoderByKey(node.typeKey());
}

bool isRepresentationSupportedByCPUDecoder(const container::ZelRepresentationNode* node)
{
    const auto decoder = node ? createCPUDecoderFor(*node) : nullptr;
    return decoder && decoder->canDecode(*node);
}

} // namespace zel::decode
