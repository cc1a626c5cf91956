//
// Draws beside the formulas and fetches written out by hand, and making a sampler beside a search of its
// textures, and factorizing a table beside the products that each step takes.

#include <benchmark/benchmark.h>

#include <cmath>

#include "decode/cpu/decoder_registry.h"
#include "decode/cpu/svbrdf_cpu.h"
#include "decode/sampler/non_negative_factorization.h"
#include "decode/sampler/sampler_creation.h"
#include "support/material_builder.h"
#include "support/opened_file.h"

namespace {

using namespace zel;
using brdf::Vector3;

// Side length of the textures in texels. `sampleByHand` computes its indices with it, so all four
// textures must have this size.
constexpr uint64_t kSize = 1024;

/// GGX with four textures.
struct Material
{
    // Writes the material, opens it again and makes the decoder and then the sampler from it, in
    // the order in which each needs the one before. The raw pointers for the code by hand come
    // last, as they point into the loaded decoder.
    explicit Material(bool hasCoat = false)
    {
        test::ZelFileBuilder builder;
        test::MaterialBuilder material(builder);
        const auto svbrdf = hasCoat ? addCoatedSvbrdf(material) : material.addSvbrdf();
        // Spreads 1024 different values over the range from `least` to just below `least` + 0.5.
        // With `least` = 0.1, value 1 becomes 0.1 + 0.5 * 751 / 1024, about 0.467. Colors and
        // lobes start at 0.1 so that `sampleByHand` divides neither by a zero sum of colors nor by
        // a zero roughness.
        const auto fill = [](uint64_t numChannels, float least) {
            std::vector<float> values(kSize * kSize * numChannels);
            for (size_t i = 0; i < values.size(); ++i)
                values[i] = least + 0.5f * static_cast<float>(i * 7919 % 1024) / 1024;
            return values;
        };
        const auto texture = [&](uint64_t numChannels, float least, const char* colorSpec) {
            return test::TestTexture{.width = kSize,
                                     .height = kSize,
                                     .values = fill(numChannels, least),
                                     .sizeMM = 100,
                                     .colorSpec = colorSpec};
        };
        auto normals = texture(3, 0, "");
        // Turns the values into unit normals that lean only a little: x and y stay below 0.5
        // against a z of 3 before the division, which is at most about 13 degrees. The filled z is
        // replaced.
        for (size_t i = 0; i < normals.values.size(); i += 3) {
            float* n = &normals.values[i];
            const float length = std::sqrt(n[0] * n[0] + n[1] * n[1] + 9);
            n[0] /= length, n[1] /= length, n[2] = 3 / length;
        }
        material.set(svbrdf.diffuse, "Color", texture(3, 0.1f, "sRGB,E"));
        material.set(svbrdf.diffuse, "Normal", normals);
        material.set(svbrdf.specular, "Color", texture(3, 0.1f, "sRGB,E"));
        material.set(svbrdf.specular, "Lobes", texture(1, 0.1f, ""));
        file = std::make_unique<test::OpenedFile>(builder);
        representation = &file->representation();
        decoder = decode::createAndLoadCPUDecoder(representation, color::defaultSrgbColorSpec(),
                                                  base::TextureOrigin::TopLeft, nullptr);
        sampler = decode::createSamplerFromCPUDecoder(*representation, *decoder, nullptr);
        // The cast isn't checked, so both kinds of material have to yield a decoder derived from
        // `SvbrdfCPUBase`.
        const auto& parameters = static_cast<const decode::SvbrdfCPUBase&>(*decoder).svbrdf().parameters;
        // Points at the finest level of the first plane. The texels belong to the decoder and are
        // gone with it.
        const auto texelsOf = [&](items::RepresentationParameter parameter) {
            return parameters[parameter]->planes.front().levels->front().data();
        };
        diffuse = texelsOf(items::RepresentationParameter::DiffuseColor);
        specular = texelsOf(items::RepresentationParameter::SpecularColor);
        normal = texelsOf(items::RepresentationParameter::DiffuseNormal);
        lobe = texelsOf(items::RepresentationParameter::SpecularLobes);
    }

