/*
 * Stores preview images through the exported functions and reads back their size, name, pixels and
 * log messages. Each test sets up its own Fixture objects, which write a file with one
 * representation, open it and keep the handle that the calls take. Images go in through
 * Fixture::store, or through the builder where the stored layout matters. Storing answers with the
 * number of previews there are afterwards, or with -1 when it is refused.
 */
#include <zel/decoding/preview_images.h>

#include <array>
#include <functional>

#include <gtest/gtest.h>

#include <zel/decoding/file.h>

#include "container/node_classes.h"
#include "support/captured_log.h"
#include "support/material_builder.h"

namespace zel::decoding::v1_9 {
namespace {

using test::CapturedLog;
using test::GroupBuilder;
using test::MaterialBuilder;
using test::TemporaryFolder;
using test::ZelFileBuilder;
using Floats = std::vector<float>;

/// A material with one representation, open for writing unless `isReadOnly`.
class Fixture
{
public:
    // `version` goes to the representation, `fileVersion` to the file as a whole. `fill` has to
    // run before the builder saves, since the handle is opened on the saved file. The
    // representation comes last because its lookup goes through `file_`.
    explicit Fixture(std::initializer_list<int32_t> version = {1, 9, 0}, bool isReadOnly = false,
                     std::array<int32_t, 3> fileVersion = {1, 0, 0}, const char* typeKey = "Svbrdf",
                     const std::function<void(const GroupBuilder&)>& fill = {})
    {
        ZelFileBuilder builder(fileVersion);
        const auto group = MaterialBuilder(builder).addRepresentation(typeKey, "SVBRDF", version);
        group.group("@MetaData", "RepresentationInfo");
        if (fill)
            fill(group);
        path = builder.save(folder_ / "material.zel");
        file_ = zelOpenFile(path.c_str(), isReadOnly, false);
        representation = zelGetRepresentation();
    }
    // The body runs before the members are destroyed, so the file is closed while its folder still
    // exists.
    ~Fixture() { zelCloseFile(&file_); }

    // The channel count comes from the number of values: six values for 1 by 2 pixels give 6 / (1
    // * 2) = 3. Width and height must therefore not be zero. An empty name stands for the preview
    // called "default", and origin 0 means that `pixels` begins with the top row.
    int store(const Floats& pixels, int width, int height, const char* colorSpace = "sRGB,E",
              const char* name = "", int origin = 0) const
    {
        const int channels = static_cast<int>(pixels.size()) / (width * height);
        return zelStorePreviewImage(representation, pixels.data(), width, height, channels, 20, 10,
                                    colorSpace, origin, name);
    }

    std::filesystem::path path;
    ZelRepresentationHandle* representation;

private:
    // Handles are node pointers under another type, so a cast turns the first material into a node
    // that can resolve relative paths. The result is the one representation that the constructor
    // added.
    ZelRepresentationHandle* zelGetRepresentation()
    {
        auto* material = reinterpret_cast<container::ZelBaseNode*>(zelGetMaterial(file_, 0));
        return reinterpret_cast<ZelRepresentationHandle*>(
            material->resolveRelativePath("org.zelmd.Representations/0"));
    }

