/*
 * Checks that parameter kinds are looked up by number and that numbers without a kind, such as 12
 * between valid ones, give null.
 */
#include "fitting/fitting_parameter_kinds.h"

#include <gtest/gtest.h>

namespace zel::fitting {
namespace {

TEST(FittingParameterKinds, HaveNumbersWithAGap)
{
    ASSERT_TRUE(findFittingParameterKind(13));
    EXPECT_STREQ(findFittingParameterKind(13)->abbreviation, "ALPHA");
    EXPECT_STREQ(findFittingParameterKind(7)->name, "Fresnel parameter");
    for (const int none : {-1, 12, 14})
        EXPECT_FALSE(findFittingParameterKind(none)) << none;
}

} // namespace
} // namespace zel::fitting
