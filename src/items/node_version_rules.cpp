/*
 * Works out the lowest format version that can hold a representation, for nodes whose stored
 * version is too low to be meant. The walk starts in `of`, which picks an ownVersion overload by
 * node class; these give a fixed version, ask a rule, or go on to operands, inputs and look-up
 * targets through `of` again. Resources are added afterwards by ofResource. The result is the
 * highest version met, so kUnsupportedVersion has to compare above the real ones to be carried
 * upwards. Answers are kept by object id for the length of a walk.
 */
#include <algorithm>
#include <map>

#include "container/node_dispatch.h"
#include "container/node_paths.h"
#include "items/format_version_rules.h"
#include "nodes/model_datasets.h"
#include "nodes/representation_nodes.h"
#include "nodes/resource_operators.h"

namespace zel::items {

using container::Version;
using container::ZelRepresentationNode;
using container::ZelResourceOperatorNode;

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
        // A node reached twice is walked once. At kMaxTreeDepth the placeholder remains as the
        // answer, so a tree nested too deeply comes out as unsupported.
        if (!isNew || depth_ == container::kMaxTreeDepth)
            return answer->second;
        ++depth_;
        Version version = container::dispatch(node, [&](const auto& own) { return ownVersion(own); });
        const auto* resources = nodes::findResourcesCollection(node);
        // Nothing can raise an unsupported version further, so the resources are then skipped.
        // Children that aren't resource operators add nothing.
        for (size_t i = 0; resources && version != kUnsupportedVersion && i < resources->getNumChildren();
             ++i)
            if (const auto* source = dynamic_cast<ZelResourceOperatorNode*>(resources->getChildByIndex(i)))
                version = std::max(version, ofResource(*source));
        --depth_;
        // The walk has inserted other answers since this iterator was taken. std::map keeps
        // iterators valid through that; a hash map could not.
        return answer->second = version;
    }

