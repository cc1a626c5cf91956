/*
 * Evaluates a GGX material of random textures directly, as a yardstick for a decoder. The same
 * textures can be written into a material under construction, so that both sides start from equal
 * values. An evaluation turns the sample's position into an index, gathers the texel there and
 * applies the formula to it and the two directions. A texel points into its textures, which must
 * outlive it.
 */
#pragma once

// A GGX material without any library: its textures and its formula.

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "sampled_evaluation.h"
#include "support/material_builder.h"

namespace zel {

// Small enough for the cache: with larger textures, both sides only wait for memory.
constexpr int kSize = 64;

// Channels lie side by side: three floats per texel for the colours and normals, one for
// `roughness` and `f0`.
struct Textures
{
    std::vector<float> diffuse, specular, normal, roughness, f0;
};

inline Textures makeTextures()
{
    // A fixed seed gives the same textures in each run.
    std::mt19937 random(1);
    // The lower bound also keeps `f0` away from zero, by which evaluateFormula divides.
    std::uniform_real_distribution<float> uniform(0.1f, 0.9f);
    const auto draw = [&](int numChannels) {
        std::vector<float> values(kSize * kSize * numChannels);
        for (float& value : values)
            value = uniform(random);
        return values;
    };
    // Within braces the draws run from left to right, so each texture gets the same part of the
    // random sequence with any compiler.
    Textures textures{draw(3), draw(3), draw(3), draw(1), draw(1)};
    for (size_t i = 2; i < textures.normal.size(); i += 3)
        textures.normal[i] += 2.0f; // mostly upright
    return textures;
}

/// The textures become those of a stored material, with their colours in that specification.
inline void setTextures(test::MaterialBuilder& material, const test::GroupBuilder& diffuse,
                        const test::GroupBuilder& specular, const Textures& textures,
                        std::string_view colorSpec = "sRGB,E")
{
    const auto set = [&](const test::GroupBuilder& model, const char* name, const std::vector<float>& values,
                         std::string_view spec) {
        material.set(model, name,
                     {.width = kSize,
                      .height = kSize,
                      .values = values,
                      .sizeMM = 50.0f,
                      .colorSpec = spec,
                      .origin = "TOP_LEFT"});
    };
    set(diffuse, "Color", textures.diffuse, colorSpec);
    set(diffuse, "Normal", textures.normal, "");
    set(specular, "Color", textures.specular, colorSpec);
    set(specular, "Lobes", textures.roughness, "");
    set(specular, "Fresnel", textures.f0, "");
}

struct Texel
{
    const float *diffuse, *specular;
    float f0, roughness;
    float normal[3];
};

inline int texelAt(const float* position)
{
    // Textures repeat: -0.25 becomes 0.75 and texel 48. Just below zero, as at -1e-9, the
    // difference rounds to 1 and would give texel 64, hence the limit.
    const auto texelOf = [](float coordinate) {
        return std::min(static_cast<int>((coordinate - std::floor(coordinate)) * kSize), kSize - 1);
    };
    return texelOf(position[1]) * kSize + texelOf(position[0]);
}

inline Texel fetchTexel(const Textures& textures, int index)
{
    Texel texel{&textures.diffuse[3 * index],
                &textures.specular[3 * index],
                textures.f0[index],
                textures.roughness[index],
                {}};
    // Stored normals aren't of unit length; the formula relies on this division.
    const float* stored = &textures.normal[3 * index];
    const float length = std::sqrt(dot(stored, stored));
    for (int i = 0; i < 3; ++i)
        texel.normal[i] = stored[i] / length;
    return texel;
}

/// Without a needless division, but exact for narrow lobes: 1 - cos^2 would lose the digits that decide them.
inline void evaluateFormula(const Texel& texel, const Sample& sample, float* out)
{
    constexpr float kPi = 3.14159265f;
    const float f0 = texel.f0;
    const float a2 = texel.roughness * texel.roughness;
    const float* n = texel.normal;
    const float* l = sample.light;
    const float* v = sample.view;
    float h[3] = {l[0] + v[0], l[1] + v[1], l[2] + v[2]};
    const float inverse = 1.0f / std::sqrt(dot(h, h));
    for (float& value : h)
        value *= inverse;
    const float nl = std::max(0.0f, dot(n, l));
    const float nv = dot(n, v);
    const float nh = dot(n, h);
    const float m = 1.0f - dot(v, h);
    const float fresnel = f0 + (1.0f - f0) * m * m * m * m * m;
    // The usual GGX denominator, cos^2 * a2 + sin^2, with sin^2 taken as the squared length of the
    // part of `h` across the normal. Where `h` meets the normal, `t` is just a2.
    float t = nh * nh * a2;
    for (int i = 0; i < 3; ++i)
        t += (h[i] - nh * n[i]) * (h[i] - nh * n[i]);
    // Smith's masking with its numerator already cancelled against the 4 * nl * nv of the
    // microfacet formula, so the lobe is only divided by it.
    const float masking =
        (nl + std::sqrt(a2 + (1.0f - a2) * nl * nl)) * (nv + std::sqrt(a2 + (1.0f - a2) * nv * nv));
    // Dividing by `f0` makes the specular colour the reflectance at normal incidence, where
    // `fresnel` equals `f0`. Lights below the surface and views at or below the limit get no lobe.
    const float lobe = nl > 0.0f && nv > 0.0087f ? fresnel * a2 * nl / (kPi * t * t * masking * f0) : 0.0f;
    for (int c = 0; c < 3; ++c)
        out[c] = nl * (1.0f / kPi) * texel.diffuse[c] + lobe * texel.specular[c];
}

} // namespace zel
