// Car paints of the first generation: evaluated beside the same formula with the same texel fetches written
// out by hand, and handed out as textures beside the bare read of their patches.

#include <algorithm>
#include <array>

#include "car_paint_by_hand.h"
#include "decode/directions/hemisphere_lerp_lut.h"
#include "interface/handles.h"
#include "support/car_paint.h"
#include "support/opened_file.h"
#include "support/peak_memory.h"

#include <zel/decoding/texture_decoder.h>

namespace {

using namespace zel;
using Imath::half;

constexpr float kPi = 3.14159265f;
constexpr int kThetaH = 32, kThetaD = 16, kPhiD = 32;
// The 41 lights are the normal and five rings of eight, so this number has to follow makeLights.
// Eight tiles of 64 texels make the flakes 512 texels wide.
constexpr int kPatchSize = 64, kNumPatches = 60, kTiles = 8, kNumViews = 6, kNumLights = 41;

const std::vector<float> kTable = makeNoise(3 * kThetaH * kThetaD * kPhiD);
// Makes `count` square patches with three channels. The noise is drawn as floats, and the vector's
// constructor rounds each of them to a half.
std::vector<half> makePatches(int size, int count)
{
    const std::vector<float> values = makeNoise(size_t{3} * size * size * count);
    return {values.begin(), values.end()};
}
const std::vector<half> kPatches = makePatches(kPatchSize, kNumPatches);

/// The normal, and rings around it.
std::vector<float> makeLights()
{
    // Three floats for each light: x, y and z.
    std::vector<float> lights = {0, 0, 1};
    for (int ring = 1; ring <= 5; ++ring)
        for (int i = 0; i < 8; ++i) {
            // The rings lie 0.3 radians apart. The last, at 1.5, is still just above the horizon
            // at 1.57.
            const float theta = 0.3f * static_cast<float>(ring), phi = kPi / 4 * static_cast<float>(i);
            lights.insert(lights.end(), {std::sin(theta) * std::cos(phi), std::sin(theta) * std::sin(phi),
                                         std::cos(theta)});
        }
    return lights;
}

// Built from the same directions that addPaint stores, in the same order, so that an index found
// here is also the light's index in patchOf.
const decode::HemisphereLerpLUT kLights = [] {
    decode::HemisphereLerpLUT table{.resolution = 1024};
    const std::vector<float> lights = makeLights();
    for (size_t i = 0; i < lights.size(); i += 3)
        table.samples.push_back(decode::projectToUnitDisk({lights[i], lights[i + 1], lights[i + 2]}));
    buildHemisphereLerpLUT(table, nullptr);
    return table;
}();

// In radians from the normal: the six views stand at 0, 0.25 and so on up to 1.25.
float viewAngle(int view)
{
    return 0.25f * static_cast<float>(view);
}

// Stands in for reading the stored map: addPaint writes these numbers and addFlakes computes them
// again. View 1, light 2 and tile 3 give 7 + 22 + 39 = 68, which is patch 8.
int patchOf(int view, int light, int tile)
{
    return (7 * view + 11 * light + 13 * tile) % kNumPatches;
}

// Starts from the test's small paint and puts the larger data in its place. Whatever already has a
// link is unlinked before it is set again, as HDF5 doesn't replace links.
void addPaint(test::MaterialBuilder& material, const std::vector<half>& patches, hsize_t patchSize)
{
    const auto paint = test::addFirstCarPaint(material);
    paint.coat.set("BinderIOR", kIor);
    H5Ldelete(paint.table.id(), "Data", H5P_DEFAULT);
    paint.table.set("Data", kTable, {kThetaH, kThetaD, kPhiD, 3});
    // The whole group of resources goes, so that none of the old lobes remain beside the new ones.
    H5Ldelete(paint.specular.id(), std::string(container::kPrefixed<"Resources">).c_str(), H5P_DEFAULT);
    std::vector<test::TestTexture> lobes;
    for (const auto& [coefficient, spread, f0] : kLobes)
        lobes.push_back({.values = {coefficient, spread, f0}});
    material.setEach(paint.specular, "Lobes", lobes);
    std::vector<float> views;
    std::vector<int32_t> map;
    // For each view and each light the map has the two tile counts and then 64 patch numbers, 66
    // entries in all. With 6 views and 41 lights that makes 16236.
    for (int view = 0; view < kNumViews; ++view) {
        views.insert(views.end(), {std::sin(viewAngle(view)), 0, std::cos(viewAngle(view))});
        for (int light = 0; light < kNumLights; ++light) {
            map.insert(map.end(), {kTiles, kTiles});
            for (int tile = 0; tile < kTiles * kTiles; ++tile)
                map.push_back(patchOf(view, light, tile));
        }
    }
    // The number of patches follows from the values: 60 * 64 * 64 * 3 of them, divided by 64 * 64
    // * 3, give 60.
    paint.flakes.set("Views", views, {kNumViews, 3})
        .set("Lights", makeLights(), {kNumLights, 3})
        .set("Patches", patches, {patches.size() / (patchSize * patchSize * 3), patchSize, patchSize, 3})
        .set("SynthSize", {kTiles, kTiles})
        .set("SynthMap", map);
    paint.whole.group("@HemisphereLUTCollection", "Collection<HemisphereLUT>");
}

interface::ZelRepresentationHandle* representationOf(test::OpenedFile& file)
{
    return interface::handleOn<interface::ZelRepresentationHandle>(&file.representation());
}

/// In a file that can't be written, so that the lights have no table there.
test::OpenedFile& smallFile()
{
    // The builder is needed only until the file is open, so it stays inside the lambda.
    static test::OpenedFile file = [] {
        test::ZelFileBuilder builder;
        test::MaterialBuilder material(builder);
        addPaint(material, kPatches, kPatchSize);
        return test::OpenedFile(builder, true);
    }();
    return file;
}

const CPUDecoder& decoder()
{
    static const CPUDecoder* created = CPUDecoder::create(representationOf(smallFile()), "sRGB,E", 0);
    return *created;
}

// The layers under the coat: a diffuse share and a sum of Beckmann lobes with Schlick's Fresnel
// term, all with the light's cosine included. The result is a single factor, which lookUpTable
// multiplies by the colour.
float evaluateLobes(const Sample& sample)
{
    float l[3], v[3];
    // Has to come first, for refract fills `l` and `v`, and all that follows works with these
    // directions inside the coat.
    const float transmitted = refract(sample.light, l) * refract(sample.view, v) * sample.light[2] / l[2];
    float h[3] = {l[0] + v[0], l[1] + v[1], l[2] + v[2]};
    normalize(h);
    const float vh = dot(v, h), m = 1 - vh, cos2 = h[2] * h[2];
    // Cook and Torrance's shadowing over pi and the view's cosine. The light's cosine is missing
    // from the divisor because it cancels against the one in the result. With all directions
    // straight up this is 1 / pi.
    const float visible = std::min(1.0f, 2 * h[2] * std::min(l[2], v[2]) / vh) / (kPi * v[2]);
    float value = l[2] / 4; // a diffuse share of pi / 4
    for (const auto& [coefficient, spread, f0] : kLobes) {
        // With a spread of 0.5 and a cos2 of 0.8, `s` is 0.2 and the exponent (0.8 - 1) / 0.2 =
        // -1.
        const float s = spread * spread * cos2;
        value += coefficient * (f0 + (1 - f0) * m * m * m * m * m) * std::exp((cos2 - 1) / s) / (s * cos2) *
                 visible;
    }
    return value * transmitted;
}

// Finds the colour by the angle between normal and half vector, the angle between light and half
// vector, and the light's turn around the half vector. It overwrites `out`, so it has to run
// before addFlakes, which adds to it.
void lookUpTable(const Sample& sample, float scale, float* out)
{
    const float *l = sample.light, *v = sample.view;
    float h[3] = {l[0] + v[0], l[1] + v[1], l[2] + v[2]};
    normalize(h);
    // `t` is perpendicular to the half vector, in one plane with it and the normal. `b` completes
    // the frame in which the light's turn is measured.
    float t[3] = {h[2] * h[0], h[2] * h[1], h[2] * h[2] - 1};
    normalize(t);
    const float b[3] = {h[1] * t[2] - h[2] * t[1], h[2] * t[0] - h[0] * t[2], h[0] * t[1] - h[1] * t[0]};
    const float phi = std::atan2(dot(l, b), dot(l, t));
    // Rounding can lift a cosine slightly above 1, where acos would give NaN. An angle of 90
    // degrees lands on the last entry, 31.
    const float x = std::acos(std::min(1.0f, h[2])) * 2 / kPi * (kThetaH - 1);
    const float y = std::acos(std::min(1.0f, dot(l, h))) * 2 / kPi * (kThetaD - 1);
    // atan2 gives negative angles for half of the turn: -pi / 2 becomes 3 pi / 2 and lands at 24
    // of 32.
    const float z = (phi < 0 ? phi + 2 * kPi : phi) / (2 * kPi) * kPhiD;
    const int a = static_cast<int>(x), d = static_cast<int>(y), p = static_cast<int>(z);
    const float fa = x - static_cast<float>(a), fd = y - static_cast<float>(d),
                fp = z - static_cast<float>(p);
    out[0] = out[1] = out[2] = 0;
    // The bits of `corner` choose the neighbour along each axis: 5, binary 101, is the next entry
    // in the first and the third.
    for (int corner = 0; corner < 8; ++corner) {
        const int i = corner & 1, j = corner >> 1 & 1, k = corner >> 2;
        const float weight = scale * (i ? fa : 1 - fa) * (j ? fd : 1 - fd) * (k ? fp : 1 - fp);
        // The first two angles end at their last entry, while the third goes around: after entry
        // 31 comes entry 0.
        const int row = std::min(a + i, kThetaH - 1) * kThetaD + std::min(d + j, kThetaD - 1);
        const float* texel = &kTable[3 * (row * kPhiD + (p + k) % kPhiD)];
        for (int c = 0; c < 3; ++c)
            out[c] += weight * texel[c];
    }
}

// Takes the distance from the other view, so it rises from 0 at distance 0 to 1 at distance 1. The
// constants are exp(-0.5) and 1 minus that. Half way it gives about 0.76, so the weights of two
// views don't add up to 1.
float weightAt(float distance)
{
    const float bell = (std::exp(-0.5f * distance * distance) - 0.60653067f) / 0.39346933f;
    return 1 - bell * bell * bell * bell;
}

void addFlakes(const Sample& sample, float* out)
{
    const float *l = sample.light, *v = sample.view;
    const float theta = std::acos(v[2]), radius = std::sqrt(v[0] * v[0] + v[1] * v[1]);
    const float c = v[0] / radius, s = v[1] / radius;
    // The light is turned by the view's azimuth and projected onto a disk of radius 0.5. A light
    // on the horizon on the view's side lands at u = 0.5, w = 0.
    const float u = (c * l[0] + s * l[1]) / (l[2] + 1) / 2, w = (c * l[1] - s * l[0]) / (l[2] + 1) / 2;

    constexpr int kSize = kTiles * kPatchSize;
    // The flakes repeat with each whole step of the position: -0.25 is the same place as 0.75,
    // column 384 of 512.
    const int x = static_cast<int>((sample.position[0] - std::floor(sample.position[0])) * kSize);
    const int y = static_cast<int>((sample.position[1] - std::floor(sample.position[1])) * kSize);
    const int tile = y / kPatchSize * kTiles + x / kPatchSize;
    // Each third tile swaps rows and columns, and rows count from the far end unless the tile's
    // number leaves 1 when divided by 4. For x = 70 and y = 10 the tile is 1, the column 6 and the
    // row 10, so the texel is 10 * 64 + 6 = 646.
    const int column = (tile % 3 == 0 ? y : x) % kPatchSize, row = (tile % 3 == 0 ? x : y) % kPatchSize;
    const int texel = (tile % 4 == 1 ? row : kPatchSize - 1 - row) * kPatchSize + column;

    // Finds the last view that isn't further from the normal than this one: 0.6 radians give view
    // 2, at 0.5, and a share of 0.4 towards view 3.
    int first = kNumViews - 1;
    while (first > 0 && viewAngle(first) > theta)
        --first;
    const float share = (theta - viewAngle(first)) / 0.25f;
    for (const int view : {first, first + 1}) {
        // Beyond the last view there is no second one to blend with.
        if (view == kNumViews)
            break;
        const float weight = weightAt(view == first ? 1 - share : share);
        // A view from straight above has no azimuth to turn the light by, so only the light's
        // distance from the centre counts.
        const bool isUp = view == 0;
        const auto& lights = lookupDiskGridCell(
            kLights, {(isUp ? std::sqrt(u * u + w * w) : u) + 0.5f, (isUp ? 0 : w) + 0.5f});
        // A cell of the table names three lights and their weights, and each light shows its own
        // patch on this tile.
        for (int i = 0; i < 3; ++i) {
            const int patch = patchOf(view, lights.indices[i], tile);
            const half* value = &kPatches[3 * (patch * kPatchSize * kPatchSize + texel)];
            for (int k = 0; k < 3; ++k)
                out[k] += weight * lights.weights[i] * value[k];
        }
    }
}

[[gnu::noipa]] void evaluateByHand(const Sample& sample, float* out)
{
    lookUpTable(sample, evaluateLobes(sample), out);
    addFlakes(sample, out);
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
BENCHMARK(evalOnThreads)->Arg(1)->Arg(8)->MeasureProcessCPUTime()->UseRealTime();

/// What a paint needs for itself: colours, flakes, and which of these each pair of directions shows where.
struct Textures
{
    std::vector<float> colors;
    std::vector<half> patches;
    std::vector<int32_t> map;
};

/// Materials of one instrument have the same table of its lights, which is larger than all the rest.
void createMany(benchmark::State& state)
{
    std::vector<CPUDecoder*> materials(200);
    std::vector<Textures> copies(materials.size());
    // Only the size of the map matters here, so it is left at zeros.
    const Textures textures{kTable, kPatches,
                            std::vector<int32_t>(kNumViews * kNumLights * (2 + kTiles * kTiles))};
    const auto create = [] { return CPUDecoder::create(representationOf(smallFile()), "sRGB,E", 0); };
    for (auto _ : state) {
        // The yardstick: the memory for 200 plain copies of the textures.
        const double ofTextures = test::measurePeakMemory([&] { std::ranges::fill(copies, textures); });
        // Frees the copies, so that they aren't held while the materials are measured.
        copies.clear();
        const double ofMaterials = test::measurePeakMemory([&] { std::ranges::generate(materials, create); });
        for (CPUDecoder* material : materials)
            material->destroy();
        state.counters["timesTextures"] = ofMaterials / ofTextures;
    }
}
// A single iteration, since `copies` is empty after it and a second one would have nothing to
// fill.
BENCHMARK(createMany)->Unit(benchmark::kMillisecond)->Iterations(1);

/// 120 patches of 256 x 256 texels. The first load stores the table of the lights, as in files of any age.
test::OpenedFile& largeFile()
{
    static test::OpenedFile file = [] {
        test::ZelFileBuilder builder;
        test::MaterialBuilder material(builder);
        // patchOf stays below 60, so the map refers to the first half of these patches; the others
        // are there to be loaded.
        addPaint(material, makePatches(256, 120), 256);
        return test::OpenedFile(builder);
    }();
    return file;
}

void readPatches(benchmark::State& state)
{
    const auto& flakes =
        largeFile().get<container::ZelCarpaintFlakesNode>("@Materials/Fabric/@Representations/0/@Operands/0");
    for (auto _ : state) {
        // The memory is allocated and zeroed anew each time, so the measured time includes that
        // beside the read.
        std::vector<uint16_t> patches(size_t{120} * 256 * 256 * 3);
        const hid_t data = H5Dopen2(flakes.group(), "Patches", H5P_DEFAULT);
        H5Dread(data, H5T_NATIVE_UINT16, H5S_ALL, H5S_ALL, H5P_DEFAULT, patches.data());
        H5Dclose(data);
        benchmark::DoNotOptimize(patches.data());
    }
}
BENCHMARK(readPatches)->Unit(benchmark::kMillisecond);

void createTextures(benchmark::State& state)
{
    using decoding::v1_9::TextureDecoder;
    // One creation ahead of the loop lets the file get its table of the lights, so that the timed
    // ones don't pay for building it.
    TextureDecoder::create(representationOf(largeFile()), "sRGB,E", 0, 0)->destroy();
    for (auto _ : state)
        TextureDecoder::create(representationOf(largeFile()), "sRGB,E", 0, 0)->destroy();
}
BENCHMARK(createTextures)->Unit(benchmark::kMillisecond);

} // namespace
