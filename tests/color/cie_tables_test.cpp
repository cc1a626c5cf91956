/*
 * Checks the built-in CIE tables: illuminant spectra, observer curves and the 24 reference
 * patches. Illuminants are integrated against an observer resampled onto their own wavelengths, so
 * an error in either table or in the resampling moves the white point. The other tests examine one
 * table at a time, by its sum, its peaks or the order of its greys.
 */
#include <numeric>
#include <stdexcept>

#include <gtest/gtest.h>

#include "color/chromaticities.h"
#include "color/cie_illuminants.h"
#include "color/cie_observers.h"
#include "color/reference_reflectances.h"
#include "color/spectral_resampling.h"

namespace zel::color {
namespace {

TEST(CieTables, GiveTheChromaticitiesThatTheCiePublishes)
{
    // CIE 15, table T.3 for 2 degrees.
    const struct
    {
        const char* name;
        CieSpectralIlluminant illuminant;
        Chromaticity expected;
    } cases[] = {
        {"A", CieSpectralIlluminant::A, {0.4476f, 0.4074f}},
        {"D65", CieSpectralIlluminant::D65, {0.3127f, 0.3290f}},
        {"D50", CieSpectralIlluminant::D50, {0.3457f, 0.3585f}},
        {"D55", CieSpectralIlluminant::D55, {0.3324f, 0.3474f}},
        {"D75", CieSpectralIlluminant::D75, {0.2990f, 0.3149f}},
        {"C", CieSpectralIlluminant::C, {0.3101f, 0.3162f}},
        {"F2", CieSpectralIlluminant::F2, {0.3721f, 0.3751f}},
        {"F7", CieSpectralIlluminant::F7, {0.3129f, 0.3292f}},
        {"F11", CieSpectralIlluminant::F11, {0.3805f, 0.3769f}},
        {"E", CieSpectralIlluminant::E, {0.3333f, 0.3333f}},
    };
    for (const auto& c : cases) {
        const SampledSpectrum light = getCieIlluminantSpectrum(c.illuminant);
        const SpectrumArray observer = makeSpectrumArrayOnGrid(makeCie1931Observer(), light.wavelengths);
        // Each observer row is one curve, so the product gives X, Y and Z. The map doesn't check
        // the length: the light needs its 81 values.
        const Eigen::Vector3f xyz =
            observer.values * Eigen::Map<const Eigen::VectorXf>(light.values.data(), 81);
        // Dividing by the sum cancels the scale of the light, so E comes out at 1/3 and 1/3.
        EXPECT_NEAR(xyz[0] / xyz.sum(), c.expected.x, 2e-4f) << c.name;
        EXPECT_NEAR(xyz[1] / xyz.sum(), c.expected.y, 2e-4f) << c.name;
    }
}

TEST(CieTables, IlluminantsAverageOne)
{
    // E has to stay the last enumerator, because the loop ends there. An average of one over 81
    // samples is a sum of 81.
    for (int code = 0; code <= static_cast<int>(CieSpectralIlluminant::E); ++code) {
        const SampledSpectrum light = getCieIlluminantSpectrum(CieSpectralIlluminant(code));
        EXPECT_NEAR(std::accumulate(light.values.begin(), light.values.end(), 0.0), 81.0, 1e-3) << code;
    }
    EXPECT_THROW(getCieIlluminantSpectrum(CieSpectralIlluminant(24)), std::runtime_error);
    EXPECT_THROW(getCieIlluminantSpectrum(CieSpectralIlluminant(-1)), std::runtime_error);
}

TEST(CieTables, ObserversPeakWhereTheCieHasThem)
{
    const struct
    {
        const char* name;
        SpectrumArray observer;
        float wavelengths[3], peaks[3];
    } cases[] = {
        {"1931", makeCie1931Observer(), {600, 555, 445}, {1.0611f, 0.9994f, 1.7801f}},
        {"1964", makeCie1964Observer(), {595, 555, 445}, {1.1343f, 0.9991f, 2.0273f}},
        {"2006", makeCie2006Observer(), {600, 555, 445}, {1.1510f, 0.9995f, 1.9184f}},
    };
    for (const auto& c : cases)
        for (int i = 0; i < 3; ++i) {
            Eigen::Index peak;
            // maxCoeff stores the column of the maximum in peak, which the comparison of
            // wavelengths then reads.
            EXPECT_NEAR(c.observer.values.row(i).maxCoeff(&peak), c.peaks[i], 1e-4f)
                << c.name << ", curve " << i;
            EXPECT_EQ(c.observer.wavelengths[peak], c.wavelengths[i]) << c.name << ", curve " << i;
        }
}

TEST(CieTables, EveryFourthReferencePatchIsALighterGrey)
{
    const SpectrumArray patches = makeReferenceSpectraTable();
    ASSERT_EQ(patches.numSpectra(), 24u);
    for (int row = 0; row <= 20; row += 4) {
        // Samples lie 10 nm apart from 380 nm: 380 + 6 * 10 = 440, and 26 steps later 700.
        const auto visible = patches.values.row(row).segment(6, 27); // 440 to 700 nm
        EXPECT_LT(visible.maxCoeff() / visible.minCoeff(), 1.15f) << row;
        // Row 0 has no darker grey before it, so it gets a fixed floor, and row - 4 stays within
        // the table.
        EXPECT_GT(visible.mean(), row == 0 ? 0.03f : 1.5f * patches.values.row(row - 4).mean()) << row;
    }
}

} // namespace
} // namespace zel::color
