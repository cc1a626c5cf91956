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

TEST(RepresentationConversion, CopiesWhatNeedsNoneOfTheConversions)
{
    ZelFileBuilder builder;
    addSvbrdf(builder, "it");
    OpenedFile file(builder);
    const auto item = items::readRepresentationItem(file.get<container::ZelRepresentationNode>("it"));

    CapturedLog log(base::LogSeverityWords::Info);
    const auto copy = convertRepresentation(
        item.get(), {RepresentationConversion::Cpa2ToGgx, RepresentationConversion::EpGgxToGgx}, nullptr);
    ASSERT_TRUE(copy);
    EXPECT_NE(copy, item);
    EXPECT_EQ(items::getRepresentationItemInfo(*copy), items::getRepresentationItemInfo(*item));
    EXPECT_EQ(log.take(), std::vector<std::string>());
    EXPECT_EQ(convertRepresentation(nullptr, {}, nullptr), nullptr);
}

TEST(RepresentationConversion, TexturesMeetAsTheHostLaysThem)
{
    using base::TextureOrigin;
    using P = items::RepresentationParameter;

    const struct
    {
        const char* name;
        float sizeMM;
        bool isTurned; ///< for a host whose textures begin at the bottom
    } cases[] = {{"without a size, rows stay as they are stored", 0, false},
                 {"a map that repeats one and a half times begins with its first row", 10, true}};
    for (const auto& [name, sizeMM, isTurned] : cases) {
        ZelFileBuilder builder;
        MaterialBuilder material(builder);
        const auto svbrdf = material.addSvbrdf();
        material.set(svbrdf.diffuse, "Color",
                     {.height = 2,
                      .values = {0.1f, 0.1f, 0.1f, 0.8f, 0.8f, 0.8f},
                      .sizeMM = sizeMM,
                      .colorSpec = "sRGB,E",
                      .origin = sizeMM > 0 ? "TOP_LEFT" : ""});
        material.set(svbrdf.specular, "Lobes",
                     {.height = 3, .values = {0.1f, 0.4f, 0.2f}, .sizeMM = 15, .origin = "TOP_LEFT"});
        OpenedFile file(builder);
        const auto item = items::readRepresentationItem(file.representation());
        for (const TextureOrigin origin : {TextureOrigin::TopLeft, TextureOrigin::BottomLeft}) {
            const auto converted = convertRepresentation(item.get(), {RepresentationConversion::GgxToEpGgx},
                                                         nullptr, {nullptr, origin});
            ASSERT_TRUE(converted);
            const auto* diffuse = findItemsOfKind(*converted, items::RepresentationKind::DiffuseModel).at(0);
            const auto rows = getParameterResource(diffuse, P::DiffuseColor)->loadTexture({.origin = origin});
            const bool beginsBright = *rows->pixel(0, 0) > *rows->pixel(0, 1);
            EXPECT_EQ(beginsBright, isTurned && origin == TextureOrigin::BottomLeft)
                << name << ", " << origin.narrowName();
        }
    }
}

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
