/*
 * Checks how resource items are written into the nodes of a representation and read back. A test
 * mostly builds a file with one SVBRDF, stores an item for a parameter of one of its models and
 * compares what readRepresentationItem finds there. An item remembers in its locations where its
 * resources are, which lets a later store leave unchanged data alone. A ResourceLookupMap carries
 * what was created from store to store, for sharing, and can keep it or remove it again. Counting
 * the resource nodes shows whether anything was written.
 */
#include "items/storing/resource_storing.h"

#include <functional>
#include <sstream>

#include <gtest/gtest.h>

#include "container/node_walk.h"
#include "items/format_version_rules.h"
#include "items/item_reading.h"
#include "items/made_resource.h"
#include "nodes/resource_nodes.h"
#include "support/material_builder.h"
#include "support/opened_file.h"

namespace zel::items {
namespace {

using base::TextureChannel;
using container::ZelRepresentationNode;
using container::ZelResourceNode;
using nodes::ResourceOperation;
using P = nodes::RepresentationParameter;

/// An SVBRDF with a diffuse and a specular model, open for changes.
struct StoredFile : test::OpenedFile
{
    using Build = std::function<void(test::MaterialBuilder&, test::MaterialBuilder::Svbrdf&)>;

    // The builder is a temporary that has done its work, including the caller's additions, by the
    // time the file is opened.
    explicit StoredFile(const Build& build = {}) : OpenedFile(Builder(build)) {}

