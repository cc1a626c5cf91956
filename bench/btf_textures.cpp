// The textures of a factorized BTF, beside the bare reads of its compressed matrices.

#include <cmath>

#include <benchmark/benchmark.h>

#include "decode/texture/btf_textures.h"
#include "support/btf.h"
#include "support/opened_file.h"

namespace {

using namespace zel;

constexpr hsize_t kSize = 1024;
constexpr hsize_t kNumDirections = 151;

// Replaces an existing dataset by a chunked and compressed one with the same name. The old link
// has to go first, since HDF5 refuses to create a dataset under a name in use.
void storeCompressed(const test::GroupBuilder& resource, const char* name, const test::TestMatrix& matrix)
{
    H5Ldelete(resource.id(), name, H5P_DEFAULT);
    const hsize_t extents[] = {matrix.numRows, matrix.numColumns()};
    // Chunks hold whole rows. HDF5 rejects a chunk larger than a dataset of fixed size, so each
    // matrix needs at least 16384 rows: U has 151 * 151 = 22801 and fills two chunks, SxV has 1024
    // * 1024 and fills 64.
    const hsize_t chunk[] = {16384, matrix.numColumns()};
    const hid_t space = H5Screate_simple(2, extents, nullptr);
    const hid_t creation = H5Pcreate(H5P_DATASET_CREATE);
    H5Pset_chunk(creation, 2, chunk);
    // Filters run in the order they are added. Shuffling first puts bytes of equal significance
    // next to each other, which gives deflate longer repetitions to find. Both need the chunked
    // layout set above.
    H5Pset_shuffle(creation);
    H5Pset_deflate(creation, 4);
    const hid_t data =
        H5Dcreate2(resource.id(), name, H5T_NATIVE_FLOAT, space, H5P_DEFAULT, creation, H5P_DEFAULT);
    H5Dwrite(data, H5T_NATIVE_FLOAT, H5S_ALL, H5S_ALL, H5P_DEFAULT, matrix.values.data());
    H5Dclose(data);
    H5Pclose(creation);
    H5Sclose(space);
}

/// With 8 bits in each number, which compress about as well as measured ones.
test::TestMatrix makeMatrix(hsize_t numRows, hsize_t numColumns)
{
    test::TestMatrix matrix = test::makeMatrix(numRows, numColumns, 0);
    // For example, 0.3 becomes 77 / 256 = 0.30078125. The low mantissa bits end up zero, and these
    // are what deflate can shrink.
    for (float& value : matrix.values)
        value = std::round(value * 256) / 256;
    return matrix;
}

test::OpenedFile& file()
{
    static test::OpenedFile opened = [] {
        const test::TestDirections directions = test::makeRing(kNumDirections - 1, 1.0f);
        test::TestBtf btf{.views = directions, .lights = directions, .width = kSize, .height = kSize};
        for (const int numComponents : {36, 4, 4})
            btf.factors.push_back({makeMatrix(kNumDirections * kNumDirections, numComponents),
                                   makeMatrix(kSize * kSize, numComponents)});
        test::ZelFileBuilder builder;
        test::MaterialBuilder material(builder);
        addBtf(material, btf);
        // addBtf() has to run first, since it creates the datasets replaced here, and the
        // replacing has to be done before the file is opened.
        for (size_t i = 0; i < btf.factors.size(); ++i) {
            const auto resource = material.group().group("@Resources/Factors" + std::to_string(i));
            storeCompressed(resource, "MatrixU", btf.factors[i].u);
            storeCompressed(resource, "MatrixSxV", btf.factors[i].sxv);
        }
        return test::OpenedFile(builder);
    }();
    return opened;
}

void readBare(benchmark::State& state)
{
    // Fetched ahead of the loop, so that building and compressing the file isn't timed.
    // loadTextures() does the same.
    test::OpenedFile& opened = file();
    for (auto _ : state)
        for (const char* factors : {"Factors0", "Factors1", "Factors2"})
            for (const char* matrix : {"MatrixU", "MatrixSxV"}) {
                const auto& node = opened.get("@Materials/Fabric/@Resources/" + std::string(factors));
                const uint64_t count = node.getDatasetNumElements(matrix);
                // Left uninitialized, because H5Dread overwrites the whole array and clearing it
                // first would add to the time.
                const auto values = std::make_unique_for_overwrite<float[]>(count);
                // Opened and closed in each round: the cache of decompressed chunks belongs to the
                // open dataset, so the next round has to decompress again.
                const hid_t data = H5Dopen2(node.group(), matrix, H5P_DEFAULT);
                H5Dread(data, H5T_NATIVE_FLOAT, H5S_ALL, H5S_ALL, H5P_DEFAULT, values.get());
                H5Dclose(data);
            }
}
BENCHMARK(readBare)->Unit(benchmark::kMillisecond)->UseRealTime();

// Starts with a new DfmfTextures in each round, so nothing loaded earlier can be reused.
// Destroying it is part of the measured time.
void loadTextures(benchmark::State& state)
{
    auto& node = file().representation();
    const decode::TextureTarget target{color::defaultSrgbColorSpec(), base::TextureOrigin::TopLeft};
    for (auto _ : state) {
        decode::DfmfTextures textures(nodes::RepresentationClass::FactorizedBtf);
        if (!textures.loadFromNode(node, target, nullptr))
            state.SkipWithError("the material doesn't load");
    }
}
// Wall-clock time, as for readBare, so that the two can be compared even if work moves to other
// threads.
BENCHMARK(loadTextures)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace
