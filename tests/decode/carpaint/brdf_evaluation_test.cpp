#include "decode/carpaint/brdf_evaluation.h"

#include <cmath>

#include <gtest/gtest.h>

namespace zel::decode::carpaint {
namespace {

using Model = CarPaintData::Model;
constexpr float kPi = 3.14159265f;
constexpr Vector3 kUp{0, 0, 1};
constexpr Vector3 kLeft{-0.6f, 0, 0.8f}, kRight{0.6f, 0, 0.8f};

TEST(FirstCarPaintBrdf, ReflectsBelowItsCoat)
{
    const float transmitted = 0.96f * 0.96f; // glass reflects 4 % on the way in and as much on the way out
    const struct
    {
        const char* name;
        Model model;
        float ior;
        CarPaintData::Lobe lobe;
        Vector3 light, view;
        float expected;
    } cases[] = {
        // c F0 / (pi m^2)
        {"along the normal", Model::Cpa, 1, {2, 0.5f, 0.04f}, kUp, kUp, 2 * 0.04f / (kPi * 0.25f)},
        // F = F0 + (1 - F0) (1 - 0.8)^5, and grooves that hide nothing up to the light's 0.8
        {"mirrored",
         Model::Cpa,
         1,
         {2, 0.5f, 0.04f},
         kLeft,
         kRight,
         2 * (0.04f + 0.96f * 0.00032f) / (kPi * 0.25f * 0.8f)},
        {"below glass", Model::Cpa, 1.5f, {2, 0.5f, 0.04f}, kUp, kUp, transmitted * 0.08f / (kPi * 0.25f)},
        {"spread by it",
         Model::CpaCompressed,
         1.5f,
         {2, 0.5f, 0.04f},
         kUp,
         kUp,
         transmitted * 0.08f / (kPi * 0.25f * 2.25f)},
        {"black", Model::CpaTarvik, 1, {2, 0.5f, 0.04f}, kUp, kUp, 0},
        {"a mirror reflects nothing else", Model::Cpa, 1, {2, 0, 0.04f}, kUp, kUp, 0},
        {"no light enters a thinner coat at this angle", Model::Cpa, 0.5f, {2, 0.5f, 0.04f}, kLeft, kUp, 0},
    };
    for (const auto& [name, model, ior, lobe, light, view, expected] : cases) {
        CarPaintData paint;
        paint.model = model;
        paint.binderIor = ior;
        paint.lobes = {lobe};
        EXPECT_NEAR(evalCpaBrdf(paint, light, view), expected, 1e-5f) << name;
    }
    CarPaintData diffuse;
    diffuse.diffuse = 0.5f;
    EXPECT_NEAR(evalCpaBrdf(diffuse, kLeft, kUp), 0.5f / kPi * 0.8f, 1e-6f);
}

TEST(FirstCarPaintBrdf, LooksUpColoursByHalfVectorAndDifference)
{
    // Values are linear along each axis: theta H, theta D and phi D count hundreds, tens and ones.
    CarPaintBrdfTable table(4, 2, 2, 3);
    for (int i = 0; i < 16; ++i)
        table.data()[3 * i + 1] = static_cast<float>(100 * (i / 8) + 10 * (i / 4 % 2) + i % 4);
    const float s30 = 0.5f, c30 = std::sqrt(0.75f), diagonal = s30 * std::sqrt(0.5f);
    const struct
    {
        const char* name;
        Vector3 light, view;
        float expected;
    } cases[] = {
        // Both thetas are 30 degrees, a third of the way.
        {"the light leans away from the view", {c30, 0, s30}, kUp, 100 / 3.0f + 10 / 3.0f},
        {"the view leans away from the light", kUp, {c30, 0, s30}, 100 / 3.0f + 10 / 3.0f + 2},
        // The half vector is the normal, so phi D counts from the y axis.
        {"mirrored", {s30, 0, c30}, {-s30, 0, c30}, 10 / 3.0f + 3},
        {"between the last azimuth and the first",
         {diagonal, diagonal, c30},
         {-diagonal, -diagonal, c30},
         10 / 3.0f + 1.5f},
    };
    for (const auto& [name, light, view, expected] : cases) {
        const auto color = interpolateCarPaintBrdfTable(table, light, view);
        // Small angles come from cosines near 1, of which single precision keeps little.
        EXPECT_NEAR(color[1], expected, 0.03f) << name;
        EXPECT_EQ(color[0], 0) << name;
    }
    const float strange = std::nanf("");
    interpolateCarPaintBrdfTable(table, {strange, 0, 1}, {1e30f, 1e30f, 1});
}

} // namespace
} // namespace zel::decode::carpaint
