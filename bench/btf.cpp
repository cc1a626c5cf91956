// Evaluating a factorized BTF, beside the same look-ups and products written out by hand.

#include <random>

#include <benchmark/benchmark.h>

#include "decode/cpu/mat_fac_cpu.h"
#include "support/btf.h"
#include "support/counted_allocations.h"
#include "support/opened_file.h"

namespace {

using namespace zel;
using namespace zel::decode;

// Small enough for the cache: with larger textures, both sides only wait for memory.
constexpr int kSize = 64;
// multiply() steps through the components four at a time, so this has to stay a multiple of 4.
constexpr int kNumComponents = 36;
// One direction straight up and rings of 10, 20, 30, 40 and 50: 1 + 150 = 151. evaluateByHand()
// computes row numbers from it, so it has to change together with the rings in decoder().
constexpr int kNumDirections = 151;

struct Sample
{
    Vector3 light, view;
    TexelPosition position;
};

std::vector<Sample> makeSamples()
{
    // A fixed seed gives each run the same samples, so timings of different runs can be compared.
    std::mt19937 random(2);
    std::uniform_real_distribution<float> uniform(0.0f, 1.0f);
    // A unit vector whose z lies between 0.2 and 1, so up to about 78 degrees from the normal.
    // Some samples thus fall outside the outermost ring, at 75 degrees.
    const auto draw = [&] {
        const float z = 0.2f + 0.8f * uniform(random);
        const float angle = 6.2831853f * uniform(random);
        const float radius = std::sqrt(1.0f - z * z);
        return Vector3{radius * std::cos(angle), radius * std::sin(angle), z};
    };
    std::vector<Sample> samples(1024);
    // Positions reach up to 4, so most of them have to be wrapped back into the texture. Braces
    // evaluate from left to right, which keeps the sequence of random draws fixed.
    for (Sample& sample : samples)
        sample = {draw(), draw(), {4.0f * uniform(random), 4.0f * uniform(random)}};
    return samples;
}

const std::vector<Sample> kSamples = makeSamples();

/// With the usual number of directions: straight up, and rings down to 75 degrees.
const DfmfCPU& decoder()
{
    // Built by the first caller while other threads wait, then shared. If loading throws, the
    // static stays unset and the next call tries again.
    static const auto loaded = [] {
        test::TestDirections directions{{0}, {0}};
        for (int ring = 1; ring <= 5; ++ring)
            for (int i = 0; i < 10 * ring; ++i) {
                // Rings are 15 degrees apart. Ring r has 10 r directions, so its step in phi is a
                // tenth of a turn divided by r: ring 2 has 20 of them, 0.314 apart.
                directions.thetas.push_back(static_cast<float>(ring) * 0.2617994f);
                directions.phis.push_back(static_cast<float>(i) * 0.62831853f / static_cast<float>(ring));
            }
        test::TestBtf btf{.views = directions, .lights = directions, .width = kSize, .height = kSize};
        // U has a row for each pair of view and light, 151 * 151 = 22801, and SxV one for each
        // texel, 64 * 64 = 4096.
        for (const int numComponents : {kNumComponents, 4, 4})
            btf.factors.push_back({test::makeMatrix(kNumDirections * kNumDirections, numComponents, 0),
                                   test::makeMatrix(kSize * kSize, numComponents, 0.5f)});
        test::ZelFileBuilder builder;
        test::MaterialBuilder material(builder);
        addBtf(material, btf);
        test::OpenedFile file(builder);
        auto created = std::make_unique<DfmfCPU>();
        if (!created->loadFromNode(file.representation(), color::defaultSrgbColorSpec(),
                                   base::TextureOrigin::TopLeft, nullptr))
            throw std::runtime_error("the material doesn't load");
        return created;
    }();
    return *loaded;
}

/// Its four running sums are what makes it fast.
inline float multiply(const float* a, const float* b, int count)
{
    // Float additions can't be reordered freely, so a single sum would make each addition wait for
    // the one before. Four independent sums fit a vector register. A count of 6 would read up to
    // element 7.
    float sums[4] = {};
    for (int k = 0; k < count; k += 4)
        for (int i = 0; i < 4; ++i)
            sums[i] += a[k + i] * b[k + i];
    return sums[0] + sums[1] + sums[2] + sums[3];
}

// Blends the rows of three views and three lights for the nearest texel, then turns the three sums
// into a colour. noipa keeps the compiler from inlining the call or specializing it for the loop
// in run().
[[gnu::noipa]] void evaluateByHand(const DfmfCPU& btf, const Sample& sample, float* color)
{
    const MatFac& matFac = btf.matFac();
    // Rounds to the nearest texel and wraps around: 0.999 gives 63.9 + 0.5, cut to 64, and the
    // remainder makes that 0. Subtracting the floor first brings negative coordinates into range
    // as well: -0.25 becomes 0.75 and texel 48.
    const auto texelOf = [](float coordinate) {
        return static_cast<int>((coordinate - std::floor(coordinate)) * kSize + 0.5f) % kSize;
    };
    const int texel = texelOf(sample.position.v) * kSize + texelOf(sample.position.u);
    const LerpRecord& lights = lookupDiskGridCell(*matFac.lightLUT, projectToUnitDisk(sample.light));
    const LerpRecord& views = lookupDiskGridCell(*matFac.viewLUT, projectToUnitDisk(sample.view));
    const ChannelFactors* factors = btf.factors().data();
    float sum[3] = {};
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j) {
            // Lights vary fastest: view 2 with light 5 is row 2 * 151 + 5 = 307.
            const int row = views.indices[i] * kNumDirections + lights.indices[j];
            const float weight = views.weights[i] * lights.weights[j];
            sum[0] += weight * multiply(&factors[0].u[row * kNumComponents],
                                        &factors[0].sxv[texel * kNumComponents], kNumComponents);
            for (int c = 1; c < 3; ++c)
                sum[c] += weight * multiply(&factors[c].u[row * 4], &factors[c].sxv[texel * 4], 4);
        }
    // The sums are in the decorrelated channels. They are multiplied as a row vector from the
    // left, so m[c], m[3 + c] and m[6 + c] form column c.
    const base::Matrix3& m = matFac.decorrelatingTransform;
    for (int c = 0; c < 3; ++c)
        color[c] = sum[0] * m[c] + sum[1] * m[3 + c] + sum[2] * m[6 + c];
}