    TemporaryFolder folder_;
    ZelFileHandle* file_ = nullptr;
};

const Floats kRedOverGreen = {1, 0, 0, /**/ 0, 1, 0};

TEST(PreviewImages, ReadInAnyColorSpaceAndFromEitherCorner)
{
    const Fixture fixture;
    ASSERT_EQ(fixture.store(kRedOverGreen, 1, 2), 1);
    int width, height, channels;
    float widthMM, heightMM;
    ASSERT_TRUE(
        zelGetPreviewImageInfo(fixture.representation, 0, width, height, channels, widthMM, heightMM));
    EXPECT_EQ((std::array{width, height, channels}), (std::array{1, 2, 3}));
    EXPECT_EQ(widthMM, 20);

    // The luminances of the sRGB primaries under an equal-energy white, from their chromaticities.
    Floats image(6);
    // Origin 1 starts with the bottom row, so green fills image[0] to image[2] and red image[3] to
    // image[5]. The middle value of an XYZ triple is the luminance, hence index 4 for red and 1
    // for green.
    ASSERT_TRUE(zelGetPreviewImage(fixture.representation, 0, "XYZ,E", image.data(), 1));
    EXPECT_NEAR(image[4], 0.256225f, 1e-5f) << "red is the second row from below";
    EXPECT_NEAR(image[1], 0.678f, 5e-3f);
    ASSERT_TRUE(zelGetPreviewImage(fixture.representation, 0, "sRGB,E", image.data(), 0));
    for (size_t i = 0; i < image.size(); ++i)
        EXPECT_NEAR(image[i], kRedOverGreen[i], 1e-5f) << i;
}

TEST(PreviewImages, ReplaceTheirNamesakeAndCountInTheOrderOfStoring)
{
    const Fixture fixture;
    EXPECT_EQ(fixture.store(kRedOverGreen, 1, 2, "sRGB,E", "side"), 1);
    EXPECT_EQ(fixture.store(kRedOverGreen, 1, 2, "sRGB,E", "front/left"), 2);
    // The name is in use already, so the count stays at 2 and the grey pixel takes the place of
    // the second preview, along with its own size of 1 by 1.
    EXPECT_EQ(fixture.store({0.5f, 0.5f, 0.5f}, 1, 1, "sRGB,E", "front/left"), 2);
    char name[32];
    // The slash, which would separate two nodes in a path, comes back as an underscore. The length
    // counts the closing null: 10 characters and 1 make 11.
    EXPECT_EQ(zelGetPreviewImageName(fixture.representation, 1, name, sizeof(name)), 11);
    EXPECT_STREQ(name, "front_left");
    Floats image(3);
    ASSERT_TRUE(zelGetPreviewImage(fixture.representation, 1, "sRGB,E", image.data(), 1, 1, 3, 0));
    EXPECT_NEAR(image[0], 0.5f, 1e-5f);
}

/// Which versions hold an alpha: none below 1.4, and all that have one show it to readers of today.
TEST(PreviewImages, KeepTheirAlphaWhereTheVersionHoldsOne)
{
    // Three channels can mean two things: the version dropped the alpha, as 1.3 does with 0.5, or
    // the alpha is 1, as in the last case.
    const struct
    {
        std::initializer_list<int32_t> version;
        float alpha;
        int channels;
    } cases[] = {{{1, 3, 0}, 0.5f, 3}, {{1, 4, 0}, 0.5f, 4}, {{1, 5, 1}, 0.5f, 4}, {{1, 9, 0}, 1.0f, 3}};
    for (const auto& test : cases) {
        const Fixture fixture(test.version);
        ASSERT_EQ(fixture.store({1, 1, 1, test.alpha}, 1, 1), 1);
        int width, height, channels;
        float widthMM, heightMM;
        ASSERT_TRUE(
            zelGetPreviewImageInfo(fixture.representation, 0, width, height, channels, widthMM, heightMM));
        EXPECT_EQ(channels, test.channels) << *(test.version.begin() + 1) << ", " << test.alpha;
        Floats image(4);
        // Four channels can be asked for even where the preview reports 3. The missing alpha is
        // then filled with 1, so the 0.5 stored under version 1.3 reads as 1.
        ASSERT_TRUE(zelGetPreviewImage(fixture.representation, 0, "sRGB,E", image.data(), 1, 1, 4, 0));
        EXPECT_EQ(image[3], test.channels == 4 ? test.alpha : 1.0f);
    }
}

TEST(PreviewImages, OldFilesKeepThemWithoutNames)
{
    const Fixture fixture({0, 9, 0}, false, {0, 9, 0});
    EXPECT_EQ(fixture.store(kRedOverGreen, 1, 2), 1);
    EXPECT_EQ(fixture.store(kRedOverGreen, 1, 2, "sRGB,E", "side"), 2);
    // The answer is the number of previews, not the place of the stored one: the nameless preview
    // at index 0 is replaced, and the result is still 2.
    EXPECT_EQ(fixture.store({0.5f, 0.5f, 0.5f, 0.0f}, 1, 1), 2) << "the default alone is replaced";
    char name[32];
    // The name "side" is not kept in this format. The 9 characters of the placeholder and the
    // closing null make 10.
    EXPECT_EQ(zelGetPreviewImageName(fixture.representation, 1, name, sizeof(name)), 10);
    EXPECT_STREQ(name, "(unknown)");
    Floats image(6);
    ASSERT_TRUE(zelGetPreviewImage(fixture.representation, 0, "sRGB,E", image.data(), 1, 1, 3, 0));
    EXPECT_NEAR(image[0], 0.5f, 1e-5f);
    ASSERT_TRUE(zelGetPreviewImage(fixture.representation, 1, "sRGB,E", image.data(), 1, 2, 3, 0));
    EXPECT_NEAR(image[4], 1.0f, 1e-5f);
}

/// Whatever the order of the stored axes, the host gets rows of pixels.
TEST(PreviewImages, TheirSizeFollowsTheirAxes)
{
    // U gives the width and V the height, wherever they stand. In "planar" channel c of row v is
    // value number c * 2 + v, counted from 0, so the first pixel gathers 1, 3, 5 and the second 2,
    // 4, 6.
    const struct
    {
        const char* name;
        Floats values;
        test::Extents extents;
        std::vector<std::string> layout;
        int width, height;
        Floats image; ///< in the file's own colour space, "sRGB,E"
    } cases[] = {
        {"planar", {1, 2, 3, 4, 5, 6}, {3, 2, 1}, {"Color", "V", "U"}, 1, 2, {1, 3, 5, 2, 4, 6}},
        {"rows of pixels", {1, 2, 3, 4, 5, 6}, {1, 2, 3}, {"V", "U", "Color"}, 2, 1, {1, 2, 3, 4, 5, 6}},
        {"empty", {}, {0, 4, 3}, {"V", "U", "Color"}, 4, 0, {}},
    };
    for (const auto& test : cases) {
        const Fixture fixture({1, 9, 0}, true, {1, 0, 0}, "Svbrdf", [&](const GroupBuilder& representation) {
            representation.group("@PreviewImages", "Collection<MipMap>")
                .group("default", "MipMap")
                .list("Layout", test.layout)
                .group("0", "Data")
                .set("Data", test.values, test.extents);
        });
        CapturedLog log;
        int width, height, channels;
        float widthMM, heightMM;
        // A preview without pixels makes the call fail, yet its extents are still reported: U 4
        // and V 0 give a width of 4 and a height of 0. Nothing is logged for it.
        EXPECT_EQ(
            zelGetPreviewImageInfo(fixture.representation, 0, width, height, channels, widthMM, heightMM),
            !test.image.empty())
            << test.name;
        EXPECT_EQ((std::array{width, height, channels}), (std::array{test.width, test.height, 3}))
            << test.name;
        EXPECT_TRUE(log.take().empty()) << test.name;
        Floats image(test.image.size());
        EXPECT_EQ(zelGetPreviewImage(fixture.representation, 0, "sRGB,E", image.data(), 0), !image.empty());
        for (size_t i = 0; i < image.size(); ++i)
            EXPECT_NEAR(image[i], test.image[i], 1e-5f) << test.name << " " << i;
    }
}

/// Since version 1.8 every preview of a coated material shows the coat.
TEST(PreviewImages, OlderOnesSayThatTheyShowTheCoat)
{
    // Three things have to come together: a version below 1.8, the coated type and the default
    // preview. Each of the later cases changes one of them against the first.
    const struct
    {
        std::initializer_list<int32_t> version;
        const char* typeKey;
        const char* name;
        bool saysIt;
    } cases[] = {{{1, 7, 0}, "ClearCoatFilter", "", true},
                 {{1, 7, 0}, "ClearCoatFilter", "side", false},
                 {{1, 7, 0}, "Svbrdf", "", false},
                 {{1, 8, 0}, "ClearCoatFilter", "", false}};
    for (const auto& test : cases) {
        const Fixture fixture(test.version, false, {1, 0, 0}, test.typeKey);
        ASSERT_EQ(fixture.store(kRedOverGreen, 1, 2, "sRGB,E", test.name), 1);
        auto* representation = reinterpret_cast<container::ZelBaseNode*>(fixture.representation);
        const auto* parameters =
            representation->resolveRelativePath("org.zelmd.PreviewImageParameters/default");
        EXPECT_EQ(parameters && parameters->hasDataset("RenderedWithClearCoat"), test.saysIt)
            << test.typeKey << " " << test.name;
    }
}

TEST(PreviewImages, AReadOnlyFileTakesNoneAndStaysAsItIs)
{
    const Fixture fixture({1, 9, 0}, true);
    const auto size = std::filesystem::file_size(fixture.path);
    const auto time = std::filesystem::last_write_time(fixture.path);
    EXPECT_EQ(fixture.store(kRedOverGreen, 1, 2), -1);
    EXPECT_EQ(std::filesystem::file_size(fixture.path), size);
    EXPECT_EQ(std::filesystem::last_write_time(fixture.path), time);
}

TEST(PreviewImages, NoneIsStoredThatCouldNotBeRead)
{
    const Fixture fixture;
    ASSERT_EQ(fixture.store(kRedOverGreen, 1, 2), 1);
    // With 65537 * 3 values store() works out 3 channels in both calls, so the side of 65537
    // pixels is what gets refused, once as the width and once as the height.
    const Floats row(65537 * 3);
    CapturedLog log;
    EXPECT_EQ(fixture.store(row, 65537, 1), -1);
    EXPECT_EQ(fixture.store(row, 1, 65537), -1);
    const auto records = log.take();
    ASSERT_EQ(records.size(), 2);
    EXPECT_NE(records[0].find("Invalid value for iWidth / iHeight"), std::string::npos);
    EXPECT_EQ(zelGetNumPreviewImages(fixture.representation), 1);
}

TEST(PreviewImages, RefusalsNameTheArgument)
{
    const Fixture fixture;
    ASSERT_EQ(fixture.store(kRedOverGreen, 1, 2), 1);
    Floats image(8);
    float* pixels = image.data();
    ZelRepresentationHandle* handle = fixture.representation;
    // Where two arguments are wrong, the order of the checks shows: the unknown colour space is
    // named although the buffer is null too, and 5 channels are named before the width of 2, which
    // does not match the stored width of 1.
    const std::pair<std::function<bool()>, const char*> cases[] = {
        {[&] { return zelGetPreviewImage(nullptr, 0, "sRGB", pixels, 0); },
         "Invalid value for hZelRepresentation"},
        {[&] { return zelGetPreviewImage(handle, 1, "sRGB", pixels, 0); },
         "Invalid value for iImageIdx: No preview image with given index found in Zel file"},
        {[&] { return zelGetPreviewImage(handle, 0, "nowhere", nullptr, 0); },
         "Invalid value for sTargetColorSpace"},
        {[&] { return zelGetPreviewImage(handle, 0, "sRGB", nullptr, 0); }, "Invalid value for pImage"},
        {[&] { return zelGetPreviewImage(handle, 0, "sRGB", pixels, 2); },
         "Invalid value for iTextureOrigin"},
        {[&] { return zelGetPreviewImage(handle, 0, "sRGB", pixels, 1, 2, 5, 0); },
         "Invalid value for iChannels"},
        {[&] { return zelGetPreviewImage(handle, 0, "sRGB", pixels, 2, 2, 3, 0); },
         "Given value for iWidth does not match actual width of the preview image"},
    };
    for (const auto& [call, message] : cases) {
        CapturedLog log;
        EXPECT_FALSE(call()) << message;
        const auto records = log.take();
        ASSERT_FALSE(records.empty()) << message;
        EXPECT_NE(records.back().find(std::string("zelGetPreviewImage(): ") + message), std::string::npos)
            << records.back();
    }
}

} // namespace
} // namespace zel::decoding::v1_9
