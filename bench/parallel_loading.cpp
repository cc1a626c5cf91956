// Loading materials on several threads beside loading as many one after the other. Each thread opens, loads
// and closes files of its own, as hosts are told to do.

#include <atomic>
#include <cmath>
#include <thread>
#include <vector>

#include <benchmark/benchmark.h>

#include "support/material_builder.h"

#include <zel/decoding/decoding.h>

namespace {

using namespace zel;
using namespace zel::decoding::v1_9;

/// Textures of that many rows and columns; 1 makes them plain colours. Real files hold a texture as one
/// compressed chunk, and so does this one.
std::filesystem::path build(const std::filesystem::path& path, hsize_t size)
{
    auto makeTexture = [&, noise = uint32_t{1}](uint64_t channels) mutable {
        std::vector<float> values(size * size * channels);
        for (size_t i = 0; i < values.size(); ++i) {
            noise = noise * 1664525 + 1013904223;
            values[i] = 0.5f + 0.4f * std::sin(i * 1e-5f) + static_cast<float>(noise >> 24) / 4096;
        }
        return test::TestTexture{size, size, std::move(values), size > 1 ? 50.0f : 0.0f,
                                 channels == 3 ? "sRGB,E" : ""};
    };
    const test::ZelFileBuilder builder;
    test::MaterialBuilder material(builder);
    const auto svbrdf = material.addSvbrdf();
    material.set(svbrdf.diffuse, "Color", makeTexture(3));
    material.set(svbrdf.specular, "Color", makeTexture(3));
    material.set(svbrdf.specular, "Lobes", makeTexture(1));
    material.set(svbrdf.specular, "Fresnel", makeTexture(1));
    return builder.save(path);
}

const std::string& materialOf(int64_t size)
{
    static const test::TemporaryFolder folder;
    static const std::string small = build(folder / "small.zel", 1),
                             large = build(folder / "large.zel", 2048);
    return size == 1 ? small : large;
}

bool load(const std::string& path)
{
    ZelFileHandle* file = zelOpenFile(path.c_str(), true, true);
    CPUDecoder* material = CPUDecoder::create(zelGetPreferredRepresentation(file), "sRGB,E", 0);
    zelCloseFile(&file);
    const bool isLoaded = material != nullptr;
    CPUDecoder::destroy(&material);
    return isLoaded;
}

void loadMaterials(benchmark::State& state)
{
    const std::string& path = materialOf(state.range(0));
    const int count = state.range(0) == 1 ? 400 : 16;
    for (auto _ : state) {
        std::atomic<int> next = 0, numLoaded = 0;
        {
            std::vector<std::jthread> threads(state.range(1));
            for (std::jthread& thread : threads)
                thread = std::jthread([&] {
                    while (next++ < count)
                        numLoaded += load(path);
                });
        }
        if (numLoaded != count)
            state.SkipWithError("a material can't be loaded");
    }
}
BENCHMARK(loadMaterials)
    ->ArgNames({"size", "threads"})
    ->ArgsProduct({{1, 2048}, {1, 8}})
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

} // namespace
