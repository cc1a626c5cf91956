/*
 * Checks how a renderer learns whether it can draw a stored material: the profile and version of a
 * representation, whether a list of drawn profiles covers it as stored or after conversions, and
 * which of several representations needs the least conversion. The fixture writes five
 * representations into one file, and the first three tests fetch them by number. The last test
 * builds a file of its own for each case. Expectations are kept in tables, and refused arguments
 * are mostly recognized by the exact message in the log.
 */
#include <gtest/gtest.h>

#include "container/material_node.h"
#include "interface/handles.h"
#include "support/captured_log.h"
#include "support/opened_file.h"
#include "support/stored_representations.h"

#include <zel/decoding/compatibility.h>

namespace zel::interface {
namespace {

using namespace test;
using Profiles = std::vector<VersionedCompatibilityProfile>;

// Bits that are combined with a bitwise or. The last constant is the union of the five before it,
// 0x0001 + 0x0010 + 0x0020 + 0x1000 + 0x2000 = 0x3031, and has to grow with them.
constexpr int kCarPaintToGgx = 0x0001, kToEpGgx = 0x0010, kToGgx = 0x0020, kToThinCoat = 0x1000,
              kToSimpleCoat = 0x2000, kAllConversions = 0x3031;

// The names given here come back in the path that get() puts together and in the material path of
// the last test, so they have to change together.
GroupBuilder addRepresentations(const ZelFileBuilder& builder)
{
    return builder.group("@Materials/M", "Material").group("@Representations", "Enumeration<Representation>");
}

/// The representations of one material, by their numbers: plain GGX; GGX with sheen, which is version 3; car
/// paint below a refracting coat; a layer over Ward; and a class without any profile.
class Compatibility : public testing::Test
{
protected:
    static const ZelFileBuilder& fill(const ZelFileBuilder& builder)
    {
        const auto representations = addRepresentations(builder);
        addSvbrdf(representations, "0");
        addRepresentation(addSvbrdf(representations, "1").group("@Operands"), "2", "CharlieSheenModel");
        addSvbrdf(addClearCoat(representations, "2", "CarPaint2", true), "@Input", kWard);
        const auto layers =
            addOperands(addRepresentation(representations, "3", "LayeringOperator", "TransmissiveLayered"));
        // Layer 0 is the coat and the last layer is the base: the check looks for the Ward layer
        // among the base profiles and for this one among the coatings.
        addSvbsdf(layers, "0", "RefractiveDiracTransmissionModel");
        addSvbrdf(layers, "1", kWard);
        addRepresentation(representations, "4", "Carpaint");
        return builder;
    }

    ZelRepresentationHandle* get(int number)
    {
        const std::string path = "@Materials/M/@Representations/" + std::to_string(number);
        return handleOn<ZelRepresentationHandle>(&file.get<container::ZelRepresentationNode>(path));
    }

