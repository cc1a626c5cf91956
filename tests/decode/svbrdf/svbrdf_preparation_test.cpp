/*
 * Checks what prepareForEvaluation does to the parameters of an Svbrdf: coarser mip levels go,
 * normals get unit length and colors move to the color spec of the Svbrdf. The tests fill the
 * parameters by hand or load them from a file made with the builders, prepare once and then look
 * at levels, texels or evaluated colors. Ownership matters throughout: a resource that the test
 * still holds has to stay as it was.
 */
#include <gtest/gtest.h>

#include "decode/svbrdf/svbrdf_evaluation.h"
#include "support/material_builder.h"
#include "support/opened_file.h"

namespace zel::decode {
namespace {

using P = RepresentationParameter;

TEST(SvbrdfPreparation, KeepsTheFullResolutionOnly)
{
    const auto makeChain = [] {
        auto levels = std::make_shared<items::MipChain>();
        levels->emplace_back(2, 2, 1, 1);
        levels->emplace_back(1, 1, 1, 1);
        return levels;
    };
    Svbrdf svbrdf;
    auto shared = items::makeConstantResource({{1}}, {});
    const auto held = items::makeConstantResource({{1}}, {});
    shared->planes.front().levels = makeChain();
    held->planes.front().levels = makeChain();
    svbrdf.parameters[RepresentationParameter::DiffuseColor] = shared;
    // Copying the resource copies the pointer to its mip chain, so two resources now share one
    // chain. Both belong to the Svbrdf, which is why this sharing must not keep the coarse level.
    svbrdf.parameters[RepresentationParameter::SpecularColor] = std::make_shared<items::Resource>(*shared);
    svbrdf.parameters[RepresentationParameter::TransparencyAlpha] = held;
    // Watches the resource without owning it. After the reset the Svbrdf alone keeps it, and
    // lock() gives null if preparation replaces it instead of trimming it.
    const std::weak_ptr<const items::Resource> observed = shared;
    shared.reset();
    svbrdf.prepareForEvaluation();
    EXPECT_EQ(observed.lock()->getNumLevels(), 1u) << "two parameters share the texels";
    EXPECT_EQ(held->getNumLevels(), 2u) << "somebody else may want them";
}

TEST(SvbrdfPreparation, NormalsGetUnitLength)
{
    test::ZelFileBuilder builder;
    test::MaterialBuilder material(builder);
    const auto stored = material.addSvbrdf();
    // The first normal has length 2 and becomes (0, 0.6, 0.8). The second has no length to divide
    // by and must stay zero.
    material.set(stored.diffuse, "Normal", {.width = 3, .values = {0, 1.2f, 1.6f, 0, 0, 0, 0.6f, 0, 0.8f}});
    test::OpenedFile file(builder);
    Svbrdf svbrdf;
    svbrdf.loadFromNode(file.representation(), color::defaultSrgbColorSpec(), nullptr);
    svbrdf.prepareForEvaluation();
    const auto texture = svbrdf.parameters[P::DiffuseNormal]->loadTexture({});
    const float expected[] = {0, 0.6f, 0.8f, 0, 0, 0, 0.6f, 0, 0.8f};
    for (int i = 0; i < 9; ++i)
        EXPECT_NEAR(texture->data()[i], expected[i], 1e-6f) << i;
}

TEST(SvbrdfPreparation, ColorsAreConvertedForGoodWhereThatTakesNoMoreMemory)
{
    test::ZelFileBuilder builder;
    test::MaterialBuilder material(builder);
    const auto stored = material.addSvbrdf();
    const auto set = [&](const test::GroupBuilder& model, const std::vector<float>& values,
                         const char* colorSpec) {
        material.set(model, "Color",
                     {.width = 2, .height = 1, .values = values, .sizeMM = 10, .colorSpec = colorSpec});
    };
    set(stored.diffuse, {0.9f, 0.5f, 0.1f, 0.2f, 0.4f, 0.8f}, "sRGB,E");
    stored.diffuse.set("Modulate", {0.5f, 1.0f, 0.25f});
    set(stored.specular, {0.3f, 0.6f, 0.1f, 0.5f, 0.7f, 0.2f}, "400,500,600 nm");
    test::OpenedFile file(builder);
    const auto load = [&] {
        auto svbrdf = std::make_shared<Svbrdf>();
        svbrdf->loadFromNode(file.representation(), color::defaultXyzColorSpec(), nullptr);
        return svbrdf;
    };
    const auto converted = load();
    converted->prepareForEvaluation();
    for (const P parameter : {P::DiffuseColor, P::SpecularColor})
        EXPECT_EQ(converted->parameters[parameter]->colorSpec(), converted->colorSpec());

    const SampledSvbrdf before(load(), {}), after(converted, {});
    // One position in each of the two texels, as 0.2 and 0.7 lie on either side of 0.5.
    for (const float u : {0.2f, 0.7f}) {
        std::array<float, 3> expected, color;
        evalSvbrdf(before, {u, 0}, {0, 0, 1}, {0.6f, 0, 0.8f}, expected.data(), nullptr);
        evalSvbrdf(after, {u, 0}, {0, 0, 1}, {0.6f, 0, 0.8f}, color.data(), nullptr);
        for (int c = 0; c < 3; ++c)
            EXPECT_NEAR(color[c], expected[c], 1e-6f) << u << ", channel " << c;
    }

    const auto shared = load();
    // With this second owner the stored texels could not be freed, so a converted copy would need
    // memory on top of them.
    const ResourcePointer held = shared->parameters[P::DiffuseColor];
    shared->prepareForEvaluation();
    EXPECT_EQ(shared->parameters[P::DiffuseColor], held) << "its texels stay in memory anyway";
}

} // namespace
} // namespace zel::decode
