#include <random>

#include <gtest/gtest.h>

#include "container/zel_file.h"
#include "items/made_resource.h"
#include "items/material_item.h"
#include "items/storing/item_storing.h"
#include "support/material_builder.h"
#include "support/opened_file.h"

namespace zel::items {
namespace {

using P = nodes::RepresentationParameter;

/// Texels that can't be packed.
ResourcePointer makeNoise(std::mt19937& random, uint64_t size)
{
    Floats values(size * size * 2);
    for (float& value : values)
        value = static_cast<float>(random());
    return makeTexture({{{size, size, 2, std::move(values)}}}, {10, 10});
}

TEST(FileGrowth, FilesStaySmallHoweverOftenTheirTexturesChange)
{
    test::TemporaryFolder folder;
    const auto path = folder / "file.zel";
    {
        test::ZelFileBuilder builder;
        test::MaterialBuilder(builder).addSvbrdf();
        builder.save(path);
    }
    std::mt19937 random;
    uintmax_t firstSize = 0;
    for (int numStores = 1; numStores <= 20; ++numStores) {
        {
            container::ZelFile file(path, false, false);
            ZelMaterialItem material(&test::representationOf(file));
            auto& model = *material.representations()[0]->children()[1];
            for (const P map : {P::SpecularColor, P::SpecularNormal, P::SpecularLobes, P::SpecularFresnel})
                model.setKeyedResource(map, makeNoise(random, 150));
            ResourceLookupMap map;
            ASSERT_TRUE(store(material, file, "Fabric", false, map, nullptr));
        }
        const auto size = std::filesystem::file_size(path);
        firstSize = firstSize == 0 ? size : firstSize;
        EXPECT_LE(size, firstSize * 3 / 2) << numStores;
    }
}

TEST(FileGrowth, TexturesThatMaterialsSharedMakeRoom)
{
    test::TemporaryFolder folder;
    const auto path = folder / "file.zel";
    const std::string names[] = {"Fabric", "Silk"};
    {
        test::ZelFileBuilder builder;
        for (const std::string& name : names)
            test::MaterialBuilder(builder, name).addSvbrdf();
        builder.save(path);
    }
    std::mt19937 random;
    uintmax_t firstSize = 0;
    for (int numStores = 1; numStores <= 10; ++numStores) {
        {
            container::ZelFile file(path, false, false);
            const ResourcePointer texture = makeNoise(random, 200);
            ResourceLookupMap map;
            for (const std::string& name : names) {
                ZelMaterialItem material(&test::representationOf(file, "0", name));
                material.representations()[0]->children()[1]->setKeyedResource(P::SpecularLobes, texture);
                ASSERT_TRUE(store(material, file, name, false, map, nullptr));
            }
        }
        const auto size = std::filesystem::file_size(path);
        firstSize = firstSize == 0 ? size : firstSize;
        EXPECT_LE(size, firstSize * 3 / 2) << numStores;
    }
}

/// HDF5 doesn't free those of removed nodes.
TEST(FileGrowth, TextsOfEarlierStoresMakeRoom)
{
    test::TemporaryFolder folder;
    const auto path = folder / "file.zel";
    {
        test::ZelFileBuilder builder;
        test::MaterialBuilder(builder).addSvbrdf();
        builder.save(path);
    }
    uintmax_t firstSize = 0;
    for (int numStores = 1; numStores <= 60; ++numStores) {
        {
            container::ZelFile file(path, false, false);
            ZelMaterialItem material(&test::representationOf(file));
            material.representations()[0]->description = std::to_wstring(numStores);
            ResourceLookupMap map;
            ASSERT_TRUE(store(material, file, "Fabric", false, map, nullptr));
        }
        const auto size = std::filesystem::file_size(path);
        firstSize = firstSize == 0 ? size : firstSize;
        EXPECT_LE(size, firstSize * 3 / 2) << numStores;
    }
}

} // namespace
} // namespace zel::items
