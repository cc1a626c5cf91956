/*
 * Brings a free variable into its bounds. transformBoundedParameter first settles equal bounds and
 * values that aren't finite, so the helper for each mapping sees finite input and unequal bounds,
 * and it limits their results again.
 */
#include "brdf/bounded_parameters.h"

#include <stdexcept>

namespace zel::brdf {
namespace {

float wrapPeriodically(float x, float lower, float upper)
{
    // std::fmod keeps the sign of x - lower, so values below the range count back from its upper
    // end: in [0, 1], -0.25 gives 0.75.
    return std::fmod(x - lower, upper - lower) + (x < lower ? upper : lower);
}

float reflect(float x, float lower, float upper)
{
    if (std::isinf(lower))
        return x > upper ? 2.0f * upper - x : x;
    if (std::isinf(upper))
        return x < lower ? 2.0f * lower - x : x;
    // Every second interval runs backwards. Which one x is in stays a float: it may exceed any integer.
    const float interval = std::floor(std::abs(x - lower) / (upper - lower)) + (x < lower ? 1.0f : 0.0f);
    const float wrapped = wrapPeriodically(x, lower, upper);
    // In [0, 1], 1.25 lies in interval 1 and wraps to 0.25, which is mirrored to 0.75.
    return std::fmod(interval, 2.0f) == 0.0f ? wrapped : upper + lower - wrapped;
}

float mapSmoothly(float x, float lower, float upper)
{
    const bool hasLower = std::isfinite(lower);
    const bool hasUpper = std::isfinite(upper);
    if (hasLower && hasUpper)
        return lower + (upper - lower) * (std::sin(x) + 1.0f) / 2.0f;
    // With a single finite bound the curve touches it at x = 0 and moves away on both sides.
    if (hasUpper)
        return upper + 1.0f - std::sqrt(x * x + 1.0f);
    return hasLower ? lower - 1.0f + std::sqrt(x * x + 1.0f) : x;
}

float mapQuadratically(float x, float lower, float upper)
{
    if (std::isinf(lower) || std::isinf(upper))
        throw std::runtime_error("Not implemented!");
    // Beyond x = 1 or -1 this leaves the range, and the caller's limit holds it at `upper`.
    return lower + (upper - lower) * x * x;
}

} // namespace

float transformBoundedParameter(float x, float lower, float upper, BoundMapping mapping)
{
    if (lower == upper)
        return lower;
    const Bounds bounds{lower, upper};
    if (!std::isfinite(x))
        return bounds.limit(x);
    switch (mapping) {
    case BoundMapping::Limit:
        break;
    case BoundMapping::Reflect:
        return bounds.limit(reflect(x, lower, upper));
    case BoundMapping::Smooth:
        return bounds.limit(mapSmoothly(x, lower, upper));
    case BoundMapping::Quadratic:
        return bounds.limit(mapQuadratically(x, lower, upper));
    case BoundMapping::Periodic:
        return bounds.limit(wrapPeriodically(x, lower, upper));
    }
    return bounds.limit(x);
}

} // namespace zel::brdf
