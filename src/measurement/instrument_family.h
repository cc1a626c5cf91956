#pragma once

#include "base/smart_enum.h"
#include "measurement/instrument.h"

namespace zel::measurement {

/// A family of hand-held multi-angle instruments, under all names by which its models are sold.
struct QD5xModelWords
{
    enum Value { QD51, QD51B, QD51Oem, QD52, QD54, VT54, VW54, QD56, VT56, QD58, VT58 };
    static constexpr const char* words[] = {"QD51", "QD51_B", "QD51_OEM", "QD52", "QD54", "VT54",
                                            "VW54", "QD56",   "VT56",     "QD58", "VT58"};
};
using QD5xModel = base::SmartEnum<QD5xModelWords>;

/// With the geometries that the model measures; none for an unknown model.
DeviceDescription makeQD5xDeviceDescription(QD5xModel model, std::wstring serialNumber);

/// The largest model with a few geometries more, nearer to the light's mirror direction. No such instrument
/// exists: it serves to look at decoded materials.
DeviceDescription makeQD58UnofficialGeometriesDeviceDescription(std::wstring serialNumber);

} // namespace zel::measurement
