/*
 * Converts sample colour specifications to full colour specifications and back, and expects the
 * same kind and values at the end. On the way it checks the number of channels and whether one of
 * the shared default objects was returned.
 */
#include "measurement/sample_color_spec.h"

#include <gtest/gtest.h>

namespace zel::measurement {
namespace {

using base::Matrix3;

TEST(SampleColorSpecTest, SpecificationsSurviveTheWayToASampleAndBack)
{
    const Matrix3 srgb = *color::defaultSrgbColorSpec()->getMatrixToXyz();
    Matrix3 wideGamut = srgb;
    // One changed element is enough to make the matrix differ from sRGB, so no shared object may
    // stand in for it.
    wideGamut[0] *= 1.1f;
    const struct
    {
        const char* name;
        SampleColorSpec colorSpec;
        // Null means that the result must be neither of the two defaults.
        color::ColorSpecPointer shared;
    } cases[] = {
        {"sRGB", srgb, color::defaultSrgbColorSpec()},
        {"XYZ", base::kIdentityMatrix3, color::defaultXyzColorSpec()},
        {"XYZ in percent", Matrix3{0.01f, 0, 0, 0, 0.01f, 0, 0, 0, 0.01f}, nullptr},
        {"custom", wideGamut, nullptr},
        {"spectrum", std::vector<float>{400, 500, 600}, nullptr},
        {"sensor", color::SampledSpectrum{{400, 500, 600}, {0.5f, 1, 0.25f}}, nullptr},
    };
    for (const auto& [name, colorSpec, shared] : cases) {
        SCOPED_TRACE(name);
        const color::ColorSpecPointer made = createColorSpec(colorSpec);
        EXPECT_EQ(made->getNumChannels(), getNumChannels(colorSpec));
        const bool isShared = made == color::defaultSrgbColorSpec() || made == color::defaultXyzColorSpec();
        EXPECT_EQ(isShared ? made : nullptr, shared);
        const SampleColorSpec back = toSampleColorSpec(*made);
        // Stops here on a different alternative, because std::get below would throw.
        ASSERT_EQ(back.index(), colorSpec.index());
        if (const auto* matrix = std::get_if<Matrix3>(&colorSpec)) {
            // Matrices get a tolerance for rounding, while spectra must come back exactly.
            for (size_t i = 0; i < matrix->size(); ++i)
                EXPECT_NEAR(std::get<Matrix3>(back)[i], (*matrix)[i], 1e-5) << i;
        } else {
            EXPECT_EQ(back, colorSpec);
        }
    }
}

} // namespace
} // namespace zel::measurement
