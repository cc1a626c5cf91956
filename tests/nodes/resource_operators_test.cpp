/*
 * Checks what can be asked of resource operators, which form trees of lookups and arithmetic:
 * their size, variation, spectra, selected resource, parameter and hash. Each test adds groups to
 * the one representation that the fixture prepares, then opens the built content as a file and
 * asks the nodes it fetches by path, so building comes before opening throughout. Two tests also
 * go on to change operators through the nodes, one in a writable file and one in a read-only file.
 */
#include "nodes/resource_operators.h"

#include <set>

#include <gtest/gtest.h>

#include "nodes/resource_expression.h"
#include "support/opened_file.h"

namespace zel::nodes {
namespace {

using container::ZelBaseNode;
using test::GroupBuilder;
using test::OpenedFile;
using test::ZelFileBuilder;
using Locations = std::vector<std::string>;
using Parameter = RepresentationParameter;

/// A file of one material. Its resources are textures by their names: "wide" has 4x1 texels on 20x1 mm,
/// "high" 2x3 on 10x30 mm; "plain" has neither size.
class ResourceOperators : public testing::Test
{
protected:
    // The member initialisers below have run before this body starts, so the resources group
    // already hangs in the material.
    ResourceOperators()
    {
        // Extents run rows, columns, channels: {1, 4, 1} is 4 texels wide and 1 high.
        resources.group("wide", "Data")
            .set("Data", std::vector<float>(4), {1, 4, 1})
            .set("WidthMM", 20.0f)
            .set("HeightMM", 1.0f);
        // Higher than "wide" but narrower, in texels and in millimetres, so a lookup of both shows
        // whether the maximum is taken for each side on its own.
        resources.group("high", "Data")
            .set("Data", std::vector<float>(6), {3, 2, 1})
            .set("WidthMM", 10.0f)
            .set("HeightMM", 30.0f);
        resources.group("plain", "Data");
        resources.group("spectrum", "Spectrum").set("Data", {1.0f}).set("Wavelengths", {400.0f});
    }

    // Without locations the list is not written at all, rather than written empty.
    static GroupBuilder addLookup(const GroupBuilder& parent, const std::string& name,
                                  const Locations& locations)
    {
        const auto lookup = parent.group(name, "ResourceLookupOperator");
        return locations.empty() ? lookup : lookup.list("ResourceLocations", locations);
    }
    // Returns the group "Operands", not the operator, so that the result can be the parent of the
    // next lookup or operator. Operands are named "0", "1" and so on by the callers.
    static GroupBuilder addOperator(const GroupBuilder& parent, const std::string& name,
                                    std::string_view operation)
    {
        return parent.group(name, "ArithmeticResourceOperator")
            .set("Operation", operation)
            .group("Operands", "Enumeration<ResourceOperator>");
    }

