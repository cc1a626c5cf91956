/*
 * Checks what an Svbrdf accepts when it is loaded from an item, which colour spec it ends up with,
 * and which file version it asks for. The first test damages a valid representation in one place
 * per case and compares the exception, the log and the progress reported to a listener. The second
 * switches the target colour spec of one object several times, so its checks depend on their
 * order. The third adds one feature at a time to a Ward model and reads requiredItemVersion().
 */
#include <functional>

#include <gtest/gtest.h>

#include "decode/svbrdf/svbrdf.h"
#include "items/material_item.h"
#include "support/captured_log.h"
#include "support/material_builder.h"
#include "support/opened_file.h"
#include "support/recording_listener.h"

namespace zel::decode {
namespace {

using color::ColorSpecPointer;
using color::NonSpectralColorSpec;
using items::RepresentationKind;
using items::ZelRepresentationItem;
using test::CapturedLog;
using test::MaterialBuilder;
using test::OpenedFile;
using test::RecordingListener;
using test::ZelFileBuilder;
using Messages = std::vector<std::string>;
using P = RepresentationParameter;

TEST(SvbrdfLoading, RefusesWithTheReasonBeforeItTakesAnyTexture)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    const auto svbrdf = material.addSvbrdf();
    material.set(svbrdf.diffuse, "Color", {.values = {0.5f, 0.5f, 0.5f}, .colorSpec = "sRGB,E"});
    material.set(svbrdf.specular, "Lobes", {.values = {0.5f}});
    OpenedFile file(builder);
    const items::ZelMaterialItem item(&file.representation());

