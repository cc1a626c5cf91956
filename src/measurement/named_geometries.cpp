/*
 * Builds the Geometry values of common instrument layouts from angles or directions. Each make
 * function fills in the emitter, the pickup and the aperture, and makes up a name from angles when
 * the given one is empty; the sphere instead adds an ending to its base name. No state is shared
 * between them.
 */
#include "measurement/named_geometries.h"

#include "base/string_stream.h"

namespace zel::measurement {

namespace {

std::wstring formatDegrees(double angle)
{
    base::UOStringStream text;
    text << angle << L"\u00b0";
    return text.str();
}

} // namespace

Geometry makeMultiAngleGeometry(const BidirectionalAngles& angles, Aperture aperture, std::wstring name)
{
    const Directions directions = directionsFromAngles(angles);
    // The name is read back from the finished directions, so it follows what is stored, however
    // the angles were given.
    if (name.empty())
        name = formatAngles(anglesFromDirections(directions));
    return {.emitter = SingleDirection{directions.emitter},
            .pickup = directions.pickup,
            .aperture = std::move(aperture),
            .name = std::move(name)};
}

Geometry makeAnnularGeometry(double inclination, double pickupAngle, Aperture aperture, std::wstring name)
{
    if (name.empty())
        name = formatDegrees(inclination) + L"/" + formatDegrees(pickupAngle);
    // A ring looks the same from every azimuth, so 0 will do for the pickup.
    return {.emitter = IdealAnnularIllumination{inclination},
            .pickup = makeDirection(pickupAngle, 0),
            .aperture = std::move(aperture),
            .name = std::move(name)};
}

Geometry makeGlossGeometry(const Direction& emitter, Aperture aperture, std::wstring name)
{
    if (name.empty())
        name = formatDegrees(getPolarAngle(emitter));
    return {.emitter = SingleDirection{emitter},
            .pickup = mirrorAboutNormal(emitter),
            .aperture = std::move(aperture),
            .name = std::move(name),
            .standard = StandardGeometry::AstmD523Gloss};
}

Geometry makeSphereGeometry(const Direction& pickup, Aperture aperture, const std::wstring& baseName,
                            double specularExcludedApexAngle)
{
    IdealDiffuseIllumination sphere;
    // An apex angle of 0 leaves excludedCone empty, which also decides the name: "d8" with 5 gives
    // "d8/spex", with 0 "d8/spin".
    if (specularExcludedApexAngle > 0)
        sphere.excludedCone = {mirrorAboutNormal(pickup), specularExcludedApexAngle};
    return {.emitter = sphere,
            .pickup = pickup,
            .aperture = std::move(aperture),
            .name = baseName + (sphere.excludedCone ? L"/spex" : L"/spin")};
}

} // namespace zel::measurement
