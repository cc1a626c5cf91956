#pragma once

#include <functional>

#include "decode/carpaint2/car_paint.h"
#include "decode/carpaint2/inner_directions.h"
#include "decode/cpu/cpu_decoder.h"

namespace zel::decode {

/// Decodes car paints of the second generation. The factors of its base may be changed between evaluations.
class Cpa2CPU final : public CPUDecoder, public carpaint2::CarPaintBase
{
public:
    const carpaint2::CarPaintBRDF& paint() const { return paint_; }

    void eval(const TexelPosition& position, const Vector3& light, const Vector3& view, float* color,
              float* alpha) const override;
    void evalDiracReflection(const TexelPosition& position, const Vector3& light, float* color,
                             Vector3& mirrored) const override;
    TabulatedBrdfResolution getTabulatedBrdfResolution() const override { return {16, 16, 128, 16, 1}; }
    bool hasCoatingWithDiracReflection() const override { return paint_.coating.item() != nullptr; }

    bool canDecode(const container::ZelRepresentationNode& representation) const override;
    bool canCreateFromItem() const override { return true; }
    bool loadFromNode(container::ZelRepresentationNode& representation, const color::ColorSpecPointer& target,
                      base::TextureOrigin origin, base::ProgressListener* listener) override;
    bool createFromItem(items::ZelRepresentationItem* item, const color::ColorSpecPointer& target,
                        base::TextureOrigin origin, base::ProgressListener* listener) override;

private:
    /// How often a texture repeats over the decoder's extent: once where either size isn't known. Negative
    /// for v where the texture's rows count from the other edge.
    struct Repetition
    {
        float u = 1.0f, v = 1.0f;
    };
    Repetition getRepetition(double widthMM, double heightMM) const;

    /// False when `readPaint` throws, with the reason in the log.
    bool load(const std::function<void()>& readPaint);
    void prepareEvaluation();
    carpaint2::CoatPoint getCoatAt(const TexelPosition& position) const;
    template <class Count>
    void addFlakes(const TexelPosition& position, const carpaint2::InnerDirections& directions, float* color,
                   Count numChannels) const;

    carpaint2::CarPaintBRDF paint_;

    // What is the same for every evaluation, settled when the paint is loaded.
    std::shared_ptr<const brdf::ClearCoatTransmissionModel> coatTransmission_;
    bool hasTargetColors_ = false; ///< so that the colour table needs no conversion
    carpaint2::CoatPoint coat_;
    items::ResourcePointer coatNormals_; ///< null when the coat has the same normal everywhere
    Repetition coatRepetition_, flakeRepetition_;
};

} // namespace zel::decode
