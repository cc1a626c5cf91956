// Textures for shaders, beside the bare reads of their data and the bare copies.

#include <cstring>
#include <memory>

#include <benchmark/benchmark.h>

#include "base/image.h"
#include "decode/texture/decoder_registry.h"
#include "interface/handles.h"
#include "support/material_builder.h"
#include "support/opened_file.h"
#include "support/peak_memory.h"
#include "support/stored_representations.h"

#include <zel/decoding/texture_decoder.h>

namespace {

using namespace zel;
using decoding::v1_9::TextureDecoder;

constexpr hsize_t kSize = 4096;
// In the order in which makeFiveMaps adds the maps and readBare names them; the three have to
// change together. The sum of the channels, 3 + 3 + 3 + 1 + 1, is the 11 in kNumValues.
constexpr int kChannels[] = {3, 3, 3, 1, 1};
constexpr uint64_t kNumValues = kSize * kSize * 11;

std::vector<float> makeNoise(uint64_t count)
{
    std::vector<float> values(count);
    uint32_t state = 1;
    // Only the top byte of the state is used, as the low bits of such a generator repeat soon. The
    // state wraps at 32 bits: from 1 it goes to 1015568748, whose top byte is 60, so the first
    // value is 60 / 256 = 0.234375.
    for (float& value : values)
        value = static_cast<float>((state = state * 1664525 + 1013904223) >> 24) / 256;
    return values;
}

void storeUncompressed(const test::GroupBuilder& resource, const std::vector<float>& values)
{
    // The name must be free before H5Dcreate2 can take it again. The default creation properties
    // then give a contiguous dataset with no filters.
    H5Ldelete(resource.id(), "Data", H5P_DEFAULT);
    const hsize_t extents[] = {kSize, kSize, values.size() / (kSize * kSize)};
    const hid_t space = H5Screate_simple(3, extents, nullptr);
    const hid_t data =
        H5Dcreate2(resource.id(), "Data", H5T_NATIVE_FLOAT, space, H5P_DEFAULT, H5P_DEFAULT, H5P_DEFAULT);
    H5Dwrite(data, H5T_NATIVE_FLOAT, H5S_ALL, H5S_ALL, H5P_DEFAULT, values.data());
    H5Dclose(data);
    H5Sclose(space);
}

/// Real files compress their textures. Others show what remains when nothing has to be inflated. In a stack
/// the normals are those of a coat.
enum class Kind { Plain, Compressed, CompressedStack };

struct Models
{
    test::GroupBuilder diffuse, specular, withNormals;
};
Models addModels(test::MaterialBuilder& material, Kind kind)
{
    if (kind != Kind::CompressedStack) {
        const auto svbrdf = material.addSvbrdf();
        return {svbrdf.diffuse, svbrdf.specular, svbrdf.diffuse};
    }
    const auto layers =
        test::addOperands(material.addRepresentation("LayeringOperator", "TransmissiveLayered"));
    const auto coat = test::addSvbsdf(layers, "0", "RefractiveDiracTransmissionModel");
    const auto base = test::addSvbrdf(layers, "1");
    return {base.group("@Operands/0"), base.group("@Operands/1"), coat.group("@Operands/1")};
}

test::OpenedFile makeFiveMaps(Kind kind)
{
    test::ZelFileBuilder builder;
    test::MaterialBuilder material(builder);
    const Models models = addModels(material, kind);
    int numMaps = 0;
    // The number is both the end of the name and the index into kChannels, so the order of the
    // calls below counts: they give Color0, Normal1, Color2, Lobes3 and Fresnel4, the names that
    // readBare opens.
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
        if (kind == Kind::Plain)
            storeUncompressed(material.group().group("@Resources").group(location), values);
    };
    add(models.diffuse, "Color", "sRGB,E");
    add(models.withNormals, "Normal", "");
    add(models.specular, "Color", "sRGB,E");
    add(models.specular, "Lobes", "");
    add(models.specular, "Fresnel", "");
    return test::OpenedFile(builder, true);
}

test::OpenedFile& fiveMaps(Kind kind)
{
    // Making a file takes 704 MiB of noise, so each kind gets one at its first use, which stays
    // until the program ends. The array needs a place for each value of Kind.
    static std::unique_ptr<test::OpenedFile> files[3];
    auto& file = files[static_cast<int>(kind)];
    if (!file)
        file.reset(new test::OpenedFile(makeFiveMaps(kind)));
    return *file;
}

// The peak spans all iterations, so the callback must release what it takes before it returns, or
// the counter would grow with their number. A counter of 1 stands for the five maps as floats,
// 738,197,504 bytes. Files have to be made before the call, or their making would count too.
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
    // The pointer goes to the floats while the ownership is that of the whole texture, which
    // therefore lives as long as the last Memory.
    return {texture, texture->data()};
}

