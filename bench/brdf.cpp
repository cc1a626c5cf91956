// uses: base brdf
// One evaluation of GGX beside the same formula written out by hand, with the model's choices fixed in the
// code.

#include <array>
#include <random>
#include <vector>

#include <benchmark/benchmark.h>

#include "brdf/evaluate_reflectance.h"
#include "brdf/ggx_model.h"

namespace zel::brdf {
namespace {

constexpr int kPairs = 256;

struct Directions
{
    std::array<Vector3, kPairs> lights;
    std::array<Vector3, kPairs> views;
};

Directions drawDirections()
{
    std::mt19937 random(1);
    std::uniform_real_distribution<float> uniform(0.0f, 1.0f);
    const auto draw = [&] {
        const float z = 0.05f + 0.95f * uniform(random);
        const float angle = 2.0f * kPi * uniform(random);
        const float r = std::sqrt(1.0f - z * z);
        return Vector3{r * std::cos(angle), r * std::sin(angle), z};
    };
    Directions directions;
    for (int i = 0; i < kPairs; ++i) {
        directions.lights[i] = draw();
        directions.views[i] = draw();
    }
    return directions;
}

const Directions kDirections = drawDirections();
const std::array<float, 31> kDiffuse = [] {
    std::array<float, 31> a;
    a.fill(0.3f);
    return a;
}();
const std::array<float, 31> kSpecular = [] {
    std::array<float, 31> a;
    a.fill(0.8f);
    return a;
}();
const float kAlpha[] = {0.25f, 0.35f};
const float kRotation = 0.3f;
const float kF0 = 0.04f;
const Vector3 kNormal{0.0f, 0.0f, 1.0f};

float dot(const float* a, const float* b)
{
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

void normalize(float* v)
{
    const float inverse = 1.0f / std::sqrt(dot(v, v));
    for (int i = 0; i < 3; ++i)
        v[i] *= inverse;
}

void addUp(float* out, int numChannels, float nl, float lobe, float vh, float f0, const float* diffuse,
           const float* specular)
{
    const float m = 1.0f - vh;
    const float fresnel = f0 + (1.0f - f0) * m * m * m * m * m;
    for (int c = 0; c < numChannels; ++c)
        out[c] = nl / kPi * diffuse[c] + lobe * fresnel * specular[c];
}

[[gnu::noipa]] void isotropicByHand(float* out, int numChannels, const float* n, const float* l,
                                    const float* v, const float* diffuse, const float* specular,
                                    const float* alpha, float, float f0)
{
    float h[3] = {l[0] + v[0], l[1] + v[1], l[2] + v[2]};
    normalize(h);
    const float nl = std::max(0.0f, dot(n, l));
    const float nv = dot(n, v);
    const float nh = dot(n, h);
    float lobe = 0.0f;
    if (nl > 0.0f && nv > 0.0087f && nh > 0.0087f) {
        const float a2 = alpha[0] * alpha[0];
        const float t = nh * nh * (a2 - 1.0f) + 1.0f;
        const float d = a2 / (kPi * t * t);
        const float gl = 2.0f * nl / (nl + std::sqrt(a2 + (1.0f - a2) * nl * nl));
        const float gv = 2.0f * nv / (nv + std::sqrt(a2 + (1.0f - a2) * nv * nv));
        lobe = d * gl * gv / (4.0f * nv);
    }
    addUp(out, numChannels, nl, lobe, dot(v, h), f0, diffuse, specular);
}

[[gnu::noipa]] void anisotropicByHand(float* out, int numChannels, const float* n, const float* l,
                                      const float* v, const float* diffuse, const float* specular,
                                      const float* alpha, float rotation, float f0)
{
    float h[3] = {l[0] + v[0], l[1] + v[1], l[2] + v[2]};
    normalize(h);
    const float nl = std::max(0.0f, dot(n, l));
    const float nv = dot(n, v);
    const float nh = dot(n, h);
    float lobe = 0.0f;
    if (nl > 0.0f && nv > 0.0087f && nh > 0.0087f) {
        float t0[3] = {n[2], 0.0f, -n[0]};
        normalize(t0);
        const float b0[3] = {t0[1] * n[2] - t0[2] * n[1], t0[2] * n[0] - t0[0] * n[2],
                             t0[0] * n[1] - t0[1] * n[0]};
        const float c = std::cos(rotation);
        const float s = std::sin(rotation);
        float x[3], y[3];
        for (int i = 0; i < 3; ++i) {
            x[i] = (c * t0[i] + s * b0[i]) * alpha[0];
            y[i] = (c * b0[i] - s * t0[i]) * alpha[1];
        }
        const float hx = dot(h, x) / (alpha[0] * alpha[0]);
        const float hy = dot(h, y) / (alpha[1] * alpha[1]);
        const float e = hx * hx + hy * hy + nh * nh;
        const float d = 1.0f / (kPi * alpha[0] * alpha[1] * e * e);
        const auto g = [&](const float* w, float nw) {
            return 2.0f * nw / (nw + std::sqrt(dot(w, x) * dot(w, x) + dot(w, y) * dot(w, y) + nw * nw));
        };
        lobe = d * g(l, nl) * g(v, nv) / (4.0f * nv);
    }
    addUp(out, numChannels, nl, lobe, dot(v, h), f0, diffuse, specular);
}

void byHand(benchmark::State& state, decltype(&isotropicByHand) evaluate)
{
    const int numChannels = static_cast<int>(state.range(0));
    float out[31];
    int i = 0;
    for (auto _ : state) {
        i = (i + 1) % kPairs;
        evaluate(out, numChannels, &kNormal.x, &kDirections.lights[i].x, &kDirections.views[i].x,
                 kDiffuse.data(), kSpecular.data(), kAlpha, kRotation, kF0);
        benchmark::DoNotOptimize(out);
    }
}
BENCHMARK_CAPTURE(byHand, isotropic, isotropicByHand)->Arg(3)->Arg(31);
BENCHMARK_CAPTURE(byHand, anisotropic, anisotropicByHand)->Arg(3)->Arg(31);

void evaluate(benchmark::State& state, const GgxOptions& options)
{
    const auto model = makeGgxModel(options);
    const auto numChannels = static_cast<uint64_t>(state.range(0));
    TexelParameters texel;
    texel.rotation = kRotation;
    texel.diffuse = kDiffuse.data();
    texel.specular = kSpecular.data();
    texel.lobe = kAlpha;
    texel.fresnel = &kF0;
    const float sheen = 0.3f;
    if (options.hasSheen) {
        texel.sheenColor = kSpecular.data();
        texel.sheenLobe = &sheen;
    }
    float out[31];
    int i = 0;
    for (auto _ : state) {
        i = (i + 1) % kPairs;
        model->evaluateBrdfTermsBatch(texel, kDirections.lights[i], kDirections.views[i], out, numChannels);
        benchmark::DoNotOptimize(out);
    }
}

GgxOptions with(void (*change)(GgxOptions&))
{
    GgxOptions options;
    change(options);
    return options;
}
using base::EnergyCompensationVariant;
#define ZEL_MODEL(name, change)                                                                              \
    BENCHMARK_CAPTURE(evaluate, name, with([]([[maybe_unused]] GgxOptions& o) { change; }))->Arg(3)->Arg(31)
ZEL_MODEL(isotropic, );
ZEL_MODEL(anisotropic, o.isAnisotropic = true);
ZEL_MODEL(heightCorrelated, o.isHeightCorrelated = true);
ZEL_MODEL(colored, o.fresnel = FresnelForm::SchlickColored);
ZEL_MODEL(kullaConty, o.fresnel = FresnelForm::SchlickColored;
          o.compensation = EnergyCompensationVariant::KullaConty2017);
ZEL_MODEL(dassault, o.fresnel = FresnelForm::SchlickColored;
          o.compensation = EnergyCompensationVariant::Dassault2019);
ZEL_MODEL(tabulated, o.fresnel = FresnelForm::SchlickColored;
          o.compensation = EnergyCompensationVariant::TabulatedAlbedos);
ZEL_MODEL(sheen, o.hasSheen = true);

void evaluateRecords(benchmark::State& state, const GgxOptions& options)
{
    const auto model = makeGgxModel(options);
    std::vector<GeometryRecord> records;
    for (int i = 0; i < kPairs; ++i)
        records.push_back(
            model->packGeometryRecord(kNormal, kRotation, 1.0f, kDirections.lights[i], kDirections.views[i]));
    int i = 0;
    for (auto _ : state) {
        i = (i + 1) % kPairs;
        benchmark::DoNotOptimize(model->evaluateGeometryRecord(0.3f, 0.8f, kAlpha, &kF0, records[i]));
    }
}
BENCHMARK_CAPTURE(evaluateRecords, isotropic, GgxOptions{});
BENCHMARK_CAPTURE(evaluateRecords, anisotropic, GgxOptions{.isAnisotropic = true});

} // namespace
} // namespace zel::brdf
