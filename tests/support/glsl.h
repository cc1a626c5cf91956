/*
 * Lets shader code compile as C++ by supplying GLSL's vectors, a matrix, operators and built-in
 * functions. Arithmetic between two vectors is written out by component, and ZEL_GLSL_VECTOR
 * builds the forms with a scalar, the lengths and the blends on top of it, so the order of
 * declarations matters. A shader's uniforms become inline variables, which a host can assign and
 * which several source files share. The macros ignore the namespace: after this header, the word
 * uniform means inline everywhere in the including file.
 */
#pragma once

#include <algorithm>
#include <array>
#include <cmath>

namespace zel::test::glsl {

// What shaders are written with, as far as the library's own code for them uses it: that compiles here too.

#define uniform inline
// Takes a variable number of arguments because the commas between the elements separate macro
// arguments: LIST(1, 2, 3) becomes { 1, 2, 3 }.
#define LIST(...)                                                                                            \
    {                                                                                                        \
        __VA_ARGS__                                                                                          \
    }

// Components start at zero, where GLSL leaves an unset variable undefined, so a result that
// depends on one can differ on a real GPU.
struct vec2
{
    float x = 0, y = 0;

    vec2() = default;
    // Not explicit, which is what lets the functions below return a plain {x, y}.
    vec2(float x, float y) : x(x), y(y) {}
    // Explicit, so that a number turns into a vector only where the code says so, as in GLSL.
    explicit vec2(float all) : vec2(all, all) {}
    // Names vec3 before its definition, which is enough for a declaration. The body has to wait
    // until vec3 is complete.
    explicit vec2(struct vec3 v);
};
struct vec3
{
    float x = 0, y = 0, z = 0;

    vec3() = default;
    vec3(float x, float y, float z) : x(x), y(y), z(z) {}
    explicit vec3(float all) : vec3(all, all, all) {}
    vec3(vec2 v, float z) : vec3(v.x, v.y, z) {}

