#pragma once

#include <algorithm>
#include <cmath>

#include "base/image.h"
#include "base/representation_parameter.h"
#include "brdf/bounded_parameters.h"

namespace zel::brdf {

// Some Ward models store their roughness as a covariance: (sigma x, covariance, sigma y), where the outer two
// are roughnesses and only the middle one is an entry of the matrix.

struct SymmetricMatrix2
{
    float xx;
    float xy;
    float yy;

    float determinant() const { return xx * yy - xy * xy; }
};

/// The covariance is limited so that the matrix can always be inverted; very different roughnesses allow
/// none.
inline SymmetricMatrix2 wardCovarianceMatrix(const float* lobe)
{
    const float x = kRoughnessRanges[0].limit(lobe[0]);
    const float y = kRoughnessRanges[0].limit(lobe[2]);
    const float low = std::min(x, y);
    const float high = std::max(x, y);
    const float limit = high * high > 10.0f * low * low ? 0.0f : (high - low) * low;
    return {x * x, std::clamp(lobe[1], -limit, limit), y * y};
}

/// The area of the ellipse over pi: what the product of two roughnesses is to other layouts.
inline float wardCovarianceSqrtDeterminant(const float* lobe)
{
    return std::sqrt(wardCovarianceMatrix(lobe).determinant());
}

/// For specular lobes `source` holds covariances: they become the roughnesses along the ellipse's axes, the
/// larger first. For the anisotropic rotation it holds angles and `lobes` the covariances: they become the
/// angle of the longer axis. Both textures may be null. False, and nothing written, for other parameters and
/// for textures that don't fit.
bool convertWardCovarianceTexture(base::RepresentationParameter parameter, base::Texture<float>& output,
                                  const base::ImageExtents& extents, const base::Texture<float>* source,
                                  const base::Texture<float>* lobes);

} // namespace zel::brdf
