// Opening a file with 10,000 groups beside a bare walk that opens each of them and reads its type, children
// by position, and an image in memory beside one copy of it.

#include <cstdlib>
#include <cstring>
#include <optional>

#include <benchmark/benchmark.h>

#include "container/zel_file.h"
#include "support/temporary_folder.h"
#include "support/zel_file_builder.h"

namespace zel::container {
namespace {

// Both layouts have this many groups below the one that holds the materials, so a complete walk
// counts 10,001.
constexpr int kGroups = 10'000;

/// That many groups: materials alone, or materials of ten groups each, with a few values in all but the
/// first.
const std::filesystem::path& fileOfGroups(bool nested)
{
    static const test::TemporaryFolder folder;
    const auto build = [](bool nested) {
        const test::ZelFileBuilder builder;
        const test::GroupBuilder materials = builder.group("@Materials", "Collection<Material>");
        // Nested, the step of ten gives 1,000 materials, and each gets nine groups below it: 1,000
        // * (1 + 9) = 10,000. Counting k from 1 leaves the first place to the material itself.
        for (int i = 0; i < kGroups; i += nested ? 10 : 1) {
            const test::GroupBuilder material = materials.group(std::to_string(i), "Material");
            for (int k = 1; nested && k < 10; ++k)
                material.group(std::to_string(k), "Data").set("WidthMM", 50.0f).set("Type", "Color");
        }
        return builder.save(folder / (nested ? "nested.zel" : "flat.zel"));
    };
    // The first call builds both files, whichever it asks for, and later calls only choose between
    // the paths.
    static const std::filesystem::path flat = build(false), deep = build(true);
    return nested ? deep : flat;
}

// Called by H5Literate for each link, and calls itself for the links of each group. Returning 0
// continues the iteration; anything else ends it and is passed up through all levels.
herr_t openAndReadType(hid_t parent, const char* name, const H5L_info_t*, void* numGroups)
{
    H5O_info_t info;
    H5Oget_info_by_name2(parent, name, &info, H5O_INFO_BASIC, H5P_DEFAULT);
    // Only groups are opened and counted, so other objects, such as datasets, end here.
    if (info.type != H5O_TYPE_GROUP)
        return 0;
    const hid_t group = H5Gopen2(parent, name, H5P_DEFAULT);
    const hid_t attribute = H5Aopen(group, "zel.type", H5P_DEFAULT);
    // The attribute is read in its own type, a string of variable length. HDF5 allocates the text
    // for it, hence H5free_memory and not free.
    const hid_t type = H5Aget_type(attribute);
    char* text = nullptr;
    H5Aread(attribute, type, &text);
    H5free_memory(text);
    H5Tclose(type);
    H5Aclose(attribute);
    ++*static_cast<int*>(numGroups);
    const herr_t status = H5Literate(group, H5_INDEX_NAME, H5_ITER_INC, nullptr, openAndReadType, numGroups);
    // Closed only after the walk below it. A group left open would keep the file open beyond
    // H5Fclose.
    H5Gclose(group);
    return status;
}

void walkBareGroups(benchmark::State& state)
{
    // Fetched before the loop, so that building the files isn't timed.
    const std::string path = fileOfGroups(state.range(0)).string();
    for (auto _ : state) {
        int numGroups = 0;
        const hid_t file = H5Fopen(path.c_str(), H5F_ACC_RDONLY, H5P_DEFAULT);
        H5Literate(file, H5_INDEX_NAME, H5_ITER_INC, nullptr, openAndReadType, &numGroups);
        H5Fclose(file);
        // One more than kGroups, for the group that holds the materials. A walk that broke off
        // early would look fast, so it is reported as an error.
        if (numGroups != kGroups + 1)
            state.SkipWithError("groups are missing");
    }
}
BENCHMARK(walkBareGroups)->ArgName("nested")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

// The file is a temporary, so its closing is timed along with its opening, as in walkBareGroups().
void openWholeFile(benchmark::State& state)
{
    for (auto _ : state)
        if (!ZelFile(fileOfGroups(state.range(0)), true, false).isUsable())
            state.SkipWithError("the file doesn't open");
}
BENCHMARK(openWholeFile)->ArgName("nested")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

// Differs from openWholeFile() only in the last argument, which leaves groups unread until
// somebody asks for them.
void openOnDemand(benchmark::State& state)
{
    for (auto _ : state)
        if (!ZelFile(fileOfGroups(state.range(0)), true, true).isUsable())
            state.SkipWithError("the file doesn't open");
}
BENCHMARK(openOnDemand)->ArgName("nested")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

/// All children by position, each file opened anew, so that nothing is known yet.
void childrenByPosition(benchmark::State& state)
{
    const test::ZelFileBuilder builder;
    const test::GroupBuilder list = builder.group("list");
    for (int64_t i = 0; i < state.range(0); ++i)
        list.group(std::to_string(i), "Material");
    // Declared before the file that is opened from it, so it is destroyed after it.
    const std::string image = builder.image();
    std::optional<ZelFile> file;
    for (auto _ : state) {
        state.PauseTiming();
        // Also destroys the file of the round before, while the timer stands still. The reference
        // to the list belongs to the new file and ends with it.
        file.emplace(image.data(), image.size(), state.range(1));
        const ZelBaseNode& list = *file->root()->getChild("list");
        state.ResumeTiming();
        // If each look-up searched from the start, ten times the children would take about a
        // hundred times as long. The two sizes make that visible.
        for (size_t i = 0; i < list.getNumChildren(); ++i)
            benchmark::DoNotOptimize(list.getChildByIndex(i));
    }
}
BENCHMARK(childrenByPosition)
    ->ArgNames({"children", "onDemand"})
    ->ArgsProduct({{1'000, 10'000}, {0, 1}})
    ->Iterations(50) // opening takes much longer than what is measured
    ->Unit(benchmark::kMillisecond);

// 256 MiB, so large that copying the bytes outweighs the fixed cost of opening.
constexpr size_t kImageSize = 256 << 20;

const std::string& largeImage()
{
    static const std::string image = [] {
        const test::ZelFileBuilder builder;
        builder.group("x").set("Data", std::vector<uint8_t>(1));
        const hsize_t size = kImageSize;
        const hid_t space = H5Screate_simple(1, &size, nullptr);
        // The data is really written, because HDF5 by default allocates space for such a dataset
        // only at the first write, and the image would stay small.
        const std::vector<uint8_t> data(size, 1);
        const hid_t dataset =
            H5Dcreate2(builder.id(), "Large", H5T_NATIVE_UINT8, space, H5P_DEFAULT, H5P_DEFAULT, H5P_DEFAULT);
        H5Dwrite(dataset, H5T_NATIVE_UINT8, H5S_ALL, H5S_ALL, H5P_DEFAULT, data.data());
        H5Dclose(dataset);
        H5Sclose(space);
        return builder.image();
    }();
    return image;
}

// Allocates in each round, so the cost of touching fresh memory is included, as it would be for a
// copy made while opening.
void copyLargeImage(benchmark::State& state)
{
    const std::string& image = largeImage();
    for (auto _ : state) {
        void* copy = std::malloc(image.size());
        std::memcpy(copy, image.data(), image.size());
        // Lets the pointer escape before it is freed. Otherwise the compiler could remove the
        // copy, since nobody reads it.
        benchmark::DoNotOptimize(copy);
        std::free(copy);
    }
}
BENCHMARK(copyLargeImage)->Unit(benchmark::kMillisecond);

// Compare with copyLargeImage(): if opening made a second copy of the image, it would take at
// least about twice as long.
void openLargeImage(benchmark::State& state)
{
    const std::string& image = largeImage();
    for (auto _ : state)
        if (!ZelFile(image.data(), image.size(), true).isUsable())
            state.SkipWithError("the image doesn't open");
}
BENCHMARK(openLargeImage)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace zel::container
