#pragma once

#include <vector>

#include "base/matrix3.h"
#include "base/progress_listener.h"
#include "color/color_spec.h"
#include "decode/carpaint/flake_btf.h"

namespace zel::decode::carpaint {

/// The paint's colours by the angles of half vector and difference (see brdf/half_difference.h): phi D from
/// left to right, theta D from top to bottom and theta H by slices. The thetas run from 0 to 90 degrees, with
/// a texel at either end, and phi D goes around once.
using CarPaintBrdfTable = base::Texture<float>;

/// A metallic paint as it is stored: the colours of a table times a grey reflectance, which is seen through a
/// clear coat, and the flakes.
struct CarPaintData
{
    enum class Model {
        Cpa,
        CpaCompressed, ///< the coat spreads the light that leaves it over a wider solid angle
        CpaTarvik,     ///< reflects nothing but the flakes
    };
    struct Lobe
    {
        float coefficient = 0.0f, spread = 0.0f, f0 = 0.0f;
    };
    static constexpr size_t kMaxLobes = 5;

    Model model = Model::Cpa;
    float binderIor = 1.0f; ///< of the coat; 1 where there is none
    float diffuse = 0.0f;
    std::vector<Lobe> lobes;
    CarPaintBrdfTable table;
    FlakeBtf flakes;
};

/// What decoders of car paints keep beside the paint: factors on how it looks, and the way to their target's
/// colours.
class CarPaintBase
{
public:
    float brdfScale = 1.0f;
    float flakeScale = 1.0f;
    float clearcoatScale = 1.0f; ///< for shaders
    bool flakeBoost = false;     ///< whether bright flakes shine more than they were measured to
    float hueRotation = 0.0f;    ///< in degrees

    const base::Matrix3& colorMatrix() const { return colorMatrix_; }

protected:
    ~CarPaintBase() = default;

    /// Also sets the factors that the material's default preset has. A table of the lights that the flakes
    /// need may be stored in the file. Throws std::runtime_error with the reason for a refusal. The listener
    /// may be null.
    void loadFromNode(const container::ZelRepresentationNode& node, CarPaintData& data,
                      const color::ColorSpec& target, base::ProgressListener* listener);

private:
    base::Matrix3 colorMatrix_{};
};

} // namespace zel::decode::carpaint
