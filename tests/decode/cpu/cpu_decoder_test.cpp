/*
 * Builds small Zel files, loads them into CPU decoders and checks what comes out: images of
 * measured camera and lamp pairs, BRDF tables, previews, parameter textures and refusals. The
 * first two tests use a decoder that records the arguments of its eval calls, so they can check
 * which places and directions the base class asks for. The later two use a real SVBRDF decoder.
 * Taking the records of a captured log also empties it, so the next expectation sees just its own.
 */
#include "decode/cpu/cpu_decoder.h"

#include <cmath>

#include <gtest/gtest.h>

#include "base/concurrency.h"
#include "decode/cpu/preview_rendering.h"
#include "decode/cpu/svbrdf_cpu.h"
#include "decode/cpu/tabulated_brdf.h"
#include "items/material_item.h"
#include "observing_decoder.h"
#include "support/captured_log.h"
#include "support/material_builder.h"
#include "support/opened_file.h"

namespace zel::decode {
namespace {

using base::TextureOrigin;
using test::CapturedLog;
using test::MaterialBuilder;
using test::OpenedFile;
using test::ZelFileBuilder;
using Floats = std::vector<float>;
using Integers = std::vector<int32_t>;
using Messages = std::vector<std::string>;

TEST(CPUDecoderBase, RendersStoredCaptureConfigurationsOnly)
{
    // Camera 2 looks along the x axis (theta a right angle, phi 0), while lamp 4 leans towards the
    // y axis. If view and light or theta and phi were swapped, the vectors checked at the end
    // would show it.
    constexpr float kRightAngle = 1.57079633f;
    ZelFileBuilder builder;
    const auto btf = builder.group("btf", "Dfmf");
    btf.table("Views",
              {{"CameraID", Integers{1, 2}}, {"Theta", Floats{0, kRightAngle}}, {"Phi", Floats{0, 0}}});
    btf.table("Lights", {{"LampID", Integers{3, 4}},
                         {"Rotation", Floats{22.5f, 0}},
                         {"Theta", Floats{0.5f, 0.5f}},
                         {"Phi", Floats{0, kRightAngle}}});
    btf.group("@MetaData", "RepresentationInfo").set("WidthPixel", 2).set("HeightPixel", 2);
    OpenedFile file(builder);

    ObservingDecoder decoder({}, {}, TextureOrigin::TopLeft);
    ASSERT_TRUE(decoder.loadFromNode(file.get<container::ZelRepresentationNode>("btf"),
                                     color::defaultSrgbColorSpec(), TextureOrigin::TopLeft, nullptr));
    // Two by two pixels with three colour channels and one alpha. The -1 shows that refused
    // requests write nothing.
    Floats color(12, -1);
    Floats alpha(4, -1);
    const auto render = [&](double camera, double lamp, double rotation) {
        // The lower-case "cameraid" has to find the column CameraID: the case of parameter names
        // doesn't matter.
        return decoder.renderCaptureConfiguration(
            {{"cameraid", camera}, {"LampID", lamp}, {"Rotation", rotation}}, color.data(), alpha.data());
    };
    // No camera has the rotation of lamp 3.
    EXPECT_FALSE(render(2, 3, 0));
    EXPECT_FALSE(render(2, 3, 22.5));
    // No integer ID can hold these numbers, one too large and one NaN. They must be turned down
    // like unknown IDs.
    EXPECT_FALSE(render(1e300, NAN, 0));
    EXPECT_EQ(color, Floats(12, -1));
    EXPECT_TRUE(decoder.calls.empty());

    ASSERT_TRUE(render(2, 4.9, 0)) << "numbers lose their fractions";
    EXPECT_EQ(color, Floats(12, 0));
    EXPECT_EQ(alpha, Floats(4, 1));
    // One call for each of the four pixels. The last has column 1 and row 1 of two, which gives u
    // = 1/2 and v = -1/2, as v is negative downwards from the top-left origin.
    ASSERT_EQ(decoder.calls.size(), 4);
    const auto& last = decoder.calls.back();
    EXPECT_EQ(last.position.u, 0.5f);
    EXPECT_EQ(last.position.v, -0.5f);
    EXPECT_NEAR(last.view.x, 1.0f, 1e-6f);
    EXPECT_NEAR(last.light.y, std::sin(0.5f), 1e-6f);
    EXPECT_NEAR(last.light.z, std::cos(0.5f), 1e-6f);
}

TEST(CPUDecoderBase, TablesCoverHalfVectorsEvenlyAndHoldNoZero)
{
    class Fine : public ObservingDecoder
    {
    public:
        using ObservingDecoder::ObservingDecoder;
        TabulatedBrdfResolution getTabulatedBrdfResolution() const override { return {16, 2, 128, 2, 1}; }
    };
    const Fine decoder({1, 1}, {0, 0}, TextureOrigin::TopLeft);
    const FloatMatrix table = generateTabulatedBrdf(decoder);
    // The size follows from the resolution: 128 * 2 = 256 rows and 16 * 2 = 32 columns.
    EXPECT_EQ(table.rows, 256);
    EXPECT_EQ(table.cols, 32);
    // The decoder yields black, yet the entries hold the float epsilon, 2^-23, in place of zero.
    EXPECT_EQ(table.values, Floats(256 * 32, 1.1920929e-07f)) << "black";

    // The smallest view angle is half a step of a right angle in 16 parts, and the first half vector the one
    // closest to the horizon.
    const auto& first = decoder.calls.front();
    // A right angle in 16 parts has steps of pi / 32, so half a step is pi / 64.
    EXPECT_NEAR(first.view.z, std::cos(3.14159265f / 64), 1e-6f);
    // The recorded call has light and view but no half vector, so it's rebuilt here. Its height of
    // 1 / 256 is half a step of 1 / 128: the heights are divided evenly, not the angles, and equal
    // steps of height cut a hemisphere into equal areas.
    const Vector3 half = brdf::normalizeVector3(first.light + first.view);
    EXPECT_NEAR(std::abs(half.z), 1.0f / 256, 1e-5f);
}

TEST(CPUDecoderBase, PreviewsAndTablesDontDependOnTheNumberOfThreads)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    const auto svbrdf = material.addSvbrdf();
    material.set(svbrdf.specular, "Lobes", {.height = 3, .values = {0.2f, 0.6f, 0.4f}, .sizeMM = 5});
    OpenedFile file(builder);
    SvbrdfCPU decoder;
    ASSERT_TRUE(decoder.loadFromNode(file.representation(), color::defaultSrgbColorSpec(),
                                     TextureOrigin::TopLeft, nullptr));
    const auto compute = [&](uint32_t numThreads) {
        base::setConcurrency(numThreads);
        Floats values = generateTabulatedBrdf(decoder).values;
        const size_t numPixels = 150 * 250, first = values.size();
        // Table and preview share one vector, so a single comparison covers both. The pointer to
        // the pixels must be taken after the resize, since growing may move the values.
        values.resize(first + 3 * numPixels);
        renderPreviewImage(decoder, {&values[first], 3}, {}, {}, {150, 250, 7, 9, TextureOrigin::TopLeft});
        return values;
    };
    // The comparison is exact: results that differ by mere rounding fail, and so does a NaN, which
    // isn't equal to itself.
    EXPECT_EQ(compute(1), compute(8));
}

TEST(SvbrdfCPU, LoadsItemsAndHandsOutParameters)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    const auto svbrdf = material.addSvbrdf();
    // Two rows, the top one first: 0.2 above 0.6. Asking for the bottom-left origin has to swap
    // them.
    material.set(svbrdf.specular, "Lobes",
                 {.height = 2, .values = {0.2f, 0.6f}, .sizeMM = 5, .origin = "TOP_LEFT"});
    builder.group("other", "Layered").set("RepresentationClass", "Layered");
    OpenedFile file(builder);
    items::ZelMaterialItem item(&file.representation());
    items::ZelRepresentationItem& representation = *item.representations().front();

