// How the parameters of an SVBRDF reach its evaluation, on SVBRDFs that are put together by hand.

#include <numeric>

#include <gtest/gtest.h>

#include "brdf/layers/coating_layer.h"
#include "decode/svbrdf/svbrdf_evaluation.h"
#include "support/captured_log.h"

namespace zel::decode {
namespace {

using base::FresnelVariant;
using base::SpecularModelType;
using base::SpecularModelVariant;
using base::TextureChannel;
using base::TransmissionModelType;
using base::TransmissionModelVariant;
using brdf::Vector3;
using test::CapturedLog;
using Color = std::array<float, 3>;
using Floats = std::vector<float>;
using Messages = std::vector<std::string>;
using P = RepresentationParameter;

constexpr float kPi = 3.14159265f;
constexpr Vector3 kNormal{0, 0, 1};
const std::string kInvalid =
    "warning: Invalid resources for given SVBRDF representation (e.g. wrong number of channels)! Ignoring "
    "respective resources.";

ResourcePointer makeValues(const Floats& values)
{
    return items::makeConstantResource(values, {});
}

/// One channel, in a row or a column.
ResourcePointer makeLine(const Floats& values, bool isColumn = false)
{
    // A row is n by 1 texels and a column 1 by n, both with one slice and one channel.
    base::Texture<float> texels(isColumn ? 1 : values.size(), isColumn ? values.size() : 1, 1, 1);
    std::ranges::copy(values, texels.data());
    // The constant only provides a resource with one plane, whose levels are then replaced by a
    // chain that has the line as its single level.
    const auto line = makeValues({0});
    line->planes.front().levels = std::make_shared<items::MipChain>(1, std::move(texels));
    return line;
}

std::shared_ptr<Svbrdf> makeGgx(FresnelVariant fresnel)
{
    auto svbrdf = std::make_shared<Svbrdf>();
    svbrdf->setBrdfModelInfo(
        {.model = SpecularModelType::GGX, .hasFresnel = true, .fresnelVariant = fresnel});
    return svbrdf;
}

SampledSvbrdf sampled(std::shared_ptr<const Svbrdf> svbrdf)
{
    return {std::move(svbrdf), base::TextureOrigin::TopLeft};
}

// Returns the prefetched texel as one flat array. The parts start at the offsets in
// plan.layout().first; alpha comes first, so tests that read element 0 see the transparency.
Floats texelAt(const SampledSvbrdf& surface, float u, float v = 0)
{
    Floats texel(getSvbrdfTexelPrefetchSize(surface) / sizeof(float));
    prefetchSvbrdfTexel(surface, {u, v}, texel.data());
    return texel;
}

// The specular layer takes a share s of its Fresnel factor, limited so that s F0 stays within 1 -
// transmission. The transmitted light is then scaled by (1 - s F) / (1 - s F0), which leaves the
// stored colour unchanged along the normal.
TEST(SvbrdfParameters, TheSpecularLayerTakesItsShareOfTransmittedLight)
{
    // At 60 degrees, Schlick's weight is 0.5^5 = 0.03125, and F = F0 + 0.03125 (1 - F0).
    constexpr Vector3 kLight{0.8660254f, 0, 0.5f};
    const struct
    {
        const char* name;
        FresnelVariant fresnel;
        float f0, specular, transmission;
        float expected;
    } cases[] = {
        {"full", FresnelVariant::Schlick1994, 0.04f, 1, 0.5f, 0.5f * (1 - 0.07f) / (1 - 0.04f)},
        {"limited by what is transmitted", FresnelVariant::Schlick1994, 0.5f, 1, 0.8f,
         0.8f * (1 - 0.4f * 0.515625f) / (1 - 0.4f * 0.5f)},
        {"white", FresnelVariant::Schlick1994, 0.04f, 1, 1, 1},
        {"F0 of 0", FresnelVariant::Schlick1994, 0, 1, 0.5f, 0.5f * (1 - 0.03125f)},
        {"F0 of 0, white", FresnelVariant::Schlick1994, 0, 1, 1, 1},
        {"normalised", FresnelVariant::Schlick1994Normalized, 0.5f, 0.8f, 0.6f,
         0.6f * (1 - 0.4f * 1.03125f) / (1 - 0.4f)},
        {"normalised, F0 below 0", FresnelVariant::Schlick1994Normalized, -1, 0.8f, 0.6f, 0.6f},
        {"coloured", FresnelVariant::Schlick1994Colored, 0.5f, 0.4f, 0.5f,
         0.5f * (1 - (0.2f + 0.03125f * 0.8f))},
        {"nothing transmitted", FresnelVariant::Schlick1994, 0.04f, 1, 0, 0},
    };
    // In the limited case 1 - 0.8 = 0.2 remains for the layer, so s drops from 1 to 0.2 / 0.5 =
    // 0.4. White leaves nothing, hence s = 0 and a result of 1, even where F0 is 0. The normalised
    // variant divides F by F0, 0.515625 / 0.5 = 1.03125, and its s is the smaller of 0.8 and 0.4.
    // The coloured one multiplies colour into F0, 0.5 * 0.4 = 0.2, and has no denominator.
    for (const auto& [name, fresnel, f0, specular, transmission, expected] : cases) {
        const auto svbrdf = makeGgx(fresnel);
        svbrdf->parameters[P::SpecularFresnel] = makeValues({f0});
        svbrdf->parameters[P::SpecularColor] = makeValues({specular});
        svbrdf->parameters[P::TransmissionColor] = makeValues({transmission});
        Color color;
        evalSvbrdfDiracTransmission(sampled(svbrdf), {}, kLight, color.data());
        EXPECT_NEAR(color[0], expected, 1e-6f) << name;
    }
}

TEST(SvbrdfParameters, AnEnergyPreservingLayerTakesItsAmountOfTransmittedLight)
{
    const auto svbrdf = std::make_shared<Svbrdf>();
    svbrdf->setBrdfModelInfo({.model = SpecularModelType::GGX,
                              .variant = SpecularModelVariant::Ross2005,
                              .hasFresnel = true,
                              .fresnelVariant = FresnelVariant::Schlick1994ColoredNoSeparateF0,
                              .hasEnergyCompensation = true,
                              .specularCompensation = base::EnergyCompensationVariant::Dassault2019,
                              .diffuseCompensation = base::EnergyCompensationVariant::Dassault2019});
    svbrdf->parameters[P::SpecularColor] = makeValues({0.4f});
    svbrdf->parameters[P::SpecularAmount] = makeValues({0.25f});
    svbrdf->parameters[P::TransmissionColor] = makeValues({0.5f});
    Color color;
    evalSvbrdfDiracTransmission(sampled(svbrdf), {}, kNormal, color.data());
    // Along the normal Schlick's weight is 0, so F is the specular colour. The amount scales it to
    // 0.25 * 0.4 = 0.1, which leaves 0.45. Unlike in the test above, nothing is divided by 1 - F0.
    EXPECT_NEAR(color[0], 0.5f * (1 - 0.25f * 0.4f), 1e-6f);
}

TEST(SvbrdfParameters, ARoughColoredCoatLiesOverTheBase)
{
    brdf::CoatingLayer layer;
    layer.setUp({TransmissionModelType::NonRefractiveDirac,
                 {},
                 SpecularModelType::GGX,
                 SpecularModelVariant::Ross2005,
                 FresnelVariant::SimpleFresnel},
                {.ior = makeValues({1.5f}),
                 .specularLobe = makeValues({0.5f}),
                 .transmissionColor = makeValues({0.5f, 0.25f, 1}),
                 .internalReflection = makeValues({0.2f})},
                color::defaultSrgbColorSpec());
    const auto svbrdf = makeGgx(FresnelVariant::Schlick1994Normalized);
    svbrdf->parameters[P::DiffuseColor] = makeValues({0.5f});
    // A black specular colour leaves the base with its diffuse part alone, so the sum below has
    // just two terms: the base seen through the coat, and the coat's own lobe.
    svbrdf->parameters[P::SpecularColor] = makeValues({0});
    svbrdf->parameters[P::TransmissionColor] = makeValues({1});
    svbrdf->loadCoatingLayer(layer, nullptr);
    // The coat has a specular lobe of 0.5 and so no mirror reflection; its reflection belongs to
    // evalSvbrdf instead.
    EXPECT_FALSE(svbrdf->hasCoatingWithDiracReflection());
    const SampledSvbrdf surface = sampled(svbrdf);

    // Along the normal, glass reflects 0.04 and its GGX lobe is 1 / (4 pi alpha^2). Light crosses the coat
    // twice.
    const float reflected = 0.04f / (4 * kPi * 0.5f * 0.5f);
    const float coat[] = {0.5f, 0.25f, 1};
    Color color, straight;
    evalSvbrdf(surface, {}, kNormal, kNormal, color.data(), nullptr);
    evalSvbrdfDiracTransmission(surface, {}, kNormal, straight.data());
    for (int c = 0; c < 3; ++c) {
        // The factor 1.2 is 1 plus the internal reflection of 0.2. For channel 0 the base gives
        // 0.9216 * 0.5 / pi * 0.25 * 1.2 = 0.0440, and the lobe adds 0.04 / pi = 0.0127, the same
        // in each channel.
        EXPECT_NEAR(color[c], 0.96f * 0.96f * 0.5f / kPi * coat[c] * coat[c] * 1.2f + reflected, 1e-6f) << c;
        // Light that goes straight through crosses the coat once, so the coat's colour and the
        // 0.96 enter once. The base transmits 1.
        EXPECT_NEAR(straight[c], 0.96f * coat[c], 1e-6f) << c;
    }
}

TEST(SvbrdfParameters, ACoatWithoutRefractiveIndexReflectsNothing)
{
    // An index of 1 reflects nothing by the formula, but 0 would give ((0 - 1) / (0 + 1))^2 = 1, a
    // perfect mirror, so it has to be treated apart. The slanted light matters too: Schlick's term
    // alone would add 0.2^5 = 0.00032, far above the tolerance.
    for (const float ior : {0.0f, 1.0f}) {
        const auto svbrdf = makeGgx(FresnelVariant::Schlick1994Normalized);
        svbrdf->parameters[P::ClearCoatIor] = makeValues({ior});
        Color color;
        Vector3 mirrored;
        evalSvbrdfDiracReflection(sampled(svbrdf), {}, {0.6f, 0, 0.8f}, color.data(), mirrored);
        EXPECT_NEAR(color[0], 0, 1e-6f) << ior;
    }
}

TEST(SvbrdfParameters, CoatsMirrorLightWhateverTheLengthOfTheirNormals)
{
    const auto svbrdf = makeGgx(FresnelVariant::Schlick1994Normalized);
    // This normal has a length of 2 and stands for (0, 0.6, 0.8). Used unscaled in 2 (n.l) n - l,
    // it would make the mirrored direction too long.
    svbrdf->parameters[P::ClearCoatNormal] = makeValues({0, 1.2f, 1.6f});
    svbrdf->parameters[P::ClearCoatIor] = makeValues({1.5f});
    const SampledSvbrdf surface = sampled(svbrdf);
    const Floats texel = texelAt(surface, 0);
    // Normalising has to happen on both paths, whether the texel is read from the textures or was
    // prefetched.
    for (const float* prefetched : {static_cast<const float*>(nullptr), texel.data()}) {
        Color color;
        Vector3 mirrored;
        evalSvbrdfDiracReflection(surface, {0, 0, prefetched}, kNormal, color.data(), mirrored);
        EXPECT_NEAR(mirrored.y, 2 * 0.8f * 0.6f, 1e-6f);
        EXPECT_NEAR(mirrored.z, 2 * 0.8f * 0.8f - 1, 1e-6f);
    }
}

TEST(SvbrdfParameters, GaussianLobesHaveAPlaneOrASliceEach)
{
    const auto loadLobes = [](int numLobes, const Floats& angles, int numPlanes, uint64_t numSlices,
                              float u) {
        auto svbrdf = std::make_shared<Svbrdf>();
        svbrdf->setBrdfModelInfo({.model = SpecularModelType::Gaussian,
                                  .numGaussLobes = numLobes,
                                  .numGaussParams = 4,
                                  .gaussThetaAngles = angles});
        auto resource = std::make_shared<items::Resource>();
        for (int plane = 0; plane < numPlanes; ++plane) {
            base::Texture<float> table(2, 1, numSlices, 4 * angles.size());
            // The values count up through the table and start at 100 times the plane, so each
            // number tells where it was read. A texel's channels lie together, then follow the
            // columns, then the slices.
            std::iota(table.data(), table.dataEnd(), 100.0f * static_cast<float>(plane));
            resource->planes.push_back({std::make_shared<items::MipChain>(1, std::move(table)), {}, {}});
        }
        svbrdf->parameters[P::GaussianLobes] = resource;
        const SampledSvbrdf surface = sampled(svbrdf);
        const TexelPrefetchLayout& layout = surface.plan.layout();
        const auto first = texelAt(surface, u);
        // The lobes end where the Fresnel part starts, so the two offsets bound them.
        return Floats(first.begin() + layout.first[TexelPart::Lobe],
                      first.begin() + layout.first[TexelPart::Fresnel]);
    };
    // Column 1 starts after the 4 channels of column 0. With two lobes, the second slice starts at
    // 2 * 4 = 8, so u = 0.2 reads 0 to 3 and 8 to 11.
    EXPECT_EQ(loadLobes(1, {0}, 1, 1, 0.7f), (Floats{4, 5, 6, 7}));
    EXPECT_EQ(loadLobes(2, {0}, 1, 2, 0.2f), (Floats{0, 1, 2, 3, 8, 9, 10, 11}));
    EXPECT_EQ(loadLobes(2, {0}, 1, 2, 0.7f), (Floats{4, 5, 6, 7, 12, 13, 14, 15}));
    // The model takes all lobes of an angle together.
    EXPECT_EQ(loadLobes(2, {0, 1}, 1, 2, 0.2f),
              (Floats{0, 1, 2, 3, 16, 17, 18, 19, /**/ 4, 5, 6, 7, 20, 21, 22, 23}));
    EXPECT_EQ(loadLobes(2, {0, 1}, 2, 1, 0.2f),
              (Floats{0, 1, 2, 3, 100, 101, 102, 103, /**/ 4, 5, 6, 7, 104, 105, 106, 107}));

    CapturedLog log;
    // Two lobes with one plane of one slice don't fit, so the table is dropped and the lobe keeps
    // its default. Both warnings come from a single load.
    EXPECT_EQ(loadLobes(2, {0}, 1, 1, 0.2f)[0], 0.5f) << "the default";
    EXPECT_EQ(log.take(), (Messages{"warning: Invalid GaussianLobe resource", kInvalid}));
}

TEST(SvbrdfParameters, CookTorranceModelsHaveARefractiveIndex)
{
    const auto svbrdf = std::make_shared<Svbrdf>();
    svbrdf->setBrdfModelInfo({.model = SpecularModelType::CookTorrance, .hasFresnel = true});
    svbrdf->parameters[P::SpecularIor] = makeValues({1.5f});
    svbrdf->parameters[P::SpecularLobes] = makeValues({0.3f});
    svbrdf->parameters[P::SpecularColor] = makeValues({1});
    Color color;
    evalSvbrdf(sampled(svbrdf), {}, kNormal, kNormal, color.data(), nullptr);
    // F0 is 0.04 from the index of 1.5, and the lobe at its peak is 1 / (pi 0.3^2), so about
    // 0.1415 is expected. This model has no factor of 4 in the denominator, unlike the GGX lobe of
    // the coat above.
    EXPECT_NEAR(color[0], 0.04f / (kPi * 0.3f * 0.3f), 1e-6f);
}

TEST(SvbrdfParameters, PositionsOnABorderBelongToTheTexelBehindIt)
{
    // 40 mm hold 2 2/3 periods of a texture of 15 mm: its borders lie at multiples of an eighth. Only some of
    // the products with 2.6666 reach them.
    const auto svbrdf = makeGgx(FresnelVariant::Schlick1994);
    svbrdf->parameters[P::DiffuseColor] = makeValues({0});
    // The width of the diffuse colour sets what u = 1 means in millimetres, even though that
    // colour is a constant.
    svbrdf->parameters[P::DiffuseColor]->widthMM = 40;
    svbrdf->parameters[P::TransparencyAlpha] = makeLine({0, 0.5f, 1});
    svbrdf->parameters[P::TransparencyAlpha]->widthMM = 15;
    const SampledSvbrdf surface = sampled(svbrdf);
    // Position i / 8 is the left border of column i modulo 3. Adding 18, a multiple of 3, keeps
    // the remainder positive from -16 on: i = -1 gives 17 % 3 = 2, and so a value of 1.
    for (int i = -16; i < 16; ++i)
        EXPECT_EQ(texelAt(surface, static_cast<float>(i) / 8)[0], static_cast<float>((i + 18) % 3) / 2) << i;
}

TEST(SvbrdfParameters, ColumnsAndRowsLieAtTheirNumberOverTheSize)
{
    // Rounding matters most for the large size. Near 3 a float can be off by 2^-23, or about 0.008
    // of a column out of 65535, so a corner may fall just below its border and still has to count
    // as the column it names.
    for (const int size : {1000, 65535}) {
        Floats values(size);
        for (int i = 0; i < size; ++i)
            values[i] = static_cast<float>(i) / static_cast<float>(size);
        const auto svbrdf = makeGgx(FresnelVariant::Schlick1994);
        svbrdf->parameters[P::TransparencyAlpha] = makeLine(values);
        svbrdf->parameters[P::SpecularLobes] = makeLine(values, true);
        // The rows have a fixed origin at the top, so only the surface's own origin decides
        // whether they are turned around.
        svbrdf->parameters[P::SpecularLobes]->textureOrigin = base::TextureOrigin::TopLeft;
        for (const bool startsBelow : {false, true}) {
            const SampledSvbrdf surface(svbrdf, startsBelow ? base::TextureOrigin::BottomLeft
                                                            : base::TextureOrigin::TopLeft);
            const uint32_t lobe = surface.plan.layout().first[TexelPart::Lobe];
            for (const int period : {0, 3, -2})
                for (int i = 0; i < size; ++i) {
                    const auto corner = static_cast<float>(period + static_cast<double>(i) / size);
                    const auto middle = static_cast<float>(period + (i + 0.5) / size);
                    // Rows are turned around by number, not by taking 1 - v: for v = 0 that would
                    // be 1, which wraps to row 0 instead of the last row.
                    const float row = values[startsBelow ? size - 1 - i : i];
                    ASSERT_EQ(texelAt(surface, corner)[0], values[i]) << corner;
                    ASSERT_EQ(texelAt(surface, middle)[0], values[i]) << middle;
                    ASSERT_EQ(texelAt(surface, 0, corner)[lobe], row) << corner << startsBelow;
                    ASSERT_EQ(texelAt(surface, 0, middle)[lobe], row) << middle << startsBelow;
                }
            // The float just below 1 is only 2^-24 away, about 0.004 of a column at 65535 columns.
            // Whatever evens out the rounding of borders mustn't push it into the next period.
            EXPECT_EQ(texelAt(surface, std::nextafter(1.0f, 0.0f))[0], values.back());
        }
    }
}

TEST(SvbrdfParameters, ResourcesThatDontFitAreIgnoredWithOneWarning)
{
    const auto svbrdf = makeGgx(FresnelVariant::Schlick1994);
    svbrdf->parameters[P::DiffuseNormal] = makeValues({1, 0});
    svbrdf->parameters[P::DiffuseColor] = makeValues({0.5f, 0.5f});
    svbrdf->parameters[P::SpecularNormal] = makeValues({0, 3, 4});
    svbrdf->parameters[P::SpecularFresnel] = makeValues({0.04f});
    svbrdf->parameters[P::TransparencyAlpha] = makeValues({1.5f});
    // The warning comes while the SampledSvbrdf is built, so the log has to be captured before
    // that.
    CapturedLog log;
    const SampledSvbrdf surface = sampled(svbrdf);
    const auto& first = surface.plan.layout().first;
    EXPECT_EQ(log.take(), Messages{kInvalid});
    const Floats texel = texelAt(surface, 0);
    // A diffuse normal that doesn't fit is replaced by (0, 0, 1). The valid specular normal
    // doesn't step in, because the diffuse one is present, if unusable.
    EXPECT_EQ(texel[first[TexelPart::Normal] + 2], 1);
    EXPECT_EQ(texel[first[TexelPart::Diffuse]], 0);
    // An alpha of 1.5 is limited to 1.
    EXPECT_EQ(texel[first[TexelPart::Alpha]], 1);
    // With no specular colour given, the factor is 1 / 0.04 = 25, which cancels the F0 of the
    // Fresnel term.
    EXPECT_FLOAT_EQ(texel[first[TexelPart::Specular]], 25)
        << "a missing colour takes F0 out of the Fresnel factor";

    // Once the diffuse normal is absent, the specular one is used, scaled from (0, 3, 4) to (0,
    // 0.6, 0.8). A new SampledSvbrdf is needed to take up the change; the offsets still come from
    // the first one.
    svbrdf->parameters[P::DiffuseNormal] = nullptr;
    EXPECT_FLOAT_EQ(texelAt(sampled(svbrdf), 0)[first[TexelPart::Normal] + 1], 0.6f)
        << "the specular one counts";
}

} // namespace
} // namespace zel::decode