    // Returns the coat with its two models in the same form as `addSvbrdf`, so the constructor
    // sets the same textures for either material.
    static test::MaterialBuilder::Svbrdf addCoatedSvbrdf(test::MaterialBuilder& material)
    {
        const auto coat = material.addRepresentation("ClearCoatFilter", "SVBRDF");
        material.set(coat, "IOR", {.values = {1.5f}});
        const auto models = coat.group("@Input", "Svbrdf").group("@Operands", "Enumeration<Representation>");
        const auto diffuse = models.group("0", "LambertDiffuseModel");
        const auto specular = models.group("1", "GGXSpecularModel");
        specular.set("Fresnel", true).set("FresnelVariant", "Schlick1994Normalized");
        return {coat, diffuse, specular};
    }

    // Members are destroyed from the last to the first, so the sampler and the decoder go before
    // the file whose node they were made from.
    std::unique_ptr<test::OpenedFile> file;
    container::ZelRepresentationNode* representation;
    std::unique_ptr<decode::CPUDecoder> decoder;
    std::unique_ptr<const decode::Sampler> sampler;
    const float *diffuse, *specular, *normal, *lobe;
};

const Material& material()
{
    static const Material material;
    return material;
}
const Material& coatedMaterial()
{
    static const Material material(true);
    return material;
}

// One request to a sampler: `random[0]` picks the lobe in `sampleByHand`, the other two the
// direction, and `u` and `v` the texel.
struct Draw
{
    std::array<float, 3> random;
    float u, v;
};
const std::vector<Draw>& draws()
{
    // Made once in advance, so that the loops read random numbers instead of computing them.
    static const std::vector<Draw> draws = [] {
        std::vector<Draw> made(4096);
        uint32_t state = 1;
        const auto next = [&] {
            // The state wraps at 32 bits, and its upper 24 bits fit a float exactly. Results
            // therefore lie in [0, 1) and never round up to 1, which keeps texel indices below
            // `kSize` and 1 - u1 above zero. The first draw is 3967065 / 2^24, about 0.236.
            return static_cast<float>((state = state * 1664525 + 1013904223) >> 8) * 0x1p-24f;
        };
        for (Draw& draw : made)
            draw = {{next(), next(), next()}, next(), next()};
        return made;
    }();
    return draws;
}

// Has unit length: 0.2304 + 0.1296 + 0.64 = 1.
constexpr Vector3 kView{0.48f, 0.36f, 0.8f};

void sample(benchmark::State& state, const Material& (*getMaterial)())
{
    const decode::Sampler& sampler = *getMaterial().sampler;
    size_t i = 0;
    for (auto _ : state) {
        const Draw& draw = draws()[i++ % 4096];
        Vector3 light;
        benchmark::DoNotOptimize(sampler.sample(draw.random, kView, {draw.u, draw.v}, light));
        benchmark::DoNotOptimize(light);
    }
    state.SetItemsProcessed(static_cast<int64_t>(state.iterations()));
}
BENCHMARK_CAPTURE(sample, plain, material);
BENCHMARK_CAPTURE(sample, coated, coatedMaterial);
// Eight threads share one const sampler, each with its own counter `i`. Wall time is what shows
// whether they slow each other down.
BENCHMARK_CAPTURE(sample, plain, material)->Threads(8)->UseRealTime();

// Draws a light direction from a mix of a cosine lobe and a GGX lobe and returns its probability
// density, or 0 if the draw gives no usable direction.
float sampleByHand(const Material& m, const Draw& draw, Vector3& light)
{
    // Takes the nearest texel without filtering: u = 0.25 and v = 0.5 give 512 * 1024 + 256 =
    // 524544.
    const uint64_t texel =
        static_cast<uint64_t>(draw.v * kSize) * kSize + static_cast<uint64_t>(draw.u * kSize);
    const float* n = m.normal + 3 * texel;
    const Vector3 normal{n[0], n[1], n[2]};
    const float* d = m.diffuse + 3 * texel;
    const float* s = m.specular + 3 * texel;
    // The diffuse lobe is drawn in proportion to its color: sums of 0.6 and 0.3 give it a share of
    // 2/3.
    const float diffuse = d[0] + d[1] + d[2], share = diffuse / (diffuse + s[0] + s[1] + s[2]);
    // `t` is perpendicular to the normal because n.x * n.z - n.z * n.x = 0, and it can't vanish
    // while n.z is positive. `b` needs no normalizing, being the cross product of two
    // perpendicular unit vectors.
    const Vector3 t = brdf::normalizeVector3({n[2], 0, -n[0]}), b = brdf::crossVector3(t, normal);
    const Vector3 view{dotVector3(kView, t), dotVector3(kView, b), dotVector3(kView, normal)};
    // The view can be above the surface and still below the plane of the texel's normal. The
    // square root of `view.z` needs this check too.
    if (view.z <= 0)
        return 0;
    // Widens the lobe at grazing views: the factor is 1 at view.z = 1 and 1.1 at view.z = 0.25.
    const float alpha = m.lobe[texel] * (1.2f - 0.2f * std::sqrt(view.z));
    const auto [u0, u1, u2] = draw.random;
    const float cosPhi = std::cos(6.2831853f * u2), sinPhi = std::sin(6.2831853f * u2);
    Vector3 local, half;
    if (u0 < share) {
        // Projects a uniform point of the unit disk up to the hemisphere, which weights directions
        // by their cosine. For u1 = 0.36 the radius is 0.6 and the height 0.8.
        const float r = std::sqrt(u1);
        local = {r * cosPhi, r * sinPhi, std::sqrt(1 - u1)};
        // The density below covers both lobes, whichever was drawn, so the half vector is needed
        // here as well.
        half = brdf::normalizeVector3(local + view);
    } else {
        // Inverts the GGX distribution of slopes: u1 = 0.5 gives a slope of exactly `alpha`.
        const float slope = alpha * std::sqrt(u1 / (1 - u1));
        half = brdf::normalizeVector3({slope * cosPhi, slope * sinPhi, 1});
        local = brdf::reflectDirection(view, half);
    }
    light = local.x * t + local.y * b + local.z * normal;
    // A reflection can end below the surface, and a tilted normal can put a direction below one
    // plane but not the other, so both are checked.
    if (light.z <= 0 || local.z <= 0)
        return 0;
    const float a2 = alpha * alpha;
    // Equals 1 for a half vector along the normal and grows as it leans away, more quickly for a
    // small `alpha`.
    const float q = (half.x * half.x + half.y * half.y) / a2 + half.z * half.z;
    // Adds the densities of both lobes by their shares. The divisor 4 * dot(half, view) converts
    // the density of half vectors to one of light directions.
    return share * local.z * brdf::kInversePi +
           (1 - share) * half.z / (brdf::kPi * a2 * q * q * 4 * dotVector3(half, view));
}

void byHand(benchmark::State& state)
{
    // Builds the material before the clock starts.
    material();
    size_t i = 0;
    for (auto _ : state) {
        Vector3 light;
        benchmark::DoNotOptimize(sampleByHand(material(), draws()[i++ % 4096], light));
        benchmark::DoNotOptimize(light);
    }
    state.SetItemsProcessed(static_cast<int64_t>(state.iterations()));
}
BENCHMARK(byHand);

void create(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(
            decode::createSamplerFromCPUDecoder(*material().representation, *material().decoder, nullptr));
}
BENCHMARK(create)->Unit(benchmark::kMillisecond);

void search(benchmark::State& state)
{
    const Material& m = material();
    for (auto _ : state)
        for (const auto& [texels, numChannels] :
             {std::pair{m.diffuse, 3}, {m.specular, 3}, {m.normal, 3}, {m.lobe, 1}}) {
            // Reads all 10 * 1024 * 1024 floats without stopping early. Using the count keeps the
            // loop from being removed.
            uint64_t numOdd = 0;
            for (uint64_t i = 0; i < kSize * kSize * numChannels; ++i)
                numOdd += !std::isfinite(texels[i]);
            benchmark::DoNotOptimize(numOdd);
        }
}
BENCHMARK(search)->Unit(benchmark::kMillisecond);

/// Counts the steps, each of which takes the two products of `productsByHand`.
class StepCounter final : public base::ProgressListener
{
public:
    // A report of 1.0 marks the end and isn't counted as a step.
    void progress(double fraction) override { numSteps += fraction < 1.0; }
    bool isCancelled() const override { return false; }
    void log(const std::wstring&) override {}
    void statusFormat(const base::basic_format<wchar_t>&) override {}
    void statusText(const std::wstring&) override {}
    base::ConcurrencySettings getConcurrency() const override { return base::hardwareConcurrency(); }
    int64_t numSteps = 0;
};

/// The size of a table of half vectors and views.
constexpr size_t kRows = 2048, kCols = 256, kRank = 4;
// A row-major table of values from 0.1 to just below 1.1, all positive, as the factorization takes
// no negative ones.
const decode::FloatMatrix& table()
{
    static const decode::FloatMatrix table = [] {
        decode::FloatMatrix made{kRows, kCols, std::vector<float>(kRows * kCols)};
        for (size_t i = 0; i < made.values.size(); ++i)
            made.values[i] = 0.1f + static_cast<float>(i * 7919 % 1024) / 1024;
        return made;
    }();
    return table;
}

void factorize(benchmark::State& state)
{
    table();
    StepCounter steps;
    for (auto _ : state) {
        // A new state for each run, so that no run continues the random numbers of the one before.
        decode::NmfRandomState random;
        benchmark::DoNotOptimize(decode::factorizeNonNegative(table(), kRank, random, &steps));
    }
    // An inverted rate, which is the time per step: 200 steps in 0.4 seconds show as 2 ms.
    state.counters["a step"] = benchmark::Counter(static_cast<double>(steps.numSteps),
                                                  benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}
BENCHMARK(factorize)->Unit(benchmark::kMillisecond);

void productsByHand(benchmark::State& state)
{
    const float* v = table().values.data();
    // The factors are constant, because the time of the products doesn't depend on finding a good
    // fit. `vh` takes the table times the transposed `h`, and `wv` the transposed `w` times the
    // table.
    std::vector<float> w(kRows * kRank, 0.5f), h(kRank * kCols, 0.5f), vh(kRows * kRank), wv(kRank * kCols);
    for (auto _ : state) {
        for (size_t i = 0; i < kRows; ++i)
            for (size_t k = 0; k < kRank; ++k) {
                float sum = 0;
                for (size_t j = 0; j < kCols; ++j)
                    sum += v[i * kCols + j] * h[k * kCols + j];
                vh[i * kRank + k] = sum;
            }
        // `wv` is summed up across all rows and must start from zero each time, whereas `vh` is
        // overwritten.
        std::fill(wv.begin(), wv.end(), 0.0f);
        // With `j` innermost, both the table and `wv` are walked along their rows, in the order of
        // memory.
        for (size_t i = 0; i < kRows; ++i)
            for (size_t k = 0; k < kRank; ++k)
                for (size_t j = 0; j < kCols; ++j)
                    wv[k * kCols + j] += w[i * kRank + k] * v[i * kCols + j];
        benchmark::DoNotOptimize(vh.data());
        benchmark::DoNotOptimize(wv.data());
    }
}
BENCHMARK(productsByHand)->Unit(benchmark::kMillisecond);

} // namespace
