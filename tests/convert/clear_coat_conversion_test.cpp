/*
 * Checks that convertClearCoat can put a simpler coat, one that doesn't refract, over a material
 * without changing its look beyond a tolerance. Materials are built as files, read into items and
 * converted in place, so a test that needs the stored look reads a second item or evaluates before
 * it converts. reflect() turns an item into a list of colour values through the CPU decoder, and
 * compare() reduces two such lists to one relative difference. Further tests look at the normals
 * and textures the conversion writes, at the number of tasks, and at materials with nothing to
 * convert.
 */
#include "convert/clear_coat_conversion.h"

#include <functional>

#include <gtest/gtest.h>

#include "brdf/directions.h"
#include "convert/energy_preserving_ggx.h"
#include "decode/cpu/decoder_registry.h"
#include "items/compatibility_profiles.h"
#include "items/item_reading.h"
#include "items/layers.h"
#include "items/parameter_resources.h"
#include "support/captured_log.h"
#include "support/coated_stack.h"
#include "support/material_builder.h"
#include "support/opened_file.h"
#include "support/recording_listener.h"

namespace zel::convert {
namespace {

using namespace test;
using Coat = base::ClearCoatCompatibilityProfile;
using Item = std::unique_ptr<items::ZelRepresentationItem>;
using P = items::RepresentationParameter;

/// A GGX base below a filter.
struct CoatedMaterial
{
    // The defaults make a plastic with an F0 of 0.04 and a roughness of 0.3 below a coat with an
    // IOR of 1.5. Cases name only what differs, so a new default reaches each case that doesn't
    // set the member, and its tolerance may no longer fit.
    TestTexture diffuse = {.values = {0.3f, 0.2f, 0.1f}, .colorSpec = "sRGB,E"};
    TestTexture specular = {.values = {1, 1, 1}, .colorSpec = "sRGB,E"};
    float f0 = 0.04f;
    const char* fresnelVariant = "Schlick1994";
    TestTexture lobes = {.values = {0.3f}};
    TestTexture iors = {.values = {1.5f}};
    TestTexture coatNormals = {.values = {0, 0, 1}};
    TestTexture normals = {.values = {0, 0, 1}};
    bool refracts = true;
    bool preservesEnergy = false;
};

// Builds a file from the material, opens it and reads the item. The filter takes the sum as its
// input, and the sum has the diffuse model as operand 0 and the specular model as operand 1. Two
// calls with the same material give two separate items, so one can be converted while the other
// keeps the stored state.
Item read(const CoatedMaterial& coated)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    const GroupBuilder filter = material.addRepresentation("ClearCoatFilter", "SVBRDF");
    filter.set("NoRefraction", !coated.refracts);
    material.set(filter, "IOR", coated.iors);
    material.set(filter, "Normal", coated.coatNormals);
    const GroupBuilder sum = filter.group("@Input", "SummationOperator").set("Version", {1, 9, 0});
    const GroupBuilder models = sum.group("@Operands", "Enumeration<Representation>");
    const GroupBuilder diffuse = models.group("0", "LambertDiffuseModel");
    material.set(diffuse, "Color", coated.diffuse);
    // The base's normal map goes to the diffuse model alone; the specular model is stored without
    // one.
    material.set(diffuse, "Normal", coated.normals);
    const GroupBuilder specular = models.group("1", "GGXSpecularModel");
    specular.set("Version", {1, 9, 0}).set("Fresnel", true).set("FresnelVariant", coated.fresnelVariant);
    material.set(specular, "Color", coated.specular);
    material.set(specular, "Fresnel", {.values = {coated.f0}});
    material.set(specular, "Lobes", coated.lobes);
    OpenedFile file(builder, true);
    Item item = items::readRepresentationItem(file.representation());
    // Energy preservation comes from converting the item after it was read, so the file holds
    // plain GGX either way. ASSERT_TRUE needs a function that returns void, so a failure throws
    // and ends the test that way.
    if (coated.preservesEnergy && !convertGgxToEpGgx(*item, nullptr))
        throw std::runtime_error("the material can't preserve energy");
    return item;
}

/// What the whole material reflects over many directions at a place.
std::vector<float> reflect(const items::ZelRepresentationItem& item, float u = 0.5f)
{
    // The decoder gets a pointer to a mutable item, so it works on a copy and the const argument
    // stays as it was.
    items::ZelRepresentationItem copy(item, items::ResourceCopies::Shared);
    const auto decoder = decode::createCPUDecoderByKey(copy.representationClass.narrowName());
    if (!decoder ||
        !decoder->createFromItem(&copy, color::defaultSrgbColorSpec(), base::TextureOrigin::TopLeft, nullptr))
        throw std::runtime_error("no decoder takes the material");
    std::vector<float> values;
    // Five light angles, seven view angles and seven turns around the normal give 245 pairs of
    // directions, or 735 values with three channels each. The steps are whole numbers, which
    // floats hold exactly, so the last angles, 60 and 180, are reached. The fixed order of the
    // loops lets two results be compared index by index.
    for (float light = 0; light <= 60; light += 15)
        for (float view = 0; view <= 60; view += 10)
            for (float around = 0; around <= 180; around += 30) {
                float color[3];
                decoder->eval({u, 0.5f}, brdf::direction(light), brdf::direction(view, around), color,
                              nullptr);
                values.insert(values.end(), color, color + 3);
            }
    return values;
}

/// The sum of the differences over the sum.
float compare(const std::vector<float>& a, const std::vector<float>& b)
{
    // The result is relative to the first list, so the stored material belongs in a: {1, 3}
    // against {1.1, 2.9} gives 0.2 / 4 = 0.05. b must be at least as long as a. An all black a
    // makes the divisor 0, and the infinity or NaN that follows fails EXPECT_LT.
    float differences = 0, sum = 0;
    for (size_t i = 0; i < a.size(); ++i) {
        differences += std::abs(a[i] - b[i]);
        sum += a[i];
    }
    return differences / sum;
}

TEST(ClearCoatConversion, MaterialsLookTheSameBelowSimplerCoats)
{
    const TestTexture black{.values = {0, 0, 0}, .colorSpec = "sRGB,E"};
    const TestTexture grey{.values = {0.4f, 0.4f, 0.4f}, .colorSpec = "sRGB,E"};
    const struct
    {
        const char* name;
        CoatedMaterial material;
        // Limit for compare(), shared by both targets: 0.05 lets the absolute differences add up
        // to 5 % of what the stored material reflects.
        float tolerance;
    } cases[] = {
        {"plastic", {}, 0.05f},
        {"plastic with a roughness that nobody reads", {.lobes = {.values = {0.3f, 0.9f}}}, 0.05f},
        {"smooth plastic", {.lobes = {.values = {0.1f}}}, 0.05f},
        {"metal", {.diffuse = black, .specular = grey, .f0 = 0.9f}, 0.14f},
        {"rough metal", {.diffuse = black, .specular = grey, .f0 = 0.9f, .lobes = {.values = {0.7f}}}, 0.08f},
        {"plastic whose colour holds F0",
         {.specular = grey, .fresnelVariant = "Schlick1994Normalized"},
         0.14f},
        {"plastic below a coat that doesn't refract", {.refracts = false}, 0.02f},
        {"energy-preserving plastic", {.preservesEnergy = true}, 0.05f},
        {"energy-preserving metal",
         {.diffuse = black, .specular = grey, .f0 = 0.9f, .preservesEnergy = true},
         0.14f},
    };
    for (const auto& [name, material, tolerance] : cases)
        for (const Coat target : {Coat::NoRefract, Coat::SimpleNoRefract}) {
            SCOPED_TRACE(name + std::string(" ") + target.narrowName());
            const Item stored = read(material);
            const Item converted = read(material);
            ASSERT_TRUE(convertClearCoat(*converted, target, base::TaskProgress()));
            // A conversion that did nothing would pass the comparison of looks below, so the
            // profile has to be the requested one as well.
            const Coat profile = getRepresentationItemInfo(*converted).clearCoatProfile;
            EXPECT_EQ(profile, target);
            EXPECT_LT(compare(reflect(*stored), reflect(*converted)), tolerance);
        }
}

// Tilts coat and base separately and checks the normals of the converted models. The tilts lie in
// the x-z plane and a positive angle leans towards +x, so the expected normal is (sin, 0, cos) of
// the angle.
TEST(ClearCoatConversion, BumpsOfTheCoatGoOverIntoTheBase)
{
    // A coat tilted by 16.3 degrees bends what comes straight from the base by another 8.6. The base keeps
    // its own bumps, and evaluation reads its normals first where the diffuse model has them.
    const float sine = 0.28f, cosine = 0.96f;
    // Snell's law: what meets the coat's surface from inside at a sine of 0.28 leaves at a sine of
    // 1.5 * 0.28 = 0.42, or 24.8 degrees. The 1.5 has to match the default IOR of CoatedMaterial,
    // and the product has to stay at or below 1 for asin to give a number.
    const float outside = std::asin(1.5f * sine) - std::asin(sine);
    const struct
    {
        const char* name;
        // Normals needn't have unit length: those of length 0.9 have to give the same tilt as the
        // unit ones.
        std::vector<float> coat, base;
        // Expected tilt of the base in radians. A flat base leans against the coat, hence the
        // minus sign. Where both normals agree, light along them crosses the coat's surface
        // head-on and isn't bent, so the base keeps its tilt.
        float angle;
    } cases[] = {
        {"flat coat", {0, 0, 1}, {sine, 0, cosine}, std::asin(sine)},
        {"flat base", {sine, 0, cosine}, {0, 0, 1}, -outside},
        {"shortened normals", {0.9f * sine, 0, 0.9f * cosine}, {0, 0, 0.9f}, -outside},
        {"both alike", {sine, 0, cosine}, {sine, 0, cosine}, std::asin(sine)},
    };
    for (const auto& [name, coat, base, angle] : cases) {
        SCOPED_TRACE(name);
        CoatedMaterial bumpy;
        bumpy.coatNormals.values = coat;
        bumpy.normals.values = base;
        const Item converted = read(bumpy);
        ASSERT_TRUE(convertClearCoat(*converted, Coat::NoRefract, base::TaskProgress()));
        for (const auto& [kind, parameter] :
             {std::pair(items::RepresentationKind::DiffuseModel, P::DiffuseNormal),
              std::pair(items::RepresentationKind::SpecularModel, P::SpecularNormal)}) {
            const auto* model = items::findSingleItemOfClass(converted.get(), kind);
            // A model without a normal of its own is passed over, since only the diffuse model was
            // stored with one.
            if (const items::ZelResourceItem* normals = model->getKeyedChild(parameter)) {
                const items::TexturePointer normal = normals->getResource()->loadTexture({});
                EXPECT_NEAR(normal->data()[0], std::sin(angle), 1e-4f);
                EXPECT_NEAR(normal->data()[2], std::cos(angle), 1e-4f);
            }
        }
    }
}

// Uses a coat built from layers instead of a filter, with a coloured transmission. Both targets
// have to look like the stored stack, and the simple one must do so without a transmission colour.
TEST(ClearCoatConversion, ASimpleCoatLeavesItsColorToTheBase)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    const CoatedStack stack = addCoatedStack(material, "RefractiveDiracTransmissionModel");
    material.set(stack.coatSpecular, "IOR", {.values = {1.5f}}); // layers may have it in either model
    material.set(stack.coatTransmission, "Color", {.values = {0.9f, 0.3f, 0.1f}, .colorSpec = "sRGB,E"});
    OpenedFile file(builder, true);
    // Coat and base both have a specular model, so the search starts at one layer rather than at
    // the whole item.
    const auto findPart = [](const Item& item, items::LayerRole layer, items::RepresentationKind kind) {
        return items::findSingleItemOfClass(items::getLayerItemByRole(item.get(), layer), kind);
    };
    // Each change is applied to the stored and to the converted item alike, so the comparison
    // shows the effect of the conversion alone.
    const std::pair<const char*, std::function<void(const Item&)>> cases[] = {
        {"coloured", [](const Item&) {}},
        {"colour switched off",
         [](const Item& item) { item->getKeyedChild(P::TransmissionColor, true)->enabled = false; }},
        {"in XYZ",
         [](const Item& item) {
             items::ConvertedResources converted;
             for (const auto& [kind, parameter] :
                  {std::pair(items::RepresentationKind::DiffuseModel, P::DiffuseColor),
                   std::pair(items::RepresentationKind::SpecularModel, P::SpecularColor),
                   std::pair(items::RepresentationKind::TransmissionModel, P::TransmissionColor)})
                 for (auto* part : findItemsOfKind(*item, kind))
                     convertChildResourcesToColorSpec(part, parameter, color::defaultXyzColorSpec(),
                                                      converted);
         }},
        {"spectral base without a diffuse colour, below a coat without one",
         [&](const Item& item) {
             using enum items::LayerRole;
             findPart(item, LowestCoat, items::RepresentationKind::TransmissionModel)
                 ->removeKeyedChild(P::TransmissionColor);
             findPart(item, Base, items::RepresentationKind::DiffuseModel)->removeKeyedChild(P::DiffuseColor);
             // One value for each of the five wavelengths below; the two counts have to agree.
             const auto spectrum =
                 items::makeConstantResource(std::vector(5, 0.04f), base::TextureChannel::Color);
             spectrum->setColorSpec(color::makeSpectralColorSpec(
                 std::vector{400.0f, 475.0f, 550.0f, 625.0f, 700.0f}, "spectral"));
             findPart(item, Base, items::RepresentationKind::SpecularModel)
                 ->setKeyedResource(P::SpecularColor, spectrum);
         }},
    };
    for (const auto& [name, change] : cases)
        for (const Coat target : {Coat::NoRefract, Coat::SimpleNoRefract}) {
            SCOPED_TRACE(name + std::string(", ") + target.narrowName());
            // Each call reads the stack from the open file again, so no change carries over to the
            // next item. The named capture is an ordinary reference, because not every compiler
            // lets a lambda capture a structured binding by default.
            const auto readStack = [&, &change = change] {
                Item item = items::readRepresentationItem(file.representation());
                change(item);
                return item;
            };
            const Item stored = readStack();
            const Item converted = readStack();
            ASSERT_TRUE(convertClearCoat(*converted, target, base::TaskProgress()));
            EXPECT_LT(compare(reflect(*stored), reflect(*converted)), 0.08f);
            // For NoRefract the test leaves open whether a transmission colour remains.
            if (target == Coat::SimpleNoRefract) {
                EXPECT_FALSE(converted->getKeyedChild(P::TransmissionColor, true));
            }
        }
}

