#pragma once

#include <algorithm>
#include <array>
#include <cmath>

#include "brdf/vector3.h"

namespace zel::decode {

using brdf::Vector3;

/// How one texel reflects, as far as draws need it: with some probability like a diffuse surface, else like
/// one of its specular lobes.
struct LobeMixture
{
    Vector3 normal;
    float rotation = 0.0f;
    float diffuse = 1.0f;         ///< the probability
    const float* lobes = nullptr; ///< as reflectance models take them
    int numLobes = 1;
    bool isAnisotropic = false;

    struct Lobe
    {
        float x, y, weight; ///< roughness along each tangent
    };
    /// As stored.
    Lobe lobeAt(int index) const
    {
        const int numRoughnesses = isAnisotropic ? 2 : 1;
        const bool hasWeight = numLobes > 1;
        const float* values = lobes + index * (numRoughnesses + hasWeight);
        return {values[0], values[numRoughnesses - 1], hasWeight ? values[numRoughnesses] : 1.0f};
    }
};

// Half vectors of the two kinds of lobe, drawn by their slope. Slopes count in roughnesses along each
// tangent.

struct GgxFacets
{
    static constexpr float kDefaultRoughness = 0.5f, kMaxRoughness = 1.0f;

    static float drawSlope(float random) { return std::sqrt(random / (1.0f - random)); }
    static float density(float squaredSlope, float area, float cosHalf)
    {
        const float t = 1.0f + squaredSlope;
        return 1.0f / (brdf::kPi * area * cosHalf * cosHalf * cosHalf * t * t);
    }
    /// Draws get wider towards grazing views, where a lobe reflects more at its sides than its facets tell.
    static float widen(float cosView) { return 1.2f - 0.2f * std::sqrt(cosView); }
    static float diffuseProbability(float diffuse, float specular)
    {
        return diffuse + specular >= 1e-8f ? diffuse / (diffuse + specular) : 0.5f;
    }
};

struct WardFacets
{
    static constexpr float kDefaultRoughness = 0.3f, kMaxRoughness = 1e6f;

    static float drawSlope(float random) { return std::sqrt(-std::log(std::max(random, 1e-8f))); }
    static float density(float squaredSlope, float area, float cosHalf)
    {
        return std::exp(-squaredSlope) / (brdf::kPi * area * cosHalf * cosHalf * cosHalf);
    }
    static float widen(float) { return 1.0f; }
    /// Each part is drawn now and then.
    static float diffuseProbability(float diffuse, float specular)
    {
        const float sum = diffuse + specular;
        if (!(sum > 1e-7f))
            return 1.0f;
        const float a = std::max(diffuse / sum, 0.1f), b = std::max(specular / sum, 0.1f);
        return a / (a + b);
    }
};

/// The mixture as it is seen from one side.
template <class Facets>
class ViewedMixture
{
public:
    ViewedMixture(const LobeMixture& mixture, const Vector3& view)
        : mixture_(mixture),
          frame_(mixture.isAnisotropic ? brdf::buildRotatedTangentFrame(mixture.normal, mixture.rotation)
                                       : brdf::buildRotatedTangentFrame(mixture.normal, 0.0f)),
          view_(toLocal(view)), isVisible_(view_.z > 0.0f || view.z > 0.0f)
    {
        if (!(view_.z > 0.0f))
            return;
        widening_ = Facets::widen(view_.z);
        if (mixture.numLobes > 1) {
            totalWeight_ = 0.0f;
            for (int i = 0; i < mixture.numLobes; ++i)
                totalWeight_ += lobeAt(i).weight;
        }
        diffuse_ = totalWeight_ > 0.0f ? mixture.diffuse : 1.0f;
    }

    /// Answers the density of the drawn light. That is 0 for a light from below the surface, which stands for
    /// any draw that failed.
    float sample(const std::array<float, 3>& random, Vector3& light) const
    {
        if (const float drawn = draw(random, light); drawn > 0.0f && light.z > 0.0f)
            return drawn;
        light = {0.0f, 0.0f, -1.0f};
        return 0.0f;
    }

