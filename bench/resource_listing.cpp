/*
 * Measures how long it takes to find each resource of a material through its chunk lookup, beside
 * a plain HDF5 loop that only opens the same groups. Both benchmarks get their file from `fileOf`,
 * which writes one per number of chunks and keeps it for the whole run, so they read identical
 * data. Opening and closing the library's file object stays outside the measured time, while the
 * bare loop includes its `H5Fopen` and `H5Fclose`.
 */
#include <map>
#include <memory>

#include <benchmark/benchmark.h>

#include "container/zel_file.h"
#include "nodes/resource_listing.h"
#include "nodes/resource_operators.h"
#include "support/zel_file_builder.h"

namespace {

using namespace zel;

constexpr int32_t kNumChannels = 4;

/// A bidirectional texture function of that many chunks.
class ChunkedFile
{
public:
    explicit ChunkedFile(int32_t numChunks)
    {
        const test::ZelFileBuilder builder;
        const auto material = builder.group("@Materials", "Collection<Material>").group("M", "Material");
        const auto resources = material.group("@Resources", "ResourceCollection");
        std::vector<int32_t> channels, chunks;
        std::vector<std::string> locations;
        for (int32_t i = 0; i < numChunks; ++i) {
            // Channels vary fastest, so each pair of channel and chunk occurs once: chunk 5 gets
            // channel 5 % 4 = 1 and chunk number 5 / 4 = 1.
            channels.push_back(i % kNumChannels);
            chunks.push_back(i / kNumChannels);
            locations.push_back("Chunk" + std::to_string(i));
            resources.group(locations.back(), "PcaCompressedData");
        }
        material.group("@Representations", "Enumeration<Representation>")
            .group("0", "Dfmf")
            .group("@Resources", "Collection<ResourceOperator>")
            .group("Chunks", "ChunkLookupOperator")
            .table("ChannelChunkPairs", {{"Channel", channels}, {"Chunk", chunks}})
            .list("ResourceLocations", locations);
        path = builder.save(folder_ / "chunks.zel");
    }

    std::filesystem::path path;

private:
    test::TemporaryFolder folder_;
};

const std::filesystem::path& fileOf(int32_t numChunks)
{
    // The map owns the files until the program ends, so a returned path stays valid and later
    // benchmarks of the same size don't write the file again.
    static std::map<int32_t, std::unique_ptr<ChunkedFile>> files;
    auto& file = files[numChunks];
    if (!file)
        file = std::make_unique<ChunkedFile>(numChunks);
    return file->path;
}

// The builder's "@" prefix is written out here, since these paths go to HDF5 and to the node
// lookup as they stand.
constexpr char kMaterial[] = "org.zelmd.Materials/M";
constexpr char kRepresentation[] = "org.zelmd.Materials/M/org.zelmd.Representations/0";

/// What the library can't do without: opening the group of each resource.
void bareOpens(benchmark::State& state)
{
    const auto& path = fileOf(state.range(0));
    for (auto _ : state) {
        const hid_t file = H5Fopen(path.c_str(), H5F_ACC_RDONLY, H5P_DEFAULT);
        const hid_t resources =
            H5Gopen2(file, (std::string(kMaterial) + "/org.zelmd.Resources").c_str(), H5P_DEFAULT);
        for (int64_t i = 0; i < state.range(0); ++i)
            H5Oclose(H5Oopen(resources, ("Chunk" + std::to_string(i)).c_str(), H5P_DEFAULT));
        H5Gclose(resources);
        H5Fclose(file);
    }
}

/// Asks for each resource by its number and for the way to it, and goes that way. A file that is opened on
/// demand makes its nodes meanwhile.
void list(benchmark::State& state, bool onDemand)
{
    const size_t numChunks = state.range(0);
    const auto& path = fileOf(state.range(0));
    for (auto _ : state) {
        // With `onDemand` false the nodes are made in this pause, so only the lookups are measured
        // then.
        state.PauseTiming();
        std::optional<container::ZelFile> file(std::in_place, path, true, onDemand);
        state.ResumeTiming();
        const container::ZelBaseNode& representation = *file->root()->resolveRelativePath(kRepresentation);
        for (size_t i = 0; i < numChunks; ++i) {
            // Both lookups are requested anew for each chunk, so whatever work they repeat per
            // call shows as time that grows faster than the number of chunks.
            const auto* resource = nodes::resolveResourceLookup(representation).at(i);
            const auto& [lookup, selector] = nodes::buildResourceLookupMap(representation).at(resource)[0];
            if (nodes::findByText(*lookup, selector) != resource)
                state.SkipWithError("a selector leads elsewhere");
        }
        // `representation` refers into the file, so the file may go only after the last lookup.
        state.PauseTiming();
        file.reset();
        state.ResumeTiming();
    }
}

BENCHMARK(bareOpens)->Arg(2'000)->Arg(20'000)->Arg(40'000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(list, onDemand, true)->Arg(2'000)->Arg(20'000)->Arg(40'000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(list, openedWhole, false)
    ->Arg(2'000)
    ->Arg(20'000)
    ->Arg(40'000)
    ->Unit(benchmark::kMillisecond);

} // namespace
