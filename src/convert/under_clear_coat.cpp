#include "convert/under_clear_coat.h"

#include "brdf/clear_coat.h"

namespace zel::convert {

using brdf::Vector3;

PairUnderCoat makePairUnderCoat(const brdf::LambertBasedBrdfModel& model, float ior, const Vector3& light,
                                const Vector3& view)
{
    using enum base::TransmissionModelTypeWords::Value;
    static const auto refractive = brdf::createClearCoatTransmissionModel(
        RefractiveDirac, base::TransmissionModelVariant::NoSolidAngleCompression);
    static const auto straight = brdf::createClearCoatTransmissionModel(NonRefractiveDirac, {});

    constexpr Vector3 kNormal{0.0f, 0.0f, 1.0f};
    Vector3 lightBelow = light;
    Vector3 viewBelow = view;
    const float weight = refractive->evaluate(kNormal, ior, lightBelow, viewBelow);
    PairUnderCoat pair{model.packGeometryRecord(kNormal, 0.0f, weight, lightBelow, viewBelow),
                       model.packGeometryRecord(kNormal, 0.0f, 1.0f, light, view), 0.0f};
    pair.transmission = straight->evaluate(kNormal, ior, lightBelow = light, viewBelow = view);
    return pair;
}

Vector3 makeDirection(float polar, float azimuth)
{
    constexpr float kDegree = brdf::kPi / 180.0f;
    const float sine = std::sin(polar * kDegree);
    return {sine * std::cos(azimuth * kDegree), sine * std::sin(azimuth * kDegree),
            std::cos(polar * kDegree)};
}

} // namespace zel::convert
