/*
 * Checks color specs in memory: parsing their names, converting between them, reconstructing
 * spectra, comparing them and asking which file versions can hold them. Small factories at the top
 * build specs from a name, a definition, an observer with an illuminant, or wavelengths. Most
 * conversions then go through createTransformTo and converted(), which applies the transform to
 * one pixel, and expectNear() compares the channels. A missing route is a null transform, not an
 * exception, so the tests check for null or let converted() turn it into an empty result.
 */
#include "color/color_spec.h"

#include <cmath>

#include <gtest/gtest.h>

#include "color/cie_illuminants.h"
#include "color/spectral_resampling.h"

namespace zel::color {
namespace {

using base::CieIlluminant;
using base::CieObserver;
using Floats = std::vector<float>;
using Definition = CanonicalSpectralProjectionSpec::Definition;

// From 380 to 730 in steps of 10 there are 36 bands, the number used for flat spectra below.
const Floats kBands = makeWavelengthGrid(380, 730, 10);

// The text has to parse strictly, since the result is dereferenced at once. "custom" is the name
// for chromaticities that match no known space.
ColorSpecPointer named(const char* name)
{
    return makeTrichromaticColorSpec(*parseColorSpaceString(name, true), false, "custom");
}

// Without chromaticities and without a matrix, the channels are directly the values that the
// definition yields, such as XYZ or one value per response curve.
ColorSpecPointer observed(const Definition& definition)
{
    return std::make_shared<NonSpectralColorSpec>(
        "observed",
        std::make_shared<SpectralProjectionSpec>(
            std::make_shared<CanonicalSpectralProjectionSpec>(definition), std::nullopt, nullptr));
}

ColorSpecPointer underIlluminant(CieObserver observer, CieIlluminant illuminant)
{
    return observed(
        {.observer = observer, .method = base::TristimulusMethod::Default, .illuminant = illuminant});
}

ColorSpecPointer spectral(const Floats& wavelengths = kBands)
{
    return makeSpectralColorSpec(wavelengths, "spectral");
}

/// Bell curves around these wavelengths.
SpectrumArray responseCurves(const Floats& centres, const Floats& wavelengths = kBands)
{
    // One row per centre. A curve is 1 at its centre and falls to exp(-1), about 0.37, at a
    // distance of 40 nm.
    SpectrumArray curves(wavelengths, centres.size());
    for (size_t i = 0; i < centres.size(); ++i)
        for (size_t j = 0; j < wavelengths.size(); ++j)
            curves.values(i, j) = std::exp(-std::pow((wavelengths[j] - centres[i]) / 40, 2.0f));
    return curves;
}

// Applies the transform to a single pixel, which needs as many values as the source has channels.
// Without a transform the result is empty, so that the size check in expectNear() reports the case
// by name instead of a null pointer being used.
Floats converted(const ColorTransformPointer& transform, const Floats& pixel)
{
    if (!transform)
        return {};
    Floats result(transform->getNumOutputChannels());
    transform->apply({pixel.data(), pixel.data() + pixel.size(), pixel.size()},
                     {result.data(), result.size()});
    return result;
}

void expectNear(const Floats& actual, const Floats& expected, float tolerance, const std::string& name)
{
    // The sizes have to agree before the loop indexes both. A failure leaves just this helper, and
    // the calling test goes on with its next case.
    ASSERT_EQ(actual.size(), expected.size()) << name;
    for (size_t i = 0; i < actual.size(); ++i)
        EXPECT_NEAR(actual[i], expected[i], tolerance) << name << ", channel " << i;
}

// Case, blanks, order and empty parts between commas don't matter in either mode. Lenient parsing
// skips unknown words and keeps the first white point, so "sRGB,D65,D50" means D65; strict parsing
// rejects both. Without a white point sRGB gets its own, D65, but a white point without primaries
// is no colour space in either mode.
TEST(ColorSpaceString, TakesItsPartsInAnyOrder)
{
    const Chromaticity d65 = {0.3127f, 0.3290f}, d50 = {0.3457f, 0.3585f};
    const struct
    {
        const char* text;
        // No value means that parsing has to fail in that mode.
        std::optional<Chromaticity> lenient, strict;
    } cases[] = {
        {"sRGB", d65, d65},
        {"srgb,e", kEqualEnergyWhitePoint, kEqualEnergyWhitePoint},
        {"E , sRGB", kEqualEnergyWhitePoint, kEqualEnergyWhitePoint},
        {",sRGB,,D50,", d50, d50},
        {"sRGB,E,foo", kEqualEnergyWhitePoint, std::nullopt},
        {"sRGB,D65,D50", d65, std::nullopt},
        {"sRGB,foo", d65, std::nullopt},
        {"D65", std::nullopt, std::nullopt},
        {",", std::nullopt, std::nullopt},
        {"", std::nullopt, std::nullopt},
    };
    for (const auto& c : cases)
        for (bool strict : {false, true}) {
            const auto definition = parseColorSpaceString(c.text, strict);
            const auto& expected = strict ? c.strict : c.lenient;
            ASSERT_EQ(definition.has_value(), expected.has_value()) << c.text << ", strict " << strict;
            if (definition) {
                EXPECT_EQ(definition->chromaticities, (ColorSpaceChromaticities{kSrgbPrimaries, *expected}))
                    << c.text;
            }
        }
}

// The name is rebuilt from the chromaticities, not copied from the text, so "E, srgb" becomes
// "sRGB,E". The white point 0.3, 0.4 belongs to no known space and leads to the fallback name.
TEST(ColorSpec, NamesKnownColourSpaces)
{
    EXPECT_EQ(named("E, srgb")->name(), "sRGB,E");
    EXPECT_EQ(defaultSrgbColorSpec()->name(), "sRGB,E");
    EXPECT_EQ(makeTrichromaticColorSpec({{}, {kSrgbPrimaries, {0.3f, 0.4f}}}, false, "custom")->name(),
              "custom");
}

// White in sRGB,E is X = Y = Z = 1. The D65 matrix turns that into the sums of its rows, for red
// 3.2406 - 1.5372 - 0.4986 = 1.205, which is where the uneven numbers come from.
TEST(ColorSpec, ConvertsBetweenTrichromaticSpaces)
{
    // Without chromatic adaptation, the white of E is not that of D65.
    expectNear(converted(named("sRGB,E")->createTransformTo(*named("sRGB,D65")), {1, 1, 1}),
               {1.205f, 0.948f, 0.909f}, 1e-3f, "sRGB,E to sRGB,D65");
    // The red primary of IEC 61966-2-1.
    expectNear(converted(named("sRGB")->createTransformTo(*defaultXyzColorSpec()), {1, 0, 0}),
               {0.4124f, 0.2126f, 0.0193f}, 1e-4f, "sRGB,D65 to XYZ");
    EXPECT_TRUE(isIdentityColorTransform(named("sRGB,E")->createTransformTo(*defaultSrgbColorSpec())));
}

TEST(ColorSpec, IntegratesSpectraAsTheCieDoes)
{
    // White points of CIE 15 at Y = 1, for 2 and 10 degrees.
    const struct
    {
        const char* name;
        ColorSpecPointer target;
        Floats expected;
    } cases[] = {
        {"2 degrees, E", defaultXyzColorSpec(), {1.0000f, 1, 1.0000f}},
        {"2 degrees, D65", underIlluminant(CieObserver::Cie1931, CieIlluminant::D65), {0.9505f, 1, 1.0889f}},
        {"2 degrees, A", underIlluminant(CieObserver::Cie1931, CieIlluminant::A), {1.0985f, 1, 0.3558f}},
        {"10 degrees, D65", underIlluminant(CieObserver::Cie1964, CieIlluminant::D65), {0.9481f, 1, 1.0731f}},
        {"10 degrees, FL11",
         underIlluminant(CieObserver::Cie1964, CieIlluminant::FL11),
         {1.0387f, 1, 0.6561f}},
    };
    // A reflectance of 1 everywhere has the colour of the light itself, so a flat spectrum on this
    // grid of 95 wavelengths gives the white point.
    const Floats fine = makeWavelengthGrid(360, 830, 5);
    for (const auto& c : cases) {
        // The ways of resampling may differ in detail but have to agree with the published values
        // within the same tolerance.
        for (SpectralResampling resampling :
             {SpectralResampling::None, SpectralResampling::CommonGrid, SpectralResampling::FineGrid})
            expectNear(
                converted(spectral(fine)->createTransformTo(*c.target, resampling), Floats(fine.size(), 1)),
                c.expected, 2e-3f, c.name);
        // The way back goes through a reflectance, not just through numbers: the white under any
        // of these lights is a flat spectrum, and that is 1, 1, 1 under E. The reconstruction is
        // an approximation, hence the wider tolerance.
        expectNear(converted(c.target->createTransformTo(*defaultXyzColorSpec()), c.expected), {1, 1, 1},
                   0.01f, c.name + std::string(", as XYZ under E"));
    }

    // Explicit curves share the scale: their values add up to their number.
    const Floats four = converted(
        spectral()->createTransformTo(*observed({.spectralResponse = responseCurves({450, 500, 550, 600})})),
        Floats(36, 1));
    // Checked first because the next line indexes four values, and a missing transform would give
    // none.
    ASSERT_EQ(four.size(), 4u);
    EXPECT_NEAR(four[0] + four[1] + four[2] + four[3], 4, 1e-5f);
}

// Takes a colour to a spectrum and back again, which has to return the same colour, as a
// reconstructed spectrum is only useful if it integrates to what it came from. Each pair of specs
// also needs a transform both ways, including a spec with itself.
TEST(ColorSpec, FindsSpectraForColoursAndBack)
{
    const Floats color = {0.2f, 0.5f, 0.3f};
    const ColorSpecPointer specs[] = {
        named("sRGB,E"),
        named("AdobeRGB"),
        underIlluminant(CieObserver::Cie1964, CieIlluminant::D50),
        observed({.spectralResponse = responseCurves({450, 550, 600})}),
    };
    for (const ColorSpecPointer& spec : specs) {
        const Floats spectrum = converted(spec->createTransformTo(*spectral()), color);
        expectNear(converted(spectral()->createTransformTo(*spec), spectrum), color, 1e-3f, spec->name());
        for (const ColorSpecPointer& other : specs) {
            const auto there = spec->createTransformTo(*other), back = other->createTransformTo(*spec);
            ASSERT_TRUE(there && back) << spec->name() << " and " << other->name();
        }
    }
    // Without example spectra there is nothing to build a reconstruction from, and this spec
    // brings none of its own, so there is no way to spectra.
    EXPECT_FALSE(
        specs[0]->createTransformTo(*spectral(), SpectralResampling::CommonGrid, ExampleSpectra::None));
}

TEST(ColorSpec, HasNoTransformWithoutARoute)
{
    const float nan = std::nanf("");
    const struct
    {
        const char* name;
        ColorSpecPointer source, target;
    } cases[] = {
        {"spectra beyond the observer", spectral({900, 950, 1000}), defaultXyzColorSpec()},
        {"repeated wavelength", spectral({400, 500, 500}), defaultXyzColorSpec()},
        {"wavelength not a number", spectral({400, nan, 600}), defaultXyzColorSpec()},
        {"no wavelengths", spectral({}), defaultXyzColorSpec()},
        {"to a wavelength that isn't a number", defaultXyzColorSpec(), spectral({400, nan})},
        {"curves beyond the observer",
         observed({.spectralResponse = responseCurves({900, 950, 1000}, {900, 950, 1000})}),
         defaultXyzColorSpec()},
        {"collinear primaries",
         makeTrichromaticColorSpec({{}, {{{{0.1f, 0.1f}, {0.2f, 0.2f}, {0.3f, 0.3f}}}, {0.3f, 0.3f}}}, false,
                                   ""),
         defaultXyzColorSpec()},
    };
    for (const auto& c : cases)
        EXPECT_FALSE(c.source->createTransformTo(*c.target)) << c.name;
}

TEST(ColorSpec, ConvertsToItselfWhateverItsMatrix)
{
    // Colours from 0 to 255: their matrix is too small to have an inverse.
    base::Matrix3 matrix = defaultSrgbProjection().matrix;
    // Dividing nine entries by 255 divides the determinant by 255 cubed, about 16.6 million, which
    // brings it close enough to zero to count as singular.
    for (float& value : matrix)
        value /= 255;
    const auto projection = std::make_shared<SpectralProjectionSpec>(
        defaultCanonicalProjection(), std::nullopt, std::make_shared<TrichromaticColorTransform>(matrix));
    const NonSpectralColorSpec bytes("bytes", projection), same("same", projection);
    // Both specs share one projection, so the identity has to be recognised before an inverse is
    // sought. The way to XYZ needs no inverse and works regardless.
    EXPECT_TRUE(isIdentityColorTransform(bytes.createTransformTo(same)));
    EXPECT_TRUE(bytes.createTransformTo(*defaultXyzColorSpec()));
}

// The spec has the observer of 1964 and the target that of 1931, so a conversion would normally go
// through spectra. A matrix stored for the default projection has to take precedence.
TEST(ColorSpec, PrefersAKnownMatrixToSpectra)
{
    const auto projection = std::make_shared<SpectralProjectionSpec>(
        std::make_shared<CanonicalSpectralProjectionSpec>(Definition{.observer = CieObserver::Cie1964}),
        std::nullopt, nullptr);
    SpectralReconstructionSpec reconstruction =
        buildReconstructionSpec(*projection->canonical(), {}, ExampleSpectra::Reflectances);
    // The matrix is deliberately unlike any plausible colour conversion, so a result that went
    // through spectra instead couldn't be mistaken for it.
    reconstruction.insertColorMatrix(
        defaultCanonicalProjection(),
        std::make_shared<TrichromaticColorTransform>(base::Matrix3{0, 2, 0, 0, 0, 4, 8, 0, 0}), true);
    const NonSpectralColorSpec spec("camera", projection,
                                    std::make_shared<SpectralReconstructionSpec>(reconstruction));

    // No example spectra are allowed here, so the route has to come from the spec's own
    // reconstruction.
    const auto to =
        spec.createTransformTo(*defaultXyzColorSpec(), SpectralResampling::CommonGrid, ExampleSpectra::None);
    // Colours are rows that multiply the matrix from the left: the first output is 3 * 8 = 24, the
    // second 1 * 2 = 2 and the third 2 * 4 = 8. Small whole numbers are exact in float, hence the
    // tolerance of 0.
    expectNear(converted(to, {1, 2, 3}), {24, 2, 8}, 0, "there");
    // XYZ knows nothing of the camera, so this is the inverse.
    expectNear(converted(defaultXyzColorSpec()->createTransformTo(spec), {24, 2, 8}), {1, 2, 3}, 1e-5f,
               "and back");
}

// Follows a spec from no reconstruction, through the built-in one, to one fitted to given
// examples. Specs aren't changed in place: withSpectralReconstruction() returns a spec, which may
// be the same object if nothing would change.
TEST(ColorSpec, FitsSpectraToExamples)
{
    const SpectrumArray examples = responseCurves({450, 500, 550, 600, 650});
    const SpectrumArray black(kBands, 3);
    // The cast throws for a spectral spec, and the spec has to have a reconstruction already.
    const auto isDefault = [](const ColorSpecPointer& spec) {
        return dynamic_cast<const NonSpectralColorSpec&>(*spec).reconstruction()->isDefault();
    };
    const ColorSpecPointer plain = defaultSrgbColorSpec();
    const ColorSpecPointer builtIn = plain->withSpectralReconstruction({});
    const ColorSpecPointer fitted = builtIn->withSpectralReconstruction(examples);

    EXPECT_FALSE(plain->canReconstructSpectra(false));
    EXPECT_TRUE(builtIn->canReconstructSpectra(false));
    // With true, the built-in reconstruction doesn't count; it takes one fitted to examples.
    EXPECT_FALSE(builtIn->canReconstructSpectra(true));
    EXPECT_TRUE(fitted->canReconstructSpectra(true));
    // Black spectra offer nothing to fit, so the built-in reconstruction is used instead.
    EXPECT_TRUE(isDefault(plain->withSpectralReconstruction(black)));

    // Repeating the same examples gives back the same object. With the last argument true they
    // make a new one, whereas black spectra then leave the fitted spec as it is instead of
    // resetting it to the built-in reconstruction.
    EXPECT_EQ(fitted->withSpectralReconstruction(examples), fitted);
    EXPECT_NE(fitted->withSpectralReconstruction(examples, ExampleSpectra::Reflectances, true), fitted);
    EXPECT_EQ(fitted->withSpectralReconstruction(black, ExampleSpectra::Reflectances, true), fitted);
}

TEST(ColorSpec, KnowsThreeKindsOfEquality)
{
    // The order matters: each kind includes the ones before it, so the checks below can use >=.
    // Equal, for instance, requires equals() and isApprox() to hold and isIdentical() to fail.
    enum Equality { Different, Approx, Equal, Identical };
    const auto xyzWithMethod = underIlluminant(CieObserver::Cie1931, CieIlluminant::E);
    // Leaving out the method means the same as the default method under E, but it is stated
    // differently, so the two are equal and not identical.
    const auto xyzWithout = observed({.observer = CieObserver::Cie1931});
    SpectrumArray curves = responseCurves({450, 550, 600});
    // The curve is about 0.047 here, and adding 1e-10 to that would be lost in a float. Starting
    // from 0 makes the tiny difference real.
    curves.values(0, 0) = 0;
    const auto camera = observed({.spectralResponse = curves});
    curves.values(0, 0) = 1e-10f;
    const auto nearlyCamera = observed({.spectralResponse = curves});
    const struct
    {
        const char* name;
        ColorSpecPointer a, b;
        Equality expected;
    } cases[] = {
        {"the same text", named("sRGB,D50"), named("srgb, d50"), Identical},
        {"other white points", named("sRGB,D50"), named("sRGB,D65"), Different},
        {"E without a method", xyzWithout, xyzWithMethod, Equal},
        {"curves that differ by rounding", camera, nearlyCamera, Approx},
        {"other illuminants", xyzWithMethod, underIlluminant(CieObserver::Cie1931, CieIlluminant::A),
         Different},
        {"the same wavelengths", spectral(), spectral(), Identical},
        {"wavelengths that differ by rounding", spectral({400, 500}), spectral({400, 500.001f}), Approx},
        {"spectral and not", spectral({1, 2, 3}), named("sRGB"), Different},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.a->isIdentical(*c.b), c.expected >= Identical) << c.name;
        EXPECT_EQ(c.a->equals(*c.b), c.expected >= Equal) << c.name;
        EXPECT_EQ(c.a->isApprox(*c.b), c.expected >= Approx) << c.name;
    }
}

// Spectral specs need at least 1.6.1. For the others it depends on how the linear step is given: a
// matrix is accepted with the observer of 1931, has to be replaced by chromaticities with that of
// 1964, and can't be stored at all for two channels.
TEST(ColorSpec, SaysWhichVersionsCanHoldIt)
{
    const auto fromMatrix = [](const Definition& definition, const FloatMatrix& matrix) {
        return std::make_shared<NonSpectralColorSpec>(
            "matrix", std::make_shared<SpectralProjectionSpec>(
                          std::make_shared<CanonicalSpectralProjectionSpec>(definition), std::nullopt,
                          std::make_shared<GenericMatrixColorTransform>(matrix)));
    };
    const struct
    {
        ColorSpecPointer spec;
        container::Version version;
        const wchar_t* reason;
    } cases[] = {
        {spectral(), {1, 6, 0}, L"Zel 1.6.0 does not support spectral color specs (requires version 1.6.1)."},
        {spectral(), {1, 6, 1}, L""},
        {spectral(), {2, 0, 0}, L""},
        {named("sRGB"), {1, 0, 0}, L""},
        {fromMatrix({.observer = CieObserver::Cie1931}, 2 * FloatMatrix::Identity(3, 3)), {1, 9, 0}, L""},
        {fromMatrix({.observer = CieObserver::Cie1964}, 2 * FloatMatrix::Identity(3, 3)),
         {1, 9, 0},
         L"Zel 1.9 requires the given linear transform to be specified via chromaticities rather than via "
         L"matrix."},
        {fromMatrix({.spectralResponse = responseCurves({450, 550})}, 2 * FloatMatrix::Identity(2, 2)),
         {1, 9, 0},
         L"Zel 1.9 does not support linear transforms for non-trichromatic color spaces."},
    };
    for (const auto& c : cases) {
        // Declared inside the loop so that it starts empty: a supported version has to leave it
        // so, and the check below relies on that.
        std::wstring reason;
        const bool isSupported = c.spec->isSupportedByFormatVersion(c.version, &reason);
        EXPECT_EQ(reason, c.reason);
        EXPECT_EQ(isSupported, reason.empty()) << c.spec->name();
    }
    EXPECT_EQ(spectral()->getMinimumFormatVersion(), (container::Version{1, 6, 1}));
}

// Colours outside the triangle of the sRGB primaries need a negative amount of at least one of
// them. XYZ was laid out to avoid this, and the values of a spectrum are amounts of light or
// reflectance.
TEST(ColorSpec, KnowsWhichChannelsMayBeNegative)
{
    EXPECT_TRUE(defaultSrgbColorSpec()->mayHaveNegativeValues());
    EXPECT_FALSE(defaultXyzColorSpec()->mayHaveNegativeValues());
    EXPECT_FALSE(spectral()->mayHaveNegativeValues());
}

} // namespace
} // namespace zel::color
