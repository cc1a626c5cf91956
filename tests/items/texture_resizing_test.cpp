/*
 * Checks to which common extents, the larger value of both inputs in each dimension, two textures
 * of different shape may grow.
 */
#include "items/texture_resizing.h"

#include <gtest/gtest.h>

namespace zel::items {
namespace {

using base::ImageExtents;

TEST(MeetingTextures, MayBecomeWhatRealMaterialsNeed)
{
    const struct
    {
        const char* name;
        // Size alone does not decide: the mask of a spectrum reaches 8192 x 8192 x 401, about 27
        // billion values, and passes where one input already has all the pixels, whereas the
        // crossed strips are refused at 805 million.
        ImageExtents first, second, together;
        bool isAccepted;
    } cases[] = {
        {"two gradients", {4096, 1, 1, 3}, {1, 4096, 1, 1}, {4096, 4096, 1, 3}, true},
        {"map and mask of other shapes", {8192, 512, 1, 3}, {1024, 4096, 1, 1}, {8192, 4096, 1, 3}, true},
        {"large maps, one of them upright",
         {10000, 4000, 1, 3},
         {4000, 10000, 1, 1},
         {10000, 10000, 1, 3},
         true},
        {"mask of a spectrum", {8192, 8192, 1, 1}, {1, 1, 1, 401}, {8192, 8192, 1, 401}, true},
        {"strips across each other", {16384, 128, 1, 3}, {128, 16384, 1, 3}, {16384, 16384, 1, 3}, false},
        {"gradients of a spectrum", {4096, 1, 1, 401}, {1, 4096, 1, 1}, {4096, 4096, 1, 401}, false},
    };
    for (const auto& [name, first, second, together, isAccepted] : cases) {
        MeetingTextures textures;
        for (const ImageExtents& extents : {first, second})
            textures.add(extents);
        EXPECT_EQ(textures.mayBecome(together), isAccepted) << name;
    }
}

} // namespace
} // namespace zel::items
