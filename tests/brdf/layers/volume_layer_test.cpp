/*
 * Checks how a volume, bare or under a clear coat, is read into one VolumeLayer. The tests put a
 * volumetric item and, where wanted, a coat into a LayeredRepresentation and pass it to
 * loadVolumeLayer. Loaded layers are compared value by value, refusals by their message, which
 * refusalOf extracts. Items are held by shared pointers, so a test can change one and load the
 * same stack again.
 */
#include "brdf/layers/volume_layer.h"

#include <limits>

#include <gtest/gtest.h>

#include "items/representation_item.h"

namespace zel::brdf {
namespace {

using items::RepresentationKind;
using items::ResourcePointer;
using items::ZelRepresentationItem;
using P = items::RepresentationParameter;

constexpr float kNan = std::numeric_limits<float>::quiet_NaN();

ResourcePointer makeValues(std::vector<float> values)
{
    return items::makeConstantResource(values, {});
}

ResourcePointer makeColor(std::vector<float> values)
{
    const auto color = items::makeConstantResource(values, base::TextureChannel::Color);
    color->setColorSpec(color::defaultSrgbColorSpec());
    return color;
}

// The asymmetry has two values so that the first, 0.7, can be told from their mean, 0.45. There is
// no refractive index; a test that needs one sets VolumeIor itself.
std::shared_ptr<ZelRepresentationItem> makeVolume()
{
    auto volume =
        std::make_shared<ZelRepresentationItem>(RepresentationKind::Volumetric, container::Version{1, 8, 0});
    volume->setKeyedResource(P::Absorption, makeColor({1, 2, 3}));
    volume->setKeyedResource(P::Scattering, makeColor({4, 5, 6}));
    volume->setKeyedResource(P::PhaseFunctionAsymmetry, makeValues({0.7f, 0.2f}));
    return volume;
}

// A null ior makes a coat without a refractive index. The two lobes get different values so that a
// mix-up between them shows.
std::shared_ptr<CoatingLayer> makeCoat(const ResourcePointer& ior)
{
    auto coat = std::make_shared<CoatingLayer>();
    coat->setUp({base::TransmissionModelType::GGX,
                 {},
                 base::SpecularModelType::GGX,
                 base::SpecularModelVariant::Ross2005,
                 base::FresnelVariant::SimpleFresnel},
                {.ior = ior, .coatLobe = makeValues({0.25f}), .specularLobe = makeValues({0.5f})},
                color::defaultSrgbColorSpec());
    return coat;
}

// An empty string means that the stack was loaded. An exception that is not a std::runtime_error
// is not caught here and fails the test.
std::string refusalOf(const LayeredRepresentation& stack)
{
    try {
        loadVolumeLayer(stack);
        return "";
    } catch (const std::runtime_error& refusal) {
        return refusal.what();
    }
}

TEST(VolumeLayer, HoldsTheMediumAndItsCoat)
{
    const auto item = makeVolume();
    const VolumeLayer bare = loadVolumeLayer({.baseItem = item});
    EXPECT_EQ(bare.ior, 1.0);
    EXPECT_EQ(bare.absorption.values(), (std::vector<float>{1, 2, 3}));
    EXPECT_EQ(bare.scattering.values(), (std::vector<float>{4, 5, 6}));
    EXPECT_EQ(bare.phaseFunctionAsymmetry, 0.7f) << "the first value";
    EXPECT_EQ(bare.phaseFunction, "") << "no parameter names it";
    EXPECT_EQ(bare.coatingSpec.transmissionModel, base::TransmissionModelType::RefractiveDirac);

    // The name is wide here and narrow in the layer: U+00FC fits into one byte and stays as 0xfc,
    // U+2026 does not and becomes a question mark.
    item->parameters["PhaseFunction"] = std::wstring(L"Gr\u00fcn\u2026");
    const VolumeLayer coated = loadVolumeLayer({.coat = makeCoat(makeValues({1.5f})), .baseItem = item});
    EXPECT_EQ(coated.ior, 1.5);
    EXPECT_EQ(coated.phaseFunction, "Gr\xfcn?");
    EXPECT_EQ(coated.coatingSpec.transmissionModel, base::TransmissionModelType::GGX);
    EXPECT_EQ(coated.coat.coatLobe->meanValue(), 0.25f);
    EXPECT_EQ(coated.coat.specularLobe->meanValue(), 0.5f);
}

// Small differences between the two indices are tolerated: 1.50004 passes against 1.5 and the
// coat's value is the result, while 1.5001 is refused. A NaN on one side counts as a difference;
// on both sides it gets past that comparison and is refused for not being finite.
TEST(VolumeLayer, HasTheRefractiveIndexOfItsCoat)
{
    constexpr char kDiffer[] = "Clear coat IOR and volume IOR must be identical!";
    constexpr char kNotFinite[] = "The IOR of a volume must be finite!";
    const struct
    {
        bool isCoated;
        std::optional<float> ofCoat, ofVolume;
        const char* refusal;
        // Zero marks the cases that are refused and so have no index to compare.
        float expected = 0.0f;
    } cases[] = {
        {false, {}, 1.33f, "", 1.33f},
        {true, 1.5f, 1.50004f, "", 1.5f},
        {true, 1.5f, 1.5001f, kDiffer},
        {true, {}, 1.5f, kDiffer}, // a coat without one has 1
        {true, 1.5f, kNan, kDiffer},
        {true, kNan, kNan, kNotFinite},
        {false, {}, std::numeric_limits<float>::infinity(), kNotFinite},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        LayeredRepresentation stack{.baseItem = makeVolume()};
        if (c.isCoated)
            stack.coat = makeCoat(c.ofCoat ? makeValues({*c.ofCoat}) : nullptr);
        if (c.ofVolume)
            stack.baseItem->setKeyedResource(P::VolumeIor, makeValues({*c.ofVolume}));
        ASSERT_EQ(refusalOf(stack), c.refusal);
        if (c.expected != 0.0f) {
            EXPECT_EQ(loadVolumeLayer(stack).ior, c.expected);
        }
    }
}

TEST(VolumeLayer, NeedsItsParameters)
{
    EXPECT_EQ(refusalOf({}), "Could not find volumetric node inside of clear coat filter node!");
    LayeredRepresentation stack{.baseItem = makeVolume()};
    // The absorption is now present but holds no data, which still loads. Removing the child
    // altogether, as below, is refused.
    stack.baseItem->setKeyedChild(P::Absorption, std::make_unique<items::ZelResourceItem>());
    // A colour whose data are missing is black at 380, 390, ..., 720 nm.
    EXPECT_EQ(loadVolumeLayer(stack).absorption.values(), std::vector<float>(35, 0.0f));
    stack.baseItem->removeKeyedChild(P::Absorption);
    EXPECT_EQ(refusalOf(stack), "Resource item is not a color!");
    // A new volume has its absorption back, so the asymmetry is the one parameter missing.
    stack.baseItem = makeVolume();
    stack.baseItem->removeKeyedChild(P::PhaseFunctionAsymmetry);
    EXPECT_EQ(refusalOf(stack), "Cannot read g parameter from volume node");
}

} // namespace
} // namespace zel::brdf
