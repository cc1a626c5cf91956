// Simulating the instrument to whose readings car paint is fitted, beside the bare evaluations that it needs.

#include <random>

#include <benchmark/benchmark.h>

#include "decode/cpu/cpa2_cpu.h"
#include "measurement/rusinkiewicz_device.h"
#include "measurement/simulation.h"
#include "support/car_paint.h"
#include "support/opened_file.h"

namespace {

using namespace zel;
using namespace zel::measurement;

// Shared by both benchmarks, so that the bare loop takes as many positions per geometry as the
// simulation is given.
constexpr size_t kNumSamples = 100;
// Made before `main` runs, so neither benchmark measures the making of the geometries.
const auto kDevice = std::make_shared<DeviceDescription>(makeRusinkiewiczDeviceDescription({200, 10, 1}, 75));

/// With the usual three lobes and a coat, and with its flakes switched off as for a fit.
std::unique_ptr<decode::Cpa2CPU> loadPaint()
{
    test::ZelFileBuilder builder;
    test::MaterialBuilder material(builder);
    const test::CarPaintNodes paint = addCarPaint(material, "CookTorranceSpecularModel", true);
    material.set(paint.table, "Data", {.values = {0.7f, 0.5f, 0.3f}, .colorSpec = "sRGB,E"});
    material.set(paint.diffuse, "Color", {.values = {0.3f}});
    // One entry for each of the three lobes, each with three values.
    material.setEach(
        paint.specular, "Lobes",
        {{.values = {0.3f, 0.2f, 0.3f}}, {.values = {0.4f, 0.35f, 0.2f}}, {.values = {0.3f, 0.5f, 0.1f}}});
    material.set(paint.whole, "IOR", {.values = {1.5f}});
    addFlakes(material, paint, 8, {0}, 1, {{.values = {1, 1, 1}, .sizeMM = 50, .colorSpec = "sRGB,E"}});
    // The file closes when this function returns, so the decoder must have taken over all it needs
    // by the end of `loadFromNode`.
    test::OpenedFile file(builder, true);
    auto decoder = std::make_unique<decode::Cpa2CPU>();
    decoder->loadFromNode(file.representation(), color::defaultSrgbColorSpec(),
                          base::TextureOrigin::BottomLeft, nullptr);
    // The flakes are still loaded from the file, and a scale of zero takes them out of the
    // evaluation.
    decoder->flakeScale = 0;
    return decoder;
}

// Loaded at the first call and kept until the program ends, so both benchmarks evaluate the same
// paint.
const decode::CPUDecoder& decoder()
{
    static const auto loaded = loadPaint();
    return *loaded;
}

/// Does nothing, as a host's callback might.
class Listener : public base::ProgressListener
{
    void log(const std::wstring&) override {}
    // Never cancels, so each simulation runs to its end.
    bool isCancelled() const override { return false; }
    void progress(double fraction) override { benchmark::DoNotOptimize(fraction); }
    void statusFormat(const base::basic_format<wchar_t>&) override {}
    void statusText(const std::wstring&) override {}
    base::ConcurrencySettings getConcurrency() const override { return {}; }
};

// Makes a new simulation in each iteration, so its construction counts as part of the time.
void simulateInstrument(benchmark::State& state)
{
    Listener listener;
    for (auto _ : state)
        benchmark::DoNotOptimize(CPUDecoderMeasurementSimulation{decoder(), kNumSamples}.simulate(
            kDevice, base::Progress(&listener)));
}

void evaluateBare(benchmark::State& state)
{
    std::mt19937 random(1);
    // Scatters the positions over a window of 0.08 around the middle of the texture. The fixed
    // seed gives the same ones in each run.
    std::uniform_real_distribution<float> uniform(0.46f, 0.54f);
    std::vector<decode::TexelPosition> positions(kNumSamples);
    for (decode::TexelPosition& position : positions)
        position = {uniform(random), uniform(random)};
    float color[3];
    for (auto _ : state)
        for (const GeometryPointer& geometry : kDevice->geometries) {
            // Throws if an emitter isn't a single direction, so the loop suits only devices like
            // this one. Both directions are converted once per geometry, outside the loop over its
            // 100 positions, which leaves little but evaluations to measure.
            const brdf::Vector3 light = toVector3(std::get<SingleDirection>(geometry->emitter).direction);
            const brdf::Vector3 view = toVector3(geometry->pickup);
            for (const decode::TexelPosition& position : positions) {
                decoder().eval(position, light, view, color, nullptr);
                benchmark::DoNotOptimize(color);
            }
        }
}

BENCHMARK(simulateInstrument)->Unit(benchmark::kMillisecond);
BENCHMARK(evaluateBare)->Unit(benchmark::kMillisecond);

} // namespace
