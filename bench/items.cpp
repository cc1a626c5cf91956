// uses: base container nodes color items

#include <cstdlib>
#include <cstring>

#include <benchmark/benchmark.h>

#include "items/resource.h"

namespace zel::items {
namespace {

constexpr uint64_t kSize = 4096;

const ResourcePointer& photograph()
{
    static const ResourcePointer resource = [] {
        auto levels = std::make_shared<MipChain>();
        base::Texture<float>& texture = levels->emplace_back(kSize, kSize, 1, 3);
        uint32_t state = 1;
        for (float* value = texture.data(); value != texture.dataEnd(); ++value)
            *value = static_cast<float>((state = state * 1664525 + 1013904223) >> 8) * 0x1p-24f;
        auto made = std::make_shared<Resource>();
        made->planes.push_back({std::move(levels), {}, {}});
        made->channel = base::TextureChannel::Color;
        made->textureOrigin = base::TextureOrigin::TopLeft;
        made->isTexture = true;
        made->setColorSpec(color::defaultSrgbColorSpec());
        return made;
    }();
    return resource;
}

// What bounds a new texture: its memory comes from the system and is filled once.
void copyToNewMemory(benchmark::State& state)
{
    const base::Texture<float>& texture = photograph()->planes.front().levels->front();
    for (auto _ : state) {
        base::Texture<float> copy(texture);
        benchmark::DoNotOptimize(copy.data());
    }
    state.SetBytesProcessed(state.iterations() * texture.numValues() * sizeof(float));
}
BENCHMARK(copyToNewMemory)->Unit(benchmark::kMillisecond);

void loadTexture(benchmark::State& state, const TextureRequest& request)
{
    const Resource& resource = *photograph();
    for (auto _ : state) {
        const TexturePointer texture = resource.loadTexture(request);
        benchmark::DoNotOptimize(texture->data());
    }
    state.SetBytesProcessed(state.iterations() * kSize * kSize * 3 * sizeof(float));
}
BENCHMARK_CAPTURE(loadTexture, asStored, {})->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(loadTexture, flipped, {.origin = base::TextureOrigin::BottomLeft})
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(loadTexture, converted, {.colorSpec = color::defaultXyzColorSpec()})
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(loadTexture, flippedAndConverted,
                  {.origin = base::TextureOrigin::BottomLeft, .colorSpec = color::defaultXyzColorSpec()})
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(loadTexture, halved, {.extents = base::ImageExtents{kSize / 2, kSize / 2, 1, 3}})
    ->Unit(benchmark::kMillisecond);

} // namespace
} // namespace zel::items
