/*
 * Feeds descriptions of reflectance models to the factory and compares the resulting form, or the
 * message of the refusal, with an expected text. Most cases start from a few accepted descriptions
 * and change single fields, so that each shows the effect of one feature or of a conflict between
 * features. Further tests cover the log entry of a refusal, the choice between two compensation
 * variants, and the equality of descriptions, which ignores fields that their model doesn't use.
 */
#include "brdf/brdf_model_factory.h"

#include <limits>
#include <string>

#include <gtest/gtest.h>

#include "support/captured_log.h"

namespace zel::brdf {
namespace {

using namespace base;

// Indexed by the number of the form's Fresnel kind, so the order must follow that enumeration. A
// new kind needs its name at the same place here, or the lookup in outcomeOf gives a wrong name or
// reads past the end.
constexpr const char* kFresnelNames[] = {"no",
                                         "Schlick",
                                         "normalised Schlick",
                                         "coloured Schlick",
                                         "F0-less Schlick",
                                         "limited Schlick",
                                         "limited normalised Schlick",
                                         "dielectric"};

/// "Ward, no Fresnel, 3 parameters", or the message of the refusal.
std::string outcomeOf(const BrdfModelInfo& info)
try {
    // The try block spans the whole function, so a runtime_error from here becomes the returned
    // text. Exceptions of other types pass through and fail the test.
    const auto model = createBrdfModelFromInfo(info);
    const ModelForm& form = model->form();
    // Type and variant are joined without a space, as in "GGXRoss2005". The form's variant can
    // differ from the requested one: kWard asks for Ward1992, but its expected text is plain
    // "Ward".
    return form.type.narrowName() + form.variant.narrowName() + ", " +
           kFresnelNames[static_cast<int>(form.fresnel)] + " Fresnel, " +
           std::to_string(form.numLobeParameters) +
           (form.numLobeParameters == 1 ? " parameter" : " parameters") +
           (form.isEnergyPreserving ? ", energy-preserving" : "") + (form.hasSheen ? ", sheen" : "");
} catch (const std::runtime_error& error) {
    return error.what();
}

// Fields left out keep the defaults of BrdfModelInfo, on which the cases rely: this description is
// accepted as it stands, and refused once isNormalized is false.
const BrdfModelInfo kWard = {.model = SpecularModelType::Ward, .variant = SpecularModelVariant::Ward1992};
const BrdfModelInfo kGgx = {
    .model = SpecularModelType::GGX, .hasFresnel = true, .fresnelVariant = FresnelVariant::Schlick1994};

// Names no Fresnel variant, which gives Cook-Torrance its dielectric Fresnel. Ward with Fresnel
// but no variant is refused.
const BrdfModelInfo kCookTorrance = {.model = SpecularModelType::CookTorrance, .hasFresnel = true};

// Takes the description by value, so the shared constants stay as they are. A plain function
// pointer is enough because the lambdas of ZEL_WITH capture nothing.
BrdfModelInfo with(BrdfModelInfo info, void (*change)(BrdfModelInfo&))
{
    change(info);
    return info;
}
// The change is a single macro argument: separate several assignments by semicolons, since a comma
// outside parentheses would split it, even within braces. It can use i and names of namespace
// scope, but no local variables.
#define ZEL_WITH(info, change) with(info, [](BrdfModelInfo& i) { change; })

// Messages are compared as a whole, so a new wording in the factory has to be repeated here.
const char* const kUnsupported = "Unknown BRDF model or unsupported combination of BRDF model features!";
const char* const kUnsupportedCompensation = "Unknown or unsupported EP-GGX variant!";
const char* const kColoredWithoutGgx =
    "Colored Fresnel (Schlick1994Colored) is currently only supported by GGX models!";

TEST(BrdfModelFactory, DescriptionsLeadToTheirModelOrToTheReasonWhyThereIsNone)
{
    // Some cases also fix the order of checks. Coloured Ward without lobes breaks two rules and
    // must get the message about colour, so that check comes before the one for the number of
    // lobes. Others fix what is dropped silently: GGX of variant Ross2005 without compensation is
    // accepted but loses its sheen. With 4 anisotropic lobes there are 12 parameters, 3 for each
    // lobe, whereas a single anisotropic lobe has 2.
    const struct
    {
        const char* name;
        BrdfModelInfo info;
        // Holds either the summary of the form or the message of the exception. outcomeOf returns
        // both in the same way, so a refusal can't pass for a model.
        const char* expected;
    } cases[] = {
        {"no model", {}, kUnsupported},
        {"Ward", kWard, "Ward, no Fresnel, 1 parameter"},
        {"Ward before GGX", ZEL_WITH(kWard, i.originalModel = SpecularModelType::GGX),
         "Ward, no Fresnel, 1 parameter"},
        {"anisotropic Ward", ZEL_WITH(kWard, i.isAnisotropic = true), "Ward, no Fresnel, 2 parameters"},
        {"Ward covariance",
         ZEL_WITH(kWard, i.isAnisotropic = true; i.anisotropyVariant = AnisotropyVariant::Covariance),
         "Ward, no Fresnel, 3 parameters"},
        {"Ward with Fresnel",
         ZEL_WITH(kWard, i.hasFresnel = true; i.fresnelVariant = FresnelVariant::Schlick1994Normalized),
         "Ward, normalised Schlick Fresnel, 1 parameter"},
        {"Ward with Fresnel of no variant", ZEL_WITH(kWard, i.hasFresnel = true), kUnsupported},
        {"Ward, not normalised", ZEL_WITH(kWard, i.isNormalized = false), kUnsupported},
        {"Ward of a GGX variant", ZEL_WITH(kWard, i.variant = SpecularModelVariant::Ross2005), kUnsupported},
        {"coloured Ward without lobes",
         ZEL_WITH(kWard, i.fresnelVariant = FresnelVariant::Schlick1994ColoredNoSeparateF0; i.numLobes = 0),
         kColoredWithoutGgx},
        {"Ward with 2 lobes", ZEL_WITH(kWard, i.numLobes = 2),
         "Unknown or unsupported multi-lobe BRDF model or variant!"},

        {"Phong with Fresnel",
         {.model = SpecularModelType::Phong,
          .variant = SpecularModelVariant::Phong1975,
          .hasFresnel = true,
          .fresnelVariant = FresnelVariant::Schlick1994},
         kUnsupported},
        {"Cook-Torrance", kCookTorrance, "CookTorrance, dielectric Fresnel, 1 parameter"},
        {"Cook-Torrance with Schlick",
         ZEL_WITH(kCookTorrance, i.fresnelVariant = FresnelVariant::Schlick1994; i.isAnisotropic = true),
         "CookTorrance, limited Schlick Fresnel, 2 parameters"},
        {"Cook-Torrance with normalised Schlick",
         ZEL_WITH(kCookTorrance, i.fresnelVariant = FresnelVariant::Schlick1994Normalized),
         "CookTorrance, limited normalised Schlick Fresnel, 1 parameter"},
        {"Cook-Torrance with an unknown Fresnel",
         ZEL_WITH(kCookTorrance, i.fresnelVariant = FresnelVariant(L"Future2030")), kUnsupported},
        {"Cook-Torrance without Fresnel", ZEL_WITH(kCookTorrance, i.hasFresnel = false), kUnsupported},

        {"Gaussian", {.model = SpecularModelType::Gaussian}, "Gaussian, no Fresnel, 0 parameters"},
        {"Gaussian2 of no model", {.model = SpecularModelType::Gaussian2}, kUnsupported},

        {"GGX", kGgx, "GGX, Schlick Fresnel, 1 parameter"},
        {"coloured GGX", ZEL_WITH(kGgx, i.fresnelVariant = FresnelVariant::Schlick1994Colored),
         "GGX, coloured Schlick Fresnel, 1 parameter"},
        {"GGX without Fresnel", ZEL_WITH(kGgx, i.hasFresnel = false),
         "GGX BRDF model require Fresnel enabled!"},
        {"GGX with another Fresnel", ZEL_WITH(kGgx, i.fresnelVariant = FresnelVariant::SimpleFresnel),
         kUnsupported},
        {"sheen of no type", ZEL_WITH(kGgx, i.hasSheen = true), kUnsupported},
        {"sheen",
         ZEL_WITH(kGgx, i.hasSheen = true; i.sheenType = SheenModelType::Charlie;
                  i.sheenVariant = SheenModelVariant::Estevez2017),
         "GGX, Schlick Fresnel, 1 parameter, sheen"},
        {"height-correlated GGX drops its sheen",
         ZEL_WITH(kGgx, i.hasSheen = true; i.variant = SpecularModelVariant::Ross2005),
         "GGXRoss2005, Schlick Fresnel, 1 parameter"},

        {"energy-preserving GGX",
         ZEL_WITH(kGgx, i.hasEnergyCompensation = true;
                  i.diffuseCompensation = EnergyCompensationVariant::Dassault2019; i.isAnisotropic = true;
                  i.fresnelVariant = FresnelVariant::Schlick1994ColoredNoSeparateF0),
         "GGX, F0-less Schlick Fresnel, 2 parameters, energy-preserving"},
        {"compensation of no variant", ZEL_WITH(kGgx, i.hasEnergyCompensation = true),
         kUnsupportedCompensation},
        {"compensation of an unknown variant",
         ZEL_WITH(kGgx, i.hasEnergyCompensation = true;
                  i.specularCompensation = EnergyCompensationVariant(L"Future2030")),
         kUnsupportedCompensation},
        {"energy-preserving GGX with sheen",
         ZEL_WITH(kGgx, i.hasEnergyCompensation = i.hasSheen = true;
                  i.specularCompensation = EnergyCompensationVariant::KullaConty2017;
                  i.variant = SpecularModelVariant::Ross2005;
                  i.fresnelVariant = FresnelVariant::Schlick1994Colored),
         "GGXRoss2005, coloured Schlick Fresnel, 1 parameter, energy-preserving, sheen"},
        {"energy-preserving GGX with sheen, not height-correlated",
         ZEL_WITH(kGgx, i.hasEnergyCompensation = i.hasSheen = true;
                  i.specularCompensation = EnergyCompensationVariant::KullaConty2017;
                  i.fresnelVariant = FresnelVariant::Schlick1994Colored),
         kUnsupportedCompensation},

        {"no lobes", ZEL_WITH(kGgx, i.numLobes = 0), "Invalid number of specular lobes!"},
        {"4 lobes", ZEL_WITH(kGgx, i.numLobes = 4; i.isAnisotropic = true),
         "GGX, Schlick Fresnel, 12 parameters"},
        {"5 lobes", ZEL_WITH(kGgx, i.numLobes = 5), "Multi-lobe GGX BRDF model only supports up to 4 lobes!"},
        {"2 lobes without Fresnel", ZEL_WITH(kGgx, i.numLobes = 2; i.hasFresnel = false),
         "Multi-lobe GGX BRDF model requires Fresnel parameter!"},
        {"2 coloured lobes",
         ZEL_WITH(kGgx, i.numLobes = 2; i.fresnelVariant = FresnelVariant::Schlick1994Colored),
         "Unsupported multi-lobe GGX BRDF model variant!"},
        {"2 height-correlated lobes",
         ZEL_WITH(kGgx, i.numLobes = 2; i.variant = SpecularModelVariant::Ross2005),
         "Multi-lobe GGX BRDF model does not yet support neither energy-preserving nor height-correlated "
         "(Ross2005) variant!"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(outcomeOf(c.info), c.expected) << c.name;
}

TEST(BrdfModelFactory, TheLogNamesTheModelThatWasRefused)
{
    // Has to exist before the factory is called, to catch what it logs. The text that outcomeOf
    // returns is dropped, as only the log matters here.
    test::CapturedLog log;
    outcomeOf({.model = SpecularModelType::GGX,
               .variant = SpecularModelVariant(L"Future2030"),
               .isAnisotropic = true,
               .hasFresnel = true,
               .fresnelVariant = FresnelVariant::SimpleFresnel});
    // The unlisted variant appears by its own text, which the value keeps although it has no
    // number of its own.
    EXPECT_EQ(log.take(),
              std::vector<std::string>{
                  "error: Refused reflectance model: GGX, Future2030, anisotropic, SimpleFresnel"});
}

TEST(BrdfModelFactory, TheSpecularCompensationWinsOverTheDiffuseOne)
{
    using Variant = EnergyCompensationVariant;
    // A warning is due only if both variants are known and differ. Equal ones agree, and an
    // unknown specular variant gives way to the diffuse one without a word.
    const struct
    {
        Variant specular, diffuse, expected;
        bool isWarned;
    } cases[] = {{{}, {}, {}, false},
                 {{}, Variant::Dassault2019, Variant::Dassault2019, false},
                 {Variant::KullaConty2017, {}, Variant::KullaConty2017, false},
                 {Variant::KullaConty2017, Variant::KullaConty2017, Variant::KullaConty2017, false},
                 {Variant(L"Future2030"), Variant::Dassault2019, Variant::Dassault2019, false},
                 {Variant::KullaConty2017, Variant::Dassault2019, Variant::KullaConty2017, true}};
    for (const auto& c : cases) {
        // A new log for each case keeps entries of earlier cases out of the count.
        test::CapturedLog log;
        const std::string name = c.specular.narrowName() + " and " + c.diffuse.narrowName();
        EXPECT_EQ(getEnergyCompensationVariant(
                      {.specularCompensation = c.specular, .diffuseCompensation = c.diffuse}),
                  c.expected)
            << name;
        // The flag is compared as a number, so a warned case must log exactly one entry and the
        // others none.
        EXPECT_EQ(log.take().size(), c.isWarned) << name;
    }
}

TEST(BrdfModelInfo, DescriptionsDifferOnlyInWhatTheirModelUses)
{
    // The angles count for the Gaussian model only: the same change makes two Gaussian
    // descriptions differ but leaves two Ward descriptions equal.
    const BrdfModelInfo gaussian{.model = SpecularModelType::Gaussian, .gaussThetaAngles = {0.0f}};
    // A variant counts only while its feature is on. Covariance alone changes nothing, but
    // together with isAnisotropic it makes the descriptions differ. NaN never equals NaN, so a
    // Gaussian description with such an angle differs even from an identical one, which matters to
    // code that looks up models by description.
    const struct
    {
        const char* name;
        BrdfModelInfo one, other;
        bool areEqual;
    } cases[] = {
        {"default", {}, {}, true},
        {"sheen", {}, {.hasSheen = true}, false},
        {"anisotropy of an isotropic model", {}, {.anisotropyVariant = AnisotropyVariant::Covariance}, true},
        {"anisotropy",
         {.isAnisotropic = true},
         {.isAnisotropic = true, .anisotropyVariant = AnisotropyVariant::Covariance},
         false},
        {"Fresnel variant without Fresnel", {}, {.fresnelVariant = FresnelVariant::Schlick1994}, true},
        {"compensation variant without compensation",
         {},
         {.specularCompensation = EnergyCompensationVariant::Dassault2019},
         true},
        {"Gauss angles of another model", kWard, ZEL_WITH(kWard, i.gaussThetaAngles = {1.0f}), true},
        {"Gauss angles", gaussian, ZEL_WITH(gaussian, i.gaussThetaAngles = {1.0f}), false},
        {"angles that aren't numbers",
         ZEL_WITH(gaussian, i.gaussThetaAngles = {std::numeric_limits<float>::quiet_NaN()}),
         ZEL_WITH(gaussian, i.gaussThetaAngles = {std::numeric_limits<float>::quiet_NaN()}), false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(c.one == c.other, c.areEqual) << c.name;
}

} // namespace
} // namespace zel::brdf
