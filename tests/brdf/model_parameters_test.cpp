/*
 * Checks how a GGX model handles its parameters before, during and after a fit, without evaluating
 * any reflection. Roughnesses and F0 are turned into variables for an optimizer and back, with
 * limits, starting values, priors and penalties around them. Lobes are flat float arrays: one
 * roughness, or two if anisotropic, followed by a weight when there are several lobes. The number
 * of values a call reads or writes therefore depends on the options given to makeGgxModel, and the
 * buffers here are sized to match.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "brdf/ggx_model.h"

namespace zel::brdf {
namespace {

using base::RepresentationParameter;
using base::TargetSystem;
using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;

constexpr float kInfinity = std::numeric_limits<float>::infinity();
constexpr float kQuarterTurn = 1.57079633f;

TEST(ModelParameters, CanonicalLobesHaveTheirSmallerRoughnessFirst)
{
    const struct
    {
        const char* name;
        int numLobes;
        std::vector<float> lobe, expectedLobe;
        float rotation, expectedRotation;
    } cases[] = {
        {"swapped", 1, {0.2f, 0.1f}, {0.1f, 0.2f}, 0.3f, 0.3f - kQuarterTurn},
        {"swapped, negative angle", 1, {0.2f, 0.1f}, {0.1f, 0.2f}, -0.3f, -0.3f + kQuarterTurn},
        {"in order", 1, {0.1f, 0.2f}, {0.1f, 0.2f}, 0.3f, 0.3f},
        {"nearly round", 1, {0.31f, 0.3f}, {0.305f, 0.305f}, 0.3f, 0.0f},
        {"first lobe round",
         2,
         {0.3f, 0.3f, 0.5f, 0.4f, 0.1f, 0.5f},
         {0.3f, 0.3f, 0.5f, 0.4f, 0.1f, 0.5f},
         0.3f,
         0.3f},
        {"both swapped",
         2,
         {0.4f, 0.1f, 0.5f, 0.1f, 0.4f, 0.5f},
         {0.1f, 0.4f, 0.5f, 0.4f, 0.1f, 0.5f},
         0.3f,
         0.3f - kQuarterTurn},
    };
    for (const auto& c : cases) {
        const auto model = makeGgxModel({.isAnisotropic = true, .numLobes = c.numLobes});
        std::vector<float> lobe = c.lobe;
        float rotation = c.rotation;
        // Works in place on both the lobe and the rotation, hence the copies above.
        model->canonicalizeLobeParameters(lobe.data(), rotation);
        EXPECT_THAT(lobe, Pointwise(FloatNear(1e-6f), c.expectedLobe)) << c.name;
        EXPECT_NEAR(rotation, c.expectedRotation, 1e-6f) << c.name;
    }
}

TEST(ModelParameters, FitsFindTheirParametersAgain)
{
    const auto model = makeGgxModel({.isAnisotropic = true, .numLobes = 2});
    // The weights 0.75 and 0.25 add up to one already, so restoring, which normalizes them, must
    // give them back unchanged.
    const std::vector<float> lobe = {0.1f, 0.2f, 0.75f, 0.3f, 0.5f, 0.25f};
    for (float f0 : {0.015f, 0.04f, 0.5f, 1.0f}) {
        // Two lobes of two roughnesses and a weight make six variables, and F0 is the seventh.
        std::vector<float> variables(7), lobeBack(6);
        float f0Back = 0.0f;
        model->prepareSpecularParametersForBoundedOptimization(lobe.data(), &f0, variables.data());
        model->restoreParametersFromBoundedOptimization(variables.data(), lobeBack.data(), &f0Back, 0);
        EXPECT_THAT(lobeBack, Pointwise(FloatNear(1e-6f), lobe));
        EXPECT_NEAR(f0Back, f0, 1e-5f);
        // The Fresnel factor alone comes first.
        model->prepareSpecularParametersForBoundedOptimization(nullptr, &f0, variables.data());
        model->restoreParametersFromBoundedOptimization(variables.data(), nullptr, &f0Back, 0);
        EXPECT_NEAR(f0Back, f0, 1e-5f);
    }
}

// Variables run against roughness: in range 1, 0.5 gives 0.1 / 0.5 = 0.2. Results are held between
// 0.003 and 0.6 in range 0 and between 0.095 and 0.35 in range 1, so 0 and minus infinity end at
// the rough limit and huge values at the smooth one.
TEST(ModelParameters, RestoredRoughnessesStayInTheRangeOfTheFit)
{
    const auto model = makeGgxModel({});
    const struct
    {
        float variable;
        uint32_t range;
        float expected;
    } cases[] = {{0.0f, 0, 0.6f},  {1000.0f, 0, 0.003f}, {-kInfinity, 0, 0.6f}, {kInfinity, 0, 0.003f},
                 {0.0f, 1, 0.35f}, {1000.0f, 1, 0.095f}, {0.5f, 1, 0.2f}};
    for (const auto& c : cases) {
        float alpha = 0.0f;
        model->restoreSpecularParametersFromBoundedOptimization(&c.variable, &alpha, c.range);
        EXPECT_NEAR(alpha, c.expected, 1e-6f) << c.variable << " in range " << c.range;
    }
    // A NaN is not hidden by the limits but comes out again, so a failed fit can be noticed.
    const float nan = std::numeric_limits<float>::quiet_NaN();
    float alpha = 0.0f;
    model->restoreSpecularParametersFromBoundedOptimization(&nan, &alpha, 0);
    EXPECT_TRUE(std::isnan(alpha));
}

TEST(ModelParameters, RestoredWeightsAddUpToOne)
{
    const auto model = makeGgxModel({.numLobes = 3});
    // Roughness and weight alternate, so the weights are at the odd places.
    const auto restoreWeights = [&](float a, float b, float c) {
        const float variables[] = {0.5f, a, 0.5f, b, 0.5f, c};
        float lobe[6];
        model->restoreSpecularParametersFromBoundedOptimization(variables, lobe, 0);
        return std::vector<float>{lobe[1], lobe[3], lobe[5]};
    };
    EXPECT_THAT(restoreWeights(2.0f, 0.5f, -1.0f), Pointwise(FloatNear(1e-6f), {2 / 3.0f, 1 / 3.0f, 0.0f}));
    EXPECT_THAT(restoreWeights(0.0f, -1.0f, -kInfinity),
                Pointwise(FloatNear(1e-6f), {1 / 3.0f, 1 / 3.0f, 1 / 3.0f}));
}

TEST(ModelParameters, LaterLobesStartRougherAndWeaker)
{
    const auto model = makeGgxModel({.numLobes = 3});
    std::vector<float> lobe(6);
    // Weights halve from lobe to lobe like the glosses; 1, 1/2 and 1/4 divided by their sum 7/4
    // give 4/7, 2/7 and 1/7.
    model->initSpecularLobeParameters(lobe.data(), 1.0f, 1.0f);
    // Glosses 1, 1/2 and 1/4 between the roughnesses 0.6 and 0.003.
    EXPECT_THAT(lobe, Pointwise(FloatNear(1e-6f), {0.003f, 4 / 7.0f, 0.3015f, 2 / 7.0f, 0.45075f, 1 / 7.0f}));
}

TEST(ModelParameters, PriorsAndPenaltiesKeepFitsPlausible)
{
    const auto model = makeGgxModel({});
    const auto prior = [&](float alpha) { return model->specularLobePrior(&alpha, 0); };
    // The small term grows with the distance from the roughest value, 0.6 - 0.3 = 0.3, relative to
    // the whole range of 0.597. At 0.5 a further 0.5 is added, which 0.3 does not get.
    EXPECT_NEAR(prior(0.3f), 1.0f + 0.001f * 0.3f / 0.597f, 1e-6f);
    EXPECT_NEAR(prior(0.5f), 1.0f + 0.001f * 0.1f / 0.597f + 0.5f, 1e-5f);

    // The range 0.003 to 0.6 lies between the variables 1/6 and 100/3, or 1 when no roughness below 0.1 is
    // wanted.
    const auto penalty = [&](float variable, float lowest) {
        return model->specularLobeOutOfBoundsPenalty(&variable, 0, lowest);
    };
    EXPECT_EQ(penalty(2.0f, 0.0f), 0.0f);
    // The variable 2 stands for roughness 0.05. With 0.1 as the lowest wanted, the limit is 0.1 /
    // 0.1 = 1, and being 1 above it costs e - 1, times 10000.
    EXPECT_NEAR(penalty(2.0f, 0.1f), (std::exp(1.0f) - 1.0f) * 10000.0f, 0.1f);
    // No roughness is left.
    EXPECT_EQ(penalty(2.0f, 0.7f), 0.0f);
}

TEST(ModelParameters, F0StaysBelowTheLimitOfTheFit)
{
    const auto model = makeGgxModel({});
    const struct
    {
        float limit, initial, highest;
    } cases[] = {{1.5f, 1.0f, 1.0f}, {0.5f, 0.45f, 0.5f}, {0.001f, 0.0135f, 0.015f}};
    for (const auto& c : cases) {
        // The limit is state of the model and has to be set before either of the two queries.
        model->setFresnelUpperLimit(c.limit);
        EXPECT_NEAR(model->getInitialFresnel(0), c.initial, 1e-6f) << c.limit;
        // As with roughness, the lowest variable gives the highest value.
        EXPECT_NEAR(model->fresnelFromBoundedParameter(-kInfinity), c.highest, 1e-5f) << c.limit;
    }
}

TEST(ModelParameters, AnisotropicTexturesBecomeWhatTheTargetSystemWants)
{
    const auto model = makeGgxModel({.isAnisotropic = true});
    const base::ImageExtents extents{2, 1, 1, 0};
    // Two texels with two roughnesses each; the second texel is round and must come out with
    // anisotropy 0. The mean is geometric: the root of 0.4 * 0.1 is 0.2.
    const float alphas[] = {0.4f, 0.1f, 0.2f, 0.2f};
    base::Texture<float> source, output;
    source.assignFromBuffer(2, 1, 1, 2, alphas);
    ASSERT_TRUE(model->convertParameterTexture(
        TargetSystem::PackedGlsl, RepresentationParameter::SpecularLobes, output, extents, &source, nullptr));
    // Mean 0.2 and 1 - 0.1 / 0.2, negative since the second roughness is the smaller one.
    EXPECT_THAT(std::vector<float>(output.data(), output.dataEnd()),
                Pointwise(FloatNear(1e-6f), {0.2f, -0.5f, 0.2f, 0.0f}));

    // A missing source is accepted for the rotation and fills each texel with the same pair, 1 and
    // 0.
    ASSERT_TRUE(model->convertParameterTexture(TargetSystem::PackedGlsl,
                                               RepresentationParameter::AnisotropicRotation, output, extents,
                                               nullptr, nullptr));
    EXPECT_THAT(std::vector<float>(output.data(), output.dataEnd()), ElementsAre(1.0f, 0.0f, 1.0f, 0.0f));

    // Conversions that do not apply return false instead of throwing: roughnesses given as a
    // rotation, another target system, and an isotropic model.
    EXPECT_FALSE(model->convertParameterTexture(TargetSystem::PackedGlsl,
                                                RepresentationParameter::AnisotropicRotation, output, extents,
                                                &source, nullptr));
    EXPECT_FALSE(model->convertParameterTexture(TargetSystem::SeparateTextures,
                                                RepresentationParameter::SpecularLobes, output, extents,
                                                &source, nullptr));
    EXPECT_FALSE(makeGgxModel({})->convertParameterTexture(
        TargetSystem::PackedGlsl, RepresentationParameter::SpecularLobes, output, extents, &source, nullptr));
}

TEST(ModelParameters, SheenOperationsNeedASheen)
{
    float sheen = 0.0f;
    // The requested 0.01 is not taken over as it is; the parameter starts at 0.07.
    makeGgxModel({.hasSheen = true})->initSheenLobeParameters(&sheen, 0.01f);
    EXPECT_FLOAT_EQ(sheen, 0.07f);
    try {
        // Calling this on a model without sheen is an error at run time, not something the type
        // prevents.
        makeGgxModel({})->initSheenLobeParameters(&sheen);
        ADD_FAILURE() << "a model without sheen took sheen parameters";
    } catch (const std::runtime_error& error) {
        EXPECT_STREQ(error.what(),
                     "MISSING IMPLEMENTATION of initSheenLobeParameters() for this BRDF model!");
    }
}

} // namespace
} // namespace zel::brdf
