// Materials with layers, evaluated: a rough tinted coat over GGX beside the same formula with the same texel
// fetches written out by hand, and materials side by side beside one of them alone.

#include <array>
#include <cmath>
#include <vector>

#include <benchmark/benchmark.h>

#include "ggx_by_hand.h"
#include "interface/handles.h"
#include "support/coated_stack.h"
#include "support/counted_allocations.h"
#include "support/opened_file.h"

#include <zel/decoding/cpu_decoder.h>

namespace {

using namespace zel;

constexpr float kIor = 1.5f, kPi = 3.14159265f;

const Textures kBase = makeTextures();
/// Its diffuse colour tints the coat.
const Textures kCoat = [] {
    Textures coat = makeTextures();
    for (size_t i = 0; i < coat.normal.size(); i += 3) {
        // A texel of (0.6, 0, 0.8) becomes (0.6, 0, 5.8), and about (0.103, 0, 0.995) once it has
        // unit length again, which the formulas below rely on.
        float* n = &coat.normal[i];
        n[2] += 5.0f; // so upright that the samples stay above the coat
        const float length = std::sqrt(dot(n, n));
        for (int k = 0; k < 3; ++k)
            n[k] /= length;
    }
    return coat;
}();

/// The stack, its base layer alone, and that twice side by side.
enum Kind { Coated, Alone, SideBySide };

// The kind doubles as the index of the representation in the file, so the stack, the lone base and
// the layered pair must be added in the order of the enum. The caller has to destroy the decoder.
CPUDecoder* createDecoder(Kind kind)
{
    test::ZelFileBuilder builder;
    test::MaterialBuilder material(builder);
    const auto stack = test::addCoatedStack(material, "RefractiveDiracTransmissionModel");
    const auto models = test::addOperandsOf(stack.base);
    // The plain HDF5 call needs the full name of the group that the builder writes as
    // "@Resources". It has to go before setTextures adds the new ones.
    for (const char* name : {"0", "1"}) // white so far
        H5Ldelete(models.group(name).id(), "org.zelmd.Resources", H5P_DEFAULT);
    setTextures(material, models.group("0"), models.group("1"), kBase);
    const auto set = [&](const test::GroupBuilder& model, const char* name, const std::vector<float>& values,
                         const char* colorSpec) {
        material.set(model, name,
                     {.width = kSize,
                      .height = kSize,
                      .values = values,
                      .sizeMM = 50.0f,
                      .colorSpec = colorSpec,
                      .origin = "TOP_LEFT"});
    };
    set(stack.coatTransmission, "Normal", kCoat.normal, "");
    set(stack.coatTransmission, "Color", kCoat.diffuse, "sRGB,E");
    set(stack.coatSpecular, "Lobes", kCoat.roughness, "");
    material.set(stack.coatTransmission, "IOR", {.values = {kIor}});

    // The same textures as in the stack's base, so that the two differ by the coat alone.
    const auto alone = material.addSvbrdf();
    setTextures(material, alone.diffuse, alone.specular, kBase);
    const auto layers = test::addOperandsOf(material.addRepresentation("Layered", "Layered"));
    // Both operands link to representation 1, the lone material, so its work is asked for twice.
    for (const char* name : {"0", "1"})
        layers.group(name, "Lookup<Representation>")
            .link("LookupDestination", "/@Materials/Fabric/@Representations/1");
    test::OpenedFile file(builder, true);
    return CPUDecoder::create(
        interface::handleOn<interface::ZelRepresentationHandle>(&file.representation(kind)), "sRGB,E", 0);
}

// Points into kCoat instead of copying, which holds as long as kCoat isn't changed.
struct CoatTexel
{
    const float *normal, *tint;
    float roughness;
};

CoatTexel fetchCoat(int index)
{
    return {&kCoat.normal[3 * index], &kCoat.diffuse[3 * index], kCoat.roughness[index]};
}

/// What the top reflects, times the cosine of the light.
inline float reflectAtCoat(const CoatTexel& coat, const float* l, const float* v)
{
    const float* n = coat.normal;
    const float a2 = coat.roughness * coat.roughness;
    // The half vector. It can't have zero length while both directions are above the coat.
    float h[3] = {l[0] + v[0], l[1] + v[1], l[2] + v[2]};
    const float inverse = 1.0f / std::sqrt(dot(h, h));
    for (float& value : h)
        value *= inverse;
    const float nl = dot(n, l);
    const float nv = dot(n, v);
    const float nh = dot(n, h);
    const float m = 1.0f - dot(v, h);
    // Equals 1 + nh * nh * (a2 - 1), but takes the squared sine from the part of h across the
    // normal, because 1 - nh * nh would lose its digits in narrow highlights. For h equal to n it
    // is just a2.
    float t = nh * nh * a2;
    for (int i = 0; i < 3; ++i)
        t += (h[i] - nh * n[i]) * (h[i] - nh * n[i]);
    const float masking =
        nl * std::sqrt(a2 + (1.0f - a2) * nv * nv) + nv * std::sqrt(a2 + (1.0f - a2) * nl * nl);
    // Distribution, Fresnel term and masking in one fraction, in which the usual 4 * nl * nv has
    // cancelled out. The 0.04 is ((1.5 - 1) / (1.5 + 1))^2 and 0.96 the rest to 1, so both have to
    // follow a change of kIor.
    return (0.04f + 0.96f * m * m * m * m * m) * a2 * nl / (2.0f * kPi * t * t * masking);
}

/// Replaces the direction by the one below the coat.
inline float enterCoat(const float* n, float* direction, float& cosineInside)
{
    constexpr float kRatio = 1.0f / kIor;
    const float cosine = dot(n, direction);
    // Snell's law for a ray that enters the denser side, where the root can't become negative. A
    // cosine of 0.6 gives sqrt(1 - 0.64 / 2.25), about 0.846.
    const float inside = std::sqrt(1.0f - (1.0f - cosine * cosine) * (kRatio * kRatio));
    const float s = kIor * cosine + inside, p = cosine + kIor * inside;
    const float parallel = (kIor * cosine - inside) * p;
    const float perpendicular = (cosine - kIor * inside) * s;
    for (int i = 0; i < 3; ++i)
        direction[i] = direction[i] * kRatio + (inside - cosine * kRatio) * n[i];
    cosineInside = inside;
    // One minus the mean of both polarisations' reflectances, brought to a common denominator to
    // save a division. Straight from above, s and p are 2.5, the products 1.25 and -1.25, and 1 -
    // 1.5625 / 39.0625 = 0.96 gets through.
    return 1.0f - 0.5f * (parallel * parallel + perpendicular * perpendicular) / (s * s * p * p);
}

// Takes the sample by value because enterCoat overwrites its directions. The reflection and the
// outer cosine need the directions above the coat and so come first; the base formula needs those
// below and comes last.
inline void evaluateCoated(const Texel& texel, const CoatTexel& coat, Sample sample, float* out)
{
    const float reflected = reflectAtCoat(coat, sample.light, sample.view);
    const float cosine = dot(coat.normal, sample.light);
    float cosineInside, unused;
    float transmitted = enterCoat(coat.normal, sample.light, cosineInside);
    // Trades the cosine inside for the one outside and divides by the squared index for the wider
    // cone outside. Straight from above the whole factor is 0.96 * 0.96 / 2.25 = 0.4096.
    transmitted *= enterCoat(coat.normal, sample.view, unused) * cosine / (cosineInside * kIor * kIor);
    evaluateFormula(texel, sample, out);
    // The tint counts twice, for the way in and the way out: 0.5 leaves a quarter.
    for (int c = 0; c < 3; ++c)
        out[c] = out[c] * coat.tint[c] * coat.tint[c] * transmitted + reflected;
}

// The attribute keeps the compiler from inlining the call or fitting it to its caller, so that the
// loop pays for a real call.
[[gnu::noipa]] void evaluateByHand(const Sample& sample, float* out)
{
    const int index = texelAt(sample.position);
    evaluateCoated(fetchTexel(kBase, index), fetchCoat(index), sample, out);
}

[[gnu::noipa]] void evaluateTexelByHand(const Texel& texel, const CoatTexel& coat, const Sample& sample,
                                        float* out)
{
    evaluateCoated(texel, coat, sample, out);
}

// The tolerance is relative, 0.0005 for an expected 0.5, and the negated comparison makes a NaN
// fail too.
bool agrees(const CPUDecoder& decoder)
{
    for (const Sample& sample : kSamples) {
        float expected[3], color[3];
        evaluateByHand(sample, expected);
        decoder.eval(color, nullptr, sample.light, sample.view, sample.position);
        for (int c = 0; c < 3; ++c)
            if (!(std::abs(color[c] - expected[c]) <= 1e-3f * expected[c]))
                return false;
    }
    return true;
}

template <class Evaluate>
void run(benchmark::State& state, const Evaluate& evaluate)
{
    // Read after the decoder exists, so its creation isn't counted. The counter is the total of
    // the loop, not a figure per evaluation.
    const uint64_t before = numAllocations;
    float color[3];
    size_t i = 0;
    for (auto _ : state) {
        evaluate(kSamples[++i % kNumSamples], color);
        benchmark::DoNotOptimize(color);
    }
    state.counters["allocations"] = static_cast<double>(numAllocations - before);
}

void evaluate(benchmark::State& state, Kind kind)
{
    CPUDecoder* decoder = createDecoder(kind);
    // The formula describes only the stack, so the other kinds run unchecked.
    if (kind != Coated || agrees(*decoder))
        run(state, [decoder](const Sample& sample, float* color) {
            decoder->eval(color, nullptr, sample.light, sample.view, sample.position);
        });
    else
        state.SkipWithError("the decoder and the formula disagree");
    decoder->destroy();
}

void coatedByHand(benchmark::State& state)
{
    run(state, evaluateByHand);
}
BENCHMARK(coatedByHand);
BENCHMARK_CAPTURE(evaluate, coated, Coated);

void coatedByHandOnTexel(benchmark::State& state)
{
    // The texel of the first sample serves for all of them, so only the directions vary, as in
    // evaluatePrefetched.
    const int index = texelAt(kSamples[0].position);
    const Texel texel = fetchTexel(kBase, index);
    const CoatTexel coat = fetchCoat(index);
    run(state, [&](const Sample& sample, float* color) { evaluateTexelByHand(texel, coat, sample, color); });
}
BENCHMARK(coatedByHandOnTexel);

void evaluatePrefetched(benchmark::State& state)
{
    CPUDecoder* decoder = createDecoder(Coated);
    // The size is in bytes, both here and in the calls; only the vector counts floats.
    const int size = decoder->getTexelPrefetchBufferSize();
    std::vector<float> texel(size / sizeof(float));
    decoder->prefetchTexelForEval(kSamples[0].position, texel.data(), size);
    run(state, [&](const Sample& sample, float* color) {
        decoder->eval(color, nullptr, sample.light, sample.view, sample.position, texel.data(), size);
    });
    decoder->destroy();
}
BENCHMARK(evaluatePrefetched);

BENCHMARK_CAPTURE(evaluate, alone, Alone);
BENCHMARK_CAPTURE(evaluate, sideBySide, SideBySide);

} // namespace
