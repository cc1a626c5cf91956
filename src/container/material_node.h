#pragma once

#include <vector>

#include "container/node_classes.h"

namespace zel::container {

struct ZelMaterialNode;

// Children with a fixed role. Whoever needs one that may be missing calls findOrCreate.

// Of the root:
inline constexpr TypedChild<ZelCollectionNode<ZelMaterialNode>> kMaterials{kPrefixed<"Materials">};
inline constexpr TypedChild<ZelCollectionNode<ZelColorSpecNode>> kColorSpecs{kPrefixed<"ColorSpecs">};
inline constexpr TypedChild<ZelCollectionNode<ZelDeviceSpecNode>> kDeviceSpecs{kPrefixed<"DeviceSpecs">};
// Of the root and of a material:
inline constexpr TypedChild<ZelResourceCollectionNode> kResources{kPrefixed<"Resources">};
// Of a material:
inline constexpr TypedChild<ZelEnumerationNode<ZelRepresentationNode>> kRepresentations{
    kPrefixed<"Representations">};
inline constexpr TypedChild<ZelCollectionNode<ZelMetaDataNode>> kMetaDataDocuments{kPrefixed<"MetaData">};
inline constexpr TypedChild<ZelEnumerationNode<ZelMeasurementNode>> kMeasurements{kPrefixed<"Measurements">};
inline constexpr TypedChild<ZelCollectionNode<ZelProcessingInfoNode>> kProcessingInfos{
    kPrefixed<"ProcessingInfos">};
inline constexpr TypedChild<ZelSpectrumArrayNode> kExampleReflectanceSpectra{"ExampleReflectanceSpectra"};
inline constexpr TypedChild<ZelMelidusToolCollectionNode> kToolCollection{kPrefixed<"Melidus">};
// Of the tool collection and, one inside the other, of the edit node:
inline constexpr TypedChild<ZelMelidusEditNode> kEditNode{"melidus.edit"};
inline constexpr TypedChild<ZelRegularNode> kEditInProgress{"EditInProgress"};
inline constexpr TypedChild<ZelResourceCollectionNode> kInputResources{"InputResources"};
inline constexpr TypedChild<ZelCollectionNode<ZelRepresentationNode>> kInputSemantics{"InputSemantics"};
// Of a material's resources: the size of a car paint whose textures have none of their own.
inline constexpr TypedChild<ZelResourceNode> kCarPaintSize{"CARPAINT"};
// Of a measurement:
inline constexpr TypedChild<ZelEnumerationNode<ZelMeasurementSampleNode>> kMeasurementSamples{
    kPrefixed<"MeasurementSamples">};

/// A material is being edited while its tool collection holds an edit node with the work in progress.
struct ZelMaterialNode : Typed<"Material", ZelRegularNode>
{
    auto* getRepresentations() const { return find(kRepresentations); }
    auto* findResources() const { return find(kResources); }
    auto* getMetaData() const { return find(kMetaDataDocuments); }
    auto* getMeasurements() const { return find(kMeasurements); }
    auto* getProcessingInfos() const { return find(kProcessingInfos); }
    ZelMelidusEditNode* findEditNode() const;

    /// Unset for a representation without a version, or when there is none of that number.
    Version getRepresentationVersion(size_t index) const;
    /// All representations: the one that the material prefers and then the others in their order, or, where
    /// it states no preference, from the highest version to the lowest.
    std::vector<size_t> getPreferredRepresentationIndices() const;
    /// The first of these with a version that the library supports, or null.
    ZelRepresentationNode* getPreferredRepresentation() const;
};

} // namespace zel::container
