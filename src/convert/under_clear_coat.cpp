/*
 * Works out how much light a clear coat lets through for a pair of directions, with the normal
 * along z. One function also bends the directions for a refractive coat and packs them for the
 * base's model; the other leaves them straight.
 */
#include "convert/under_clear_coat.h"

#include <memory>

#include "base/immortal.h"
#include "brdf/clear_coat.h"

namespace zel::convert {

using brdf::Vector3;
using Coat = base::Immortal<std::shared_ptr<const brdf::ClearCoatTransmissionModel>>;

brdf::GeometryRecord packRefractedRecord(const brdf::LambertBasedBrdfModel& model, float ior,
                                         const Vector3& light, const Vector3& view)
{
    // This variant leaves out the compression of the solid angle, which `coatScale_` of the texel
    // refit accounts for.
    static Coat coat(
        brdf::createClearCoatTransmissionModel(base::TransmissionModelType::RefractiveDirac,
                                               base::TransmissionModelVariant::NoSolidAngleCompression));
    // Copies, because `evaluate` replaces them by the directions below the coat.
    Vector3 lightBelow = light;
    Vector3 viewBelow = view;
    const float weight = (*coat)->evaluate(kNormal, ior, lightBelow, viewBelow);
    return model.packGeometryRecord(kNormal, 0.0f, weight, lightBelow, viewBelow);
}

float evaluateStraightTransmission(float ior, Vector3 light, Vector3 view)
{
    static Coat coat(
        brdf::createClearCoatTransmissionModel(base::TransmissionModelType::NonRefractiveDirac, {}));
    return (*coat)->evaluate(kNormal, ior, light, view);
}

Vector3 makeDirection(float polar, float azimuth)
{
    // For example, 45 and 90 degrees give (0, 0.707, 0.707).
    constexpr float kDegree = brdf::kPi / 180.0f;
    const float sine = std::sin(polar * kDegree);
    return {sine * std::cos(azimuth * kDegree), sine * std::sin(azimuth * kDegree),
            std::cos(polar * kDegree)};
}

} // namespace zel::convert
