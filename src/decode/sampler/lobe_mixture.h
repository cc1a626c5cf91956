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
    float coatIor = 1.0f;  ///< above 1 for a coat that bends light; `normal` is the coat's then
    Vector3 innerNormal{}; ///< that of the lobes below such a coat
};

// Half vectors of the two kinds of lobe, drawn by their slope. Slopes count in roughnesses along each
// tangent.

struct GgxFacets
{
    static constexpr float kDefaultRoughness = 0.5f, kMaxRoughness = 1.0f;
    /// Coats widen lobes up to this: the sides of such a one reach far enough.
    static constexpr float kMaxCoatedRoughness = 0.3f;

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
    static constexpr float kDefaultRoughness = 0.3f, kMaxRoughness = 1e6f, kMaxCoatedRoughness = 1.0f;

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

/// The mixture as it is seen from one side. Without `kBendsLight`, coats don't count, which is faster.
template <class Facets, bool kBendsLight = false>
class ViewedMixture
{
public:
    ViewedMixture(const LobeMixture& mixture, const Vector3& view)
        : mixture_(mixture),
          frame_(mixture.isAnisotropic ? brdf::buildRotatedTangentFrame(mixture.normal, mixture.rotation)
                                       : brdf::buildRotatedTangentFrame(mixture.normal, 0.0f)),
          view_(toLocal(view)), isVisible_(view_.z > 0.0f || view.z > 0.0f)
    {
        if (!(view_.z > 0.0f) || (kBendsLight && mixture.coatIor > 1.0f && !enterCoat()))
            return;
        numLobes_ = mixture.numLobes;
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
        if (const float drawn = isVisible_ ? draw(random, light) : 0.0f; drawn > 0.0f)
            return drawn;
        light = {0.0f, 0.0f, -1.0f};
        return 0.0f;
    }

    float pdf(const Vector3& light) const
    {
        if (!isVisible_)
            return 0.0f;
        const Vector3 local = toLocal(light);
        return density(local, brdf::normalizeVector3(view_ + local));
    }

private:
    struct Lobe
    {
        float x, y, weight;
        float middleX = 0.0f, middleY = 0.0f; ///< slopes
    };

    Vector3 toLocal(const Vector3& v) const
    {
        return {dotVector3(v, frame_.tangent), dotVector3(v, frame_.bitangent),
                dotVector3(v, mixture_.normal)};
    }

    /// False when the lobes turn away from the view inside the coat.
    bool enterCoat()
    {
        const float ior = mixture_.coatIor;
        Vector3 inside = 1.0f / ior * view_;
        inside.z = std::sqrt(1.0f - inside.x * inside.x - inside.y * inside.y);
        innerNormal_ = toLocal(mixture_.innerNormal);
        const float mirrored = brdf::reflectDirection(inside, innerNormal_).z;
        cosInside_ = ior * (inside.z + mirrored);
        squaredCosOutside_ = std::max(0.0f, 1.0f - ior * ior * (1.0f - mirrored * mirrored));
        return innerNormal_.z > 0.0f && cosInside_ > 0.0f;
    }
    /// Light bends away from the normal where it leaves the coat, so that slopes look steeper from outside:
    /// by the ratio of the cosines. Rough lobes also reflect light that leaves less flatly.
    void leaveCoat(Lobe& lobe) const
    {
        const float spread = mixture_.coatIor * std::min(lobe.x, lobe.y);
        const float factor = cosInside_ / (view_.z + std::sqrt(squaredCosOutside_ + spread));
        lobe.middleX = factor * innerNormal_.x / innerNormal_.z;
        lobe.middleY = factor * innerNormal_.y / innerNormal_.z;
        lobe.x = std::max(lobe.x, std::min(factor * lobe.x, Facets::kMaxCoatedRoughness));
        lobe.y = std::max(lobe.y, std::min(factor * lobe.y, Facets::kMaxCoatedRoughness));
    }

    /// A mirror's lobe would be missed by all light but its own, so there is a smallest roughness.
    float toRoughness(float stored) const
    {
        const float alpha = std::isfinite(stored) ? std::abs(stored) : Facets::kDefaultRoughness;
        return std::max(0.003f, std::min(alpha, Facets::kMaxRoughness) * widening_);
    }
    Lobe lobeAt(int index) const
    {
        const int numRoughnesses = mixture_.isAnisotropic ? 2 : 1;
        const bool hasWeight = mixture_.numLobes > 1;
        const float* values = mixture_.lobes + index * (numRoughnesses + hasWeight);
        const float x = toRoughness(values[0]);
        const float weight = hasWeight ? values[numRoughnesses] : 1.0f;
        Lobe lobe{x, mixture_.isAnisotropic ? toRoughness(values[1]) : x,
                  weight > 0.0f ? std::min(weight, 1.0f) : 0.0f};
        if (kBendsLight && cosInside_ > 0.0f)
            leaveCoat(lobe);
        return lobe;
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

    float draw(const std::array<float, 3>& random, Vector3& light) const
    {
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
        return light.z > 0.0f ? density(local, half) : 0.0f;
    }

    Vector3 drawHalf(const Lobe& lobe, float first, float second) const
    {
        // Hosts may spread one of the two numbers more evenly, and know which one is the angle.
        const float angle = 2.0f * brdf::kPi * (mixture_.isAnisotropic ? first : second);
        const float slope = Facets::drawSlope(mixture_.isAnisotropic ? second : first);
        return brdf::normalizeVector3({lobe.middleX + slope * lobe.x * std::cos(angle),
                                       lobe.middleY + slope * lobe.y * std::sin(angle), 1.0f});
    }

    float density(const Vector3& local, const Vector3& half) const
    {
        const float cosViewHalf = dotVector3(half, view_);
        constexpr float kLeast = 1e-6f; // for light and view on the horizon, where densities have no limit
        if (!(local.z > 0.0f && half.z > kLeast && cosViewHalf > kLeast))
            return diffuse_ * std::max(0.0f, local.z) * brdf::kInversePi;
        float ofHalf = 0.0f;
        for (int i = 0; i < numLobes_; ++i) {
            const Lobe lobe = lobeAt(i);
            if (lobe.weight == 0.0f)
                continue;
            const float shift = kBendsLight ? half.z : 0.0f;
            const float x = (half.x - shift * lobe.middleX) / (half.z * lobe.x);
            const float y = (half.y - shift * lobe.middleY) / (half.z * lobe.y);
            ofHalf += lobe.weight / totalWeight_ * Facets::density(x * x + y * y, lobe.x * lobe.y, half.z);
        }
        return diffuse_ * local.z * brdf::kInversePi + (1.0f - diffuse_) * ofHalf / (4.0f * cosViewHalf);
    }

    const LobeMixture& mixture_;
    const brdf::TangentFrame frame_;
    const Vector3 view_;
    const bool isVisible_; ///< the view is above the surface, or at least above the texel's own horizon
    int numLobes_ = 0;     ///< that the view sees
    float widening_ = 1.0f;
    float totalWeight_ = 1.0f;
    float diffuse_ = 1.0f; ///< also for a view from behind the texel, which sees no lobes

    // For a coat that bends light.
    Vector3 innerNormal_;
    float cosInside_ = 0.0f;         ///< of the view and its mirror image, times the refractive index
    float squaredCosOutside_ = 0.0f; ///< of the mirror image
};

} // namespace zel::decode
