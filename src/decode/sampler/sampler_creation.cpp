/*
 * Chooses the sampler for a representation, either from the node stored with it or from a decoder.
 * Both ways begin with the check of the representation's version and answer null if it isn't
 * supported. What the second way stores as a table, the first can read back later without a
 * decoder.
 */
#include "decode/sampler/sampler_creation.h"

#include "base/logging.h"
#include "base/text.h"
#include "decode/sampler/factorized_sampler.h"
#include "decode/sampler/stored_ward_sampler.h"
#include "decode/sampler/svbrdf_sampler.h"
#include "items/format_version_rules.h"

namespace zel::decode {

std::unique_ptr<const Sampler> createSamplerFromNode(const container::ZelRepresentationNode& representation,
                                                     base::TextureOrigin origin,
                                                     base::ProgressListener* listener)
{
    if (!items::isRepresentationVersionSupported(representation))
        return nullptr;
    const container::ZelAbstractSamplerNode* node = nodes::findSamplerNode(representation);
    if (!node)
        return nullptr;
    ZEL_LOG(base::engineLogger, Info,
            "Create from sampler node " << base::writeBracketedList(node->typeKey()));
    if (const auto* ward = dynamic_cast<const container::ZelWardSamplerNode*>(node))
        return createStoredWardSampler(*ward, origin);
    // A table that can't be used falls through to null, as does a node of another kind.
    if (const auto* factorized = dynamic_cast<const container::ZelFactorizedSamplerNode*>(node))
        if (const auto table = readFactorizedTable(*factorized, listener))
            return std::make_unique<FactorizedSamplerCPU>(*table);
    return nullptr;
}

std::unique_ptr<const Sampler> createSamplerFromCPUDecoder(container::ZelRepresentationNode& representation,
                                                           const CPUDecoder& decoder,
                                                           base::ProgressListener* listener)
{
    if (!items::isRepresentationVersionSupported(representation))
        return nullptr;
    // GGX and Ward lobes can be drawn directly, texel by texel, with no table to compute. A null
    // from createSvbrdfSampler is passed on and doesn't lead to the table below.
    if (const auto* svbrdf = dynamic_cast<const SvbrdfCPU*>(&decoder)) {
        const base::SpecularModelType model = svbrdf->svbrdf().modelInfo().model;
        if (model == base::SpecularModelType::GGX || model == base::SpecularModelType::Ward)
            return createSvbrdfSampler(*svbrdf);
    }
    // Other decoders come here, as do SVBRDFs of other models. A table that can't be stored still
    // serves this sampler.
    const FactorizedTable table = makeFactorizedTable(decoder, listener);
    storeFactorizedTable(table, representation);
    return std::make_unique<FactorizedSamplerCPU>(table);
}

} // namespace zel::decode