private:
    // Overload resolution ends here for a class that has no overload of its own and derives from
    // none that has. A new node class is therefore unsupported until it gets one.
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
        return sheenMinimumVersion(nodes::getModelType(model), nodes::readSheenModelVariant(model));
    }
    static Version ownVersion(const container::ZelTransmissionModelNode& model)
    {
        // The geometry term is read just for GGX models; the others pass a default value to the
        // rule.
        const auto* ggx = dynamic_cast<const container::ZelGGXTransmissionModelNode*>(&model);
        return transmissionMinimumVersion(nodes::getModelType(model),
                                          nodes::readTransmissionModelVariant(model),
                                          nodes::readFresnelVariant(model),
                                          ggx ? nodes::readGeometryTerm(*ggx) : base::SpecularModelVariant());
    }
    static Version ownVersion(const container::ZelVolumetricRepresentationNode& volume)
    {
        return volumetricMinimumVersion(
            nodes::readPhaseFunction(volume),
            nodes::findParameterResource(volume, RepresentationParameter::VolumeIor));
    }
    static Version ownVersion(const container::ZelTabulatedBrdfNode& table)
    {
        return tabulatedMinimumVersion(nodes::readTypeAttribute(table));
    }

    Version ownVersion(const container::ZelRepresentationOperatorNode& node)
    {
        // The operator's own version is a floor that operands can raise: if it needs 1.0.0 and
        // adds a diffuse model (1.0.0) to a flakes BTF (1.2.0), the result is 1.2.0.
        Version version =
            operatorMinimumVersion(nodes::getNodeKind(node), nodes::getRepresentationClass(node, true));
        const auto* operands = nodes::getOperandsEnumeration(node);
        for (size_t i = 0; operands && i < operands->getNumChildren(); ++i)
            if (const auto* operand = operands->getElement(i))
                version = std::max(version, of(*operand));
        return version;
    }

    // Preferred to the overload for filters, as this class is the more derived one. Refraction,
    // variant and the class of the base layer set the floor, which the input may raise.
    Version ownVersion(const container::ZelClearCoatFilterNode& coat)
    {
        using Type = base::TransmissionModelType;
        return raisedToInput(
            clearCoatMinimumVersion(nodes::readFlag(coat, "NoRefraction") ? Type::NonRefractiveDirac
                                                                          : Type::RefractiveDirac,
                                    nodes::readClearCoatTransmissionVariant(coat), baseLayerClass(coat)),
            coat);
    }
    Version ownVersion(const container::ZelRepresentationFilterNode& filter)
    {
        return raisedToInput(kFilterVersion, filter);
    }
    // A filter without an input keeps its own version.
    Version raisedToInput(const Version& version, const container::ZelRepresentationFilterNode& filter)
    {
        const auto* input = nodes::findInputNode(filter);
        return input ? std::max(version, of(*input)) : version;
    }

    // A look-up adds no version of its own. Without a target it is unsupported, as its content
    // can't be judged.
    Version ownVersion(const container::ZelRepresentationLookupNode& lookup)
    {
        const auto* target = lookup.findTarget();
        return target ? of(*target) : kUnsupportedVersion;
    }
    Version ownVersion(const container::ZelLayeredNode& layered)
    {
        Version version{1, 0, 0};
        const auto* operands = nodes::getOperandsEnumeration(layered);
        for (size_t i = 0; operands && i < operands->getNumChildren(); ++i) {
            // The targets are asked directly, without a detour through the overload for look-ups.
            const auto* lookup =
                dynamic_cast<const container::ZelRepresentationLookupNode*>(operands->getElement(i));
            if (const auto* target = lookup ? lookup->findTarget() : nullptr)
                version = std::max(version, of(*target));
        }
        return version;
    }

    Version ofResource(const ZelResourceOperatorNode& source)
    {
        // Resources share the map with representation nodes, but their placeholder is 1.0.0: an
        // operator that reaches itself adds nothing and doesn't make the whole unsupported.
        const auto [answer, isNew] = answers_.try_emplace(source.id(), Version{1, 0, 0});
        if (!isNew)
            return answer->second;
        Version version = answer->second;
        // Arithmetic takes the highest version of its operands. Of the other sources, spectral
        // ones depend on the class of the base layer, and the rest stay at 1.0.0.
        if (dynamic_cast<const container::ZelArithmeticResourceOperatorNode*>(&source)) {
            for (size_t i = 0; i < nodes::getNumOperands(source); ++i)
                if (const auto* operand = nodes::getOperand(source, i))
                    version = std::max(version, ofResource(*operand));
        } else if (nodes::isSpectral(source)) {
            version = spectralDataMinimumVersion(baseLayerClass(source));
        }
        return answer->second = version;
    }

    /// Found by a walk, and nearly always asked for within the same representation.
    RepresentationClass baseLayerClass(const container::ZelBaseNode& part)
    {
        const auto* whole = container::getTopRepresentation(part);
        // Recomputed when the part belongs to another representation than the last one did. For a
        // part without one, the old class remains stored but isn't returned.
        if (whole && whole != whole_)
            baseLayerClass_ = nodes::collectLayerRepresentationClasses(*whole);
        whole_ = whole;
        return whole ? baseLayerClass_ : RepresentationClass();
    }

    std::map<container::ObjectInfo::Id, Version> answers_;
    // Counts nested calls of `of`; those of ofResource aren't included.
    int depth_ = 0;
    // The representation that baseLayerClass_ was computed for, compared by address; null when the
    // last part had none.
    const ZelRepresentationNode* whole_ = nullptr;
    RepresentationClass baseLayerClass_;
};

} // namespace

Version computeMinimumRepresentationVersion(const ZelRepresentationNode& node)
{
    struct MinimumVersion
    {
        Version version;
    };
    // Each computation gets a fresh NodeVersions, as its answers and depth belong to a single
    // walk. Later calls for the node use the remembered result.
    return node.remember<MinimumVersion>([&] { return MinimumVersion{NodeVersions().of(node)}; }).version;
}

Version getEffectiveRepresentationVersion(const ZelRepresentationNode& node)
{
    // A version below the lowest valid one counts as not given. Otherwise the stored one is taken
    // without a walk.
    const Version stored = node.getVersion();
    return stored < container::kLowestRepresentationVersion ? computeMinimumRepresentationVersion(node)
                                                            : stored;
}

bool isRepresentationVersionSupported(const ZelRepresentationNode& node)
{
    return container::isSupportedRepresentationVersion(getEffectiveRepresentationVersion(node));
}

} // namespace zel::items
