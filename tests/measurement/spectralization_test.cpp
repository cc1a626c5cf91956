/*
 * Tests the example spectra that help to turn colours into spectra. The first test computes them
 * from a matt material and compares them with the reflection expected by hand. The second extends
 * a set of greys until it is varied enough. The third builds the transform itself and reads the
 * log to learn whether the spectra stored in the file were used or new ones were computed.
 */
#include "measurement/spectralization.h"

#include <gtest/gtest.h>

#include "measurement/example_spectra.h"
#include "support/captured_log.h"
#include "support/material_builder.h"
#include "support/opened_file.h"

namespace zel::measurement {
namespace {

/// Matt, and at 400, 500 and 600 nm of these reflectances.
void addSpectralMaterial(test::MaterialBuilder& material, const std::vector<float>& reflectances)
{
    // The diffuse colour carries the reflectances, while a specular colour of zero removes any
    // gloss. Callers must pass three values, one per wavelength.
    const auto svbrdf = material.addSvbrdf();
    material.set(svbrdf.diffuse, "Color", {.values = reflectances, .colorSpec = "400,500,600 nm"});
    material.set(svbrdf.specular, "Color", {.values = {0, 0, 0}, .colorSpec = "400,500,600 nm"});
}

TEST(ExampleSpectra, AreWhatAnInstrumentSeesOfTheMaterial)
{
    test::ZelFileBuilder builder;
    test::MaterialBuilder material(builder);
    // The values double from one wavelength to the next, which the check below writes as 0.2 * (1
    // << i). In row 0 at 500 nm this gives 0.4 * 0.7071 / pi = 0.090.
    addSpectralMaterial(material, {0.2f, 0.4f, 0.8f});
    material.addRepresentation("SparseRepresentation", "SparseRepresentation");
    test::OpenedFile file(builder, true);
    const float wavelengths[] = {400, 500, 600};
    const auto spectra = computeExampleSpectra(file.representation(), wavelengths);
    ASSERT_TRUE(spectra);
    // Must stop on failure, since rows up to 22 are read below.
    ASSERT_EQ(spectra->numSpectra(), 50u);
    // The first geometry has the light at 45 degrees, the twelfth at 15 degrees.
    for (const auto& [row, cosine] : {std::pair{0, 0.70710678f}, {11, 0.96592583f}, {22, 0.70710678f}})
        for (int i = 0; i < 3; ++i)
            EXPECT_NEAR(spectra->values(row, i), 0.2f * (1 << i) * cosine / 3.14159265f, 1e-5f) << row;
    EXPECT_EQ(computeExampleSpectra(file.representation(), wavelengths), spectra);
    // A representation that can't be decoded gives an empty result, not an exception.
    auto& undecodable = file.representation(1);
    EXPECT_FALSE(computeExampleSpectra(undecodable, wavelengths));
}

TEST(ExampleSpectra, GreyOnesAreCompletedWithTwoColors)
{
    std::vector<float> wavelengths;
    for (int i = 0; i < 36; ++i)
        wavelengths.push_back(380 + 10 * static_cast<float>(i));
    color::SpectrumArray grey(wavelengths, 3);
    // Three flat spectra are multiples of one another, so they span a single dimension; two more
    // are needed for three. Their values add up to 36 * (0.2 + 0.4 + 0.6) = 43.2, so the added
    // ones must come to 10.8.
    grey.values << Eigen::VectorXf::Constant(36, 0.2f).transpose(),
        Eigen::VectorXf::Constant(36, 0.4f).transpose(), Eigen::VectorXf::Constant(36, 0.6f).transpose();
    color::SpectrumArray completed = grey;
    completeExampleSpectraRank(completed);
    ASSERT_EQ(completed.numSpectra(), 5u);
    // The given spectra stay unchanged at the front, and new ones are appended.
    EXPECT_EQ(completed.values.topRows(3), grey.values);
    // A quarter of the weight: the sum over all values.
    EXPECT_NEAR(completed.values.bottomRows(2).sum() / grey.values.sum(), 0.25f, 1e-4f);
    // A set that already spans three dimensions must be left as it is.
    const color::SpectrumArray whole = completed;
    completeExampleSpectraRank(completed);
    EXPECT_EQ(completed, whole);

    // What they are fitted to mustn't lend its tint to grey.
    const color::ColorSpecPointer srgb = color::defaultSrgbColorSpec();
    const auto toSpectra = srgb->withSpectralReconstruction(completed)->createTransformToSpectra(wavelengths);
    // The transform is linear, so the sum of the rows for red, green and blue is the spectrum of
    // white. It should be 1 at every wavelength.
    const Eigen::RowVectorXf white = color::computeTransformMatrix(*toSpectra).colwise().sum();
    EXPECT_LT((white.array() - 1).abs().maxCoeff(), 0.002f) << white;
}

TEST(ExampleSpectra, AreSimulatedWhereTheFileHasFewerThanThree)
{
    const std::vector<float> wavelengths{400, 500, 600};
    const struct
    {
        const char* name;
        std::vector<float> stored;
        // Black adds no dimension, so three stored spectra with a black one among them are as
        // insufficient as none.
        bool areSimulated;
    } cases[] = {
        {"none", {}, true},
        {"two and a black one", {0.1f, 0.2f, 0.3f, 0, 0, 0, 0.3f, 0.2f, 0.1f}, true},
        {"three", {0.1f, 0.2f, 0.3f, 0.1f, 0.3f, 0.1f, 0.3f, 0.2f, 0.1f}, false},
    };
    for (const auto& [name, stored, areSimulated] : cases) {
        SCOPED_TRACE(name);
        test::ZelFileBuilder builder;
        test::MaterialBuilder material(builder);
        addSpectralMaterial(material, {0.2f, 0.4f, 0.8f});
        // An empty list leaves the group out of the file altogether. Otherwise the nine values
        // form three spectra of three wavelengths.
        if (!stored.empty())
            material.group()
                .group("ExampleReflectanceSpectra", "SpectrumArray")
                .set("Wavelengths", wavelengths)
                .set("Data", stored, {stored.size() / 3, 3});
        test::OpenedFile file(builder, true);
        // Has to exist before the transform is made, and to let messages of level Info through.
        test::CapturedLog log(base::LogSeverityWords::Info);
        EXPECT_TRUE(makeSpectralizationTransform(file.representation(), color::defaultSrgbColorSpec(),
                                                 *color::makeSpectralColorSpec(wavelengths, "spectral")));
        const auto messages = log.take();
        // The count is compared with a bool, so the message must appear exactly once or not at
        // all.
        EXPECT_EQ(std::ranges::count(messages, "info: Computing example spectra for spectralization "
                                               "transform using CPU decoder"),
                  areSimulated);
    }
}

} // namespace
} // namespace zel::measurement
