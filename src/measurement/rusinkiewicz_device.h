#pragma once

#include "measurement/instrument.h"

namespace zel::measurement {

/// The steps over the range of each angle of a half vector and of the difference vector around it.
struct RusinkiewiczSteps
{
    uint64_t thetaHalf, thetaDiff, phiDiff;
};

/// An instrument that exists only in simulations: it measures all pairs of directions up to `largestAngle`
/// from the normal, densest around the mirror direction, where paints change most.
DeviceDescription makeRusinkiewiczDeviceDescription(const RusinkiewiczSteps& steps, double largestAngle);

} // namespace zel::measurement