    // The order of these members matters: each is made from the ones above it, and they are
    // initialised in the order of their declaration.
    ZelFileBuilder builder;
    GroupBuilder material = builder.group("@Materials", "Collection<Material>").group("M", "Material");
    GroupBuilder resources = material.group("@Resources", "ResourceCollection");
    GroupBuilder representation =
        material.group("@Representations", "Enumeration<Representation>").group("0", "GGXSpecularModel");
    GroupBuilder parameters = representation.group("@Resources", "Collection<ResourceOperator>");
};

// No size gives "none" while a known size of zero gives "0x0"; the cases below tell the two apart.
std::string describe(const std::optional<PixelSize>& size)
{
    return size ? std::to_string(size->width) + "x" + std::to_string(size->height) : "none";
}
// Rounds to whole millimetres, since to_string would print a float of 20 as "20.000000".
std::string describe(const std::optional<SizeMM>& size)
{
    return size ? std::to_string(std::lround(size->width)) + "x" + std::to_string(std::lround(size->height))
                : "none";
}

// Ends with a slash so that the name of an operator can be appended. It also serves as the path of
// the collection itself.
constexpr char kParameters[] = "@Materials/M/@Representations/0/@Resources/";

TEST_F(ResourceOperators, DescribeTheDataBehindThem)
{
    // NaN equals nothing, so the second turn takes the name "NaN". The height is valid in both,
    // which shows that one unusable side is enough to make the whole size unknown.
    for (const float size : {INFINITY, NAN})
        resources.group(size == INFINITY ? "infinite" : "NaN", "Data")
            .set("WidthMM", size)
            .set("HeightMM", 1.0f);
    addLookup(parameters, "no numbers", {"infinite", "NaN"});
    addLookup(parameters, "one", {"wide"});
    // The location "missing" names no resource and must not spoil the answer of the other two: 4x1
    // and 2x3 give 4x3.
    addLookup(parameters, "larger of each", {"wide", "high", "missing"});
    addLookup(parameters, "empty", {});
    addLookup(parameters, "dead", {"missing"});
    addLookup(parameters, "spectra", {"spectrum"});
    addLookup(parameters, "mixed", {"spectrum", "wide"});
    addOperator(parameters, "no operands", "add");
    // A tree of two levels: operand "0" is a lookup, operand "1" another operator with a lookup of
    // its own. The size must be gathered from both depths.
    const auto sum = addOperator(parameters, "sum", "add");
    addLookup(sum, "0", {"high"});
    addLookup(addOperator(sum, "1", "mul"), "0", {"wide"});
    // Has an operand "1" but no "0". The operator then has no size, and is not taken for one
    // without operands, which gives "0x0".
    addLookup(addOperator(parameters, "gap", "add"), "1", {"wide"});
    parameters.group("chunks", "ChunkLookupOperator").list("ResourceLocations", {"missing", "high"});
    parameters.group("no chunks", "ChunkLookupOperator");
    OpenedFile file(builder);

    // What is expected of each operator. Note "dead" against "empty": a lookup whose locations all
    // lead nowhere counts as spectral, one without locations does not. One resource that isn't
    // spectral, as in "mixed", makes the whole lookup not spectral.
    const struct
    {
        const char *name, *pixels, *millimetres;
        bool isVarying, isSpectral, canConvert;
    } cases[] = {
        {"no numbers", "none", "none", false, false, true},
        {"one", "4x1", "20x1", true, false, true},
        {"larger of each", "4x3", "20x30", true, false, true},
        {"empty", "none", "none", false, false, true},
        {"dead", "none", "none", false, true, true},
        {"spectra", "1x1", "0x0", false, true, true},
        {"mixed", "4x1", "20x1", true, false, true},
        {"no operands", "0x0", "0x0", false, false, false},
        {"sum", "4x3", "20x30", true, false, true},
        {"gap", "none", "none", false, false, false},
        {"chunks", "2x3", "10x30", true, false, true},
        {"no chunks", "none", "none", false, false, false},
    };
    // The fourth name is not isSpectral, because that would hide the function of this name called
    // in the loop.
    for (const auto& [name, pixels, millimetres, isVarying, spectral, canConvert] : cases) {
        const auto& source = file.get<ZelResourceOperatorNode>(std::string(kParameters) + name);
        EXPECT_EQ(describe(getSizePixel(source)), pixels) << name;
        EXPECT_EQ(describe(getSizeMM(source)), millimetres) << name;
        EXPECT_EQ(isSpatiallyVarying(source), isVarying) << name;
        EXPECT_EQ(isSpectral(source), spectral) << name;
        EXPECT_EQ(canConvertToSpectra(source, true), canConvert) << name;
    }
}

// The only resource looked up has no size of its own, so both sizes can come only from the
// metadata of the representation.
TEST_F(ResourceOperators, TakeUnknownSizesFromTheMetadata)
{
    addLookup(parameters, "Color", {"plain"});
    // 65536 squared is 0 in 32 bits.
    representation.group("@MetaData", "RepresentationInfo")
        .set("WidthPixel", 65536)
        .set("HeightPixel", 65536)
        .set("WidthMM", 5.0f)
        .set("HeightMM", 6.0f);
    OpenedFile file(builder);
    const auto& lookup = file.get<ZelResourceOperatorNode>(std::string(kParameters) + "Color");
    EXPECT_EQ(describe(getSizePixel(lookup)), "65536x65536");
    EXPECT_EQ(describe(getSizeMM(lookup)), "5x6");
    // Follows from the size in the metadata as well, since the texture has no texels to judge by.
    EXPECT_TRUE(isSpatiallyVarying(lookup));
}

TEST_F(ResourceOperators, AskEachOperandOnceHoweverManyPathsLeadThere)
{
    // Both operators of each of 60 levels have the same operands, which makes 2^60 paths.
    std::string path = "Color";
    addOperator(parameters, path, "add");
    // Each turn goes one level down: it adds operator "0" with a list of operands of its own, and
    // operator "1" that links to the very same list. The path then follows "0", though "1" would
    // lead to the same place.
    for (int i = 0; i < 60; ++i) {
        const GroupBuilder operands = parameters.group(path + "/Operands");
        const GroupBuilder next = addOperator(operands, "0", "add");
        operands.group("1", "ArithmeticResourceOperator").hardLink("Operands", next);
        path += "/Operands/0";
    }
    // The single lookup at the bottom, which all paths reach. A walk that forgot what it had
    // visited would ask it 2^60 times and not come to an end.
    addLookup(parameters.group(path + "/Operands"), "0", {"wide"});
    OpenedFile file(builder);
    const auto& sum = file.get<ZelResourceOperatorNode>(std::string(kParameters) + "Color");
    EXPECT_EQ(describe(getSizePixel(sum)), "4x1");
    EXPECT_FALSE(isSpectral(sum));
}

TEST_F(ResourceOperators, SelectorsPickOneResource)
{
    addLookup(parameters, "lookup", {"wide", "high", "plain"});
    // The rows of the table go with the locations by position: (0,0) is "plain", (1,0) is "wide"
    // and (1,1) is "high".
    parameters.group("chunks", "ChunkLookupOperator")
        .table("ChannelChunkPairs",
               {{"Channel", std::vector<int32_t>{0, 1, 1}}, {"Chunk", std::vector<int32_t>{0, 0, 1}}})
        .list("ResourceLocations", {"plain", "wide", "high"});
    OpenedFile file(builder);
    // A null resource means that nothing may be found. Indices count from 0, an empty selector
    // takes the first location of a plain lookup but nothing of a chunk lookup, and the closing
    // bracket may be left out. A space is accepted after the comma but not before the opening
    // bracket. The large numbers must not wrap: in 32 bits 4294967297 would become 1 and find
    // "high", and 4294967296 would become 0 and find "plain".
    const struct
    {
        const char *lookup, *selector, *resource;
    } cases[] = {
        {"lookup", "", "wide"},
        {"lookup", "[2]", "plain"},
        {"lookup", "[1", "high"},
        {"lookup", "[3]", nullptr},
        {"lookup", "[-1]", nullptr},
        {"lookup", "2", nullptr},
        {"lookup", " [2]", nullptr},
        {"lookup", "[]", nullptr},
        {"lookup", "[4294967297]", nullptr},
        {"chunks", "(1,1)", "high"},
        {"chunks", "(1, 0)", "wide"},
        {"chunks", "(1,1", "high"},
        {"chunks", " (1,1)", nullptr},
        {"chunks", "(1)", nullptr},
        {"chunks", "", nullptr},
        {"chunks", "(0,1)", nullptr},
        {"chunks", "(0,4294967296)", nullptr},
    };
    for (const auto& [name, selector, resource] : cases) {
        // The base type lets one loop fetch both kinds of lookup.
        const auto& lookup = file.get<ZelAbstractLookupOperatorNode>(std::string(kParameters) + name);
        const ZelResourceNode* found = findByText(lookup, selector);
        EXPECT_EQ(found ? found->name() : "none", resource ? resource : "none") << name << selector;
    }
}

TEST_F(ResourceOperators, KnowTheirParameter)
{
    // The parameter depends on the type of the representation together with the key: "Lobes" means
    // something else in each of three models, and a key that a model doesn't know gives None.
    const struct
    {
        const char *typeKey, *key;
        Parameter parameter;
    } cases[] = {
        {"LambertDiffuseModel", "Height", Parameter::DiffuseHeight},
        {"GGXSpecularModel", "Lobes", Parameter::SpecularLobes},
        {"GaussianSpecularModel", "Lobes", Parameter::GaussianLobes},
        {"GaussianSpecularModel", "Color", Parameter::SpecularColor},
        {"GGXTransmissionModel", "Lobes", Parameter::TransmissionLobes},
        {"GGXTransmissionModel", "Fresnel", Parameter::None},
        {"NonRefractiveDiracTransmissionModel", "Fresnel", Parameter::TransmissionFresnel},
        {"Svbrdf", "Alpha", Parameter::SvbrdfAlpha},
        {"Volumetric", "IOR", Parameter::VolumeIor},
        {"SpecularCompensationModel", "SpecularAmount", Parameter::SpecularAmount},
        {"SheenCompensationModel", "SpecularAmount", Parameter::None},
        {"Carpaint", "Color", Parameter::None},
    };
    for (const auto& [typeKey, key, parameter] : cases) {
        // The name joins type and key, since some types occur twice and need a group for each
        // case.
        const auto holder = representation.group(std::string(typeKey) + key, typeKey);
        addLookup(holder.group("@Resources", "Collection<ResourceOperator>"), key, {"wide"});
        // Has the same holder but lies outside its "@Resources", so it must belong to no
        // parameter.
        addLookup(holder, "elsewhere", {"wide"});
    }
    // A lookup two operators deep. It has to climb through both lists of operands up to "Color" to
    // learn its parameter.
    addLookup(addOperator(addOperator(parameters, "Color", "add"), "0", "mul"), "0", {"wide"});
    OpenedFile file(builder);
    for (const auto& [typeKey, key, parameter] : cases) {
        const std::string holder = std::string("@Materials/M/@Representations/0/") + typeKey + key;
        EXPECT_EQ(getResourceParameterId(file.get<ZelBaseNode>(holder + "/@Resources/" + key)), parameter)
            << holder;
        EXPECT_EQ(getResourceParameterId(file.get<ZelBaseNode>(holder + "/elsewhere")), Parameter::None)
            << holder;
    }
    const auto& deep = file.get<ZelBaseNode>(std::string(kParameters) + "Color/Operands/0/Operands/0");
    EXPECT_EQ(getResourceParameterId(deep), Parameter::SpecularColor);
}

TEST_F(ResourceOperators, AreCreatedWithTheirOperands)
{
    addLookup(parameters, "Color", {"wide"});
    OpenedFile file(builder);
    auto& collection = file.get<ParameterCollectionNode>(kParameters);
    // "Color" is taken, so with false as the last argument nothing is created.
    EXPECT_EQ(createResourceLookupOperatorNode(collection, "Color", false), nullptr);
    // This call, by contrast, puts its operator in the place of the lookup. The new node starts
    // without operation and without operands.
    auto* sum = createArithmeticOperatorNode(collection, "Color");
    ASSERT_NE(sum, nullptr);
    EXPECT_TRUE(getOperation(*sum).empty());
    EXPECT_TRUE(writeOperation(*sum, ResourceOperation::Subtract));
    EXPECT_EQ(getOperation(*sum), ResourceOperation::Subtract);
    // The dataset holds the short name "sub" as a wide string, not the name of the enumerator.
    EXPECT_EQ(sum->readWideStringDatasetOr("Operation", L""), L"sub");

    EXPECT_EQ(getNumOperands(*sum), 0);
    auto* first = appendResourceLookupOperand(*sum);
    auto* second = appendResourceLookupOperand(*sum);
    EXPECT_EQ(getNumOperands(*sum), 2);
    // Operands keep the order in which they were appended, and the same node objects are returned;
    // an index past the end gives null.
    EXPECT_EQ(getOperand(*sum, 0), first);
    EXPECT_EQ(getOperand(*sum, 1), second);
    EXPECT_EQ(getOperand(*sum, 2), nullptr);
    EXPECT_EQ(getOperation(*second), ResourceOperation::Lookup);
    const auto& holder = file.get<container::ZelRepresentationNode>("@Materials/M/@Representations/0");
    EXPECT_EQ(findParameterResource(holder, Parameter::SpecularColor), sum);
    // Asked for a certain type of node, the search gives null if the resource of the parameter is
    // of another type, here an arithmetic operator.
    EXPECT_EQ(findParameterResource<ZelResourceLookupOperatorNode>(holder, Parameter::SpecularColor),
              nullptr);
}

TEST_F(ResourceOperators, StayAsTheyAreInAReadOnlyFile)
{
    addOperator(parameters, "Color", "add");
    // The second argument opens the file read-only.
    OpenedFile file(builder, true);
    auto& sum = file.get<ZelArithmeticResourceOperatorNode>(std::string(kParameters) + "Color");
    EXPECT_FALSE(writeOperation(sum, ResourceOperation::Multiply));
    EXPECT_EQ(appendResourceLookupOperand(sum), nullptr);
    EXPECT_EQ(createArithmeticOperatorNode(*sum.parent(), "Color"), nullptr);
    // The refused write must leave the operation as it was, also in the node.
    EXPECT_EQ(getOperation(sum), ResourceOperation::Add);
}

TEST_F(ResourceOperators, HashAlikeWhenTheyLookUpTheSameThroughTheSameOperations)
{
    const auto addPair = [](const GroupBuilder& parent, const char* name, const char* operation,
                            const char* first, const char* second) {
        const auto operands = addOperator(parent, name, operation);
        addLookup(operands, "0", {first});
        addLookup(operands, "1", {second});
    };
    addPair(parameters, "product", "mul", "wide", "high");
    addPair(parameters, "same", "mul", "wide", "high");
    addPair(parameters, "sum", "add", "wide", "high");
    addPair(parameters, "turned", "mul", "high", "wide");
    // One location whose name is the two others joined. It must not hash like the list of "wide"
    // and "high" below, as it would if names were simply strung together.
    addLookup(parameters, "joined", {"widehigh"});
    addLookup(parameters, "list", {"wide", "high"});
    addLookup(parameters, "empty", {});
    // Both operands have the same operands again, so that there are more than 2^40 paths.
    std::vector<GroupBuilder> lists{addOperator(parameters, "linked", "add")};
    // lists[i] holds the operands at depth i. Both operators in it get the next list, one as its
    // parent and one by link; the last list stays empty.
    for (int i = 0; i < 40; ++i) {
        lists.push_back(addOperator(lists[i], "0", "add"));
        lists[i]
            .group("1", "ArithmeticResourceOperator")
            .set("Operation", "add")
            .hardLink("Operands", lists.back());
    }

    OpenedFile file(builder);
    const auto hash = [&](const std::string& parameter) {
        return hashResourceNode(
            &file.get<ZelResourceOperatorNode>("@Materials/M/@Representations/0/@Resources/" + parameter));
    };
    EXPECT_EQ(hash("product"), hash("same"));
    EXPECT_EQ(hash("empty"), 0u);
    // A set drops duplicates, so it has six members only if no two of these hashes are equal.
    const std::set<uint64_t> others{hash("product"), hash("sum"),  hash("turned"),
                                    hash("joined"),  hash("list"), hash("linked")};
    EXPECT_EQ(others.size(), 6u);
}

} // namespace
} // namespace zel::nodes
