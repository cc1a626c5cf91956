/*
 * Checks the conversion of car paints to GGX by how the result looks. Paints are put together with
 * MaterialBuilder, read back as representation items and converted; CPU decoders then evaluate
 * both versions, and the ratio of their colours has to stay close to 1. One comparison goes
 * direction by direction, another sums the light over the hemisphere, where strongly coloured
 * paints may differ in single directions. The remaining tests cover the colour space of the host
 * and the refusal of other materials.
 */
#include "convert/car_paint_conversion.h"

#include <gtest/gtest.h>

#include "convert/representation_conversion.h"
#include "decode/cpu/cpa2_cpu.h"
#include "decode/cpu/svbrdf_cpu.h"
#include "items/compatibility_profiles.h"
#include "items/item_reading.h"
#include "support/captured_log.h"
#include "support/car_paint.h"
#include "support/opened_file.h"

namespace zel::convert {

namespace {

using namespace test;
using base::RepresentationConversion;
using items::RepresentationParameter;
using items::ZelRepresentationItem;

/// Paint with infinitely bright flakes, below a coat whose normal map is flat on the left and tilted on the
/// right.
std::unique_ptr<ZelRepresentationItem> readPaint(bool hasCoat, float ior,
                                                 const TestTexture& color = {.values = {0.7f, 0.2f, 0.1f},
                                                                             .colorSpec = "sRGB,E"})
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    const CarPaintNodes paint = addCarPaint(material, "GGXSpecularModel", hasCoat);
    material.set(paint.table, "Data", color);
    // Scales the table colour: a table value of 0.5 gives a diffuse colour of 0.3 * 0.5 = 0.15.
    material.set(paint.diffuse, "Color", {.values = {0.3f}});
    material.setEach(paint.specular, "Color", {{.values = {0.8f}}});
    material.setEach(paint.specular, "Lobes", {{.values = {0.25f}}});
    material.setEach(paint.specular, "Fresnel", {{.values = {0.3f}}});
    // If any flake light entered the converted colours, they would become infinite and the
    // comparisons would fail.
    const float infinity = std::numeric_limits<float>::infinity();
    addFlakes(material, paint, 8, {0}, 1,
              {{.values = {infinity, infinity, infinity}, .colorSpec = "sRGB,E"}});
    if (hasCoat) {
        // Without a coat the ior argument has no effect.
        material.set(paint.whole, "IOR", {.values = {ior}});
        // Four texels in a row: two point straight up, two are tilted by (0.6, 0, 0.8), which has
        // length 1 as 0.36 + 0.64 = 1.
        material.set(
            paint.whole, "Normal",
            {.width = 4, .values = {0, 0, 1, 0, 0, 1, /**/ 0.6f, 0, 0.8f, 0.6f, 0, 0.8f}, .sizeMM = 10});
    }
    // The file object ends with this function, while the callers go on using the item.
    OpenedFile file(builder, true);
    return items::readRepresentationItem(file.representation());
}

TEST(CarPaintConversion, PaintsBecomeGgxBelowTheirOwnCoat)
{
    const struct
    {
        const char* name;
        bool hasCoat;
        float ior;
    } cases[] = {{"no coat", false, 1}, {"glass", true, 1.5f}, {"a coat that bends no light", true, 1}};
    for (const auto& [name, hasCoat, ior] : cases) {
        SCOPED_TRACE(name);
        const auto paint = readPaint(hasCoat, ior);
        // Runs two conversions in a row, so the profile to expect is that of the second. The
        // direct call below gives the GGX state in between.
        const auto converted = convertRepresentation(
            paint.get(), {RepresentationConversion::Cpa2ToGgx, RepresentationConversion::GgxToEpGgx},
            nullptr);
        ASSERT_TRUE(converted);
        EXPECT_EQ(getRepresentationItemInfo(*converted).profile, base::CompatibilityProfile::EpSvbrdfGgx);

        const auto ggx = convertCarPaint2ToGgx(*paint, nullptr);
        ASSERT_TRUE(ggx);
        const auto profile = getRepresentationItemInfo(*ggx);
        EXPECT_EQ(profile.profile, base::CompatibilityProfile::SvbrdfGgx);
        EXPECT_EQ(profile.clearCoatProfile, getRepresentationItemInfo(*paint).clearCoatProfile);
        // The coat's normal map is the one texture wider than a texel, so it sets the width;
        // without it a single texel is enough.
        EXPECT_EQ(ggx->getPixelSize().width, hasCoat ? 4u : 1u);

        const auto& target = color::defaultSrgbColorSpec();
        decode::Cpa2CPU before;
        decode::SvbrdfCPU after;
        ASSERT_TRUE(before.createFromItem(paint.get(), target, base::TextureOrigin::TopLeft, nullptr));
        ASSERT_TRUE(after.createFromItem(ggx.get(), target, base::TextureOrigin::TopLeft, nullptr));
        // The converted material has no flakes, so the infinite ones of the paint must not count
        // here either.
        before.flakeScale = 0;
        // Centres of the flat and the tilted half. Each lies between two equal texels, so
        // filtering doesn't mix the halves.
        for (const float u : {0.25f, 0.75f})
            for (const brdf::Vector3 view :
                 {brdf::Vector3{0, 0, 1}, brdf::Vector3{0.6f, 0, 0.8f}, brdf::Vector3{0, -0.28f, 0.96f}}) {
                // Has length 1: 0.0784 + 0.9216 = 1.
                const brdf::Vector3 light{0.28f, 0, 0.96f};
                float paintColor[3], ggxColor[3];
                before.eval({u, 0.5f}, light, view, paintColor, nullptr);
                after.eval({u, 0.5f}, light, view, ggxColor, nullptr);
                // Compares ratios, so the tolerance is 5 percent of the paint's colour however
                // dark it is.
                for (int c = 0; c < 3; ++c)
                    EXPECT_NEAR(ggxColor[c] / paintColor[c], 1, 0.05f) << u << " " << view.x;
            }
    }
}

TEST(CarPaintConversion, SaturatedPaintsKeepWhatTheHostCanShow)
{
    // Greener than sRGB can be: its red is below 0 there.
    const auto item = readPaint(false, 1, {.values = {0.15f, 0.5f, 0.1f}, .colorSpec = "XYZ,E"});
    // Converts for the given host and loads the diffuse colour in that same space, so no further
    // change of colour space hides what was cut off.
    const auto getDiffuse = [&](const color::ColorSpecPointer& ofHost) {
        const auto ggx = convertCarPaint2ToGgx(*item, nullptr, ofHost);
        const auto color = ggx->getKeyedChild(RepresentationParameter::DiffuseColor, true)->getResource();
        return color->loadTexture({.colorSpec = ofHost});
    };
    // The negative red has to end as exactly 0, not as a small or negative rest.
    EXPECT_EQ(getDiffuse(color::defaultSrgbColorSpec())->data()[0], 0.0f);
    const auto xyz = getDiffuse(color::defaultXyzColorSpec());
    // XYZ can hold this colour, so nothing may be cut off: 0.3 times the table gives 0.045, 0.15
    // and 0.03.
    EXPECT_NEAR(xyz->data()[0], 0.3f * 0.15f, 0.002f);
    EXPECT_NEAR(xyz->data()[1], 0.3f * 0.5f, 0.005f);
    EXPECT_NEAR(xyz->data()[2], 0.3f * 0.1f, 0.002f);
}

TEST(CarPaintConversion, SaturatedPaintsKeepTheLightOfEachColour)
{
    const struct
    {
        const char* name;
        TestTexture color;
    } paints[] = {
        {"blue", {.values = {0.02f, 0.01f, 0.6f}, .colorSpec = "sRGB,E"}},
        {"teal that turns blue",
         {.height = 2, .values = {0.005f, 0.2f, 0.3f, /**/ 0.005f, 0.1f, 0.4f}, .colorSpec = "sRGB,E"}},
    };
    for (const auto& [name, color] : paints) {
        SCOPED_TRACE(name);
        ZelFileBuilder builder;
        MaterialBuilder material(builder);
        const CarPaintNodes paint = addCarPaint(material, "CookTorranceSpecularModel", false);
        material.set(paint.table, "Data", color);
        material.set(paint.diffuse, "Color", {.values = {0.3f}});
        // Two lobes with different values, which the conversion has to cover with its GGX
        // material.
        material.setEach(paint.specular, "Lobes",
                         {{.values = {0.5f, 0.1f, 0.1f}}, {.values = {0.5f, 0.3f, 0.1f}}});
        OpenedFile file(builder, true);
        const auto item = items::readRepresentationItem(file.representation());
        const auto ggx = convertCarPaint2ToGgx(*item, nullptr);
        ASSERT_TRUE(ggx);

        const auto& target = color::defaultSrgbColorSpec();
        decode::Cpa2CPU before;
        decode::SvbrdfCPU after;
        ASSERT_TRUE(before.createFromItem(item.get(), target, base::TextureOrigin::TopLeft, nullptr));
        ASSERT_TRUE(after.createFromItem(ggx.get(), target, base::TextureOrigin::TopLeft, nullptr));
        // Sums per colour channel, the paint in row 0 and the converted material in row 1.
        float light[2][3] = {};
        // Steps through the centres of a 40 by 40 grid over the unit disk, from -0.975 to 0.975.
        // Equal areas on the disk correspond to directions weighted by their cosine, so the plain
        // sum is proportional to the light reflected into the hemisphere, and the cell size
        // cancels out in the ratio.
        for (float x = -0.975f; x < 1; x += 0.05f)
            for (float y = -0.975f; y < 1; y += 0.05f) {
                // Outside the disk there is no direction, and the square root below would be of a
                // negative number.
                if (x * x + y * y >= 1)
                    continue;
                const brdf::Vector3 view{x, y, std::sqrt(1 - x * x - y * y)};
                float paintColor[3], ggxColor[3];
                before.eval({}, {0.28f, 0, 0.96f}, view, paintColor, nullptr);
                after.eval({}, {0.28f, 0, 0.96f}, view, ggxColor, nullptr);
                for (int c = 0; c < 3; ++c) {
                    light[0][c] += paintColor[c];
                    light[1][c] += ggxColor[c];
                }
            }
        // Checked channel by channel, as a sum over all three would let the strong blue hide an
        // error in red.
        for (int c = 0; c < 3; ++c)
            EXPECT_NEAR(light[1][c] / light[0][c], 1, 0.15f) << c;
    }
}

TEST(CarPaintConversion, RefusesOtherMaterials)
{
    ZelFileBuilder builder;
    MaterialBuilder(builder).addSvbrdf();
    OpenedFile file(builder, true);
    const auto item = items::readRepresentationItem(file.representation());
    // Set up after the item is read, so the log holds just what the conversion says.
    CapturedLog log;
    EXPECT_FALSE(convertCarPaint2ToGgx(*item, nullptr));
    EXPECT_EQ(log.take(), std::vector<std::string>{"warning: Representation cannot be converted to GGX."});
}

} // namespace

} // namespace zel::convert
