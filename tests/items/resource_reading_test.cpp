/*
 * Checks how look-up and arithmetic nodes of a file become resources. The tests build a small
 * file, open it, fetch a node by its path and read it, with fresh storage for each read or through
 * a cache where sharing between parameters matters. The table test turns each result, or the
 * message of a failure, into one line of text to compare. Writing has to be finished before the
 * file is opened. Besides kinds, defaults and color specifications, the tests cover limits on
 * repeated data, wavelengths and linked operands, where small files could ask for enormous work.
 */
#include "items/resource_reading.h"

#include <functional>
#include <sstream>

#include <gtest/gtest.h>

#include "items/made_resource.h"
#include "items/resource_load_cache.h"
#include "support/captured_log.h"
#include "support/opened_file.h"

namespace zel::items {
namespace {

using test::GroupBuilder;
using test::OpenedFile;
using test::ZelFileBuilder;

// The planes live for this call only, so no read profits from an earlier one, and the returned
// resource has to outlast them.
ReadResource readOnce(const container::ZelResourceLookupOperatorNode& lookup)
{
    StoredPlanes planes;
    return readResource(lookup, planes);
}

/// "2x1x3 texture of 10x5 mm from TOP_LEFT, axes V U R,G,B", or the message of the failure.
std::string readAndDescribe(const container::ZelResourceLookupOperatorNode& lookup)
{
    try {
        const auto [resource, isDefault] = readOnce(lookup);
        const base::ImageExtents extents = resource->getLevelExtent(0);
        std::ostringstream text;
        text << extents.width << "x" << extents.height << "x" << extents.channels
             << (isDefault             ? " default"
                 : resource->isTexture ? " texture"
                                       : " value");
        if (resource->widthMM != 0)
            text << " of " << resource->widthMM << "x" << resource->heightMM << " mm";
        if (!resource->textureOrigin.empty())
            text << " from " << resource->textureOrigin.narrowName();
        for (const std::wstring& axis : resource->dimensionNames)
            text << (&axis == resource->dimensionNames.data() ? ", axes " : " ") << base::wideToUtf8(axis);
        return text.str();
    } catch (const std::runtime_error& error) {
        return error.what();
    }
}

/// A look-up in a model of the first representation, and the resource behind it.
struct StoredParameter
{
    // Writes the look-up and an empty resource collection. The resources named in the locations
    // are left to the test, so that it can also omit them.
    StoredParameter(const ZelFileBuilder& file, std::string_view representationClass,
                    const std::string& modelType, const std::string& parameter,
                    const std::vector<std::string>& locations = {"data"})
        : material(file.group("@Materials", "Collection<Material>").group("M", "Material")),
          representation(
              material.group("@Representations", "Enumeration<Representation>").group("0", "Svbrdf")),
          resources(material.group("@Resources", "ResourceCollection")),
          path("@Materials/M/@Representations/0/@Operands/0/@Resources/" + parameter)
    {
        representation.set("RepresentationClass", representationClass)
            .group("@Operands", "Enumeration<Representation>")
            .group("0", modelType)
            .group("@Resources", "Collection<ResourceOperator>")
            .group(parameter, "ResourceLookupOperator")
            .list("ResourceLocations", locations);
    }

