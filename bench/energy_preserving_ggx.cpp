// Five maps of one size on their way between GGX and energy preservation, beside a copy of those that change.

#include <benchmark/benchmark.h>

#include "convert/energy_preserving_ggx.h"
#include "ggx_maps.h"
#include "items/item_reading.h"
#include "support/opened_file.h"
#include "support/peak_memory.h"
#include "support/stored_representations.h"

namespace {

using namespace zel;
using items::ZelRepresentationItem;
using Texture = base::Texture<float>;
using Item = std::unique_ptr<ZelRepresentationItem>;

// Reads a small stored material for its structure, then exchanges its maps for large ones. The
// first child has to be the diffuse part and the second the specular one.
Item makeGgx()
{
    test::ZelFileBuilder builder;
    test::addSvbrdf(builder, "it");
    test::OpenedFile file(builder);
    Item item = items::readRepresentationItem(file.get<container::ZelRepresentationNode>("it"));
    ZelRepresentationItem& diffuse = *item->children()[0];
    ZelRepresentationItem& specular = *item->children()[1];
    setGgxMaps(diffuse, specular);
    return item;
}

// The starting point of the way back: a GGX material, converted in place before any timing.
Item makeEnergyPreserving()
{
    Item item = makeGgx();
    convert::convertGgxToEpGgx(*item, nullptr);
    return item;
}

// Two maps of three channels and one of a single channel are copied, 7 of the 11 values that a
// material has per texel.
void copyChangingMaps(benchmark::State& state)
{
    const Texture colors(kMapSize, kMapSize, 1, 3);
    const Texture values(kMapSize, kMapSize, 1, 1);
    for (auto _ : state) {
        const Texture copies[] = {colors, colors, values};
        benchmark::DoNotOptimize(copies[2].data());
    }
}
BENCHMARK(copyChangingMaps)->Unit(benchmark::kMillisecond);

template <class Convert>
void measure(benchmark::State& state, const Item& item, Convert convert)
{
    // The peak spans all iterations. If it is half of what the five maps take, the counter below
    // shows 1.5.
    const double peak = test::measurePeakMemory([&] {
        for (auto _ : state) {
            // A conversion changes its item in place, so each iteration converts a fresh copy and
            // leaves the original as it was for the next.
            ZelRepresentationItem copy(*item, items::ResourceCopies::Shared);
            if (!convert(copy))
                state.SkipWithError("the material can't be converted");
        }
    });
    // With the material itself.
    state.counters["peak/data"] = 1 + peak / (kNumMapValues * sizeof(float));
}

// The material is made as an argument, before measure starts, so neither the time nor the peak
// includes it.
void toEnergyPreservation(benchmark::State& state)
{
    measure(state, makeGgx(),
            [](ZelRepresentationItem& item) { return convert::convertGgxToEpGgx(item, nullptr); });
}
BENCHMARK(toEnergyPreservation)->Unit(benchmark::kMillisecond);

void toGgx(benchmark::State& state)
{
    measure(state, makeEnergyPreserving(),
            [](ZelRepresentationItem& item) { return convert::convertEpGgxToGgx(item, nullptr); });
}
BENCHMARK(toGgx)->Unit(benchmark::kMillisecond);

} // namespace
