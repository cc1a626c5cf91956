/*
 * Evaluates two separate parts of a car paint's reflectance, which share no state. The grey part
 * bends both directions into the coat, evaluates the diffuse term and the lobes there, and scales
 * the result by what passes the coat's surface. The coloured part turns the directions into half
 * and difference angles and interpolates a table linearly between eight texels.
 */
#include "decode/carpaint/brdf_evaluation.h"

#include <numbers>

#include "base/texel_wrapping.h"
#include "brdf/cook_torrance_lobe.h"
#include "brdf/fresnel.h"
#include "brdf/half_difference.h"

namespace zel::decode::carpaint {
namespace {

// With this normal, the z of a direction is its cosine.
constexpr Vector3 kUp{0.0f, 0.0f, 1.0f};

// Takes the directions inside the coat, both pointing up. The cosine of that inner light is part
// of the result.
float evalCpaLobes(const CarPaintData& paint, const Vector3& light, const Vector3& view)
{
    const Vector3 half = normalizeVector3(view + light);
    const float cosViewHalf = dotVector3(view, half);
    const float cos2 = half.z * half.z;
    // A Cook-Torrance lobe is divided by both cosines. That of the light cancels against the one
    // the result is multiplied by, which leaves view.z.
    const float visible = brdf::grooveMasking(half.z, light.z, view.z, cosViewHalf) / (brdf::kPi * view.z);
    const float weight = brdf::schlickWeight(cosViewHalf);
    float value = paint.diffuse * brdf::kInversePi * light.z;
    // Schlick's approximation runs from f0 at a weight of 0 to 1 at a weight of 1: an f0 of 0.04
    // and a weight of 0.5 give 0.52.
    for (const auto& [coefficient, spread, f0] : paint.lobes)
        value += (weight * (1.0f - f0) + f0) * brdf::beckmannDistribution(1.0f - cos2, cos2, spread) *
                 visible * coefficient;
    return brdf::lightOrNone(value);
}

/// The texels between which a position lies.
struct TexelPair
{
    uint64_t lower, upper;
    float fraction; ///< the share of the upper one
};

/// From 0 to 90 degrees, with a texel at either end.
TexelPair texelsAround(float theta, uint64_t size)
{
    constexpr float kHalfPi = std::numbers::pi_v<float> / 2.0f;
    const float position = theta / kHalfPi * static_cast<float>(size - 1);
    // At 90 degrees the position is the last texel itself; both indices then stay on it and the
    // fraction is 0. With 91 texels, 45 degrees lie at position 45.
    const uint64_t lower = std::min(static_cast<uint64_t>(position), size - 1);
    return {lower, std::min(lower + 1, size - 1), position - static_cast<float>(lower)};
}

/// Once around.
TexelPair texelsAroundAzimuth(float x, float y, uint64_t size)
{
    // atan2 gives from -0.5 to 0.5 turns, and wrapping makes the negative half follow the
    // positive: -0.25 becomes 0.75.
    const double turns = base::wrapTextureCoordinate(std::atan2(y, x) / (2.0f * brdf::kPi));
    const double position = turns * static_cast<double>(size);
    const auto lower = static_cast<uint64_t>(position);
    // The last texel's neighbour is the first. Of 4 texels, position 3.5 lies between 3 and 0.
    return {lower % size, (lower + 1) % size, static_cast<float>(position - static_cast<double>(lower))};
}

} // namespace

float evalCpaBrdf(const CarPaintData& paint, const Vector3& light, const Vector3& view)
{
    using Model = CarPaintData::Model;
    const float ior = paint.binderIor;
    const brdf::Refraction in = brdf::refractDirection(kUp, light, 1.0f, ior);
    const brdf::Refraction out = brdf::refractDirection(kUp, view, 1.0f, ior);
    // Under total reflection nothing reaches the lobes; leaving here also comes before the
    // division by the refracted cosine.
    if (paint.model == Model::CpaTarvik || in.isTotalReflection || out.isTotalReflection)
        return 0.0f;
    const auto transmitted = [ior](const brdf::Refraction& ray) {
        return 1.0f - brdf::dielectricReflectance(ray.cosIncident, ray.cosRefracted, 1.0f, ior);
    };
    // For an index of 1.5 this leaves 0.444 of the light.
    const float compression = paint.model == Model::CpaCompressed ? 1.0f / (ior * ior) : 1.0f;
    // The refracted rays point down into the coat, so they are negated for the lobes. The last
    // quotient replaces the inner cosine of the light by the outer one: for light.z = 0.5 and an
    // index of 1.5 the inner cosine is 0.816 and the quotient 0.612.
    return evalCpaLobes(paint, -in.direction, -out.direction) * transmitted(in) * transmitted(out) *
           compression * light.z / in.cosRefracted;
}

std::array<float, 3> interpolateCarPaintBrdfTable(const CarPaintBrdfTable& table, const Vector3& light,
                                                  const Vector3& view)
{
    const auto [half, difference] = brdf::halfDifferenceFrame(view, light, kUp);
    const TexelPair slices = texelsAround(brdf::angleOf(half.z), table.depth());
    const TexelPair rows = texelsAround(brdf::angleOf(difference.z), table.height());
    const TexelPair columns = texelsAroundAzimuth(difference.x, difference.y, table.width());

    std::array<float, 3> color{};
    // Blends two neighbouring columns of one row and slice, and adds them with that row's share.
    const auto add = [&](uint64_t slice, uint64_t row, float weight) {
        const float* lower = table.pixel(columns.lower, row, slice);
        const float* upper = table.pixel(columns.upper, row, slice);
        for (int k = 0; k < 3; ++k)
            color[k] += weight * ((1.0f - columns.fraction) * lower[k] + columns.fraction * upper[k]);
    };
    // The four weights add up to 1: fractions of 0.25 for slices and 0.5 for rows give 0.375 twice
    // and 0.125 twice.
    add(slices.lower, rows.lower, (1.0f - slices.fraction) * (1.0f - rows.fraction));
    add(slices.lower, rows.upper, (1.0f - slices.fraction) * rows.fraction);
    add(slices.upper, rows.lower, slices.fraction * (1.0f - rows.fraction));
    add(slices.upper, rows.upper, slices.fraction * rows.fraction);
    return color;
}

} // namespace zel::decode::carpaint