    // Initialized in this order, whatever the constructor lists: the material comes first because
    // the other two groups are made from it.
    GroupBuilder material, representation, resources;
    std::string path;
};

// One row of two texels: the extents are stored as height, width, channels, so {1, 2, 3} is
// described as 2x1x3.
const GroupBuilder& setTexels(const GroupBuilder& resource, hsize_t numChannels)
{
    return resource.set("Data", Floats(2 * numChannels, 0.5f), {1, 2, numChannels});
}

TEST(ResourceReading, WhatAResourceIsFollowsFromItsDataAndItsUser)
{
    const auto sized = [](const GroupBuilder& resource) {
        return setTexels(resource, 1).set("WidthMM", 10.0f).set("HeightMM", 5.0f);
    };
    // Turns a function that fills an image into one that stores it as "data". The copy of fill is
    // needed, since the parameter is gone by the time the table calls the result.
    const auto asImage = [](auto fill) {
        return [fill](const StoredParameter& stored) { fill(stored.resources.group("data", "Image")); };
    };
    const auto image = asImage([&](const GroupBuilder& resource) { sized(resource); });
    // The same contents are read differently by version: the table expects BOTTOM_LEFT for 0.9.0,
    // where the flag counts, and TOP_LEFT for 1.0.0, where it doesn't.
    const auto asTurned = [&](const StoredParameter& stored) {
        sized(stored.resources.group("data", "Image"));
        stored.representation.link("ProcessingInfo", "info")
            .group("info", "ProcessingInfo")
            .set("RightHanded", true);
    };
    // The width of 3 mm is there to be ignored: an ordinary value is described without a size, and
    // flakes get 10x10 mm instead.
    const auto asValue = [](const StoredParameter& stored) {
        stored.resources.group("data", "Uniform").set("Data", {0.5f}).set("WidthMM", 3.0f);
    };
    // An image that exists but has no data, unlike the case that stores nothing. Normal falls back
    // on its default here, while a missing resource is a failure for it.
    const auto asEmpty = asImage([](const GroupBuilder&) {});

    // The first cases store the same image and change just the representation class or the
    // parameter. Fresnel may be a texture in an SVBRDF but not in an EnergyPreservingSVBRDF, where
    // Lobes still may, and in a Volumetric representation Lobes may not either.
    const struct
    {
        const char* name;
        std::array<int32_t, 3> version;
        // Stored as an attribute; the class of the group itself stays Svbrdf in each case.
        const char* representationClass;
        const char* model;
        const char* parameter;
        std::function<void(const StoredParameter&)> store;
        const char* expected;
    } cases[] = {
        {"a texture",
         {1, 9, 0},
         "SVBRDF",
         "GGXSpecularModel",
         "Fresnel",
         image,
         "2x1x1 texture of 10x5 mm from TOP_LEFT, axes V U Params"},
        {"which may not vary",
         {1, 9, 0},
         "EnergyPreservingSVBRDF",
         "GGXSpecularModel",
         "Fresnel",
         image,
         "Initialization of resource \"SpecularModel/Fresnel\" failed."},
        {"another one that may",
         {1, 9, 0},
         "EnergyPreservingSVBRDF",
         "GGXSpecularModel",
         "Lobes",
         image,
         "2x1x1 texture of 10x5 mm from TOP_LEFT, axes V U Params"},
        {"volumes don't vary",
         {1, 9, 0},
         "Volumetric",
         "GGXSpecularModel",
         "Lobes",
         image,
         "Initialization of resource \"SpecularModel/Lobes\" failed."},
        {"a value has neither size nor origin",
         {1, 9, 0},
         "SVBRDF",
         "GGXSpecularModel",
         "Lobes",
         asValue,
         "1x1x1 value"},
        {"older textures may be turned around",
         {0, 9, 0},
         "SVBRDF",
         "GGXSpecularModel",
         "Lobes",
         asTurned,
         "2x1x1 texture of 10x5 mm from BOTTOM_LEFT, axes V U Params"},
        {"newer ones say it themselves",
         {1, 0, 0},
         "SVBRDF",
         "GGXSpecularModel",
         "Lobes",
         asTurned,
         "2x1x1 texture of 10x5 mm from TOP_LEFT, axes V U Params"},
        {"a stored origin",
         {0, 9, 0},
         "SVBRDF",
         "GGXSpecularModel",
         "Lobes",
         asImage([&](const GroupBuilder& resource) { sized(resource).set("TextureOrigin", "BOTTOM_LEFT"); }),
         "2x1x1 texture of 10x5 mm from BOTTOM_LEFT, axes V U Params"},
        {"without a size there is no origin",
         {1, 9, 0},
         "SVBRDF",
         "GGXSpecularModel",
         "Lobes",
         asImage([](const GroupBuilder& resource) {
             // The origin is stored but there is no size, and then the reader leaves it out, so
             // the text has neither "of" nor "from".
             setTexels(resource, 1).set("TextureOrigin", "BOTTOM_LEFT");
         }),
         "2x1x1 texture, axes V U Params"},
        {"named axes",
         {1, 9, 0},
         "SVBRDF",
         "GGXSpecularModel",
         "Lobes",
         asImage([&](const GroupBuilder& resource) {
             // The layout names both V and U, so its third name replaces the usual Params.
             sized(resource).list("Layout", {"V", "U", "Lobe"});
         }),
         "2x1x1 texture of 10x5 mm from TOP_LEFT, axes V U Lobe"},
        {"names without columns",
         {1, 9, 0},
         "SVBRDF",
         "GGXSpecularModel",
         "Lobes",
         asImage([&](const GroupBuilder& resource) {
             // U is missing, so the whole layout is dropped, Lobe included, and the usual names
             // return.
             sized(resource).list("Layout", {"V", "T", "Lobe"});
         }),
         "2x1x1 texture of 10x5 mm from TOP_LEFT, axes V U Params"},
        {"no data, but a default",
         {1, 9, 0},
         "SVBRDF",
         "GGXSpecularModel",
         "Normal",
         asEmpty,
         "1x1x3 default"},
        {"no data, and no default",
         {1, 9, 0},
         "SVBRDF",
         "GGXSpecularModel",
         "Lobes",
         asEmpty,
         "Initialization of resource \"SpecularModel/Lobes\" failed."},
        {"no resource",
         {1, 9, 0},
         "SVBRDF",
         "GGXSpecularModel",
         "Normal",
         [](const StoredParameter&) {},
         "Initialization of resource \"SpecularModel/Normal\" failed."},
        {"flakes have a size",
         {1, 9, 0},
         "CarPaint2",
         "FlakesBtf",
         "Data",
         asValue,
         "1x1x1 texture of 10x10 mm from TOP_LEFT, axes V U R,G,B"},
    };
    for (const auto& test : cases) {
        ZelFileBuilder builder(test.version);
        const StoredParameter stored(builder, test.representationClass, test.model, test.parameter);
        test.store(stored);
        OpenedFile file(builder);
        EXPECT_EQ(readAndDescribe(file.get<container::ZelResourceLookupOperatorNode>(stored.path)),
                  test.expected)
            << test.name;
    }
}

TEST(ResourceReading, DefaultsDependOnTheLayer)
{
    ZelFileBuilder builder;
    const auto material = builder.group("@Materials", "Collection<Material>").group("M", "Material");
    const auto layers = material.group("@Representations", "Enumeration<Representation>")
                            .group("0", "LayeringOperator")
                            .group("@Operands", "Enumeration<Representation>");
    // Both layers look up this image without data, so what they get can differ only through their
    // position as operand 0 or 1.
    material.group("@Resources", "ResourceCollection").group("none", "Image");
    for (const char* layer : {"0", "1"})
        layers.group(layer, "GGXTransmissionModel")
            .group("@Resources", "Collection<ResourceOperator>")
            .group("Color", "ResourceLookupOperator")
            .list("ResourceLocations", {"none"});
    OpenedFile file(builder);
    // A coat that says nothing lets all light through, a base none.
    for (const auto& [layer, value] : {std::pair("0", 1.0f), std::pair("1", 0.0f)}) {
        const auto& lookup = file.get<container::ZelResourceLookupOperatorNode>(
            std::string("@Materials/M/@Representations/0/@Operands/") + layer + "/@Resources/Color");
        EXPECT_EQ(valuesOf(readOnce(lookup).resource->loadTexture({})), Floats(3, value)) << layer;
    }
}

TEST(ResourceReading, LocationsBecomePlanesAndHalfOnlyWhenAllAre)
{
    for (const bool isOtherHalf : {true, false}) {
        ZelFileBuilder builder;
        const StoredParameter stored(builder, "SVBRDF", "GGXSpecularModel", "Normal",
                                     {"data", "missing", "other"});
        // Three locations give two planes, because the missing one is skipped. Their channels
        // follow each other in the order of the locations: two from data, one from other, {0.5,
        // 0.25, 1}.
        stored.resources.group("data", "Image").set("Data", std::vector<Imath::half>{0.5f, 0.25f}, {1, 1, 2});
        const auto other = stored.resources.group("other", "Image");
        if (isOtherHalf)
            other.set("Data", std::vector<Imath::half>{1.0f}, {1, 1, 1});
        else
            other.set("Data", Floats{1.0f}, {1, 1, 1});
        OpenedFile file(builder);
        const auto resource =
            readOnce(file.get<container::ZelResourceLookupOperatorNode>(stored.path)).resource;
        EXPECT_EQ(resource->planes.size(), 2u);
        EXPECT_EQ(valuesOf(resource->loadTexture({})), (Floats{0.5f, 0.25f, 1}));
        // A single plane of floats is enough to turn off half storage for the resource as a whole.
        EXPECT_EQ(resource->storageKind == Resource::StorageKind::Half, isOtherHalf);
    }
}

TEST(ResourceReading, ParametersShareTheirTexelsButNotTheirMeaning)
{
    ZelFileBuilder builder;
    const StoredParameter color(builder, "SVBRDF", "GGXSpecularModel", "Color");
    color.representation.group("@Operands/0/@Resources/Lobes", "ResourceLookupOperator")
        .list("ResourceLocations", {"data"});
    setTexels(color.resources.group("data", "Image"), 3);
    OpenedFile file(builder);
    ResourceLoadCache cache;
    const auto load = [&](const std::string& parameter) {
        return cache.load(file.get<container::ZelResourceLookupOperatorNode>(
            "@Materials/M/@Representations/0/@Operands/0/@Resources/" + parameter));
    };
    // The same parameter twice yields the same resource, but two parameters get a resource each,
    // because the channel belongs to the resource. Only the levels beneath are shared, as the next
    // line checks.
    EXPECT_EQ(load("Color"), load("Color"));
    EXPECT_EQ(load("Color")->planes[0].levels, load("Lobes")->planes[0].levels);
    EXPECT_EQ(load("Lobes")->channel, base::TextureChannel::Lobe);
    EXPECT_EQ(load("Color")->channel, base::TextureChannel::Color);
}

TEST(ResourceReading, DataNamedAgainAreSharedButNotWithoutEnd)
{
    constexpr hsize_t kSize = 4096;
    // A plane has 4096 x 4096 = 16777216 texels, 64 MB at four bytes each. Named twice, it is read
    // and shared; named 100 times, it would count for 6.4 GB and is refused, though the file holds
    // it once.
    for (const size_t numLocations : {2, 100}) {
        ZelFileBuilder builder;
        const StoredParameter stored(builder, "SVBRDF", "GGXSpecularModel", "Lobes",
                                     std::vector<std::string>(numLocations, "data"));
        stored.resources.group("data", "Image")
            .set("Data", std::vector<uint8_t>(kSize * kSize), {kSize, kSize, 1});
        OpenedFile file(builder);
        const auto& lookup = file.get<container::ZelResourceLookupOperatorNode>(stored.path);
        if (numLocations == 2) {
            const auto planes = readOnce(lookup).resource->planes;
            ASSERT_EQ(planes.size(), 2u);
            EXPECT_EQ(planes[0].levels, planes[1].levels);
        } else {
            EXPECT_THROW(readOnce(lookup), std::runtime_error) << "some 50 KB would become 6 GB";
        }
    }
}

TEST(ResourceReading, MoreWavelengthsThanAnyInstrumentHasAreRefused)
{
    // The largest count that is accepted and the first that isn't. As many data as wavelengths are
    // stored, so a mismatch between them can't be the cause.
    for (const size_t count : {4096, 4097}) {
        ZelFileBuilder builder;
        const StoredParameter stored(builder, "SVBRDF", "LambertDiffuseModel", "Color");
        stored.resources.group("data", "Spectrum")
            .set("Data", Floats(count))
            .set("Wavelengths", Floats(count));
        OpenedFile file(builder);
        const auto& lookup = file.get<container::ZelResourceLookupOperatorNode>(stored.path);
        EXPECT_EQ(readAndDescribe(lookup) == "Initialization of resource \"DiffuseModel/Color\" failed.",
                  count == 4097);
    }
}

TEST(ResourceReading, ColorsThatDontFitTheirSpecificationAreSrgb)
{
    ZelFileBuilder builder;
    const StoredParameter stored(builder, "SVBRDF", "LambertDiffuseModel", "Color");
    // Three values for one wavelength: the specification made from the wavelengths has one channel
    // and can't describe them.
    stored.resources.group("data", "Spectrum").set("Data", {0.1f, 0.2f, 0.3f}).set("Wavelengths", {500.0f});
    OpenedFile file(builder);
    // Has to exist before the reading to catch its warning. Comparing the whole list below also
    // rules out further messages.
    test::CapturedLog log;
    const auto resource = readOnce(file.get<container::ZelResourceLookupOperatorNode>(stored.path)).resource;
    EXPECT_EQ(resource->colorSpec(), color::defaultSrgbColorSpec());
    EXPECT_EQ(log.take(),
              std::vector<std::string>{"warning: Resource (3 channels) has a non-matching color spec "
                                       "(1 channels), assuming sRGB,E instead"});
}

TEST(ResourceReading, OperandsAreCombinedFromTheLeft)
{
    // From the left, 8 - 3 - 1 is 4, where the other order would give 8 - (3 - 1) = 6; likewise 8
    // / 2 / 2 is 2 and not 8. A look-up passes its one operand through, while a subtraction
    // without operands and a look-up with two are refused.
    const struct
    {
        std::string_view operation;
        std::vector<float> operands;
        Floats value;
    } cases[] = {{"sub", {8, 3, 1}, {4}},
                 {"div", {8, 2, 2}, {2}},
                 {"lookup", {8}, {8}},
                 {"sub", {}, kRefused},
                 {"lookup", {8, 2}, kRefused}};
    for (const auto& [operation, operands, value] : cases) {
        ZelFileBuilder builder;
        const auto material = builder.group("@Materials", "Collection<Material>").group("M", "Material");
        const auto source = material.group("@Representations", "Enumeration<Representation>")
                                .group("0", "GGXSpecularModel")
                                .group("@Resources", "Collection<ResourceOperator>")
                                .group("SpecularAmount", "ArithmeticResourceOperator")
                                .set("Operation", operation)
                                .group("Operands", "Enumeration<ResourceOperator>");
        for (size_t i = 0; i < operands.size(); ++i) {
            source.group(std::to_string(i), "ResourceLookupOperator")
                .list("ResourceLocations", {"value" + std::to_string(i)});
            material.group("@Resources", "ResourceCollection")
                .group("value" + std::to_string(i), "Uniform")
                .set("Data", {operands[i]});
        }
        OpenedFile file(builder);
        const auto& node = file.get<container::ZelResourceOperatorNode>(
            "@Materials/M/@Representations/0/@Resources/SpecularAmount");
        // Stays like this if reading throws, so refusals and results are compared in the same way
        // below.
        Floats result = kRefused;
        try {
            result = valuesOf(makeResourceFromOperatorNode(node)->loadTexture({}));
        } catch (const std::runtime_error& error) {
            EXPECT_STREQ(error.what(), "Invalid resource from resource operator node");
        }
        EXPECT_EQ(result, value) << operation << " of " << operands.size();
    }
}

TEST(ResourceReading, OperandsThatLinksRepeatWithoutEndAreRefused)
{
    // Both operands of each sum add the same two operands again.
    ZelFileBuilder builder;
    const auto material = builder.group("@Materials", "Collection<Material>").group("M", "Material");
    material.group("@Resources", "ResourceCollection").group("one", "Uniform").set("Data", {1.0f});
    const auto addSum = [](const GroupBuilder& parent, std::string_view name) {
        return parent.group(name, "ArithmeticResourceOperator").set("Operation", "add");
    };
    constexpr char kOperands[] = "Operands", kList[] = "Enumeration<ResourceOperator>";
    // lists[i] holds the operands of the sums at depth i; the first belongs to the outermost sum.
    std::vector<GroupBuilder> lists{addSum(material, "sum").group(kOperands, kList)};
    const std::string all = "@Materials/M/sum";
    std::string eight = all;
    for (int i = 0; i < 40; ++i) {
        // Operand 0 gets a new list, and operand 1 is linked to that same list. Each step so adds
        // two sums to the file but doubles the number of paths through it.
        lists.push_back(addSum(lists[i], "0").group(kOperands, kList));
        addSum(lists[i], "1").hardLink(kOperands, lists.back());
        // Skipping the first two steps makes this path 38 operands long instead of 40, which leads
        // to a sum with three doublings from there down: 2 x 2 x 2 = 8.
        if (i >= 2)
            eight += "/Operands/0";
    }
    for (const char* name : {"0", "1"})
        lists.back().group(name, "ResourceLookupOperator").list("ResourceLocations", {"one"});

    OpenedFile file(builder);
    const auto read = [&](const std::string& path) {
        return makeResourceFromOperatorNode(file.get<container::ZelResourceOperatorNode>(path));
    };
    // Proves that operands reached by links count each time they are named, so it is the amount
    // that is refused next: the outermost sum would have 2^41 values to add, more than two million
    // million.
    EXPECT_EQ(valuesOf(read(eight)->loadTexture({})), Floats{8});
    EXPECT_THROW(read(all), std::runtime_error);
}

} // namespace
} // namespace zel::items
