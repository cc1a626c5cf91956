/*
 * Times the sampling, copying, resampling and half conversion of images, with a bare loop or a
 * plain copy as the yardstick for each kind of work. Sources are filled with repeatable noise, or
 * with one constant for the conversions, before the clock starts. Where fresh memory isn't the
 * subject, destinations are written once beforehand too, so that the loops don't pay for its first
 * use.
 */
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <vector>

#include <benchmark/benchmark.h>

#include "base/image_resampling.h"

namespace zel::base {
namespace {

// The upper 24 bits of a linear congruential generator, scaled to 0 up to but not including 1. The
// fixed start makes each run work on the same values.
Image<float> makeNoise(uint64_t width, uint64_t height, uint64_t channels)
{
    Image<float> image(width, height, 1, channels);
    uint32_t state = 1;
    for (float* value = image.data(); value != image.dataEnd(); ++value)
        *value = static_cast<float>((state = state * 1664525 + 1013904223) >> 8) * 0x1p-24f;
    return image;
}

// In texels, not as a part of the image's size.
struct Position
{
    float x;
    float y;
};

// Makes 4096 places from pairs of noise values. Scaling by the size minus one keeps them below the
// last column and row, so that a bilinear sample always finds its right and lower neighbours.
std::vector<Position> makePositions(float width, float height)
{
    const Image<float> noise = makeNoise(4096, 1, 2);
    std::vector<Position> positions;
    for (const float* value = noise.data(); value != noise.dataEnd(); value += 2)
        positions.push_back({value[0] * (width - 1), value[1] * (height - 1)});
    return positions;
}

// What bounds a sample: four texels read and blended, their place and weights known to be inside the image.
void bareTaps(const float* texels, uint64_t width, Position position, float* output)
{
    // Positions aren't negative, so the cast rounds down. For (10.25, 20.5) in an image 256 wide,
    // `top` starts at float (20 * 256 + 10) * 3 = 15390, and the fractions are 0.25 and 0.5.
    const auto x = static_cast<uint64_t>(position.x);
    const auto y = static_cast<uint64_t>(position.y);
    const float fx = position.x - static_cast<float>(x);
    const float fy = position.y - static_cast<float>(y);
    const float* top = texels + (y * width + x) * 3;
    const float* bottom = top + width * 3;
    for (int k = 0; k < 3; ++k)
        output[k] = (top[k] * (1 - fx) + top[k + 3] * fx) * (1 - fy) +
                    (bottom[k] * (1 - fx) + bottom[k + 3] * fx) * fy;
}

void fourBareTaps(benchmark::State& state)
{
    const Image<float> image = makeNoise(256, 256, 3);
    const std::vector<Position> positions = makePositions(256, 256);
    for (auto _ : state)
        for (const Position& position : positions) {
            float color[3];
            bareTaps(image.data(), image.width(), position, color);
            benchmark::DoNotOptimize(color);
        }
    // One item is one sample, so the rates compare directly with those of bilinearSample.
    state.SetItemsProcessed(state.iterations() * positions.size());
}
BENCHMARK(fourBareTaps);

void bilinearSample(benchmark::State& state)
{
    const Image<float> image = makeNoise(256, 256, state.range(0));
    const std::vector<Position> positions = makePositions(256, 256);
    for (auto _ : state)
        for (const Position& position : positions) {
            // Room for the largest number of channels among the arguments.
            float color[16];
            sampleImageBilinear(image, position.x, position.y, color, state.range(1), state.range(1));
            benchmark::DoNotOptimize(color);
        }
    state.SetItemsProcessed(state.iterations() * positions.size());
}
// Eight combinations. The one with three channels and no wrap does the same work as fourBareTaps.
BENCHMARK(bilinearSample)->ArgNames({"channels", "wrap"})->ArgsProduct({{1, 3, 4, 16}, {0, 1}});

// Memory that a process uses for the first time is handed to it page by page.
void copyIntoNewMemory(benchmark::State& state)
{
    const Image<float> source = makeNoise(2048, 2048, 3);
    for (auto _ : state) {
        // malloc leaves the block untouched, so the copy is the first to write to its pages. That
        // is also what copyOfAnImage has to do for an image of this size.
        float* block = static_cast<float*>(std::malloc(source.numValues() * sizeof(float)));
        std::copy(source.data(), source.dataEnd(), block);
        benchmark::DoNotOptimize(block);
        std::free(block);
    }
}
BENCHMARK(copyIntoNewMemory)->Unit(benchmark::kMillisecond);

void copyOfAnImage(benchmark::State& state)
{
    const Image<float> source = makeNoise(2048, 2048, 3);
    for (auto _ : state)
        benchmark::DoNotOptimize(Image<float>(source).data());
}
BENCHMARK(copyOfAnImage)->Unit(benchmark::kMillisecond);

// The yardstick for areaAverage, which has to read a source of the same size. The destination
// already exists, so no new memory is involved.
void copyOfTheSource(benchmark::State& state)
{
    const Image<float> source = makeNoise(4096, 4096, 3);
    Image<float> destination = source;
    for (auto _ : state) {
        std::memcpy(destination.data(), source.data(), source.numValues() * sizeof(float));
        // Makes the compiler assume that the copied values are read, so that it can't drop the
        // memcpy.
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(state.iterations() * source.numValues() * sizeof(float));
}
BENCHMARK(copyOfTheSource)->Unit(benchmark::kMillisecond);

void areaAverage(benchmark::State& state)
{
    const Image<float> source = makeNoise(4096, 4096, 3);
    Image<float> destination(state.range(0), state.range(0), 1, 3);
    // Writes to every page now, so that the system doesn't hand them out during the first timed
    // pass.
    std::fill(destination.data(), destination.dataEnd(), 1.0f);
    for (auto _ : state)
        resampleImageAreaAverage(source, state.range(0), state.range(0), destination);
    // Counts the bytes of the source whatever the target's size, so that the rates compare with
    // the plain copy.
    state.SetBytesProcessed(state.iterations() * source.numValues() * sizeof(float));
}
// 2048 halves the source exactly, while 1500 and 100 give ratios of about 2.73 and 40.96, where
// target pixels cut through source pixels.
BENCHMARK(areaAverage)->ArgName("to")->Arg(2048)->Arg(1500)->Arg(100)->Unit(benchmark::kMillisecond);

void bilinearEnlargement(benchmark::State& state)
{
    const Image<float> source = makeNoise(1024, 1024, 3);
    Image<float> destination(2048, 2048, 1, 3);
    std::fill(destination.data(), destination.dataEnd(), 1.0f);
    for (auto _ : state)
        resampleImageBilinear(source, 2048, 2048, destination);
    // Enlarging is counted by pixels written, 2048 * 2048 in each iteration.
    state.SetItemsProcessed(state.iterations() * destination.numPixels());
}
BENCHMARK(bilinearEnlargement)->Unit(benchmark::kMillisecond);

// About 16.8 million values: 64 MiB as floats and 32 MiB as halves.
constexpr uint64_t kNumConverted = uint64_t(1) << 24;

// The function is a template argument, so the compiler knows at each instance what is called. It
// must take a source, a destination and a count.
template <auto convert, class From, class To>
void conversion(benchmark::State& state)
{
    // A quarter is exact in both formats, so the same constant serves either direction.
    const std::vector<From> source(kNumConverted, From(0.25f));
    std::vector<To> destination(kNumConverted);
    for (auto _ : state) {
        convert(source.data(), destination.data(), kNumConverted);
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kNumConverted);
}

// Has the signature of the conversions, so that the same loop can time a plain copy as their
// yardstick.
void copyFloats(const float* source, float* destination, uint64_t count)
{
    std::memcpy(destination, source, count * sizeof(float));
}

BENCHMARK(conversion<copyFloats, float, float>)->Name("copyOfFloats")->Unit(benchmark::kMillisecond);
BENCHMARK(conversion<convertHalfToFloat, half, float>)->Name("halfToFloat")->Unit(benchmark::kMillisecond);
BENCHMARK(conversion<convertFloatToHalf, float, half>)->Name("floatToHalf")->Unit(benchmark::kMillisecond);

} // namespace
} // namespace zel::base
