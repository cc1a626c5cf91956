/*
 * Times how textures of 4096 x 4096 pixels with three float channels are loaded, first from a
 * resource in memory, then from a file. The memory cases share one resource that is built at first
 * use, and put differing requests to it beside a plain copy of its pixels. The file cases read a
 * material of five maps, once with bare HDF5 and once as a whole item, and measureFiveMaps reports
 * the peak memory of both as a multiple of the decoded data.
 */
#include <benchmark/benchmark.h>

#include "items/item_reading.h"
#include "support/material_builder.h"
#include "support/opened_file.h"
#include "support/peak_memory.h"

namespace zel::items {
namespace {

// 4096 * 4096 * 3 = 50,331,648 floats, or 201,326,592 bytes a texture. The 64-bit type keeps the
// byte counts below from overflowing.
constexpr uint64_t kSize = 4096, kNumValues = kSize * kSize * 3;

// The generator wraps modulo 2^32 and starts from a fixed seed, so that each run sees the same
// texels. Its top 8 bits make multiples of 1/256 below 1: the first state is 1015568748, its top
// byte 60, the value 0.234375.
void fillWithNoise(std::span<float> values)
{
    uint32_t state = 1;
    for (float& value : values)
        value = static_cast<float>((state = state * 1664525 + 1013904223) >> 24) / 256;
}

const ResourcePointer& photograph()
{
    static const ResourcePointer resource = [] {
        auto levels = std::make_shared<MipChain>();
        base::Texture<float>& texture = levels->emplace_back(kSize, kSize, 1, 3);
        fillWithNoise({texture.data(), kNumValues});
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
    // Fetched before the loop, so that building the photograph isn't timed.
    const base::Texture<float>& texture = photograph()->planes.front().levels->front();
    for (auto _ : state) {
        base::Texture<float> copy(texture);
        benchmark::DoNotOptimize(copy.data());
    }
    state.SetBytesProcessed(state.iterations() * kNumValues * sizeof(float));
}
BENCHMARK(copyToNewMemory)->Unit(benchmark::kMillisecond);

void loadTexture(benchmark::State& state, const TextureRequest& request)
{
    const Resource& resource = *photograph();
    for (auto _ : state) {
        const TexturePointer texture = resource.loadTexture(request);
        benchmark::DoNotOptimize(texture->data());
    }
    // Rated by the stored texture for each request, even for halved, whose result has a quarter as
    // many values.
    state.SetBytesProcessed(state.iterations() * kNumValues * sizeof(float));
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

/// A material whose five textures are stored compressed.
test::OpenedFile makeFiveMaps()
{
    test::ZelFileBuilder builder;
    test::MaterialBuilder material(builder);
    const auto svbrdf = material.addSvbrdf();
    std::vector<float> texels(kNumValues);
    fillWithNoise(texels);
    const auto first = builder.group("first", "Data").set("Data", texels, {kSize, kSize, 3});
    int numMaps = 0;
    const auto add = [&](const test::GroupBuilder& model, const char* parameter) {
        const std::string location = "map" + std::to_string(numMaps++);
        model.group("@Resources", "Collection<ResourceOperator>")
            .group(parameter, "ResourceLookupOperator")
            .list("ResourceLocations", {location});
        const auto map = material.group().group("@Resources", "ResourceCollection").group(location, "Image");
        // The five images link to one dataset, so the file holds the texels once while a reader
        // meets them under five paths.
        H5Lcreate_hard(first.id(), "Data", map.id(), "Data", H5P_DEFAULT, H5P_DEFAULT);
    };
    add(svbrdf.diffuse, "Color");
    add(svbrdf.diffuse, "Normal");
    add(svbrdf.specular, "Color");
    add(svbrdf.specular, "Lobes");
    add(svbrdf.specular, "Fresnel");
    return test::OpenedFile(builder, true);
}

template <class Read>
void measureFiveMaps(benchmark::State& state, Read read)
{
    // Each benchmark passes a lambda type of its own and so gets a file of its own, which is built
    // before the peak is measured and kept for repeated runs.
    static test::OpenedFile file = makeFiveMaps();
    const double peak = test::measurePeakMemory([&] {
        for (auto _ : state)
            read(file);
    });
    // Five maps decode to 1,006,632,960 bytes; a result of 1 means that nothing beyond them was
    // held at the peak.
    state.counters["peak/data"] = peak / (5 * kNumValues * sizeof(float));
}

void readFiveMapsBare(benchmark::State& state)
{
    measureFiveMaps(state, [](test::OpenedFile& file) {
        // Holds the five maps until the pass ends, so that the peak includes them together.
        std::vector<std::unique_ptr<float[]>> maps;
        for (int i = 0; i < 5; ++i) {
            maps.push_back(std::make_unique_for_overwrite<float[]>(kNumValues));
            const auto& map = file.get("@Materials/Fabric/@Resources/map" + std::to_string(i));
            const hid_t data = H5Dopen2(map.group(), "Data", H5P_DEFAULT);
            H5Dread(data, H5T_NATIVE_FLOAT, H5S_ALL, H5S_ALL, H5P_DEFAULT, maps.back().get());
            H5Dclose(data);
        }
    });
}
BENCHMARK(readFiveMapsBare)->Unit(benchmark::kMillisecond);

void readItemOfFiveMaps(benchmark::State& state)
{
    measureFiveMaps(state, [&](test::OpenedFile& file) {
        const auto item = readRepresentationItem(file.representation());
        if (item->getPixelSize().width != kSize)
            state.SkipWithError("the textures can't be read");
    });
}
BENCHMARK(readItemOfFiveMaps)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace zel::items
