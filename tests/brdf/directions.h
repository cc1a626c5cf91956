#pragma once

#include <numbers>

#include "brdf/brdf_model.h"

namespace zel::brdf {

/// The unit vector at these angles in degrees from z and, around it, from x.
inline Vector3 direction(double theta, double phi = 0.0)
{
    const double t = theta * std::numbers::pi / 180.0;
    const double p = phi * std::numbers::pi / 180.0;
    return {static_cast<float>(std::sin(t) * std::cos(p)), static_cast<float>(std::sin(t) * std::sin(p)),
            static_cast<float>(std::cos(t))};
}

/// The integral of value(direction) over the hemisphere around z, by the midpoint rule in `steps` steps of
/// the polar angle and twice as many of the azimuth.
template <class Value>
double integrateHemisphere(int steps, Value value)
{
    const double step = 90.0 / steps;
    const double area = std::pow(step * std::numbers::pi / 180.0, 2) * 2.0;
    double sum = 0.0;
    for (int i = 0; i < steps; ++i)
        for (int k = 0; k < 2 * steps; ++k) {
            const double theta = (i + 0.5) * step;
            sum += value(direction(theta, (k + 0.5) * 2.0 * step)) *
                   std::sin(theta * std::numbers::pi / 180.0) * area;
        }
    return sum;
}

/// One channel's reflectance of a texel whose normal is z.
inline float evaluate(const LambertBasedBrdfModel& model, const Vector3& light, const Vector3& view,
                      float diffuse, float specular, const float* lobe, float fresnel = 1.0f,
                      float rotation = 0.0f)
{
    TexelParameters texel;
    texel.rotation = rotation;
    texel.diffuse = &diffuse;
    texel.specular = &specular;
    texel.lobe = lobe;
    texel.fresnel = &fresnel;
    float out = 0.0f;
    model.evaluateBrdfTermsBatch(texel, light, view, &out, 1);
    return out;
}

} // namespace zel::brdf
