/*
 * Checks how a color specification is told to be spectral, how its matrices are read and how
 * another node refers to it by name. The files are built as images in memory and opened from
 * there.
 */
#include "nodes/color_spec_datasets.h"

#include <gtest/gtest.h>

#include "container/material_node.h"
#include "container/zel_file.h"
#include "support/zel_file_builder.h"

namespace zel::nodes {
namespace {

using base::ColorSpecType;
using container::ZelFile;
using test::ZelFileBuilder;

// Up to 1.5.0 a versioned specification is not spectral whatever else it says. In 1.6.0 the
// presence of wavelengths decides, even against the type. In 1.6.1, and without a version, the
// stated type decides.
TEST(ColorSpecDatasets, TellSpectralSpecificationsByTheirVersion)
{
    const struct
    {
        const char* name;
        std::vector<int32_t> version;
        const char* type;
        bool hasWavelengths;
        ColorSpecType expected;
    } cases[] = {
        {"unversioned", {}, nullptr, true, ColorSpecType::NonSpectral},
        {"unversioned with type", {}, "Spectral", false, ColorSpecType::Spectral},
        {"1.5.0", {1, 5, 0}, "Spectral", true, ColorSpecType::NonSpectral},
        {"1.6.0", {1, 6, 0}, nullptr, true, ColorSpecType::Spectral},
        {"1.6.0 without wavelengths", {1, 6, 0}, "Spectral", false, ColorSpecType::NonSpectral},
        {"1.6.1", {1, 6, 1}, "NonSpectral", true, ColorSpecType::NonSpectral},
        {"unlisted", {1, 6, 1}, "spectral", true, ColorSpecType(L"spectral")},
        {"empty", {1, 6, 1}, "", true, ColorSpecType()},
    };
    ZelFileBuilder builder;
    const auto specs = builder.group("@ColorSpecs", "Collection<ColorSpec>");
    for (const auto& c : cases) {
        const auto spec = specs.group(c.name, "ColorSpec");
        if (!c.version.empty())
            spec.set("Version", c.version);
        // A null pointer means that no type is written at all, which differs from writing an empty
        // one.
        if (c.type)
            spec.set("Type", c.type);
        if (c.hasWavelengths)
            spec.set("Wavelengths", {400.0f, 500.0f});
    }
    const std::string image = builder.image();
    // The file gets a pointer and a size, so the image is kept in a variable that outlives it.
    const ZelFile file(image.data(), image.size(), true);
    for (const auto& c : cases) {
        const auto* spec = file.root()->find(container::kColorSpecs)->getChild<ZelColorSpecNode>(c.name);
        ASSERT_TRUE(spec) << c.name;
        EXPECT_EQ(readColorSpecNodeType(*spec), c.expected) << c.name;
    }
}

TEST(ColorSpecDatasets, AreFoundByNameAndHoldMatrices)
{
    ZelFileBuilder builder;
    const auto matrices = builder.group("@ColorSpecs", "Collection<ColorSpec>")
                              .group("sRGB", "ColorSpec")
                              .group("@ColorMatrices", "Regular");
    matrices.set("XYZ", {1.0f, 2.0f, 3.0f, 4.0f, 5.0f, 6.0f, 7.0f, 8.0f, 9.0f}, {3, 3});
    // Six values make no 3 by 3 matrix, so this entry has to be absent from the map read below.
    matrices.set("six", {1.0f, 2.0f, 3.0f, 4.0f, 5.0f, 6.0f});
    builder.group("known", "Regular").set("RColorSpec", "sRGB");
    builder.group("unknown", "Regular").set("RColorSpec", "other");
    // A reference is a name among the specifications and not a path, so it must not lead to a
    // group below one of them.
    builder.group("path", "Regular").set("RColorSpec", "sRGB/@ColorMatrices");
    const std::string image = builder.image();
    const ZelFile file(image.data(), image.size(), true);

    const auto* spec = getReferencedColorSpecNode(*file.root()->getChild("known"));
    ASSERT_TRUE(spec);
    EXPECT_EQ(readColorMatrices(*spec),
              (std::map<std::string, base::Matrix3>{{"XYZ", {1, 2, 3, 4, 5, 6, 7, 8, 9}}}));
    for (const char* name : {"unknown", "path"})
        EXPECT_FALSE(getReferencedColorSpecNode(*file.root()->getChild(name))) << name;
}

} // namespace
} // namespace zel::nodes
