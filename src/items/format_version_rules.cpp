#include "items/format_version_rules.h"

#include <algorithm>
#include <map>

#include "container/node_dispatch.h"
#include "container/node_paths.h"
#include "nodes/model_datasets.h"
#include "nodes/representation_nodes.h"
#include "nodes/resource_operators.h"

namespace zel::items {

using base::FresnelVariant;
using base::SpecularModelType;
using base::SpecularModelVariant;
using base::TransmissionModelType;
using base::TransmissionModelVariant;
using container::Version;
using container::ZelRepresentationNode;
using Class = RepresentationClass;

namespace {

constexpr Version kFeatureVersions[] = {
    {1, 1, 0}, {1, 1, 0}, {1, 1, 0}, {1, 2, 0},   {1, 3, 0},   {1, 4, 0},   {1, 4, 0},
    {1, 5, 0}, {1, 5, 1}, {1, 6, 0}, {1, 6, 1},   {1, 7, 0},   {1, 7, 0},   {1, 7, 0},
    {1, 7, 1}, {1, 8, 0}, {1, 8, 0}, {1, 8, 0},   {1, 8, 0},   {1, 8, 0},   {1, 8, 0},
    {1, 8, 0}, {1, 8, 0}, {1, 9, 0}, {1, 100, 0}, {1, 100, 0}, {1, 100, 0}, {1, 100, 0},
};

// The features that models and resources ask for.
enum Feature : uint32_t {
    RefractiveClearCoat = 1,
    SimpleClearCoat = 4,
    GgxSpecularModel = 7,
    SpectralData = 10,
    Ross2005 = 13,
    Dspbr2020xClearCoat = 14,
    TransmissionModel = 20,
    SpectralCarPaint = 22,
    SeveralGgxLobes = 26,
    LaterSpecularModel = 27,
};

/// A word that only a later library knows.
template <class Word>
bool isFromLaterFormat(Word word)
{
    return !word.empty() && !word.isListed();
}

Version fresnelMinimumVersion(FresnelVariant variant, const Version& forSchlick1994)
{
    if (variant.empty())
        return {1, 8, 0};
    switch (variant.value()) {
    case FresnelVariant::Schlick1994:
        return forSchlick1994;
    case FresnelVariant::Schlick1994Colored:
        return {1, 7, 0};
    case FresnelVariant::SimpleFresnel:
        return {1, 8, 0};
    default:
        return kUnsupportedVersion;
    }
}

} // namespace

Version minimumVersionForFeature(uint32_t feature)
{
    return feature < std::size(kFeatureVersions) ? kFeatureVersions[feature] : Version{1, 0, 0};
}

Version specularMinimumVersion(Class representationClass, SpecularModelType type,
                               SpecularModelVariant variant, bool fresnel, FresnelVariant fresnelVariant,
                               uint64_t numLobes)
{
    const bool isCarPaint = representationClass == Class::CarPaint || representationClass == Class::CarPaint2;
    Version version{1, 0, 0};
    const auto require = [&](Feature feature) {
        version = std::max(version, minimumVersionForFeature(feature));
    };
    if (type == SpecularModelType::GGX)
        require(GgxSpecularModel);
    if (variant == SpecularModelVariant::Ross2005)
        require(Ross2005);
    if (isFromLaterFormat(type) || isFromLaterFormat(variant))
        require(LaterSpecularModel);
    if (numLobes >= 2 && !isCarPaint)
        require(type == SpecularModelType::GGX ? SeveralGgxLobes : LaterSpecularModel);
    return fresnel ? std::max(version, fresnelMinimumVersion(fresnelVariant, {1, isCarPaint ? 0 : 1, 0}))
                   : version;
}

Version transmissionMinimumVersion(TransmissionModelType type, TransmissionModelVariant variant,
                                   FresnelVariant fresnelVariant, SpecularModelVariant geometryTerm)
{
    const bool hasSimpleFresnel = fresnelVariant.empty() || fresnelVariant == FresnelVariant::SimpleFresnel;
    const Version version = minimumVersionForFeature(TransmissionModel);
    if (type == TransmissionModelType::NonRefractiveDirac &&
        (variant.empty() || variant == TransmissionModelVariant::DSPBR2020x))
        return std::max(version, fresnelMinimumVersion(fresnelVariant, {1, 1, 0}));
    if (type == TransmissionModelType::GGX && variant.empty() && hasSimpleFresnel &&
        (geometryTerm.empty() || geometryTerm == SpecularModelVariant::Ross2005))
        return version;
    if (type == TransmissionModelType::RefractiveDirac && variant.empty() && hasSimpleFresnel)
        return version;
    return kUnsupportedVersion;
}

Version clearCoatMinimumVersion(TransmissionModelType type, TransmissionModelVariant variant,
                                Class representationClass)
{
    const bool isRefractive = type == TransmissionModelType::RefractiveDirac;
    const bool isUncompressed = variant == TransmissionModelVariant::NoSolidAngleCompression;
    if (representationClass == Class::CarPaint && isRefractive && (variant.empty() || isUncompressed))
        return {1, 0, 0};
    if (representationClass == Class::Volumetric && isRefractive && (variant.empty() || isUncompressed))
        return minimumVersionForFeature(RefractiveClearCoat);
    if (representationClass == Class::CarPaint || representationClass == Class::Volumetric)
        return kUnsupportedVersion;
    if (isRefractive && isUncompressed)
        return minimumVersionForFeature(RefractiveClearCoat);
    if (type == TransmissionModelType::NonRefractiveDirac && variant.empty())
        return minimumVersionForFeature(SimpleClearCoat);
    if (type == TransmissionModelType::NonRefractiveDirac && variant == TransmissionModelVariant::DSPBR2020x)
        return minimumVersionForFeature(Dspbr2020xClearCoat);
    return kUnsupportedVersion;
}

namespace {

/// Walks a representation and whatever its look-ups lead to. Each node class has its own overload of
/// `ownVersion`.
class NodeVersions
{
public:
    Version of(const ZelRepresentationNode& node)
    {
        // Until its answer is known, a node counts as unsupported: no version holds one that contains itself.
        const auto [answer, isNew] = answers_.try_emplace(node.id(), kUnsupportedVersion);
        if (!isNew || depth_ == container::kMaxTreeDepth)
            return answer->second;
        ++depth_;
        Version version = container::dispatch(node, [&](const auto& own) { return ownVersion(own); });
        const auto* resources = nodes::findResourcesCollection(node);
        for (size_t i = 0; resources && version != kUnsupportedVersion && i < resources->getNumChildren();
             ++i)
            version = std::max(version, ofResource(dynamic_cast<const container::ZelResourceOperatorNode*>(
                                            resources->getChildByIndex(i))));
        --depth_;
        return answer->second = version;
    }

private:
    static Version ownVersion(const ZelRepresentationNode&) { return kUnsupportedVersion; }
    static Version ownVersion(const container::ZelDiffuseModelNode&) { return {1, 0, 0}; }
    static Version ownVersion(const container::ZelCarpaintFlakesNode&) { return {1, 0, 0}; }
    static Version ownVersion(const container::ZelChunkedDataNode&) { return {1, 0, 0}; }
    static Version ownVersion(const container::ZelSparseRepresentationNode&) { return {1, 0, 0}; }
    static Version ownVersion(const container::ZelFlakesBtfNode&) { return {1, 2, 0}; }
    static Version ownVersion(const container::ZelCompensationModelNode&) { return {1, 7, 0}; }
    static Version ownVersion(const container::ZelSheenCompensationModelNode&) { return {1, 9, 0}; }

