#pragma once

// What the formulas of both generations of car paints have in common.

#include <cmath>
#include <vector>

#include "sampled_evaluation.h"

namespace zel {

constexpr float kIor = 1.5f; ///< of the coat

struct Lobe
{
    float coefficient, roughness, f0;
};
constexpr Lobe kLobes[] = {{0.5f, 0.1f, 0.04f}, {1.0f, 0.3f, 0.04f}, {2.0f, 0.6f, 0.04f}};

inline std::vector<float> makeNoise(uint64_t count)
{
    std::vector<float> values(count);
    uint32_t state = 1;
    for (float& value : values)
        value = static_cast<float>((state = state * 1664525 + 1013904223) >> 24) / 256;
    return values;
}

inline void normalize(float* v)
{
    const float length = std::sqrt(dot(v, v));
    for (int i = 0; i < 3; ++i)
        v[i] /= length;
}

/// Into glass along the normal; the share that enters.
inline float refract(const float* outside, float* inside)
{
    const float cosine = outside[2];
    const float inner = std::sqrt(1 - (1 - cosine * cosine) / (kIor * kIor));
    const float s = (cosine - kIor * inner) / (cosine + kIor * inner);
    const float p = (inner - kIor * cosine) / (inner + kIor * cosine);
    inside[0] = outside[0] / kIor;
    inside[1] = outside[1] / kIor;
    inside[2] = inner;
    return 1 - 0.5f * (s * s + p * p);
}

} // namespace zel
