/*
 * Decodes car paints that consist of a colour table, a diffuse share, specular lobes, flakes and
 * perhaps a coat, and compares them with sums worked out by hand. Nodes come from addCarPaint and
 * get their values from setOrange and addFlakes; the registry then yields a Cpa2CPU. The last test
 * skips the registry and hands changed copies of a representation item straight to createFromItem.
 * Refusals show as a missing decoder or a false result together with one logged error, not as
 * exceptions.
 */
#include "decode/cpu/cpa2_cpu.h"

#include <cmath>

#include <gtest/gtest.h>

#include "decode/cpu/decoder_registry.h"
#include "evaluated_color.h"
#include "items/material_item.h"
#include "support/captured_log.h"
#include "support/car_paint.h"
#include "support/opened_file.h"

namespace zel::decode {
namespace {

using items::RepresentationKind;
using items::ZelRepresentationItem;
using test::addCarPaint;
using test::addFlakes;
using test::CapturedLog;
using test::CarPaintNodes;
using test::MaterialBuilder;
using test::OpenedFile;
using test::TestTexture;
using test::ZelFileBuilder;
using Messages = std::vector<std::string>;
using P = items::RepresentationParameter;

constexpr float kPi = 3.14159265f;
constexpr char kCookTorrance[] = "CookTorranceSpecularModel";
constexpr char kGgx[] = "GGXSpecularModel";
constexpr auto kTopLeft = base::TextureOrigin::TopLeft;

/// The decoder that the registry has for the paint, or null.
std::unique_ptr<Cpa2CPU> decode(const ZelFileBuilder& builder, base::TextureOrigin::Value origin = kTopLeft)
{
    // The opened file ends with this function while the decoder lives on, so evaluation must not
    // need the file any more.
    OpenedFile file(builder, true);
    auto decoder =
        createAndLoadCPUDecoder(&file.representation(), color::defaultSrgbColorSpec(), origin, nullptr);
    return std::unique_ptr<Cpa2CPU>(dynamic_cast<Cpa2CPU*>(decoder.release()));
}

/// Orange, with a diffuse share of pi / 4 and two lobes that reflect 1 / 8 each along the normal.
void setOrange(MaterialBuilder& material, const CarPaintNodes& paint, bool isGgx = false)
{
    // Diffuse share and lobes add up to 1/4 + 2/8 = 1/2 along the normal, so the paint shows half
    // of these values: 0.5, 0.25 and 0.125.
    material.set(paint.table, "Data", {.values = {1, 0.5f, 0.25f}, .colorSpec = "sRGB,E"});
    material.set(paint.diffuse, "Color", {.values = {kPi / 4}});
    if (isGgx) {
        // c F0 / (4 pi a^2)
        material.setEach(paint.specular, "Color", {{.values = {kPi / 2}}, {.values = {2 * kPi}}});
        material.setEach(paint.specular, "Lobes", {{.values = {0.5f}}, {.values = {1}}});
        material.setEach(paint.specular, "Fresnel", {{.values = {0.25f}}, {.values = {0.25f}}});
    } else {
        // c F0 / (pi m^2)
        material.setEach(paint.specular, "Lobes",
                         {{.values = {kPi / 8, 0.5f, 0.25f}}, {.values = {kPi / 2, 1, 0.25f}}});
    }
}

TEST(Cpa2CPU, AddsUpColouredLobesAndFlakes)
{
    const struct
    {
        const char *name, *model, *sum;
        bool hasCoat;
    } cases[] = {
        {"Cook-Torrance", kCookTorrance, "SummationOperator", false},
        {"GGX", kGgx, "SummationOperator", false},
        {"below a coat", kGgx, "SummationOperator", true},
        {"in a node of the first generation", kCookTorrance, "Carpaint", false},
    };
    for (const auto& [name, model, sum, hasCoat] : cases) {
        SCOPED_TRACE(name);
        ZelFileBuilder builder;
        MaterialBuilder material(builder);
        const CarPaintNodes paint = addCarPaint(material, model, hasCoat, sum);
        setOrange(material, paint, model == kGgx);
        // A single patch of one texel, so the flakes add the same colour at every position.
        addFlakes(material, paint, 8, {0}, 1, {{.values = {0.125f, 0.25f, 0.5f}, .colorSpec = "sRGB,E"}});
        if (hasCoat)
            material.set(paint.whole, "IOR", {.values = {1.5f}});
        const auto decoder = decode(builder);
        ASSERT_TRUE(decoder);

        // Glass reflects 4 % on the way in and as much on the way out.
        const float coat = hasCoat ? 0.96f * 0.96f : 1;
        // The coat dims paint and flakes alike: without it, red is 0.5 + 0.125 = 0.625 and blue
        // 0.125 + 0.5 = 0.625.
        expectColor(eval(*decoder), {coat * 0.625f, coat * 0.5f, coat * 0.625f});
        decoder->flakeBoost = 2;
        // A boost b turns a flake colour f into f * (1 + coat * b * f), with the coat's share
        // inside the bracket, too. With b = 2 and no coat, red flakes grow from 0.125 to 0.125 *
        // 1.25 = 0.15625, blue ones from 0.5 to 1.
        expectColor(eval(*decoder),
                    {coat * (0.5f + 0.125f * (1 + coat * 0.25f)), coat * (0.25f + 0.25f * (1 + coat * 0.5f)),
                     coat * (0.125f + 0.5f * (1 + coat * 1.0f))});
        decoder->flakeScale = 0;
        expectColor(eval(*decoder), {coat * 0.5f, coat * 0.25f, coat * 0.125f});
        // So close to the horizon the result has to be exactly black, hence the tolerance of 0.
        expectColor(eval(*decoder, {}, {1, 0, 0.001f}), {0, 0, 0}, 0);

        Color mirrored;
        Vector3 direction;
        decoder->evalDiracReflection({}, {0.6f, 0, 0.8f}, mirrored.data(), direction);
        EXPECT_EQ(decoder->hasCoatingWithDiracReflection(), hasCoat);
        // Mirrored about the upright normal, x changes its sign. Without a coat it comes back as
        // 0.
        EXPECT_NEAR(direction.x, hasCoat ? -0.6f : 0, 1e-6f);
        decoder->evalDiracReflection({}, kUp, mirrored.data(), direction);
        // ((1.5 - 1) / (1.5 + 1))^2 = 0.04 is what glass reflects along the normal.
        expectColor(mirrored, hasCoat ? Color{0.04f, 0.04f, 0.04f} : Color{});
    }
}

TEST(Cpa2CPU, ACoatWithoutRefractiveIndexIsntThere)
{
    // Indices up to 1, huge ones and infinity all count as no coat. The file still loads, the
    // colours of setOrange come out undimmed and nothing is mirrored.
    for (const float ior : {0.0f, -0.5f, 0.5f, 1.0f, 1e30f, INFINITY}) {
        ZelFileBuilder builder;
        MaterialBuilder material(builder);
        const CarPaintNodes paint = addCarPaint(material, kCookTorrance, true);
        setOrange(material, paint);
        material.set(paint.whole, "IOR", {.values = {ior}});
        const auto decoder = decode(builder);
        ASSERT_TRUE(decoder);
        expectColor(eval(*decoder), {0.5f, 0.25f, 0.125f});
        Color mirrored;
        Vector3 direction;
        decoder->evalDiracReflection({}, {0.6f, 0, 0.8f}, mirrored.data(), direction);
        expectColor(mirrored, {}, 0);
    }
}

/// A coat of four normals, 10 mm wide and 5 mm high, over patches of 5 mm that are bright in one corner.
void addVaryingPaint(MaterialBuilder& material)
{
    const CarPaintNodes paint = addCarPaint(material, kCookTorrance, true);
    setOrange(material, paint);
    material.set(paint.whole, "IOR", {.values = {1.5f}});
    // Upright in the first texel and tilted in three different directions in the others, so that
    // turning the coat around would show.
    material.set(paint.whole, "Normal",
                 {.width = 2,
                  .height = 2,
                  .values = {0, 0, 1, 0.6f, 0, 0.8f, 0, 0.6f, 0.8f, -0.6f, 0, 0.8f},
                  .sizeMM = 10,
                  .origin = "TOP_LEFT"});
    // White in the first texel and half blue in the last make the patch differ from its mirror
    // images, so that a wrong flip changes the colours.
    addFlakes(material, paint, 4, {0}, 1,
              {{.width = 4,
                .height = 2,
                .values = {1, 1, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0.5f},
                .sizeMM = 5,
                .colorSpec = "sRGB,E",
                .origin = "TOP_LEFT"}});
}

TEST(Cpa2CPU, ShowsTheSameSurfaceFromEitherOrigin)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    addVaryingPaint(material);
    const auto fromTop = decode(builder);
    const auto fromBottom = decode(builder, base::TextureOrigin::BottomLeft);
    ASSERT_TRUE(fromTop && fromBottom);
    // These are the texels of a flake patch, not the 2 x 2 of the coat.
    EXPECT_EQ(fromTop->getWidthPixel(), 4);
    EXPECT_EQ(fromTop->getHeightPixel(), 2);
    std::set<Color> colors;
    for (float v = -2.05f; v < 2; v += 0.17f)
        for (float u = -2.05f; u < 2; u += 0.17f) {
            // The opposite sign of v stands for the same place when counted from the bottom.
            const Color color = eval(*fromTop, {u, v});
            // Small angles come from cosines near 1, of which single precision keeps little.
            expectColor(eval(*fromBottom, {u, -v}), color, 1e-3f);
            colors.insert(color);
            Color reflected;
            Vector3 mirrored;
            fromTop->evalDiracReflection({u, v}, kUp, reflected.data(), mirrored);
            // A blend of two unit normals is shorter than 1, so a direction mirrored about it
            // would have the wrong length unless the normal is made a unit vector again.
            EXPECT_NEAR(dotVector3(mirrored, mirrored), 1, 1e-5f) << "between two texels of the coat";
        }
    // The coat's normal changes between its texels, so many more colours appear than the patch has
    // texels.
    EXPECT_GT(colors.size(), 100);
}

TEST(Cpa2CPU, RepeatsFlakesAndCoatAtTheirOwnSizes)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    addVaryingPaint(material);
    const auto decoder = decode(builder);
    ASSERT_TRUE(decoder);
    // The size of the coat, although a patch of flakes is only 5 mm wide.
    EXPECT_EQ(decoder->getWidthMM(), 10);
    // The coat is upright in the middle of its first texel. There the first tile of flakes ends, after half
    // the width. The bright texel is 1.25 mm wide and, in a row of tiles that is moved by half a patch and
    // counts upwards from the edge, begins in its middle.
    const auto flakesAt = [&](float u, float v) {
        // Taking the colour without flakes from the one with them leaves the flakes alone. The
        // scale belongs to the decoder and stays at 0 afterwards, so it has to be set anew on each
        // call.
        decoder->flakeScale = 1;
        const float with = eval(*decoder, {u, v})[0];
        decoder->flakeScale = 0;
        return with - eval(*decoder, {u, v})[0];
    };
    // With tiles moved by 2.5 mm, the bright texel reaches from 2.5 to 3.75 mm. 0.3 of 10 mm lies
    // inside it, 0.4 outside.
    EXPECT_GT(flakesAt(0.3f, -0.4f), 0.5f);
    EXPECT_LT(flakesAt(0.4f, -0.4f), 0.1f);
    // 8 mm is one patch further than 3 mm, so the texel shows again. The coat is tilted there,
    // which is why the bound is lower.
    EXPECT_GT(flakesAt(0.8f, -0.4f), 0.1f);
}

