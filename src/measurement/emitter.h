#pragma once

#include <optional>
#include <variant>
#include <vector>

#include "base/random_engines.h"
#include "measurement/direction.h"

namespace zel::measurement {

// From where an instrument lights a sample.

/// A distant lamp.
struct SingleDirection
{
    Direction direction;
};

/// A ring of light whose directions are all equally far from the normal.
struct IdealAnnularIllumination
{
    double inclination;
};

/// An integrating sphere: the same light from the whole hemisphere.
struct IdealDiffuseIllumination
{
    /// A trap in the sphere, through which no light comes.
    struct ExcludedCone
    {
        Direction axis;
        double apexAngle;
    };

    bool isTransmission = false; ///< the sphere is on the far side of the sample
    /// Around the mirror image of the view, for a measurement without specular reflection.
    std::optional<ExcludedCone> excludedCone = {};
};

using SampleSource = std::variant<SingleDirection, IdealAnnularIllumination, IdealDiffuseIllumination>;

struct DirectionSample
{
    Direction direction;
    double weight;
};

/// Directions of the light, uniform over its solid angle, whose weights add up to 1: `count` of them, but
/// always one for a single direction.
std::vector<DirectionSample> sampleDirections(const SampleSource& source, size_t count,
                                              std::mt19937& engine = base::sampleSourceEngine());

/// What a measured value is multiplied by to become a reflectance factor, which is 1 for a perfectly white
/// sample. Throws std::runtime_error when the light doesn't reach the sample's face.
float reflectanceFactorScale(const SampleSource& emitter);

} // namespace zel::measurement