// Has the same parameters as evaluateByHand(), so that run() can take either as its template
// argument.
void evaluate(const CPUDecoder& btf, const Sample& sample, float* color)
{
    btf.eval(sample.position, sample.light, sample.view, color, nullptr);
}

// The tolerance is relative for bright values and absolute near zero: an expected 2 may be off by
// 0.003. A NaN on either side fails the comparison and counts as disagreement.
bool resultsAgree()
{
    return std::ranges::all_of(kSamples, [](const Sample& sample) {
        std::array<float, 3> expected, color;
        evaluateByHand(decoder(), sample, expected.data());
        evaluate(decoder(), sample, color.data());
        return std::ranges::equal(
            expected, color, [](float a, float b) { return std::abs(a - b) <= 1e-3f * std::abs(a) + 1e-3f; });
    });
}

/// On an idle machine, eight threads get eight times as much done.
template <auto evaluateOne>
void run(benchmark::State& state)
{
    // Loading and checking come before the timed loop, so neither is measured, and the check has
    // already touched the data once.
    const DfmfCPU& btf = decoder();
    if (!resultsAgree())
        return state.SkipWithError("the decoder and the products by hand disagree");
    float color[3];
    size_t i = 0;
    // Read after the set-up, so that the counter shows allocations of the loop alone.
    const uint64_t before = numAllocations;
    for (auto _ : state) {
        evaluateOne(btf, kSamples[++i % kSamples.size()], color);
        benchmark::DoNotOptimize(color);
    }
    if (state.threads() == 1) // starting threads allocates
        state.counters["allocations"] = static_cast<double>(numAllocations - before);
    state.SetItemsProcessed(state.iterations());
}
// Rates are taken from wall-clock time, so that work done by threads side by side raises them.
BENCHMARK(run<evaluateByHand>)->Name("byHand")->Threads(1)->Threads(8)->UseRealTime();
BENCHMARK(run<evaluate>)->Name("eval")->Threads(1)->Threads(8)->UseRealTime();

} // namespace
