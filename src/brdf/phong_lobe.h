#pragma once

#include "base/model_enumerations.h"
#include "brdf/direction_pair.h"

namespace zel::brdf {

// Powers of cosines: around the mirrored light for Phong lobes, between normal and half vector for
// Blinn-Phong lobes. Stored exponents were fitted against each lobe as it stands here, with the cosine of the
// light or without.

/// Equal for isotropic lobes.
struct PhongExponents
{
    float u;
    float v;
};

inline float cosinePower(float cosine, float exponent)
{
    return cosine > 0.0f ? std::pow(std::min(cosine, 1.0f), exponent) : 0.0f;
}

struct PhongLobe
{
    static constexpr auto type = base::SpecularModelTypeWords::Phong;
    static constexpr bool isLogarithmic = true; ///< the parameter is log2 of the exponent
    static constexpr int numExponents = 1;

    static float evaluate(const DirectionPair& pair, const PhongExponents& n)
    {
        return cosinePower(dotVector3(reflectDirection(pair.light, pair.normal), pair.view), n.u);
    }
};
struct Phong75Lobe : PhongLobe
{
    static constexpr bool isLogarithmic = false;
    static float getNormalization(const PhongExponents&) { return kInversePi; }
};
struct PhongNormalizedLobe : PhongLobe
{
    static float getNormalization(const PhongExponents& n) { return (n.u + 1.0f) * kInversePi / 2.0f; }
};
struct PhongCosineLobe93 : PhongLobe
{
    static float getNormalization(const PhongExponents& n) { return (n.u + 2.0f) * kInversePi / 2.0f; }
    static float evaluate(const DirectionPair& pair, const PhongExponents& n)
    {
        return PhongLobe::evaluate(pair, n) * pair.cosLight;
    }
};

struct BlinnPhongLobe
{
    static constexpr auto type = base::SpecularModelTypeWords::BlinnPhong;
    static constexpr bool isLogarithmic = true;
    static constexpr int numExponents = 1;

    static float evaluate(const DirectionPair& pair, const PhongExponents& n)
    {
        return cosinePower(pair.cosHalf, n.u);
    }
};
struct BlinnPhong77Lobe : BlinnPhongLobe
{
    static constexpr bool isLogarithmic = false;
    static float getNormalization(const PhongExponents&) { return kInversePi; }
};
struct BlinnPhongNormalizedLobe : BlinnPhongLobe
{
    static float getNormalization(const PhongExponents& n) { return (n.u + 2.0f) * kInversePi / 8.0f; }
};
struct BlinnPhongVRayLobe : BlinnPhongLobe
{
    static float getNormalization(const PhongExponents& n) { return (n.u + 1.0f) * kInversePi / 8.0f; }
    static float evaluate(const DirectionPair& pair, const PhongExponents& n)
    {
        return BlinnPhongLobe::evaluate(pair, n) / std::max(pair.cosViewHalf, 1e-6f);
    }
};
struct BlinnPhongCosineLobe : BlinnPhongLobe
{
    static float getNormalization(const PhongExponents& n) { return (n.u + 6.0f) * kInversePi / 8.0f; }
    static float evaluate(const DirectionPair& pair, const PhongExponents& n)
    {
        return BlinnPhongLobe::evaluate(pair, n) * pair.cosLight;
    }
};
/// "Ashikhmin2000"
struct BlinnPhongASLobe : BlinnPhongVRayLobe
{
    static float evaluate(const DirectionPair& pair, const PhongExponents& n)
    {
        return BlinnPhongVRayLobe::evaluate(pair, n) / std::max({pair.cosView, 1e-6f, pair.cosLight});
    }
};
/// Its axes are x and y of the directions' own frame, whatever the rotation.
struct BlinnPhongASLobeAnisotropic : BlinnPhongASLobe
{
    static constexpr int numExponents = 2;

    static float getNormalization(const PhongExponents& n)
    {
        return std::sqrt((n.u + 1.0f) * (n.v + 1.0f)) * kInversePi / 8.0f;
    }
    static float evaluate(const DirectionPair& pair, const PhongExponents& n)
    {
        const Vector3& h = pair.half;
        // 1 - h.z * h.z would be all rounding errors close to the normal.
        const float x2 = h.x * h.x, y2 = h.y * h.y;
        const float n12 = h.z < 1.0f ? (n.u * x2 + n.v * y2) / std::max(x2 + y2, 1e-30f) : 0.0f;
        return BlinnPhongASLobe::evaluate(pair, {n12, n12});
    }
};

} // namespace zel::brdf
