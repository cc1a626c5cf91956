/*
 * Checks two models that carry Gaussian lobes. The first is evaluated from the lobes themselves:
 * their weight, their place beside the mirrored view and their change with the view's angle are
 * compared with closed forms or with a simpler model. The second, Gaussian2, has to reflect
 * exactly what the model it was made from reflects, and to refuse where that one refuses. Models
 * come from the factory, so its checks of the counts are covered too.
 */
#include <gtest/gtest.h>

#include "brdf/brdf_model_factory.h"
#include "brdf/fittable_model.h"
#include "directions.h"
#include "support/captured_log.h"

namespace zel::brdf {
namespace {

using base::RepresentationParameter;
using base::SpecularModelType;

// A lobe holds four values in this order: x and y of its centre, its width in radians and its
// weight. The angles, also in radians, are those of the view for which a block of lobes is given.
std::unique_ptr<LambertBasedBrdfModel> makeGaussian(int numLobes, std::vector<float> thetaAngles,
                                                    int lobeSize = 4)
{
    return createBrdfModelFromInfo({.model = SpecularModelType::Gaussian,
                                    .numGaussLobes = numLobes,
                                    .numGaussParams = lobeSize,
                                    .gaussThetaAngles = std::move(thetaAngles)});
}

TEST(GaussianModel, LobesReflectTheirWeight)
{
    const auto model = makeGaussian(2, {0.0f});
    for (float width : {0.008f, 0.3f}) {
        const float lobes[] = {0.0f, 0.0f, width, 0.5f, 0.0f, 0.0f, 0.1f, 0.25f};
        // The 800 steps are needed for the narrow lobe: one step is 0.002 radians, so a width of
        // 0.008 spans four of them. A coarse grid would miss its peak.
        const double reflected = integrateHemisphere(
            800, [&](const Vector3& light) { return evaluate(*model, light, direction(0), 0, 1, lobes); });
        // The weights 0.5 and 0.25 add up to 0.75 whatever the width, so the lobes have to be
        // normalised.
        EXPECT_NEAR(reflected, 0.75, 0.002) << "width " << width;
    }
}

TEST(GaussianModel, LobesStandBesideTheMirroredView)
{
    // Seen along the normal, the centre (x, y) lies above the point (y, x) of the tangent plane. Where it is
    // turned by a quarter, its x takes the place of -y. Beyond x = 1 it runs back below the surface.
    const float far = std::sqrt(0.75f);
    const struct
    {
        const char* name;
        float x, y, rotation;
        Vector3 centre;
    } cases[] = {{"x", 0.5f, 0.0f, 0.0f, {0.0f, 0.5f, far}},
                 {"y", 0.0f, 0.5f, 0.0f, {0.5f, 0.0f, far}},
                 {"x turned", 0.5f, 0.0f, 0.5f * kPi, {-0.5f, 0.0f, far}},
                 {"x beyond 1", 1.5f, 0.0f, 0.0f, {0.0f, -0.5f, -far}},
                 {"x beyond -1", -1.5f, 0.0f, 0.0f, {0.0f, 0.5f, -far}},
                 {"x at the edge", 1.0f, 0.0f, 0.0f, {0.0f, 1.0f, 0.0f}},
                 {"outside the sphere", 0.8f, 0.8f, 0.0f, {0.8f, 0.8f, 0.0f}}};
    const auto model = makeGaussian(1, {0.0f});
    const float width = 0.5f;
    const float atCentre[] = {0.0f, 0.0f, width, 1.0f};
    // The peak is taken from the model itself, so the cases below check place and shape alone.
    // LobesReflectTheirWeight covers the scale.
    const float peak = evaluate(*model, direction(0), direction(0), 0, 1, atCentre);
    for (const auto& c : cases) {
        const float lobe[] = {c.x, c.y, width, 1.0f};
        for (const Vector3& light : {direction(40, 10), direction(80, 95), direction(80, 265)}) {
            // The distance to the centre ends at a quarter turn: a negative product counts as 0,
            // which still leaves exp(-0.5 * (1.571 / 0.5)^2) = 0.007 of the peak. The expected
            // value has no factor for the light's cosine, which the lights at 80 degrees would
            // reveal.
            const double angle = std::acos(std::clamp(dotVector3(c.centre, light), 0.0f, 1.0f)) / width;
            EXPECT_NEAR(evaluate(*model, light, direction(0), 0, 1, lobe, 1, c.rotation),
                        peak * std::exp(-0.5 * angle * angle), 1e-5)
                << c.name;
        }
    }
}

TEST(GaussianModel, LobesFollowTheAngleOfTheView)
{
    const auto varying = makeGaussian(1, {0.0f, 1.0f});
    const auto constant = makeGaussian(1, {0.0f});
    // One lobe of four values, given at two angles.
    EXPECT_EQ(varying->getNumGaussParameters(), 8);
    const float blocks[] = {0.0f, 0.2f, 0.3f, 1.0f, 0.4f, 0.2f, 0.7f, 3.0f};
    const struct
    {
        double theta;
        float share;
    } cases[] = {{0.0, 0.0f}, {0.25, 0.25f}, {1.0, 1.0f}, {1.4, 1.0f}};
    for (const auto& [theta, share] : cases) {
        // The parameters are mixed, not the reflectances of the two blocks. At 0.25 radians the
        // width is 0.75 * 0.3 + 0.25 * 0.7 = 0.4 and the weight 0.75 * 1 + 0.25 * 3 = 1.5. Beyond
        // the last angle, as at 1.4, the last block holds.
        float mixed[4];
        for (int i = 0; i < 4; ++i)
            mixed[i] = (1.0f - share) * blocks[i] + share * blocks[4 + i];
        // The table is in radians, but direction() takes degrees.
        const Vector3 view = direction(theta * 180.0 / std::numbers::pi, 30);
        const float expected = evaluate(*constant, direction(20, 200), view, 0, 1, mixed);
        // Keeps the comparison below from passing because both values are nearly 0.
        EXPECT_GT(expected, 0.01f) << theta;
        EXPECT_NEAR(evaluate(*varying, direction(20, 200), view, 0, 1, blocks), expected, 1e-5f) << theta;
    }
}

TEST(GaussianModel, DamagedCountsReflectNothingOrAreRefused)
{
    const float lobe[] = {0.0f, 0.0f, 0.3f, 1.0f};
    // Two negative counts multiply to a positive size, here -1 * -4 = 4, so checking the product
    // alone would let them through.
    const struct
    {
        const char* name;
        int numLobes;
        std::vector<float> angles;
        int lobeSize;
    } cases[] = {{"no lobes", 0, {0.0f}, 4},
                 {"no angles", 1, {}, 4},
                 {"too few values", 1, {0.0f}, 3},
                 {"negative counts", -1, {0.0f}, -4}};
    for (const auto& c : cases) {
        const auto model = asFittable(makeGaussian(c.numLobes, c.angles, c.lobeSize));
        EXPECT_EQ(evaluate(*model, direction(0), direction(0), 0, 1, lobe), 0.0f) << c.name;
        EXPECT_EQ(model->getEquivalentRoughness(lobe), 0.0f) << c.name;
    }
    // 2^20 lobes of 2^20 values at two angles make 2^41 values, more than a 32-bit count can hold.
    EXPECT_THROW(makeGaussian(1 << 20, {0.0f, 1.0f}, 1 << 20), std::runtime_error);
    EXPECT_THROW(asFittable(makeGaussian(1, {0.0f}))->glossToRoughness(0.5f), std::runtime_error);
}

TEST(Gaussian2Model, ReflectsWhatItsOriginalModelDoes)
{
    BrdfModelInfo info{.model = SpecularModelType::Ward,
                       .variant = base::SpecularModelVariant::Duer2006,
                       .isAnisotropic = true,
                       .hasFresnel = true,
                       .fresnelVariant = base::FresnelVariant::Schlick1994};
    const auto ward = createBrdfModelFromInfo(info);
    info.model = SpecularModelType::Gaussian2;
    info.originalModel = SpecularModelType::Ward;
    info.numGaussLobes = 3;
    info.gaussThetaAngles = {0.0f, 0.5f};
    info.integralThetaAngles = {0.0f, 0.3f, 0.6f, 0.9f, 1.2f};

    // The capture has to exist before the model is made. take() also empties it, so the second
    // call below sees just the message of the second model.
    test::CapturedLog log;
    info.numGaussParams = 4;
    const auto model = asFittable(createBrdfModelFromInfo(info));
    EXPECT_TRUE(log.take().empty());
    EXPECT_EQ(model->getModelType(), SpecularModelType::Gaussian2);
    // Three lobes at two angles and five integrals make 11 groups of four channels, 44 in all. The
    // roughnesses of the original model are counted apart, two for an anisotropic Ward.
    EXPECT_EQ(model->getParameterChannelCount(RepresentationParameter::GaussianLobes), 4 * (2 * 3 + 5));
    EXPECT_EQ(model->getParameterChannelCount(RepresentationParameter::SpecularLobes), 2);

    const float lobe[] = {0.2f, 0.4f};
    const float f0 = 0.04f;
    // Compared for equality, not nearness: the result has to be that of the Ward model to the last
    // bit.
    EXPECT_EQ(evaluate(*model, direction(30), direction(20, 150), 0.3f, 1, lobe, f0, 0.5f),
              evaluate(*ward, direction(30), direction(20, 150), 0.3f, 1, lobe, f0, 0.5f));
    // Two roughnesses and one F0 make the three variables, which have to lead back to the values
    // they came from.
    float variables[3], lobeBack[2], f0Back;
    model->prepareSpecularParametersForBoundedOptimization(lobe, &f0, variables);
    model->restoreParametersFromBoundedOptimization(variables, lobeBack, &f0Back, 0);
    EXPECT_NEAR(lobeBack[1], 0.4f, 1e-6f);
    EXPECT_NEAR(f0Back, 0.04f, 1e-6f);

    // A wrong number of values per lobe is reported in the log, yet a model is still returned.
    info.numGaussParams = 3;
    EXPECT_NE(createBrdfModelFromInfo(info), nullptr);
    EXPECT_EQ(log.take(), std::vector<std::string>{
                              "error: BrdfModelInfo: Incorrect number of Gauss params for Gaussian2 model!"});
}

TEST(Gaussian2Model, CantBeEvaluatedWhereItsOriginalModelCant)
{
    BrdfModelInfo info{.model = SpecularModelType::CookTorrance, .isAnisotropic = true, .hasFresnel = true};
    const auto original = createBrdfModelFromInfo(info);
    info.model = SpecularModelType::Gaussian2;
    info.originalModel = SpecularModelType::CookTorrance;
    info.numGaussLobes = 1;
    info.numGaussParams = 4;
    info.gaussThetaAngles = info.integralThetaAngles = {0.0f};
    // EXPECT_STREQ accepts two null pointers as equal, so the original has to be shown to refuse
    // first.
    ASSERT_TRUE(original->form().refusal);
    EXPECT_STREQ(createBrdfModelFromInfo(info)->form().refusal, original->form().refusal);
}

} // namespace
} // namespace zel::brdf