TEST(Cpa2CPU, RefusesNodesThatItemsCantTellApart)
{
    // Works on the nodes themselves, before the file is opened, unlike the changes to items in the
    // next test.
    const auto remove = [](const test::GroupBuilder& node, const char* dataset) {
        H5Ldelete(node.id(), dataset, H5P_DEFAULT);
    };
    const struct
    {
        const char* name;
        std::function<void(const CarPaintNodes&)> change;
        const char* reason;
    } cases[] = {
        {"compressed solid angles",
         [](auto& paint) {
             // The two settings contradict each other, and the flag alone is enough for a refusal.
             paint.whole.set("UseSolidAngleCompression", true);
             paint.whole.set("TransmissionVariant", "NoSolidAngleCompression");
         },
         "error: Solid angle compression not supported"},
        {"a table without a version", [&](auto& paint) { remove(paint.table, "Version"); },
         "error: Expected a TabulatedBrdfNode with at least Zel Version 1.1.0"},
        {"no reflection by angle", [&](auto& paint) { remove(paint.specular, "Fresnel"); },
         "error: Fresnel Parameters not compliant with specification"},
    };
    for (const auto& [name, change, reason] : cases) {
        SCOPED_TRACE(name);
        ZelFileBuilder builder;
        MaterialBuilder material(builder);
        const CarPaintNodes paint = addCarPaint(material, kCookTorrance, true);
        setOrange(material, paint);
        change(paint);
        // Begins only after the nodes are written, so it holds what the decoding logs. Exactly one
        // message is expected.
        CapturedLog log;
        EXPECT_FALSE(decode(builder));
        EXPECT_EQ(log.take(), Messages{reason});
    }
}