// Converts the same textures with 1, 4 and 100 tasks and demands equal floats, not merely close
// ones. 100 is more than the 35 texels there are, which covers the case of more tasks than work.
TEST(ClearCoatConversion, AnyNumberOfTasksGivesTheSameTextures)
{
    std::vector<float> texels, roughnesses;
    // A row has 21 values and the pattern repeats after 31, so no two rows are alike and a mix-up
    // of rows would show. The values reach from 0 to 30 / 31.
    for (int i = 0; i < 35 * 3; ++i)
        texels.push_back(static_cast<float>(i % 31) / 31.0f);
    // The roughness runs from 0.05 to 0.05 + 12 / 26 = 0.51 and so stays clear of 0.
    for (int i = 0; i < 35; ++i)
        roughnesses.push_back(0.05f + static_cast<float>(i % 13) / 26.0f);
    CoatedMaterial material;
    material.diffuse = {.width = 7, .height = 5, .values = texels, .sizeMM = 10, .colorSpec = "sRGB,E"};
    material.lobes = {.width = 7, .height = 5, .values = roughnesses, .sizeMM = 10};
    std::vector<float> first;
    for (const uint32_t numTasks : {1, 4, 100}) {
        const Item converted = read(material);
        RecordingListener listener;
        // The number of tasks reaches the conversion through its listener.
        listener.numThreads = numTasks;
        ASSERT_TRUE(convertClearCoat(*converted, Coat::SimpleNoRefract, base::TaskProgress(&listener)));
        // Some report has to go beyond 0.3; how many there are and in which order they come isn't
        // fixed.
        EXPECT_GT(std::ranges::max(listener.fractions), 0.3);
        std::vector<float> values;
        for (const P parameter : {P::DiffuseColor, P::SpecularColor, P::SpecularLobes, P::SpecularFresnel}) {
            const auto texture = converted->getKeyedChild(parameter, true)->getResource()->loadTexture({});
            values.insert(values.end(), texture->data(), texture->dataEnd());
        }
        // The run with one task becomes the reference, so its own comparison always holds and the
        // later runs are measured against it.
        if (first.empty())
            first = values;
        EXPECT_EQ(values, first) << numTasks;
    }
}