void readBare(benchmark::State& state, Kind kind, Memory (*allocate)(uint64_t))
{
    test::OpenedFile& file = fiveMaps(kind);
    const char* const names[] = {"Color0", "Normal1", "Color2", "Lobes3", "Fresnel4"};
    measure(state, [&] {
        // The five buffers are held together until the read ends, so the peak includes all of them
        // at once. Allocating and releasing them is part of the measured time.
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

// The caller releases the result with TextureDecoder::destroy. Origin 0 keeps the rows as they are
// stored, from the top; 1 reverses them.
TextureDecoder* createDecoder(Kind kind, const char* colorSpace, int origin)
{
    auto* representation =
        interface::handleOn<interface::ZelRepresentationHandle>(&fiveMaps(kind).representation());
    return TextureDecoder::create(representation, colorSpace, origin, 0);
}

void create(benchmark::State& state, Kind kind, const char* colorSpace, int origin)
{
    // Makes the file ahead of the measurement; createDecoder then finds it ready, and neither the
    // time nor the peak includes writing it.
    fiveMaps(kind);
    measure(state, [&] {
        TextureDecoder* decoder = createDecoder(kind, colorSpace, origin);
        if (!decoder || decoder->getNumTextures() != 5)
            state.SkipWithError("the textures can't be read");
        TextureDecoder::destroy(&decoder);
    });
}

void createStack(benchmark::State& state, const char* colorSpace, int origin)
{
    fiveMaps(Kind::CompressedStack);
    measure(state, [&] {
        TextureDecoder* stack = createDecoder(Kind::CompressedStack, colorSpace, origin);
        TextureDecoder* coat = stack ? stack->createLayerDecoder(0) : nullptr;
        TextureDecoder* base = stack ? stack->createLayerDecoder(1) : nullptr;
        if (!coat || !base)
            state.SkipWithError("the layers can't be read");
        // Runs after an error too, since SkipWithError doesn't leave the body. The layers go
        // before the stack they came from.
        for (TextureDecoder* decoder : {coat, base, stack})
            TextureDecoder::destroy(&decoder);
    });
}

/// For shaders that take all parameters from one array of halves. Beside the five maps, which go one after
/// the other, it may need 1.6 times the array: 1.9 times the data in all.
void createPacked(benchmark::State& state, Kind kind, const color::ColorSpecPointer& colorSpec,
                  base::TextureOrigin origin)
{
    const auto& node = fiveMaps(kind).representation();
    measure(state, [&] {
        const auto decoder = decode::createTextureDecoderFromItem(
            std::make_unique<items::ZelMaterialItem>(&node),
            {colorSpec, origin, decode::TargetSystem::PackedGlsl}, nullptr);
        if (!decoder || decoder->textures().size() != 1)
            state.SkipWithError("the textures can't be packed");
    });
}

// Eight benchmarks for each kind: two bare reads as the yardstick, then create with neither, one
// or both of reversed rows and converted colours, and createPacked with neither or both. Names
// join the function and the case, as in create/plainAsStored.
#define FIVE_MAPS(name, kind)                                                                                \
    BENCHMARK_CAPTURE(readBare, name, kind, allocateAsHostsDo)->Unit(benchmark::kMillisecond);               \
    BENCHMARK_CAPTURE(readBare, name##InLargePages, kind, allocateAsTexturesDo)                              \
        ->Unit(benchmark::kMillisecond);                                                                     \
    BENCHMARK_CAPTURE(create, name##AsStored, kind, "sRGB,E", 0)->Unit(benchmark::kMillisecond);             \
    BENCHMARK_CAPTURE(create, name##Reversed, kind, "sRGB,E", 1)->Unit(benchmark::kMillisecond);             \
    BENCHMARK_CAPTURE(create, name##Converted, kind, "XYZ,E", 0)->Unit(benchmark::kMillisecond);             \
    BENCHMARK_CAPTURE(create, name##Both, kind, "XYZ,E", 1)->Unit(benchmark::kMillisecond);                  \
    BENCHMARK_CAPTURE(createPacked, name##AsStored, kind, color::defaultSrgbColorSpec(),                     \
                      base::TextureOrigin::TopLeft)                                                          \
        ->Unit(benchmark::kMillisecond);                                                                     \
    BENCHMARK_CAPTURE(createPacked, name##Both, kind, color::defaultXyzColorSpec(),                          \
                      base::TextureOrigin::BottomLeft)                                                       \
        ->Unit(benchmark::kMillisecond)
FIVE_MAPS(plain, Kind::Plain);
FIVE_MAPS(compressed, Kind::Compressed);
// The maps of the stack come from the same noise and have the same sizes, so readBare/compressed
// is the measure for these too.
BENCHMARK_CAPTURE(createStack, AsStored, "sRGB,E", 0)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(createStack, Both, "XYZ,E", 1)->Unit(benchmark::kMillisecond);

// As many values as one map of three channels has, 50,331,648, so that copyBare and getTextureData
// can be compared.
constexpr uint64_t kNumCopied = kSize * kSize * 3;

void copyBare(benchmark::State& state)
{
    const std::vector<float> values = makeNoise(kNumCopied);
    std::vector<float> buffer(kNumCopied);
    for (auto _ : state) {
        std::memcpy(buffer.data(), values.data(), kNumCopied * sizeof(float));
        benchmark::ClobberMemory();
    }
    // Counts values and not bytes, so the rate stays comparable with those of halves and bytes
    // below.
    state.SetItemsProcessed(state.iterations() * kNumCopied);
}
BENCHMARK(copyBare)->Unit(benchmark::kMillisecond);

void getTextureData(benchmark::State& state, int dataType)
{
    TextureDecoder* decoder = createDecoder(Kind::Plain, "sRGB,E", 0);
    // Sized for floats, the largest of the three types asked for below: 201,326,592 bytes, of
    // which halves fill a half and bytes a quarter. Texture 0 must not have more than three
    // channels.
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
