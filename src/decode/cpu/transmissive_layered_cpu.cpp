/*
 * Loads a stack of coats over an SVBRDF into the surface that SvbrdfCPUBase evaluates, so only
 * loading and the check for support differ here. Both loading methods first test class and
 * version, then pass loadLayers to loadSvbrdf as the step that fills the material. A null or
 * unsupported item gives false, while exceptions from reading or building the layers reach the
 * caller.
 */
#include "decode/cpu/transmissive_layered_cpu.h"

#include "base/logging.h"
#include "base/task_progress.h"
#include "brdf/layers/layered_representation.h"
#include "items/material_item.h"
#include "nodes/representation_class.h"
#include "nodes/representation_nodes.h"

namespace zel::decode {

using nodes::RepresentationClass;

namespace {

/// Leaves a record either way.
bool isTransmissiveLayered(const items::ZelRepresentationItem& item)
{
    if (!item.isVersionSupported() || item.representationClass != RepresentationClass::TransmissiveLayered) {
        logUnsupportedRepresentation(item.representationClass, item.version);
        return false;
    }
    ZEL_LOG(base::decodeLogger, Info,
            "Creating CPU decoder for Zel representation: " << item.representationClass.orEmptyWideString()
                                                            << " (" << item.description << ")");
    return true;
}

void loadLayers(Svbrdf& svbrdf, items::ZelRepresentationItem& item, const color::ColorSpecPointer& target,
                base::ProgressListener* listener)
{
    // Each step reports from 0 to 1 on its own, and these map the two onto the halves of the
    // whole: reading that is half done shows as 0.25.
    const base::SubProgress reading(listener, 0.0, 0.5);
    const base::SubProgress building(listener, 0.5, 1.0);
    svbrdf.loadTransmissiveLayered(brdf::readLayeredRepresentation(item, reading.listener()), target,
                                   building.listener());
}

} // namespace

// The base is the last layer, element 2 of 3, and must itself be an SVBRDF. A missing or empty
// list of layers leaves it null, which gives false. The coats above it aren't examined here.
bool TransmissiveLayeredCPU::canDecode(const container::ZelRepresentationNode& representation) const
{
    if (nodes::getRepresentationClass(representation, true) != RepresentationClass::TransmissiveLayered)
        return false;
    const auto* layers = nodes::findLayers(representation);
    const size_t numLayers = layers ? layers->getNumChildren() : 0;
    const auto* base = numLayers > 0 ? layers->getElement(numLayers - 1) : nullptr;
    return base && SvbrdfCPUBase::canDecode(*base);
}

bool TransmissiveLayeredCPU::loadFromNode(container::ZelRepresentationNode& representation,
                                          const color::ColorSpecPointer& target, base::TextureOrigin origin,
                                          base::ProgressListener* listener)
{
    ZEL_LOG(base::decodeLogger, Info,
            "Loading data for Zel representation " << describeForLog(representation));
    auto material = std::make_unique<items::ZelMaterialItem>(&representation);
    items::ZelRepresentationItem* item = material->getChild(0);
    // The item comes from `material`, which this drops at its end, so the item must not be used
    // once loadSvbrdf has called it.
    const auto load = [&](Svbrdf& svbrdf) {
        loadLayers(svbrdf, *item, target, listener);
        material = nullptr; // which would keep mip levels that nobody evaluates
    };
    return item && isTransmissiveLayered(*item) && loadSvbrdf(load, origin);
}

bool TransmissiveLayeredCPU::createFromItem(items::ZelRepresentationItem* item,
                                            const color::ColorSpecPointer& target, base::TextureOrigin origin,
                                            base::ProgressListener* listener)
{
    const auto load = [&](Svbrdf& svbrdf) { loadLayers(svbrdf, *item, target, listener); };
    // The order matters: `load` dereferences the item, and runs only after the null check and the
    // check for support have passed.
    return item && isTransmissiveLayered(*item) && loadSvbrdf(load, origin);
}

} // namespace zel::decode
