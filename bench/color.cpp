/*
 * Times colour transforms on float pixels, with one plain copy of a texture as the yardstick. Each
 * benchmark builds its transform first and hands it to a helper that applies it in place or from
 * one buffer to another, so building is not timed. The helpers report bytes of input per second,
 * which makes their rates comparable with the copy. Spectral transforms go from 36 bands to 71,
 * and optionally on to three channels.
 */
#include <cstring>

#include <benchmark/benchmark.h>

#include "color/color_transform.h"
#include "color/spectral_resampling.h"

namespace {

using namespace zel::color;

// With three floats for each pixel this takes 192 MiB, far more than common caches hold.
constexpr int64_t kTexture = 4096 * 4096;
constexpr int64_t kMegapixel = 1024 * 1024;

// Source and destination share one buffer and one stride, so the transform must have as many
// output as input channels. Each round converts the result of the one before.
void convertInPlace(benchmark::State& state, const ColorTransformPointer& transform, int64_t numPixels)
{
    const uint64_t stride = transform->getNumInputChannels();
    std::vector<float> pixels(numPixels * stride, 0.5f);
    for (auto _ : state) {
        transform->apply({pixels.data(), pixels.data() + pixels.size(), stride}, {pixels.data(), stride});
        // Makes the compiler treat the pixels as read, so that it can't drop the writes.
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(state.iterations() * pixels.size() * sizeof(float));
}

// For transforms that change the number of channels. Only input bytes are counted: a pixel of 36
// bands counts 144 bytes, whether 3 or 71 values come out.
void convertApart(benchmark::State& state, const ColorTransformPointer& transform, int64_t numPixels)
{
    const uint64_t in = transform->getNumInputChannels(), out = transform->getNumOutputChannels();
    const std::vector<float> source(numPixels * in, 0.5f);
    std::vector<float> destination(numPixels * out);
    for (auto _ : state) {
        transform->apply({source.data(), source.data() + source.size(), in}, {destination.data(), out});
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(state.iterations() * source.size() * sizeof(float));
}

/// What bounds the conversion of a texture: moving its bytes.
void copyTexture(benchmark::State& state)
{
    const std::vector<float> source(3 * kTexture, 0.5f);
    std::vector<float> destination(source.size());
    for (auto _ : state) {
        std::memcpy(destination.data(), source.data(), source.size() * sizeof(float));
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(state.iterations() * source.size() * sizeof(float));
}

// Rows sum to 1, so that values stay in range however often they are converted.
const auto kTrichromatic = std::make_shared<TrichromaticColorTransform>(
    zel::base::Matrix3{0.5f, 0.3f, 0.2f, 0.3f, 0.6f, 0.1f, 0.2f, 0.1f, 0.7f});

// Both ends are included: steps of 10 from 380 to 730 give 36 bands, and steps of 5 give 71.
ColorTransformPointer resampling(float targetStep)
{
    return makeSpectralResampleTransform(makeWavelengthGrid(380, 730, 10),
                                         makeWavelengthGrid(380, 730, targetStep));
}

// The matrix needs one row for each band that resampling(5) puts out, so its 71 has to change
// together with that step.
ColorTransformPointer spectralToColor()
{
    return resampling(5)->concatenate(
        std::make_shared<GenericMatrixColorTransform>(FloatMatrix::Constant(71, 3, 0.01f)));
}

void texture3x3(benchmark::State& state)
{
    convertInPlace(state, kTrichromatic, kTexture);
}
void megapixel36BandsToColor(benchmark::State& state)
{
    convertApart(state, spectralToColor(), kMegapixel);
}
void megapixel36To71Bands(benchmark::State& state)
{
    convertApart(state, resampling(5), kMegapixel);
}
// With a single pixel, what remains is mostly the fixed cost of a call to apply().
void onePixel36BandsToColor(benchmark::State& state)
{
    convertApart(state, spectralToColor(), 1);
}

BENCHMARK(copyTexture)->Unit(benchmark::kMillisecond);
BENCHMARK(texture3x3)->Unit(benchmark::kMillisecond);
BENCHMARK(megapixel36BandsToColor)->Unit(benchmark::kMillisecond);
BENCHMARK(megapixel36To71Bands)->Unit(benchmark::kMillisecond);
BENCHMARK(onePixel36BandsToColor);

} // namespace
