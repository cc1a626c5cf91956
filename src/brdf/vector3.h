#pragma once

#include <cmath>

namespace zel::brdf {

inline constexpr float kPi = 3.14159265f;
inline constexpr float kInversePi = 0.31830989f;

/// A direction or a normal. All directions point away from the surface.
struct Vector3
{
    float x = 0.0f;
    float y = 0.0f;
    float z = 0.0f;
};

constexpr Vector3 operator+(const Vector3& a, const Vector3& b)
{
    return {a.x + b.x, a.y + b.y, a.z + b.z};
}
constexpr Vector3 operator-(const Vector3& a, const Vector3& b)
{
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}
constexpr Vector3 operator-(const Vector3& v)
{
    return {-v.x, -v.y, -v.z};
}
constexpr Vector3 operator*(float s, const Vector3& v)
{
    return {s * v.x, s * v.y, s * v.z};
}

constexpr float dotVector3(const Vector3& a, const Vector3& b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z;
}

constexpr Vector3 crossVector3(const Vector3& a, const Vector3& b)
{
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

/// Scaled to unit length; the zero vector stays as it is.
inline Vector3 normalizeVector3(const Vector3& v)
{
    const float length = std::sqrt(dotVector3(v, v));
    return length == 0.0f ? v : 1.0f / length * v;
}

/// The mirror image of `v` about the unit vector `n`.
constexpr Vector3 reflectDirection(const Vector3& v, const Vector3& n)
{
    return 2.0f * dotVector3(v, n) * n - v;
}

struct TangentFrame
{
    Vector3 tangent;
    Vector3 bitangent;
};

/// The frame of an anisotropic lobe around the unit vector `n`. (tangent, bitangent, n) is left-handed: for n
/// = z and no rotation the bitangent is -y, and a positive angle turns the tangent towards it. Both are zero
/// for a normal along y.
inline TangentFrame buildRotatedTangentFrame(const Vector3& n, float angle)
{
    const Vector3 t = normalizeVector3({n.z, 0.0f, -n.x});
    const Vector3 b = crossVector3(t, n);
    const float c = std::cos(angle);
    const float s = std::sin(angle);
    return {c * t + s * b, c * b - s * t};
}

} // namespace zel::brdf
