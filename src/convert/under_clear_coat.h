#pragma once

#include "brdf/brdf_model.h"

namespace zel::convert {

inline constexpr brdf::Vector3 kNormal{0.0f, 0.0f, 1.0f};

/// A pair of directions as a base sees it below a refractive coat, weighed with the light that gets through.
brdf::GeometryRecord packRefractedRecord(const brdf::LambertBasedBrdfModel& model, float ior,
                                         const brdf::Vector3& light, const brdf::Vector3& view);
/// The light that gets through a coat that bends none, in and out.
float evaluateStraightTransmission(float ior, brdf::Vector3 light, brdf::Vector3 view);

/// Angles from the normal and around it, in degrees.
brdf::Vector3 makeDirection(float polar, float azimuth);

} // namespace zel::convert
