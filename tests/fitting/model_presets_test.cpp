/*
 * Walks through the preset numbers 0 to 70 and checks which give a model and what kind. A preset
 * can fail at two stages, when its description is looked up or when the model is created from it.
 */
#include "fitting/model_presets.h"

#include <stdexcept>

#include <gtest/gtest.h>

#include "brdf/brdf_model_factory.h"

namespace zel::fitting {
namespace {

TEST(ModelPresets, NameModelsThatExistButForWardLobesWithAFresnelFactor)
{
    for (int32_t id = 0; id <= 70; ++id) {
        SCOPED_TRACE(id);
        if (id >= 55 && id <= 58) {
            EXPECT_THROW(brdfModelInfoFromPreset(id), std::runtime_error);
            continue;
        }
        const brdf::BrdfModelInfo info = brdfModelInfoFromPreset(id);
        // These have a description, but creating the model throws.
        if (id >= 21 && id <= 44) {
            EXPECT_THROW(createBrdfModelFromInfo(info), std::runtime_error);
            continue;
        }
        const auto model = createBrdfModelFromInfo(info);
        EXPECT_EQ(model->hasSheen(), id >= 63);
        EXPECT_EQ(model->isAnisotropic(), (id >= 10 && id <= 13) || (id >= 16 && id <= 54 && id % 2 == 0));
    }
    EXPECT_THROW(brdfModelInfoFromPreset(-1), std::runtime_error);
    EXPECT_THROW(brdfModelInfoFromPreset(71), std::runtime_error);
}

} // namespace
} // namespace zel::fitting
