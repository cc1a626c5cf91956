/*
 * Holds the compatibility check to its word: the conversion flags that it returns go straight into
 * TextureDecoder::create(), and the decoder must then report the profile that was asked for. Each
 * case writes a file with one material, once plain and once energy-preserving, alone or below a
 * clear coat or another layer. The first test converts the base between the two kinds of GGX, the
 * second simplifies the coat above it.
 */
#include <gtest/gtest.h>
#include <zel/decoding/compatibility.h>

#include "interface/decoded_textures.h"
#include "support/captured_log.h"
#include "support/stored_representations.h"

namespace zel::interface {
namespace {

using namespace test;

constexpr int kToEpGgx = 0x0010, kToGgx = 0x0020, kAllConversions = 0x3031;

/// Of the base layer.
std::string getProfile(const TextureDecoder& decoder)
{
    const int numLayers = decoder.getNumLayers();
    // The base is the last layer. A decoder without layers has no layer decoder to ask, so its own
    // profile is read instead.
    const Decoder base(numLayers > 0 ? decoder.createLayerDecoder(numLayers - 1) : nullptr);
    char profile[64] = "";
    int version = 0;
    (base ? *base : decoder).getRepresentationCompatibilityProfile(profile, sizeof profile, version);
    return std::string(profile).append(" ").append(std::to_string(version));
}

enum class Above { Nothing, ClearCoat, Layer };

/// A GGX material with another model in it, if one is named.
void addMaterial(const ZelFileBuilder& builder, bool preservesEnergy, const char* otherModel, Above above)
{
    const auto representations = builder.group("@Materials/Fabric", "Material")
                                     .group("@Representations", "Enumeration<Representation>");
    // Where the SVBRDF goes differs between the three arrangements, but its contents don't, so one
    // function serves them all.
    const auto add = [&](const GroupBuilder& parent, const char* name) {
        const auto svbrdf =
            preservesEnergy ? addEnergyPreservingSvbrdf(parent, name) : addSvbrdf(parent, name);
        if (otherModel)
            addRepresentation(svbrdf.group("@Operands"), preservesEnergy ? "3" : "2", otherModel)
                .set("FresnelVariant", preservesEnergy ? "Schlick1994Colored" : "Schlick1994");
    };
    if (above == Above::Nothing) {
        add(representations, "0");
    } else if (above == Above::ClearCoat) {
        const char* representationClass = preservesEnergy ? "EnergyPreservingSVBRDF" : "SVBRDF";
        add(addClearCoat(representations, "0", representationClass, true), "@Input");
    } else {
        const auto layers =
            addOperands(addRepresentation(representations, "0", "LayeringOperator", "TransmissiveLayered"));
        // The order matters: the coat has to be layer 0 and the base the last one, because
        // getProfile() and the second test look for them there.
        addSvbsdf(layers, "0", "RefractiveDiracTransmissionModel");
        add(layers, "1");
    }
}

TEST(Conversions, WhatTheCheckPromisesIsWhatTheDecoderHandsOut)
{
    const struct
    {
        const char* name;
        const char* otherModel;
        Above above;
        // Expected after the conversion, whichever way it goes: changing the kind of GGX must not
        // change the version.
        const char* version;
    } cases[] = {
        {"plain", nullptr, Above::Nothing, "1"},
        {"transmissive", "NonRefractiveDiracTransmissionModel", Above::Nothing, "2"},
        {"with sheen", "CharlieSheenModel", Above::Nothing, "3"},
        {"below a clear coat", nullptr, Above::ClearCoat, "1"},
        {"below a layer", "NonRefractiveDiracTransmissionModel", Above::Layer, "2"},
    };
    for (const auto& [name, otherModel, above, version] : cases)
        for (const bool preservesEnergy : {false, true}) {
            SCOPED_TRACE(std::string(name) + (preservesEnergy ? ", energy-preserving" : ""));
            ZelFileBuilder builder;
            addMaterial(builder, preservesEnergy, otherModel, above);
            OpenedFile file(builder);
            ZelRepresentationHandle* representation = firstRepresentation(file);

            const char* wanted = preservesEnergy ? "ZelSvbrdfGGX" : "ZelEPSvbrdfGGX";
            // Version 3 covers versions 1 and 2 as well, so one entry serves all rows.
            const VersionedCompatibilityProfile drawn{wanted, 3};
            // Both are offered in every case; a coating that the material doesn't have does no
            // harm.
            const VersionedCompatibilityProfile coatings[] = {{"CCRefract", 1}, {"ZelSvbsdfGGXDirac", 1}};
            // Has to exist before the decoder is created, so that a failed assertion can print the
            // reason.
            CapturedLog log;
            int flags = kAllConversions;
            ASSERT_TRUE(zelCheckRepresentationCompatibilityAfterConversions(representation, &drawn, 1,
                                                                            coatings, 2, flags));
            // All conversions are allowed, yet only the one needed comes back: an
            // energy-preserving material turns 0x3031 into 0x0020.
            EXPECT_EQ(flags, preservesEnergy ? kToGgx : kToEpGgx);
            const Decoder decoder(TextureDecoder::create(representation, "sRGB,E", 0, flags));
            ASSERT_TRUE(decoder) << testing::PrintToString(log.take());
            EXPECT_EQ(getProfile(*decoder), std::string(wanted).append(" ").append(version));

            // The other way there is nothing to do.
            const Decoder stored(TextureDecoder::create(representation, "sRGB,E", 0, 0));
            // Asks for the kind of GGX that the material already has. Such a flag must change
            // nothing, so the textures are compared with those of a decoder made without
            // conversions.
            const Decoder unchanged(
                TextureDecoder::create(representation, "sRGB,E", 0, preservesEnergy ? kToEpGgx : kToGgx));
            ASSERT_TRUE(stored && unchanged);
            EXPECT_EQ(readTextures(*unchanged), readTextures(*stored));
        }
}

TEST(Conversions, CoatsGetSimplerUntilTheRendererDrawsThem)
{
    // The stored coat bends light. One step, 0x1000, stops that; the simple form needs 0x2000 on
    // top, and 0x1000 | 0x2000 = 0x3000.
    const struct
    {
        Above above;
        const char* coating;
        int flags;
    } cases[] = {
        {Above::ClearCoat, "CCNoRefract", 0x1000},
        {Above::ClearCoat, "CCSimpleNoRefract", 0x3000},
        {Above::Layer, "ZelSvbsdfGGXDiracNoRefract", 0x1000},
        {Above::Layer, "ZelSvbsdfGGXDiracSimpleNoRefract", 0x3000},
    };
    for (const auto& [above, coating, expectedFlags] : cases)
        for (const bool preservesEnergy : {false, true}) {
            SCOPED_TRACE(std::string(coating) + (preservesEnergy ? ", energy-preserving" : ""));
            ZelFileBuilder builder;
            addMaterial(builder, preservesEnergy, nullptr, above);
            OpenedFile file(builder);
            ZelRepresentationHandle* representation = firstRepresentation(file);
            // The base is drawn as stored, so a needless conversion of it would show up as an
            // extra bit beside expectedFlags.
            const VersionedCompatibilityProfile drawn{preservesEnergy ? "ZelEPSvbrdfGGX" : "ZelSvbrdfGGX", 3};
            const VersionedCompatibilityProfile drawnCoating{coating, 1};
            int flags = kAllConversions;
            ASSERT_TRUE(zelCheckRepresentationCompatibilityAfterConversions(representation, &drawn, 1,
                                                                            &drawnCoating, 1, flags));
            EXPECT_EQ(flags, expectedFlags);
            CapturedLog log;
            const Decoder decoder(TextureDecoder::create(representation, "sRGB,E", 0, flags));
            ASSERT_TRUE(decoder) << testing::PrintToString(log.take());
            EXPECT_EQ(getProfile(*decoder), std::string(drawn.sCompatibilityProfile) + " 1");
            char profile[64] = "";
            int version = 0;
            // A clear coat is a property of the decoder itself, while the coat in a layering
            // operator is layer 0 and has a decoder of its own.
            if (above == Above::ClearCoat) {
                decoder->getClearCoatCompatibilityProfile(profile, sizeof profile, version);
            } else {
                const Decoder coat(decoder->createLayerDecoder(0));
                ASSERT_TRUE(coat);
                coat->getRepresentationCompatibilityProfile(profile, sizeof profile, version);
            }
            EXPECT_STREQ(profile, coating);
        }
}

} // namespace
} // namespace zel::interface
