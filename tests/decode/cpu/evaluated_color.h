/*
 * Helpers for decoder tests: one evaluates a decoder at a place for a pair of directions, the
 * other compares two colours channel by channel within a tolerance.
 */
#pragma once

#include <array>

#include <gtest/gtest.h>

#include "decode/cpu/cpu_decoder.h"

namespace zel::decode {

using Color = std::array<float, 3>;

inline constexpr Vector3 kUp{0, 0, 1};

/// Of an opaque material.
inline Color eval(const CPUDecoder& decoder, const TexelPosition& position = {}, const Vector3& light = kUp,
                  const Vector3& view = kUp)
{
    // The -1 makes an output that the decoder leaves unwritten stand out.
    Color color{-1, -1, -1};
    float alpha = -1;
    decoder.eval(position, light, view, color.data(), &alpha);
    EXPECT_EQ(alpha, 1);
    return color;
}

inline void expectColor(const Color& color, const Color& expected, float tolerance = 1e-6f)
{
    for (int i = 0; i < 3; ++i)
        EXPECT_NEAR(color[i], expected[i], tolerance) << "channel " << i;
}

} // namespace zel::decode
