/*
 * Checks where facts about a texture are found when older files keep them with the representations
 * that use it instead of with the texture. The same content is written once as version 0.9.0 and
 * once as 1.9.0, and the users of a texture count for the first alone. A caller can also switch
 * these places off, and the data of the resource then speak for themselves.
 */
#include "nodes/legacy_layouts.h"

#include <gtest/gtest.h>

#include "nodes/resource_nodes.h"
#include "nodes/texture_reading.h"
#include "support/opened_file.h"

namespace zel::nodes {
namespace {

using base::TextureChannel;
using base::TextureOrigin;
using test::GroupBuilder;
using test::OpenedFile;
using test::ZelFileBuilder;
using Floats = std::vector<float>;

GroupBuilder addMaterial(const GroupBuilder& materials, const char* name)
{
    const auto material = materials.group(name, "Material");
    material.group("@Representations", "Enumeration<Representation>");
    const auto resources = material.group("@Resources", "ResourceCollection");
    // Both textures have two rows of three values, so a width of 2 can only come from another
    // reading of the axes.
    resources.group("plain", "Data").set("Data", {1.0f, 2.0f, 3.0f, 4.0f, 5.0f, 6.0f}, {2, 3});
    resources.group("turned", "Data").set("Data", {1.0f, 2.0f, 3.0f, 4.0f, 5.0f, 6.0f}, {2, 3});
    return material;
}

/// A representation whose look-up names one resource.
GroupBuilder addUser(const GroupBuilder& material, const char* name, const char* location)
{
    // The collection of representations exists already, made by addMaterial, so it is opened here
    // without a type.
    const auto representation = material.group("@Representations").group(name, "Svbrdf");
    representation.group("@Resources", "Collection<ResourceOperator>")
        .group("Color", "ResourceLookupOperator")
        .list("Sources", {location});
    return representation;
}

Floats readValues(const ZelResourceNode& resource)
{
    const auto texture = readTexture(resource, 0, false);
    // Pointers can't be elements of a list of floats, so the braces choose the constructor that
    // copies a range.
    return {texture->data(), texture->dataEnd()};
}

TEST(LegacyLayouts, KeepWhatBelongsToATextureWithItsUsers)
{
    // For version 0 the expectations follow the users, for version 1 the texture alone.
    for (const int32_t major : {0, 1}) {
        SCOPED_TRACE(major);
        const bool isLegacy = major == 0;
        ZelFileBuilder builder({major, 9, 0});
        const auto material = addMaterial(builder.group("@Materials", "Collection<Material>"), "m");
        // The width of 7 contradicts the 3 columns of the data, which shows which of the two was
        // read.
        addUser(material, "0", "plain")
            .group("@MetaData", "RepresentationInfo")
            .set("WidthPixel", 7)
            .set("WidthMM", 25.0f);
        // The first look-up has no metadata.
        addUser(material, "1", "turned")
            .link("ProcessingInfo", "info")
            .group("info", "ProcessingInfo")
            .set("RightHanded", false);
        // The second user of the same texture says what the first one doesn't, so the search must
        // go on past a user without metadata.
        addUser(material, "2", "turned")
            .group("@Resources/Color/@MetaData", "MetaData")
            .set("Type", "Normal")
            .list("Dimensions", {"U", "V"});
        // The location "." is the resource collection itself, so what this user says applies to
        // the textures in it that have no closer statement.
        addUser(material, "3", ".")
            .link("ProcessingInfo", "info")
            .group("info", "ProcessingInfo")
            .set("RightHanded", true);
        OpenedFile file(builder);

        const auto& plain = file.get("@Materials/m/@Resources/plain");
        EXPECT_EQ(getWidthMM(plain, -1), isLegacy ? 25 : -1);
        EXPECT_EQ(getWidthMM(plain, -1, LegacyPlaces::Ignore), -1);
        EXPECT_EQ(getWidthPixel(plain, -1), isLegacy ? 7 : 3);
        // Metadata without the number hide the extents of the data.
        EXPECT_EQ(getHeightPixel(plain, -1), isLegacy ? -1 : 2);
        EXPECT_EQ(getHeightPixel(plain, -1, LegacyPlaces::Ignore), 2);

        const auto& turned = file.get("@Materials/m/@Resources/turned");
        EXPECT_EQ(readImageNodeType(turned), isLegacy ? TextureChannel::Normal : TextureChannel());
        EXPECT_EQ(readImageNodeType(turned, {}, LegacyPlaces::Ignore), TextureChannel());
        // With the dimensions U, V the first axis runs across the image. The stored 1, 2, 3 and 4,
        // 5, 6 are then two columns, which read by rows give 1, 4, 2, 5, 3, 6.
        EXPECT_EQ(readValues(turned), isLegacy ? Floats({1, 4, 2, 5, 3, 6}) : Floats({1, 2, 3, 4, 5, 6}));
        EXPECT_EQ(getWidthPixel(turned), isLegacy ? 2 : 3);

        // The users of a texture say more than those of the resource around it.
        EXPECT_EQ(getTextureOrigin(turned), TextureOrigin::TopLeft);
        // The user of "plain" says nothing about its orientation, so the right-handed user of the
        // collection decides and gives BottomLeft. For "turned", its own user says otherwise.
        EXPECT_EQ(getTextureOrigin(plain), isLegacy ? TextureOrigin::BottomLeft : TextureOrigin::TopLeft);
        EXPECT_EQ(getTextureOrigin(file.get("@Materials/m/@Resources"), {}, LegacyPlaces::Ignore),
                  TextureOrigin());
    }
}

TEST(LegacyLayouts, ResourcesHaveTheMetaDataOfTheirMaterial)
{
    ZelFileBuilder builder({0, 9, 0});
    const auto materials = builder.group("@Materials", "Collection<Material>");
    const auto a = addMaterial(materials, "a");
    addUser(a, "0", "turned").group("@MetaData", "RepresentationInfo");
    OpenedFile single(builder);
    // The only representation of a file has those of every resource.
    EXPECT_EQ(findSoleRepresentationMetaData(single.get("@Materials/a/@Resources/plain")),
              &single.get<container::ZelMetaDataNode>("@Materials/a/@Representations/0/@MetaData"));

    // The builder is opened again after this addition, so the new file has two materials with
    // equal names inside.
    addUser(addMaterial(materials, "b"), "0", "turned").group("@MetaData", "RepresentationInfo");
    OpenedFile file(builder);
    // With a second representation in the file, an unused texture no longer has a sole one.
    EXPECT_FALSE(findSoleRepresentationMetaData(file.get("@Materials/a/@Resources/plain")));
    // Both materials have a "turned" and a representation "0", so each texture must find the
    // metadata in its own material.
    for (const std::string material : {"@Materials/a", "@Materials/b"}) {
        const auto& resource = file.get(material + "/@Resources/turned");
        EXPECT_EQ(findSoleRepresentationMetaData(resource),
                  &file.get<container::ZelMetaDataNode>(material + "/@Representations/0/@MetaData"));
    }
}

} // namespace
} // namespace zel::nodes