    SvbrdfCPU decoder;
    ASSERT_TRUE(decoder.createFromItem(&representation, color::defaultSrgbColorSpec(), TextureOrigin::TopLeft,
                                       nullptr));
    const auto valuesOf = [&](RepresentationParameter parameter, TextureOrigin origin) {
        const auto texture = decoder.getParameterTexture(parameter, origin, {});
        return Floats(texture->data(), texture->dataEnd());
    };
    using P = RepresentationParameter;
    EXPECT_EQ(valuesOf(P::SpecularLobes, TextureOrigin::TopLeft), (Floats{0.2f, 0.6f}));
    EXPECT_EQ(valuesOf(P::SpecularLobes, TextureOrigin::BottomLeft), (Floats{0.6f, 0.2f}));
    EXPECT_EQ(valuesOf(P::DiffuseNormal, TextureOrigin::TopLeft), (Floats{0, 0, 1})) << "missing";
    // A missing normal is a constant that fills the extents the caller asks for, here four texels
    // wide.
    EXPECT_EQ(decoder.getParameterTexture(P::DiffuseNormal, {}, base::ImageExtents{4, 2, 1, 3})->width(), 4);
    // A number outside the enumeration throws instead of yielding a default texture.
    EXPECT_THROW(decoder.getParameterTexture(P(99), {}, {}), std::out_of_range);

    CapturedLog log;
    // Each attempt uses a new decoder, so nothing loaded before can take part. The lambda refers
    // to the representation and thus sees the changes made to it below.
    const auto refuse = [&] {
        return !SvbrdfCPU().createFromItem(&representation, color::defaultSrgbColorSpec(),
                                           TextureOrigin::TopLeft, nullptr);
    };
    // From here on the item is changed in place, so the checks that need it loadable have to come
    // before.
    representation.version = {1, 10, 0};
    EXPECT_TRUE(refuse());
    EXPECT_EQ(log.take(), Messages{"error: Unsupported representation (class SVBRDF, version 1.10.0)!"});
    representation.version = {1, 9, 0};
    representation.representationClass = items::RepresentationClass::CarPaint;
    EXPECT_TRUE(refuse());
    EXPECT_EQ(log.take(), Messages{"error: Unsupported representation (class CarPaint, version 1.9.0)!"});
    // Loading from a node bypasses the item. The refusal then has a shorter message, without class
    // and version.
    EXPECT_FALSE(SvbrdfCPU().loadFromNode(file.get<container::ZelRepresentationNode>("other"),
                                          color::defaultSrgbColorSpec(), TextureOrigin::TopLeft, nullptr));
    EXPECT_EQ(log.take(), Messages{"error: Unsupported representation class!"});
}

} // namespace
} // namespace zel::decode