    // Must stay ahead of file. Members are initialized in the order of their declaration, and the
    // initializer of file runs fill() on this builder, which hands it back for opening.
    ZelFileBuilder builder;
    OpenedFile file{fill(builder)};
};
// The values are the group names that fill() writes, so Layers is 3 and get() turns it into the
// path that ends in "3".
enum { Ggx, GgxWithSheen, CoatedCarPaint, Layers, OldCarPaint };

TEST_F(Compatibility, ProfilesAreNamed)
{
    const struct
    {
        int representation;
        const char* profile;
        int version;
        const char* clearCoat;
    } cases[] = {
        {Ggx, "ZelSvbrdfGGX", 1, nullptr},
        {GgxWithSheen, "ZelSvbrdfGGX", 3, nullptr},
        {CoatedCarPaint, "ZelCarPaint2", 1, "CCRefract"},
        {Layers, "ZelLayering", 1, nullptr},
        {OldCarPaint, nullptr, -1, nullptr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.representation);
        char profile[32] = "", clearCoat[32] = "";
        // Starting values that no profile has. Where there is no profile they must still be there
        // after the call, which then returns false.
        int version = -1, clearCoatVersion = -1;
        bool hasClearCoat = false;
        auto* representation = get(c.representation);
        EXPECT_EQ(
            zelGetRepresentationCompatibilityProfile(representation, profile, 32, version, hasClearCoat),
            c.profile != nullptr);
        EXPECT_STREQ(profile, c.profile ? c.profile : "");
        EXPECT_EQ(version, c.version);
        EXPECT_EQ(hasClearCoat, c.clearCoat != nullptr);
        EXPECT_EQ(zelGetClearCoatCompatibilityProfile(representation, clearCoat, 32, clearCoatVersion),
                  c.clearCoat != nullptr);
        EXPECT_STREQ(clearCoat, c.clearCoat ? c.clearCoat : "");
        EXPECT_EQ(clearCoatVersion, c.clearCoat ? 1 : -1);
    }
    int version = -1;
    bool hasClearCoat = false;
    EXPECT_TRUE(zelGetRepresentationCompatibilityProfile(get(Ggx), nullptr, 0, version, hasClearCoat));
    EXPECT_EQ(version, 1);
    EXPECT_FALSE(zelGetRepresentationCompatibilityProfile(nullptr, nullptr, 0, version, hasClearCoat));
    CapturedLog log;
    // "ZelSvbrdfGGX" has 12 characters and needs a 13th byte for the terminator, so this is the
    // largest size that must be refused.
    char small[12];
    EXPECT_FALSE(zelGetRepresentationCompatibilityProfile(get(Ggx), small, 12, version, hasClearCoat));
    EXPECT_EQ(log.take(), std::vector<std::string>{
                              "error: zel::decoding::v1_9::zelGetRepresentationCompatibilityProfile(): "
                              "Insufficient output string buffer size"});
}

TEST_F(Compatibility, ARendererMustDrawTheBaseInItsVersionAndTheCoating)
{
    // Conversions can add up: the row with the simpler coat needs car paint turned into GGX, the
    // refracting coat made thin and then simple, 0x0001 | 0x1000 | 0x2000 = 0x3001. A version that
    // is too low can't be cured that way, so sheen, which needs 3, gives -1 when only 1 is drawn.
    const struct
    {
        const char* name;
        int representation;
        Profiles baseLayers, coatings;
        bool asItIs;
        int afterConversions; ///< the conversions that it needs; -1 when none help
    } cases[] = {
        {"nothing drawn", Ggx, {}, {}, false, -1},
        {"plain", Ggx, {{"ZelSvbrdfGGX", 1}}, {}, true, 0},
        {"too low a version", GgxWithSheen, {{"ZelSvbrdfGGX", 1}}, {}, false, -1},
        {"a higher version", Ggx, {{"ZelSvbrdfGGX", 1}, {"ZelSvbrdfGGX", 3}}, {}, true, 0},
        {"another profile", GgxWithSheen, {{"ZelEPSvbrdfGGX", 3}}, {}, false, kToEpGgx},
        // To draw one more profile must not take anything away.
        {"another profile, and too low a version",
         GgxWithSheen,
         {{"ZelSvbrdfGGX", 1}, {"ZelEPSvbrdfGGX", 3}},
         {},
         false,
         kToEpGgx},
        {"a coat not drawn", CoatedCarPaint, {{"ZelCarPaint2", 1}}, {}, false, -1},
        {"a coat drawn", CoatedCarPaint, {{"ZelCarPaint2", 1}}, {{"CCRefract", 1}}, true, 0},
        {"a simpler coat drawn",
         CoatedCarPaint,
         {{"ZelSvbrdfGGX", 1}},
         {{"CCSimpleNoRefract", 1}},
         false,
         kCarPaintToGgx | kToThinCoat | kToSimpleCoat},
        {"layers by their own names", Layers, {{"ZelSvbrdfWard", 1}}, {{"ZelSvbsdfGGXDirac", 1}}, true, 0},
        {"layers by one name", Layers, {{"ZelLayering", 1}}, {{"ZelLayering", 1}}, false, -1},
        {"no profile", OldCarPaint, {{"ZelCarPaint2", 1}}, {}, false, -1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto numBaseLayers = static_cast<int>(c.baseLayers.size());
        const auto numCoatings = static_cast<int>(c.coatings.size());
        EXPECT_EQ(zelCheckRepresentationCompatibility(get(c.representation), c.baseLayers.data(),
                                                      numBaseLayers, c.coatings.data(), numCoatings),
                  c.asItIs);
        // The flags go in as the conversions allowed and come out as those needed. The row
        // "another profile" turns 0x3031 into 0x0010. With 0 allowed, only a representation that
        // can be drawn as stored passes.
        for (const int allowed : {kAllConversions, 0}) {
            int flags = allowed;
            const bool isDrawn = c.afterConversions == 0 || (c.afterConversions > 0 && allowed != 0);
            EXPECT_EQ(zelCheckRepresentationCompatibilityAfterConversions(
                          get(c.representation), c.baseLayers.data(), numBaseLayers, c.coatings.data(),
                          numCoatings, flags),
                      isDrawn);
            // A failed check leaves the flags as they went in.
            EXPECT_EQ(flags, isDrawn ? c.afterConversions : allowed);
        }
    }
}

TEST_F(Compatibility, TheFirstWrongArgumentIsReported)
{
    // lowerCase has a bad version besides its bad name, which shows that the name is checked
    // first. coat is accepted as a coating but not as a base layer, while the name in noVersion is
    // accepted in both lists.
    const VersionedCompatibilityProfile good{"ZelSvbrdfGGX", 1}, lowerCase{"zelsvbrdfggx", 0},
        noWord{nullptr, 1}, noVersion{"ZelSvbrdfGGX", 0}, coat{"CCNoRefract", 1}, noCoat{"CCZelSvbrdfGGX", 1};
    // Many rows hold more than one mistake to pin down the order: the base array and its count,
    // the coating array and its count, then the base entries one by one, then the coating entries.
    // In the fifth row base entry 1 and coating entry 0 are both wrong, and the base entry is
    // reported.
    const struct
    {
        const char* name;
        Profiles baseLayers, coatings;
        int numBaseLayers, numCoatings;
    } cases[] = {
        {"arrBaseLayerProfiles", {}, {}, 1, -1},
        {"iNumBaseLayerProfiles", {}, {}, -1, -1},
        {"arrCoatingProfiles", {lowerCase}, {}, 1, 1},
        {"iNumCoatingProfiles", {lowerCase}, {}, 1, -1},
        {"arrBaseLayerProfiles[1].sCompatibilityProfile", {good, lowerCase}, {noCoat}, 2, 1},
        {"arrBaseLayerProfiles[0].sCompatibilityProfile", {noWord}, {}, 1, 0},
        {"arrBaseLayerProfiles[0].sCompatibilityProfile", {coat}, {}, 1, 0},
        {"arrBaseLayerProfiles[0].iVersion", {noVersion, lowerCase}, {}, 2, 0},
        {"arrCoatingProfiles[1].sCompatibilityProfile", {good}, {coat, noCoat}, 1, 2},
        {"arrCoatingProfiles[0].iVersion", {good}, {noVersion}, 1, 1},
    };
    CapturedLog log;
    for (const auto& c : cases) {
        // Empty lists are turned into null explicitly, because data() of an empty vector may or
        // may not be null.
        EXPECT_FALSE(zelCheckRepresentationCompatibility(
            get(Ggx), c.baseLayers.empty() ? nullptr : c.baseLayers.data(), c.numBaseLayers,
            c.coatings.empty() ? nullptr : c.coatings.data(), c.numCoatings));
        EXPECT_EQ(log.take(), std::vector<std::string>{
                                  "error: zel::decoding::v1_9::zelCheckRepresentationCompatibility(): "
                                  "Invalid value for " +
                                  std::string(c.name)});
    }
    // The handle is checked before everything else, as both counts are wrong here too.
    EXPECT_FALSE(zelCheckRepresentationCompatibility(nullptr, nullptr, -1, nullptr, -1));
    EXPECT_EQ(log.take().at(0), "error: zel::decoding::v1_9::zelCheckRepresentationCompatibility(): "
                                "Invalid value for hZelRepresentation");
}

TEST(BestCompatibleRepresentation, TakesTheLeastConversionAndNeedsADecoder)
{
    using Build = void (*)(const GroupBuilder& place, const std::string& number);
    constexpr Build kPlainGgx = [](auto& place, auto& number) { addSvbrdf(place, number); };
    constexpr Build kEnergyPreserving = [](auto& place, auto& number) {
        addEnergyPreservingSvbrdf(place, number);
    };
    // This coat already doesn't bend light, so kToSimpleCoat alone is enough to reach
    // CCSimpleNoRefract.
    constexpr Build kThinlyCoated = [](auto& place, auto& number) {
        addSvbrdf(addClearCoat(place, number, "SVBRDF", false), "@Input");
    };
    constexpr Build kWithoutDecoder = [](auto& place, auto& number) {
        addSvbsdf(place, number, "GGXTransmissionModel"); // never alone
    };
    const struct
    {
        const char* name;
        std::vector<Build> representations;
        Profiles baseLayers, coatings;
        // The index of the expected representation, or -1 for none. The cost isn't the numeric
        // value of the flags: kToSimpleCoat, 0x2000, is preferred to kToGgx, 0x0020. At equal cost
        // the earlier representation is taken.
        int best, flags;
    } cases[] = {
        {"none needed", {kEnergyPreserving, kPlainGgx}, {{"ZelSvbrdfGGX", 1}}, {}, 1, 0},
        {"the cheaper one",
         {kEnergyPreserving, kThinlyCoated},
         {{"ZelSvbrdfGGX", 1}},
         {{"CCSimpleNoRefract", 1}},
         1,
         kToSimpleCoat},
        {"the earlier one", {kEnergyPreserving, kEnergyPreserving}, {{"ZelSvbrdfGGX", 1}}, {}, 0, kToGgx},
        {"without a decoder", {kWithoutDecoder, kEnergyPreserving}, {{"ZelSvbsdfGGX", 1}}, {}, -1, 7},
        {"none drawn", {kPlainGgx}, {{"ZelBtf", 1}}, {}, -1, 7},
        {"refused arguments", {kPlainGgx}, {{"ZelBtf", 0}}, {}, -1, 7},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        ZelFileBuilder builder;
        const auto representations = addRepresentations(builder);
        for (size_t i = 0; i < c.representations.size(); ++i)
            c.representations[i](representations, std::to_string(i));
        OpenedFile file(builder);
        // Not a result that a row expects from a successful search, so finding it again shows that
        // the flags were left alone.
        int flags = 7;
        auto* best = nodeOf(zelGetBestCompatibleRepresentation(
            handleOn<ZelMaterialHandle>(&file.get<container::ZelMaterialNode>("@Materials/M")),
            c.baseLayers.data(), static_cast<int>(c.baseLayers.size()), c.coatings.data(),
            static_cast<int>(c.coatings.size()), flags));
        EXPECT_EQ(best ? best->name() : "-1", std::to_string(c.best));
        EXPECT_EQ(flags, c.flags);
    }
}

} // namespace
} // namespace zel::interface
