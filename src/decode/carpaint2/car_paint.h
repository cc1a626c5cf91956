#pragma once

#include <algorithm>
#include <vector>

#include "base/half_conversion.h"
#include "base/progress_listener.h"
#include "brdf/layers/coating_layer.h"
#include "color/color_spec.h"
#include "container/node_classes.h"
#include "items/representation_item.h"

namespace zel::decode::carpaint2 {

// A car paint's tables are stored by two angles between the directions below its clear coat: theta F, from
// the normal to the half vector, and theta I, from there to the light. Both run from 0 to 90 degrees.

/// Of representations, and of their colour tables.
inline constexpr container::Version kLowestVersion{1, 1, 0};

/// The sparkle of the metal flakes: patches of texels for equal bins of the two angles.
struct CarPaintFlakeData
{
    // Bins over 90 degrees. There are patches only for the first of them.
    uint64_t numThetaF = 0;
    uint64_t numThetaI = 0;

    /// The patches, one a slice. Empty when the paint has no flakes.
    base::Texture<base::half> patches;
    /// Which patch each pair of bins has: all that the first theta I has, by theta F, then those of the next.
    std::vector<uint32_t> table;
    /// Where the patches of each theta I begin in the table, and where the last ones end.
    std::vector<uint32_t> rowStarts{0};

    // The size of a patch; 0 when unknown.
    float patchWidthMM = 0.0f;
    float patchHeightMM = 0.0f;
    base::TextureOrigin textureOrigin;
    color::ColorSpecPointer colorSpec;

    size_t numRows() const { return rowStarts.size() - 1; }
};

/// A metallic paint as it is stored: the colours of a table times a grey reflectance, the flakes, and the
/// clear coat over both.
struct CarPaintBRDF
{
    enum class Model { CookTorrance, GGX };
    struct Lobe
    {
        float coefficient, roughness, f0;
    };
    static constexpr size_t kMaxLobes = 5;
    using ColorTable = base::Texture<float>;

    Model model = Model::CookTorrance;
    bool hasNormalizedFresnel = false; ///< whether the coefficients already hold F0
    float diffuse = 0.0f;
    std::vector<Lobe> lobes;
    ColorTable colorTable; ///< theta F from left to right, theta I from top to bottom
    color::ColorSpecPointer colorTableSpec;
    brdf::CoatingLayer coating; ///< without an item when there is no coat
    CarPaintFlakeData flakes;

    /// 1 without a coat. No paint has one that bends light away from its normal.
    float getCoatIor() const { return std::max(1.0f, brdf::getCoatIor(coating.getIor())); }
};

/// What decoders of car paints keep beside the paint: factors on how it looks, and the ways to their target's
/// colours.
class CarPaintBase
{
public:
    float brdfScale = 1.0f;
    float flakeScale = 1.0f;
    float flakeBoost = 0.0f; ///< how much more bright flakes shine: a share of their squared value
    // Only shaders know these two.
    float clearcoatScale = 1.0f;
    float hueRotation = 0.0f;

    const color::ColorTransformPointer& colorTableTransform() const { return colorTableTransform_; }
    /// The same object as the table's where flakes have the same colours, and for a paint without any.
    const color::ColorTransformPointer& flakeTransform() const { return flakeTransform_; }

protected:
    ~CarPaintBase() = default;

    // Both throw std::runtime_error with the reason for a refusal. The listener may be null.

    void loadFromNode(const container::ZelRepresentationNode& node, CarPaintBRDF& paint,
                      const color::ColorSpecPointer& target, base::ProgressListener* listener);
    void createFromItem(const items::ZelRepresentationItem& item, CarPaintBRDF& paint,
                        const color::ColorSpecPointer& target, base::ProgressListener* listener);

private:
    void readItem(const items::ZelRepresentationItem& item, CarPaintBRDF& paint,
                  const color::ColorSpecPointer& target, base::ProgressListener* listener);

    color::ColorTransformPointer colorTableTransform_;
    color::ColorTransformPointer flakeTransform_;
};

} // namespace zel::decode::carpaint2