    // Returns a copy, so components can be read but not assigned by index. Any index other than 0
    // and 1 gives z.
    float operator[](int i) const { return i == 0 ? x : i == 1 ? y : z; }
};
// Drops z, as GLSL does when it makes a shorter vector from a longer one.
inline vec2::vec2(vec3 v) : vec2(v.x, v.y) {}

// Both overloads of dot have to precede the use of ZEL_GLSL_VECTOR, whose length calls them.
inline float dot(vec2 a, vec2 b)
{
    return a.x * b.x + a.y * b.y;
}
inline float dot(vec3 a, vec3 b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z;
}

inline vec2 operator+(vec2 a, vec2 b)
{
    return {a.x + b.x, a.y + b.y};
}
inline vec2 operator-(vec2 a, vec2 b)
{
    return {a.x - b.x, a.y - b.y};
}
// By component, not a dot product: (1, 2) * (3, 4) is (3, 8).
inline vec2 operator*(vec2 a, vec2 b)
{
    return {a.x * b.x, a.y * b.y};
}
inline vec2 operator/(vec2 a, vec2 b)
{
    return {a.x / b.x, a.y / b.y};
}
inline vec3 operator+(vec3 a, vec3 b)
{
    return {a.x + b.x, a.y + b.y, a.z + b.z};
}
inline vec3 operator-(vec3 a, vec3 b)
{
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}
inline vec3 operator*(vec3 a, vec3 b)
{
    return {a.x * b.x, a.y * b.y, a.z * b.z};
}
inline vec3 operator/(vec3 a, vec3 b)
{
    return {a.x / b.x, a.y / b.y, a.z / b.z};
}

// Defines for one vector type what follows from its four operators and dot, which must exist
// already. A scalar is spread over all components first: (1, 2, 3) - 1 becomes (1, 2, 3) - (1, 1,
// 1) = (0, 1, 2). A number divided by a vector isn't provided and doesn't compile. The blend
// doesn't clamp t, and gives a for 0 and b for 1. To normalize a zero vector divides 0 by 0 and
// gives NaN in each component.
#define ZEL_GLSL_VECTOR(vec)                                                                                 \
    inline vec operator-(vec v)                                                                              \
    {                                                                                                        \
        return vec(0) - v;                                                                                   \
    }                                                                                                        \
    inline vec operator+(vec v, float s)                                                                     \
    {                                                                                                        \
        return v + vec(s);                                                                                   \
    }                                                                                                        \
    inline vec operator-(vec v, float s)                                                                     \
    {                                                                                                        \
        return v - vec(s);                                                                                   \
    }                                                                                                        \
    inline vec operator*(vec v, float s)                                                                     \
    {                                                                                                        \
        return v * vec(s);                                                                                   \
    }                                                                                                        \
    inline vec operator/(vec v, float s)                                                                     \
    {                                                                                                        \
        return v / vec(s);                                                                                   \
    }                                                                                                        \
    inline vec operator+(float s, vec v)                                                                     \
    {                                                                                                        \
        return vec(s) + v;                                                                                   \
    }                                                                                                        \
    inline vec operator-(float s, vec v)                                                                     \
    {                                                                                                        \
        return vec(s) - v;                                                                                   \
    }                                                                                                        \
    inline vec operator*(float s, vec v)                                                                     \
    {                                                                                                        \
        return vec(s) * v;                                                                                   \
    }                                                                                                        \
    inline vec& operator+=(vec& a, vec b)                                                                    \
    {                                                                                                        \
        return a = a + b;                                                                                    \
    }                                                                                                        \
    inline vec& operator*=(vec& a, vec b)                                                                    \
    {                                                                                                        \
        return a = a * b;                                                                                    \
    }                                                                                                        \
    inline vec& operator*=(vec& a, float s)                                                                  \
    {                                                                                                        \
        return a = a * s;                                                                                    \
    }                                                                                                        \
    inline vec mix(vec a, vec b, float t)                                                                    \
    {                                                                                                        \
        return a * (1 - t) + b * t;                                                                          \
    }                                                                                                        \
    inline float length(vec v)                                                                               \
    {                                                                                                        \
        return std::sqrt(dot(v, v));                                                                         \
    }                                                                                                        \
    inline vec normalize(vec v)                                                                              \
    {                                                                                                        \
        return v / length(v);                                                                                \
    }
// Expanded only here, after the operators of both types. A further vector type would need its own
// operators and dot above this line.
ZEL_GLSL_VECTOR(vec2)
ZEL_GLSL_VECTOR(vec3)
#undef ZEL_GLSL_VECTOR

inline float min(float a, float b)
{
    return std::min(a, b);
}
inline float max(float a, float b)
{
    return std::max(a, b);
}
// Limits each component by the same number, so the direction of the vector can change.
inline vec3 min(vec3 v, float s)
{
    return {min(v.x, s), min(v.y, s), min(v.z, s)};
}
inline vec3 max(vec3 v, float s)
{
    return {max(v.x, s), max(v.y, s), max(v.z, s)};
}
// Goes beyond the ends when t leaves 0 to 1: mix(2, 4, 1.5) is 2 * -0.5 + 4 * 1.5 = 5.
inline float mix(float a, float b, float t)
{
    return a * (1 - t) + b * t;
}
// An integer exponent is converted to float, which keeps the result a float. std::pow of a float
// and an int would compute in double.
inline float pow(float base, float exponent)
{
    return std::pow(base, exponent);
}
inline float exp2(float x)
{
    return std::exp2(x);
}
inline float log2(float x)
{
    return std::log2(x);
}
// Rounds the quotient down, so the result takes the sign of b: mod(-1, 4) is -1 - 4 * -1 = 3,
// where std::fmod gives -1.
inline float mod(float a, float b)
{
    return a - b * std::floor(a / b);
}
// Measured from the next lower integer, so -0.25 gives 0.75 and coordinates repeat without a
// mirror at zero.
inline vec2 fract(vec2 v)
{
    return {v.x - std::floor(v.x), v.y - std::floor(v.y)};
}
inline float atan(float x)
{
    return std::atan(x);
}
// GLSL calls this atan as well, with y first. The signs of both arguments choose the quadrant:
// atan(1, -1) is 3/4 pi, while atan(-1) of the quotient is -1/4 pi.
inline float atan(float y, float x)
{
    return std::atan2(y, x);
}
using std::abs, std::acos, std::cos, std::exp, std::floor, std::sin, std::sqrt;

// Right-handed: x cross y gives z, and swapping the arguments flips the sign.
inline vec3 cross(vec3 a, vec3 b)
{
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
// The incident direction points towards the surface, and n must have unit length. With n = (0, 0,
// 1), (1, 0, -1) becomes (1, 0, 1).
inline vec3 reflect(vec3 incident, vec3 n)
{
    return incident - 2 * dot(n, incident) * n;
}
// Needs unit vectors, with the incident one pointing against n. The ratio eta is the refractive
// index on the incident side divided by that on the far side; for 1 the ray passes unchanged.
inline vec3 refract(vec3 incident, vec3 n, float eta)
{
    // By Snell's law, k is the squared cosine of the refracted ray. A negative one means total
    // internal reflection, which GLSL answers with a zero vector: eta = 1.5 and cosine = -0.5 give
    // 1 - 2.25 * 0.75 = -0.6875.
    const float cosine = dot(n, incident), k = 1 - eta * eta * (1 - cosine * cosine);
    return k < 0 ? vec3(0) : eta * incident - (eta * cosine + std::sqrt(k)) * n;
}

/// Three columns, which a host sets one after another.
struct mat3
{
    // All zero until they are set, so a matrix that the host forgets maps everything to zero.
    std::array<vec3, 3> columns;
};
// Adds up the columns weighted by the components of v, as GLSL does for a matrix on the left. The
// first column is therefore the image of (1, 0, 0); filling in rows instead would apply the
// transpose.
inline vec3 operator*(const mat3& m, vec3 v)
{
    return m.columns[0] * v.x + m.columns[1] * v.y + m.columns[2] * v.z;
}

} // namespace zel::test::glsl
