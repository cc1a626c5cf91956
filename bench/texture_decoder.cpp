// uses: interface
// Textures for shaders, beside the bare reads of their data and the bare copies.

#include <cstring>
#include <memory>

#include <benchmark/benchmark.h>

#include "base/image.h"
#include "interface/handles.h"
#include "support/material_builder.h"
#include "support/opened_file.h"
#include "support/peak_memory.h"

#include <zel/decoding/texture_decoder.h>

namespace {

using namespace zel;
using decoding::v1_9::TextureDecoder;

constexpr hsize_t kSize = 4096;
constexpr int kChannels[] = {3, 3, 3, 1, 1};
constexpr uint64_t kNumValues = kSize * kSize * 11;

std::vector<float> makeNoise(uint64_t count)
{
    std::vector<float> values(count);
    uint32_t state = 1;
    for (float& value : values)
        value = static_cast<float>((state = state * 1664525 + 1013904223) >> 24) / 256;
    return values;
}

void storeUncompressed(const test::GroupBuilder& resource, const std::vector<float>& values)
{
    H5Ldelete(resource.id(), "Data", H5P_DEFAULT);
    const hsize_t extents[] = {kSize, kSize, values.size() / (kSize * kSize)};
    const hid_t space = H5Screate_simple(3, extents, nullptr);
    const hid_t data =
        H5Dcreate2(resource.id(), "Data", H5T_NATIVE_FLOAT, space, H5P_DEFAULT, H5P_DEFAULT, H5P_DEFAULT);
    H5Dwrite(data, H5T_NATIVE_FLOAT, H5S_ALL, H5S_ALL, H5P_DEFAULT, values.data());
    H5Dclose(data);
    H5Sclose(space);
}

/// Real files compress their textures. Others show what remains when nothing has to be inflated.
test::OpenedFile makeFiveMaps(bool compressed)
{
    test::ZelFileBuilder builder;
    test::MaterialBuilder material(builder);
    const auto svbrdf = material.addSvbrdf();
    int numMaps = 0;
    const auto add = [&](const test::GroupBuilder& model, const std::string& parameter,
                         const char* colorSpec) {
        const std::string location = parameter + std::to_string(numMaps);
        const std::vector<float> values = makeNoise(kSize * kSize * kChannels[numMaps++]);
        material.set(model, parameter,
                     {.width = kSize,
                      .height = kSize,
                      .values = values,
                      .sizeMM = 100,
                      .colorSpec = colorSpec,
                      .origin = "TOP_LEFT"});
        if (!compressed)
            storeUncompressed(material.group().group("@Resources").group(location), values);
    };
    add(svbrdf.diffuse, "Color", "sRGB,E");
    add(svbrdf.diffuse, "Normal", "");
    add(svbrdf.specular, "Color", "sRGB,E");
    add(svbrdf.specular, "Lobes", "");
    add(svbrdf.specular, "Fresnel", "");
    return test::OpenedFile(builder, true);
}

test::OpenedFile& fiveMaps(bool compressed)
{
    static test::OpenedFile plain = makeFiveMaps(false);
    static test::OpenedFile deflated = makeFiveMaps(true);
    return compressed ? deflated : plain;
}

template <class Read>
void measure(benchmark::State& state, Read read)
{
    const double peak = test::measurePeakMemory([&] {
        for (auto _ : state)
            read();
    });
    state.counters["peak/data"] = peak / (kNumValues * sizeof(float));
}

using Memory = std::shared_ptr<float[]>;

Memory allocateAsHostsDo(uint64_t count)
{
    return std::make_unique_for_overwrite<float[]>(count);
}

/// Large pages come from the system in a fraction of the time.
Memory allocateAsTexturesDo(uint64_t count)
{
    const auto texture = std::make_shared<base::Texture<float>>(count, 1, 1, 1);
    return {texture, texture->data()};
}

void readBare(benchmark::State& state, bool compressed, Memory (*allocate)(uint64_t))
{
    test::OpenedFile& file = fiveMaps(compressed);
    const char* const names[] = {"Color0", "Normal1", "Color2", "Lobes3", "Fresnel4"};
    measure(state, [&] {
        std::vector<Memory> maps;
        for (int i = 0; i < 5; ++i) {
            const auto& map = file.get("@Materials/Fabric/@Resources/" + std::string(names[i]));
            const hid_t data = H5Dopen2(map.group(), "Data", H5P_DEFAULT);
            H5Dread(data, H5T_NATIVE_FLOAT, H5S_ALL, H5S_ALL, H5P_DEFAULT,
                    maps.emplace_back(allocate(kSize * kSize * kChannels[i])).get());
            H5Dclose(data);
        }
    });
}

TextureDecoder* createDecoder(bool compressed, const char* colorSpace, int origin)
{
    auto* representation = interface::handleOn<interface::ZelRepresentationHandle>(
        &fiveMaps(compressed).get<container::ZelRepresentationNode>("@Materials/Fabric/@Representations/0"));
    return TextureDecoder::create(representation, colorSpace, origin, 0);
}

void create(benchmark::State& state, bool compressed, const char* colorSpace, int origin)
{
    fiveMaps(compressed);
    measure(state, [&] {
        TextureDecoder* decoder = createDecoder(compressed, colorSpace, origin);
        if (!decoder || decoder->getNumTextures() != 5)
            state.SkipWithError("the textures can't be read");
        TextureDecoder::destroy(&decoder);
    });
}

#define FIVE_MAPS(name, compressed)                                                                          \
    BENCHMARK_CAPTURE(readBare, name, compressed, allocateAsHostsDo)->Unit(benchmark::kMillisecond);         \
    BENCHMARK_CAPTURE(readBare, name##InLargePages, compressed, allocateAsTexturesDo)                        \
        ->Unit(benchmark::kMillisecond);                                                                     \
    BENCHMARK_CAPTURE(create, name##AsStored, compressed, "sRGB,E", 0)->Unit(benchmark::kMillisecond);       \
    BENCHMARK_CAPTURE(create, name##Reversed, compressed, "sRGB,E", 1)->Unit(benchmark::kMillisecond);       \
    BENCHMARK_CAPTURE(create, name##Converted, compressed, "XYZ,E", 0)->Unit(benchmark::kMillisecond);       \
    BENCHMARK_CAPTURE(create, name##Both, compressed, "XYZ,E", 1)->Unit(benchmark::kMillisecond)
FIVE_MAPS(plain, false);
FIVE_MAPS(compressed, true);

constexpr uint64_t kNumCopied = kSize * kSize * 3;

void copyBare(benchmark::State& state)
{
    const std::vector<float> values = makeNoise(kNumCopied);
    std::vector<float> buffer(kNumCopied);
    for (auto _ : state) {
        std::memcpy(buffer.data(), values.data(), kNumCopied * sizeof(float));
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kNumCopied);
}
BENCHMARK(copyBare)->Unit(benchmark::kMillisecond);

void getTextureData(benchmark::State& state, int dataType)
{
    TextureDecoder* decoder = createDecoder(false, "sRGB,E", 0);
    std::vector<float> buffer(kNumCopied);
    for (auto _ : state) {
        if (!decoder->getTextureData(0, 0, dataType, buffer.data()))
            state.SkipWithError("the texture can't be read");
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kNumCopied);
    TextureDecoder::destroy(&decoder);
}
BENCHMARK_CAPTURE(getTextureData, floats, 4)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(getTextureData, halves, 0)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(getTextureData, bytes, 6)->Unit(benchmark::kMillisecond);

} // namespace
