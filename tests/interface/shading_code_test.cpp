#include <gtest/gtest.h>

#include "support/glsl.h"

namespace zel::test::glsl {
namespace {

#include "shading_code.h"

TEST(ShadingCode, GlassReflectsAsMuchAsTheFormulaForItsNormalSays)
{
    EXPECT_NEAR(reflectGlass(1, 1.5f), 0.04f, 1e-6f);
    EXPECT_NEAR(reflectGlass(0, 1.5f), 1, 1e-6f);
}

} // namespace
} // namespace zel::test::glsl
