/*
 * Checks the spectra reconstructed for color channels and the example spectra that guide them. A
 * projection has a row of weights for each channel, and the reconstruction returns one spectrum
 * per channel, which gives 1 in that channel and 0 in the others when the examples suffice. The
 * later tests cover the sets of examples and how further spectra are scaled before they join.
 */
#include "color/spectral_reconstruction.h"

#include <cmath>

#include <gtest/gtest.h>

#include "color/cie_illuminants.h"
#include "color/cie_observers.h"
#include "color/reference_reflectances.h"
#include "color/spectral_resampling.h"

namespace zel::color {
namespace {

const std::vector<float> kGrid = makeWavelengthGrid(380, 730, 10);

TEST(SpectralReconstruction, StaysWithinTheExamples)
{
    const DoubleMatrix firstTwo{{1, 0, 0, 0}, {0, 1, 0, 0}};
    const DoubleMatrix pairs{{1, 0, 0, 1}, {0, 1, 1, 0}};
    const double nan = std::nan("");
    const struct
    {
        const char* name;
        // In pairs, the first wavelength goes along with the last, so the answer repeats the
        // examples. Without examples the smallest solution wins: weights {1, 1} give 0.5 and 0.5,
        // which sum to 1, and a weight of 2 gives 0.5. Rows that are zero or not finite must
        // change nothing.
        DoubleMatrix projection, examples, expected;
    } cases[] = {
        {"two examples, two channels", firstTwo, pairs, pairs},
        {"black and broken examples", firstTwo,
         DoubleMatrix{{0, 0, 0, 0}, {1, 0, 0, 1}, {nan, 1, 1, 1}, {0, 1, 1, 0}, {1, INFINITY, 1, 1}}, pairs},
        {"no examples: the smallest spectra", DoubleMatrix{{1, 1, 0, 0}, {0, 0, 0, 2}}, DoubleMatrix(0, 4),
         DoubleMatrix{{0.5, 0.5, 0, 0}, {0, 0, 0, 0.5}}},
        {"only black examples", firstTwo, DoubleMatrix::Zero(3, 4), firstTwo},
    };
    for (const auto& c : cases) {
        const std::vector<float> grid = {400, 410, 420, 430};
        const DoubleMatrix spectra =
            computeReconstruction(grid, c.projection, c.examples, ExampleSpectra::None);
        EXPECT_TRUE(spectra.isApprox(c.expected, 1e-12)) << c.name << "\n" << spectra;
    }
}

TEST(SpectralReconstruction, GivesBackTheChannelsThatItStartedFrom)
{
    const DoubleMatrix observer = makeSpectrumArrayOnGrid(makeCie1931Observer(), kGrid).values.cast<double>();
    // A single example spans one direction and cannot tell three channels apart, so the product
    // below misses the identity unless the reflectances help.
    const DoubleMatrix one = DoubleMatrix::Constant(1, kGrid.size(), 0.5);
    const struct
    {
        const char* name;
        DoubleMatrix examples;
        ExampleSpectra fallback;
        bool expected;
    } cases[] = {
        {"reflectances", {}, ExampleSpectra::Reflectances, true},
        {"three illuminants", {}, ExampleSpectra::ThreeIlluminants, true},
        {"one example is too few", one, ExampleSpectra::None, false},
        {"one example and the reflectances", one, ExampleSpectra::Reflectances, true},
    };
    for (const auto& c : cases) {
        const DoubleMatrix spectra = computeReconstruction(kGrid, observer, c.examples, c.fallback);
        EXPECT_EQ((spectra * observer.transpose()).isIdentity(1e-6), c.expected) << c.name;
    }

    // The observer's channels are XYZ already, but for the normalisation.
    const DoubleMatrix xyz =
        computeReconstructionXyzMatrix(makeCie1931Observer(), {}, ExampleSpectra::Reflectances);
    EXPECT_TRUE((xyz / xyz(0, 0)).isIdentity(1e-6)) << xyz;
}

TEST(ExampleSpectra, CombineReflectancesAndIlluminants)
{
    const DoubleMatrix patches = makeReferenceSpectraTable().values.cast<double>();
    const auto light = [](CieSpectralIlluminant illuminant) -> Eigen::RowVectorXd {
        // The returned row is a copy: the declared return type makes Eigen evaluate the map while
        // this local spectrum still exists.
        const SampledSpectrum spectrum = makeSpectrumOnGrid(getCieIlluminantSpectrum(illuminant), kGrid);
        return Eigen::Map<const Eigen::RowVectorXf>(spectrum.values.data(), kGrid.size()).cast<double>();
    };
    using enum ExampleSpectra;
    const struct
    {
        ExampleSpectra set;
        int rows, row;
        // Products run through the lights first: with three lights, row 4 = 1 * 3 + 1 is patch 1
        // under light 1, and with five, row 9 = 1 * 5 + 4 is patch 1 under light 4. Light numbers
        // start at 0.
        Eigen::RowVectorXd expected;
    } cases[] = {
        {Reflectances, 24, 5, patches.row(5)},
        {ThreeIlluminants, 3, 2, light(CieSpectralIlluminant::A)},
        {FiveIlluminants, 5, 3, light(CieSpectralIlluminant::F4)},
        {ReflectancesUnderThreeIlluminants, 72, 4,
         patches.row(1).cwiseProduct(light(CieSpectralIlluminant::D50))},
        {ReflectancesUnderFiveIlluminants, 120, 9,
         patches.row(1).cwiseProduct(light(CieSpectralIlluminant::F12))},
    };
    for (const auto& c : cases) {
        const DoubleMatrix spectra = makeExampleSpectraSet(kGrid, c.set);
        ASSERT_EQ(spectra.rows(), c.rows);
        EXPECT_TRUE(spectra.row(c.row).isApprox(c.expected)) << c.rows << " spectra";
    }
    EXPECT_EQ(makeExampleSpectraSet(kGrid, None).rows(), 0);
}

TEST(ExampleSpectra, AreAppendedAtAShareOfTheEnergy)
{
    // A quarter of the mean 2, times the 1 spectrum there for the 2 added ones of mean 4: a factor of 1/16.
    const DoubleMatrix all = appendScaledSpectra(DoubleMatrix{{1, 3}}, DoubleMatrix{{2, 6}, {4, 4}}, 0.25);
    // The old row stays first and unscaled; the added rows sum to 1 against its 4, which is the
    // share of 0.25.
    EXPECT_TRUE(all.isApprox(DoubleMatrix{{1, 3}, {0.125, 0.375}, {0.25, 0.25}})) << all;
}

} // namespace
} // namespace zel::color
