// Evaluating a stored GGX material through the exported decoder, beside the same formula written out by hand:
// with the same texel fetches, or with the texel in hand where the decoder has prefetched it.

#include <array>
#include <thread>
#include <vector>

#include <benchmark/benchmark.h>

#include "ggx_by_hand.h"
#include "interface/handles.h"
#include "support/counted_allocations.h"
#include "support/opened_file.h"

#include <zel/decoding/cpu_decoder.h>

namespace {

using namespace zel;

// The stored materials and the hand-written formula both take their texels from here, which is
// what lets compareResults set one against the other.
const Textures kTextures = makeTextures();

using Change = void (*)(test::MaterialBuilder& material, const test::MaterialBuilder::Svbrdf& svbrdf);

/// The textures have colours in `stored`. Without a target, they are evaluated at 64 wavelengths.
CPUDecoder* createDecoder(const char* stored, const char* target, Change change = nullptr)
{
    test::ZelFileBuilder builder;
    test::MaterialBuilder material(builder);
    const auto svbrdf = material.addSvbrdf();
    setTextures(material, svbrdf.diffuse, svbrdf.specular, kTextures, stored);
    // The change comes after the textures are set, so it can delete or replace what setTextures
    // has stored.
    if (change)
        change(material, svbrdf);
    // The file closes when this function returns, so the decoder must be created before that and
    // is used without it.
    test::OpenedFile file(builder, true);
    auto* representation = interface::handleOn<interface::ZelRepresentationHandle>(&file.representation());
    std::array<float, 64> wavelengths;
    // Steps of 3 nm from 400 nm: the last of the 64 wavelengths is 400 + 3 * 63 = 589 nm.
    for (int i = 0; i < 64; ++i)
        wavelengths[i] = 400.0f + 3.0f * static_cast<float>(i);
    // A null target selects the spectral decoder, which gives one value for each wavelength
    // instead of three colour values.
    return target ? CPUDecoder::create(representation, target, 0)
                  : CPUDecoder::createSpectral(representation, wavelengths.data(), 64, 0);
}

// Created at the first call and kept until the process ends. The benchmarks that use it therefore
// must not destroy it.
CPUDecoder& decoder()
{
    static CPUDecoder* created = createDecoder("sRGB,E", "sRGB,E");
    return *created;
}

// Without noipa the compiler could inline the formula into the loop and specialise it there, an
// advantage that a call into a library doesn't have.
[[gnu::noipa]] void evaluateByHand(const Textures& textures, const Sample& sample, float* out)
{
    evaluateFormula(fetchTexel(textures, texelAt(sample.position)), sample, out);
}

// The counterpart of a prefetched evaluation: fetching the texel and normalising its normal are
// already done.
[[gnu::noipa]] void evaluateTexelByHand(const Texel& texel, const Sample& sample, float* out)
{
    evaluateFormula(texel, sample, out);
}

/// The largest difference, as a part of the value.
float compareResults()
{
    float largest = 0.0f;
    for (const Sample& sample : kSamples) {
        float expected[3], color[3];
        evaluateByHand(kTextures, sample, expected);
        decoder().eval(color, nullptr, sample.light, sample.view, sample.position);
        // Relative to the formula: 0.202 beside an expected 0.2 counts as 0.01, ten times the
        // limit in `eval`.
        for (int c = 0; c < 3; ++c)
            largest = std::max(largest, std::abs(color[c] - expected[c]) / expected[c]);
    }
    return largest;
}

void byHand(benchmark::State& state)
{
    float color[3];
    size_t i = 0;
    for (auto _ : state) {
        // The index grows before the modulo, so the loop starts at sample 1 and comes back to
        // sample 0 after the last one.
        evaluateByHand(kTextures, kSamples[++i % kNumSamples], color);
        benchmark::DoNotOptimize(color);
    }
}
BENCHMARK(byHand);

// All samples are evaluated on the texel under sample 0, as in evalPrefetched, so only their
// directions matter here.
void byHandOnTexel(benchmark::State& state)
{
    const Texel texel = fetchTexel(kTextures, texelAt(kSamples[0].position));
    float color[3];
    size_t i = 0;
    for (auto _ : state) {
        evaluateTexelByHand(texel, kSamples[++i % kNumSamples], color);
        benchmark::DoNotOptimize(color);
    }
}

void evaluate(benchmark::State& state, const CPUDecoder& used)
{
    // Taken after the decoder exists, so that its creation doesn't count. The counter is the total
    // over all iterations, not a number per evaluation.
    const uint64_t before = numAllocations;
    // Room for the spectral decoder's 64 values; with a colour target only the first three are
    // used.
    float color[64];
    size_t i = 0;
    for (auto _ : state) {
        const Sample& sample = kSamples[++i % kNumSamples];
        used.eval(color, nullptr, sample.light, sample.view, sample.position);
        benchmark::DoNotOptimize(color);
    }
    state.counters["allocations"] = static_cast<double>(numAllocations - before);
}

void eval(benchmark::State& state)
{
    // The comparison runs ahead of the timed loop and also creates the shared decoder, so neither
    // is part of the measured time.
    if (compareResults() < 1e-3f)
        evaluate(state, decoder());
    else
        state.SkipWithError("the decoder and the formula disagree");
}
BENCHMARK(eval);

/// Materials that cost more than `eval`, or should not.
void evalOther(benchmark::State& state, const char* stored, const char* target, Change change)
{
    // This decoder belongs to the run: it is created before the timed loop and destroyed after it.
    CPUDecoder* other = createDecoder(stored, target, change);
    evaluate(state, *other);
    other->destroy();
}
BENCHMARK_CAPTURE(evalOther, colorSpace, "XYZ,E", "sRGB,E", nullptr);
BENCHMARK_CAPTURE(evalOther, colorsFromSpectra, "400,500,600 nm", "sRGB,E", nullptr);
// Here the missing target is what asks for the 64 wavelengths.
BENCHMARK_CAPTURE(evalOther, 64Wavelengths, "400,500,600 nm", nullptr, nullptr);

// Unlinks a resource of the model. HDF5 refuses a second link of the same name, so this has to
// come before a replacement is set.
void removeParameter(const test::GroupBuilder& model, const char* name)
{
    H5Ldelete(model.group("@Resources").id(), name, H5P_DEFAULT);
}
// The lobes shrink to 2 x 2 texels while the other textures keep 64 x 64, so one texel index no
// longer fits them all.
BENCHMARK_CAPTURE(evalOther, sizeOfOneTexture, "sRGB,E", "sRGB,E", [](auto& material, const auto& svbrdf) {
    removeParameter(svbrdf.specular, "Lobes");
    material.set(svbrdf.specular, "Lobes",
                 {.width = 2, .height = 2, .values = {0.2f, 0.3f, 0.4f, 0.5f}, .sizeMM = 50.0f});
});
// The roughness values serve as a colour with one channel instead of three.
BENCHMARK_CAPTURE(evalOther, greyColor, "sRGB,E", "sRGB,E", [](auto& material, const auto& svbrdf) {
    removeParameter(svbrdf.specular, "Color");
    material.set(svbrdf.specular, "Color",
                 {.width = kSize, .height = kSize, .values = kTextures.roughness, .sizeMM = 50.0f});
});
// The specular colour goes without a replacement. The old variant is unlinked first, for its name
// has to be free before it can be set again.
BENCHMARK_CAPTURE(evalOther, noColor, "sRGB,E", "sRGB,E", [](auto&, const auto& svbrdf) {
    removeParameter(svbrdf.specular, "Color");
    H5Ldelete(svbrdf.specular.id(), "FresnelVariant", H5P_DEFAULT);
    svbrdf.specular.set("FresnelVariant", "Schlick1994");
});

void evalPrefetched(benchmark::State& state)
{
    const CPUDecoder& used = decoder();
    // The decoder gives the size in bytes, so it is divided to get a count of floats;
    // prefetchTexelForEval and eval take the bytes.
    std::vector<float> texel(used.getTexelPrefetchBufferSize() / sizeof(float));
    const int size = used.getTexelPrefetchBufferSize();
    // Fetched once, ahead of the loop. The evaluations then pass varying positions together with
    // this one texel.
    used.prefetchTexelForEval(kSamples[0].position, texel.data(), size);
    float color[3];
    size_t i = 0;
    for (auto _ : state) {
        const Sample& sample = kSamples[++i % kNumSamples];
        used.eval(color, nullptr, sample.light, sample.view, sample.position, texel.data(), size);
        benchmark::DoNotOptimize(color);
    }
}
BENCHMARK(byHandOnTexel);
BENCHMARK(evalPrefetched);

/// As long as threads don't hinder each other, an evaluation costs them as much CPU time as it costs one. On
/// an idle machine, eight threads then get eight times as much done.
void evalOnThreads(benchmark::State& state)
{
    constexpr int kEach = 10000000; // long enough for the system to spread the threads
    const CPUDecoder& used = decoder();
    for (auto _ : state) {
        std::vector<std::thread> threads;
        // The threads share the decoder but nothing they write: each has its own colour and its
        // own counter.
        for (int t = 0; t < state.range(0); ++t)
            threads.emplace_back([&used] {
                float color[3];
                for (int i = 0; i < kEach; ++i) {
                    const Sample& sample = kSamples[i % kNumSamples];
                    used.eval(color, nullptr, sample.light, sample.view, sample.position);
                    benchmark::DoNotOptimize(color);
                }
            });
        for (auto& thread : threads)
            thread.join();
    }
    // With eight threads, one iteration counts as 8 * 10000000 = 80 million evaluations.
    state.SetItemsProcessed(state.iterations() * state.range(0) * kEach);
}
// The main thread only waits in join, so the CPU time has to be that of the whole process. The
// rate follows from real time, which shows whether the threads ran side by side.
BENCHMARK(evalOnThreads)->Arg(1)->Arg(8)->MeasureProcessCPUTime()->UseRealTime();

} // namespace
