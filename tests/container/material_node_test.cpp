/*
 * Builds small files with ZelFileBuilder, opens them as ZelFile and checks what the nodes make of
 * them: which representation is preferred, what version a file or node gets, which resources may
 * go and where a location leads. Tests that write save the file to a temporary folder and open it
 * there; the two that only read open an image in memory. Rules with many cases are tables whose
 * rows give the input and the expected result. ResourceFile is the stock that the tests of
 * resources share, with some that must stay beside others that must go.
 */
#include "container/material_node.h"

#include <gtest/gtest.h>

#include "container/node_walk.h"
#include "container/resource_locations.h"
#include "container/resource_removal.h"
#include "container/zel_file.h"
#include "support/captured_log.h"
#include "support/zel_file_builder.h"

namespace zel::container {
namespace {

using test::GroupBuilder;
using test::ZelFileBuilder;

using Names = std::vector<std::string>;
using Versions = std::vector<std::array<int32_t, 3>>;

GroupBuilder addMaterials(const ZelFileBuilder& file)
{
    return file.group("@Materials", "Collection<Material>");
}

// The index of a version becomes the name of its representation. A first number below 0 leaves
// Version out: {-1} is padded to {-1, 0, 0} and writes nothing.
GroupBuilder addMaterial(const GroupBuilder& materials, const std::string& name, const Versions& versions)
{
    const auto material = materials.group(name, "Material");
    const auto representations = material.group("@Representations", "Enumeration<Representation>");
    for (size_t i = 0; i < versions.size(); ++i) {
        const auto representation = representations.group(std::to_string(i), "Svbrdf");
        if (versions[i][0] >= 0)
            representation.set("Version", std::vector<int32_t>(versions[i].begin(), versions[i].end()));
    }
    return material;
}

ZelMaterialNode& findMaterial(const ZelFile& file, const char* name)
{
    return *file.root()->find(kMaterials)->getChild<ZelMaterialNode>(name);
}

TEST(MaterialNode, PreferredRepresentations)
{
    // Without a stated index, the higher version comes first and equal ones keep their stored
    // order: 1.1, 1.9, 1.1 gives 1, 0, 2. A stated index goes to the front and leaves the others
    // as stored, so 2 gives 2, 0, 1. One past the end gives the stored order too, while -1 counts
    // as not stated.
    const struct
    {
        const char* name;
        Versions versions;
        std::optional<int32_t> preferred;
        std::vector<size_t> order;
        // The first in order whose version can be read. For 1.3.0 and 2.0.0 the order is 1, 0, but
        // 2.0.0 is too new, so 0 is best. It stays empty if none will do, and the getter must then
        // return null.
        std::optional<size_t> best;
    } cases[] = {
        {"by version", {{1, 1, 0}, {1, 9, 0}, {1, 1, 0}}, {}, {1, 0, 2}, 1},
        {"stated", {{1, 1, 0}, {1, 9, 0}, {1, 1, 0}}, 2, {2, 0, 1}, 2},
        {"first stated", {{1, 1, 0}, {1, 9, 0}}, 0, {0, 1}, 0},
        {"stated out of range", {{1, 1, 0}, {1, 9, 0}}, 2, {0, 1}, 0},
        {"negative", {{1, 1, 0}, {1, 9, 0}}, -1, {1, 0}, 1},
        {"too new", {{1, 3, 0}, {2, 0, 0}}, {}, {1, 0}, 0},
        {"too old or unset", {{-1}, {0, 0, 5}}, {}, {1, 0}, {}},
        {"one", {{1, 0, 0}}, 7, {0}, 0},
        {"none", {}, {}, {}, {}},
    };
    for (const auto& [name, versions, preferred, order, best] : cases) {
        ZelFileBuilder builder;
        const auto material = addMaterial(addMaterials(builder), "M", versions);
        if (preferred)
            material.set("IndexOfPreferredRepresentation", *preferred);
        const auto image = builder.image();
        const ZelFile file(image.data(), image.size(), true);
        const ZelMaterialNode& node = findMaterial(file, "M");
        EXPECT_EQ(node.getPreferredRepresentationIndices(), order) << name;
        EXPECT_EQ(node.getPreferredRepresentation(),
                  best ? node.getRepresentations()->getElement(*best) : nullptr)
            << name;
    }
}

TEST(MaterialNode, FilesGetTheLowestVersionThatTheirRepresentationsNeed)
{
    // The lowest version among all representations of all materials wins: 1.4, 1.5 and 1.2 give
    // 1.2.0. Anything above 1.0.0 needs at least 1.1.0, so 1.0.1 becomes 1.1.0. Versions that are
    // unset or too new are left out; with only a too new one the result is 1.1.0, with no material
    // at all 1.0.0.
    const struct
    {
        const char* name;
        // Shows in the result just for 0.9.0, which has to stay; from 1.0.0 on it is replaced,
        // upwards or downwards.
        std::array<int32_t, 3> before;
        std::vector<Versions> materials;
        Version after;
    } cases[] = {
        {"lowest of two materials", {1, 0, 0}, {{{1, 4, 0}}, {{1, 5, 0}, {1, 2, 0}}}, {1, 2, 0}},
        {"only one", {1, 9, 0}, {{{1, 4, 0}}}, {1, 4, 0}},
        {"first generation", {1, 5, 0}, {{{1, 0, 0}}}, {1, 0, 0}},
        {"just above it", {1, 0, 0}, {{{1, 0, 1}}}, {1, 1, 0}},
        {"unset versions don't count", {1, 0, 0}, {{{-1}, {1, 3, 0}}}, {1, 3, 0}},
        {"what only a later library can read doesn't count",
         {1, 0, 0},
         {{{1, 100, 0}, {1, 3, 0}}},
         {1, 3, 0}},
        {"nothing else", {1, 4, 0}, {{{1, 100, 0}}}, {1, 1, 0}},
        {"empty", {1, 4, 0}, {}, {1, 0, 0}},
        {"old layout", {0, 9, 0}, {{{1, 4, 0}}}, {0, 9, 0}},
    };
    const test::TemporaryFolder folder;
    for (const auto& [name, before, materials, after] : cases) {
        ZelFileBuilder builder(before);
        const auto collection = addMaterials(builder);
        for (size_t i = 0; i < materials.size(); ++i)
            addMaterial(collection, std::to_string(i), materials[i]);
        ZelFile file(builder.save(folder / (std::string(name) + ".zel")), false, false);
        file.updateFileVersion();
        EXPECT_EQ(file.readVersion(), after) << name;
    }
}

/// Resources that look-ups refer to in every way there is, beside others that nobody needs.
struct ResourceFile : ZelFileBuilder
{
    // An @ in a name is stored as org.zelmd., which the targets of the soft links spell out.
    ResourceFile()
    {
        const auto material = addMaterial(addMaterials(*this), "M", {{1, 0, 0}});
        const auto resources = material.group("@Resources", "ResourceCollection");
        // Look-ups name Color alone, so its two levels test that what lies below a used resource
        // stays.
        const auto mipMap = resources.group("Color", "MipMap");
        mipMap.group("0", "Data");
        mipMap.group("1", "Data");
        resources.group("Folder/used", "Data");
        resources.group("Folder/unused", "Data");
        resources.group("Folder", "ResourceCollection");
        resources.group("Chunk", "Data");
        resources.group("Old", "Data");
        resources.group("Edited", "Data");
        resources.group("List", "ResourceEnumeration").group("0", "Data");
        resources.group("List/1", "Data");
        // Neither the collection nor what it holds is named anywhere, so both have to go.
        resources.group("Gone", "ResourceCollection").group("inner", "Data");
        resources.group("Later", "Data");
        resources.group("CARPAINT", "ResourceCollection"); // found by its name
        resources.group("Linked", "Data").set("Data", {1.0f});
        resources.group("Described", "Data");
        // Leads to the values inside Linked from a group outside the material, and must keep
        // Linked all the same.
        group("Favourites").softLink("texels", "/org.zelmd.Materials/M/org.zelmd.Resources/Linked/Data");
        // One place is named in a dataset's text and the next in an attribute's, as either can
        // hold a location.
        material.group("Notes").set("see", "$(MATERIAL_RESOURCES)/Described");
        material.group("Notes").attribute("source", "$(MATERIAL_RESOURCES)/Noted");
        resources.group("Noted", "Data");
        resources.group("Borrowed", "Data");
        resources.group("Lent", "Data");
        const auto otherResources =
            addMaterial(addMaterials(*this), "Another", {}).group("@Resources", "ResourceCollection");
        // The other material has links to three resources of M: two soft ones, one of them a level
        // deeper, and a hard one.
        otherResources.softLink("Color", "/org.zelmd.Materials/M/org.zelmd.Resources/Borrowed")
            .hardLink("Shared", resources.group("Shared", "Data"));
        otherResources.group("Folder", "ResourceCollection")
            .softLink("Color", "/org.zelmd.Materials/M/org.zelmd.Resources/Lent");

        const auto operators =
            material.group("@Representations/0/@Resources", "Collection<ResourceOperator>");
        // The second location has a slash at both ends and still has to keep Folder/used.
        operators.group("a", "ResourceLookupOperator").list("ResourceLocations", {"Color", "/Folder/used/"});
        operators.group("b", "ResourceLookupOperator").list("Sources", {"Old", "missing", "List/1"});
        operators.group("c", "ChunkLookupOperator").list("ResourceLocations", {"Chunk"});
        // Stands for a type that the library doesn't know; its locations must keep Later even so.
        operators.group("d", "OfALaterVersion").list("ResourceLocations", {"Later"});

        const auto progress = material.group("@Melidus", "Collection<MelidusTool>")
                                  .group("melidus.edit", "MelidusEdit")
                                  .group("EditInProgress", "Regular");
        // The edit has a Color of its own, so its look-up of Color leads here, while Edited is
        // found only among the resources of the material.
        progress.group("InputResources", "ResourceCollection").group("Color", "Data");
        progress.group("InputResources/unused", "Data");
        progress.group("InputSemantics", "Collection<Representation>")
            .group("lookup", "ResourceLookupOperator")
            .list("ResourceLocations", {"Color", "Edited"});
    }
};

TEST(MaterialNode, ResourcesThatNothingNamesAreRemoved)
{
    const test::TemporaryFolder folder;
    for (const bool onDemand : {false, true}) {
        const ZelFile file(ResourceFile().save(folder / "resources.zel"), false, onDemand);
        ZelMaterialNode& material = findMaterial(file, "M");
        const ZelBaseNode* input = findResourceScopeCollection(material, EditState::InProgress);
        const ZelBaseNode& resources = *material.findResources();

        // Offers only resources that are referred to, so nothing may go: the edit keeps its 2 and
        // the material its 15. The second call offers every resource below the material.
        removeUnreferencedResources(listReferencedResources(material), material);
        EXPECT_EQ(input->getNumChildren(), 2);
        EXPECT_EQ(resources.getNumChildren(), 15);

        removeUnreferencedResources(collectDescendants<ZelResourceNode>(material), material);
        EXPECT_EQ(input->listChildNames(), Names{"Color"});
        // Fourteen of the 15 are left; Gone is the one that went. CARPAINT stays though it is an
        // empty collection.
        EXPECT_EQ(resources.listChildNames(),
                  (Names{"Borrowed", "CARPAINT", "Chunk", "Color", "Described", "Edited", "Folder", "Later",
                         "Lent", "Linked", "List", "Noted", "Old", "Shared"}))
            << "the edit in progress needs one, too";
        EXPECT_EQ(resources.getChild("Color")->listChildNames(), (Names{"0", "1"}))
            << "a resource with its levels";
        EXPECT_EQ(resources.getChild("Folder")->listChildNames(), Names{"used"});
        EXPECT_EQ(resources.getChild("List")->listChildNames(), (Names{"0", "1"}))
            << "locations hold numbers";
    }
}

/// Nobody can tell where they lead.
TEST(MaterialNode, ResourcesStayWhereAnythingHoldsReferences)
{
    const test::TemporaryFolder folder;
    // Object references lie in a column of a table in one run and in an attribute in the other.
    // None is ever written: the type alone must be enough to keep every resource, unused ones
    // included.
    for (const bool isInTable : {false, true}) {
        const ResourceFile builder;
        const auto notes = builder.group("@Materials/M/Notes");
        const Hdf5Handle scalar(H5Screate(H5S_SCALAR)), row(H5Tcreate(H5T_COMPOUND, sizeof(hobj_ref_t)));
        H5Tinsert(row, "texture", 0, H5T_STD_REF_OBJ);
        const Hdf5Handle holder(
            isInTable ? H5Dcreate2(notes.id(), "table", row, scalar, H5P_DEFAULT, H5P_DEFAULT, H5P_DEFAULT)
                      : H5Dopen2(notes.id(), "see", H5P_DEFAULT));
        if (!isInTable) {
            ASSERT_TRUE(
                Hdf5Handle(H5Acreate2(holder, "texture", H5T_STD_REF_OBJ, scalar, H5P_DEFAULT, H5P_DEFAULT)));
        }
        const ZelFile file(builder.save(folder / "references.zel"), false, true);
        ZelMaterialNode& material = findMaterial(file, "M");
        const Names before = material.findResources()->listChildNames();
        removeUnreferencedResources(collectDescendants<ZelResourceNode>(material), material);
        EXPECT_EQ(material.findResources()->listChildNames(), before);
    }
}

TEST(MaterialNode, ResourcesStayThatAnotherMaterialHasAsItsOwn)
{
    const char* const name = "org.zelmd.Resources";
    const test::TemporaryFolder folder;
    for (const bool isSoft : {false, true}) {
        const ResourceFile builder;
        // Lodger gets the resources of M as its own through a link, so what M doesn't use may
        // still belong to Lodger. Nothing may go, whichever kind of link it is.
        const auto lodger = addMaterial(addMaterials(builder), "Lodger", {});
        if (isSoft)
            lodger.softLink(name, "/org.zelmd.Materials/M/org.zelmd.Resources");
        else
            lodger.hardLink(name, builder.group("@Materials/M/@Resources"));
        const ZelFile file(builder.save(folder / "lodger.zel"), false, true);
        ZelMaterialNode& material = findMaterial(file, "M");
        const Names before = material.findResources()->listChildNames();
        removeUnreferencedResources(collectDescendants<ZelResourceNode>(material), material);
        EXPECT_EQ(material.findResources()->listChildNames(), before) << isSoft;
    }
}

TEST(ResourceLocations, EditsSeeTheirOwnResourcesFirst)
{
    const auto image = ResourceFile().image();
    const ZelFile file(image.data(), image.size(), true);
    const ZelMaterialNode& material = findMaterial(file, "M");
    // A holder inside the edit in progress looks in InputResources first and then among the
    // material's resources: Color is in both and leads to the edit's, Old only in the latter.
    const ZelBaseNode* inside = material.findEditNode()->find(kEditInProgress)->find(kInputSemantics);
    const std::string resources = "/org.zelmd.Materials/M/org.zelmd.Resources";
    const std::string input =
        "/org.zelmd.Materials/M/org.zelmd.Melidus/melidus.edit/EditInProgress/InputResources";

    const struct
    {
        const ZelBaseNode* holder;
        // Backslashes separate like slashes, and .. works within the collection. A location that
        // steps out of it leads nowhere, even if it comes back in, as ../org.zelmd.Resources/Old
        // would.
        const char* location;
        std::string path;
    } cases[] = {
        {&material, "Color", resources + "/Color"},
        {inside, "Color", input + "/Color"},
        {inside, "Old", resources + "/Old"},
        {inside, "/", input},
        {&material, "Folder\\used", resources + "/Folder/used"},
        {&material, "Folder/../Old", resources + "/Old"},
        {&material, "../org.zelmd.Resources/Old", "none"},
        {&material, "missing", "none"},
        {&material, "", "none"},
    };
    for (const auto& [holder, location, path] : cases) {
        const ZelBaseNode* found = resolveResourceLocation(*holder, location);
        EXPECT_EQ(found ? found->getPath() : "none", path) << location;
    }
}

TEST(NodeClasses, VersionsReachTheRepresentationsAround)
{
    ZelFileBuilder builder;
    const auto material = addMaterial(addMaterials(builder), "M", {{1, 5, 0}, {1, 8, 0}});
    const auto outer = material.group("@Representations/0");
    outer.group("inner", "Layered").set("Version", {1, 1, 0}).group("model", "GGXSpecularModel");
    outer.group("lookup", "Lookup<Representation>")
        .link("LookupDestination", "$(MATERIAL_REPRESENTATIONS)/1");
    outer.group("old", "RepresentationLookup")
        .set("Source", "org.zelmd.Materials/M/org.zelmd.Representations/1");
    // These two name each other; resolving must end with null and not run on for ever.
    outer.group("here", "Lookup<Representation>").link("LookupDestination", "$(REPRESENTATION)/../there");
    outer.group("there", "Lookup<Representation>").link("LookupDestination", "$(REPRESENTATION)/../here");
    const test::TemporaryFolder folder;
    const ZelFile file(builder.save(folder / "versions.zel"), false, false);
    const auto& representations = *findMaterial(file, "M").getRepresentations();
    auto* top = representations.getElement(0);
    auto* inner = top->getChild<ZelRepresentationNode>("inner");
    auto* model = inner->getChild<ZelRepresentationNode>("model");

    EXPECT_FALSE(model->hasVersion());
    EXPECT_EQ(model->getVersion(), Version());
    // Raises what lies around only where it is lower: inner goes from 1.1.0 to 1.2.0, while top
    // keeps its 1.5.0. The file ends at 1.5.0, the lower of the material's 1.5.0 and 1.8.0.
    model->setVersion({1, 2, 0}, true, true);
    EXPECT_EQ(model->getVersion(), (Version{1, 2, 0}));
    EXPECT_EQ(inner->getVersion(), (Version{1, 2, 0}));
    EXPECT_EQ(top->getVersion(), (Version{1, 5, 0}));
    EXPECT_EQ(file.readVersion(), (Version{1, 5, 0}));
    model->setVersion({}, false, false);
    EXPECT_FALSE(model->hasVersion());

    for (const char* name : {"lookup", "old"}) {
        auto* lookup = top->getChild<ZelRepresentationNode>(name);
        EXPECT_EQ(lookup->resolve(), representations.getElement(1)) << name;
        // The look-ups store no version and answer with that of their target, representation 1.
        EXPECT_EQ(lookup->getVersion(), (Version{1, 8, 0})) << name;
    }
    EXPECT_EQ(top->getChild("here")->resolve(), nullptr) << "look-ups in a circle";
}

TEST(NodeClasses, VersionOneIsNotStored)
{
    ZelFileBuilder builder;
    builder.group("@ColorSpecs", "Collection<ColorSpec>")
        .group("sRGB", "ColorSpec")
        .set("Version", {1, 6, 1});
    const test::TemporaryFolder folder;
    const ZelFile file(builder.save(folder / "versions.zel"), false, false);
    auto& node = *file.root()->find(kColorSpecs)->getChild<ZelColorSpecNode>("sRGB");
    EXPECT_EQ(node.getVersion(), (Version{1, 6, 1}));
    // 1.0.0 is also what a node of this type without a stored version answers, so setting it
    // removes the stored 1.6.1 instead of writing a new value.
    node.setVersion({1, 0, 0});
    EXPECT_FALSE(node.hasVersion());
    EXPECT_EQ(node.getVersion(), (Version{1, 0, 0}));
}

TEST(NodeClasses, CreatingGettersReplaceOnlyWhatTheLibraryKnows)
{
    ZelFileBuilder builder;
    // Two groups have types that the library can't place, one an unknown name and one a number
    // where text belongs. Regular is a type that it knows, though not the one expected, so just
    // that group may be replaced.
    builder.group("@Materials", "Collection<Light>").group("kept");
    builder.group("@DeviceSpecs").attribute("zel.type", 7).group("kept");
    builder.group("@ColorSpecs", "Regular").group("lost");
    const test::TemporaryFolder folder;
    const ZelFile file(builder.save(folder / "newer.zel"), false, false);
    test::CapturedLog log;

    EXPECT_EQ(file.root()->findOrCreate(kMaterials), nullptr);
    EXPECT_EQ(log.take(), Names{"warning: \"/org.zelmd.Materials\" has the unknown type "
                                "org.zelmd.Collection<org.zelmd.Light> and is kept"});
    EXPECT_EQ(file.root()->findOrCreate(kDeviceSpecs), nullptr);
    EXPECT_EQ(log.take(),
              Names{"warning: \"/org.zelmd.DeviceSpecs\" has a type that can't be read and is kept"});
    EXPECT_TRUE(file.root()->getChild("org.zelmd.Materials")->hasChild("kept"));

    auto* colorSpecs = file.root()->findOrCreate(kColorSpecs);
    ASSERT_NE(colorSpecs, nullptr);
    EXPECT_EQ(colorSpecs->getNumChildren(), 0);

    // The name that the group gets is the one to look for.
    auto* made = colorSpecs->findOrCreate(TypedChild<ZelColorSpecNode>{"a/b"});
    EXPECT_EQ(made->name(), "a_b");
    EXPECT_EQ(colorSpecs->findOrCreate(TypedChild<ZelColorSpecNode>{"a/b"}), made);
}

TEST(NodeClasses, DocumentsFollowWhatIsWritten)
{
    ZelFileBuilder builder;
    builder.group("document", "MetaData").set("b", 1.0f).group("inner", "MetaData");
    const test::TemporaryFolder folder;
    const ZelFile file(builder.save(folder / "documents.zel"), false, true);
    auto& document = *file.root()->getChild<ZelMetaDataNode>("document");
    // Both lists are asked for before anything changes, so that answers kept from then would show
    // up as wrong below.
    EXPECT_EQ(document.getPropertyNames(), Names{"b"});
    EXPECT_EQ(document.getSubDocuments().size(), 1);

    document.writeStringDataset("a", {"text"});
    EXPECT_EQ(document.getPropertyNames(), (Names{"a", "b"}));
    document.moveChild("inner", file.root(), "", false, false);
    EXPECT_TRUE(document.getSubDocuments().empty());
}

TEST(NodeClasses, ListsGrowByTheirElements)
{
    ZelFileBuilder builder;
    addMaterial(addMaterials(builder), "M", {{1, 0, 0}});
    const test::TemporaryFolder folder;
    const ZelFile file(builder.save(folder / "list.zel"), false, false);
    auto& list = *findMaterial(file, "M").getRepresentations();
    // A material is no representation: the list has to refuse it and stay at one element.
    EXPECT_EQ(list.appendElement(ZelMaterialNode::staticTypeKey()), nullptr);
    EXPECT_EQ(list.getNumChildren(), 1);
    ASSERT_NE(list.appendElement(ZelLayeredNode::staticTypeKey()), nullptr);
    // New elements go to the end, here at index 1, and an index past the end gives null.
    EXPECT_EQ(list.getElement(1)->typeKey(), ZelLayeredNode::staticTypeKey());
    EXPECT_EQ(list.getElement(2), nullptr);
}

} // namespace
} // namespace zel::container
