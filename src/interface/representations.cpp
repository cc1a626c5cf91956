/*
 * Finds the representations of a material or a file, steps into their layers, and tells versions
 * and decoder support. Overloads that take a file and a material ID only look up the material and
 * forward to the material overload, so the null handling sits in one place. Layers come back as
 * ordinary representation handles, which means that the version and support functions accept them
 * too. Decoder support is asked in two stages: the version has to be supported before a decoder's
 * registry is consulted.
 */
#include <zel/decoding/representations.h>

#include <zel/decoding/file.h>

#include "container/material_node.h"
#include "decode/cpu/decoder_registry.h"
#include "decode/texture/decoder_registry.h"
#include "interface/handles.h"
#include "interface/text_output.h"
#include "items/format_version_rules.h"
#include "nodes/representation_nodes.h"

namespace zel::decoding::v1_9 {
namespace {

using namespace interface;

// Serves materials and layers alike. A missing list or a negative index gives null here; an index
// past the end is left to getElement.
ZelRepresentationHandle* findElement(const nodes::OperandEnumerationNode* list, int index)
{
    return list && index >= 0 ? handleOn<ZelRepresentationHandle>(list->getElement(index)) : nullptr;
}

const nodes::OperandEnumerationNode* findLayers(ZelRepresentationHandle* handle)
{
    const auto* representation = nodeOf(handle);
    return representation ? nodes::findLayers(*representation) : nullptr;
}

} // namespace

// A missing material and a material without a list of representations both count as 0.
int zelGetNumberOfRepresentations(ZelMaterialHandle* hZelMaterial)
{
    return guarded("zelGetNumberOfRepresentations", 0, [&] {
        const auto* material = nodeOf(hZelMaterial);
        const auto* representations = material ? material->getRepresentations() : nullptr;
        return representations ? checkedCount(representations->getNumChildren()) : 0;
    });
}

// Whatever handle the ID search gives is passed on unchecked, as the material overload takes null
// and answers 0.
int zelGetNumberOfRepresentations(ZelFileHandle* hZelFile, const char* sMaterialID)
{
    return zelGetNumberOfRepresentations(zelFindMaterialByIDString(hZelFile, sMaterialID));
}

ZelRepresentationHandle* zelGetRepresentation(ZelMaterialHandle* hZelMaterial, int iRepresentationIndex)
{
    return guarded<ZelRepresentationHandle*>("zelGetRepresentation", nullptr, [&] {
        const auto* material = nodeOf(hZelMaterial);
        return material ? findElement(material->getRepresentations(), iRepresentationIndex) : nullptr;
    });
}

ZelRepresentationHandle* zelGetRepresentation(ZelFileHandle* hZelFile, const char* sMaterialID,
                                              int iRepresentationIndex)
{
    return zelGetRepresentation(zelFindMaterialByIDString(hZelFile, sMaterialID), iRepresentationIndex);
}

// The choice is made by the material node itself; this function only turns its answer into a
// handle.
ZelRepresentationHandle* zelGetBestSDKSupportedRepresentation(ZelMaterialHandle* hZelMaterial)
{
    return guarded<ZelRepresentationHandle*>("zelGetBestSDKSupportedRepresentation", nullptr, [&] {
        const auto* material = nodeOf(hZelMaterial);
        return material ? handleOn<ZelRepresentationHandle>(material->getPreferredRepresentation()) : nullptr;
    });
}

// A second name for zelGetBestSDKSupportedRepresentation. The file overloads below end here, so
// all of them follow the same choice.
ZelRepresentationHandle* zelGetPreferredRepresentation(ZelMaterialHandle* hZelMaterial)
{
    return zelGetBestSDKSupportedRepresentation(hZelMaterial);
}

// A null ID means that the material doesn't matter and starts the search over the whole file. An
// ID that is given, even an empty one, is looked up, and a failed look-up doesn't fall back to
// other materials.
ZelRepresentationHandle* zelGetPreferredRepresentation(ZelFileHandle* hZelFile, const char* sMaterialID)
{
    return sMaterialID ? zelGetPreferredRepresentation(zelFindMaterialByIDString(hZelFile, sMaterialID))
                       : zelGetPreferredRepresentation(hZelFile);
}

ZelRepresentationHandle* zelGetPreferredRepresentation(ZelFileHandle* hZelFile)
{
    // A default material settles the matter: if it has no preferred representation, the result is
    // null and the other materials aren't tried.
    if (ZelMaterialHandle* material = zelGetDefaultMaterial(hZelFile))
        return zelGetPreferredRepresentation(material);
    // Without a default, the first material with a preferred representation wins. If material 0
    // has none and material 1 has one, the loop returns at i = 1 and never asks material 2.
    for (int i = 0; i < zelGetNumberOfMaterials(hZelFile); ++i)
        if (auto* representation = zelGetPreferredRepresentation(zelGetMaterial(hZelFile, i)))
            return representation;
    return nullptr;
}

// Representations without layers give 0, the same as a missing node, so 0 can be read as nothing
// to step into.
int zelGetNumberOfRepresentationLayers(ZelRepresentationHandle* hZelRepresentation)
{
    return guarded("zelGetNumberOfRepresentationLayers", 0, [&] {
        const auto* layers = findLayers(hZelRepresentation);
        return layers ? checkedCount(layers->getNumChildren()) : 0;
    });
}

ZelRepresentationHandle* zelGetRepresentationLayer(ZelRepresentationHandle* hZelRepresentation,
                                                   int iLayerIndex)
{
    return guarded<ZelRepresentationHandle*>("zelGetRepresentationLayer", nullptr, [&] {
        return findElement(findLayers(hZelRepresentation), iLayerIndex);
    });
}

// Reports the effective version worked out by the version rules. The three outputs are written
// only when the result is true.
bool zelGetRepresentationVersion(ZelRepresentationHandle* hZelRepresentation, int& iMajor, int& iMinor,
                                 int& iRevision)
{
    return guarded("zelGetRepresentationVersion", false, [&] {
        const auto* representation = nodeOf(hZelRepresentation);
        if (!representation)
            return false;
        const auto version = items::getEffectiveRepresentationVersion(*representation);
        iMajor = version.major;
        iMinor = version.minor;
        iRevision = version.revision;
        return true;
    });
}

// Copies constants and takes no handle, so it has no failure to report and needs no guarded.
void zelGetHighestSupportedRepresentationVersion(int& iMajor, int& iMinor, int& iRevision)
{
    iMajor = container::sdkRepresentationVersion.major;
    iMinor = container::sdkRepresentationVersion.minor;
    iRevision = container::sdkRepresentationVersion.revision;
}

// Judges by version alone. True doesn't yet mean that a particular decoder can take the
// representation; the two functions below ask that.
bool zelIsRepresentationSupported(ZelRepresentationHandle* hZelRepresentation)
{
    return guarded("zelIsRepresentationSupported", false, [&] {
        const auto* representation = nodeOf(hZelRepresentation);
        return representation && items::isRepresentationVersionSupported(*representation);
    });
}

bool zelIsRepresentationSupportedByCPUDecoder(ZelRepresentationHandle* hZelRepresentation)
{
    return guarded("zelIsRepresentationSupportedByCPUDecoder", false, [&] {
        return zelIsRepresentationSupported(hZelRepresentation) &&
               decode::isRepresentationSupportedByCPUDecoder(nodeOf(hZelRepresentation));
    });
}

// The left side is true only for an existing node, which is what allows the dereference on the
// right. Swapping the two would dereference null for a missing node.
bool zelIsRepresentationSupportedByTextureDecoder(ZelRepresentationHandle* hZelRepresentation)
{
    return guarded("zelIsRepresentationSupportedByTextureDecoder", false, [&] {
        return zelIsRepresentationSupported(hZelRepresentation) &&
               decode::isRepresentationSupportedByTextureDecoder(*nodeOf(hZelRepresentation));
    });
}

} // namespace zel::decoding::v1_9
