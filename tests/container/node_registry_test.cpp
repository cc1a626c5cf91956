/*
 * Checks the way from a type key in a file to a class in the program. createRegisteredNode() makes
 * a node for an exact key, resolveChildTypeKey() first turns old or unknown keys into one that
 * exists, and dispatch() hands a node to code that depends on its class. The first test goes
 * through the table kWords, which states for each word which keys must exist and which must not.
 * The others use tables of their own, with short words that expandTypeKey() turns into full keys.
 */
#include "container/node_registry.h"

#include <gtest/gtest.h>

#include "container/node_dispatch.h"
#include "support/zel_file_builder.h"

namespace zel::container {
namespace {

using test::expandTypeKey;

/// Class words, and which of their keys exist: that of the class itself, of its collection and of its
/// enumeration.
const struct
{
    // Adding a class means adding its word to the row with the matching flags and raising the
    // total in the test below. The last row holds words for which none of the three keys may
    // exist, among them a wrong case and an old spelling, because the registry itself knows only
    // exact, current keys.
    bool own, collection, enumeration;
    std::vector<const char*> words;
} kWords[] = {
    {true,
     true,
     true,
     {"Regular",
      "MetaData",
      "FileInfo",
      "ProcessingInfo",
      "RepresentationInfo",
      "Material",
      "ColorSpec",
      "SpectrumArray",
      "SpectralSpec",
      "HemisphereLUT",
      "FactorizedSampler",
      "WardSampler",
      "SparseMatrix",
      "SparseChannel",
      "ResponseCurve",
      "TurnTable",
      "Roi",
      "MelidusEdit",
      "Data",
      "Image",
      "PcaCompressedData",
      "Jp2kCompressedData",
      "Uniform",
      "TrichromaticColor",
      "Spectrum",
      "ArithmeticResourceOperator",
      "ChunkLookupOperator",
      "ResourceLookupOperator",
      "SummationOperator",
      "Svbrdf",
      "Carpaint",
      "ZelSubtractionOperator",
      "MultiplicationOperator",
      "DivisionOperator",
      "LayeringOperator",
      "ClearCoatFilter",
      "TransparencyFilter",
      "DisplacementFilter",
      "LambertDiffuseModel",
      "GaussianSpecularModel",
      "PhongSpecularModel",
      "BlinnPhongSpecularModel",
      "WardSpecularModel",
      "CookTorranceSpecularModel",
      "GGXSpecularModel",
      "CharlieSheenModel",
      "RefractiveDiracTransmissionModel",
      "NonRefractiveDiracTransmissionModel",
      "GGXTransmissionModel",
      "DiffuseCompensationModel",
      "SpecularCompensationModel",
      "SheenCompensationModel",
      "Layered",
      "Volumetric",
      "CarpaintFlakes",
      "FlakesBtf",
      "TabulatedBrdf",
      "SparseRepresentation",
      "ChunkedData",
      "Dfmf",
      "Dpvf",
      "Bdi",
      "Lookup<Representation>"}},
    {false, true, true, {"Representation", "ResourceOperator", "DeviceSpec", "MelidusTool"}},
    {true, true, false, {"Preset", "PreviewImageParameters", "MeasurementGeometry", "MipMap"}},
    {true,
     false,
     true,
     {"Camera", "Projector", "PerspectiveProjection", "LED", "LinearLight", "Measurement"}},
    {false, false, true, {"MeasurementSample"}},
    {true,
     false,
     false,
     {"ReflectanceSample", "TransmittanceSample", "DirectionalLight", "AnnularLight", "SphereGeometry",
      "OrthographicView", "DiscAperture", "RectangularAperture", "SingleAngleDeviceSpec",
      "MultiAngleDeviceSpec", "SphereGeometryDeviceSpec", "VesDeviceSpec", "ResourceCollection",
      "ResourceEnumeration", "Enumeration<Regular,Regular>"}},
    {false, false, false, {"Resource", "SubtractionOperator", "regular", "", "legacy.Svbrdf"}},
};

TEST(NodeRegistry, EachKeyOfTheFormatMakesItsOwnClass)
{
    int count = 0;
    const auto check = [&](const std::string& key, bool exists, bool isCollection, bool isEnumeration) {
        const auto node = createRegisteredNode(key);
        // This ASSERT leaves only the lambda, so the remaining keys are still checked after a
        // failure.
        ASSERT_EQ(node != nullptr, exists) << key;
        if (!node)
            return;
        ++count;
        EXPECT_EQ(node->typeKey(), key);
        // The keys of the classes themselves come with both flags false and skip this part, as
        // some of them, such as "ResourceCollection", are collections in their own right.
        if (isCollection || isEnumeration) {
            EXPECT_EQ(node->isCollection(), isCollection) << key;
            EXPECT_EQ(node->isEnumeration(), isEnumeration) << key;
            // What a container holds does not rub off on it: a collection of "Svbrdf" is no
            // representation, and an enumeration of "Image" is no resource.
            EXPECT_FALSE(node->isResource() || node->isRepresentation()) << key;
        }
    };
    for (const auto& [own, collection, enumeration, words] : kWords)
        for (const std::string word : words) {
            // For "Material" the three keys are those of "Material", "Collection<Material>" and
            // "Enumeration<Material>". Each is checked even where it must not exist.
            check(expandTypeKey(word), own, false, false);
            check(expandTypeKey("Collection<" + word + ">"), collection, true, false);
            check(expandTypeKey("Enumeration<" + word + ">"), enumeration, false, true);
        }
    // By rows: 63 words with 3 keys, 4 with 2, 4 with 2, 6 with 2, 1 with 1 and 15 with 1 make 189
    // + 8 + 8 + 12 + 1 + 15 = 233.
    EXPECT_EQ(count, 233);
    // The bare word is no key. The prefix that expandTypeKey() adds is part of it.
    EXPECT_EQ(createRegisteredNode("Material"), nullptr);
}

TEST(NodeRegistry, OldKeysLeadToTodaysClasses)
{
    // An old key is translated once and not again: "legacy.Svbrdf" and "uniform" each find their
    // class, but "legacy.legacy.Svbrdf" and "legacy.uniform" would need two steps and end as
    // "Regular". "CarpaintV1" counts only with "legacy." before it. What has no class of its own,
    // such as "Representation", becomes "Regular" too.
    const struct
    {
        // The parent matters for the old resource containers. "Collection<Resource,Resource>" is a
        // "ResourceCollection" inside a material but a "Collection<ResourceOperator>" inside
        // "Dpvf", so the same stored key cannot be resolved without knowing where it stands.
        const char *parent, *stored, *resolved;
    } cases[] = {
        {"Regular", "Svbrdf", "Svbrdf"},
        {"Regular", "RepresentationLookup", "Lookup<Representation>"},
        {"Regular", "CarpaintV1Flakes", "CarpaintFlakes"},
        {"Regular", "legacy.CarpaintV1", "Carpaint"},
        {"Regular", "CarpaintV1", "Regular"},
        {"Regular", "ResourceLookup", "ResourceLookupOperator"},
        {"Regular", "Collection<ResourceLookup>", "Collection<ResourceOperator>"},
        {"Regular", "ChunkLookup", "ChunkLookupOperator"},
        {"Regular", "uniform", "Uniform"},
        {"Regular", "legacy.Svbrdf", "Svbrdf"},
        {"Regular", "Collection<legacy.Material>", "Collection<Material>"},
        {"Regular", "legacy.legacy.Svbrdf", "Regular"},
        {"Regular", "legacy.uniform", "Regular"},
        {"Regular", "Representation", "Regular"},
        {"Material", "Collection<Resource,Resource>", "ResourceCollection"},
        {"Dpvf", "Collection<Resource,Resource>", "Collection<ResourceOperator>"},
        {"Lookup<Representation>", "Collection<Resource,Resource>", "Collection<ResourceOperator>"},
        {"ResourceCollection", "Enumeration<Resource>", "ResourceEnumeration"},
        {"ChunkLookupOperator", "Enumeration<Resource>", "Enumeration<Regular,Regular>"},
    };
    for (const auto& [parent, stored, resolved] : cases)
        EXPECT_EQ(resolveChildTypeKey(*createRegisteredNode(expandTypeKey(parent)), expandTypeKey(stored)),
                  expandTypeKey(resolved))
            << stored << " in " << parent;
    // These go in as they stand, without expandTypeKey(). A missing prefix, a bare "legacy." or a
    // lower-case class name must still give a usable key and not an error.
    for (const char* stored : {"", "Material", "legacy.", "org.zelmd.material"})
        EXPECT_EQ(resolveChildTypeKey(ZelRegularNode(), stored), expandTypeKey("Regular")) << stored;
}

TEST(NodeClasses, FamiliesAnswerForTheirMembers)
{
    const struct
    {
        const char* word;
        // The families are not exclusive: "MipMap" is a resource and an enumeration at once, and
        // "ResourceCollection" a resource and a collection. "ResourceLookupOperator" belongs to
        // none of the four in spite of its name.
        bool isResource, isRepresentation, isCollection, isEnumeration;
    } cases[] = {
        {"Material", false, false, false, false},
        {"Spectrum", true, false, false, false},
        {"MipMap", true, false, false, true},
        {"ResourceCollection", true, false, true, false},
        {"ResourceEnumeration", true, false, false, true},
        {"ResourceLookupOperator", false, false, false, false},
        {"Svbrdf", false, true, false, false},
        {"Lookup<Representation>", false, true, false, false},
    };
    for (const auto& [word, isResource, isRepresentation, isCollection, isEnumeration] : cases) {
        const auto node = createRegisteredNode(expandTypeKey(word));
        EXPECT_EQ(node->isResource(), isResource) << word;
        EXPECT_EQ(node->isRepresentation(), isRepresentation) << word;
        EXPECT_EQ(node->isCollection(), isCollection) << word;
        EXPECT_EQ(node->isEnumeration(), isEnumeration) << word;
    }
}

// The overload for the base class catches each representation that has no closer one. The two
// below are for classes further down.
const char* describe(const ZelRepresentationNode&)
{
    return "representation";
}
const char* describe(const ZelSummationOperatorNode&)
{
    return "sum";
}
const char* describe(const ZelCarpaintNode&)
{
    return "car paint";
}

// "Carpaint" has an overload of its own. "Svbrdf" has none and falls back to that of the summation
// operator it derives from, and "Layered" goes all the way to the base class.
TEST(NodeDispatch, PicksTheOverloadOfTheNearestClass)
{
    const std::pair<const char*, const char*> cases[] = {{"Carpaint", "car paint"},
                                                         {"Svbrdf", "sum"},
                                                         {"SummationOperator", "sum"},
                                                         {"Layered", "representation"},
                                                         {"Lookup<Representation>", "representation"}};
    for (const auto& [word, description] : cases) {
        const auto node = createRegisteredNode(expandTypeKey(word));
        // The cast to a reference throws std::bad_cast if a word in the table is no
        // representation, so a wrong entry cannot pass unnoticed.
        const auto& representation = dynamic_cast<const ZelRepresentationNode&>(*node);
        // The lambda is generic, so it is compiled for each concrete class and the overload is
        // chosen by the real type of the node. Calling describe(representation) directly would
        // give "representation" every time.
        EXPECT_STREQ(dispatch(representation, [](const auto& own) { return describe(own); }), description)
            << word;
    }
}

} // namespace
} // namespace zel::container
