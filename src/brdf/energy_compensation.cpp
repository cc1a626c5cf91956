/*
 * Computes the light that a single-reflection lobe misses and the share left for the diffuse part.
 * For the first, a variant picks a fit or table for the losses per direction and on average, and
 * these combine into a term that MultipleScattering later scales by the Fresnel factor. The
 * diffuse share is computed separately, from tables or from a Schlick approximation. Both multiply
 * a light and a view factor and divide by an average, so their products don't change when the
 * directions are swapped.
 */
#include "brdf/energy_compensation.h"

#include <cmath>

#include "brdf/albedo_tables.h"
#include "brdf/fresnel.h"

namespace zel::brdf {
namespace {

using base::EnergyCompensationVariant;

/// The shares of light that a lobe of mirrors loses: for each direction, and on average over all.
struct Losses
{
    float light;
    float view;
    float average;
};

// The fits may leave the range 0 to 1 for a direction; evaluateMultipleScattering clamps them.
Losses fittedByPolynomials(float cosLight, float cosView, float alpha)
{
    const float p = ((0.73343f * alpha - 2.6175f) * alpha + 2.772f) * alpha - 0.20277f;
    const auto loss = [&](float mu) {
        const float q = (((4.51786f * mu - 13.70343f) * mu + 15.8884f) * mu - 9.11369f) * mu + 3.09507f;
        return 1.4594f * alpha * mu * p * q;
    };
    // The polynomial yields the negative loss: at alpha = 1 it is about -0.59, hence the sign
    // change in the result.
    const float average = alpha * (-0.113f + alpha * (-1.8695f + alpha * (2.2268f - 0.83397f * alpha)));
    return {loss(cosLight), loss(cosView), std::max(0.0f, -average)};
}

Losses fittedByRationals(float cosLight, float cosView, float alpha)
{
    const double a1 = alpha;
    // The coefficients belong to half powers of alpha: a0 is its root, a2 is alpha^1.5 and a3 is
    // alpha^2.
    const double a0 = std::sqrt(a1);
    const double a2 = a1 * a0;
    const double a3 = a1 * a1;
    const double numerator = 4.07985 * a0 - 11.5295 * a1 + 18.4967 * a2 - 9.23618 * a3;
    const double denominator = 3.1434 * a0 - 7.47567 * a1 + 13.0482 * a2 - 7.0401 * a3;
    const auto sixthPower = [](double v) {
        const double cube = v * v * v;
        return cube * cube;
    };
    const auto loss = [&](double mu) {
        const double root = std::sqrt(mu);
        const double a = sixthPower(numerator - 0.170718 * root) * root * std::sqrt(root);
        const double b = sixthPower(denominator + 0.0632331 * mu) + mu * mu;
        // With such a small b the quotient would exceed 100, so it is cut to 1 at once. When alpha
        // and mu are both 0, a / b is not a number, and std::max then returns its first argument:
        // 0.0 has to stay in front.
        return a > 1e-5 && b < 1e-7 ? 1.0f : static_cast<float>(std::max(0.0, a / b));
    };
    const float beta = std::sqrt(alpha);
    // At alpha = 1 this gives about 0.592, close to the polynomial fit.
    const float average = 0.592665f * alpha * beta / (1.0f - 1.47034f * beta + 1.47196f * alpha);
    return {loss(cosLight), loss(cosView), std::max(0.0f, average)};
}

Losses tabulated(float cosLight, float cosView, float alpha)
{
    // The tables are indexed by the root of alpha and hold what is reflected, so each loss is one
    // minus the entry.
    const float beta = std::sqrt(alpha);
    return {1.0f - lookupTable32x32(beta, cosLight), 1.0f - lookupTable32x32(beta, cosView),
            std::max(0.0f, 1.0f - lookupTable32(beta))};
}

Losses evaluateLosses(EnergyCompensationVariant variant, float cosLight, float cosView, float alpha)
{
    switch (variant.value()) {
    case EnergyCompensationVariant::KullaConty2017:
        return fittedByRationals(cosLight, cosView, alpha);
    case EnergyCompensationVariant::Dassault2019:
        return fittedByPolynomials(cosLight, cosView, alpha);
    case EnergyCompensationVariant::TabulatedAlbedos:
        return tabulated(cosLight, cosView, alpha);
    default:
        // Zero losses make evaluateMultipleScattering return its default, which adds no light.
        return {};
    }
}

} // namespace

MultipleScattering evaluateMultipleScattering(EnergyCompensationVariant variant, float cosLight,
                                              float cosView, float alpha)
{
    const Losses losses = evaluateLosses(variant, cosLight, cosView, alpha);
    const float product = std::clamp(losses.light, 0.0f, 1.0f) * std::clamp(losses.view, 0.0f, 1.0f);
    // This keeps the division below away from a vanishing average. The default result has lobe 0
    // and average albedo 1, so it gives 0 for every finite F0 and amount.
    if (losses.average < 1e-5f || product < 1e-5f)
        return {};
    // Losses of 0.2 for both directions and on average, with cosLight = 1, give 0.04 / 0.2 / pi,
    // about 0.064, and an average albedo of 0.8.
    return {cosLight * product * kInversePi / losses.average, 1.0f - losses.average};
}

float evaluateDiffuseShare(EnergyCompensationVariant variant, float cosLight, float cosView, float alpha,
                           float f0)
{
    if (variant == EnergyCompensationVariant::TabulatedAlbedos) {
        const float beta = std::sqrt(alpha);
        const float average = 1.0f - lookupTable16x16(f0, beta);
        const auto left = [&](float mu) { return std::max(0.0f, 1.0f - lookupTable16x16x16(f0, beta, mu)); };
        return average < 1e-5f ? 0.0f : left(cosLight) * left(cosView) / average;
    }
    // Between a mirror, whose reflectance depends on the angle, and a surface so rough that it doesn't.
    const float smooth = schlickWeight(alpha);
    // At alpha = 0 smooth is 1 and this is 0. At alpha = 1 only this remains: F0 = 0.04 gives
    // about 0.086, so left is 0.914 for every angle.
    const float rough = (0.95238f * f0 + 0.04762f) * (1.0f - smooth);
    const auto left = [&](float mu) {
        return std::max(0.0f, 1.0f - (f0 + (1.0f - f0) * schlickWeight(mu)) * smooth - rough);
    };
    // F0 = 1 makes the average 0, and the check below then returns no diffuse light instead of
    // dividing by it.
    const float average = 1.0f - f0 + (0.33263f * alpha + 0.072359f) * (1.0f - f0) * f0;
    return average < 1e-5f ? 0.0f : left(cosLight) * left(cosView) / average;
}

} // namespace zel::brdf
