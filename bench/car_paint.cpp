// Car paints: evaluated beside the same formula with the same texel fetches written out by hand, and handed
// out as textures beside the bare reads of their patches.

#include <array>
#include <cmath>
#include <vector>

#include <benchmark/benchmark.h>

#include "base/half_conversion.h"
#include "car_paint_by_hand.h"
#include "interface/handles.h"
#include "support/car_paint.h"
#include "support/opened_file.h"

#include <zel/decoding/texture_decoder.h>

namespace {

using namespace zel;
using base::half;
using decoding::v1_9::TextureDecoder;

// The patches form a grid with theta F varying fastest, so kNumPatches has to be a multiple of
// kNumAngles: 120 / 10 gives the 12 rows.
constexpr int kSize = 256, kNumPatches = 120, kNumAngles = 10; // 12 theta I with 10 theta F each
// Ninety degrees are divided into 30 steps of 3 degrees, of which the patches cover only the first
// ones: 10 in theta F and 12 in theta I.
constexpr int kNumThetas = 30, kTableSize = 32;
constexpr float kHalfPi = 1.57079633f;

// Both the stored file and evaluateByHand() use this table and the patches below, so that their
// results can be compared.
const std::vector<float> kTable = makeNoise(3 * kTableSize * kTableSize);
// Three interleaved channels for each texel, patch after patch: 3 * 256 * 256 * 120 = 23,592,960
// halves, about 45 MiB.
const std::vector<half> kPatches = [] {
    const std::vector<float> values = makeNoise(uint64_t{3} * kSize * kSize * kNumPatches);
    std::vector<half> halves(values.size());
    base::convertFloatToHalf(values.data(), halves.data(), values.size());
    return halves;
}();

/// As real files hold it: half floats, compressed.
test::OpenedFile& paintFile()
{
    static test::OpenedFile file = [] {
        test::ZelFileBuilder builder;
        test::MaterialBuilder material(builder);
        const auto paint = test::addCarPaint(material, "GGXSpecularModel", true);
        material.set(paint.whole, "IOR", {.values = {kIor}});
        material.set(paint.table, "Data",
                     {.width = kTableSize,
                      .height = kTableSize,
                      .values = kTable,
                      .sizeMM = 20,
                      .colorSpec = "sRGB,E"});
        material.set(paint.diffuse, "Color", {.values = {0.25f}});
        std::vector<test::TestTexture> coefficients, alphas, f0s;
        // The file keeps each property of the lobes in a list of its own. All three are filled in
        // the order of kLobes, so that equal positions belong to the same lobe.
        for (const Lobe& lobe : kLobes) {
            coefficients.push_back({.values = {lobe.coefficient}});
            alphas.push_back({.values = {lobe.roughness}});
            f0s.push_back({.values = {lobe.f0}});
        }
        material.setEach(paint.specular, "Color", coefficients);
        material.setEach(paint.specular, "Lobes", alphas);
        material.setEach(paint.specular, "Fresnel", f0s);
        // Entry i refers to patch i, which lets evaluateByHand() go from the angles to a patch
        // without a look-up.
        std::vector<int32_t> entries(kNumPatches);
        for (int i = 0; i < kNumPatches; ++i)
            entries[i] = i;
        // A single black texel stands in for each patch while the structure is built. The loop
        // below puts the real data in its place.
        const test::TestTexture place{
            .values = {0, 0, 0}, .sizeMM = 20, .colorSpec = "sRGB,E", .origin = "TOP_LEFT"};
        const auto flakes = test::addFlakes(material, paint, kNumThetas, entries, kNumPatches / kNumAngles,
                                            std::vector<test::TestTexture>(kNumPatches, place));
        const auto resources = material.group().group("@Resources");
        constexpr uint64_t kCount = uint64_t{3} * kSize * kSize;
        // Patches start at resource 12: one refractive index, one table, one diffuse colour and 3
        // * 3 lobe values. Another lobe would move them by three, here and in readPatches().
        for (int i = 0; i < kNumPatches; ++i) {
            // The resources before them are the refractive index, the table, the diffuse colour and the
            // lobes.
            const auto patch = resources.group("Data" + std::to_string(12 + i));
            // The placeholder's dataset has to be unlinked before one with other extents can take
            // its name.
            H5Ldelete(patch.id(), "Data", H5P_DEFAULT);
            const half* first = kPatches.data() + i * kCount;
            patch.set("Data", std::vector<half>(first, first + kCount), {kSize, kSize, 3});
        }
        return test::OpenedFile(builder, true);
    }();
    return file;
}

interface::ZelRepresentationHandle* representation()
{
    return interface::handleOn<interface::ZelRepresentationHandle>(&paintFile().representation());
}

// The fractional part, counted from the floor, so that negative coordinates continue the pattern:
// -0.25 gives 0.75.
float wrap(float x)
{
    return x - std::floor(x);
}

// Bends both directions into the coat, evaluates a diffuse term and three GGX lobes, tints them
// with the table of the two angles and adds the flakes from up to four patches. noipa keeps the
// call from being merged into the loop that times it.
[[gnu::noipa]] void evaluateByHand(const Sample& sample, float* out)
{
    constexpr float kPi = 3.14159265f;
    float l[3], v[3];
    const float transmitted = refract(sample.light, l) * refract(sample.view, v) * sample.light[2] / l[2];
    float h[3] = {l[0] + v[0], l[1] + v[1], l[2] + v[2]};
    normalize(h);
    // Rounding can push a cosine slightly above 1, for which acos would return NaN.
    const float thetaF = std::acos(std::min(1.0f, h[2]));
    const float thetaI = std::acos(std::min(1.0f, dot(l, h)));

    const float m = 1 - dot(v, h);
    const float cos2 = std::min(1.0f, h[2] * h[2]);
    // The diffuse colour stored in paintFile(), 0.25, over pi and times the cosine of the light
    // inside the coat.
    float value = 0.25f / kPi * l[2];
    for (const auto& [coefficient, alpha, f0] : kLobes) {
        const float a2 = alpha * alpha;
        const float fresnel = f0 + (1 - f0) * m * m * m * m * m;
        const float t = cos2 * a2 + 1 - cos2;
        const float gl = 2 * l[2] / (l[2] + std::sqrt(a2 + (1 - a2) * l[2] * l[2]));
        const float gv = 2 * v[2] / (v[2] + std::sqrt(a2 + (1 - a2) * v[2] * v[2]));
        // The usual denominator is 4 * l[2] * v[2]. Here l[2] has cancelled against the cosine of
        // the light, which the diffuse term above contains as well.
        value += coefficient * fresnel * a2 / (kPi * t * t) * gl * gv / (4 * v[2]);
    }
    // Texel centres lie at half steps, hence the 0.5: a theta F of 45 degrees gives 32 * 0.5 - 0.5
    // = 15.5, midway between columns 15 and 16. Clamping repeats the border texels beyond the
    // outermost centres.
    const float x = std::clamp(kTableSize * thetaF / kHalfPi - 0.5f, 0.0f, kTableSize - 1.0f);
    const float y = std::clamp(kTableSize * thetaI / kHalfPi - 0.5f, 0.0f, kTableSize - 1.0f);
    const int x0 = static_cast<int>(x), y0 = static_cast<int>(y);
    // In the last column or row the neighbour would lie outside the table. Its weight is 0 there,
    // but it is still read.
    const int x1 = std::min(x0 + 1, kTableSize - 1), y1 = std::min(y0 + 1, kTableSize - 1);
    const float fx = x - static_cast<float>(x0), fy = y - static_cast<float>(y0);
    const auto texel = [](int column, int row) { return &kTable[3 * (row * kTableSize + column)]; };
    for (int c = 0; c < 3; ++c)
        out[c] = value * transmitted *
                 ((1 - fy) * ((1 - fx) * texel(x0, y0)[c] + fx * texel(x1, y0)[c]) +
                  fy * ((1 - fx) * texel(x0, y1)[c] + fx * texel(x1, y1)[c]));

    // Shifts or mirrors the flakes from tile to tile, which hides their repetition. At u = 1.2 and
    // w = 0.5, floor(-0.5) is odd and 1 is no multiple of 3, so u becomes -1.2 and wraps to 0.8.
    // At w = 1.5, floor(-1.5) is even and u moves by half a tile.
    float u = sample.position[0], w = sample.position[1];
    if (static_cast<int>(std::floor(-w)) % 2 == 0)
        u += 0.5f;
    else if (static_cast<int>(std::abs(u)) % 3 == 0)
        w = -w;
    else
        u = -u;
    const int place = static_cast<int>(wrap(w) * kSize) * kSize + static_cast<int>(wrap(u) * kSize);
    // In units of 3 degrees: a theta F of 7.5 degrees gives 2.5, so columns 2 and 3 count half
    // each.
    const float f = thetaF / kHalfPi * kNumThetas, i = thetaI / kHalfPi * kNumThetas;
    const int column = static_cast<int>(f), row = static_cast<int>(i);
    // Patches beyond the grid are left out and the remaining weights aren't scaled up, so the
    // flakes fade: at f = 9.5 only column 9 adds its half, and from f = 10 on nothing is added.
    for (int r = row; r < std::min(row + 2, kNumPatches / kNumAngles); ++r)
        for (int k = column; k < std::min(column + 2, kNumAngles); ++k) {
            const float weight =
                (1 - std::abs(f - static_cast<float>(k))) * (1 - std::abs(i - static_cast<float>(r)));
            // Row 2 and column 3 select patch 23. The flakes are added after the table's tint, so
            // only the transmission scales them.
            const half* patch = &kPatches[3 * (uint64_t(r * kNumAngles + k) * kSize * kSize + place)];
            for (int c = 0; c < 3; ++c)
                out[c] += transmitted * weight * patch[c];
        }
}

const CPUDecoder& decoder()
{
    // Asks for the colour space that the table and patches are stored in, so that results can be
    // compared with evaluateByHand(). Created once and kept until the program ends.
    static const CPUDecoder* created = CPUDecoder::create(representation(), "sRGB,E", 0);
    return *created;
}

void byHand(benchmark::State& state)
{
    evaluateFormula(state, evaluateByHand);
}
BENCHMARK(byHand);

void eval(benchmark::State& state)
{
    evaluateDecoder(state, decoder(), evaluateByHand);
}
BENCHMARK(eval);

void evalOnThreads(benchmark::State& state)
{
    evaluateOnThreads(state, decoder());
}
// CPU time is summed over the whole process, because the main thread's own time would leave out
// what other threads do.
BENCHMARK(evalOnThreads)->Arg(1)->Arg(8)->MeasureProcessCPUTime()->UseRealTime();

void readPatches(benchmark::State& state)
{
    test::OpenedFile& file = paintFile();
    for (auto _ : state) {
        // Allocated anew in each round, so the time includes clearing the memory as well as
        // reading into it.
        std::vector<uint16_t> patches(kPatches.size());
        for (int i = 0; i < kNumPatches; ++i) {
            const auto& patch = file.get("@Materials/Fabric/@Resources/Data" + std::to_string(12 + i));
            const hid_t data = H5Dopen2(patch.group(), "Data", H5P_DEFAULT);
            H5Dread(data, H5T_NATIVE_UINT16, H5S_ALL, H5S_ALL, H5P_DEFAULT,
                    patches.data() + uint64_t{3} * kSize * kSize * i);
            H5Dclose(data);
        }
        benchmark::DoNotOptimize(patches.data());
    }
}
BENCHMARK(readPatches)->Unit(benchmark::kMillisecond);

void createTextures(benchmark::State& state, const char* colorSpace, int origin)
{
    for (auto _ : state) {
        TextureDecoder* textures = TextureDecoder::create(representation(), colorSpace, origin, 0);
        if (!textures)
            return state.SkipWithError("the textures can't be read");
        textures->destroy();
    }
}
BENCHMARK_CAPTURE(createTextures, asStored, "sRGB,E", 0)->Unit(benchmark::kMillisecond);
// Other colour space and other origin than above, so the difference between the two results is the
// price of converting and reordering the texels.
BENCHMARK_CAPTURE(createTextures, convertedAndReversed, "XYZ,E", 1)->Unit(benchmark::kMillisecond);

} // namespace
