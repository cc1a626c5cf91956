/*
 * Tests samplers that draw a light direction for a view and tell its density, by comparing them
 * with the decoder of the same material. A TestMaterial is written to a file by addMaterial(), and
 * Loaded keeps that file, its node and the decoder together. The main test averages reflectance
 * over density for many draws and compares the mean with a numerical integral. The others cover
 * degenerate input, samplers stored in files, the factorization of tabulated reflectance and
 * densities in one dimension.
 */
#include "decode/sampler/sampler_creation.h"

#include <cmath>
#include <numeric>
#include <random>

#include <gtest/gtest.h>

#include "decode/cpu/decoder_registry.h"
#include "decode/sampler/factorized_sampler.h"
#include "support/captured_log.h"
#include "support/material_builder.h"
#include "support/opened_file.h"

namespace zel::decode {
namespace {

using container::ZelRepresentationNode;
using test::MaterialBuilder;
using test::OpenedFile;
using test::ZelFileBuilder;
using Floats = std::vector<float>;

constexpr float kPi = 3.14159265f;

// The defaults give one isotropic GGX lobe without a coat or a normal map, so a case names only
// what differs. Designated initialisers have to follow the order of the fields, so moving a field
// breaks the cases below.
struct TestMaterial
{
    std::string name = {};
    std::string_view specularModel = "GGXSpecularModel";
    Floats lobes = {0.5f}; ///< as the model takes them
    int numLobes = 1;
    bool isAnisotropic = false;
    Floats specular = {0.5f}; ///< from row to row
    Vector3 normal = {};      ///< of `numTexels`
    // Index of refraction; 0 means that there is no coat.
    float coatIor = 0.0f;
    Vector3 coatNormal = {}; ///< of as many texels
    uint64_t numTexels = 2;
};

/// No Fresnel factor, or one that is 1 at every angle.
void addMaterial(const ZelFileBuilder& builder, const TestMaterial& test)
{
    MaterialBuilder material(builder);
    const bool hasCoat = test.coatIor > 0;
    const auto whole = material.addRepresentation(hasCoat ? "ClearCoatFilter" : "Svbrdf", "SVBRDF");
    // Repeats one normal over all texels. If its z isn't positive, as in the default, no normal
    // map is written at all.
    const auto setNormal = [&](const auto& node, const Vector3& n) {
        Floats values;
        for (uint64_t i = 0; i < test.numTexels; ++i)
            values.insert(values.end(), {n.x, n.y, n.z});
        if (n.z > 0)
            material.set(node, "Normal", {.width = test.numTexels, .values = values, .sizeMM = 10});
    };
    if (hasCoat)
        material.set(whole, "IOR", {.values = {test.coatIor}});
    setNormal(whole, test.coatNormal);
    // With a coat the models sit one level deeper, in the filter's input; otherwise the
    // representation holds them itself.
    const auto models =
        (hasCoat ? whole.group("@Input", "Svbrdf") : whole).group("@Operands", "Enumeration<Representation>");
    const auto diffuse = models.group("0", "LambertDiffuseModel");
    const auto specular = models.group("1", test.specularModel);
    // Makes one row for each value, a single texel wide, with the value in all three channels: {0,
    // 0, 20, 0} becomes four rows, of which the third is bright.
    const auto grey = [](const Floats& rows) {
        test::TestTexture texture{.height = rows.size(), .values = {}, .sizeMM = 10, .colorSpec = "sRGB,E"};
        for (const float value : rows)
            texture.values.insert(texture.values.end(), 3, value);
        return texture;
    };
    material.set(diffuse, "Color", grey({0.5f}));
    material.set(specular, "Color", grey(test.specular));
    setNormal(diffuse, test.normal);
    specular.set("NumLobes", test.numLobes).set("Anisotropic", test.isAnisotropic);
    if (test.isAnisotropic)
        material.set(specular, "AnisoRotation", {.values = {0.4f}});
    if (test.specularModel != "WardSpecularModel")
        specular.set("Fresnel", true).set("FresnelVariant", "Schlick1994Normalized");
    material.set(specular, "Lobes", {.values = test.lobes});
}

struct Loaded
{
    explicit Loaded(const TestMaterial& test, base::TextureOrigin origin = base::TextureOrigin::TopLeft)
    {
        ZelFileBuilder builder;
        addMaterial(builder, test);
        file = std::make_unique<OpenedFile>(builder);
        representation = &file->representation();
        decoder = createAndLoadCPUDecoder(representation, color::defaultSrgbColorSpec(), origin, nullptr);
    }