    static Version ownVersion(const container::ZelSpecularModelNode& model)
    {
        return specularMinimumVersion(nodes::getRepresentationClass(model, true), nodes::getModelType(model),
                                      nodes::getModelVariant(model), nodes::readFlag(model, "Fresnel"),
                                      nodes::readFresnelVariant(model), nodes::readNumLobes(model));
    }
    static Version ownVersion(const container::ZelSheenModelNode& model)
    {
        return nodes::readSheenModelVariant(model) == base::SheenModelVariant::Estevez2017
                   ? Version{1, 9, 0}
                   : kUnsupportedVersion;
    }
    static Version ownVersion(const container::ZelTransmissionModelNode& model)
    {
        const auto* ggx = dynamic_cast<const container::ZelGGXTransmissionModelNode*>(&model);
        return transmissionMinimumVersion(
            nodes::getModelType(model), nodes::readTransmissionModelVariant(model),
            nodes::readFresnelVariant(model), ggx ? nodes::readGeometryTerm(*ggx) : SpecularModelVariant());
    }
    static Version ownVersion(const container::ZelVolumetricRepresentationNode& volume)
    {
        const auto phaseFunction = nodes::readPhaseFunction(volume);
        if (!phaseFunction.empty() && phaseFunction != base::PhaseFunctionType::HenyeyGreenstein)
            return kUnsupportedVersion;
        return {1, nodes::findParameterResource(volume, RepresentationParameter::VolumeIor) ? 8 : 6, 0};
    }
    static Version ownVersion(const container::ZelTabulatedBrdfNode& table)
    {
        return {1, nodes::readTypeAttribute(table) == base::BtfParameterization::ThetaFI ? 2 : 0, 0};
    }