    /// The same for any light that the texel itself sees: what bends it, such as a coat, may have brought it
    /// from above the surface.
    float draw(const std::array<float, 3>& random, Vector3& light) const
    {
        if (!isVisible_)
            return 0.0f;
        Vector3 local, half;
        if (random[0] < diffuse_) {
            const float radius = std::sqrt(random[1]), phi = 2.0f * brdf::kPi * random[2];
            local = {radius * std::cos(phi), radius * std::sin(phi),
                     std::sqrt(std::max(0.0f, 1.0f - random[1]))};
            half = brdf::normalizeVector3(view_ + local);
        } else {
            half = drawHalf(chooseLobe((random[0] - diffuse_) / (1.0f - diffuse_)), random[1], random[2]);
            if (dotVector3(half, view_) < 0.0f)
                half = -half;
            local = brdf::reflectDirection(view_, half);
        }
        light = local.x * frame_.tangent + local.y * frame_.bitangent + local.z * mixture_.normal;
        return density(local, half);
    }

    float pdf(const Vector3& light) const
    {
        if (!isVisible_)
            return 0.0f;
        const Vector3 local = toLocal(light);
        return density(local, brdf::normalizeVector3(view_ + local));
    }

private:
    using Lobe = LobeMixture::Lobe;

    Vector3 toLocal(const Vector3& v) const
    {
        return {dotVector3(v, frame_.tangent), dotVector3(v, frame_.bitangent),
                dotVector3(v, mixture_.normal)};
    }

    /// A mirror's lobe would be missed by all light but its own, so there is a smallest roughness.
    float toRoughness(float stored) const
    {
        const float alpha = std::isfinite(stored) ? std::abs(stored) : Facets::kDefaultRoughness;
        return std::max(0.003f, std::min(alpha, Facets::kMaxRoughness) * widening_);
    }
    Lobe lobeAt(int index) const
    {
        const auto [x, y, weight] = mixture_.lobeAt(index);
        const float roughnessX = toRoughness(x);
        return {roughnessX, mixture_.isAnisotropic ? toRoughness(y) : roughnessX,
                weight > 0.0f ? std::min(weight, 1.0f) : 0.0f};
    }
    Lobe chooseLobe(float random) const
    {
        Lobe lobe = lobeAt(0);
        float sum = lobe.weight;
        for (int i = 1; i < mixture_.numLobes && random * totalWeight_ >= sum; ++i) {
            const Lobe next = lobeAt(i);
            sum += next.weight;
            if (next.weight > 0.0f)
                lobe = next;
        }
        return lobe;
    }

    Vector3 drawHalf(const Lobe& lobe, float first, float second) const
    {
        // Hosts may spread one of the two numbers more evenly, and know which one is the angle.
        const float angle = 2.0f * brdf::kPi * (mixture_.isAnisotropic ? first : second);
        const float slope = Facets::drawSlope(mixture_.isAnisotropic ? second : first);
        return brdf::normalizeVector3(
            {slope * lobe.x * std::cos(angle), slope * lobe.y * std::sin(angle), 1.0f});
    }

    float density(const Vector3& local, const Vector3& half) const
    {
        const float ofDiffuse = diffuse_ * std::max(0.0f, local.z) * brdf::kInversePi;
        if (!(local.z > 0.0f) || diffuse_ == 1.0f)
            return ofDiffuse;
        float ofHalf = 0.0f;
        for (int i = 0; i < mixture_.numLobes; ++i) {
            const Lobe lobe = lobeAt(i);
            if (lobe.weight == 0.0f)
                continue;
            const float x = half.x / (half.z * lobe.x), y = half.y / (half.z * lobe.y);
            ofHalf += lobe.weight / totalWeight_ * Facets::density(x * x + y * y, lobe.x * lobe.y, half.z);
        }
        const float density = ofDiffuse + (1.0f - diffuse_) * ofHalf / (4.0f * dotVector3(half, view_));
        // For light and view on the horizon, it may have any value.
        return density > 0.0f && std::isfinite(density) ? density : 0.0f;
    }

    const LobeMixture& mixture_;
    const brdf::TangentFrame frame_;
    const Vector3 view_;
    const bool isVisible_; ///< the view is above the surface's horizon or the texel's own
    float widening_ = 1.0f;
    float totalWeight_ = 1.0f;
    float diffuse_ = 1.0f; ///< also for a view from behind the texel, which sees no lobes
};

} // namespace zel::decode
