#pragma once

#include "decode/carpaint/car_paint.h"
#include "decode/cpu/cpu_decoder.h"

namespace zel::decode {

/// Decodes car paints of the first generation. The factors of its base may be changed between evaluations.
class CarPaintCPU final : public CPUDecoder, public carpaint::CarPaintBase
{
public:
    void eval(const TexelPosition& position, const Vector3& light, const Vector3& view, float* color,
              float* alpha) const override;
    void evalDiracReflection(const TexelPosition& position, const Vector3& light, float* color,
                             Vector3& mirrored) const override;
    TabulatedBrdfResolution getTabulatedBrdfResolution() const override { return {16, 16, 128, 16, 1}; }
    bool hasCoatingWithDiracReflection() const override { return data_.binderIor != 1.0f; }

    bool canDecode(const container::ZelRepresentationNode& representation) const override;
    /// Throws std::runtime_error for a paint that it can't read.
    bool loadFromNode(container::ZelRepresentationNode& representation, const color::ColorSpecPointer& target,
                      base::TextureOrigin origin, base::ProgressListener* listener) override;

private:
    std::array<float, 3> evalFlakes(const TexelPosition& position, const Vector3& light,
                                    const Vector3& view) const;

    carpaint::CarPaintData data_;
};

} // namespace zel::decode
