/*
 * Builds a material file with example reflectance spectra, a camera color specification and a
 * one-texel preview that links to it, then opens the file and checks that the preview's color
 * specification keeps its name and can reconstruct spectra.
 */
#include "items/preview_image.h"

#include <gtest/gtest.h>

#include "color/color_spec_nodes.h"
#include "nodes/resource_nodes.h"
#include "support/material_builder.h"
#include "support/opened_file.h"

namespace zel::items {
namespace {

using container::ZelRepresentationNode;

TEST(PreviewImage, KnowsTheSpectraOfItsMaterial)
{
    test::ZelFileBuilder builder;
    test::MaterialBuilder material(builder);
    std::vector<float> bands(16);
    // Steps of 5 through a 4x4 matrix reach its diagonal, elements 0, 5, 10 and 15, so each
    // spectrum is 1 at one wavelength and 0 at the other three.
    for (size_t i = 0; i < 4; ++i)
        bands[5 * i] = 1;
    material.group()
        .group("ExampleReflectanceSpectra", "SpectrumArray")
        .set("Wavelengths", {400.0f, 500.0f, 600.0f, 700.0f})
        .set("Data", bands, {4, 4});
    builder.group("@ColorSpecs", "Collection<ColorSpec>")
        .group("camera", "ColorSpec")
        .group("@TristimulusSpec", "Regular")
        .set("Observer", "CIE1960_10Degree");
    material.addSvbrdf()
        .representation.group("@PreviewImages", "Collection<MipMap>")
        .group("default", "MipMap")
        .group("0", "Data")
        .set("Data", {0.1f, 0.2f, 0.3f}, {1, 1, 3})
        .link("ColorSpec", "$(COLORSPECS)/camera");
    test::OpenedFile file(builder);
    const auto& representation = file.representation();
    const auto* node = findPreviewImageNode(representation, 0);
    ASSERT_TRUE(node);
    // Whether or not another reader has fitted built-in spectra to the specification before.
    for (const bool isFitted : {false, true}) {
        // Both passes use the same opened file, so the untouched state has to be tested first.
        if (isFitted)
            color::readColorSpec(nodes::getColorSpecNode(*node));
        const auto preview = getPreviewImage(representation, *node);
        ASSERT_TRUE(preview);
        EXPECT_EQ(preview->colorSpec->name(), "camera");
        EXPECT_TRUE(preview->colorSpec->canReconstructSpectra(true)) << isFitted;
    }
}

} // namespace
} // namespace zel::items
