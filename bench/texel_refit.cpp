// The refit of GGX texels for a coat that no longer refracts, beside the values of their lobe that it can't
// do without: those along 16 pairs of directions, before and after.

#include <vector>

#include <benchmark/benchmark.h>

#include "brdf/ggx_model.h"
#include "convert/clear_coat_conversion.h"
#include "convert/texel_refit.h"
#include "ggx_maps.h"
#include "items/item_reading.h"
#include "items/layers.h"
#include "support/opened_file.h"
#include "support/peak_memory.h"
#include "support/recording_listener.h"
#include "support/stored_representations.h"

namespace zel::convert {
namespace {

// Used by `lobesAlone` and `refit` alike, so that their times per texel can be compared.
constexpr uint64_t kNumTexels = 1 << 14;

// The texels of a coated GGX material, with one plain array for each parameter.
struct Texels
{
    std::vector<float> iors;
    std::vector<float> diffuse = std::vector<float>(3 * kNumTexels);
    std::vector<float> specular = std::vector<float>(3 * kNumTexels, 1.0f);
    std::vector<float> f0 = std::vector<float>(kNumTexels);
    std::vector<float> lobes = std::vector<float>(kNumTexels);

    // Takes either 1 for a coat with a constant index or `kNumTexels` for one with a map. `refit`
    // picks its stride by this.
    explicit Texels(uint64_t numIors) : iors(numIors)
    {
        for (uint64_t i = 0; i < numIors; ++i)
            iors[i] = 1.5f + 0.001f * static_cast<float>(i % 100);
        // The different periods make the parameters combine in many ways, and a whole texel recurs
        // only after 6000. Texel 450 has a diffuse color of (0.45, 0.05, 0.15), an `f0` of 0.02
        // and a lobe of 0.15.
        for (uint64_t i = 0; i < kNumTexels; ++i) {
            diffuse[3 * i] = 0.001f * static_cast<float>(i % 500);
            diffuse[3 * i + 1] = 0.001f * static_cast<float>(i % 400);
            diffuse[3 * i + 2] = 0.001f * static_cast<float>(i % 300);
            f0[i] = 0.02f + 0.001f * static_cast<float>(i % 50);
            lobes[i] = 0.1f + 0.001f * static_cast<float>(i % 400);
        }
    }
};

void lobesAlone(benchmark::State& state)
{
    const auto model = brdf::makeGgxModel({});
    const Texels texels(1);
    std::vector<float> out(kNumTexels);
    std::vector<brdf::GeometryRecord> records;
    // Twice 16 records, for the pairs before and after the change. One direction swings from the
    // normal to 1.24 radians, about 71 degrees, while the other stays fixed, and both have unit
    // length.
    for (int i = 0; i < 32; ++i) {
        const float angle = 0.04f * static_cast<float>(i);
        records.push_back(model->packGeometryRecord(
            {0.0f, 0.0f, 1.0f}, 0.0f, 1.0f, {std::sin(angle), 0.0f, std::cos(angle)}, {0.0f, 0.6f, 0.8f}));
    }
    for (auto _ : state)
        for (const brdf::GeometryRecord& record : records) {
            model->evaluateTexelLobes(record, texels.lobes.data(), out.data(), kNumTexels);
            benchmark::DoNotOptimize(out.data());
            // Makes the compiler treat the output as read, so the writes of one record aren't
            // dropped because the next overwrites them.
            benchmark::ClobberMemory();
        }
    // Counts texels rather than lobe values, of which each texel takes 32. An item is thus the
    // same here as in `refit`.
    state.SetItemsProcessed(static_cast<int64_t>(state.iterations() * kNumTexels));
}

void refit(benchmark::State& state)
{
    const auto model = brdf::makeGgxModel({});
    const Texels original(state.range(0));
    const auto toXyz = std::make_shared<color::TrichromaticColorTransform>(
        base::Matrix3{0.41f, 0.21f, 0.02f, 0.36f, 0.72f, 0.12f, 0.18f, 0.07f, 0.95f});
    // The slopes are fitted once and ahead of the loop, from the indices and lobes that the texels
    // start with, so the time of `refit` leaves them out.
    const CoatChange change{.model = *model,
                            .isRefractive = true,
                            .compressesSolidAngle = true,
                            .slopes = fitRoughnessSlopes(*model, original.iors, original.lobes),
                            .diffuseToXyz = toXyz,
                            .specularToXyz = toXyz,
                            .transmissionToXyz = nullptr};
    for (auto _ : state) {
        state.PauseTiming();
        // The refit writes into the arrays that it reads, so each iteration needs the original
        // values again. Without the copy, the second would refit texels that are already
        // converted.
        Texels texels = original;
        CoatedTexels planes;
        // Each plane is a pointer and the distance between texels in floats. A distance of 0 makes
        // all texels read the one index, where 1 would run past the end of the array.
        planes.ior = {texels.iors.data(), texels.iors.size() > 1 ? 1u : 0u};
        planes.lobes = {texels.lobes.data(), 1};
        planes.diffuse = {texels.diffuse.data(), 3};
        planes.specular = {texels.specular.data(), 3};
        planes.fresnel = {texels.f0.data(), 1};
        // The same array as `lobes`, so the new roughness replaces the old in place.
        planes.newLobes = {texels.lobes.data(), 1};
        state.ResumeTiming();
        refitTexels(change, planes, 0, kNumTexels);
    }
    state.SetItemsProcessed(static_cast<int64_t>(state.iterations() * kNumTexels));
}

/// Five maps of one size below a coat.
std::unique_ptr<items::ZelRepresentationItem> makeCoatedGgx()
{
    test::ZelFileBuilder builder;
    test::addSvbrdf(test::addClearCoat(builder, "it", "SVBRDF", true), "@Input");
    test::OpenedFile file(builder);
    auto item = items::readRepresentationItem(file.get<container::ZelRepresentationNode>("it"));
    using Kind = items::RepresentationKind;
    // The coat gets one constant index instead of a map, so nearly all of the material's data is
    // in the five maps, whose size `convertCoat` divides by.
    const float ior = 1.5f;
    items::findSingleItemOfClass(item.get(), Kind::ClearCoatFilter)
        ->setKeyedResource(items::RepresentationParameter::ClearCoatIor,
                           items::makeConstantResource({&ior, 1}, base::TextureChannel::Ior));
    setGgxMaps(*items::findSingleItemOfClass(item.get(), Kind::DiffuseModel),
               *items::findSingleItemOfClass(item.get(), Kind::SpecularModel));
    return item;
}

// Converts the whole material on the given number of threads and reports its peak memory as a
// multiple of the size of the maps.
void convertCoat(benchmark::State& state)
{
    const auto item = makeCoatedGgx();
    test::RecordingListener listener;
    // The thread count reaches the conversion only through the listener.
    listener.numThreads = static_cast<uint32_t>(state.range(0));
    // Encloses the whole loop, so the peak is the highest of all iterations and not their sum.
    const double peak = test::measurePeakMemory([&] {
        for (auto _ : state) {
            // The conversion changes the item that it gets, so each iteration starts from a new
            // copy. The copy shares the maps with the original, which keeps copying them out of
            // both the time and the peak.
            items::ZelRepresentationItem copy(*item, items::ResourceCopies::Shared);
            if (!convertClearCoat(copy, base::ClearCoatCompatibilityProfile::NoRefract,
                                  base::TaskProgress(&listener)))
                state.SkipWithError("the coat can't be converted");
        }
    });
    // With the material itself.
    state.counters["peak/data"] = 1 + peak / (kNumMapValues * sizeof(float));
}

BENCHMARK(lobesAlone);
// Runs once with a single index for all texels and once with an index for each.
BENCHMARK(refit)->ArgName("refractiveIndices")->Arg(1)->Arg(kNumTexels);
// Measured in wall time, because the CPU time of the main thread would miss what the other threads
// do.
BENCHMARK(convertCoat)->ArgName("threads")->Arg(1)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);

} // namespace
} // namespace zel::convert
