#pragma once

#include <string>

#include "base/smart_enum.h"
#include "container/node_classes.h"

namespace zel::nodes {

using container::ZelRepresentationNode;

struct RepresentationClassWords
{
    enum Value {
        Svbrdf,
        EnergyPreservingSvbrdf,
        Svbsdf,
        CarPaint,
        CarPaint2,
        FactorizedBtf,
        Layered,
        Volumetric,
        TransmissiveLayered
    };
    static constexpr const char* words[] = {
        "SVBRDF",     "EnergyPreservingSVBRDF", "SVBSDF", "CarPaint", "CarPaint2", "FactorizedBTF", "Layered",
        "Volumetric", "TransmissiveLayered"};
};
using RepresentationClass = base::SmartEnum<RepresentationClassWords>;

/// What a representation is as a whole. The parts of one belong to the class of what is around them when
/// `searchAncestors` is set.
RepresentationClass getRepresentationClass(const ZelRepresentationNode& representation, bool searchAncestors);
/// The class that the node's own type stands for; empty for most.
RepresentationClass getImpliedRepresentationClass(const ZelRepresentationNode& representation);
/// The class of the base layer, or of the whole representation when it has no layers.
RepresentationClass collectLayerRepresentationClasses(const ZelRepresentationNode& representation);

std::wstring getDisplayName(const ZelRepresentationNode& representation);
/// The stored description, or else the display name.
std::wstring getRepresentationDescription(const ZelRepresentationNode& representation);

} // namespace zel::nodes
