// A material with large maps going into its file, beside HDF5's own writes of the same texels.

#include <benchmark/benchmark.h>

#include "container/zel_file.h"
#include "items/material_item.h"
#include "items/storing/item_storing.h"
#include "support/material_builder.h"
#include "support/opened_file.h"

namespace zel::items {
namespace {

using P = RepresentationParameter;

// A map of three float channels takes 4096 * 4096 * 12 bytes, or 192 MiB, and the five maps
// together 960 MiB.
constexpr uint64_t kSize = 4096;
// One dataset for each map that `Material::change` sets, so both sides write the same amount.
constexpr const char* kMaps[] = {"Color", "Normal", "SpecularColor", "SpecularNormal", "Lobes"};

/// Slopes with some noise, as photographed materials have.
std::shared_ptr<const MipChain> photograph()
{
    // Made once and then shared as const, so callers that need a chain of their own have to copy
    // it.
    static const auto levels = [] {
        auto made = std::make_shared<MipChain>();
        base::Texture<float>& texture = made->emplace_back(kSize, kSize, 1, 3);
        uint32_t noise = 1;
        for (uint64_t i = 0; i < texture.numValues(); ++i) {
            noise = noise * 1664525 + 1013904223;
            // A ramp that repeats every 10000 values, plus noise of at most 255 / 4096, about
            // 0.06. The noise keeps the deflate filter from finding plain repetitions. The first
            // value is 0 + 60 / 4096, about 0.015.
            texture.data()[i] =
                static_cast<float>(i % 10000) / 10000 + static_cast<float>(noise >> 24) / 4096;
        }
        return made;
    }();
    return levels;
}

/// A file with an SVBRDF, and its item with five maps.
class Material
{
public:
    // The item is made from a node of the open file, so the file has to come first. The maps are
    // set at once, which gives the first store something to write.
    Material()
    {
        test::ZelFileBuilder builder;
        test::MaterialBuilder(builder).addSvbrdf();
        file_.emplace(builder.save(folder_ / "file.zel"), false, true);
        item_.emplace(&test::representationOf(*file_));
        change();
    }

    /// Gives each map texels that the file hasn't seen.
    void change()
    {
        // The diffuse model comes first and the specular one second, and the parameters set below
        // rely on that order.
        const auto& models = item_->representations()[0]->children();
        const auto set = [](ZelRepresentationItem& model, P parameter) {
            auto resource = std::make_shared<Resource>();
            resource->isTexture = true;
            resource->textureOrigin = base::TextureOrigin::TopLeft;
            // The values are the same each time. What makes the map new is the new chain object.
            resource->planes.push_back({std::make_shared<MipChain>(*photograph()), {}, {}});
            model.setKeyedResource(parameter, std::move(resource));
        };
        set(*models[0], P::DiffuseColor);
        set(*models[0], P::DiffuseNormal);
        set(*models[1], P::SpecularColor);
        set(*models[1], P::SpecularNormal);
        set(*models[1], P::SpecularLobes);
    }

    bool store()
    {
        ResourceLookupMap map;
        return items::store(*item_, *file_, "Fabric", false, map);
    }

private:
    // Declared first and so destroyed last, after the item and the file that lies in this folder.
    test::TemporaryFolder folder_;
    std::optional<container::ZelFile> file_;
    std::optional<ZelMaterialItem> item_;
};

/// HDF5's own writes with the same filters. A store deflates the maps itself, in half the time.
void writeWithHdf5(benchmark::State& state)
{
    const test::TemporaryFolder folder;
    const container::FileSettings settings(false, folder / "file.h5");
    const hsize_t extents[] = {kSize, kSize, 3};
    // A copy, so that the chunk size set below doesn't alter the list that `settings` holds.
    const container::Hdf5Handle creation(H5Pcopy(settings.datasetCreation));
    // The whole map is a single chunk, so the filters run once per dataset over all its 192 MiB.
    H5Pset_chunk(creation, 3, extents);
    H5Pset_fill_time(creation, H5D_FILL_TIME_ALLOC);
    const container::Hdf5Handle space(H5Screate_simple(3, extents, nullptr));
    for (auto _ : state) {
        // Truncates, so each iteration starts with an empty file. The handles are local to the
        // iteration, which puts closing the file into the measured time.
        const container::Hdf5Handle file(
            H5Fcreate((folder / "file.h5").c_str(), H5F_ACC_TRUNC, H5P_DEFAULT, H5P_DEFAULT));
        for (const char* map : kMaps) {
            const container::Hdf5Handle dataset(
                H5Dcreate2(file, map, H5T_NATIVE_FLOAT, space, H5P_DEFAULT, creation, H5P_DEFAULT));
            H5Dwrite(dataset, H5T_NATIVE_FLOAT, H5S_ALL, H5S_ALL, H5P_DEFAULT, photograph()->front().data());
        }
    }
}
BENCHMARK(writeWithHdf5)->Unit(benchmark::kMillisecond)->Iterations(1);

void storeChangedMaps(benchmark::State& state)
{
    Material material;
    for (auto _ : state) {
        if (!material.store())
            state.SkipWithError("not stored");
        // Copying five maps would otherwise count as storing.
        state.PauseTiming();
        material.change();
        state.ResumeTiming();
    }
}
BENCHMARK(storeChangedMaps)->Unit(benchmark::kMillisecond)->Iterations(1);

void storeUnchanged(benchmark::State& state)
{
    Material material;
    // This store, outside the measured time, writes the maps. Those in the loop find nothing
    // changed, and one failure among them leaves `isStored` false.
    bool isStored = material.store();
    for (auto _ : state)
        isStored &= material.store();
    if (!isStored)
        state.SkipWithError("not stored");
}
BENCHMARK(storeUnchanged)->Unit(benchmark::kMillisecond)->Iterations(10);

} // namespace
} // namespace zel::items
