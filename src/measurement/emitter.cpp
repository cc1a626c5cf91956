/*
 * Turns a description of the light into weighted random directions, and into the factor that makes
 * a measured value a reflectance factor. Both public functions visit the variant, so each kind of
 * source needs an overload of drawDirection and one of getReflectanceNormalization.
 */
#include "measurement/emitter.h"

#include <algorithm>
#include <stdexcept>

namespace zel::measurement {

namespace {

constexpr double kPi = std::numbers::pi;

Direction drawDirection(const SingleDirection& source, std::mt19937&)
{
    return source.direction;
}

Direction drawDirection(const IdealAnnularIllumination& source, std::mt19937& engine)
{
    return makeDirection(source.inclination, 360 * base::drawUniform(engine));
}

Direction drawFromHemisphere(std::mt19937& engine)
{
    // A uniform height makes the directions uniform over the solid angle, because slices of a
    // sphere with equal height have equal areas.
    const double z = base::drawUniform(engine);
    const double r = std::sqrt(std::max(0.0, 1 - z * z));
    const double phi = 2 * kPi * base::drawUniform(engine);
    return {r * std::cos(phi), r * std::sin(phi), z};
}

Direction drawDirection(const IdealDiffuseIllumination& source, std::mt19937& engine)
{
    Direction drawn = drawFromHemisphere(engine);
    if (!source.excludedCone)
        return drawn;
    const Direction& axis = source.excludedCone->axis;
    // The apex angle spans the whole cone, so 10 degrees exclude what lies within 5 degrees of the
    // axis.
    const double limit = std::cos(toRadians(source.excludedCone->apexAngle / 2));
    // A cone may leave nothing of the hemisphere. Then the direction that is farthest from its axis has to
    // do.
    constexpr int kMaxDraws = 1000;
    for (int i = 1; i < kMaxDraws && drawn.dot(axis) > limit; ++i) {
        const Direction other = drawFromHemisphere(engine);
        // A draw outside the cone has a smaller cosine than one inside, so it replaces that one
        // and ends the loop. Directions accepted this way stay uniform over what the cone leaves.
        if (other.dot(axis) < drawn.dot(axis))
            drawn = other;
    }
    return drawn;
}

/// The value that a perfectly white sample has.
double getReflectanceNormalization(const SingleDirection& source)
{
    return source.direction.z() / kPi;
}

double getReflectanceNormalization(const IdealAnnularIllumination& source)
{
    return std::cos(toRadians(source.inclination)) / kPi;
}

double getReflectanceNormalization(const IdealDiffuseIllumination&)
{
    return 1;
}

} // namespace

std::vector<DirectionSample> sampleDirections(const SampleSource& source, size_t count, std::mt19937& engine)
{
    // This has to come before the loop, where the weights are 1 / count.
    if (std::holds_alternative<SingleDirection>(source))
        count = 1;
    std::vector<DirectionSample> samples;
    samples.reserve(count);
    for (size_t i = 0; i < count; ++i)
        samples.push_back({std::visit([&](const auto& own) { return drawDirection(own, engine); }, source),
                           1.0 / static_cast<double>(count)});
    return samples;
}

float reflectanceFactorScale(const SampleSource& emitter)
{
    const double normalization =
        std::visit([](const auto& own) { return getReflectanceNormalization(own); }, emitter);
    constexpr double kHorizon = 1e-6; // also of directions with rounded angles
    // The negated comparison also throws for NaN. Light at 45 degrees has a normalization of about
    // 0.225, which makes the factor about 4.44.
    if (!(normalization > kHorizon))
        throw std::runtime_error("no reflectance factors for light from the horizon or below");
    return static_cast<float>(1 / normalization);
}

} // namespace zel::measurement
