#pragma once

#include <span>

#include "decode/btf/factor_loading.h"
#include "decode/btf/synthesis_table.h"
#include "decode/texture/factor_textures.h"
#include "decode/texture/texture_decoder.h"

namespace zel::decode {

/// What textures of factorized BTFs have in common, whatever their factors stand for.
class BtfTextures : public TextureDecoder
{
public:
    using TextureDecoder::TextureDecoder;

protected:
    /// Settles the target, and what shaders know of the BTF beside its textures. Nothing after a refusal.
    std::optional<MatFac> beginLoadingBtf(nodes::ZelChunkedDataNode& representation,
                                          const TextureTarget& target, base::ProgressListener* listener);
    /// The components of texels; `texture` may have tiles as layers.
    TextureEntry makeSpatialEntry(std::string name, base::Texture<base::half> texture) const;
};

/// Each channel has one pair of factors, for all pairs of directions.
class DfmfTextures final : public BtfTextures
{
public:
    using BtfTextures::BtfTextures;

    bool loadFromNode(container::ZelRepresentationNode& representation, const TextureTarget& target,
                      base::ProgressListener* listener) override;
    /// The same, without reading factors that somebody has loaded already, such as a CPU decoder.
    bool loadWithFactors(container::ZelDfmfNode& representation, std::span<const ChannelFactors> factors,
                         const TextureTarget& target, base::ProgressListener* listener);

private:
    TextureEntry makeSynthesisMap(const SynthesisTable& synthesis);
    void setTextures(size_t channel, const ChannelFactors& factors, const MatFac& btf, const TileGrid& grid);
};

/// Each view has factors of its own.
class DpvfTextures final : public BtfTextures
{
public:
    using BtfTextures::BtfTextures;

    bool loadFromNode(container::ZelRepresentationNode& representation, const TextureTarget& target,
                      base::ProgressListener* listener) override;
    /// The same, without reading factors that somebody has loaded already, such as a CPU decoder.
    bool loadWithFactors(container::ZelDpvfNode& representation, std::span<const ChannelFactors> factors,
                         const TextureTarget& target, base::ProgressListener* listener);
};

} // namespace zel::decode
