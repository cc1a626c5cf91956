#pragma once

#include "brdf/fresnel.h"
#include "decode/sampler/lobe_mixture.h"

namespace zel::decode {

/// A mixture below a coat that bends light, as it is seen from outside. Lobes are drawn among the directions
/// below the coat, where they have the shape of their facets. Then the light leaves the coat, and a draw that
/// can't has failed.
template <class Facets>
class CoatedMixture
{
public:
    /// `lobes` draws no diffuse light: that has the probability `diffuse` here, outside the coat.
    CoatedMixture(const LobeMixture& lobes, float diffuse, const Vector3& coatNormal, float coatIor,
                  const Vector3& view)
        : normal_(coatNormal), ior_(coatIor), view_(view), below_(lobes, enter(view).direction),
          diffuse_(diffuse + (1.0f - diffuse) * getDiffuseShare(lobes))
    {
    }

    float sample(const std::array<float, 3>& random, Vector3& light) const
    {
        const auto [choice, first, second] = random;
        float drawn;
        if (choice < diffuse_) {
            // A point of the sphere on top of the surface, seen from the surface: diffuse light without a
            // frame.
            const float radius = 2.0f * std::sqrt(first * (1.0f - first)), phi = 2.0f * brdf::kPi * second;
            light = brdf::normalizeVector3(
                normal_ + Vector3{radius * std::cos(phi), radius * std::sin(phi), 1.0f - 2.0f * first});
            drawn = pdf(light);
        } else {
            Vector3 below;
            drawn = below_.draw({(choice - diffuse_) / (1.0f - diffuse_), first, second}, below);
            const brdf::Refraction leaving = brdf::refractDirection(-normal_, below, ior_, 1.0f);
            light = leaving.direction;
            drawn = drawn > 0.0f ? density(drawn, -leaving.cosIncident, leaving.cosRefracted) : 0.0f;
        }
        if (drawn > 0.0f && light.z > 0.0f)
            return drawn;
        light = {0.0f, 0.0f, -1.0f};
        return 0.0f;
    }

    float pdf(const Vector3& light) const
    {
        const brdf::Refraction entering = enter(light);
        return density(below_.pdf(entering.direction), entering.cosRefracted, -entering.cosIncident);
    }

private:
    /// The rougher a lobe, the fewer of its draws leave the coat, and the more it looks like diffuse light.
    static float getDiffuseShare(const LobeMixture& lobes)
    {
        float share = 1.0f;
        for (int i = 0; i < lobes.numLobes; ++i) {
            const auto [x, y, weight] = lobes.lobeAt(i);
            share = std::min({share, 2.0f * std::abs(x), 2.0f * std::abs(y)});
        }
        return share;
    }

    brdf::Refraction enter(const Vector3& direction) const
    {
        return brdf::refractDirection(-normal_, direction, 1.0f, ior_);
    }
    /// The coat spreads light over a larger solid angle.
    float density(float ofLobes, float cosBelow, float cosLight) const
    {
        if (!(cosBelow > 0.0f && cosLight > 0.0f && dotVector3(normal_, view_) > 0.0f))
            return 0.0f;
        return cosLight *
               (diffuse_ * brdf::kInversePi + (1.0f - diffuse_) * ofLobes / (ior_ * ior_ * cosBelow));
    }

    const Vector3 normal_;
    const float ior_;
    const Vector3 view_;
    const ViewedMixture<Facets> below_;
    const float diffuse_; ///< the probability
};

} // namespace zel::decode
