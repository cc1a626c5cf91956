/*
 * Finds the lowest format version that can hold a node by walking down to its parts.
 * getRequiredVersion dispatches on the class of the node to a needsOf overload, which gives the
 * minimum of the class itself and the parts that count as well. The highest version among them
 * wins. The overloads only collect parts, and all comparing and descending happens in
 * getRequiredVersion.
 */
#include "nodes/measurement_nodes.h"

#include <algorithm>
#include <vector>

#include "container/node_dispatch.h"
#include "container/node_paths.h"
#include "nodes/color_spec_datasets.h"
#include "nodes/lookup_writing.h"

namespace zel::nodes {
namespace {

using container::Version;
using container::ZelVersionedNode;

struct Needs
{
    Version itself{1, 8, 0};                      ///< in which measurements came in
    std::vector<const ZelVersionedNode*> parts{}; ///< null for a missing one
};

// Overload resolution falls back to this one for a class without a closer overload, which leaves
// 1.8.0 and no parts.
Needs needsOf(const ZelVersionedNode&)
{
    return {};
}

Needs needsOf(const ZelColorSpecNode& spec)
{
    const bool isSpectral = readColorSpecNodeType(spec) == base::ColorSpecType::Spectral;
    return {isSpectral ? Version{1, 6, 1} : Version{1, 0, 0}};
}

Needs needsOf(const container::ZelMeasurementGeometryNode& geometry)
{
    return {{1, 0, 0}, {geometry.find(kEmitter), geometry.find(kPickup), geometry.find(kAperture)}};
}

Needs needsOf(const container::ZelFixedGeometryDeviceSpecNode& device)
{
    Needs needs;
    if (const auto* geometries = device.find(kGeometries))
        for (const std::string& name : geometries->listChildNames())
            needs.parts.push_back(geometries->getChild<container::ZelMeasurementGeometryNode>(name));
    return needs;
}

Needs needsOf(const container::ZelVesDeviceSpecNode&)
{
    return {{1, 100, 0}}; // above every version so far
}

Needs needsOf(const container::ZelMeasurementSampleNode& sample)
{
    // The geometry is reached through a link. A target of another class casts to null, which
    // getRequiredVersion skips like a missing part.
    const auto* value = sample.find(kValue);
    return {{1, 8, 0},
            {dynamic_cast<container::ZelMeasurementGeometryNode*>(resolveLinkDataset(sample, "Geometry")),
             value ? findResourceColorSpecNode(*value) : nullptr}};
}

Needs needsOf(const container::ZelMeasurementNode& measurement)
{
    Needs needs;
    if (const auto* samples = measurement.find(container::kMeasurementSamples))
        for (size_t i = 0; i < samples->getNumChildren(); ++i)
            needs.parts.push_back(samples->getElement(i));
    return needs;
}

} // namespace

Version getRequiredVersion(const ZelVersionedNode& node)
{
    const Needs needs = container::dispatch(node, [](const auto& own) { return needsOf(own); });
    Version required = needs.itself;
    // A part that states its version isn't walked any further. A geometry (1.0.0) whose pickup
    // states 1.6.1 requires 1.6.1, whatever lies below the pickup.
    for (const ZelVersionedNode* part : needs.parts)
        if (part)
            required =
                std::max(required, part->hasVersion() ? part->getVersion() : getRequiredVersion(*part));
    return required;
}

} // namespace zel::nodes
