/*
 * Classifies representation nodes and finds the parts that hang below them. The kind comes from an
 * ordered table of class tests, after look-ups have been followed to their targets. The parts are
 * reached through typed child names declared once at the top, so finding and creating use the same
 * names. The finders return null for a missing part, and only the two getOrCreate functions can
 * add one to the file.
 */
#include "nodes/representation_nodes.h"

#include "container/node_walk.h"
#include "container/zel_file.h"

namespace zel::nodes {
namespace {

using container::kPrefixed;
using container::TypedChild;
using Kind = RepresentationKind;

constexpr TypedChild<OperandEnumerationNode> kOperands{kPrefixed<"Operands">};
constexpr TypedChild<ZelRepresentationNode> kInput{kPrefixed<"Input">};
constexpr TypedChild<container::ZelAbstractSamplerNode> kSampler{kPrefixed<"Sampler">};
// The same tables may be stored under either of the next two names. Both are read, but new ones
// are created under this one.
constexpr TypedChild<HemisphereLUTCollectionNode> kHemisphereLUTs{kPrefixed<"HemisphereLUTs">};
constexpr TypedChild<HemisphereLUTCollectionNode> kHemisphereLUTCollection{
    kPrefixed<"HemisphereLUTCollection">};

// The cast also accepts classes derived from Node, so a test for a base class matches its
// subclasses as well.
template <class Node>
bool is(const ZelRepresentationNode& node)
{
    return dynamic_cast<const Node*>(&node);
}

/// The first class that a node has counts.
constexpr struct
{
    bool (*matches)(const ZelRepresentationNode&);
    Kind kind;
} kKinds[] = {
    {is<container::ZelCarpaintNode>, Kind::CarPaint},
    {is<container::ZelSvbrdfNode>, Kind::Svbrdf},
    {is<container::ZelSummationOperatorNode>, Kind::AdditionOperator},
    {is<container::ZelMultiplicationOperatorNode>, Kind::MultiplicationOperator},
    {is<container::ZelSubtractionOperatorNode>, Kind::SubtractionOperator},
    {is<container::ZelDivisionOperatorNode>, Kind::DivisionOperator},
    {is<container::ZelLayeringOperatorNode>, Kind::LayeringOperator},
    {is<container::ZelLayeredNode>, Kind::Layered},
    {is<container::ZelDiffuseModelNode>, Kind::DiffuseModel},
    {is<container::ZelSpecularModelNode>, Kind::SpecularModel},
    {is<container::ZelTransmissionModelNode>, Kind::TransmissionModel},
    {is<container::ZelSheenModelNode>, Kind::SheenModel},
    {is<container::ZelDiffuseCompensationModelNode>, Kind::DiffuseCompensationModel},
    {is<container::ZelSpecularCompensationModelNode>, Kind::SpecularCompensationModel},
    {is<container::ZelSheenCompensationModelNode>, Kind::SheenCompensationModel},
    {is<container::ZelTabulatedBrdfNode>, Kind::TabulatedBrdf},
    {is<container::ZelFlakesBtfNode>, Kind::FlakesBtf},
    {is<container::ZelClearCoatFilterNode>, Kind::ClearCoatFilter},
    {is<container::ZelTransparencyFilterNode>, Kind::TransparencyFilter},
    {is<container::ZelDisplacementFilterNode>, Kind::DisplacementFilter},
    {is<container::ZelVolumetricRepresentationNode>, Kind::Volumetric},
    {is<container::ZelDfmfNode>, Kind::FullMatrixFactorization},
    {is<container::ZelDpvfNode>, Kind::PerViewFactorization},
};

} // namespace

Kind getNodeKind(const ZelRepresentationNode& representation)
{
    // Look-ups are followed before the table is tried, and a target that is itself a look-up is
    // followed in turn. One without a target has the kind Other.
    if (const auto* lookup = dynamic_cast<const container::ZelRepresentationLookupNode*>(&representation)) {
        const ZelRepresentationNode* target = lookup->findTarget();
        return target ? getNodeKind(*target) : Kind::Other;
    }
    // The walk stops at the first match. As the tests accept derived classes, an entry for a
    // derived class has to stand before the entry for its base, or it would never be reached.
    for (const auto& [matches, kind] : kKinds)
        if (matches(representation))
            return kind;
    return Kind::Other;
}

OperandEnumerationNode* getOperandsEnumeration(const ZelRepresentationNode& representation)
{
    return representation.find(kOperands);
}

OperandEnumerationNode* findLayers(const ZelRepresentationNode& representation)
{
    // The node itself is tried first, and the search below it runs only if it is not a layering
    // operator. A caller may therefore pass either the operator or a representation that contains
    // it.
    const auto* layering = dynamic_cast<const container::ZelLayeringOperatorNode*>(&representation);
    if (!layering)
        layering = container::findDescendant<container::ZelLayeringOperatorNode>(representation);
    return layering ? getOperandsEnumeration(*layering) : nullptr;
}

OperandEnumerationNode* getOrCreateOperandsEnumeration(ZelRepresentationNode& representation)
{
    // May add a child to the node, unlike the const lookup above. There is no check for a
    // read-only file here.
    return representation.findOrCreate(kOperands);
}

ZelRepresentationNode* findInputNode(const ZelRepresentationNode& filter)
{
    return filter.find(kInput);
}

container::ZelAbstractSamplerNode* findSamplerNode(const ZelRepresentationNode& representation)
{
    return representation.find(kSampler);
}

HemisphereLUTCollectionNode* findHemisphereLUTCollection(const ZelRepresentationNode& representation)
{
    // If both names are present, the collection under "HemisphereLUTCollection" is used and the
    // other is ignored.
    auto* tables = representation.find(kHemisphereLUTCollection);
    return tables ? tables : representation.find(kHemisphereLUTs);
}

HemisphereLUTCollectionNode* getOrCreateHemisphereLUTCollection(ZelRepresentationNode& representation)
{
    // Looking under both names first keeps a second collection from being created beside an
    // existing one. It also lets a read-only file return the tables it has, since only creation
    // needs write access.
    auto* tables = findHemisphereLUTCollection(representation);
    if (tables || representation.file()->isReadOnly())
        return tables;
    return representation.findOrCreate(kHemisphereLUTs);
}

} // namespace zel::nodes
