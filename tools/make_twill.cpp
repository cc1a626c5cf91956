// Writes the material of the examples: a twill of copper and carbon fibres below clear varnish.

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <vector>

#include "support/material_builder.h"

using namespace zel::test;

namespace {

// The weave repeats every four yarns, so the number of yarns must stay a multiple of four for the
// pattern to continue across opposite edges. 256 texels cover 16 mm, which makes a yarn 2 mm wide.
constexpr int kNumYarns = 8, kYarnTexels = 32, kSize = kNumYarns * kYarnTexels;
constexpr float kSizeMM = 16.0f;

/// Always the same noise for the same numbers, from -1 to 1.
float noise(uint32_t a, uint32_t b)
{
    // Unsigned arithmetic wraps, so the hash is the same on every run.
    uint32_t x = a * 0x9E3779B9u ^ b * 0x85EBCA6Bu;
    x = (x ^ x >> 16) * 0x7FEB352Du;
    x = (x ^ x >> 15) * 0x846CA68Bu;
    return static_cast<float>(x ^ x >> 16) * 0x1p-31f - 1.0f;
}

struct Textures
{
    // Filled in step by addTexel, row by row: three floats per texel for color and normal, one for
    // rotation.
    std::vector<float> color, normal, rotation;

    void addTexel(int column, int row)
    {
        const int weftYarn = row / kYarnTexels;
        const int warpYarn = column / kYarnTexels;
        const float x = (column % kYarnTexels + 0.5f) / kYarnTexels;
        const float y = (row % kYarnTexels + 0.5f) / kYarnTexels;
        // Each yarn goes over two others and below the next two; its neighbour does so one yarn later.
        const int step = (weftYarn + warpYarn) % 4;
        const bool isWarp = step < 2;
        // Runs from -1 to 1 over the two cells in which a yarn lies on top, with 0 at their
        // border. In row 40, column 0, step is 1 and y is 0.265625, which is also the result.
        const float along = (step % 2 + (isWarp ? y : x)) - 1.0f;
        const float across = 2.0f * (isWarp ? x : y) - 1.0f;

        // The offset gives weft fibres the numbers 256 to 511, so that they share no noise with
        // warp fibres.
        const int fibre = isWarp ? column : row + kSize;
        const int piece = (isWarp ? row : column) / 16;
        // Pieces count from 1 because 0 is the noise of the whole fibre. The factor stays within
        // 0.67 and 1.33, which keeps even copper's red below 1.
        const float shine = 1.0f + 0.25f * noise(fibre, 0) + 0.08f * noise(fibre, piece + 1);
        // At a corner of the float the sum falls to about -0.2, hence the clamp.
        const float depth = std::max(
            1.0f - 0.75f * std::pow(std::abs(across), 6.0f) - 0.45f * std::pow(std::abs(along), 8.0f), 0.0f);

        const float tiltAcross = 0.42f * across + 0.06f * noise(fibre, 99);
        const float tiltAlong = 0.34f * along * along * along;
        const float right = isWarp ? tiltAcross : tiltAlong;
        const float down = isWarp ? tiltAlong : tiltAcross;
        const float length = std::sqrt(right * right + down * down + 1.0f);
        // Rows count downwards while the normal's y points up, hence the minus.
        normal.insert(normal.end(), {right / length, -down / length, 1.0f / length});

        const float copper[] = {0.73f, 0.28f, 0.11f};
        const float carbon[] = {0.044f, 0.050f, 0.061f};
        for (const float channel : isWarp ? copper : carbon)
            color.push_back(channel * shine * depth);
        // Warp fibres run along the columns, a quarter turn from the weft.
        rotation.push_back(isWarp ? 1.57079633f : 0.0f);
    }
};

/// Ten bits are enough, and pack well.
std::vector<float> rounded(std::vector<float> values)
{
    // 0.73 becomes 748 / 1024 = 0.73046875; no value moves by more than 1 / 2048.
    for (float& value : values)
        value = std::round(value * 1024.0f) / 1024.0f;
    return values;
}

} // namespace

int main(int argc, char** argv)
{
    if (argc != 2) {
        std::fprintf(stderr, "usage: %s MATERIAL.zel\n", argv[0]);
        return 2;
    }
    Textures textures;
    // Rows must be the outer loop, from the top, to match the width and the "TOP_LEFT" origin
    // given below.
    for (int row = 0; row < kSize; ++row)
        for (int column = 0; column < kSize; ++column)
            textures.addTexel(column, row);

    const ZelFileBuilder file;
    MaterialBuilder material(file, "Varnished twill");
    const auto varnish = material.addRepresentation("ClearCoatFilter", "SVBRDF");
    material.set(varnish, "IOR", {.values = {1.5f}});
    // With these models it has a compatibility profile, by which many hosts choose.
    const auto models =
        varnish.group("@Input", "SummationOperator").group("@Operands", "Enumeration<Representation>");
    const auto diffuse = models.group("0", "LambertDiffuseModel");
    const auto specular = models.group("1", "GGXSpecularModel");
    specular.set("Anisotropic", true).set("Fresnel", true).set("FresnelVariant", "Schlick1994");

    const auto set = [&](const GroupBuilder& model, const char* name, const std::vector<float>& values,
                         const char* colorSpec) {
        material.set(model, name,
                     {.width = kSize,
                      .height = kSize,
                      .values = rounded(values),
                      .sizeMM = kSizeMM,
                      .colorSpec = colorSpec,
                      .origin = "TOP_LEFT"});
    };
    material.set(diffuse, "Color", {.values = {0.012f, 0.008f, 0.006f}, .colorSpec = "sRGB,E"});
    set(diffuse, "Normal", textures.normal, "");
    set(specular, "Color", textures.color, "sRGB,E");
    material.set(specular, "Lobes", {.values = {0.14f, 0.42f}}); // along the fibres, and across
    set(specular, "AnisoRotation", textures.rotation, "");
    material.set(specular, "Fresnel", {.values = {0.9f}});
    // Saving writes only what has been built so far, so it comes last.
    file.save(argv[1]);
}
