/*
 * Answers questions about one representation node: class, type key, variant, description text,
 * spectral range, the model nodes below it and the variants of those models. The functions run
 * their work inside guarded, directly or through findModel, handing it their exported name and the
 * value to fall back on, which is the same one they return for a handle without a node. Handles
 * become nodes through nodeOf, and nodes found in the tree go back to the host through handleOn. A
 * host asks for a model handle first and passes that handle, not the representation's, to the
 * matching variant function, where modelOf checks its class. No results are kept between calls
 * here.
 */
#include <zel/decoding/representations.h>

#include "container/node_walk.h"
#include "interface/handles.h"
#include "interface/text_output.h"
#include "items/compatibility_profiles.h"
#include "items/format_version_rules.h"
#include "nodes/btf_tables.h"
#include "nodes/model_datasets.h"
#include "nodes/representation_nodes.h"
#include "nodes/spectral_range.h"

namespace zel::decoding::v1_9 {
namespace {

using namespace interface;

/// The first model of that class; null in layered representations, where each layer has its own.
template <class Model>
ZelRepresentationHandle* findModel(const char* function, ZelRepresentationHandle* handle)
{
    // The result type is spelled out because the fallback is a bare nullptr, which carries no
    // handle type of its own.
    return guarded<ZelRepresentationHandle*>(function, nullptr, [&] {
        using Layering = container::ZelLayeringOperatorNode;
        const auto* representation = nodeOf(handle);
        // A missing node counts as layered, so one flag covers both cases that must end in null.
        // The null test has to stay first: the descendant search dereferences the node. The cast
        // catches a layering operator at the node itself, the search one further down.
        const bool isLayered = !representation || dynamic_cast<const Layering*>(representation) ||
                               container::findDescendant<Layering>(*representation);
        return isLayered
                   ? nullptr
                   : handleOn<ZelRepresentationHandle>(container::findDescendant<Model>(*representation));
    });
}

// The cast gives null for a null node and for a node of another class alike, so callers need a
// single test before they read from the model.
template <class Model>
const Model* modelOf(ZelRepresentationHandle* handle)
{
    return dynamic_cast<const Model*>(nodeOf(handle));
}

} // namespace

// The name is derived by getRepresentationClass from the node, unlike the type key, which is
// passed on as the node gives it. False means either that there is no node or that the text
// couldn't be written.
bool zelGetRepresentationClass(ZelRepresentationHandle* hZelRepresentation, char* sBuffer, int iBufferSize)
{
    return guarded("zelGetRepresentationClass", false, [&] {
        const auto* representation = nodeOf(hZelRepresentation);
        return representation &&
               writeStringToBuffer(sBuffer, iBufferSize,
                                   nodes::getRepresentationClass(*representation, true).narrowName());
    });
}

// Hands on the node's own typeKey() without mapping it to a class, so it needs no knowledge of the
// representation's kind.
bool zelGetRepresentationTypeKey(ZelRepresentationHandle* hZelRepresentation, char* sBuffer, int iBufferSize)
{
    return guarded("zelGetRepresentationTypeKey", false, [&] {
        const auto* representation = nodeOf(hZelRepresentation);
        return representation && writeStringToBuffer(sBuffer, iBufferSize, representation->typeKey());
    });
}

// Only DFMF and DPVF nodes have a variant to report. For every other node the result is false and
// the buffer isn't touched.
bool zelGetRepresentationVariant(ZelRepresentationHandle* hZelRepresentation, char* sBuffer, int iBufferSize)
{
    return guarded("zelGetRepresentationVariant", false, [&] {
        const auto* representation = nodeOf(hZelRepresentation);
        // Casting a null pointer gives null, so this flag is also false when there is no node.
        // That is why the dereference below needs no null test of its own.
        const bool isFactorized = dynamic_cast<const container::ZelDfmfNode*>(representation) ||
                                  dynamic_cast<const container::ZelDpvfNode*>(representation);
        return isFactorized &&
               writeStringToBuffer(sBuffer, iBufferSize,
                                   nodes::readRepresentationVariant(*representation).narrowName());
    });
}

// Returns what the text writer returns, or 0 when there is no node. The text comes from one of
// three sources, depending on the profile and the node's class.
int zelGetRepresentationDescriptionText(ZelRepresentationHandle* hZelRepresentation, wchar_t* sBuffer,
                                        int iBufferSize)
{
    return guarded("zelGetRepresentationDescriptionText", 0, [&] {
        const auto* representation = nodeOf(hZelRepresentation);
        if (!representation)
            return 0;
        std::wstring text;
        const auto record = items::getRepresentationNodeInfo(*representation);
        // The profile is looked at before the node's class. A chunked data node with an empty
        // profile therefore gets the text from its dataset, and its display name is used only when
        // a profile is present.
        if (record.profile.empty())
            representation->readWideStringDataset("RepresentationDescription", text);
        else if (dynamic_cast<const container::ZelChunkedDataNode*>(representation))
            text = nodes::getDisplayName(*representation);
        else
            text = items::getRepresentationDescription(record);
        return writeWideStringToBuffer(sBuffer, iBufferSize, text);
    });
}

// The version is tested before the data, so a representation with spectral data but an unsupported
// version still answers false.
bool zelGetRepresentationIsSpectral(ZelRepresentationHandle* hZelRepresentation)
{
    return guarded("zelGetRepresentationIsSpectral", false, [&] {
        const auto* representation = nodeOf(hZelRepresentation);
        return representation && items::isRepresentationVersionSupported(*representation) &&
               nodes::hasSpectralRepresentationData(*representation);
    });
}

// The three outputs are written only after every test has passed. When the range is missing or the
// version isn't supported, the host's variables keep their old values.
bool zelGetRepresentationWavelengthRange(ZelRepresentationHandle* hZelRepresentation, float& fMinimum,
                                         float& fMaximum, int& iNumWavelengths)
{
    return guarded("zelGetRepresentationWavelengthRange", false, [&] {
        const auto* representation = nodeOf(hZelRepresentation);
        if (!representation || !items::isRepresentationVersionSupported(*representation))
            return false;
        const auto range = nodes::readRepresentationSpectralData(*representation, true);
        if (!range)
            return false;
        iNumWavelengths = checkedCount(range->count);
        fMinimum = range->minimum;
        fMaximum = range->maximum;
        return true;
    });
}

// Flakes may be held by either of two node classes. The second search runs only if the first finds
// nothing, so ZelFlakesBtfNode wins where both exist. The handle type is the same for both, so it
// doesn't tell the host which class was found.
ZelRepresentationHandle* zelGetCarPaintFlakesBtfRepresentation(ZelRepresentationHandle* hZelRepresentation)
{
    // Both searches share this name because findModel hands it on to guarded, which should be told
    // the exported function and not the helper.
    constexpr char kName[] = "zelGetCarPaintFlakesBtfRepresentation";
    auto* flakes = findModel<container::ZelFlakesBtfNode>(kName, hZelRepresentation);
    return flakes ? flakes : findModel<container::ZelCarpaintFlakesNode>(kName, hZelRepresentation);
}

// As with the other model searches here, a layered representation gives null. Hosts have to fetch
// a layer with zelGetRepresentationLayer and ask that one instead.
ZelRepresentationHandle*
zelGetCarPaintTabulatedBrdfRepresentation(ZelRepresentationHandle* hZelRepresentation)
{
    return findModel<container::ZelTabulatedBrdfNode>("zelGetCarPaintTabulatedBrdfRepresentation",
                                                      hZelRepresentation);
}

ZelRepresentationHandle* zelGetSvbrdfDiffuseModelRepresentation(ZelRepresentationHandle* hZelRepresentation)
{
    return findModel<container::ZelDiffuseModelNode>("zelGetSvbrdfDiffuseModelRepresentation",
                                                     hZelRepresentation);
}

// The handle returned here is the one that both specular variant functions below expect. Passing
// them the representation itself fails their class check unless that node is a specular model.
ZelRepresentationHandle* zelGetSvbrdfSpecularModelRepresentation(ZelRepresentationHandle* hZelRepresentation)
{
    return findModel<container::ZelSpecularModelNode>("zelGetSvbrdfSpecularModelRepresentation",
                                                      hZelRepresentation);
}

ZelRepresentationHandle* zelGetSvbrdfSheenModelRepresentation(ZelRepresentationHandle* hZelRepresentation)
{
    return findModel<container::ZelSheenModelNode>("zelGetSvbrdfSheenModelRepresentation",
                                                   hZelRepresentation);
}

// Compensation for sheen is searched for by its own node class, separately from the sheen model,
// so either call can be made without the other.
ZelRepresentationHandle*
zelGetSvbrdfSheenCompensationModelRepresentation(ZelRepresentationHandle* hZelRepresentation)
{
    return findModel<container::ZelSheenCompensationModelNode>(
        "zelGetSvbrdfSheenCompensationModelRepresentation", hZelRepresentation);
}

ZelRepresentationHandle*
zelGetSvbsdfTransmissionModelRepresentation(ZelRepresentationHandle* hZelRepresentation)
{
    return findModel<container::ZelTransmissionModelNode>("zelGetSvbsdfTransmissionModelRepresentation",
                                                          hZelRepresentation);
}

ZelRepresentationHandle*
zelGetEPSvbrdfDiffuseCompensationModelRepresentation(ZelRepresentationHandle* hZelRepresentation)
{
    return findModel<container::ZelDiffuseCompensationModelNode>(
        "zelGetEPSvbrdfDiffuseCompensationModelRepresentation", hZelRepresentation);
}

ZelRepresentationHandle*
zelGetEPSvbrdfSpecularCompensationModelRepresentation(ZelRepresentationHandle* hZelRepresentation)
{
    return findModel<container::ZelSpecularCompensationModelNode>(
        "zelGetEPSvbrdfSpecularCompensationModelRepresentation", hZelRepresentation);
}

// Both flags are set as soon as the handle proves to be a specular model. They hold even if the
// function then returns false because the name couldn't be written, but stay untouched for a
// handle of another class.
bool zelGetSvbrdfSpecularModelVariant(ZelRepresentationHandle* hSpecularModel, char* sBuffer, int iBufferSize,
                                      bool& bAnisotropic, bool& bFresnel)
{
    return guarded("zelGetSvbrdfSpecularModelVariant", false, [&] {
        const auto* model = modelOf<container::ZelSpecularModelNode>(hSpecularModel);
        if (!model)
            return false;
        bAnisotropic = nodes::readFlag(*model, "Anisotropic");
        bFresnel = nodes::readFlag(*model, "Fresnel");
        // A null buffer with size 0 asks for the flags alone and succeeds without looking up a
        // name. A null buffer with another size, such as 16, goes on to the writer.
        if (!sBuffer && iBufferSize == 0)
            return true;
        const auto variant = nodes::getModelVariant(*model);
        // A GGX node without a variant is reported under a fixed name. Other specular models
        // without one pass on the name of the empty variant.
        const bool isPlainGgx =
            variant.empty() && modelOf<container::ZelGGXSpecularModelNode>(hSpecularModel);
        return writeIfItFits(sBuffer, iBufferSize, isPlainGgx ? "Walter2007" : variant.narrowName());
    });
}

// A model whose Fresnel flag is off gives false, not an empty name. With the flag on and no
// variant stored, a fixed default name is written.
bool zelGetSvbrdfSpecularFresnelVariant(ZelRepresentationHandle* hSpecularModel, char* sBuffer,
                                        int iBufferSize)
{
    return guarded("zelGetSvbrdfSpecularFresnelVariant", false, [&] {
        const auto* model = modelOf<container::ZelSpecularModelNode>(hSpecularModel);
        if (!model || !nodes::readFlag(*model, "Fresnel"))
            return false;
        const auto variant = nodes::readFresnelVariant(*model);
        return writeIfItFits(sBuffer, iBufferSize, variant.empty() ? "Fresnel1818" : variant.narrowName());
    });
}

bool zelGetSvbrdfSheenModelVariant(ZelRepresentationHandle* hSheenModel, char* sBuffer, int iBufferSize)
{
    return guarded("zelGetSvbrdfSheenModelVariant", false, [&] {
        const auto* model = modelOf<container::ZelSheenModelNode>(hSheenModel);
        return model &&
               writeIfItFits(sBuffer, iBufferSize, nodes::readSheenModelVariant(*model).narrowName());
    });
}

bool zelGetSvbsdfTransmissionModelVariant(ZelRepresentationHandle* hTransmissionModel, char* sBuffer,
                                          int iBufferSize)
{
    return guarded("zelGetSvbsdfTransmissionModelVariant", false, [&] {
        const auto* model = modelOf<container::ZelTransmissionModelNode>(hTransmissionModel);
        return model &&
               writeIfItFits(sBuffer, iBufferSize, nodes::readTransmissionModelVariant(*model).narrowName());
    });
}

// Tests for the common class ZelCompensationModelNode, so one function serves every node class
// derived from it, and no separate version per kind of compensation is needed.
bool zelGetEPSvbrdfCompensationModelVariant(ZelRepresentationHandle* hCompensationModel, char* sBuffer,
                                            int iBufferSize)
{
    return guarded("zelGetEPSvbrdfCompensationModelVariant", false, [&] {
        const auto* model = modelOf<container::ZelCompensationModelNode>(hCompensationModel);
        return model &&
               writeIfItFits(sBuffer, iBufferSize, nodes::readEnergyCompensationVariant(*model).narrowName());
    });
}

} // namespace zel::decoding::v1_9