    Version ownVersion(const container::ZelRepresentationOperatorNode& node)
    {
        Version version = operatorVersion(nodes::getNodeKind(node),
                                          nodes::getRepresentationClass(node, true) == Class::CarPaint);
        const auto* operands = nodes::getOperandsEnumeration(node);
        for (size_t i = 0; operands && i < operands->getNumChildren(); ++i)
            if (const auto* operand = operands->getElement(i))
                version = std::max(version, of(*operand));
        return version;
    }
    static Version operatorVersion(RepresentationKind kind, bool isInCarPaint)
    {
        const bool isMixture = kind == RepresentationKind::AdditionOperator ||
                               kind == RepresentationKind::MultiplicationOperator;
        if (kind == RepresentationKind::CarPaint || kind == RepresentationKind::Svbrdf ||
            (isInCarPaint && isMixture))
            return {1, 0, 0};
        return {1, kind == RepresentationKind::LayeringOperator ? 8 : 1, 0};
    }

    Version ownVersion(const container::ZelClearCoatFilterNode& coat)
    {
        const auto type = nodes::readFlag(coat, "NoRefraction") ? TransmissionModelType::NonRefractiveDirac
                                                                : TransmissionModelType::RefractiveDirac;
        return raisedToInput(clearCoatMinimumVersion(type, nodes::readClearCoatTransmissionVariant(coat),
                                                     nodes::collectLayerRepresentationClasses(coat)),
                             coat);
    }
    Version ownVersion(const container::ZelRepresentationFilterNode& filter)
    {
        return raisedToInput({1, 4, 0}, filter);
    }
    Version raisedToInput(const Version& version, const container::ZelRepresentationFilterNode& filter)
    {
        const auto* input = nodes::findInputNode(filter);
        return input ? std::max(version, of(*input)) : version;
    }

    Version ownVersion(const container::ZelRepresentationLookupNode& lookup)
    {
        const auto* target = lookup.findTarget();
        return target ? of(*target) : kUnsupportedVersion;
    }
    Version ownVersion(const container::ZelLayeredNode& layered)
    {
        Version version{1, 0, 0};
        const auto* operands = nodes::getOperandsEnumeration(layered);
        for (size_t i = 0; operands && i < operands->getNumChildren(); ++i)
            if (const auto* lookup =
                    dynamic_cast<const container::ZelRepresentationLookupNode*>(operands->getElement(i)))
                if (const auto* target = lookup->findTarget())
                    version = std::max(version, of(*target));
        return version;
    }

    Version ofResource(const container::ZelResourceOperatorNode* source)
    {
        if (!source)
            return {};
        const auto [answer, isNew] = answers_.try_emplace(source->id(), Version{1, 0, 0});
        if (!isNew)
            return answer->second;
        Version version{1, 0, 0};
        if (dynamic_cast<const container::ZelArithmeticResourceOperatorNode*>(source)) {
            for (size_t i = 0; i < nodes::getNumOperands(*source); ++i)
                version = std::max(version, ofResource(nodes::getOperand(*source, i)));
        } else if (nodes::isSpectral(*source)) {
            const auto* whole = container::getTopRepresentation(*source);
            const bool isCarPaint2 =
                whole && nodes::collectLayerRepresentationClasses(*whole) == Class::CarPaint2;
            version = minimumVersionForFeature(isCarPaint2 ? SpectralCarPaint : SpectralData);
        }
        return answer->second = version;
    }

    std::map<container::ObjectInfo::Id, Version> answers_;
    int depth_ = 0;
};

} // namespace

Version computeMinimumRepresentationVersion(const ZelRepresentationNode& node)
{
    return NodeVersions().of(node);
}

Version getEffectiveRepresentationVersion(const ZelRepresentationNode& node)
{
    const Version stored = node.getVersion();
    return stored < container::kLowestRepresentationVersion ? computeMinimumRepresentationVersion(node)
                                                            : stored;
}

bool isRepresentationVersionSupported(const ZelRepresentationNode& node)
{
    return container::isSupportedRepresentationVersion(getEffectiveRepresentationVersion(node));
}

} // namespace zel::items