    const std::string reason = "Unsupported representation class or version";
    // numTaken counts the textures the listener hears of. A wrong class or version stops the load
    // before the first one, whereas a missing specular model still lets the single diffuse texture
    // through.
    const struct
    {
        // An empty thrown string stands for a load that succeeds, because failure stays empty if
        // nothing is caught.
        const char* name;
        std::function<void(ZelRepresentationItem&)> change;
        std::string thrown;
        Messages log;
        size_t numTaken;
    } cases[] = {
        {"as it is", [](auto&) {}, "", {}, 2},
        {"class",
         [](auto& changed) { changed.representationClass = items::RepresentationClass::CarPaint; },
         reason,
         {"error: Unsupported representation class CarPaint"},
         0},
        {"version",
         [](auto& changed) {
             // Versions below 0.3 are refused, and so is 0.3 with a revision of -1 in the next
             // case, with the same message.
             changed.version = {0, 2, 9};
         },
         reason,
         {"error: Representation version not supported"},
         0},
        {"version without a revision",
         [](auto& changed) {
             changed.version = {0, 3, -1};
         },
         reason,
         {"error: Representation version not supported"},
         0},
        {"no specular model",
         [](auto& changed) { changed.removeChild(1); },
         reason,
         {"error: Missing specular model item"},
         1},
        {"angles",
         [](auto& changed) {
             // Two phi angles only log a warning, at a point where both textures have been
             // reported, but the load still ends with the same exception.
             changed.children()[1]->parameters["GaussPhiAngles"] = std::vector<float>{0, 1};
         },
         reason,
         {"warning: Unsupported Gaussian model with 2 phi angles encountered."},
         2},
    };
    for (const auto& [name, change, thrown, messages, numTaken] : cases) {
        SCOPED_TRACE(name);
        // Each case edits an item of its own, so a changed class or version doesn't reach the next
        // case.
        ZelRepresentationItem changed(*item.representations().front(), items::ResourceCopies::Shared);
        change(changed);
        // The log is captured only after the change, so the messages compared are those of the
        // load itself.
        CapturedLog log;
        RecordingListener listener;
        std::string failure;
        try {
            Svbrdf().loadFromItem(changed, color::defaultSrgbColorSpec(), &listener);
        } catch (const std::runtime_error& error) {
            failure = error.what();
        }
        EXPECT_EQ(failure, thrown);
        EXPECT_EQ(log.take(), messages);
        // This has to be an ASSERT, since the loop below indexes the fractions up to numTaken.
        ASSERT_EQ(listener.fractions.size(), numTaken);
        // Progress is the share of textures done: 0.5 and 1 for two textures, just 1 if a single
        // one is left. The total thus comes from the textures that the changed item still has.
        for (size_t i = 0; i < numTaken; ++i)
            EXPECT_EQ(listener.fractions[i], (i + 1.0) / static_cast<double>(numTaken));
    }
}

/// "sRGB,E" that knows the spectra of a material.
ColorSpecPointer makeSpecWithSpectra()
{
    std::vector<float> wavelengths;
    // Steps of 10 are exact in float, so 700 is reached and there are 31 wavelengths.
    for (float wavelength = 400; wavelength <= 700; wavelength += 10)
        wavelengths.push_back(wavelength);
    color::SpectrumArray examples(wavelengths, 3);
    // Each example is 1 in a band of its own: 400 to 490, 500 to 590 and 600 to 700. The last
    // index, 30, would give band 3, hence the limit of 2.
    for (size_t i = 0; i < wavelengths.size(); ++i)
        examples.values(std::min<size_t>(2, i / 10), i) = 1;
    return color::defaultSrgbColorSpec()->withSpectralReconstruction(
        examples, color::ExampleSpectra::Reflectances, false);
}

TEST(SvbrdfLoading, TheTargetTakesWhatStoredColorsKnowOfSpectra)
{
    const ColorSpecPointer &srgb = color::defaultSrgbColorSpec(), &xyz = color::defaultXyzColorSpec();
    const ColorSpecPointer stored = makeSpecWithSpectra();
    ASSERT_TRUE(stored->canReconstructSpectra(true));
    const float grey[] = {0.5f, 0.5f, 0.5f};
    Svbrdf svbrdf;
    svbrdf.parameters[P::DiffuseColor] = items::makeConstantResource(grey, base::TextureChannel::Color);
    // The spectra are known to the diffuse colour's resource alone; the targets passed below are
    // the plain defaults.
    svbrdf.parameters[P::DiffuseColor]->setColorSpec(stored);

    // Without the flag, the target is taken as it is, down to the same pointer. With it, the
    // stored spec itself is used if its channels match the target, and otherwise one that has the
    // target's channels and can reconstruct spectra.
    svbrdf.setTargetColorSpec(srgb, false);
    EXPECT_EQ(svbrdf.colorSpec(), srgb);
    svbrdf.setTargetColorSpec(srgb, true);
    EXPECT_EQ(svbrdf.colorSpec(), stored) << "the same channels";
    svbrdf.setTargetColorSpec(xyz, true);
    EXPECT_TRUE(svbrdf.colorSpec()->canReconstructSpectra(true)) << "other channels over the same spectra";

    const auto projectionOf = [](const ColorSpecPointer& spec) {
        return dynamic_cast<const NonSpectralColorSpec&>(*spec).projection();
    };
    // The last target set was XYZ, so the spec in use has to project as XYZ does, although the
    // stored colours are sRGB.
    EXPECT_TRUE(projectionOf(svbrdf.colorSpec())->equals(*projectionOf(xyz)));
    for (const ColorSpecPointer& target : {srgb, xyz}) {
        svbrdf.setTargetColorSpec(target, false);
        // Spectra stay available on request after a target was set without them, and the result
        // still has the channels of that target.
        const ColorSpecPointer reconstructing = svbrdf.getReconstructingColorSpec();
        EXPECT_TRUE(reconstructing->canReconstructSpectra(false));
        EXPECT_TRUE(projectionOf(reconstructing)->equals(*projectionOf(target))) << target->name();
    }
}

TEST(Svbrdf, StatesTheLowestVersionThatHoldsIt)
{
    using base::TransmissionModelType;
    using base::TransmissionModelVariant;
    using container::Version;
    const auto coat = [](TransmissionModelType type, TransmissionModelVariant variant) {
        return [=](Svbrdf& svbrdf) {
            svbrdf.setClearcoatFilter({type, variant, {}, {}, base::FresnelVariant::SimpleFresnel});
        };
    };
    const auto resource = [](P parameter) {
        return [=](Svbrdf& svbrdf) {
            svbrdf.parameters[parameter] = items::makeConstantResource(std::array{1.0f}, {});
        };
    };
    const auto model = [](const brdf::BrdfModelInfo& info) {
        // Capturing by copy matters here: info refers to a temporary in the table below, which is
        // gone by the time the function is called.
        return [=](Svbrdf& svbrdf) { svbrdf.setBrdfModelInfo(info); };
    };
    constexpr auto kGgx = base::SpecularModelType::GGX;
    // Each version is the lowest one that can express the feature. The parts compare as numbers,
    // so 1.100.0 is above 1.8.0.
    const struct
    {
        const char* name;
        std::function<void(Svbrdf&)> add;
        Version version;
    } cases[] = {
        {"Ward", [](Svbrdf&) {}, {1, 0, 0}},
        {"alpha", resource(P::TransparencyAlpha), {1, 4, 0}},
        {"transmission", resource(P::TransmissionColor), {1, 8, 0}},
        {"bending coat",
         coat(TransmissionModelType::RefractiveDirac, TransmissionModelVariant::NoSolidAngleCompression),
         {1, 1, 0}},
        {"compressing coat", coat(TransmissionModelType::RefractiveDirac, {}), {1, 8, 0}},
        {"coat that doesn't bend", coat(TransmissionModelType::NonRefractiveDirac, {}), {1, 3, 0}},
        {"its simple form",
         coat(TransmissionModelType::NonRefractiveDirac, TransmissionModelVariant::DSPBR2020x),
         {1, 7, 1}},
        {"GGX",
         model({.model = kGgx, .hasFresnel = true, .fresnelVariant = base::FresnelVariant::Schlick1994}),
         {1, 5, 0}},
        {"GGX with normalised reflection",
         model({.model = kGgx,
                .hasFresnel = true,
                .fresnelVariant = base::FresnelVariant::Schlick1994Normalized}),
         {1, 100, 0}},
    };
    for (const auto& [name, add, version] : cases) {
        Svbrdf svbrdf;
        // Ward is set before add() runs, so the coat and resource cases extend a model that needs
        // only 1.0.0, while the GGX cases replace it.
        svbrdf.setBrdfModelInfo(
            {.model = base::SpecularModelType::Ward, .variant = base::SpecularModelVariant::Ward1992});
        add(svbrdf);
        EXPECT_EQ(svbrdf.requiredItemVersion(), version) << name;
    }
}

} // namespace
} // namespace zel::decode