// With a coat there, having nothing to do counts as success: an IOR of 1 bends no light, and a
// coat that doesn't refract already is what NoRefract asks for. The looks have to be equal to the
// last bit, without a tolerance. A material without a coat is refused.
TEST(ClearCoatConversion, LeavesMaterialsAloneThatHaveNothingToConvert)
{
    // Pairs the item's info with its look, so one comparison covers both. The cast only lets a
    // const item be passed on as a mutable one.
    const auto sumOf = [](const items::ZelRepresentationItem& item) {
        return std::make_pair(getRepresentationItemInfo(const_cast<items::ZelRepresentationItem&>(item)),
                              reflect(item));
    };
    const Item unbent = read({.iors = {.values = {1}}});
    const auto before = reflect(*unbent);
    ASSERT_TRUE(convertClearCoat(*unbent, Coat::NoRefract, base::TaskProgress()));
    EXPECT_EQ(reflect(*unbent), before);

    const Item simple = read({.refracts = false});
    const auto stored = sumOf(*simple);
    ASSERT_TRUE(convertClearCoat(*simple, Coat::NoRefract, base::TaskProgress()));
    EXPECT_EQ(sumOf(*simple), stored);

    ZelFileBuilder builder;
    MaterialBuilder(builder).addSvbrdf();
    OpenedFile file(builder, true);
    const Item bare = items::readRepresentationItem(file.representation());
    // Capturing starts after the reading, so the list holds only what the refused conversion logs.
    CapturedLog log;
    EXPECT_FALSE(convertClearCoat(*bare, Coat::NoRefract, base::TaskProgress()));
    EXPECT_EQ(log.take(), std::vector<std::string>{"warning: Clear-coat cannot be converted."});
}

} // namespace
} // namespace zel::convert
