/*
 * Guards against files that grow with each store, by changing materials or previews over and over
 * and watching the size on disk. expectSteadySize builds a file, opens it for each round, lets the
 * test store something and measures it once closed. The first round sets the scale for the later
 * ones. Each test leaves another kind of remains behind: textures of one material, textures of
 * two, and texts.
 */
#include <functional>
#include <random>

#include <gtest/gtest.h>

#include "container/zel_file.h"
#include "items/made_resource.h"
#include "items/preview_image.h"
#include "items/storing/item_storing.h"
#include "support/material_builder.h"
#include "support/opened_file.h"

namespace zel::items {
namespace {

using P = nodes::RepresentationParameter;

/// Texels that can't be packed.
ResourcePointer makeNoise(uint64_t size)
{
    // Static, so that the sequence goes on from call to call: a texture equal to an earlier one
    // might not be written again, and nothing would be tested. The default seed makes the runs
    // repeatable.
    static std::mt19937 random;
    Floats values(size * size * 2);
    for (float& value : values)
        value = static_cast<float>(random());
    return makeTexture({{{size, size, 2, std::move(values)}}}, {10, 10});
}

/// Lets `change` store something in the materials "Fabric" and "Silk", each time with the file opened anew.
void expectSteadySize(int numStores, const std::function<void(container::ZelFile&, int)>& change)
{
    const test::TemporaryFolder folder;
    const auto path = folder / "file.zel";
    {
        test::ZelFileBuilder builder;
        for (const char* name : {"Fabric", "Silk"})
            test::MaterialBuilder(builder, name).addSvbrdf();
        builder.save(path);
    }
    uintmax_t firstSize = 0;
    for (int i = 1; i <= numStores; ++i) {
        {
            // The inner scope closes the file before it is measured, as HDF5 may still hold back
            // changes while it is open.
            container::ZelFile file(path, false, false);
            change(file, i);
        }
        const auto size = std::filesystem::file_size(path);
        // Zero means that nothing was measured yet; the first round counts as the size with one
        // set of data.
        firstSize = firstSize == 0 ? size : firstSize;
        // Half the first size and 16 KiB are allowed on top, since freed room is seldom refilled
        // without gaps.
        ASSERT_LE(size, firstSize * 3 / 2 + 16384) << i;
    }
}

TEST(FileGrowth, FilesStaySmallHoweverOftenTheirTexturesChange)
{
    expectSteadySize(20, [](container::ZelFile& file, int) {
        ZelMaterialItem material(&test::representationOf(file));
        auto& model = *material.representations()[0]->children()[1];
        // Four maps of 150 * 150 * 2 floats are 720,000 bytes a round. If nothing were freed, 20
        // rounds would leave about 14 MB.
        for (const P map : {P::SpecularColor, P::SpecularNormal, P::SpecularLobes, P::SpecularFresnel})
            model.setKeyedResource(map, makeNoise(150));
        ResourceLookupMap map;
        EXPECT_TRUE(store(material, file, "Fabric", false, map));
    });
}

TEST(FileGrowth, TexturesThatMaterialsSharedMakeRoom)
{
    expectSteadySize(10, [](container::ZelFile& file, int) {
        const ResourcePointer texture = makeNoise(200);
        // One map for both materials lets them share the texture. While "Fabric" is stored, "Silk"
        // still uses the texture of the round before, so its room can become free only with the
        // second store.
        ResourceLookupMap map;
        for (const char* name : {"Fabric", "Silk"}) {
            ZelMaterialItem material(&test::representationOf(file, "0", name));
            material.representations()[0]->children()[1]->setKeyedResource(P::SpecularLobes, texture);
            EXPECT_TRUE(store(material, file, name, false, map));
        }
    });
}

/// HDF5 doesn't free those of removed nodes.
TEST(FileGrowth, TextsOfEarlierStoresMakeRoom)
{
    // Texts are short, hence the many rounds: spread over the 59 later ones, the 16 KiB allow some
    // 277 bytes each. The number makes the description differ every time.
    expectSteadySize(60, [](container::ZelFile& file, int number) {
        ZelMaterialItem material(&test::representationOf(file));
        material.representations()[0]->description = std::to_wstring(number);
        ResourceLookupMap map;
        EXPECT_TRUE(store(material, file, "Fabric", false, map));
    });
    expectSteadySize(60, [](container::ZelFile& file, int) {
        const PreviewImage preview{base::Texture<float>(8, 8, 1, 3),
                                   {1, 1},
                                   base::TextureOrigin::TopLeft,
                                   color::defaultSrgbColorSpec()};
        EXPECT_TRUE(storePreviewImage(preview, test::representationOf(file), "", {}));
    });
}

} // namespace
} // namespace zel::items
