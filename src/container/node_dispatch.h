/*
 * Turns the key that a node reports at run time into a call with the matching static type, so that
 * functions overloaded over the node classes can stand outside them. The classes are kept in type
 * lists without data; four of them are joined into kNodeClasses, and dispatch compares the node's
 * key with those of the concrete classes in it that fit. A node whose class isn't listed still
 * gets its call, but as the type that the caller passed in.
 */
#pragma once

#include <type_traits>

#include "container/material_node.h"
#include "container/node_classes.h"

namespace zel::container {

// The list is in the template arguments alone. An object of it only serves to let a function
// deduce them.
template <class... Nodes>
struct NodeClasses
{
};
// Joins two lists by their types: NodeClasses<A, B> + NodeClasses<C> gives NodeClasses<A, B, C>.
template <class... A, class... B>
constexpr NodeClasses<A..., B...> operator+(NodeClasses<A...>, NodeClasses<B...>)
{
    return {};
}

// Every class that the format knows, by the containers that may name it as their element. The abstract ones
// among them have no nodes.

inline constexpr NodeClasses<
    ZelRegularNode, ZelMetaDataNode, ZelFileInfoNode, ZelProcessingInfoNode, ZelRepresentationInfoNode,
    ZelMaterialNode, ZelColorSpecNode, ZelSpectrumArrayNode, ZelSpectralSpecNode, ZelHemisphereLUTNode,
    ZelFactorizedSamplerNode, ZelWardSamplerNode, ZelSparseMatrixNode, ZelSparseChannelNode,
    ZelResponseCurveNode, ZelTurnTableNode, ZelRoiNode, ZelMelidusToolNode, ZelMelidusEditNode,
    ZelDeviceSpecNode, ZelDataNode, ZelImageNode, ZelPcaCompressedDataNode, ZelJp2kCompressedDataNode,
    ZelUniformNode, ZelTrichromaticColorNode, ZelSpectrumNode, ZelResourceOperatorNode,
    ZelArithmeticResourceOperatorNode, ZelChunkLookupOperatorNode, ZelResourceLookupOperatorNode,
    ZelRepresentationNode, ZelRepresentationLookupNode, ZelSummationOperatorNode, ZelSvbrdfNode,
    ZelCarpaintNode, ZelSubtractionOperatorNode, ZelMultiplicationOperatorNode, ZelDivisionOperatorNode,
    ZelLayeringOperatorNode, ZelClearCoatFilterNode, ZelTransparencyFilterNode, ZelDisplacementFilterNode,
    ZelLambertDiffuseModelNode, ZelGaussianSpecularModelNode, ZelPhongSpecularModelNode,
    ZelBlinnPhongSpecularModelNode, ZelWardSpecularModelNode, ZelCookTorranceSpecularModelNode,
    ZelGGXSpecularModelNode, ZelCharlieSheenModelNode, ZelRefractiveDiracTransmissionModelNode,
    ZelNonRefractiveDiracTransmissionModelNode, ZelGGXTransmissionModelNode, ZelDiffuseCompensationModelNode,
    ZelSpecularCompensationModelNode, ZelSheenCompensationModelNode, ZelLayeredNode,
    ZelVolumetricRepresentationNode, ZelCarpaintFlakesNode, ZelFlakesBtfNode, ZelTabulatedBrdfNode,
    ZelSparseRepresentationNode, ZelChunkedDataNode, ZelDfmfNode, ZelDpvfNode, ZelBdiNode>
    kInBothContainers;

inline constexpr NodeClasses<ZelPresetNode, ZelPreviewImageParametersNode, ZelMeasurementGeometryNode,
                             ZelMipMapNode>
    kInCollections;

inline constexpr NodeClasses<ZelCameraNode, ZelProjectorNode, ZelPerspectiveProjectionNode, ZelLEDNode,
                             ZelLinearLightNode, ZelMeasurementNode, ZelMeasurementSampleNode>
    kInEnumerations;

inline constexpr NodeClasses<ZelReflectanceSampleNode, ZelTransmittanceSampleNode, ZelDirectionalLightNode,
                             ZelAnnularLightNode, ZelSphereGeometryNode, ZelOrthographicViewNode,
                             ZelDiscApertureNode, ZelRectangularApertureNode, ZelSingleAngleDeviceSpecNode,
                             ZelMultiAngleDeviceSpecNode, ZelSphereGeometryDeviceSpecNode,
                             ZelVesDeviceSpecNode, ZelResourceCollectionNode, ZelResourceEnumerationNode,
                             ZelEnumerationNode<ZelRegularNode, ZelRegularNode>>
    kInNoContainer;

// A concrete class has to be in one of the four lists for its overloads to be reached by dispatch.
inline constexpr auto kNodeClasses = kInBothContainers + kInCollections + kInEnumerations + kInNoContainer;

/// Calls `operation` with the node as an object of its own class, so that overloads in any folder answer as
/// virtual functions would:
///
///     static bool isTexture(const ZelResourceNode&) { return false; }
///     static bool isTexture(const ZelDataNode&) { return true; } // images too, since they derive from it
///
///     dispatch(resource, [](const auto& own) { return isTexture(own); })
template <class Node, class Operation>
decltype(auto) dispatch(Node& node, Operation&& operation)
{
    using Call = std::invoke_result_t<Operation, Node&> (*)(Node&, Operation&);
    // The fallback, for keys that no listed class has. Its type also fixes the result: the
    // operation must return exactly the same type for each class as for Node, or the assignment
    // below doesn't compile.
    Call call = [](Node& own, Operation& operation) -> decltype(auto) { return operation(own); };

    // Classes that don't derive from Node drop out at compile time, since the cast below would be
    // ill-formed for them. With ZelResourceNode as Node, ZelImageNode is tried and ZelCameraNode
    // isn't.
    const auto tryClass = [&]<class Own>(std::type_identity<Own>) {
        if constexpr (std::is_base_of_v<Node, Own> && !std::is_abstract_v<Own>) {
            // The cast relies on this comparison: a node that reports the key of Own has to be an
            // Own.
            if (node.typeKey() == Own::key)
                call = [](Node& own, Operation& operation) -> decltype(auto) {
                    return operation(
                        static_cast<std::conditional_t<std::is_const_v<Node>, const Own, Own>&>(own));
                };
        }
    };
    // Goes through the whole list without stopping at a match, so the cost grows with the number
    // of classes. The operation itself runs once, after the search.
    [&]<class... Own>(NodeClasses<Own...>) { (tryClass(std::type_identity<Own>()), ...); }(kNodeClasses);
    return call(node, operation);
}

} // namespace zel::container
