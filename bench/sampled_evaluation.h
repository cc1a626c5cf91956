#pragma once

#include <cmath>
#include <random>
#include <thread>
#include <vector>

#include <benchmark/benchmark.h>

#include <zel/decoding/cpu_decoder.h>

namespace zel {

using decoding::v1_9::CPUDecoder;

/// What a renderer asks for, in no order.
struct Sample
{
    float light[3], view[3], position[2];
};
inline constexpr int kNumSamples = 1024;

inline const std::vector<Sample> kSamples = [] {
    std::mt19937 random(2);
    std::uniform_real_distribution<float> uniform(0.0f, 1.0f);
    std::vector<Sample> samples(kNumSamples);
    for (Sample& sample : samples) {
        for (float* direction : {sample.light, sample.view}) {
            const float z = 0.4f + 0.6f * uniform(random);
            const float angle = 6.2831853f * uniform(random);
            direction[0] = std::sqrt(1.0f - z * z) * std::cos(angle);
            direction[1] = std::sqrt(1.0f - z * z) * std::sin(angle);
            direction[2] = z;
        }
        // A small window, so that both sides find most texels in the cache.
        sample.position[0] = 0.1f * uniform(random);
        sample.position[1] = 0.1f * uniform(random);
    }
    return samples;
}();

inline float dot(const float* a, const float* b)
{
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

using Formula = void (*)(const Sample& sample, float* color);

inline void evaluateFormula(benchmark::State& state, Formula evaluateByHand)
{
    float color[3];
    size_t i = 0;
    for (auto _ : state) {
        evaluateByHand(kSamples[++i % kNumSamples], color);
        benchmark::DoNotOptimize(color);
    }
}

/// Refuses to measure what isn't the same as the formula.
inline void evaluateDecoder(benchmark::State& state, const CPUDecoder& decoder, Formula evaluateByHand)
{
    float color[3], expected[3];
    for (const Sample& sample : kSamples) {
        decoder.eval(color, nullptr, sample.light, sample.view, sample.position);
        evaluateByHand(sample, expected);
        for (int c = 0; c < 3; ++c)
            if (!(std::abs(color[c] - expected[c]) < 1e-2f * (1 + expected[c])))
                return state.SkipWithError("the decoder and the formula disagree");
    }
    size_t i = 0;
    for (auto _ : state) {
        const Sample& sample = kSamples[++i % kNumSamples];
        decoder.eval(color, nullptr, sample.light, sample.view, sample.position);
        benchmark::DoNotOptimize(color);
    }
}

/// On as many threads as the range says. As long as they don't hinder each other, an evaluation costs them as
/// much CPU time as it costs one.
inline void evaluateOnThreads(benchmark::State& state, const CPUDecoder& decoder)
{
    constexpr int kEach = 3000000;
    for (auto _ : state) {
        std::vector<std::thread> threads;
        for (int t = 0; t < state.range(0); ++t)
            threads.emplace_back([&decoder] {
                float color[3];
                for (int i = 0; i < kEach; ++i) {
                    const Sample& sample = kSamples[i % kNumSamples];
                    decoder.eval(color, nullptr, sample.light, sample.view, sample.position);
                    benchmark::DoNotOptimize(color);
                }
            });
        for (auto& thread : threads)
            thread.join();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0) * kEach);
}

} // namespace zel
