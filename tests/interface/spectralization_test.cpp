/*
 * Checks the matrix that turns colours of a three-channel space into spectra, through the function
 * that hosts call. getSpectra() opens the built file, asks for the matrix in both layouts and
 * compares them, so the tests that use it cover the transposed form as well. They look at the
 * colours of the spectra and at a matrix stored in the file; the last test calls the function
 * directly to see the messages for refused arguments.
 */
#include <zel/decoding/spectralization.h>

#include <cmath>

#include <gtest/gtest.h>

#include "color/cie_observers.h"
#include "interface/owned.h"
#include "support/captured_log.h"
#include "support/material_builder.h"
#include "support/opened_file.h"

namespace zel::interface {
namespace {

using Values = std::vector<float>;

/// The spectra of the three channels, one after the other; nothing when there are none.
Values getSpectra(const test::ZelFileBuilder& builder, const char* colorSpace, const Values& wavelengths)
{
    test::OpenedFile file(builder, true);
    const auto size = static_cast<int>(wavelengths.size());
    Values matrix(3 * size), transposed(3 * size);
    // A refusal becomes an empty result, which callers have to check before they index.
    if (!zelGetSpectralizationTrafo(firstRepresentation(file), colorSpace, wavelengths.data(), size,
                                    matrix.data(), false))
        return {};
    EXPECT_TRUE(zelGetSpectralizationTrafo(firstRepresentation(file), colorSpace, wavelengths.data(), size,
                                           transposed.data(), true));
    // With 4 wavelengths, channel 2 at wavelength 1 is matrix[9] and transposed[5].
    for (int channel = 0; channel < 3; ++channel)
        for (int i = 0; i < size; ++i)
            EXPECT_EQ(transposed[3 * i + channel], matrix[channel * size + i]);
    return matrix;
}

TEST(Spectralization, SpectraOfThePrimariesHaveTheirColors)
{
    test::ZelFileBuilder builder;
    test::MaterialBuilder material(builder);
    const auto svbrdf = material.addSvbrdf();
    material.set(svbrdf.diffuse, "Color", {.values = {0.5f, 0.25f, 0.125f}, .colorSpec = "sRGB,E"});
    const color::SpectrumArray observer = color::makeCie1931Observer();
    const Values spectra = getSpectra(builder, "XYZ,E", observer.wavelengths);
    ASSERT_FALSE(spectra.empty());
    const auto size = static_cast<Eigen::Index>(observer.wavelengths.size());
    // Each row of the spectra is one channel, so the product has a row of X, Y and Z for each.
    // Dividing by the sum of the observer's second curve gives a spectrum of ones a Y of 1.
    const auto xyz = Eigen::Map<const color::FloatMatrix>(spectra.data(), 3, size) *
                     observer.values.transpose() / observer.values.row(1).sum();
    // The identity means that the spectrum for X has the colour (1, 0, 0), and likewise for Y and
    // Z.
    EXPECT_TRUE(xyz.isApprox(Eigen::Matrix3f::Identity(), 0.002f)) << xyz;
}

TEST(Spectralization, SpectraThatTheFileKnowsAreUsed)
{
    // stored has a row for each of X, Y and Z and a column for each wavelength.
    const Values wavelengths{400, 500, 600}, stored{0, 0.25f, 1, 0.25f, 1, 0.5f, 1, 0.25f, 0};
    test::ZelFileBuilder builder;
    test::MaterialBuilder material(builder);
    const auto svbrdf = material.addSvbrdf();
    material.set(svbrdf.diffuse, "Color", {.values = {0.5f, 0.25f, 0.125f}, .colorSpec = "XYZ,E"});
    builder.group("@ColorSpecs/XYZ,E/ToSpectralMatrix", "SpectrumArray")
        .set("Wavelengths", wavelengths)
        .set("Data", stored, {3, 3});
    const auto expectNear = [](const Values& values, const Values& expected) {
        ASSERT_EQ(values.size(), expected.size());
        for (size_t i = 0; i < values.size(); ++i)
            EXPECT_NEAR(values[i], expected[i], 1e-5f) << i;
    };
    expectNear(getSpectra(builder, "XYZ,E", wavelengths), stored);

    // White has the same channels, 1, in both colour spaces.
    const Values inSrgb = getSpectra(builder, "sRGB,E", wavelengths);
    ASSERT_EQ(inSrgb.size(), 9u);
    Values white;
    // Adding the channels at one wavelength sums a column of stored: 0 + 0.25 + 1 = 1.25 at 400.
    for (int i = 0; i < 3; ++i)
        white.push_back(inSrgb[i] + inSrgb[i + 3] + inSrgb[i + 6]);
    expectNear(white, {1.25f, 1.5f, 1.5f});

    // Textures that contradict each other count for nothing.
    material.set(svbrdf.specular, "Color", {.values = {1, 1, 1}, .colorSpec = "sRGB,E"});
    // at() throws on an empty result, so a refusal can't pass for a difference.
    EXPECT_GT(std::abs(getSpectra(builder, "XYZ,E", wavelengths).at(0) - stored[0]), 0.01f);
}

TEST(Spectralization, RefusalsSayWhatIsWrong)
{
    test::ZelFileBuilder builder;
    test::MaterialBuilder material(builder);
    material.addSvbrdf();
    material.addRepresentation("Svbrdf", "SVBRDF", {99, 0, 0});
    test::OpenedFile file(builder, true);
    ZelRepresentationHandle* const representation = firstRepresentation(file);
    auto* const tooNew = handleOn<ZelRepresentationHandle>(&file.representation(1));
    const float wavelengths[] = {400, 500};
    float matrix[6];
    // Until the last row, each row corrects the argument that the row before was refused for. This
    // also fixes the order of the checks: a null colour space is noticed early, an unknown one
    // only after the pointers and the count.
    const struct
    {
        ZelRepresentationHandle* representation;
        const char* colorSpace;
        const float* wavelengths;
        int numWavelengths;
        float* matrix;
        const char* reason;
    } cases[] = {
        {nullptr, nullptr, nullptr, 0, nullptr, "Invalid value for hZelRepresentation"},
        {representation, nullptr, nullptr, 0, nullptr, "Invalid value for sSourceColorSpace"},
        {representation, "?", nullptr, 0, nullptr, "Invalid value for pfTargetWavelengths"},
        {representation, "?", wavelengths, 1, nullptr,
         "Invalid value for iNumTargetWavelengths: must be >= 2"},
        {representation, "?", wavelengths, 2, nullptr, "Invalid value for pOutMatrix"},
        {representation, "?", wavelengths, 2, matrix, "Invalid value for sSourceColorSpace"},
        {tooNew, "sRGB,E", wavelengths, 2, matrix, nullptr},
    };
    test::CapturedLog log;
    for (const auto& c : cases) {
        EXPECT_FALSE(zelGetSpectralizationTrafo(c.representation, c.colorSpace, c.wavelengths,
                                                c.numWavelengths, c.matrix, false));
        const std::string prefix = "error: zel::decoding::v1_9::zelGetSpectralizationTrafo(): ";
        // The representation that is too new is refused without a message.
        EXPECT_EQ(log.take(), c.reason ? std::vector{prefix + c.reason} : std::vector<std::string>());
    }
}

} // namespace
} // namespace zel::interface
