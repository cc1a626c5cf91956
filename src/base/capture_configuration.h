#pragma once

namespace zel::base {

// The parameters of a capture configuration: columns of a representation's tables of light and view
// directions, and keys by which measured data is looked up.
inline constexpr char kCameraId[] = "CameraID";
inline constexpr char kLampId[] = "LampID";
inline constexpr char kLightTableId[] = "LLSID";
inline constexpr char kLightTableAngle[] = "LLSAngle";
inline constexpr char kRotation[] = "Rotation";

} // namespace zel::base
