// uses: interface
// Evaluating a stored GGX material through the exported decoder, beside the same formula written out by hand:
// with the same texel fetches, or with the texel in hand where the decoder has prefetched it.

#include <array>
#include <cmath>
#include <random>
#include <thread>
#include <vector>

#include <benchmark/benchmark.h>

#include "interface/handles.h"
#include "support/counted_allocations.h"
#include "support/material_builder.h"
#include "support/opened_file.h"

#include <zel/decoding/cpu_decoder.h>

namespace {

using namespace zel;
using decoding::v1_9::CPUDecoder;

// Small enough for the cache: with larger textures, both sides only wait for memory.
constexpr int kSize = 64;
constexpr int kNumSamples = 1024;

struct Sample
{
    float light[3], view[3], position[2];
};

struct Textures
{
    std::vector<float> diffuse, specular, normal, roughness, f0;
};

Textures makeTextures()
{
    std::mt19937 random(1);
    std::uniform_real_distribution<float> uniform(0.1f, 0.9f);
    const auto draw = [&](int numChannels) {
        std::vector<float> values(kSize * kSize * numChannels);
        for (float& value : values)
            value = uniform(random);
        return values;
    };
    Textures textures{draw(3), draw(3), draw(3), draw(1), draw(1)};
    for (size_t i = 2; i < textures.normal.size(); i += 3)
        textures.normal[i] += 2.0f; // mostly upright
    return textures;
}

std::vector<Sample> makeSamples()
{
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
        sample.position[0] = 4.0f * uniform(random);
        sample.position[1] = 4.0f * uniform(random);
    }
    return samples;
}

const Textures kTextures = makeTextures();
const std::vector<Sample> kSamples = makeSamples();

/// At 64 wavelengths, or else in the colour space of the textures.
CPUDecoder* createDecoder(bool isSpectral)
{
    test::ZelFileBuilder builder;
    test::MaterialBuilder material(builder);
    const auto svbrdf = material.addSvbrdf();
    const auto set = [&](const test::GroupBuilder& model, const char* name, const std::vector<float>& values,
                         const char* colorSpec) {
        material.set(model, name,
                     {.width = kSize,
                      .height = kSize,
                      .values = values,
                      .sizeMM = 50.0f,
                      .colorSpec = colorSpec,
                      .origin = "TOP_LEFT"});
    };
    const char* colorSpec = isSpectral ? "400,500,600 nm" : "sRGB,E";
    set(svbrdf.diffuse, "Color", kTextures.diffuse, colorSpec);
    set(svbrdf.diffuse, "Normal", kTextures.normal, "");
    set(svbrdf.specular, "Color", kTextures.specular, colorSpec);
    set(svbrdf.specular, "Lobes", kTextures.roughness, "");
    set(svbrdf.specular, "Fresnel", kTextures.f0, "");
    test::OpenedFile file(builder, true);
    auto* representation = interface::handleOn<interface::ZelRepresentationHandle>(
        &file.get<container::ZelRepresentationNode>("@Materials/Fabric/@Representations/0"));
    std::array<float, 64> wavelengths;
    for (int i = 0; i < 64; ++i)
        wavelengths[i] = 400.0f + 3.0f * static_cast<float>(i);
    return isSpectral ? CPUDecoder::createSpectral(representation, wavelengths.data(), 64, 0)
                      : CPUDecoder::create(representation, "sRGB,E", 0);
}

CPUDecoder& decoder()
{
    static CPUDecoder* created = createDecoder(false);
    return *created;
}

float dot(const float* a, const float* b)
{
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

struct Texel
{
    const float *diffuse, *specular;
    float f0, roughness;
    float normal[3];
};

Texel fetchTexel(const Textures& textures, const float* position)
{
    const auto texelOf = [](float coordinate) {
        return std::min(static_cast<int>((coordinate - std::floor(coordinate)) * kSize), kSize - 1);
    };
    const int index = texelOf(position[1]) * kSize + texelOf(position[0]);
    Texel texel{&textures.diffuse[3 * index],
                &textures.specular[3 * index],
                textures.f0[index],
                textures.roughness[index],
                {}};
    const float* stored = &textures.normal[3 * index];
    const float length = std::sqrt(dot(stored, stored));
    for (int i = 0; i < 3; ++i)
        texel.normal[i] = stored[i] / length;
    return texel;
}

inline void evaluateFormula(const Texel& texel, const Sample& sample, float* out)
{
    constexpr float kPi = 3.14159265f;
    const float f0 = texel.f0;
    const float a2 = texel.roughness * texel.roughness;
    const float* n = texel.normal;
    const float* l = sample.light;
    const float* v = sample.view;
    float h[3] = {l[0] + v[0], l[1] + v[1], l[2] + v[2]};
    const float halfLength = std::sqrt(dot(h, h));
    for (float& value : h)
        value /= halfLength;
    const float nl = std::max(0.0f, dot(n, l));
    const float nv = dot(n, v);
    const float nh = dot(n, h);
    const float m = 1.0f - dot(v, h);
    const float fresnel = (f0 + (1.0f - f0) * m * m * m * m * m) / f0;
    float t = nh * nh * a2;
    for (int i = 0; i < 3; ++i) // sin^2, without the digits that 1 - cos^2 loses
        t += (h[i] - nh * n[i]) * (h[i] - nh * n[i]);
    const float d = a2 / (kPi * t * t);
    const float gl = 2.0f * nl / (nl + std::sqrt(a2 + (1.0f - a2) * nl * nl));
    const float gv = 2.0f * nv / (nv + std::sqrt(a2 + (1.0f - a2) * nv * nv));
    const float lobe = nl > 0.0f && nv > 0.0087f ? fresnel * d * gl * gv / (4.0f * nv) : 0.0f;
    for (int c = 0; c < 3; ++c)
        out[c] = nl / kPi * texel.diffuse[c] + lobe * texel.specular[c];
}

[[gnu::noipa]] void evaluateByHand(const Textures& textures, const Sample& sample, float* out)
{
    evaluateFormula(fetchTexel(textures, sample.position), sample, out);
}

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
        evaluateByHand(kTextures, kSamples[++i % kNumSamples], color);
        benchmark::DoNotOptimize(color);
    }
}
BENCHMARK(byHand);

void byHandOnTexel(benchmark::State& state)
{
    const Texel texel = fetchTexel(kTextures, kSamples[0].position);
    float color[3];
    size_t i = 0;
    for (auto _ : state) {
        evaluateTexelByHand(texel, kSamples[++i % kNumSamples], color);
        benchmark::DoNotOptimize(color);
    }
}

void evaluate(benchmark::State& state, const CPUDecoder& used)
{
    const uint64_t before = numAllocations;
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
    if (compareResults() < 1e-3f)
        evaluate(state, decoder());
    else
        state.SkipWithError("the decoder and the formula disagree");
}
BENCHMARK(eval);

void eval64Wavelengths(benchmark::State& state)
{
    CPUDecoder* spectral = createDecoder(true);
    evaluate(state, *spectral);
    spectral->destroy();
}
BENCHMARK(eval64Wavelengths);

void evalPrefetched(benchmark::State& state)
{
    const CPUDecoder& used = decoder();
    std::vector<float> texel(used.getTexelPrefetchBufferSize() / sizeof(float));
    const int size = used.getTexelPrefetchBufferSize();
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
    state.SetItemsProcessed(state.iterations() * state.range(0) * kEach);
}
BENCHMARK(evalOnThreads)->Arg(1)->Arg(8)->MeasureProcessCPUTime()->UseRealTime();

} // namespace
