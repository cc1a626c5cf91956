#pragma once

#include <functional>

#include "decode/cpu/cpu_decoder.h"
#include "decode/svbrdf/svbrdf_evaluation.h"

namespace zel::decode {

/// What decoders of SVBRDFs share, whatever these are read from.
class SvbrdfCPUBase : public CPUDecoder
{
public:
    void eval(const TexelPosition& position, const Vector3& light, const Vector3& view, float* color,
              float* alpha) const override;
    void evalDiracTransmission(const TexelPosition& position, const Vector3& light,
                               float* color) const override;
    void evalDiracReflection(const TexelPosition& position, const Vector3& light, float* color,
                             Vector3& mirrored) const override;

    void prefetchTexelForEval(const TexelPosition& position, float* texel) const override;

    TabulatedBrdfResolution getTabulatedBrdfResolution() const override
    {
        return {16, 16, 128, 16, getWidthPixel() * getHeightPixel() > 1 ? 8u : 1u};
    }

    bool hasAlphaTransparency() const override;
    bool hasDiracTransmission() const override;
    bool hasCoatingWithDiracReflection() const override;

    bool canDecode(const container::ZelRepresentationNode& representation) const override;

    const Svbrdf& svbrdf() const { return *surface_->svbrdf; }
    /// For whoever reads the same texels; it may outlive the decoder.
    const std::shared_ptr<const SampledSvbrdf>& surface() const { return surface_; }
    /// The parameter's values, or its default where the material has none. They are those that files hold,
    /// but for colours that were converted for the decoder, and normals that got unit length.
    items::TexturePointer getParameterTexture(RepresentationParameter parameter, base::TextureOrigin origin,
                                              const std::optional<base::ImageExtents>& extents) const;

protected:
    /// Takes what `load` has filled, and lets its exceptions through. False when the origin is none.
    bool loadSvbrdf(const std::function<void(Svbrdf&)>& load, base::TextureOrigin origin);

private:
    std::shared_ptr<const SampledSvbrdf> surface_; ///< null until the decoder is loaded
};

/// Decodes SVBRDFs, those that preserve energy included.
class SvbrdfCPU final : public SvbrdfCPUBase
{
public:
    bool canCreateFromItem() const override { return true; }
    bool loadFromNode(container::ZelRepresentationNode& representation, const color::ColorSpecPointer& target,
                      base::TextureOrigin origin, base::ProgressListener* listener) override;
    bool createFromItem(items::ZelRepresentationItem* item, const color::ColorSpecPointer& target,
                        base::TextureOrigin origin, base::ProgressListener* listener) override;

private:
    /// False when `load` throws, with the reason in the log.
    bool tryToLoadSvbrdf(const std::function<void(Svbrdf&)>& load, base::TextureOrigin origin);
};

} // namespace zel::decode
