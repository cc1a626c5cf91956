// uses: base brdf
// One evaluation of GGX beside the same formula written out by hand, with the model's choices fixed in the
// code.

#include <array>
#include <random>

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
const float kF0 = 0.04f;
const Vector3 kNormal{0.0f, 0.0f, 1.0f};

[[gnu::noipa]] void ggxByHand(float* out, int numChannels, const float* n, const float* l, const float* v,
                              const float* diffuse, const float* specular, float alpha, float f0)
{
    const float nl = std::max(0.0f, n[0] * l[0] + n[1] * l[1] + n[2] * l[2]);
    const float nv = n[0] * v[0] + n[1] * v[1] + n[2] * v[2];
    float h[3] = {l[0] + v[0], l[1] + v[1], l[2] + v[2]};
    const float inverse = 1.0f / std::sqrt(h[0] * h[0] + h[1] * h[1] + h[2] * h[2]);
    const float nh = (n[0] * h[0] + n[1] * h[1] + n[2] * h[2]) * inverse;
    const float vh = (v[0] * h[0] + v[1] * h[1] + v[2] * h[2]) * inverse;
    float lobe = 0.0f;
    if (nl > 0.0f && nv > 0.0087f && nh > 0.0087f) {
        const float a2 = alpha * alpha;
        const float t = nh * nh * (a2 - 1.0f) + 1.0f;
        const float d = a2 / (3.14159265f * t * t);
        const float gl = 2.0f * nl / (nl + std::sqrt(a2 + (1.0f - a2) * nl * nl));
        const float gv = 2.0f * nv / (nv + std::sqrt(a2 + (1.0f - a2) * nv * nv));
        lobe = d * gl * gv / (4.0f * nv);
    }
    const float m = 1.0f - vh;
    const float fresnel = f0 + (1.0f - f0) * m * m * m * m * m;
    for (int c = 0; c < numChannels; ++c)
        out[c] = nl / 3.14159265f * diffuse[c] + lobe * fresnel * specular[c];
}

void byHand(benchmark::State& state)
{
    const int numChannels = static_cast<int>(state.range(0));
    float out[31];
    int i = 0;
    for (auto _ : state) {
        i = (i + 1) % kPairs;
        ggxByHand(out, numChannels, &kNormal.x, &kDirections.lights[i].x, &kDirections.views[i].x,
                  kDiffuse.data(), kSpecular.data(), kAlpha[0], kF0);
        benchmark::DoNotOptimize(out);
    }
}
BENCHMARK(byHand)->Arg(3)->Arg(31);

void evaluate(benchmark::State& state, const GgxOptions& options)
{
    const auto model = makeGgxModel(options);
    const auto numChannels = static_cast<uint64_t>(state.range(0));
    TexelParameters texel;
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

} // namespace
} // namespace zel::brdf
