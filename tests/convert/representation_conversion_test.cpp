#include "convert/representation_conversion.h"

#include <gtest/gtest.h>

#include "items/compatibility_profiles.h"
#include "items/item_reading.h"
#include "support/captured_log.h"
#include "support/opened_file.h"
#include "support/stored_representations.h"

namespace zel::convert {

namespace {

using namespace test;
using base::RepresentationConversion;

TEST(RepresentationConversion, CopiesWhatNeedsNoneOfTheConversions)
{
    ZelFileBuilder builder;
    addSvbrdf(builder, "it");
    OpenedFile file(builder);
    const auto item = items::readRepresentationItem(file.get<container::ZelRepresentationNode>("it"));

    CapturedLog log(base::LogSeverityWords::Info);
    const auto copy = convertRepresentation(
        item.get(), {RepresentationConversion::Cpa2ToGgx, RepresentationConversion::EpGgxToGgx}, nullptr);
    ASSERT_TRUE(copy);
    EXPECT_NE(copy, item);
    EXPECT_EQ(items::getRepresentationItemInfo(*copy), items::getRepresentationItemInfo(*item));
    EXPECT_EQ(log.take(), std::vector<std::string>());
    EXPECT_EQ(convertRepresentation(nullptr, {}, nullptr), nullptr);
}

} // namespace

} // namespace zel::convert
