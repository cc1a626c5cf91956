#pragma once

#include "base/smart_enum.h"
#include "container/node_classes.h"

namespace zel::nodes {

using container::TypedChild;

/// What a sphere geometry measures.
struct SpecularComponentModeWords
{
    enum Value { Diffuse, SpecularExcluded, SpecularIncluded };
    static constexpr const char* words[] = {"Diffuse", "SpecularExcluded", "SpecularIncluded"};
};
using SpecularComponentMode = base::SmartEnum<SpecularComponentModeWords>;

/// The light under which a device measures.
struct MeasurementConditionWords
{
    enum Value { Incandescent, Daylight, UvExcluded, Polarized, Flash, Led, Ambient, Custom };
    static constexpr const char* words[] = {"M0_Incandescent", "M1_Daylight", "M2_UVExcluded", "M3_Polarized",
                                            "Flash",           "LED",         "Ambient",       "Custom"};
};
using MeasurementCondition = base::SmartEnum<MeasurementConditionWords>;

// Children of a measurement geometry:
inline constexpr TypedChild<container::ZelEmitterGeometryNode> kEmitter{"Emitter"};
inline constexpr TypedChild<container::ZelPickupGeometryNode> kPickup{"Pickup"};
inline constexpr TypedChild<container::ZelMeasurementApertureNode> kAperture{"Aperture"};
// Of a device:
inline constexpr TypedChild<container::ZelCollectionNode<container::ZelMeasurementGeometryNode>> kGeometries{
    container::kPrefixed<"Geometries">};
// Of a sample:
inline constexpr TypedChild<container::ZelResourceLookupOperatorNode> kValue{"Value"};

/// The lowest format version that can hold a measurement, a colour specification or a part of one. Their own
/// parts count with the version that they state, or else with what they require.
container::Version getRequiredVersion(const container::ZelVersionedNode& node);

} // namespace zel::nodes