    // Members are destroyed in reverse order: first the decoder, and last the file, to which the
    // node belongs.
    std::unique_ptr<OpenedFile> file;
    ZelRepresentationNode* representation;
    std::unique_ptr<CPUDecoder> decoder;
};

// A unit vector. The first angle is in degrees from the surface normal, the azimuth in radians;
// its default is the azimuth of the views in the main test.
Vector3 tilted(float degrees, float azimuth = 0.7f)
{
    const float theta = degrees * kPi / 180.0f;
    return {std::sin(theta) * std::cos(azimuth), std::sin(theta) * std::sin(azimuth), std::cos(theta)};
}

/// The mean of value(direction) over directions that are spread evenly above the surface, times their solid
/// angle.
template <class Value>
double integrate(const Value& value)
{
    constexpr int kSteps = 600;
    double sum = 0;
    for (int i = 0; i < kSteps; ++i)
        for (int j = 0; j < kSteps; ++j) {
            // Equal steps in z cut the hemisphere into bands of equal area, so each direction has
            // the same weight and needs no sine. Taking the middle of each step keeps z above 0,
            // at 0.5 / 600 or more.
            const float z = (i + 0.5f) / kSteps, phi = 2 * kPi * (j + 0.5f) / kSteps;
            const float r = std::sqrt(1 - z * z);
            sum += value(Vector3{r * std::cos(phi), r * std::sin(phi), z});
        }
    return sum * 2 * kPi / (kSteps * kSteps);
}

// Uses the texel at which the main test also draws, since reflectance and density have to refer to
// the same place. The materials are grey, so one channel is enough.
float eval(const CPUDecoder& decoder, const Vector3& light, const Vector3& view)
{
    float color[3];
    decoder.eval({0.3f, 0.6f}, light, view, color, nullptr);
    return color[0];
}

TEST(Sampler, DrawsGiveAllTheLightThatTheMaterialReflects)
{
    // Some cases depend on the fixed texel and views. At v = 0.6 the four specular rows are read
    // in row 2, the only bright one. The normal that is turned away lies 30 degrees to the other
    // side, so it is 105 degrees from the view at 75 degrees.
    const TestMaterial cases[] = {
        {.name = "one lobe"},
        {.name = "narrow", .lobes = {0.1f}},
        {.name = "two lobes", .lobes = {0.2f, 0.25f, 0.6f, 0.5f}, .numLobes = 2},
        {.name = "anisotropic", .lobes = {0.15f, 0.5f}, .isAnisotropic = true},
        {.name = "Ward", .specularModel = "WardSpecularModel", .lobes = {0.2f}},
        {.name = "anisotropic Ward",
         .specularModel = "WardSpecularModel",
         .lobes = {0.15f, 0.4f},
         .isAnisotropic = true},
        {.name = "factorized", .specularModel = "CookTorranceSpecularModel", .lobes = {0.3f}},
        {.name = "factorized, with few bright texels",
         .specularModel = "CookTorranceSpecularModel",
         .lobes = {0.3f},
         .specular = {0, 0, 20, 0}},
        {.name = "turned away from the last view", .normal = tilted(30, 0.7f + kPi)},
        {.name = "narrow below a coat", .lobes = {0.05f}, .coatIor = 1.5f},
        {.name = "tilted below a coat that leans the other way",
         .lobes = {0.4f},
         .normal = tilted(35, 4),
         .coatIor = 1.1f,
         .coatNormal = tilted(30, 0)},
        {.name = "below a leaning coat that bends light away from its normal",
         .coatIor = 0.85f,
         .coatNormal = tilted(30, 0),
         .numTexels = 1},
        {.name = "leaning like such a coat, which bends light from the horizon to below it",
         .lobes = {0.25f},
         .normal = tilted(38, 0),
         .coatIor = 0.9f,
         .coatNormal = tilted(36, 0)},
        {.name = "Ward below a coat", .specularModel = "WardSpecularModel", .lobes = {0.1f}, .coatIor = 1.5f},
    };
    for (const TestMaterial& test : cases) {
        const Loaded loaded(test);
        ASSERT_TRUE(loaded.decoder) << test.name;
        const auto sampler = createSamplerFromCPUDecoder(*loaded.representation, *loaded.decoder, nullptr);
        ASSERT_TRUE(sampler) << test.name;
        for (const float angle : {0.0f, 45.0f, 75.0f}) {
            const Vector3 view = tilted(angle);
            // Seeded anew for each view, so that a run can be repeated and the statistical limits
            // below don't fail by chance now and then.
            std::mt19937 generator(1);
            std::uniform_real_distribution<float> draw(0, 1);
            constexpr int kNumDraws = 200000;
            double sum = 0, squares = 0;
            int numSuccessful = 0;
            for (int i = 0; i < kNumDraws; ++i) {
                // Braces evaluate their elements from left to right, so the order of the three
                // draws is fixed.
                const std::array random{draw(generator), draw(generator), draw(generator)};
                Vector3 light;
                const float density = sampler->sample(random, view, {0.3f, 0.6f}, light);
                // A density of 0 means that the draw gave no direction. It adds nothing to the
                // sums but still counts in kNumDraws, because such draws are part of the mean.
                if (density == 0)
                    continue;
                ++numSuccessful;
                // pdf() has to arrive at the density that sample() reported, to within 0.2
                // percent. The first thousand draws are enough for that.
                if (i < 1000) {
                    ASSERT_NEAR(sampler->pdf(light, view, {0.3f, 0.6f}), density, 0.002f * density)
                        << test.name << ", " << angle;
                }
                // Dividing by the density makes up for directions that are drawn more often than
                // others. The mean therefore tends to the integral of the reflectance, whatever
                // the shape of the density, provided that it covers all directions that reflect.
                const double value = eval(*loaded.decoder, light, view) / density;
                sum += value;
                squares += value * value;
            }
            const double mean = sum / kNumDraws;
            const double variance = squares / kNumDraws - mean * mean;
            // The mean alone would also be right for a density that fits badly. This limit, a
            // deviation of at most about 1.7 times the mean, requires draws to go roughly where
            // the light goes.
            EXPECT_LT(variance, 3 * mean * mean) << test.name << ", " << angle;
            // Standard error of the mean. At the limit above it would be sqrt(3 / 200000), about
            // 0.4 percent of the mean, and three times that is tolerated, plus a small constant.
            const double error = std::sqrt(variance / kNumDraws);
            const double expected =
                integrate([&](const Vector3& light) { return eval(*loaded.decoder, light, view); });
            EXPECT_NEAR(mean, expected, 3 * error + 5e-4) << test.name << ", " << angle;
            // The density integrates to the share of draws that succeed, not to 1: if a tenth of
            // them gave no direction, the integral would be 0.9.
            const double share = integrate([&](const Vector3& light) {
                return sampler->pdf(light, view, {0.3f, 0.6f});
            });
            EXPECT_NEAR(share, double(numSuccessful) / kNumDraws, 0.005) << test.name << ", " << angle;
        }
    }
}

TEST(Sampler, DegenerateInputGivesNoDirection)
{
    const Loaded loaded({.lobes = {0.0f}}); // a mirror, which is given some width
    const auto sampler = createSamplerFromCPUDecoder(*loaded.representation, *loaded.decoder, nullptr);
    Vector3 light;
    EXPECT_EQ(sampler->sample({0.1f, 0.2f, 0.3f}, {0, 0, -1}, {}, light), 0);
    // A failed draw sets the direction too, to one that points below the surface.
    EXPECT_EQ(light.z, -1);
    EXPECT_EQ(sampler->sample({0.1f, 0.2f, 0.3f}, {}, {}, light), 0);
    EXPECT_EQ(sampler->pdf({0, 0, -1}, {0, 0, 1}, {}), 0);
    // The lobe is so narrow that the density exceeds 1000, and the direction stays within about
    // 2.6 degrees of the normal.
    EXPECT_GT(sampler->sample({0.9f, 0.5f, 0.3f}, {0, 0, 1}, {}, light), 1000);
    EXPECT_GT(light.z, 0.999f);
    // For y = 0 light and view are opposite and add up to {0, 0, 2z}. With z = 1e-20 the squared
    // length of that is 4e-40, below the normal range of a float, and the density still has to be
    // finite.
    for (const float z : {1e-10f, 1e-20f}) // on the horizon
        for (const float y : {0.0f, 1.0f})
            EXPECT_TRUE(std::isfinite(sampler->pdf({1 - y, y, z}, {-1, 0, z}, {}))) << z << ", " << y;
}

TEST(Sampler, NegativeRoughnessCountsAsItDoesInTheDecoder)
{
    const Vector3 up{0, 0, 1}, aside = tilted(20);
    const auto density = [&](float roughness) {
        const Loaded loaded({.lobes = {roughness}});
        return createSamplerFromCPUDecoder(*loaded.representation, *loaded.decoder, nullptr)
            ->pdf(aside, up, {});
    };
    // Exact equality: the sign may not leave a trace, not even in rounding.
    EXPECT_EQ(density(-0.3f), density(0.3f));
}

TEST(Sampler, WardTablesOfFilesAreReadFromEitherEnd)
{
    const auto create = [](const Floats& table, uint64_t numChannels, base::TextureOrigin::Value origin) {
        ZelFileBuilder builder;
        addMaterial(builder, {});
        // Two rows, with the width taken from the size: 12 values / 2 rows / 6 channels make one
        // column.
        builder.group("@Materials/Fabric/@Representations/0")
            .group("@Sampler", "WardSampler")
            .set("ndsa", table, {2, table.size() / 2 / numChannels, numChannels});
        // The file is gone when the lambda returns, so the sampler can't depend on it later.
        OpenedFile file(builder);
        return createSamplerFromNode(file.representation(), origin, nullptr);
    };
    // Diffuse in the first row, a lobe in the second.
    const Floats table = {0, 0, 2, 1, 0, 0.1f, /**/ 0, 0, 2, 0, 1, 0.1f};
    const Vector3 up{0, 0, 1}, aside = tilted(60);
    const auto fromTop = create(table, 6, base::TextureOrigin::TopLeft);
    const auto fromBelow = create(table, 6, base::TextureOrigin::BottomLeft);
    ASSERT_TRUE(fromTop && fromBelow);
    // The diffuse row has the density cos(60 degrees) / pi = 0.5 / pi. The next line expects the
    // same at v = 1.25, since positions repeat after 1.
    EXPECT_NEAR(fromTop->pdf(aside, up, {0, 0.25f}), 0.5f / kPi, 1e-6f);
    EXPECT_NEAR(fromTop->pdf(aside, up, {0, 1.25f}), 0.5f / kPi, 1e-6f);
    // The second row has only a narrow lobe around the mirrored view, which is straight up, so
    // next to nothing is left at 60 degrees.
    EXPECT_LT(fromTop->pdf(aside, up, {0, 0.75f}), 1e-6f);
    // With the origin at the bottom the rows swap places, and v = 0.75 meets the diffuse one.
    EXPECT_NEAR(fromBelow->pdf(aside, up, {0, 0.75f}), 0.5f / kPi, 1e-6f);
    // Rows of five channels aren't accepted; the result is null and nothing is thrown.
    EXPECT_EQ(create({0, 0, 1, 1, 0, /**/ 0, 0, 1, 1, 0}, 5, base::TextureOrigin::TopLeft), nullptr);
}

TEST(Sampler, FactorizedOnesStayInTheFile)
{
    const Loaded loaded({.specularModel = "CookTorranceSpecularModel", .lobes = {0.3f}});
    ASSERT_TRUE(loaded.decoder);
    ZelRepresentationNode& node = *loaded.representation;
    // The order matters: nothing is stored yet, so this gives null. The next call makes a sampler
    // and writes it to the node, where the one after it finds it.
    EXPECT_EQ(createSamplerFromNode(node, base::TextureOrigin::TopLeft, nullptr), nullptr);
    const auto made = createSamplerFromCPUDecoder(node, *loaded.decoder, nullptr);
    const auto stored = createSamplerFromNode(node, base::TextureOrigin::TopLeft, nullptr);
    ASSERT_TRUE(made && stored);
    for (const float angle : {10.0f, 40.0f, 70.0f})
        EXPECT_EQ(stored->pdf(tilted(angle), tilted(30, 3), {}), made->pdf(tilted(angle), tilted(30, 3), {}));

    // Counts that don't fit the matrices, too many components, and one that can't be a density.
    auto* sampler = nodes::findSamplerNode(node);
    const int32_t k = 3, one = 1, none = 0;
    // Only the count is overwritten, while the matrices stay as they were stored, so the two
    // contradict each other.
    ASSERT_TRUE(sampler->writeDataset("K", &k));
    EXPECT_EQ(createSamplerFromNode(node, base::TextureOrigin::TopLeft, nullptr), nullptr);
    ASSERT_TRUE(sampler->writeDataset("K", &one) && sampler->writeDataset("NumPhiH", &none));
    EXPECT_EQ(createSamplerFromNode(node, base::TextureOrigin::TopLeft, nullptr), nullptr);

    // What isn't a sampler that the library knows stays.
    ASSERT_TRUE(node.removeChild(sampler->name()));
    // A plain data node now takes the name of a sampler. The pointer from above isn't used again,
    // as its node has been removed.
    ASSERT_TRUE(node.createChild(std::string(container::kVendorPrefix) + "Sampler",
                                 container::ZelDataNode::staticTypeKey(), false));
    test::CapturedLog log;
    // Storing is optional: the caller gets a working sampler, and the failure shows only as a
    // warning.
    EXPECT_TRUE(createSamplerFromCPUDecoder(node, *loaded.decoder, nullptr));
    EXPECT_EQ(log.take(), std::vector<std::string>{"warning: FactorizedSampler could not be stored in file"});
    EXPECT_EQ(nodes::findSamplerNode(node), nullptr);
}

TEST(NonNegativeFactorization, GivesATableOfReflectanceBack)
{
    const Loaded loaded({.lobes = {0.3f}});
    const FloatMatrix table = generateTabulatedBrdf(*loaded.decoder);
    // Both states start out equal, and the factorization draws its random start from them, so the
    // second run has to give the same bits as the first.
    NmfRandomState state, same;
    const auto [w, h] = factorizeNonNegative(table, 4, state, nullptr);
    EXPECT_EQ(factorizeNonNegative(table, 4, same, nullptr).w.values, w.values);

    double difference = 0, total = 0;
    for (size_t row = 0; row < table.rows; ++row)
        for (size_t col = 0; col < table.cols; ++col) {
            double product = 0;
            for (size_t k = 0; k < 4; ++k)
                product += double{w.values[row * 4 + k]} * h.values[k * table.cols + col];
            const double value = table.values[row * table.cols + col];
            difference += (product - value) * (product - value);
            total += value * value;
        }
    // The length of the difference relative to that of the table: four components come within 5
    // percent.
    EXPECT_LT(std::sqrt(difference / total), 0.05);
    // Each column of w is a discrete distribution, not negative and with a sum of 1, which leaves
    // the scale to h.
    for (size_t k = 0; k < 4; ++k) {
        double sum = 0;
        for (size_t row = 0; row < table.rows; ++row) {
            EXPECT_GE(w.values[row * 4 + k], 0);
            sum += w.values[row * 4 + k];
        }
        EXPECT_NEAR(sum, 1, 1e-4);
    }
    // No entry is positive and one is NaN. The result is a matrix of zeros, so the NaN doesn't
    // spread.
    const auto empty = factorizeNonNegative({2, 2, {0, -1, NAN, 0}}, 1, state, nullptr);
    EXPECT_EQ(empty.h.values, Floats(2, 0));
}

TEST(Density1D, DrawsByItsValues)
{
    // The values add up to 4, so the cells end at 0.25, 0.5, 1 and 1 of the total. 0.6 lies a
    // fifth into the third one: (2 + 0.2) / 4 = 0.55. Its density is 2 over the mean of 1. The
    // last cell is empty, so no draw gets past 0.75.
    const Density1D density({1, 1, 2, 0});
    EXPECT_FLOAT_EQ(density.sample(0.6f).position, 0.55f);
    EXPECT_EQ(density.sample(0.6f).density, 2);
    EXPECT_LT(density.sample(0.9999f).position, 0.75f);
    EXPECT_EQ(density.at(0.8f), 0);
    // Without any weight there is nothing to draw from, and the density is 0 instead of a division
    // by zero.
    EXPECT_EQ(Density1D({0, 0}).sample(0.5f).density, 0);
}

} // namespace
} // namespace zel::decode