    // Index 0 is the diffuse model and 1 the specular one; tests that add a model to the operands
    // reach it by the next number.
    ZelRepresentationNode& model(int index)
    {
        return get<ZelRepresentationNode>("@Materials/Fabric/@Representations/0/@Operands/" +
                                          std::to_string(index));
    }
    // Counts the data nodes in the whole file, not the collections around them, so resources that
    // no parameter uses any longer count, too.
    size_t countResources()
    {
        const auto resources = container::collectDescendants<ZelResourceNode>(*(**this).root());
        return std::ranges::count(resources, false, &ZelResourceNode::isCollection);
    }

private:
    // All the building happens in the constructor, because the base class wants a finished builder
    // before StoredFile has any members.
    struct Builder : test::ZelFileBuilder
    {
        explicit Builder(const Build& build)
        {
            test::MaterialBuilder material(*this);
            auto svbrdf = material.addSvbrdf();
            if (build)
                build(material, svbrdf);
        }
    };
};

bool storeAndKeep(ZelResourceItem& item, ZelRepresentationNode& model, P parameter, bool onlyValid = true)
{
    // A new map for each call: whatever a later store recognizes, it knows from the item and the
    // file, not from this map.
    ResourceLookupMap map;
    const bool isStored = store(item, model, parameter, onlyValid, map);
    map.keepCreated();
    return isStored;
}

// Changes the resource itself, not a copy, and passes it on so that it fits into a table.
ResourcePointer changed(ResourcePointer resource, const std::function<void(Resource&)>& change)
{
    change(*resource);
    return resource;
}

TEST(ResourceStoring, WhatIsWrittenReadsBackAndIsNotWrittenAgain)
{
    const SizeMM size{20, 10};
    const std::vector<MadeLevel> small{{2, 1, 3, {1, 2, 3, 4, 5, 6}}};
    // As many wavelengths as the texels have channels.
    const auto nm = std::vector<float>{400, 500, 600};
    const struct
    {
        const char* name;
        P parameter;
        // Several cases differ from a neighbor in one respect. "one texel" and "value" both hold a
        // single texel, but only the first is a texture, which has to survive the file. "planes"
        // has two planes of different extents that may not be merged on the way.
        ResourcePointer resource;
    } cases[] = {
        {"colour", P::SpecularColor,
         makeTexture({small}, size, TextureChannel::Color, color::defaultSrgbColorSpec())},
        {"spectral colour", P::SpecularColor,
         makeTexture({small}, size, TextureChannel::Color, color::makeSpectralColorSpec(nm, "spectral"))},
        {"from the bottom", P::SpecularNormal,
         changed(makeTexture({small}, size, TextureChannel::Normal),
                 [](Resource& texture) { texture.textureOrigin = base::TextureOrigin::BottomLeft; })},
        {"without a size", P::SpecularLobes, makeTexture({small})},
        {"mip map", P::SpecularLobes, makeTexture({{{2, 2, 1, {1, 2, 3, 4}}, {1, 1, 1, {2.5f}}}}, size)},
        {"half", P::SpecularLobes,
         changed(makeTexture({small}, size),
                 [](Resource& texture) { texture.storageKind = Resource::StorageKind::Half; })},
        {"planes", P::SpecularNormal, makeTexture({small, {{1, 1, 1, {7}}}}, size, TextureChannel::Normal)},
        {"one texel", P::SpecularLobes, makeTexture({{{1, 1, 2, {1, 2}}}}, size)},
        {"value", P::SpecularLobes, makeConstantResource(Floats{1, 2}, TextureChannel::Lobe)},
        {"names of other axes", P::SpecularLobes,
         changed(makeTexture({small}, size),
                 [](Resource& texture) {
                     texture.dimensionNames = {L"V", L"U"};
                 })},
        {"stored by columns", P::SpecularLobes,
         changed(makeTexture({small}, size),
                 [](Resource& texture) {
                     texture.dimensionNames = {L"U", L"V", L"Params"};
                 })},
    };
    for (const auto& [name, parameter, resource] : cases) {
        SCOPED_TRACE(name);
        // Each case gets its own file, so that the count of resources and the names of the nodes
        // don't depend on the cases before.
        StoredFile file;
        ZelResourceItem item(resource);
        ASSERT_TRUE(storeAndKeep(item, file.model(1), parameter));

        const auto read = readRepresentationItem(file.model(1));
        // Belongs to the item that was read, which therefore has to live until the end of the
        // loop.
        ZelResourceItem* found = read->getKeyedChild(parameter);
        ASSERT_TRUE(found);
        // The store noted in the item where it wrote; a reader has to arrive at the same places,
        // or the next store couldn't tell that nothing changed.
        EXPECT_EQ(found->locations, item.locations);
        const Resource& back = *found->resource();
        ASSERT_EQ(back.planes.size(), resource->planes.size());
        for (size_t i = 0; i < back.planes.size(); ++i) {
            ASSERT_EQ(back.planes[i].levels->size(), resource->planes[i].levels->size());
            for (size_t level = 0; level < back.planes[i].levels->size(); ++level)
                EXPECT_EQ(valuesOf((*back.planes[i].levels)[level]),
                          valuesOf((*resource->planes[i].levels)[level]));
        }
        EXPECT_EQ(back.channel, resource->channel);
        EXPECT_EQ(back.storageKind, resource->storageKind);
        EXPECT_EQ(back.isTexture, resource->isTexture);
        EXPECT_EQ(back.widthMM, resource->widthMM);
        EXPECT_EQ(back.heightMM, resource->heightMM);
        // The origin is expected back only for textures with a size; without one the default is
        // read.
        EXPECT_EQ(back.textureOrigin,
                  resource->widthMM > 0 ? resource->textureOrigin : base::TextureOrigin());
        // Compares the pointers first, because both are null for textures without a specification,
        // and only then the contents.
        EXPECT_TRUE(back.colorSpec() == resource->colorSpec() ||
                    back.colorSpec()->equals(*resource->colorSpec()));

        const size_t numResources = file.countResources();
        // Both the item that was stored and the one that was read must recognize their data in the
        // file.
        for (ZelResourceItem* again : {&item, found}) {
            const auto locations = again->locations;
            EXPECT_TRUE(storeAndKeep(*again, file.model(1), parameter));
            EXPECT_EQ(again->locations, locations);
            EXPECT_EQ(file.countResources(), numResources);
        }
    }
}

TEST(ResourceStoring, OnlyWhatChangedIsWrittenAndNothingIsOverwritten)
{
    StoredFile file([](auto& material, auto& svbrdf) {
        material.set(svbrdf.specular, "Lobes",
                     {.width = 2, .values = {1, 2}, .sizeMM = 10, .origin = "TOP_LEFT"});
    });
    const auto read = readRepresentationItem(file.model(1));
    ZelResourceItem& item = *read->getKeyedChild(P::SpecularLobes);
    const auto locations = item.locations;
    Resource& lobes = *item.resource();
    // Looks the node up anew on every call, since a store can give the item another location.
    const auto stored = [&]() -> ZelResourceNode& {
        return file.get("@Materials/Fabric/@Resources/" + item.locations.at(0));
    };
    // The two texels, followed by the width in millimetres.
    const auto readValues = [&] {
        Floats values(2);
        stored().readDataset("Data", values.data(), 2);
        values.push_back(nodes::getWidthMM(stored()));
        return values;
    };

    const struct
    {
        const char* name;
        std::function<void()> change;
        // How many resource nodes the step adds. A change adds a node and leaves the old one as it
        // is.
        size_t numNew;
        // The steps build on each other: halving turns 1 and 2 into 0.5 and 1, and dividing by 0.5
        // brings them back. That the result then equals the very first node doesn't matter, a new
        // one is written all the same. In the last step the item stays as it is and the file is
        // zeroed behind its back, so comparing with what the item once read wouldn't be enough.
        Floats expected;
    } steps[] = {
        {"nothing", [] {}, 0, {1, 2, 10}},
        {"size", [&] { lobes.widthMM = 20; }, 1, {1, 2, 20}},
        {"texels", [&] { lobes.divideByConstant(2); }, 1, {0.5f, 1, 20}},
        {"both",
         [&] {
             lobes.divideByConstant(0.5f);
             lobes.widthMM = 10;
         },
         1,
         {1, 2, 10}},
        {"the file",
         [&] {
             stored().writeDataset("Data", Floats(2).data(), {{1, 2, 1}});
         },
         1,
         {1, 2, 10}},
    };
    for (const auto& [name, change, numNew, expected] : steps) {
        SCOPED_TRACE(name);
        const size_t before = file.countResources();
        change();
        EXPECT_TRUE(storeAndKeep(item, file.model(1), P::SpecularLobes));
        EXPECT_EQ(file.countResources(), before + numNew);
        EXPECT_EQ(readValues(), expected);
    }
    // Back to the first location, whose node must still have its first contents after all the
    // steps.
    item.locations = locations;
    EXPECT_EQ(readValues(), (Floats{1, 2, 10}));
}

std::unique_ptr<ZelResourceItem> makeValue(float value)
{
    return makeConstantResourceItem({&value, 1}, TextureChannel::Lobe);
}

// Appends the operands in the order given, which matters for subtracting and dividing. Without
// operands it yields an operator that has nothing to work on.
std::unique_ptr<ZelResourceItem> makeOperator(ResourceOperation operation, auto... operands)
{
    auto item = std::make_unique<ZelResourceItem>();
    item->operation = operation;
    (item->appendOperand(std::move(operands)), ...);
    return item;
}

std::unique_ptr<ZelResourceItem> disabled(std::unique_ptr<ZelResourceItem> item)
{
    // Marks the item itself, so for an operator its operands stay enabled.
    item->enabled = false;
    return item;
}

/// "sub(1,!2,)": the second operand is disabled.
std::string describe(const ZelResourceItem* item)
{
    // A parameter that isn't in the file has no item, which differs from an item that is disabled.
    if (!item)
        return "none";
    std::ostringstream text;
    text << (item->enabled ? "" : "!");
    if (item->isLeaf()) {
        // The mean of a constant with one channel is its value, so a leaf reads as that number.
        text << item->resource()->meanValue();
        return text.str();
    }
    text << item->operation.narrowName() << "(";
    for (const auto& operand : item->operands())
        text << describe(operand.get()) << ",";
    text << ")";
    return text.str();
}

TEST(ResourceStoring, OperatorsKeepTheOperandsThatCount)
{
    // Adds a second place for the same items: a model within an edit in progress, where disabled
    // operands are kept as well.
    StoredFile file([](auto& material, auto&) {
        material.group()
            .group("@Melidus", "Collection<MelidusTool>")
            .group("melidus.edit", "MelidusEdit")
            .group("EditInProgress", "Regular")
            .group("InputSemantics", "Collection<Representation>")
            .group("0", "WardSpecularModel");
    });
    auto& edited = file.get<ZelRepresentationNode>(
        "@Materials/Fabric/@Melidus/melidus.edit/EditInProgress/InputSemantics/0");
    using enum nodes::ResourceOperation::Value;
    // One after the other in the same place, so that nothing of an earlier one may stay.
    const struct
    {
        std::unique_ptr<ZelResourceItem> item;
        // What is read back after storing only what is valid, and after storing everything. An
        // operator left with one operand is replaced by it: div(!7,8,) becomes 8 when only valid
        // parts count. If the operator was disabled, the operand takes that over, so !add(1,)
        // becomes !1. "none" also means that the parameter of the case before has to go.
        const char *valid, *all;
    } cases[] = {
        {makeOperator(Subtract, makeValue(1), makeValue(2), makeValue(3)), "sub(1,2,3,)", "sub(1,2,3,)"},
        {makeOperator(Add, makeValue(4), disabled(makeValue(5)), makeValue(6)), "add(4,6,)", "add(4,!5,6,)"},
        {makeOperator(Add, makeValue(4), makeOperator(Multiply, makeValue(5), makeValue(6))),
         "add(4,mul(5,6,),)", "add(4,mul(5,6,),)"},
        {makeOperator(Divide, disabled(makeValue(7)), makeValue(8)), "8", "div(!7,8,)"},
        {makeOperator(Divide, disabled(makeValue(7))), "none", "!7"},
        {disabled(makeOperator(Add, makeValue(1), makeValue(2))), "none", "!add(1,2,)"},
        {disabled(makeOperator(Add, makeValue(1))), "none", "!1"},
        {makeOperator(Divide), "none", "none"},
        {disabled(makeValue(9)), "none", "!9"},
    };
    for (const auto& [item, valid, all] : cases) {
        // Storing nothing is a success, too: the cases that read "none" still return true.
        EXPECT_TRUE(storeAndKeep(*item, file.model(1), P::SpecularLobes, true));
        EXPECT_EQ(describe(readRepresentationItem(file.model(1))->getKeyedChild(P::SpecularLobes)), valid);
        EXPECT_TRUE(storeAndKeep(*item, edited, P::SpecularLobes, false));
        EXPECT_EQ(describe(readRepresentationItem(edited)->getKeyedChild(P::SpecularLobes)), all);
    }
    // A leaf without a resource, unlike a disabled one, which has its values.
    const auto makeMissing = [] { return std::make_unique<ZelResourceItem>(ResourcePointer()); };
    // Beside a single value the missing resource doesn't make the store fail; beside two values it
    // does, and so does an item that has neither a resource nor an operation.
    EXPECT_TRUE(
        storeAndKeep(*makeOperator(Add, makeValue(1), makeMissing()), file.model(1), P::SpecularLobes));
    EXPECT_FALSE(storeAndKeep(*makeOperator(Add, makeValue(1), makeValue(2), makeMissing()), file.model(1),
                              P::SpecularLobes));
    EXPECT_FALSE(storeAndKeep(*std::make_unique<ZelResourceItem>(), file.model(1), P::SpecularLobes));
}

TEST(ResourceStoring, AFailedStoreLeavesNoResources)
{
    StoredFile file;
    const size_t before = file.countResources();
    // Used directly instead of through storeAndKeep, which would settle that the nodes stay.
    ResourceLookupMap map;
    ZelResourceItem item(makeTexture({{{2, 1, 1, {1, 2}}}, {{1, 1, 1, {3}}}}));
    ASSERT_TRUE(store(item, file.model(1), P::SpecularLobes, true, map));
    EXPECT_GT(file.countResources(), before);
    // The store above succeeded; this call plays the part of a caller that gives up later, for
    // instance because another parameter failed.
    map.removeCreated();
    EXPECT_EQ(file.countResources(), before);
    // Its look-up leads nowhere now.
    EXPECT_TRUE(storeAndKeep(item, file.model(1), P::SpecularLobes));
    EXPECT_EQ(
        readRepresentationItem(file.model(1))->getKeyedChild(P::SpecularLobes)->resource()->planes.size(), 2);
}

TEST(ResourceStoring, ChannelsThatHadATextureEachKeepIt)
{
    // One channel of two texels; the material gets three of them for the normal, each a resource
    // of its own.
    const test::TestTexture channel{.width = 2, .values = {0, 0}, .sizeMM = 10, .origin = "TOP_LEFT"};
    StoredFile file([&](auto& material, auto& svbrdf) {
        material.setEach(svbrdf.specular, "Normal", {channel, channel, channel});
    });
    const auto read = readRepresentationItem(file.model(1));
    ZelResourceItem& item = *read->getKeyedChild(P::SpecularNormal);
    // The new resources hold all three channels together and have to be split again. From 1 2 3 4
    // 5 6 the channels get 1 4, 2 5 and 3 6. The second has one texel but is still a texture, the
    // third is a constant without a size.
    for (const auto& resource :
         {makeTexture({{{2, 1, 3, {1, 2, 3, 4, 5, 6}}}}, {10, 10}, TextureChannel::Normal),
          makeTexture({{{1, 1, 3, {1, 2, 3}}}}, {10, 10}, TextureChannel::Normal),
          makeConstantResource(Floats{4, 5, 6}, TextureChannel::Normal)}) {
        item.setResource(resource);
        // The same item is stored twice; the second time all three parts must be recognized
        // although the resource in memory is in one piece.
        for (const char* step : {"changed", "unchanged"}) {
            const size_t before = file.countResources();
            EXPECT_TRUE(storeAndKeep(item, file.model(1), P::SpecularNormal));
            EXPECT_EQ(file.countResources() == before, step == std::string("unchanged"));
            EXPECT_EQ(item.locations.size(), 3);
            const auto back = readRepresentationItem(file.model(1));
            const Resource& normal = *back->getKeyedChild(P::SpecularNormal)->resource();
            EXPECT_EQ(valuesOf(normal.loadTexture({})), valuesOf(resource->loadTexture({})));
            EXPECT_EQ(normal.widthMM, resource->widthMM);
        }
    }
}

// A texture stored for two materials within one store moves to the resources at the root, where
// both find it. It stays with each material if it is a plain value, if the stores use different
// maps, if a nearer texture would hide it from one of them, or if a link expects it at its old
// place.
TEST(ResourceStoring, MaterialsShareATextureWhereBothFindIt)
{
    const auto texture = makeTexture({{{2, 1, 1, {1, 2}}}}, {10, 10});
    const auto value = makeConstantResource(Floats{3}, TextureChannel::Lobe);
    struct Case
    {
        const char* name;
        ResourcePointer resource;
        bool isOneStore;
        const char* taken; ///< a texture that is there already
        bool isShared;
        bool isLinked = false; ///< by another program, which finds it where it was
    };
    for (const auto& [name, resource, isOneStore, taken, isShared, isLinked] : {
             Case{"texture", texture, true, "", true},
             Case{"value", value, true, "", false},
             Case{"another store", texture, false, "", false},
             Case{"hidden from the second material", texture, true,
                  "@Materials/Silk/@Resources/SpecularModel/Lobes", false},
             Case{"linked", texture, true, "", false, true},
         }) {
        SCOPED_TRACE(name);
        struct TwoMaterials : test::ZelFileBuilder
        {
            TwoMaterials(const std::string& taken, bool isLinked)
            {
                // A soft link holds just a path, so it may be made before the material it leads
                // to.
                if (isLinked)
                    group("Favourites")
                        .softLink("texture",
                                  "/org.zelmd.Materials/Fabric/org.zelmd.Resources/SpecularModel/Lobes");
                for (const char* material : {"Fabric", "Silk"})
                    test::MaterialBuilder(*this, material).addSvbrdf();
                if (taken.empty())
                    return;
                // Cuts the path before the model's name: "@Materials/Silk/@Resources" remains, and
                // the collection and the texture are built below it.
                const size_t folder = taken.rfind("/SpecularModel");
                group(taken.substr(0, folder), "ResourceCollection")
                    .group("SpecularModel", "ResourceCollection")
                    .group("Lobes", "Data")
                    .set("Data", Floats{7}, {1, 1, 1});
            }
        };
        test::OpenedFile file{TwoMaterials(taken, isLinked)};
        ResourceLookupMap map, otherMap;
        for (const char* material : {"Fabric", "Silk"}) {
            const std::string path = std::string("@Materials/") + material + "/@Representations/0";
            auto& model = file.get<ZelRepresentationNode>(path + "/@Operands/1");
            // An old version to start from, so that a rise caused by sharing can be seen.
            file.get<ZelRepresentationNode>(path).setVersion({1, 5, 0}, false, false);
            if (material == std::string("Fabric")) // the other one needs that version, too, and states none
                model.setVersion(kUnsupportedVersion, false, false);
            // Each material has its own item without locations. All they have in common is the
            // resource and, within one store, the map.
            ZelResourceItem item(resource);
            ASSERT_TRUE(store(item, model, P::SpecularLobes, true,
                              isOneStore || material == std::string("Fabric") ? map : otherMap));
        }
        // Reads both materials only after both stores, because it takes the second one to make a
        // texture shared, and the first must still find it then.
        for (const char* material : {"Fabric", "Silk"}) {
            const std::string path = std::string("@Materials/") + material + "/@Representations/0";
            const auto& model = file.get<ZelRepresentationNode>(path + "/@Operands/1");
            EXPECT_EQ(getEffectiveRepresentationVersion(model), kUnsupportedVersion)
                << "no version is lowered";
            const auto read = readRepresentationItem(model);
            const ZelResourceItem& lobes = *read->getKeyedChild(P::SpecularLobes);
            EXPECT_EQ(valuesOf(lobes.resource()->loadTexture({})), valuesOf(resource->loadTexture({})));
            // Sharing raises the representation from 1.5.0 to 1.8.0. Without sharing nothing calls
            // for that version.
            EXPECT_EQ(file.get<ZelRepresentationNode>(path).getVersion() == (container::Version{1, 8, 0}),
                      isShared);
        }
        // The place at the root, outside of both materials, with the same names below it as in a
        // material's own collection.
        const auto* shared = (*file).root()->resolveRelativePath("org.zelmd.Resources/SpecularModel/Lobes");
        EXPECT_EQ(shared != nullptr, isShared);
    }
}

TEST(ResourceStoring, FurtherAxesStayAxes)
{
    StoredFile file(
        [](auto&, auto& svbrdf) { svbrdf.representation.group("@Operands/2", "GaussianSpecularModel"); });
    // Each texel has 3 * 2 = 6 values, which in memory count as channels; the extra extents and
    // the two further names tell how they fall into angles and parameters.
    const auto lobes = makeTexture({{{2, 1, 6, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}}}}, {10, 10});
    lobes->planes[0].extraExtents = {3, 2};
    lobes->dimensionNames = {L"V", L"U", L"Angles", L"Params"};
    lobes->storageKind = Resource::StorageKind::Half;
    ZelResourceItem item(lobes);
    for (const char* step : {"new", "unchanged"}) {
        const size_t before = file.countResources();
        ASSERT_TRUE(storeAndKeep(item, file.model(2), P::GaussianLobes));
        // Stored again, the texture must be recognized with its further axes and as half floats,
        // not taken for a changed one.
        EXPECT_EQ(file.countResources() == before, step == std::string("unchanged"));
    }
    const auto read = readRepresentationItem(file.model(2));
    const Resource& back = *read->getKeyedChild(P::GaussianLobes)->resource();
    EXPECT_EQ(back.planes[0].extraExtents, lobes->planes[0].extraExtents);
    EXPECT_EQ(back.dimensionNames, lobes->dimensionNames);
    EXPECT_EQ(back.storageKind, lobes->storageKind);
    EXPECT_EQ(valuesOf(back.loadTexture({})), valuesOf(lobes->loadTexture({})));
}

TEST(ResourceStoring, TexturesThatReadersRefuseAreRefused)
{
    StoredFile file;
    ZelResourceItem item(makeTexture({{{2, 1, 1, {1, 2}}}}, {10, 10}));
    EXPECT_TRUE(storeAndKeep(item, file.model(1), P::SpecularFresnel));
    // The same item is already in the file, yet under the new class the store has to refuse it, so
    // what is allowed is checked even when there is nothing to write.
    file.representation().writeStringDataset("RepresentationClass", {"EnergyPreservingSVBRDF"});
    EXPECT_FALSE(storeAndKeep(item, file.model(1), P::SpecularFresnel));
}

TEST(ResourceStoring, ParametersThatTheItemLacksGo)
{
    StoredFile file([](auto& material, auto& svbrdf) {
        for (const char* parameter : {"Color", "Normal", "Lobes", "Fresnel", "SpecularAmount"})
            material.set(svbrdf.specular, parameter, {.values = {1}});
        // Tints the color, whose texel is 1, to 0.5 on reading.
        svbrdf.specular.set("Modulate", {0.5f, 0.5f, 0.5f});
    });
    ZelRepresentationNode& model = file.model(1);
    // Switches the Fresnel map off without removing it, so the texture and the switch exist side
    // by side.
    model.writeBooleanDataset("Fresnel", false);
    auto item = readRepresentationItem(model);
    item->removeKeyedChild(P::SpecularNormal);
    // "Normal" was removed from the item and goes, and so does "SpecularAmount". What the item
    // still has stays.
    EXPECT_TRUE(removeOtherParameters(*item, model));
    EXPECT_TRUE(storeAndKeep(*item->getKeyedChild(P::SpecularColor), model, P::SpecularColor));
    // "Fresnel" is the map of what is switched off.
    EXPECT_EQ(nodes::findResourcesCollection(model)->listChildNames(),
              (std::vector<std::string>{"Color", "Fresnel", "Lobes"}));
    // The item was read with the tint already in it, and 0.5 is what gets stored. If the factor
    // still applied afterwards, this would read 0.5 * 0.5 = 0.25.
    EXPECT_EQ(readRepresentationItem(model)->getKeyedChild(P::SpecularColor)->getResource()->meanValue(),
              0.5f)
        << "tinted once";
}

} // namespace
} // namespace zel::items
