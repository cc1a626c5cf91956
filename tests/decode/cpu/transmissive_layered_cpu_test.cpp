/*
 * Tests a decoder for a base layer below a coat, on stacks that a builder writes to a file.
 * Reflectances are compared with closed formulas or with the same coat written as a
 * ClearCoatFilter. The other tests alter a stack in memory or write unsupported ones, to pin down
 * what is left out with a warning and what is refused with which message.
 */
#include "decode/cpu/transmissive_layered_cpu.h"

#include <array>

#include <gtest/gtest.h>

#include "decode/cpu/decoder_registry.h"
#include "evaluated_color.h"
#include "items/material_item.h"
#include "support/captured_log.h"
#include "support/coated_stack.h"
#include "support/opened_file.h"

namespace zel::decode {
namespace {

using base::TextureOrigin;
using test::addCoatedStack;
using test::CapturedLog;
using test::MaterialBuilder;
using test::OpenedFile;
using test::ZelFileBuilder;
using Messages = std::vector<std::string>;

// The file is closed again on return, so the decoder that comes back has to work without it.
std::unique_ptr<CPUDecoder> decode(const ZelFileBuilder& builder, int representation = 0)
{
    OpenedFile file(builder, true);
    return createAndLoadCPUDecoder(&file.representation(representation), color::defaultSrgbColorSpec(),
                                   TextureOrigin::TopLeft, nullptr);
}

TEST(TransmissiveLayeredCPU, ARoughCoatReflectsAndFiltersWhatLiesBelow)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    // Each pass adds a representation of its own: number 0 has a colourless coat, number 1 one
    // that is tinted.
    for (const bool isTinted : {false, true}) {
        const auto stack = addCoatedStack(material, "RefractiveDiracTransmissionModel");
        material.set(stack.coatTransmission, "IOR", {.values = {1.5f}});
        material.set(stack.coatSpecular, "Lobes", {.values = {0.3f}});
        if (isTinted)
            material.set(stack.coatTransmission, "Color",
                         {.values = {0.5f, 0.5f, 0.5f}, .colorSpec = "sRGB,E"});
    }
    // Glass reflects 0.04 along the normal, where the lobe is 1 / (4 pi a^2). What it lets in, and out again,
    // comes from a cone that is narrower by the square of the refractive index.
    const float reflected = 0.04f / (4 * brdf::kPi * 0.3f * 0.3f);
    // The 0.04 is ((1.5 - 1) / (1.5 + 1))^2, so 0.96 passes at each crossing. 0.9216 / 2.25 / pi
    // is about 0.130, next to about 0.035 from the lobe.
    const float transmitted = 0.96f * 0.96f / (1.5f * 1.5f) / brdf::kPi;
    EXPECT_NEAR(eval(*decode(builder, 0))[0], reflected + transmitted, 1e-6f);
    // The tint of 0.5 counts once on the way in and once on the way out, which leaves a quarter of
    // the light from below. The coat's own reflection isn't tinted.
    EXPECT_NEAR(eval(*decode(builder, 1))[0], reflected + transmitted * 0.5f * 0.5f, 1e-6f);
}

TEST(TransmissiveLayeredCPU, ALobeOfZeroGivesTheBitsOfAClearCoatFilter)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    const auto stack = addCoatedStack(material, "NonRefractiveDiracTransmissionModel");
    material.set(stack.coatTransmission, "IOR", {.values = {1.5f}});
    material.set(stack.coatTransmission, "Normal", {.values = {0.1f, 0, 0.99f}});
    material.set(stack.coatSpecular, "Lobes", {.values = {0}});

    // The same coat in its other form: equal index and normal, no refraction, and white models
    // below it.
    const auto filter = material.addRepresentation("ClearCoatFilter", "SVBRDF");
    filter.set("NoRefraction", true);
    material.set(filter, "IOR", {.values = {1.5f}});
    material.set(filter, "Normal", {.values = {0.1f, 0, 0.99f}});
    addWhiteModels(material, filter.group("@Input", "SummationOperator"));