TEST(Cpa2CPU, RefusesPaintsThatWouldLoseAPart)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    const CarPaintNodes paint = addCarPaint(material, kGgx, true);
    setOrange(material, paint, true);
    const TestTexture patch{.values = {1, 1, 1}, .colorSpec = "sRGB,E"};
    // Two patches and a table that names both, so that the cases below can take one away, enlarge
    // one or ask for a third.
    addFlakes(material, paint, 8, {0, 1}, 1, {patch, patch});
    OpenedFile file(builder);
    const items::ZelMaterialItem item(&file.representation());

    const auto only = [](ZelRepresentationItem& whole, RepresentationKind kind) -> ZelRepresentationItem& {
        // Needs at least one item of that kind, as front() of an empty result is undefined. The
        // reference leads into the given item, so changes to it stay there.
        return *findItemsOfKind(whole, kind).front();
    };
    // The return type has to be a reference: a plain auto would copy the item, and changes would
    // be lost.
    const auto flakes = [&](auto& whole) -> auto&
    {
        return only(whole, RepresentationKind::FlakesBtf);
    };
    const auto lobes = [&](auto& whole) -> auto&
    {
        return only(whole, RepresentationKind::SpecularModel);
    };
    const auto changeResource = [](ZelRepresentationItem& model, P parameter, auto change) {
        // The copies made for the cases share their resources with the original item. Changing a
        // resource in place would carry over into the cases that follow, so a copy is changed and
        // put in its place.
        auto resource = std::make_shared<items::Resource>(*model.getKeyedChild(parameter)->resource());
        change(*resource);
        model.getKeyedChild(parameter)->setResource(resource);
    };
    const struct
    {
        const char* name;
        std::function<void(ZelRepresentationItem&)> change;
        const char* reason;
    } cases[] = {
        {"nothing changed", [](auto&) {}, nullptr},
        {"class", [](auto& whole) { whole.representationClass = items::RepresentationClass::CarPaint; },
         "Unsupported representation (class CarPaint, version 1.9.0)!"},
        {"coat", [](auto& whole) { whole.parameters["TransmissionModel"] = L"GGX"; },
         "Unsupported clear coat"},
        {"coat that compresses solid angles",
         [](auto& whole) { whole.parameters["TransmissionVariant"] = std::wstring(); },
         "Solid angle compression not supported"},
        {"table by other angles",
         [&](auto& whole) { only(whole, RepresentationKind::TabulatedBrdf).parameters.erase("Type"); },
         "Expected a TabulatedBrdfNode with at least Zel Version 1.1.0"},
        {"coloured diffuse reflection",
         [&](auto& whole) {
             // Three equal values are grey, but they are still three where the decoder wants one.
             only(whole, RepresentationKind::DiffuseModel)
                 .setKeyedChild(P::DiffuseColor,
                                items::makeConstantResourceItem(std::array{1.0f, 1.0f, 1.0f},
                                                                base::TextureChannel::Color));
         },
         "Diffuse color could not be read."},
        {"six lobes",
         [&](auto& whole) {
             // Repeats the first lobe until there are six, so their number is the only thing wrong
             // with them.
             changeResource(lobes(whole), P::SpecularLobes,
                            [](auto& resource) { resource.planes.resize(6, resource.planes.front()); });
         },
         "Unsupported number of lobes"},
        {"fewer colours than lobes",
         [&](auto& whole) {
             // The locations go as well as the plane. The next case shows that one location too
             // many is refused for missing data, which is a different reason.
             lobes(whole).getKeyedChild(P::SpecularColor)->locations.clear();
             changeResource(lobes(whole), P::SpecularColor,
                            [](auto& resource) { resource.planes.pop_back(); });
         },
         "Corrupted SVBRDF model"},
        {"a lobe that the file lacks",
         [&](auto& whole) { lobes(whole).getKeyedChild(P::SpecularLobes)->locations.push_back("gone"); },
         "A part of the car paint's data is missing"},
        {"flakes that the item reader has refused",
         [&](auto& whole) {
             // The name must change before the kind. Once the kind is Other, flakes() finds no
             // item any more and would take the front of an empty result.
             flakes(whole).name = container::ZelFlakesBtfNode::staticTypeKey();
             flakes(whole).kind = RepresentationKind::Other;
         },
         "The car paint's flakes could not be read"},
        {"a patch that there isn't",
         [&](auto& whole) {
             // The file has patches 0 and 1, so 2 points behind the last one.
             flakes(whole).parameters["PatchesLookupTable"] = std::vector<int32_t>{0, 2};
         },
         "Missing patch data!"},
        {"a short table",
         [&](auto& whole) { flakes(whole).parameters["PatchesLookupTable"] = std::vector<int32_t>{0}; },
         "Missing patch data!"},
        {"patches of two sizes",
         [&](auto& whole) {
             changeResource(flakes(whole), P::FlakesBtf, [](auto& resource) {
                 // Two texels wide, while the first patch keeps its single one.
                 const auto larger = std::make_shared<items::MipChain>(1, base::Texture<float>(2, 1, 1, 3));
                 resource.planes.back().levels = larger;
             });
         },
         "The flakes' patches have different sizes"},
        {"endless angles", [&](auto& whole) { flakes(whole).parameters["NumThetaF"] = 65537; },
         "Invalid number of flake angles"},
    };
    for (const auto& [name, change, reason] : cases) {
        SCOPED_TRACE(name);
        // A fresh copy for each case, so that changes to the parameters don't add up.
        ZelRepresentationItem changed(*item.representations().front(), items::ResourceCopies::Shared);
        change(changed);
        CapturedLog log;
        // Called directly instead of through the registry, so that an item of another class
        // reaches this decoder and is refused by it.
        EXPECT_EQ(Cpa2CPU().createFromItem(&changed, color::defaultSrgbColorSpec(), kTopLeft, nullptr),
                  reason == nullptr);
        // A paint that loads must not log anything either.
        EXPECT_EQ(log.take(), reason ? Messages{std::string("error: ") + reason} : Messages{});
    }
}

} // namespace
} // namespace zel::decode
