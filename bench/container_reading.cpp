/*
 * Times reads of single values, a short array and large textures, stored as floats and as halves.
 * One shared File, built on first use, holds the datasets, and the benchmarks come in pairs that
 * differ only in how they read. Buffers are allocated before the loops, so the times cover
 * opening, reading, converting and closing. A failed read is reported as an error, since it would
 * otherwise pass for a fast one.
 */
#include <benchmark/benchmark.h>

#include <cmath>

#include "container/group_values.h"
#include "container/hdf5_file.h"
#include "support/zel_file_builder.h"

// Reading a dataset through GroupValues beside a bare H5Dread into the same memory. Both open and close the
// dataset.

namespace {

using namespace zel::container;
using zel::base::half;

// The product of the extents 1024, 1024 and 4 given in File. As floats the texture takes 16 MiB,
// as halves 8 MiB.
constexpr size_t kTextureSize = 1024 * 1024 * 4;

/// A smooth texture with some noise, since compression decides how long reading takes.
template <class T>
std::vector<T> makeTexture(size_t count)
{
    std::vector<T> texture(count);
    uint32_t noise = 1;
    for (size_t i = 0; i < count; ++i) {
        // Unsigned overflow wraps, which this generator relies on. Only the top 8 bits are used,
        // because the low bits of such a generator repeat after few steps.
        noise = noise * 1664525u + 1013904223u;
        // The sine stays between 0.1 and 0.9 and the noise adds at most 255 * 0.0001 = 0.0255, so
        // values stay below 1.
        texture[i] = static_cast<T>(0.5f + 0.4f * std::sin(i * 1e-4f) + (noise >> 24) * 1e-4f);
    }
    return texture;
}

// Members are destroyed in reverse order: values and the open file go before the folder that the
// file lies in. Moving folder further down would break that.
struct File
{
    File()
    {
        built.set("scalar", 1.5f)
            .set("small", makeTexture<float>(1000))
            .set("float", makeTexture<float>(kTextureSize), {1024, 1024, 4})
            .set("half", makeTexture<half>(kTextureSize), {1024, 1024, 4});
        // A thousand scalars named "0" to "999", for the two benchmarks that read each of them
        // once a round.
        for (int i = 0; i < 1000; ++i)
            built.set(std::to_string(i), 1.5f);
        // Saved only now that all datasets are in place. The values are then read from the file on
        // disk and not from the builder.
        opened = openHdf5File(built.save(folder / "bench.zel"), true);
        values = GroupValues(Hdf5Handle(H5Gopen2(opened, "/", H5P_DEFAULT)), settings);
    }

    zel::test::TemporaryFolder folder;
    zel::test::ZelFileBuilder built;
    FileSettings settings{true, "on disk"};
    Hdf5Handle opened;
    GroupValues values;
};

const File& file()
{
    static const File file;
    return file;
}

// The type is that of the values in memory. The buffer is sized in floats, so it also has room for
// count values of 16 bits. H5S_ALL reads the whole dataset, so count must not be less than its
// size.
void bareRead(benchmark::State& state, const char* name, hid_t type, size_t count)
{
    std::vector<float> memory(count);
    for (auto _ : state) {
        const hid_t dataset = H5Dopen2(file().values.group(), name, H5P_DEFAULT);
        if (H5Dread(dataset, type, H5S_ALL, H5S_ALL, H5P_DEFAULT, memory.data()) < 0)
            state.SkipWithError("unreadable");
        H5Dclose(dataset);
    }
}

// Always delivers floats, so for a dataset of halves the time includes their conversion.
void readFloats(benchmark::State& state, const char* name, size_t count)
{
    std::vector<float> memory(count);
    for (auto _ : state)
        if (!file().values.readFloatDataset(name, memory.data(), memory.size()))
            state.SkipWithError("unreadable");
}

/// A thousand numbers one after the other, since reading one again and again is faster.
void bareReadOfEach(benchmark::State& state)
{
    float value = 0;
    for (auto _ : state)
        for (int i = 0; i < 1000; ++i) {
            // Making the name from the number costs the same here as in readEach(), so it doesn't
            // distort the comparison.
            const hid_t dataset = H5Dopen2(file().values.group(), std::to_string(i).c_str(), H5P_DEFAULT);
            if (H5Dread(dataset, H5T_NATIVE_FLOAT, H5S_ALL, H5S_ALL, H5P_DEFAULT, &value) < 0)
                state.SkipWithError("unreadable");
            H5Dclose(dataset);
        }
}
BENCHMARK(bareReadOfEach)->Unit(benchmark::kMillisecond);

void readEach(benchmark::State& state)
{
    float value = 0;
    for (auto _ : state)
        for (int i = 0; i < 1000; ++i)
            if (!file().values.readFloatDataset(std::to_string(i), &value, 1))
                state.SkipWithError("unreadable");
}
BENCHMARK(readEach)->Unit(benchmark::kMillisecond);

// With a single value, nearly all the time goes into opening and closing the dataset, so this pair
// shows the overhead of a call.
BENCHMARK_CAPTURE(bareRead, scalar, "scalar", H5T_NATIVE_FLOAT, 1);
BENCHMARK_CAPTURE(readFloats, scalar, "scalar", 1);
BENCHMARK_CAPTURE(bareRead, small, "small", H5T_NATIVE_FLOAT, 1000);
BENCHMARK_CAPTURE(readFloats, small, "small", 1000);
BENCHMARK_CAPTURE(bareRead, float_texture, "float", H5T_NATIVE_FLOAT, kTextureSize)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(readFloats, float_texture, "float", kTextureSize)->Unit(benchmark::kMillisecond);
// The bare read takes the halves as 16-bit numbers without converting them. The difference to its
// partner below therefore contains the conversion to float and the writing of twice as many bytes.
BENCHMARK_CAPTURE(bareRead, half_texture, "half", H5T_NATIVE_UINT16, kTextureSize)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(readFloats, half_texture_as_floats, "half", kTextureSize)->Unit(benchmark::kMillisecond);

} // namespace
