#include <gtest/gtest.h>

#include "base/enumerations.h"

namespace zel::base {
namespace {

TEST(SmartEnum, UnlistedWordsShareTheNumberOfTheEmptyValueButKeepTheirText)
{
    const TextureOrigin listed(L"BOTTOM_LEFT");
    const TextureOrigin unlisted(L"bottom_left");
    EXPECT_TRUE(listed == TextureOrigin::BottomLeft);
    EXPECT_EQ(unlisted.value(), TextureOrigin::count);
    EXPECT_EQ(unlisted.orEmptyWideString(), L"bottom_left");
    EXPECT_TRUE(unlisted == TextureOrigin(L"bottom_left"));
    EXPECT_FALSE(unlisted == TextureOrigin());
    EXPECT_TRUE(TextureOrigin::fromValue(TextureOrigin::count).empty());
    EXPECT_TRUE(TextureOrigin::fromValue(-1).empty());
}

} // namespace
} // namespace zel::base
