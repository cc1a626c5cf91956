/*
 * Tests convertRepresentation, which takes a list of conversions and returns a new item while the
 * source stays usable. The tests cover a list in which nothing applies, the way textures of
 * different sizes are laid over each other for hosts with either texture origin, and models that
 * were stored without a version.
 */
#include "convert/representation_conversion.h"

#include <gtest/gtest.h>

#include "items/compatibility_profiles.h"
#include "items/item_reading.h"
#include "items/parameter_resources.h"
#include "support/captured_log.h"
#include "support/material_builder.h"
#include "support/opened_file.h"
#include "support/stored_representations.h"

namespace zel::convert {

namespace {

using namespace test;
using base::RepresentationConversion;

// Conversions that don't apply are no failure: the result is a separate item with equal info, and
// nothing is logged. No item at all gives none back.
TEST(RepresentationConversion, CopiesWhatNeedsNoneOfTheConversions)
{
    ZelFileBuilder builder;
    addSvbrdf(builder, "it");
    OpenedFile file(builder);
    const auto item = items::readRepresentationItem(file.get<container::ZelRepresentationNode>("it"));

    // Captures from Info upwards, so even a mere remark about a skipped conversion would fail the
    // test.
    CapturedLog log(base::LogSeverityWords::Info);
    const auto copy = convertRepresentation(
        item.get(), {RepresentationConversion::Cpa2ToGgx, RepresentationConversion::EpGgxToGgx}, nullptr);
    ASSERT_TRUE(copy);
    EXPECT_NE(copy, item);
    EXPECT_EQ(items::getRepresentationItemInfo(*copy), items::getRepresentationItemInfo(*item));
    EXPECT_EQ(log.take(), std::vector<std::string>());
    EXPECT_EQ(convertRepresentation(nullptr, {}, nullptr), nullptr);
}

// Converts one source for both origins and looks at the new diffuse texture: the height it covers,
// and whether its first row is brighter than its second.
TEST(RepresentationConversion, TexturesMeetAsTheHostLaysThem)
{
    using base::TextureOrigin;
    using P = items::RepresentationParameter;

    const struct
    {
        const char* name;
        float sizeMM;
        bool isTurned; ///< for a host whose textures begin at the bottom
        // Height of the converted diffuse texture. A map of 10 mm meets lobes of 15 mm and repeats
        // 15 / 10 = 1.5 times; the 30 mm of the normal map don't count there.
        double coveredMM;
    } cases[] = {{"without a size, rows stay as they are stored, and cover the material", 0, false, 30},
                 {"a map that repeats one and a half times begins with its first row", 10, true, 15}};
    for (const auto& [name, sizeMM, isTurned, coveredMM] : cases) {
        ZelFileBuilder builder;
        MaterialBuilder material(builder);
        const GroupBuilder models = addOperands(material.addRepresentation("SummationOperator", "SVBRDF"));
        const GroupBuilder diffuse = models.group("0", "LambertDiffuseModel");
        const GroupBuilder specular = addSpecularModel(models, "1", kGgx);
        material.set(diffuse, "Color",
                     {.height = 2,
                      .values = {0.1f, 0.1f, 0.1f, 0.4f, 0.4f, 0.4f},
                      .sizeMM = sizeMM,
                      .colorSpec = "sRGB,E",
                      .origin = sizeMM > 0 ? "TOP_LEFT" : ""});
        material.set(specular, "Color", {.values = {0.5f, 0.5f, 0.5f}, .colorSpec = "sRGB,E"});
        material.set(specular, "Fresnel", {.values = {0.04f}});
        material.set(specular, "Lobes",
                     {.height = 3, .values = {0.1f, 0.4f, 0.2f}, .sizeMM = 15, .origin = "TOP_LEFT"});
        material.set(diffuse, "Normal", {.height = 2, .values = {0, 0, 1, 0, 0, 1}, .sizeMM = 30});
        OpenedFile file(builder);
        const auto item = items::readRepresentationItem(file.representation());
        for (const TextureOrigin origin : {TextureOrigin::TopLeft, TextureOrigin::BottomLeft}) {
            const auto converted = convertRepresentation(item.get(), {RepresentationConversion::GgxToEpGgx},
                                                         nullptr, {nullptr, origin});
            ASSERT_TRUE(converted);
            const auto color = converted->getKeyedChild(P::DiffuseColor, true)->getResource();
            EXPECT_EQ(color->heightMM, coveredMM) << name;
            const auto rows = color->loadTexture({.origin = origin});
            // The stored rows are dark, then bright, at 5 mm each. Over 15 mm from the top that
            // reads dark, bright, dark. A host that starts at the bottom begins with the map's
            // lowest row and gets bright, dark, bright, so only there the first row is the
            // brighter one.
            const bool beginsBright = *rows->pixel(0, 0) > *rows->pixel(0, 1);
            EXPECT_EQ(beginsBright, isTurned && origin == TextureOrigin::BottomLeft)
                << name << ", " << origin.narrowName();
        }
    }
}

// None of the groups sets a version, yet the item counts as supported. Both conversions have to
// keep it so, which means that parts they add or change may not need a version that the material
// doesn't state.
TEST(RepresentationConversion, ModelsWithoutAVersionStayReadable)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    const GroupBuilder coat = material.addRepresentation("ClearCoatFilter", "SVBRDF");
    material.set(coat, "IOR", {.values = {1.5f}});
    const GroupBuilder models = addOperands(coat.group("@Input", "SummationOperator"));
    models.group("0", "LambertDiffuseModel");
    for (const GroupBuilder& model :
         {models.group("1", "GGXSpecularModel"), models.group("2", "NonRefractiveDiracTransmissionModel")})
        model.set("Fresnel", true).set("FresnelVariant", "Schlick1994Normalized");
    OpenedFile file(builder);
    const auto item = items::readRepresentationItem(file.representation());
    ASSERT_TRUE(item->isVersionSupported());
    // Each conversion starts from the same source item, so neither sees the result of the other.
    for (const auto conversion :
         {RepresentationConversion::GgxToEpGgx, RepresentationConversion::CoatingRefractToNoRefract}) {
        const auto converted = convertRepresentation(item.get(), {conversion}, nullptr);
        ASSERT_TRUE(converted);
        EXPECT_TRUE(converted->isVersionSupported())
            << base::RepresentationConversion(conversion).narrowName();
    }
}

} // namespace

} // namespace zel::convert
