/*
 * Checks the writing side of resource look-ups: naming locations, creating resources and their
 * collections, storing textures, and noting layouts and color specifications. Most tests build one
 * material with a specular color, open it, change it through the look-up and read the result back
 * from the same open file. A refused call must leave the content as it was. The scope passed to a
 * call decides whether resources belong to the material, to an edit or to the whole file.
 */
#include "nodes/lookup_writing.h"

#include <numeric>

#include <gtest/gtest.h>

#include "container/material_node.h"
#include "nodes/resource_nodes.h"
#include "nodes/texture_reading.h"
#include "support/opened_file.h"

namespace zel::nodes {
namespace {

using container::ZelBaseNode;
using container::ZelMaterialNode;
using test::GroupBuilder;
using test::OpenedFile;
using test::ZelFileBuilder;
using Floats = std::vector<float>;
using Locations = std::vector<std::string>;
using Texture = base::Texture<float>;

/// A material whose specular colour has these locations.
struct SpecularColor
{
    explicit SpecularColor(const Locations& locations)
    {
        // An empty list isn't written, so the look-up then has no dataset of locations.
        if (!locations.empty())
            lookup.list("ResourceLocations", locations);
    }

    // The order of these members matters: each one is initialized from those above it, and the
    // constructor's body fills in the look-up after all of them.
    ZelFileBuilder builder;
    GroupBuilder material = builder.group("@Materials", "Collection<Material>").group("M", "Material");
    GroupBuilder resources = material.group("@Resources", "ResourceCollection");
    GroupBuilder lookup = material.group("@Representations", "Enumeration<Representation>")
                              .group("0", "GGXSpecularModel")
                              .group("@Resources", "Collection<ResourceOperator>")
                              .group("Color", "ResourceLookupOperator");
};

/// An empty texture, with the collections on the way.
GroupBuilder addResource(const GroupBuilder& parent, const std::string& path)
{
    // Takes off one name at a time. "SpecularModel/Color/1" makes the collections "SpecularModel"
    // and "Color" and then the texture "1".
    const size_t end = path.find('/');
    if (end == path.npos)
        return parent.group(path, "Data");
    const std::string name = path.substr(0, end);
    // HDF5 can only answer this for a link whose parents exist, which holds here because the name
    // has no slash. Zero means that there is no link and a negative value is a failure; both count
    // as new. An existing collection is opened without a type, so paths can share their beginning.
    const bool isNew = H5Lexists(parent.id(), name.c_str(), H5P_DEFAULT) <= 0;
    return addResource(parent.group(name, isNew ? "ResourceCollection" : ""), path.substr(end + 1));
}

ZelResourceLookupOperatorNode& getLookup(OpenedFile& file)
{
    return file.get<ZelResourceLookupOperatorNode>("@Materials/M/@Representations/0/@Resources/Color");
}

// Gives the path below the resource collection, or "none" for null, so that a failed creation
// shows up as a readable difference.
std::string pathOf(const ZelResourceNode* resource)
{
    return resource ? buildResourceNodePath(*resource) : "none";
}

/// Values that count up from `first` through the texture's memory.
Texture countUp(const base::ImageExtents& extents, float first = 0)
{
    // The channels of a texel lie next to each other, then come the texels of a row, the rows and
    // the slices. Texel 1 of a texture with six channels therefore starts at 6.
    Texture texture(extents);
    std::iota(texture.data(), texture.dataEnd(), first);
    return texture;
}

Floats readValues(OpenedFile& file, const std::string& resource)
{
    const auto texture = readTexture(file.get("@Materials/M/@Resources/" + resource), 0, true);
    // No texture gives an empty list, which differs from every list of values expected in these
    // tests.
    return texture ? Floats(texture->data(), texture->dataEnd()) : Floats();
}

TEST(ResourceLocations, ListsGrowByNamesThatNothingElseHas)
{
    // One new location gets a plain name and several get numbers below it. If the plain name is
    // taken, the number goes onto the name itself, as in "SpecularModel/Color1/1". A list that
    // ends in a number is continued with the next free one: after "base/1", with "base/3" in use,
    // come "base/2" and "base/4". Present entries keep their spelling, even the slashes of
    // "/Color/".
    const struct
    {
        const char* name;
        Locations present, locations;
        size_t count;
        Locations expected;
    } cases[] = {
        {"first", {}, {}, 1, {"SpecularModel/Color"}},
        {"first ones",
         {},
         {},
         3,
         {"SpecularModel/Color/1", "SpecularModel/Color/2", "SpecularModel/Color/3"}},
        {"first of a second layer", {"SpecularModel/Color"}, {}, 1, {"SpecularModel/Color1"}},
        {"first ones of a second layer",
         {"SpecularModel/Color/1"},
         {},
         2,
         {"SpecularModel/Color1/1", "SpecularModel/Color1/2"}},
        {"second", {}, {"/Color/"}, 2, {"/Color/", "Color1"}},
        {"second in use", {"Color1"}, {"Color"}, 2, {"Color", "Color2"}},
        {"numbered", {}, {"base/1", "base/2"}, 4, {"base/1", "base/2", "base/3", "base/4"}},
        {"numbered in use", {"base/1", "base/3"}, {"base/1"}, 3, {"base/1", "base/2", "base/4"}},
        {"numbered by the other separator", {}, {"base\\1"}, 2, {"base\\1", "base\\2"}},
        {"shorter", {}, {"a", "b", "c"}, 1, {"a"}},
        {"none left", {}, {"a", "b"}, 0, {}},
    };
    for (const auto& [name, present, locations, count, expected] : cases) {
        const SpecularColor color(locations);
        // These exist in the material without being in the list, so a new name must be checked
        // against the resources and not only against the other locations.
        for (const std::string& path : present)
            addResource(color.resources, path);
        OpenedFile file(color.builder);
        EXPECT_TRUE(setNumResourceLocations(getLookup(file), count, EditState::Default)) << name;
        EXPECT_EQ(readResourceLocations(getLookup(file)), expected) << name;
    }
}

TEST(ResourceLocations, NewResourcesLeaveOthersInTheirPlace)
{
    const SpecularColor color({"/Gloss/", "new/Gloss", ""});
    for (const char* path : {"Gloss", "0_Gloss"})
        addResource(color.resources, path);
    OpenedFile file(color.builder);
    auto& lookup = getLookup(file);
    // Reads the list anew on each call, because creating a resource may change its location.
    const auto first = [&] { return readResourceLocations(lookup)[0]; };

    // "Gloss" and "0_Gloss" are taken, so the number in front rises to 1. The look-up must then
    // point to the new name, or it would still lead to the old resource.
    EXPECT_EQ(pathOf(createUniformResourceAtLocation(lookup, 0, EditState::Default)), "1_Gloss");
    EXPECT_EQ(first(), "1_Gloss");
    const auto create = [&](size_t index, EditState scope) {
        return createUniformResourceAtLocation(lookup, index, scope);
    };
    EXPECT_EQ(pathOf(create(1, EditState::Default)), "new/Gloss");
    EXPECT_EQ(create(2, EditState::Default), nullptr) << "an empty location";
    EXPECT_EQ(create(3, EditState::Default), nullptr) << "no location";
    // The name taken above belongs to the material's scope. In the file's scope it is still free,
    // so it needs no number.
    EXPECT_EQ(pathOf(create(1, EditState::File)), "new/Gloss") << "another scope";
}

TEST(ResourceLocations, WhatCantBeStoredLeavesNothingBehind)
{
    const SpecularColor color({"a/b/c", "d"});
    color.resources.group("a", "ResourceCollection").set("b", 1.0f); // where a collection would have to be
    // This link leads nowhere, yet it takes up the name "d".
    color.resources.softLink("d", "nowhere");
    OpenedFile file(color.builder);
    // Two channels for two locations can be shared out, so the refusal must come from the places
    // and not from the texture.
    const std::vector<base::Texture<float>> levels{base::Texture<float>(1, 1, 1, 2)};
    EXPECT_FALSE(storeLookupResources(getLookup(file), levels, {}, false, EditState::Default));
    // The link without a target and the plain dataset are no nodes and don't appear among the
    // children. Anything else in these lists would be left over from the failed attempt.
    EXPECT_EQ(file.get("@Materials/M/@Resources").listChildNames(), Locations{"a"});
    EXPECT_EQ(file.get("@Materials/M/@Resources/a").listChildNames(), Locations());
}

TEST(ResourceLocations, ScopesAreCreatedWhenSomethingIsStored)
{
    SpecularColor color({"a"});
    const auto inside = color.material.group("@Melidus", "Collection<MelidusTool>")
                            .group("melidus.edit", "MelidusEdit")
                            .group("inside", "ResourceLookupOperator");
    OpenedFile file(color.builder);
    auto& edited = file.get<ZelResourceLookupOperatorNode>("@Materials/M/@Melidus/melidus.edit/inside");
    // The material lies outside the edit, but with the scope InProgress it must reach the same
    // collection as the look-up inside.
    auto& material = file.get<ZelMaterialNode>("@Materials/M");
    const struct
    {
        const char* name;
        ZelBaseNode* node;
        EditState scope;
        const char* path;
    } cases[] = {
        {"of the material", &getLookup(file), EditState::Default,
         "/org.zelmd.Materials/M/org.zelmd.Resources"},
        {"of the edit", &edited, EditState::Default,
         "/org.zelmd.Materials/M/org.zelmd.Melidus/melidus.edit/EditInProgress/InputResources"},
        {"of the edit, from outside", &material, EditState::InProgress,
         "/org.zelmd.Materials/M/org.zelmd.Melidus/melidus.edit/EditInProgress/InputResources"},
        {"of the file", &edited, EditState::File, "/org.zelmd.Resources"},
    };
    // Looking for a scope must not create it. This has to come before the loop, which creates
    // both.
    EXPECT_EQ(findResourceScopeCollection(edited, EditState::Default), nullptr);
    EXPECT_EQ(findResourceScopeCollection(edited, EditState::File), nullptr);
    for (const auto& [name, node, scope, path] : cases) {
        const auto* collection = getOrCreateResourceScopeCollection(*node, scope);
        ASSERT_NE(collection, nullptr) << name;
        EXPECT_EQ(collection->getPath(), path) << name;
        // Finding gives the very node that was just created and not a second object for the same
        // path.
        EXPECT_EQ(findResourceScopeCollection(*node, scope), collection) << name;
    }
    // A scope without a value names no collection, so nothing is created.
    EXPECT_EQ(getOrCreateResourceScopeCollection(material, {}), nullptr);
}

TEST(ResourceLocations, AClassIsSearchedInEveryScope)
{
    SpecularColor color({"a"});
    color.resources.group("a", "Data");
    // The same name stands for data in the material and for a uniform in the file.
    color.builder.group("@Resources", "ResourceCollection").group("a", "Uniform");
    OpenedFile file(color.builder);
    const auto& lookup = getLookup(file);
    // Without a class the material's resource wins, being nearer. Asking for a uniform passes over
    // it and goes on to the file's scope instead of giving up at the first match of the name.
    EXPECT_EQ(container::resolveResourceLocation(lookup, 0), &file.get("@Materials/M/@Resources/a"));
    EXPECT_EQ(container::resolveResourceLocation<container::ZelUniformNode>(lookup, 0),
              &file.get("@Resources/a"));
    EXPECT_EQ(container::resolveResourceLocation<container::ZelSpectrumNode>(lookup, 0), nullptr);
    EXPECT_EQ(container::resolveResourceLocation(lookup, 1), nullptr);
}

TEST(ResourceLocations, ResourcesShareTheChannelsOfATexture)
{
    const SpecularColor color({"a", "new/b"});
    // Stored by columns.
    color.resources.group("a", "Data")
        .set("Data", Floats(4), {2, 2, 1})
        .list("Layout", {"U", "V", "C"})
        .set("WidthMM", 5.0f);
    // From here on one open file goes through all the calls, so each store works on what the one
    // before left.
    OpenedFile file(color.builder);
    auto& lookup = getLookup(file);
    const auto store = [&](const base::ImageExtents& extents, const std::vector<uint64_t>& furtherExtents) {
        return storeLookupResources(lookup, std::array{countUp(extents)}, furtherExtents, false,
                                    EditState::Default);
    };

    // Five channels can't be split between two locations. With further extents it is the first of
    // them that is split, so 3 by 2 fails although six channels in all would do.
    EXPECT_FALSE(store({2, 1, 1, 5}, {}));
    EXPECT_FALSE(store({2, 1, 1, 6}, {3, 2})) << "three can't be shared out";
    // The first location could have been written before the second failed, so both are checked:
    // the old zeros are still there, and "new/b" wasn't created.
    EXPECT_EQ(readValues(file, "a"), Floats(4));
    EXPECT_EQ(findResourceNode(findResourceScopeCollection(lookup, EditState::Default), "new/b"), nullptr);

    ASSERT_TRUE(store({2, 1, 1, 6}, {}));
    // Each resource takes three of the six channels from both texels: 0 to 2 and 6 to 8 go here, 3
    // to 5 and 9 to 11 to the other.
    EXPECT_EQ(readValues(file, "a"), (Floats{0, 1, 2, 6, 7, 8}));
    EXPECT_EQ(readValues(file, "new/b"), (Floats{3, 4, 5, 9, 10, 11}));
    // New data replace the old ones in the same resource, whose other facts have to survive.
    EXPECT_EQ(getWidthMM(file.get("@Materials/M/@Resources/a")), 5);

    // The 4 is split into 2 and 2, so each resource gets 2 by 2 values for a texel. Its data have
    // four axes: rows, columns and the two further ones.
    ASSERT_TRUE(store({2, 1, 1, 8}, {4, 2}));
    EXPECT_EQ(readValues(file, "a"), (Floats{0, 1, 2, 3, 8, 9, 10, 11}));
    EXPECT_EQ(getDataNumDims(file.get("@Materials/M/@Resources/a")), 4);

    // Of two slices with a column of two texels each. Read flat, a texel has its values from both slices.
    ASSERT_TRUE(store({1, 2, 2, 2}, {}));
    // A value is 4 * slice + 2 * row + channel. Channel 0 of the first row is 0 and 4, and of the
    // second row 2 and 6.
    EXPECT_EQ(readValues(file, "a"), (Floats{0, 4, 2, 6}));
    EXPECT_EQ(readValues(file, "new/b"), (Floats{1, 5, 3, 7}));
}

TEST(ResourceLocations, CollectionsNeverGiveWayToData)
{
    const SpecularColor color({"base", "/"});
    // The location "base" names the collection around this texture. Storing data in its place
    // would take the texture away with it.
    addResource(color.resources, "base/1").set("Data", Floats{7});
    OpenedFile file(color.builder);
    auto& lookup = getLookup(file);
    const auto store = [&] {
        // One channel for each location, so the number of channels gives no reason to refuse.
        return storeLookupResources(lookup, std::array{countUp({2, 2, 1, 2})}, {}, false, EditState::Default);
    };
    EXPECT_FALSE(store());
    EXPECT_EQ(readValues(file, "base/1"), Floats{7});
}

TEST(ResourceLocations, ResourcesTakeTheirLayoutAndColors)
{
    SpecularColor color({"a", "missing"});
    color.resources.group("a", "Data").set("Data", Floats{1, 2, 3, 4, 5, 6}, {2, 3, 1});
    const auto specs = color.builder.group("@ColorSpecs", "Collection<ColorSpec>");
    for (const char* name : {"stated", "written"})
        specs.group(name, "ColorSpec");
    // This is the weaker statement: it holds as long as the resource has no link of its own.
    color.material.group("@Representations/0/@MetaData", "RepresentationInfo")
        .set("RColorSpec", std::string_view("stated"));
    OpenedFile file(color.builder);
    auto& lookup = getLookup(file);
    auto& texture = file.get("@Materials/M/@Resources/a");

    EXPECT_EQ(findResourceColorSpecNode(lookup)->name(), "stated");
    // Succeeds although the second location has no resource; the link is written to the one that
    // exists.
    EXPECT_TRUE(writeResourceColorSpecLink(
        lookup, file.get<container::ZelColorSpecNode>("@ColorSpecs/written"), EditState::Default));
    EXPECT_EQ(findResourceColorSpecNode(lookup)->name(), "written");
    std::string link;
    EXPECT_TRUE(texture.readLatin1StringDataset("ColorSpec", link));
    EXPECT_EQ(link, "/org.zelmd.ColorSpecs/written");

    const std::wstring names[] = {L"U", L"V", L"C"};
    // This is the library's function for axis names, not a lambda like the ones in the tests
    // above.
    EXPECT_TRUE(store(lookup, names, EditState::Default));
    // The image must read the same under its new names. The old memory taken by columns would give
    // 1, 4, 2, 5, 3, 6.
    EXPECT_EQ(readValues(file, "a"), (Floats{1, 2, 3, 4, 5, 6})) << "new names move nothing";
    EXPECT_FALSE(store(lookup, names, EditState::File)) << "no resources there";
    // In the file's scope the names go to the metadata of the look-up, which must exist
    // beforehand: the same call failed without them.
    lookup.createChild("org.zelmd.MetaData", container::ZelMetaDataNode::staticTypeKey(), false);
    EXPECT_TRUE(store(lookup, names, EditState::File));
    Locations stored;
    EXPECT_TRUE(lookup.getChild("org.zelmd.MetaData")->readStringListDataset("Dimensions", stored));
    // The metadata get V, U, C and not the names that were passed.
    EXPECT_EQ(stored, (Locations{"V", "U", "C"})) << "older files read the data by these";
}

TEST(ResourceLocations, NothingIsStoredInAReadOnlyFile)
{
    const SpecularColor color({"a", "b"});
    color.resources.group("a", "Data").set("Data", Floats(4), {2, 2, 1});
    // The second argument opens the file for reading only. The calls below ask for things that the
    // tests above do successfully in a writable file, so this alone must make them fail.
    OpenedFile file(color.builder, true);
    auto& lookup = getLookup(file);
    EXPECT_FALSE(setNumResourceLocations(lookup, 1, EditState::Default));
    EXPECT_EQ(createUniformResourceAtLocation(lookup, 1, EditState::Default), nullptr);
    EXPECT_EQ(getOrCreateResourceScopeCollection(lookup, EditState::File), nullptr);
    EXPECT_FALSE(
        storeLookupResources(lookup, std::array{countUp({2, 2, 1, 2})}, {}, false, EditState::Default));
    EXPECT_FALSE(store(lookup, std::array<std::wstring, 3>{L"V", L"U", L"C"}, EditState::Default));
    // Shortening the list to one entry was refused, so both are still there.
    EXPECT_EQ(readResourceLocations(lookup).size(), 2);
}

} // namespace
} // namespace zel::nodes
