
#include <cmath>
#include <memory>
#include <numeric>

#include <benchmark/benchmark.h>

#include "container/zel_file.h"
#include "nodes/texture_reading.h"
#include "support/peak_memory.h"
#include "support/zel_file_builder.h"

namespace {

using namespace zel;

constexpr uint64_t kSize = 4096, kChannels = 3, kNumValues = kSize * kSize * kChannels;

/// Slopes with some noise, as photographed materials have.
std::vector<float> makeTexels()
{
    std::vector<float> texels(kNumValues);
    uint32_t noise = 1;
    for (uint64_t i = 0; i < texels.size(); ++i) {
        noise = noise * 1664525 + 1013904223;
        texels[i] = 0.5f + 0.4f * std::sin(i * 1e-5f) + static_cast<float>(noise >> 24) / 4096;
    }
    return texels;
}

/// One file for all benchmarks. Real files hold a texture as one compressed chunk; the others show what
/// remains when nothing has to be inflated.
class Textures
{
public:
    Textures()
    {
        test::ZelFileBuilder builder;
        const std::vector<float> texels = makeTexels();
        const std::vector<base::half> halves(texels.begin(), texels.end());
        const test::Extents extents{kSize, kSize, kChannels};
        for (const char* name : {"float", "half", "columnsFirst"}) {
            const auto resource = builder.group(name, "Data");
            const auto plain = builder.group(std::string(name) + "Plain", "Data");
            const bool isHalf = std::string_view(name) == "half";
            isHalf ? resource.set("Data", halves, extents) : resource.set("Data", texels, extents);
            const hid_t space = H5Screate_simple(3, extents.data(), nullptr);
            const hid_t type = isHalf ? H5T_NATIVE_UINT16 : H5T_NATIVE_FLOAT;
            const hid_t data =
                H5Dcreate2(plain.id(), "Data", type, space, H5P_DEFAULT, H5P_DEFAULT, H5P_DEFAULT);
            H5Dwrite(data, type, H5S_ALL, H5S_ALL, H5P_DEFAULT,
                     isHalf ? static_cast<const void*>(halves.data()) : texels.data());
            H5Dclose(data);
            H5Sclose(space);
            if (isHalf)
                plain.tag("Data", "half");
        }
        for (const char* name : {"columnsFirst", "columnsFirstPlain"})
            builder.group(name).list("Layout", {"U", "V", "R,G,B"});
        file_.emplace(builder.save(folder_ / "textures.zel"), true, true);
    }

    const container::ZelResourceNode& operator[](const char* name) const
    {
        return *file_->root()->getChild<container::ZelResourceNode>(name);
    }

private:
    test::TemporaryFolder folder_;
    std::optional<container::ZelFile> file_;
};

const container::ZelResourceNode& texture(const char* name)
{
    static const Textures textures;
    return textures[name];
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

void bareRead(benchmark::State& state, const char* name, hid_t type)
{
    const hid_t data = H5Dopen2(texture(name).group(), "Data", H5P_DEFAULT);
    measure(state, [&] {
        const auto values = std::make_unique_for_overwrite<std::byte[]>(kNumValues * H5Tget_size(type));
        H5Dread(data, type, H5S_ALL, H5S_ALL, H5P_DEFAULT, values.get());
    });
    H5Dclose(data);
}

void readTexture(benchmark::State& state, const char* name)
{
    const auto& resource = texture(name);
    measure(state, [&] {
        if (!nodes::readTexture(resource, 0, false))
            state.SkipWithError("the texture can't be read");
    });
}

#define TEXTURE(name, type)                                                                                  \
    BENCHMARK_CAPTURE(bareRead, name, #name, type)->Unit(benchmark::kMillisecond);                           \
    BENCHMARK_CAPTURE(readTexture, name, #name)->Unit(benchmark::kMillisecond)

TEXTURE(float, H5T_NATIVE_FLOAT);
TEXTURE(half, H5T_NATIVE_UINT16);
TEXTURE(columnsFirst, H5T_NATIVE_FLOAT);
TEXTURE(floatPlain, H5T_NATIVE_FLOAT);
TEXTURE(halfPlain, H5T_NATIVE_UINT16);
TEXTURE(columnsFirstPlain, H5T_NATIVE_FLOAT);

} // namespace
