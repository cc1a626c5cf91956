/*
 * Checks the textures that decoders make from factorized BTFs, for both type keys "Dfmf" and
 * "Dpvf". One test writes a small BTF to a file, loads it for several target systems and compares
 * texture extents and properties as lines of text. The other makes the textures twice, once from
 * the file and once from the factors that a CPU decoder has loaded, and expects equal results.
 * Factors whose size doesn't fit the representation have to be refused with an error.
 */
#include "decode/texture/btf_textures.h"

#include <gtest/gtest.h>

#include "decode/cpu/mat_fac_cpu.h"
#include "loaded_textures.h"
#include "support/btf.h"
#include "support/captured_log.h"

namespace zel::decode {
namespace {

constexpr int kNumViews = 5, kNumLights = 4, kWidth = 6, kHeight = 2;

/// 20 components of Y make five groups.
test::TestBtf makeBtf(std::string_view typeKey)
{
    test::TestBtf btf{.typeKey = typeKey,
                      .views = test::makeRing(kNumViews - 1, 1.4f),
                      .lights = test::makeRing(kNumLights - 1, 1.2f),
                      .width = kWidth,
                      .height = kHeight};
    // "Dpvf" has three pairs of factors for each view, so 15 pairs whose angular matrix has 4
    // rows, one for each light. Otherwise there are three pairs, and the angular matrix has 5 * 4
    // = 20 rows, one for each pair of view and light. The spatial matrix has 12 rows, one for each
    // texel, in both cases.
    const bool hasFactorsForEachView = typeKey == "Dpvf";
    for (int i = 0; i < (hasFactorsForEachView ? 3 * kNumViews : 3); ++i) {
        const hsize_t numComponents = i % 3 == 0 ? 20 : 4;
        btf.factors.push_back(
            {test::makeMatrix(hasFactorsForEachView ? kNumLights : kNumViews * kNumLights, numComponents, i),
             test::makeMatrix(kWidth * kHeight, numComponents, i + 0.5f)});
    }
    return btf;
}

/// Name and extents of each texture, then the numbers among the properties.
std::vector<std::string> describe(const TextureDecoder& decoder)
{
    std::vector<std::string> lines;
    for (const TextureEntry& entry : decoder.textures()) {
        const base::ImageExtents extents = levelOf(entry).extents();
        lines.push_back(entry.name);
        for (const uint64_t size : {extents.width, extents.height, extents.depth})
            lines.back().append(" ").append(std::to_string(size));
    }
    // Integers are listed with their value and floats by name alone, so a wrong float goes
    // unnoticed here. Properties of other types are skipped.
    for (const auto& [name, value] : decoder.properties())
        if (const auto* number = std::get_if<int32_t>(&value))
            lines.emplace_back(name).append(" ").append(std::to_string(*number));
        else if (std::holds_alternative<float>(value))
            lines.push_back(name);
    return lines;
}

std::vector<std::string> load(std::string_view typeKey, TargetSystem system)
{
    test::ZelFileBuilder builder;
    test::MaterialBuilder material(builder);
    addBtf(material, makeBtf(typeKey));
    test::OpenedFile file(builder);
    auto& node = file.representation();
    const auto decoder = createTextureDecoderByKey(node.typeKey());
    const bool isLoaded = decoder->loadFromNode(
        node, {color::defaultXyzColorSpec(), base::TextureOrigin::TopLeft, system}, nullptr);
    // A refusal becomes a line of its own, so that comparisons fail with a readable difference and
    // need no check for null.
    return isLoaded ? describe(*decoder) : std::vector<std::string>{"refused"};
}

TEST(BtfTextures, HaveAsManyComponentsAsTheShadersExpect)
{
    using Lines = std::vector<std::string>;
    EXPECT_EQ(load("Dfmf", TargetSystem::PackedGlsl),
              (Lines{"SpatialComponentsY 6 2 5", "SpatialComponentsU 6 2 1", "SpatialComponentsV 6 2 1",
                     "AngularComponentsY 28 28 196", "AngularComponentsU 14 14 196",
                     "AngularComponentsV 14 14 196", "i_num_comp_tiles_x 2", "i_num_comp_tiles_y 2",
                     "i_num_components 20", "i_pmap_resolution 14"}));
    // Here the tiles of 14 texels form a square of 3 by 3: the angular texture is 3 * 14 = 42
    // texels wide and the spatial one has 9 layers. Four components in each of the 9 groups make
    // 36, more than the 20 in the file. The resolution is a float for these systems, so it is
    // listed without its value.
    for (const TargetSystem system : {TargetSystem::WebGl, TargetSystem::Ios})
        EXPECT_EQ(load("Dfmf", system),
                  (Lines{"SpatialComponentsY 6 2 9", "SpatialComponentsU 6 2 1", "SpatialComponentsV 6 2 1",
                         "AngularComponentsY 42 42 196", "AngularComponentsU 14 14 196",
                         "AngularComponentsV 14 14 196", "f_pmap_resolution", "i_num_comp_tiles_x 3",
                         "i_num_comp_tiles_y 3", "i_num_components 36"}));
    // Those of single views are the same for all.
    const Lines separate = load("Dpvf", TargetSystem::SeparateTextures);
    // Counts lines, not textures: names with extents and the listed properties together.
    EXPECT_EQ(separate.size(), 9);
    for (const TargetSystem system : {TargetSystem::PackedGlsl, TargetSystem::WebGl, TargetSystem::Ios})
        EXPECT_EQ(load("Dpvf", system), separate);
}

// Textures is the decoder under test, Node the type of its node in the file and Cpu the decoder
// that provides the factors. The three have to belong to the same typeKey.
template <class Textures, class Node, class Cpu>
void expectTheSameFromLoadedFactors(std::string_view typeKey)
{
    const auto open = [&](int numTexels) {
        // Just the extents change; the spatial factors keep the 12 rows from makeBtf. With 12 by 1
        // texels they still fit, while 13 by 1 asks for one row more than there is.
        test::TestBtf btf = makeBtf(typeKey);
        btf.width = numTexels;
        btf.height = 1;
        test::ZelFileBuilder builder;
        test::MaterialBuilder material(builder);
        addBtf(material, btf);
        return test::OpenedFile(builder);
    };
    const TextureTarget target{color::defaultXyzColorSpec(), base::TextureOrigin::TopLeft};
    test::OpenedFile file = open(kWidth * kHeight), larger = open(kWidth * kHeight + 1);
    auto& node = file.get<Node>("@Materials/Fabric/@Representations/0");
    Cpu evaluating;
    ASSERT_TRUE(evaluating.loadFromNode(node, target.colorSpec, target.origin, nullptr));
    Textures fromFile(RepresentationClass::FactorizedBtf), fromFactors(RepresentationClass::FactorizedBtf);
    ASSERT_TRUE(fromFile.loadFromNode(node, target, nullptr));
    ASSERT_TRUE(fromFactors.loadWithFactors(node, evaluating.factors(), target, nullptr));
    EXPECT_EQ(fromFactors.properties(), fromFile.properties());
    // Has to end the function on a mismatch, since the loop below indexes both lists with the size
    // of one.
    ASSERT_EQ(fromFactors.textures().size(), fromFile.textures().size());
    const auto valuesOf = [](const TextureEntry& entry) {
        const base::Texture<base::half>& level = levelOf(entry);
        return std::vector<float>(level.data(), level.dataEnd());
    };
    for (size_t i = 0; i < fromFile.textures().size(); ++i)
        EXPECT_EQ(valuesOf(fromFactors.textures()[i]), valuesOf(fromFile.textures()[i])) << i;

    // Starts after the successful loads, so that the log holds nothing but the message of the
    // refusal.
    test::CapturedLog log;
    EXPECT_FALSE(Textures(RepresentationClass::FactorizedBtf)
                     .loadWithFactors(larger.get<Node>("@Materials/Fabric/@Representations/0"),
                                      evaluating.factors(), target, nullptr));
    EXPECT_EQ(log.take(), std::vector<std::string>{"error: The factors belong to another representation"});
}

TEST(BtfTextures, AreMadeFromTheFactorsOfACPUDecoder)
{
    expectTheSameFromLoadedFactors<DfmfTextures, container::ZelDfmfNode, DfmfCPU>("Dfmf");
    expectTheSameFromLoadedFactors<DpvfTextures, container::ZelDpvfNode, DpvfCPU>("Dpvf");
}

} // namespace
} // namespace zel::decode
