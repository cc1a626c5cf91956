/*
 * Checks the Phong and Blinn-Phong variants against values worked out by hand from their formulas.
 * Kind describes a variant, and its make() gets the model from createBrdfModel, so the factory is
 * tested along the way. Normalized variants take the base 2 logarithm of the exponent as their
 * lobe parameter, the others the exponent itself. The tests convert between the two wherever they
 * compare variants.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "brdf/brdf_model_factory.h"
#include "brdf/phong_model.h"
#include "directions.h"

namespace zel::brdf {
namespace {

using base::SpecularModelType;
using base::SpecularModelVariant;

struct Kind
{
    SpecularModelType::Value type;
    SpecularModelVariant::Value variant;
    bool isNormalized = true;
    bool isAnisotropic = false;

    std::string name() const
    {
        // Labels the failure messages, since the loops below run the same checks for many
        // variants.
        return SpecularModelVariant(variant).narrowName() + (isNormalized ? "" : ", not normalised") +
               (isAnisotropic ? ", anisotropic" : "");
    }
    std::unique_ptr<LambertBasedBrdfModel> make() const
    {
        return createBrdfModel({.model = type,
                                .variant = variant,
                                .isNormalized = isNormalized,
                                .isAnisotropic = isAnisotropic});
    }
};
constexpr auto kPhong = SpecularModelType::Phong;
constexpr auto kBlinnPhong = SpecularModelType::BlinnPhong;

// The lobe is a cosine raised to the exponent: Phong uses the mirrored light, cos 60 squared =
// 0.25, and Blinn-Phong the half vector, cos 30 squared = 0.75. Some variants then multiply by the
// light's cosine, 0.5, or divide by c, the cosine of 30 degrees. Along the normal these cosines
// are 1, which leaves the normalization alone to be checked.
TEST(PhongModel, EveryVariantReflectsWhatItsFormulaSays)
{
    // Exponent 2. For light along x at 60 degrees and view along the normal, the mirrored light is 60 degrees
    // from the view and the half vector 30 degrees from both.
    const double c = std::sqrt(0.75);
    const struct
    {
        Kind kind;
        double normalization, alongNormal, oblique;
    } cases[] = {
        {{kPhong, SpecularModelVariant::Phong1975, false}, 1.0, 1.0, 0.25},
        {{kPhong, SpecularModelVariant::Phong1975}, 3 / 2.0, 1.0, 0.25},
        {{kPhong, SpecularModelVariant::Lafortune1994}, 4 / 2.0, 1.0, 0.25 * 0.5},
        {{kBlinnPhong, SpecularModelVariant::Blinn1977, false}, 1.0, 1.0, 0.75},
        {{kBlinnPhong, SpecularModelVariant::Blinn1977}, 4 / 8.0, 1.0, 0.75},
        {{kBlinnPhong, SpecularModelVariant::VRay}, 3 / 8.0, 1.0, 0.75 / c},
        {{kBlinnPhong, SpecularModelVariant::Lewis1993}, 8 / 8.0, 1.0, 0.75 * 0.5},
        {{kBlinnPhong, SpecularModelVariant::Ashikhmin2000}, 3 / 8.0, 1.0, 0.75 / c},
        {{kBlinnPhong, SpecularModelVariant::Ashikhmin2000, true, true}, 3 / 8.0, 1.0, 0.75 / c},
    };
    for (const auto& [kind, normalization, alongNormal, oblique] : cases) {
        const auto model = kind.make();
        // Both stand for exponent 2, as 2 to the power 1 is 2. The array has two values because
        // the anisotropic variant reads one for x and one for y.
        const float exponent = kind.isNormalized ? 1.0f : 2.0f;
        const float lobe[] = {exponent, exponent};
        // The division by pi applies to the variants that are not normalized too.
        const double scale = normalization / std::numbers::pi;
        EXPECT_EQ(model->getModelType(), kind.type) << kind.name();
        EXPECT_NEAR(evaluate(*model, direction(0), direction(0), 0, 1, lobe), alongNormal * scale, 1e-6)
            << kind.name();
        EXPECT_NEAR(evaluate(*model, direction(60), direction(0), 0, 1, lobe), oblique * scale, 1e-6)
            << kind.name();
        // The lobe on its own must agree with the full evaluation above. The cast to a reference
        // throws if the factory returns a model of another family.
        EXPECT_NEAR(dynamic_cast<const PhongBasedBrdfModel&>(*model).evaluatePhongLobe(
                        model->makeDirectionPair(direction(0), 0, direction(60), direction(0)), lobe),
                    oblique * scale, 1e-6)
            << kind.name();
        // Half vector or mirrored light on the far side.
        EXPECT_EQ(evaluate(*model, direction(89), direction(170), 0, 1, lobe), 0.0f) << kind.name();
    }
}

// The logarithms 1 and 3 mean exponents 2 along x and 8 along y. With the half vector tilted by 30
// degrees, the lobe is 0.75 towards x and 0.75 to the power 4 towards y, under a common scale that
// contains the root of (2 + 1) * (8 + 1).
TEST(PhongModel, AnisotropicExponentsBelongToXAndY)
{
    const auto model = Kind{kBlinnPhong, SpecularModelVariant::Ashikhmin2000, true, true}.make();
    const float logarithms[] = {1.0f, 3.0f};
    const double scale = std::sqrt(3.0 * 9.0) / (8 * std::numbers::pi * std::sqrt(0.75));
    EXPECT_NEAR(evaluate(*model, direction(60, 0), direction(0), 0, 1, logarithms), 0.75 * scale, 1e-6);
    EXPECT_NEAR(evaluate(*model, direction(60, 90), direction(0), 0, 1, logarithms),
                std::pow(0.75, 4) * scale, 1e-6);
}

// The smoothest exponent is 2 to the power 14, given as 16384 or as 14. Gloss is linear in the
// logarithm, so half the gloss is 128 or 7.
TEST(PhongModel, ParametersAreExponentsOrTheirLogarithms)
{
    const struct
    {
        Kind kind;
        float initial, smoothest, halfGloss;
    } cases[] = {{{kPhong, SpecularModelVariant::Phong1975, false}, 4, 16384, 128},
                 {{kPhong, SpecularModelVariant::Lafortune1994}, 2, 14, 7},
                 {{kBlinnPhong, SpecularModelVariant::Blinn1977, false}, 16, 16384, 128},
                 {{kBlinnPhong, SpecularModelVariant::VRay}, 4, 14, 7}};
    for (const auto& [kind, initial, smoothest, halfGloss] : cases) {
        const auto model = asFittable(kind.make());
        float lobe = 0.0f;
        model->getDefaultLobeParameters(&lobe);
        EXPECT_EQ(lobe, initial) << kind.name();
        // A gloss above 1 gives the smoothest value and nothing beyond it.
        EXPECT_EQ(model->glossToRoughness(2.0f), smoothest) << kind.name();
        EXPECT_NEAR(model->roughnessToGloss(halfGloss), 0.5f, 1e-6f) << kind.name();
        // Must be exactly 0 for plain exponents as well, although 0 has no finite logarithm.
        EXPECT_EQ(model->roughnessToGloss(0.0f), 0.0f) << kind.name();
        // Divides a quarter turn by the parameter as it stands, so a logarithm of 2 gives pi / 4.
        EXPECT_NEAR(model->getEquivalentRoughness(&initial), std::numbers::pi / 2 / initial, 1e-6)
            << kind.name();
        // Negative variables are cut off at 0, whether the parameter is an exponent or a
        // logarithm.
        const float variable = -3.0f;
        model->restoreParametersFromBoundedOptimization(&variable, &lobe, nullptr, 0);
        EXPECT_EQ(lobe, 0.0f) << kind.name();
    }
}

} // namespace
} // namespace zel::brdf
