#pragma once

#include <algorithm>
#include <map>
#include <string>
#include <string_view>

#include "base/text.h"

namespace zel::base {

// The parameters of a capture configuration: columns of a representation's tables of light and view
// directions, and keys by which measured data is looked up.
inline constexpr char kCameraId[] = "CameraID";
inline constexpr char kLampId[] = "LampID";
inline constexpr char kLightTableId[] = "LLSID";
inline constexpr char kLightTableAngle[] = "LLSAngle";
inline constexpr char kRotation[] = "Rotation";

using CaptureParameters = std::map<std::string, double>;

/// Whatever the case of the name; 0 when it is missing.
inline double lookupCaptureParameter(const CaptureParameters& parameters, std::string_view name)
{
    const auto found = std::ranges::find_if(
        parameters, [name](const auto& parameter) { return equalsIgnoringCase(parameter.first, name); });
    return found == parameters.end() ? 0.0 : found->second;
}

} // namespace zel::base
