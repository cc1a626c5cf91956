#pragma once

#include "brdf/brdf_model.h"

namespace zel::convert {

/// A pair of directions over a coated base, as the base sees it.
struct PairUnderCoat
{
    brdf::GeometryRecord refracted; ///< bent by the coat, and weighed with the light that gets through
    brdf::GeometryRecord straight;  ///< below a coat that doesn't bend light, with the weight 1
    float transmission;             ///< what such a coat lets through, in and out
};

/// The normal is z.
PairUnderCoat makePairUnderCoat(const brdf::LambertBasedBrdfModel& model, float ior,
                                const brdf::Vector3& light, const brdf::Vector3& view);

/// Angles from the normal and around it, in degrees.
brdf::Vector3 makeDirection(float polar, float azimuth);

} // namespace zel::convert
