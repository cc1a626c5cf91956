#include <cstring>

#include <gtest/gtest.h>

#include "interface/handles.h"
#include "support/opened_file.h"

#include <zel/decoding/resources.h>

namespace zel::interface {
namespace {

using test::OpenedFile;
using test::ZelFileBuilder;
using Floats = std::vector<float>;

TEST(ResourceExports, DataFillTheBufferOrLeaveItAlone)
{
    ZelFileBuilder builder;
    const auto resources = builder.group("resources", "ResourceCollection");
    const auto sized =
        resources.group("sized", "ResourceCollection").set("WidthMM", 2.0f).set("HeightMM", 1.0f);
    sized.group("top", "Data").set("Data", {1.0f, 2.0f, 3.0f, 4.0f}, {2, 2}).set("TextureOrigin", "TOP_LEFT");
    sized.group("bottom", "Data")
        .set("Data", {1.0f, 2.0f, 3.0f, 4.0f}, {2, 2})
        .set("TextureOrigin", "BOTTOM_LEFT");
    resources.group("sizeless", "Data").set("Data", {1.0f, 2.0f, 3.0f, 4.0f}, {2, 2});
    resources.group("columnsFirst", "Data")
        .set("Data", {1.0f, 2.0f, 3.0f, 4.0f, 5.0f, 6.0f}, {3, 2, 1})
        .list("Layout", {"U", "V", "Height"});
    resources.group("slices", "Data").set("Data", {1.0f, 2.0f, 3.0f, 4.0f, 5.0f, 6.0f}, {2, 1, 3, 1});
    resources.group("uniform", "Uniform").set("Data", {1.0f, 2.0f, 3.0f});
    resources.group("color", "TrichromaticColor").set("Values", {1.0f, 2.0f, 3.0f});
    resources.group("empty", "MipMap");
    OpenedFile file(builder);

    const struct
    {
        const char* name;
        std::vector<int> extents;
        Floats data;
    } cases[] = {
        {"sized/top", {2, 2}, {3, 4, 1, 2}},
        {"sized/bottom", {2, 2}, {1, 2, 3, 4}},
        {"sizeless", {2, 2}, {1, 2, 3, 4}},
        {"columnsFirst", {2, 3, 1}, {1, 3, 5, 2, 4, 6}},
        {"slices", {1, 3, 2, 1}, {1, 4, 2, 5, 3, 6}},
        {"uniform", {3}, {1, 2, 3}},
        {"color", {3}, {1, 2, 3}},
        {"empty", {}, {}},
    };
    for (const auto& [name, extents, data] : cases) {
        SCOPED_TRACE(name);
        auto* resource = handleOn<ZelResourceHandle>(&file.get(std::string("resources/") + name));
        ASSERT_EQ(zelGetResourceDataNumDims(resource), static_cast<int>(extents.size()));
        int count = 1;
        for (size_t i = 0; i < extents.size(); ++i) {
            EXPECT_EQ(zelGetResourceDataDimExtent(resource, static_cast<int>(i)), extents[i]);
            count *= extents[i];
        }
        EXPECT_EQ(zelGetResourceDataDimExtent(resource, static_cast<int>(extents.size())), 0);
        EXPECT_EQ(zelGetResourceDataDimExtent(resource, -1), 0);
        EXPECT_EQ(zelGetResourceDataNumElems(resource), count);

        const int size = static_cast<int>(data.size() * sizeof(float));
        Floats buffer(data.size(), -1);
        for (const int tooSmall : {size - 1, 0, -1})
            EXPECT_EQ(zelGetResourceData(resource, buffer.data(), tooSmall), 0);
        EXPECT_EQ(buffer, Floats(data.size(), -1));
        EXPECT_EQ(zelGetResourceData(resource, nullptr, size), 0);
        EXPECT_EQ(zelGetResourceData(resource, buffer.data(), size), static_cast<int>(data.size()));
        EXPECT_EQ(buffer, data);

        char path[32];
        EXPECT_EQ(zelGetResourceNodePath(resource, path, sizeof path), static_cast<int>(strlen(name)) + 1);
        EXPECT_STREQ(path, name);
    }
    EXPECT_EQ(zelGetResourceDataNumDims(nullptr), 0);
    EXPECT_EQ(zelGetResourceDataDimExtent(nullptr, 0), 0);
    EXPECT_EQ(zelGetResourceDataNumElems(nullptr), 0);
    EXPECT_EQ(zelGetResourceNodePath(nullptr, nullptr, 0), 0);
}

} // namespace
} // namespace zel::interface