    const auto layered = decode(builder, 0);
    const auto filtered = decode(builder, 1);
    EXPECT_TRUE(layered->hasCoatingWithDiracReflection());
    // The comparisons are exact, so both decoders have to round alike at each step. Oblique
    // directions and the tilted normal matter here, since straight from above some terms would be
    // trivial.
    for (const Vector3& light : {kUp, Vector3{0.6f, 0, 0.8f}, Vector3{0, -0.96f, 0.28f}}) {
        for (const Vector3& view : {kUp, Vector3{-0.6f, 0, 0.8f}})
            EXPECT_EQ(eval(*layered, {}, light, view), eval(*filtered, {}, light, view));
        Color ofLayered, ofFiltered;
        Vector3 mirrored, mirroredByFilter;
        layered->evalDiracReflection({}, light, ofLayered.data(), mirrored);
        filtered->evalDiracReflection({}, light, ofFiltered.data(), mirroredByFilter);
        EXPECT_EQ(ofLayered, ofFiltered);
        EXPECT_EQ(mirrored.x, mirroredByFilter.x);
    }
}

TEST(TransmissiveLayeredCPU, OnlyTheCoatOfTheStackCounts)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    const auto stack = addCoatedStack(material, "NonRefractiveDiracTransmissionModel");
    material.set(stack.coatTransmission, "IOR", {.values = {1.5f}});
    OpenedFile file(builder);
    const items::ZelMaterialItem item(&file.representation());
    items::ZelRepresentationItem& whole = *item.representations().front();
    // The filter gets an index of 2.5, far from the coat's 1.5. If it had any effect, the result
    // would differ clearly from the 0.96^2 / pi expected at the end.
    auto filter = std::make_unique<items::ZelRepresentationItem>(items::RepresentationKind::ClearCoatFilter,
                                                                 whole.version);
    filter->representationClass = items::RepresentationClass::Svbrdf;
    filter->parameters["TransmissionModel"] = std::wstring(L"RefractiveDirac");
    filter->setKeyedResource(RepresentationParameter::ClearCoatIor,
                             items::makeConstantResource(std::array{2.5f}, {}));
    // The filter replaces child 1 and holds a copy of it. The copy has to be made before
    // removeChild(), since afterwards index 1 no longer refers to that layer.
    filter->appendChild(
        std::make_unique<items::ZelRepresentationItem>(*whole.children()[1], items::ResourceCopies::Shared));
    whole.removeChild(1);
    whole.appendChild(std::move(filter));

    CapturedLog log;
    TransmissiveLayeredCPU decoder;
    ASSERT_TRUE(
        decoder.createFromItem(&whole, color::defaultSrgbColorSpec(), TextureOrigin::TopLeft, nullptr));
    EXPECT_EQ(log.take().size(), 1u) << "a warning that the filter is left out";
    EXPECT_NEAR(eval(decoder)[0], 0.96f * 0.96f / brdf::kPi, 1e-6f);
}

TEST(TransmissiveLayeredCPU, RefusesWhatItCantEvaluate)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    addCoatedStack(material, "RefractiveDiracTransmissionModel");
    // The representations are numbered in the order in which they are added, and the cases below
    // refer to them as "0" to "3". The last one is an operator without any layers.
    addCoatedStack(material, "RefractiveDiracTransmissionModel", "CarPaint2");
    addCoatedStack(material, "GGXTransmissionModel");
    material.addRepresentation("LayeringOperator", "TransmissiveLayered");
    OpenedFile file(builder);
    const struct
    {
        const char* representation;
        // Support and successful loading are separate answers: case "2" passes the check of the
        // node, and only loading it finds that its transmission can't be evaluated.
        bool canDecode;
        const char* refusal;
    } cases[] = {
        {"0", true, ""},
        {"1", false, "Unsupported base layer!"},
        {"2", true, "GGX transmission not supported"},
        {"3", false, "Base layer is missing!"},
    };
    for (const auto& [representation, canDecode, refusal] : cases) {
        SCOPED_TRACE(representation);
        auto& node = file.get<container::ZelRepresentationNode>(
            std::string("@Materials/Fabric/@Representations/") + representation);
        EXPECT_EQ(isRepresentationSupportedByCPUDecoder(&node), canDecode);
        // Stays empty if nothing is thrown, which is what the first case expects.
        std::string failure;
        try {
            createAndLoadCPUDecoder(&node, color::defaultSrgbColorSpec(), TextureOrigin::TopLeft, nullptr);
        } catch (const std::runtime_error& error) {
            failure = error.what();
        }
        EXPECT_EQ(failure, refusal);
    }
}

} // namespace
} // namespace zel::decode
