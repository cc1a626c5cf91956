/*
 * Creates samplers for representations of versions 1.7 and 1.8 and compares the logged messages
 * and the sampled densities with what is expected. A decoder is made first and given back before
 * the sampler is used, so the sampler has to work without that pointer.
 */
#include <zel/decoding/sampler.h>

#include <array>
#include <limits>

#include <gtest/gtest.h>

#include "interface/owned.h"
#include "support/captured_log.h"
#include "support/material_builder.h"
#include "support/opened_file.h"

namespace zel::interface {
namespace {

using Messages = std::vector<std::string>;

TEST(Sampler, ExistsForRepresentationsOfEarlierFormats)
{
    const std::string warning =
        "warning: Sampler class deprecated: consider switching to custom sampling routines.";
    const struct
    {
        int32_t minor;
        bool hasDecoder;
        bool hasSampler;
        Messages messages;
    } cases[] = {
        {7, true, true, {warning}},
        {7, false, false, {warning}},
        {8,
         true,
         false,
         {"error: zel::decoding::v1_9::Sampler::create(): Sampler class deprecated: Zel representations with "
          "version above 1.7 are not supported (except for CarPaint2)."}},
    };
    for (const auto& [minor, hasDecoder, hasSampler, messages] : cases) {
        SCOPED_TRACE(minor);
        test::ZelFileBuilder builder;
        test::MaterialBuilder material(builder);
        const auto svbrdf = material.addSvbrdf().representation;
        svbrdf.set("Version", {1, minor, 0});
        test::OpenedFile file(builder, true);
        auto* representation = firstRepresentation(file);
        CPUDecoder* decoder = CPUDecoder::create(representation, "sRGB,E", 0);
        ASSERT_TRUE(decoder);
        // Capturing starts after the decoder is made, so what its creation logs is not compared.
        test::CapturedLog log;
        Sampler* sampler = Sampler::create(representation, hasDecoder ? decoder : nullptr);
        EXPECT_EQ(log.take(), messages);
        // This has to come before the loop can skip to the next case, or the decoder would not be
        // given back.
        CPUDecoder::destroy(&decoder);
        ASSERT_EQ(sampler != nullptr, hasSampler);
        if (!sampler)
            continue;

        const float random[] = {0.9f, 0.5f, 0.25f}, up[] = {0, 0, 1}, position[] = {0.5f, 0.5f};
        float light[3];
        const float density = sampler->sample(random, up, position, light);
        EXPECT_GT(density, 0);
        // The density reported for the sampled direction has to agree with pdf() to within a
        // thousandth.
        EXPECT_NEAR(sampler->pdf(light, up, position), density, 1e-3f * density);
        // A position that is not a number gives density 0 and a direction with z at -1, opposite
        // to `up`.
        const float nowhere[] = {0, std::numeric_limits<float>::quiet_NaN()};
        EXPECT_EQ(sampler->sample(random, up, nowhere, light), 0);
        EXPECT_EQ(light[2], -1);
        EXPECT_EQ(sampler->pdf(up, nullptr, position), 0);
        Sampler::destroy(&sampler);
        EXPECT_EQ(sampler, nullptr);
    }
    EXPECT_EQ(Sampler::create(nullptr), nullptr);
}

} // namespace
} // namespace zel::interface
