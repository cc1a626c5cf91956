#pragma once

#include "base/model_enumerations.h"
#include "base/text.h"
#include "nodes/parameter_vocabulary.h"
#include "nodes/standard_children.h"

namespace zel::nodes {

using container::ZelRepresentationNode;

/// A look-up has the kind of the representation that it stands for.
RepresentationKind getNodeKind(const ZelRepresentationNode& representation);

// The reflectance model of a model node, and the form of it that the file asks for.

base::DiffuseModelType getModelType(const container::ZelDiffuseModelNode& model);
base::SpecularModelType getModelType(const container::ZelSpecularModelNode& model);
base::SheenModelType getModelType(const container::ZelSheenModelNode& model);
base::TransmissionModelType getModelType(const container::ZelTransmissionModelNode& model);

base::SpecularModelVariant getModelVariant(const container::ZelSpecularModelNode& model);
base::SheenModelVariant getModelVariant(const container::ZelSheenModelNode& model);
base::SpecularModelVariant getDefaultModelVariant(const container::ZelSpecularModelNode& model);
base::AnisotropyVariant getAnisotropyVariant(const container::ZelSpecularModelNode& model);
/// How many specular lobes the representation adds up.
int32_t readNumLobes(const ZelRepresentationNode& representation);

// Parts of a representation; null when it has none.

using OperandEnumerationNode = container::ZelEnumerationNode<ZelRepresentationNode>;
OperandEnumerationNode* getOperandsEnumeration(const ZelRepresentationNode& representation);
OperandEnumerationNode* getOrCreateOperandsEnumeration(ZelRepresentationNode& representation);
/// The operands of the first layering operator at or below the node: coats first, the base layer last.
OperandEnumerationNode* findLayers(const ZelRepresentationNode& representation);
/// The first operand of that class.
template <class Node>
Node* findOperand(const ZelRepresentationNode& representation)
{
    const auto* operands = getOperandsEnumeration(representation);
    for (size_t i = 0; operands && i < operands->getNumChildren(); ++i)
        if (auto* operand = operands->template getChild<Node>(base::toDecimalString(uint64_t{i})))
            return operand;
    return nullptr;
}
/// What a filter changes. It may be any representation.
ZelRepresentationNode* findInputNode(const ZelRepresentationNode& filter);
/// Tables for drawing random directions.
container::ZelAbstractSamplerNode* findSamplerNode(const ZelRepresentationNode& representation);
/// Tables that were computed for decoders and can be again.
using HemisphereLUTCollectionNode = container::ZelCollectionNode<container::ZelHemisphereLUTNode>;
HemisphereLUTCollectionNode* findHemisphereLUTCollection(const ZelRepresentationNode& representation);
/// Null when the file is read-only and has none.
HemisphereLUTCollectionNode* getOrCreateHemisphereLUTCollection(ZelRepresentationNode& representation);

} // namespace zel::nodes
