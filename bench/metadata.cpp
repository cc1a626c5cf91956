// Walking the properties and documents of a material by index, as hosts do, beside bare HDF5 that reads them
// by name. Ten times as many are to cost ten times as much.

#include <string>

#include <benchmark/benchmark.h>

#include <zel/decoding/file.h>
#include <zel/decoding/metadata.h>

#include "support/zel_file_builder.h"

namespace {

using namespace zel::decoding::v1_9;

// Writes one document with as many properties and as many subdocuments as the benchmark's argument
// says. The library calls SetUp ahead of each run and outside the timing, so the file is complete
// and saved before a loop opens it.
class Documents : public benchmark::Fixture
{
public:
    void SetUp(benchmark::State& state) override
    {
        const zel::test::ZelFileBuilder builder;
        const auto document = builder.group("@Materials", "Collection<Material>")
                                  .group("M", "Material")
                                  .group("@MetaData", "Collection<MetaData>")
                                  .group("document", "MetaData");
        for (int64_t i = 0; i < state.range(0); ++i) {
            document.set("property " + std::to_string(i), 1.0f);
            document.group(std::to_string(i), "MetaData");
        }
        path_ = builder.save(folder_ / "documents.zel").string();
    }

protected:
    zel::test::TemporaryFolder folder_;
    std::string path_;
};

BENCHMARK_DEFINE_F(Documents, bareHdf5ByName)(benchmark::State& state)
{
    for (auto _ : state) {
        // Opened and closed within the pass, as in interfaceByIndex, so both times include the
        // opening and nothing read stays in an open file for the next pass.
        const hid_t file = H5Fopen(path_.c_str(), H5F_ACC_RDONLY, H5P_DEFAULT);
        // The builder's "@" stands for "org.zelmd." in the file, and plain HDF5 has to spell it
        // out.
        const hid_t document =
            H5Gopen2(file, "org.zelmd.Materials/M/org.zelmd.MetaData/document", H5P_DEFAULT);
        float value = 0;
        for (int64_t i = 0; i < state.range(0); ++i) {
            const hid_t property = H5Dopen2(document, ("property " + std::to_string(i)).c_str(), H5P_DEFAULT);
            if (H5Dread(property, H5T_NATIVE_FLOAT, H5S_ALL, H5S_ALL, H5P_DEFAULT, &value) < 0)
                state.SkipWithError("a property can't be read");
            H5Dclose(property);
            // Subdocuments are only opened, not read, to match the handles fetched in the other
            // benchmark.
            H5Gclose(H5Gopen2(document, std::to_string(i).c_str(), H5P_DEFAULT));
        }
        H5Gclose(document);
        H5Fclose(file);
    }
}
BENCHMARK_REGISTER_F(Documents, bareHdf5ByName)->Arg(1'000)->Arg(10'000)->Unit(benchmark::kMillisecond);

BENCHMARK_DEFINE_F(Documents, interfaceByIndex)(benchmark::State& state)
{
    for (auto _ : state) {
        ZelFileHandle* file = zelOpenFile(path_.c_str(), true, true);
        ZelMetadataDocumentHandle* document = zelGetMetadataDocument(file, "M", 0);
        float value = 0;
        // The count is asked for again at each step. If that or the access by index walked the
        // whole list, 10,000 entries would take a hundred times as long as 1,000, not ten.
        for (int i = 0; i < zelGetNumberOfMetadataProperties(document); ++i)
            if (!zelGetMetadataPropertyValue(document, i, PROPERTY_FLOAT, &value, sizeof value))
                state.SkipWithError("a property can't be read");
        for (int i = 0; i < zelGetNumberOfMetadataSubDocuments(document); ++i)
            benchmark::DoNotOptimize(zelGetMetadataDataSubDocument(document, i));
        zelCloseFile(&file);
    }
}
BENCHMARK_REGISTER_F(Documents, interfaceByIndex)->Arg(1'000)->Arg(10'000)->Unit(benchmark::kMillisecond);

} // namespace
