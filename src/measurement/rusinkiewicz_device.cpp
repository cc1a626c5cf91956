/*
 * Describes a virtual instrument by walking a grid of half and difference angles and turning each
 * grid point into a pair of view and light directions. Pairs that lean too far from the normal are
 * dropped, and each of the rest becomes a geometry with one lamp and one view. The first geometry
 * kept serves as the preview.
 */
#include "measurement/rusinkiewicz_device.h"

#include "base/string_stream.h"
#include "brdf/half_difference.h"

namespace zel::measurement {

namespace {

/// Step `index` of `count` over a range, without its end.
double angleAt(uint64_t index, uint64_t count, double range)
{
    // Three steps over 90 degrees give 0, 30 and 60. Over a full turn, leaving out the end keeps
    // 360 from repeating 0. A count of 0 never gets here, because the loops don't run then.
    return range * static_cast<double>(index) / static_cast<double>(count);
}

std::wstring describe(const RusinkiewiczSteps& steps, double largestAngle)
{
    base::UOStringStream text;
    text << L"Simulated (#thetaHalf " << steps.thetaHalf << L", #thetaDiff " << steps.thetaDiff
         << L", #phiDiff " << steps.phiDiff << L", #athresh " << std::fixed << largestAngle << L")";
    return text.str();
}

} // namespace

DeviceDescription makeRusinkiewiczDeviceDescription(const RusinkiewiczSteps& steps, double largestAngle)
{
    DeviceDescription device{.kind = DeviceDescription::Kind::MultiAngle,
                             .manufacturer = L"Generic",
                             .model = L"RusinkiewiczDevice",
                             .extraTexts = {describe(steps, largestAngle)}};
    constexpr double kRounding = 1e-6; // the largest angle itself belongs to the range
    // The z of a unit vector is the cosine of its angle to the normal, which falls as the angle
    // grows: 60 degrees put the limit just below 0.5.
    const double lowest = std::cos(toRadians(largestAngle)) - kRounding;
    const Aperture aperture = device.createAperture();
    for (uint64_t i = 0; i < steps.thetaHalf; ++i) {
        const brdf::Vector3 half = toVector3(makeDirection(angleAt(i, steps.thetaHalf, 90), 0));
        // One index covers both difference angles, phiDiff fastest: with 4 phiDiff steps, j = 7 is
        // thetaDiff step 1 and phiDiff step 3.
        for (uint64_t j = 0; j < steps.thetaDiff * steps.phiDiff; ++j) {
            const Direction difference = makeDirection(angleAt(j / steps.phiDiff, steps.thetaDiff, 90),
                                                       angleAt(j % steps.phiDiff, steps.phiDiff, 360));
            const auto [view, light] =
                brdf::directionsFromHalfDifference({half, toVector3(difference)}, {0, 0, 1});
            // Both directions have to stay in range. A skipped pair still uses up its j, so the
            // numbers in the names can have gaps.
            if (std::min(view.z, light.z) < lowest)
                continue;
            // Geometries without an illumination equal none, so there is no need to look for equal ones.
            device.geometries.push_back(std::make_shared<Geometry>(
                Geometry{.emitter = SingleDirection{{light.x, light.y, light.z}},
                         .pickup = {view.x, view.y, view.z},
                         .aperture = aperture,
                         .name = L"V" + std::to_wstring(i) + L"_L" + std::to_wstring(j)}));
        }
    }
    // When no pair is kept, the preview stays unset.
    if (!device.geometries.empty())
        device.previewGeometry = device.geometries.front();
    return device;
}

} // namespace zel::measurement
