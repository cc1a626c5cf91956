// uses: convert
// Five maps of one size on their way between GGX and energy preservation, beside a copy of those that change.

#include <benchmark/benchmark.h>

#include "convert/energy_preserving_ggx.h"
#include "items/item_reading.h"
#include "items/parameter_resources.h"
#include "support/opened_file.h"
#include "support/peak_memory.h"
#include "support/stored_representations.h"

namespace {

using namespace zel;
using items::RepresentationParameter;
using items::ZelRepresentationItem;
using Texture = base::Texture<float>;
using Item = std::unique_ptr<ZelRepresentationItem>;

constexpr uint64_t kSize = 2048;
constexpr uint64_t kNumValues = kSize * kSize * 11;

/// From 0.05 up to the limit.
items::ResourcePointer makeNoise(uint64_t numChannels, float limit, base::TextureChannel channel)
{
    Texture texture(kSize, kSize, 1, numChannels);
    uint32_t state = 1;
    for (float* value = texture.data(); value != texture.dataEnd(); ++value) {
        state = state * 1664525 + 1013904223;
        *value = 0.05f + (limit - 0.05f) * static_cast<float>(state >> 8) * 0x1p-24f;
    }
    auto resource = items::makeConstantResource({}, channel);
    storeTextureInResource(*resource, std::move(texture), {100, 100}, base::TextureOrigin::TopLeft, false);
    if (channel == base::TextureChannel::Color)
        resource->setColorSpec(color::defaultSrgbColorSpec());
    return resource;
}

Item makeGgx()
{
    test::ZelFileBuilder builder;
    test::addSvbrdf(builder, "it");
    test::OpenedFile file(builder);
    Item item = items::readRepresentationItem(file.get<container::ZelRepresentationNode>("it"));
    ZelRepresentationItem& diffuse = *item->children()[0];
    ZelRepresentationItem& specular = *item->children()[1];
    using Channel = base::TextureChannel;
    diffuse.setKeyedResource(RepresentationParameter::DiffuseColor, makeNoise(3, 0.4f, Channel::Color));
    diffuse.setKeyedResource(RepresentationParameter::DiffuseNormal, makeNoise(3, 1, Channel::Normal));
    specular.setKeyedResource(RepresentationParameter::SpecularColor, makeNoise(3, 0.5f, Channel::Color));
    specular.setKeyedResource(RepresentationParameter::SpecularLobes, makeNoise(1, 0.6f, Channel::Lobe));
    specular.setKeyedResource(RepresentationParameter::SpecularFresnel, makeNoise(1, 0.1f, Channel::Fresnel));
    return item;
}

Item makeEnergyPreserving()
{
    Item item = makeGgx();
    convert::convertGgxToEpGgx(*item, nullptr);
    return item;
}

void copyChangingMaps(benchmark::State& state)
{
    const Texture colors(kSize, kSize, 1, 3);
    const Texture values(kSize, kSize, 1, 1);
    for (auto _ : state) {
        const Texture copies[] = {colors, colors, values};
        benchmark::DoNotOptimize(copies[2].data());
    }
}
BENCHMARK(copyChangingMaps)->Unit(benchmark::kMillisecond);

template <class Convert>
void measure(benchmark::State& state, const Item& item, Convert convert)
{
    const double peak = test::measurePeakMemory([&] {
        for (auto _ : state) {
            ZelRepresentationItem copy(*item, items::ResourceCopies::Shared);
            if (!convert(copy))
                state.SkipWithError("the material can't be converted");
        }
    });
    // With the material itself.
    state.counters["peak/data"] = 1 + peak / (kNumValues * sizeof(float));
}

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
