#include <algorithm>
#include <numbers>

#include <benchmark/benchmark.h>

#include "decode/directions/hemisphere_lerp_lut.h"

// The table of a measured material's directions, beside the least that fills a grid of the same size: each
// cell is tested against one triangle, and gets its weights if it lies within.

namespace {

using namespace zel::decode;

/// 151 of them: straight up, and rings down to 75 degrees.
HemisphereLerpLUT makeTable()
{
    HemisphereLerpLUT table{.samples = {{}}};
    constexpr float kPi = std::numbers::pi_v<float>;
    for (int ring = 1; ring <= 5; ++ring)
        for (int i = 0; i < 10 * ring; ++i)
            table.samples.push_back(projectToUnitDisk(ring * kPi / 12, i * 2 * kPi / (10 * ring)));
    return table;
}

void buildTable(benchmark::State& state)
{
    HemisphereLerpLUT table = makeTable();
    for (auto _ : state)
        buildHemisphereLerpLUT(table, nullptr);
}
BENCHMARK(buildTable)->Unit(benchmark::kMillisecond);

void testOneTriangle(benchmark::State& state)
{
    HemisphereLerpLUT table = makeTable();
    buildHemisphereLerpLUT(table, nullptr);
    // Around the whole disk, so that no cell is spared the weights.
    const DirectionTriangle triangle{{0, 1, 2}, {{{-1.0, -0.1}, {2.0, -0.1}, {0.5, 2.5}}}};
    for (auto _ : state) {
        auto record = table.records.begin();
        for (int row = 0; row < table.resolution; ++row)
            for (int i = 0; i < table.rows[row].count; ++i, ++record) {
                const LerpRecord found = triangle.interpolate(
                    {(table.rows[row].first + i + 0.5) / table.resolution, (row + 0.5) / table.resolution});
                if (std::ranges::all_of(found.weights, [](float weight) { return weight >= 0.0f; }))
                    *record = found;
            }
        benchmark::DoNotOptimize(table.records.data());
    }
}
BENCHMARK(testOneTriangle)->Unit(benchmark::kMillisecond);

} // namespace
