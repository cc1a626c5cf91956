#pragma once

#include <optional>

#include "decode/btf/factor_loading.h"
#include "decode/btf/synthesis_table.h"
#include "decode/cpu/cpu_decoder.h"

namespace zel::decode {

/// Decodes factorized BTFs, whatever their factors stand for.
class MatFacCPU : public CPUDecoder
{
public:
    const MatFac& matFac() const { return matFac_; }
    /// By index (FactorUser).
    const std::vector<ChannelFactors>& factors() const { return factors_; }

    void eval(const TexelPosition& position, const Vector3& light, const Vector3& view, float* color,
              float* alpha) const override;
    /// The channels as they are stored, for every stored texel. Cameras and lamps count from 1.
    bool renderCaptureConfiguration(const base::CaptureParameters& configuration, float* color,
                                    float* alpha) const override;

protected:
    /// All but the factors.
    bool loadMatFac(nodes::ZelChunkedDataNode& node, const color::ColorSpecPointer& target,
                    base::TextureOrigin origin, base::ProgressListener* listener);
    FactorUser keepFactors();
    uint64_t countStoredTexels() const;

    MatFac matFac_;
    std::vector<ChannelFactors> factors_;
    std::optional<SynthesisTable> synthesis_;
    // Where a view's factors begin, and where its rows do in them.
    uint64_t factorsPerView_ = 0;
    uint64_t rowsPerView_ = 0;

private:
    uint64_t findTexel(const TexelPosition& position) const;
};

/// Each channel has one pair of factors, for all pairs of directions.
class DfmfCPU final : public MatFacCPU
{
public:
    bool canDecode(const container::ZelRepresentationNode& representation) const override;
    bool loadFromNode(container::ZelRepresentationNode& representation, const color::ColorSpecPointer& target,
                      base::TextureOrigin origin, base::ProgressListener* listener) override;
};

/// Each view has factors of its own.
class DpvfCPU final : public MatFacCPU
{
public:
    bool canDecode(const container::ZelRepresentationNode& representation) const override;
    bool loadFromNode(container::ZelRepresentationNode& representation, const color::ColorSpecPointer& target,
                      base::TextureOrigin origin, base::ProgressListener* listener) override;
};

} // namespace zel::decode
