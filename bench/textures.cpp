/*
 * Compares nodes::readTexture with a bare H5Dread, in time and peak memory, over several ways to
 * store one texture of 4096 by 4096 texels. The values from makeTexels go through StoredTexture
 * into a temporary file, laid out as Storage says, and the benchmark function then reads this file
 * repeatedly in one of the two ways. All cases are registered while the constant at the end is
 * initialized, so they are known before the benchmarks run.
 */
#include <cmath>
#include <memory>
#include <optional>

#include <benchmark/benchmark.h>

#include "container/zel_file.h"
#include "nodes/texture_reading.h"
#include "support/peak_memory.h"
#include "support/zel_file_builder.h"

namespace {

using namespace zel;

constexpr uint64_t kSize = 4096;

/// Slopes with some noise, as photographed materials have.
template <class Value>
std::vector<Value> makeTexels(uint64_t channels)
{
    std::vector<Value> texels(kSize * kSize * channels);
    uint32_t noise = 1;
    for (uint64_t i = 0; i < texels.size(); ++i) {
        noise = noise * 1664525 + 1013904223;
        // The sine part stays within 0.1 to 0.9 and the noise adds at most 255 / 4096, about 0.06.
        // One wave takes some 628,000 values, or 51 rows of three channels.
        texels[i] = Value(0.5f + 0.4f * std::sin(i * 1e-5f) + static_cast<float>(noise >> 24) / 4096);
    }
    return texels;
}

/// How the texels lie in the file. Real files hold a texture as one compressed chunk.
struct Storage
{
    uint64_t channels = 3;
    hsize_t rows = kSize, columns = kSize; ///< of a chunk
    bool isPacked = true, isColumnsFirst = false, lacksLastChunk = false;
};

/// Each texture has a file of its own, for as long as it is measured.
class StoredTexture
{
public:
    template <class Value>
    StoredTexture(const Storage& storage, const std::vector<Value>& texels)
    {
        test::ZelFileBuilder builder;
        const auto resource = builder.group("texture", "Data");
        if (storage.isColumnsFirst)
            resource.list("Layout", {"U", "V", "Channels"});
        const hsize_t extents[] = {kSize, kSize, storage.channels},
                      chunk[] = {storage.rows, storage.columns, storage.channels};
        const container::Hdf5Handle creation(H5Pcreate(H5P_DATASET_CREATE)),
            space(H5Screate_simple(3, extents, nullptr));
        H5Pset_chunk(creation, 3, chunk);
        // Filters run in the order in which they are added. Shuffle first brings bytes of equal
        // significance together, which gives deflate longer repetitions; after deflate it would
        // gain nothing.
        if (storage.isPacked) {
            H5Pset_shuffle(creation);
            H5Pset_deflate(creation, 1);
        }
        // Needs chunks with fewer rows than the texture, or nothing would be written. With chunks
        // of 256 by 256, rows 0 to 3839 are written and the last 16 of the 256 chunks are left
        // out; reading them gives the fill value.
        if (storage.lacksLastChunk) {
            const hsize_t start[] = {0, 0, 0}, written[] = {kSize - storage.rows, kSize, storage.channels};
            H5Sselect_hyperslab(space, H5S_SELECT_SET, start, nullptr, written, nullptr);
        }
        const hid_t type = typeOf<Value>();
        const container::Hdf5Handle data(
            H5Dcreate2(resource.id(), "Data", type, space, H5P_DEFAULT, creation, H5P_DEFAULT));
        H5Dwrite(data, type, space, space, H5P_DEFAULT, texels.data());
        if (std::is_same_v<Value, base::half>)
            resource.tag("Data", "half");
        file_.emplace(builder.save(folder_ / "texture.zel"), true, true);
    }

    template <class Value>
    static hid_t typeOf()
    {
        // Halves are stored as integers with the same bits, and the tag says what they are. They
        // have to be tested for first: by size alone they would pass for doubles.
        return std::is_same_v<Value, base::half> ? H5T_NATIVE_UINT16
               : sizeof(Value) == 4              ? H5T_NATIVE_FLOAT
                                                 : H5T_NATIVE_DOUBLE;
    }
    const container::ZelResourceNode& node() const
    {
        return *file_->root()->getChild<container::ZelResourceNode>("texture");
    }

private:
    // Declared first and so destroyed last: the file is closed before its folder goes.
    test::TemporaryFolder folder_;
    std::optional<container::ZelFile> file_;
};

/// Beside a bare H5Dread, which leaves the texels as they are stored: no floats, and no columns turned to
/// rows.
template <class Value>
void readTexture(benchmark::State& state, Storage storage, bool isBare)
{
    // The vector of texels is a temporary, gone before the measurement begins.
    const StoredTexture texture(storage, makeTexels<Value>(storage.channels));
    const uint64_t numValues = kSize * kSize * storage.channels;
    const double peak = test::measurePeakMemory([&] {
        for (auto _ : state) {
            if (!isBare) {
                if (!nodes::readTexture(texture.node(), 0, false))
                    state.SkipWithError("the texture can't be read");
                continue;
            }
            const auto values = std::make_unique_for_overwrite<Value[]>(numValues);
            const container::Hdf5Handle data(H5Dopen2(texture.node().group(), "Data", H5P_DEFAULT));
            H5Dread(data, StoredTexture::typeOf<Value>(), H5S_ALL, H5S_ALL, H5P_DEFAULT, values.get());
        }
    });
    // Relative to floats for each type of value: the buffer of a bare read alone makes 0.5 for
    // halves and 2 for doubles.
    state.counters["peak/floats"] = peak / static_cast<double>(numValues * sizeof(float));
}

template <class Value = float>
void add(const std::string& name, Storage storage)
{
    for (const bool isBare : {true, false})
        benchmark::RegisterBenchmark((name + (isBare ? "/H5Dread" : "/readTexture")).c_str(),
                                     readTexture<Value>, storage, isBare)
            ->Unit(benchmark::kMillisecond);
}

const bool areAdded = [] {
    add("packed", {});
    add("plain", {.isPacked = false});
    add<base::half>("packed halves", {});
    add<base::half>("plain halves", {.isPacked = false});
    add<double>("doubles", {});
    add("columns first", {.isColumnsFirst = true});
    add("columns first, plain", {.isPacked = false, .isColumnsFirst = true});
    add("one channel", {.channels = 1});
    add("columns first, one channel", {.channels = 1, .isColumnsFirst = true});
    add<double>("columns first, doubles", {.isColumnsFirst = true});
    add("packed tiles", {.rows = 256, .columns = 256});
    add("packed tiles, one never written", {.rows = 256, .columns = 256, .lacksLastChunk = true});
    // 4096 / 8 = 512 rows of chunks by 205 columns, the last only 16 texels wide, make 104,960
    // chunks.
    add("100,000 chunks", {.rows = 8, .columns = 20, .isPacked = false});
    return true;
}();

} // namespace
