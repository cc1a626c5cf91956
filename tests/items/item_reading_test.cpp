/*
 * Reads stored representations into item trees and checks what is kept, dropped or refused. A test
 * usually builds a material, reads one of its representations with readItem() and compares the
 * text from describe(), in which a lost or unusable part shows up as a question mark. The last
 * tests build files that are small on disk but would unfold into enormous trees or textures, and
 * expect reading to throw instead.
 */
#include "items/item_reading.h"

#include <gtest/gtest.h>

#include "items/described_items.h"
#include "support/captured_log.h"
#include "support/material_builder.h"
#include "support/opened_file.h"

namespace zel::items {
namespace {

using test::MaterialBuilder;
using test::OpenedFile;
using test::ZelFileBuilder;

// The opened file ends with this function, so whatever the tests check is an item that has
// outlived its file. The default path is the first representation of the default material.
std::unique_ptr<ZelRepresentationItem>
readItem(const ZelFileBuilder& builder, const std::string& path = "@Materials/Fabric/@Representations/0")
{
    OpenedFile file(builder);
    return readRepresentationItem(file.get<container::ZelRepresentationNode>(path));
}

TEST(ItemReading, EachClassKeepsWhatItsModelUses)
{
    for (const StoredRepresentation& test : listStoredRepresentations()) {
        ZelFileBuilder file;
        test.addTo(file);
        // The capture has to begin before the item is read, or the messages from reading would be
        // missed.
        test::CapturedLog log;
        EXPECT_EQ(describe(*readItem(file)), test.expected) << test.name;
        // The comparison on the right yields 0 or 1, so it serves as the expected number of
        // messages: one for the named case, none for the others. The string_view makes it compare
        // characters.
        EXPECT_EQ(log.take().size(), test.name == std::string_view("a tint of another shape is none"))
            << test.name;
    }
}

TEST(ItemReading, LayersElsewhereAreNamedAndLostOnesKeepTheirPlace)
{
    // Operand 0 links into another material and is described with that material's name. Operand 1
    // links to a material that isn't there; it becomes "[?]" and still takes the second place, so
    // the positions of layers don't shift.
    ZelFileBuilder file;
    MaterialBuilder(file, "Coat").addRepresentation("Volumetric", "Volumetric", {1, 8, 0});
    const auto layered = MaterialBuilder(file).addRepresentation("Layered", "SVBRDF");
    addOperand(layered, "0", "Lookup<Representation>")
        .link("LookupDestination", "/@Materials/Coat/@Representations/0");
    addOperand(layered, "1", "Lookup<Representation>").link("LookupDestination", "/@Materials/Gone");
    const auto item = readItem(file);
    EXPECT_EQ(describe(*item), "Layered [Volumetric target=Coat] [?]");
    // The version is the one stored with the representation in Coat, not that of the layered one
    // that links to it.
    EXPECT_EQ(item->children()[0]->version, (container::Version{1, 8, 0}));
}

TEST(ItemReading, CompensationKeepsOnlyAnAmountOfItsOwn)
{
    // The compensation is operand 1 of the sum. Operand 0 is the model it belongs to by default,
    // and operand 2 another model that never gets an amount.
    constexpr char kModelBeside[] = "/@Materials/Fabric/@Representations/0/@Operands/0";
    constexpr char kOtherModel[] = "/@Materials/Fabric/@Representations/0/@Operands/2";
    // An amount is kept only if it differs from that of the model compensated. "half" beside
    // "half" is dropped, but with a link to operand 2, which has no amount, it is kept. A missing
    // amount counts as one: "one" beside nothing is dropped, "half" beside nothing is kept.
    const struct
    {
        const char *ofModel, *ofCompensation, *link;
        bool isKept;
    } cases[] = {
        {"half", "half", "", false},         {"half", "one", "", true}, {"half", "half", kModelBeside, false},
        {"half", "half", kOtherModel, true}, {"", "one", "", false},    {"", "half", "", true},
    };
    for (const auto& [ofModel, ofCompensation, link, isKept] : cases) {
        ZelFileBuilder file;
        MaterialBuilder material(file);
        const auto sum = material.addRepresentation("SummationOperator", "EnergyPreservingSVBRDF");
        const auto resources = material.group().group("@Resources", "ResourceCollection");
        resources.group("half", "Uniform").set("Data", {0.5f});
        resources.group("one", "Uniform").set("Data", {1.0f});
        // An empty location writes no amount at all, which is a case of its own and not an amount
        // of zero.
        const auto setAmount = [](const GroupBuilder& model, const std::string& location) {
            if (!location.empty())
                model.group("@Resources", "Collection<ResourceOperator>")
                    .group("SpecularAmount", "ResourceLookupOperator")
                    .list("ResourceLocations", {location});
        };
        setAmount(addOperand(sum, "0", "GGXSpecularModel"), ofModel);
        const auto compensation = addOperand(sum, "1", "SpecularCompensationModel");
        setAmount(compensation, ofCompensation);
        addOperand(sum, "2", "GGXSpecularModel");
        // An empty string in the table stands for no link, so the attribute is left out.
        if (*link)
            compensation.link("SpecularModel", link);

        const auto item = readItem(file);
        const ZelRepresentationItem& read = *item->children()[1];
        const auto name = testing::Message() << ofModel << ", " << ofCompensation << ", " << link;
        EXPECT_EQ(read.getKeyedChild(RepresentationParameter::SpecularAmount) != nullptr, isKept) << name;
        // This compares addresses, not characters. It works because the table holds the pointer to
        // kOtherModel itself.
        EXPECT_EQ(read.parameters.contains("NonDefaultSpecularModel"), link == kOtherModel) << name;
        EXPECT_EQ(getStringParameterOr(read, "Variant"), L"Dassault2019");
    }
}

TEST(ItemReading, FlakesMustHaveEveryImageThatTheirTableNames)
{
    // Table entries count the locations from 0. With two images, 1 is the last valid entry, so {1,
    // 2} is refused, while the negative -2 names no image and stays in the table. In the third
    // case entry 0 leads to "gone", for which there is no resource. Refused flakes are described
    // without their table.
    const struct
    {
        std::vector<std::string> locations;
        std::vector<int32_t> table;
        const char* expected;
    } cases[] = {
        {{"a", "b"},
         {1, -2},
         "Flakes Btf Color:1,2 MaxThetaF=2 MaxThetaI=1 "
         "NumThetaF=0 NumThetaI=0 PatchesLookupTable=1,-2 Type=ThetaFI"},
        {{"a", "b"}, {1, 2}, "?FlakesBtf Color:1,2 NumThetaF=0 NumThetaI=0 Type=ThetaFI"},
        {{"gone", "a", "b"}, {0, 1}, "?FlakesBtf Color:1,2 NumThetaF=0 NumThetaI=0 Type=ThetaFI"},
    };
    for (const auto& [locations, table, expected] : cases) {
        ZelFileBuilder file;
        MaterialBuilder material(file);
        const auto flakes = material.addRepresentation("FlakesBtf", "CarPaint2");
        const auto resources = material.group().group("@Resources", "ResourceCollection");
        // The single texels 1 and 2 tell the images apart; they appear as "Color:1,2" in the
        // description.
        resources.group("a", "Image").set("Data", {1.0f}, {1, 1, 1});
        resources.group("b", "Image").set("Data", {2.0f}, {1, 1, 1});
        flakes.group("@Resources", "Collection<ResourceOperator>")
            .group("Data", "ResourceLookupOperator")
            .list("ResourceLocations", locations);
        // The table is stored as two-dimensional, with one row.
        flakes.set("PatchesLookupTable", table, {1, table.size()});
        EXPECT_EQ(describe(*readItem(file)), expected) << join(locations) << ": " << join(table);
    }
}

TEST(ItemReading, OnlyAWholeRepresentationHasAClassAPlaceAndADescription)
{
    // Two representations are added, so that the index of the second, 1, can't be confused with a
    // default of 0. The model inside it is only a part: its index is -1, and its class and
    // description are empty.
    ZelFileBuilder file;
    MaterialBuilder material(file);
    material.addSvbrdf();
    const auto svbrdf = material.addSvbrdf();
    svbrdf.representation.set("RepresentationDescription", "Worn");
    const auto item = readItem(file, "@Materials/Fabric/@Representations/1");
    EXPECT_EQ(item->representationClass, RepresentationClass::Svbrdf);
    EXPECT_EQ(item->nodeIndex, 1);
    EXPECT_EQ(item->description, L"Worn");
    const ZelRepresentationItem& model = *item->children()[0];
    EXPECT_TRUE(model.representationClass.empty());
    EXPECT_EQ(model.nodeIndex, -1);
    EXPECT_EQ(model.description, L"");
}

/// Both operands of a sum have the same operands again: a hundred groups, and 2^40 paths to them.
TEST(ItemReading, LinksThatMultiplyAreRefused)
{
    ZelFileBuilder file;
    // sums[i] is the sum at depth i. The loop gives it two operands and goes on with the first.
    std::vector<GroupBuilder> sums{MaterialBuilder(file).addRepresentation("SummationOperator", "SVBRDF")};
    for (int i = 0; i < 40; ++i) {
        sums.push_back(addOperand(sums[i], "0", "SummationOperator").set("Version", {1, 0, 0}));
        const auto operands = sums.back().group("@Operands", "Enumeration<Representation>");
        // The second operand has no group of its own for operands but a hard link to that of the
        // first. Each level thus doubles the paths and adds only a few groups to the file.
        addOperand(sums[i], "1", "SummationOperator")
            .set("Version", {1, 0, 0})
            .hardLink("@Operands", operands);
    }
    // Caught by hand and not with EXPECT_THROW, because the message matters too: a different
    // runtime_error, such as one for a bad file, must not pass.
    try {
        readItem(file);
        ADD_FAILURE() << "2^40 items can't be";
    } catch (const std::runtime_error& error) {
        EXPECT_STREQ(error.what(), "A representation has too many parts.");
    }
}

TEST(ItemReading, SmallFilesDontAskForHugeProducts)
{
    struct Size
    {
        hsize_t width, height;
    };
    // The first case stores 2048 * 2048 * 3 = 12,582,912 bytes once but multiplies them a thousand
    // times. In the second no texture has more than 98,304 bytes, yet the largest width and height
    // together make 32768 * 8192, about 268 million texels.
    const struct
    {
        const char* name;
        std::vector<Size> textures;
        int numOperands; ///< that take turns with the textures
    } cases[] = {
        {"one texture, a thousand times", {{2048, 2048}}, 1000},
        {"each twice as long as those before", {{8192, 1}, {1, 4096}, {16384, 1}, {1, 8192}, {32768, 1}}, 5},
    };
    for (const auto& [name, textures, numOperands] : cases) {
        ZelFileBuilder builder;
        const auto material = builder.group("@Materials", "Collection<Material>").group("M", "Material");
        const auto operands = material.group("@Representations", "Enumeration<Representation>")
                                  .group("0", "GGXSpecularModel")
                                  .group("@Resources", "Collection<ResourceOperator>")
                                  .group("Color", "ArithmeticResourceOperator")
                                  .set("Operation", "mul")
                                  .group("Operands", "Enumeration<ResourceOperator>");
        // With one texture all thousand operands name "0"; with five, each operand gets its own.
        for (int i = 0; i < numOperands; ++i)
            operands.group(std::to_string(i), "ResourceLookupOperator")
                .list("ResourceLocations", {std::to_string(i % textures.size())});
        for (size_t i = 0; i < textures.size(); ++i) {
            const auto [width, height] = textures[i];
            // The shape is height first, then width, then three channels. The bytes are zeros, as
            // only the sizes count.
            material.group("@Resources", "ResourceCollection")
                .group(std::to_string(i), "Image")
                .set("Data", std::vector<uint8_t>(width * height * 3), {height, width, 3});
        }
        OpenedFile file(builder);
        const auto& node = file.get<container::ZelRepresentationNode>("@Materials/M/@Representations/0");
        EXPECT_THROW(readRepresentationItem(node), std::runtime_error) << name;
    }
}

} // namespace
} // namespace zel::items
