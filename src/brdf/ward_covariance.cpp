/*
 * Converts textures of Ward covariance lobes into either two roughnesses or a rotation per pixel.
 * Both come from the matrix of the pixel: the roots of its eigenvalues are the roughnesses, the
 * longer axis first, and the direction of that axis is added to any rotation given.
 */
#include "brdf/ward_covariance.h"

#include "brdf/vector3.h"

namespace zel::brdf {
namespace {

using base::RepresentationParameter;

constexpr float kHalfPi = 0.5f * kPi;

float eigenvalueDistance(const SymmetricMatrix2& m)
{
    return std::hypot(m.xx - m.yy, 2.0f * m.xy);
}

/// The angle of the longer axis. Positive angles turn towards -y.
float majorAxisAngle(const SymmetricMatrix2& m)
{
    // The half-angle formula for the axis. d vanishes if the matrix is round or its longer axis is
    // y, and both give a quarter turn.
    const float d = m.xx - m.yy + eigenvalueDistance(m);
    return d <= 5.9604645e-8f ? kHalfPi : std::atan2(-2.0f * m.xy, d);
}

/// An axis has no direction: its angle is kept in (-pi/2, pi/2].
float limitAxisAngle(float angle)
{
    // fmod keeps the sign of its input, hence the two cases. An angle of 2 leaves 0.43 and becomes
    // -1.14, and -pi/2 leaves 0 and becomes pi/2.
    const float f = std::fmod(angle + kHalfPi, kPi);
    return f > 0.0f ? f - kHalfPi : f + kHalfPi;
}

} // namespace

bool convertWardCovarianceTexture(RepresentationParameter parameter, base::Texture<float>& output,
                                  const base::ImageExtents& extents, const base::Texture<float>* source,
                                  const base::Texture<float>* lobes)
{
    const bool wantsLobes = parameter == RepresentationParameter::SpecularLobes;
    if (!wantsLobes && parameter != RepresentationParameter::AnisotropicRotation)
        return false;
    // `source` holds the covariances when lobes are wanted, but the rotations when a rotation is.
    const base::Texture<float>* covariances = wantsLobes ? source : lobes;
    const base::Texture<float>* rotations = wantsLobes ? nullptr : source;
    const auto fits = [&](const base::Texture<float>* texture, uint64_t channels) {
        return !texture || texture->extents() ==
                               base::ImageExtents{extents.width, extents.height, extents.depth, channels};
    };
    // A null texture fits and is replaced by defaults below. A refusal leaves the output as it
    // was.
    if (!fits(covariances, 3) || !fits(rotations, 1))
        return false;

    output.setSize(extents.width, extents.height, extents.depth, wantsLobes ? 2 : 1);
    float* out = output.data();
    for (uint64_t i = 0; i < output.numPixels(); ++i) {
        static constexpr float kNoLobe[] = {base::kDefaultLobeParameter, 0.0f, base::kDefaultLobeParameter};
        const SymmetricMatrix2 m = wardCovarianceMatrix(covariances ? covariances->data() + 3 * i : kNoLobe);
        if (wantsLobes) {
            // The eigenvalues are half of sum plus or minus distance: 0.1 and 0.06 give 0.08 and
            // 0.02. Rounding could push the smaller one below zero, so it is limited before the
            // root.
            const float sum = m.xx + m.yy;
            const float distance = eigenvalueDistance(m);
            *out++ = std::sqrt(0.5f * (sum + distance));
            *out++ = std::sqrt(std::max(0.0f, 0.5f * (sum - distance)));
        } else {
            *out++ = limitAxisAngle(majorAxisAngle(m) + (rotations ? rotations->data()[i] : 0.0f));
        }
    }
    return true;
}

} // namespace zel::brdf
