#pragma once

#include <type_traits>

#include "base/text.h"
#include "container/node.h"
#include "container/until_written.h"
#include "container/version.h"

namespace zel::container {

// The classes through which groups are seen. A class states its TypeKey and its place below the others, and
// carries the few operations that the container itself needs. What else a node answers (its extents, its
// data, its colours) higher folders know: they write free functions over a class, and where classes answer
// differently, an overload for each (node_dispatch.h).

/// A class without nodes of its own. Its key, if it has one, only stands inside the keys of containers.
template <class Base>
struct Abstract : Base
{
    static std::string_view staticTypeKey() = delete;
    std::string_view typeKey() const override = 0;
};

template <FixedText family, class Element, class Base>
constexpr auto containerWord()
{
    if constexpr (std::is_same_v<Base, ZelBaseNode>)
        return family + "<" + Element::key + ">";
    else
        return family + "<" + Element::key + "," + Base::key + ">";
}

/// A group of nodes under free names, by its key all of class `Element`. Nothing enforces that: whoever takes
/// a child out checks its class.
template <class Element, class Base = ZelBaseNode>
struct ZelCollectionNode : Typed<containerWord<"Collection", Element, Base>(), Base>
{
    bool isCollection() const override { return true; }
};

/// A list of nodes, named "0", "1" and so on. Removing one leaves a gap until the list is renumbered.
template <class Element, class Base = ZelBaseNode>
struct ZelEnumerationNode : Typed<containerWord<"Enumeration", Element, Base>(), Base>
{
    bool isEnumeration() const override { return true; }

    /// The child of that number, or null when it's missing or of another class.
    Element* getElement(uint64_t index) const
    {
        return this->template getChild<Element>(base::toDecimalString(index));
    }
    /// Makes the next child. A class that isn't an `Element` is refused.
    Element* appendElement(std::string_view typeKey)
    {
        const std::string name = base::toDecimalString(uint64_t{this->getNumChildren()});
        ZelBaseNode* child = this->createChild(name, typeKey, false);
        auto* element = dynamic_cast<Element*>(child);
        if (child && !element)
            this->removeChild(name);
        return element;
    }
};

/// Colour specifications, measurements, and their geometries and devices, state the format version that they
/// need.
struct ZelVersionedNode : Abstract<ZelRegularNode>
{
    bool hasVersion() const;
    /// 1.0.0 when none is stored.
    Version getVersion() const;
    void setVersion(const Version& version);
};

/// A document of typed properties, which are its datasets. It may hold further documents.
struct ZelMetaDataNode : Typed<"MetaData", ZelRegularNode>
{
    const std::vector<std::string>& getPropertyNames() const;
    const std::vector<ZelMetaDataNode*>& getSubDocuments() const;

private:
    // Hosts ask for one after the other.
    mutable UntilWritten<std::vector<std::string>> propertyNames_;
    mutable UntilWritten<std::vector<ZelMetaDataNode*>> subDocuments_;
};

struct ZelResourceNode : Abstract<Typed<"Resource", ZelRegularNode>>
{
    bool isResource() const override { return true; }
};

struct ZelRepresentationNode : Abstract<Typed<"Representation", ZelRegularNode>>
{
    bool isRepresentation() const override { return true; }

    bool hasVersion() const;
    /// Unset when none is stored.
    virtual Version getVersion() const;
    /// Stores the version, or removes it when it's unset. With `propagate`, no representation around this one
    /// keeps a lower version; with `updateFileVersion`, the file's own version follows.
    virtual void setVersion(const Version& version, bool propagate, bool updateFileVersion);
};

/// Stands for another representation of the file.
struct ZelRepresentationLookupNode
    : Typed<containerWord<"Lookup", ZelRepresentationNode, ZelBaseNode>(), ZelRepresentationNode>
{
    /// The representation at the end of the chain when look-ups lead to look-ups; null when there is none.
    ZelRepresentationNode* findTarget() const;
    ZelRepresentationNode* resolve() override { return findTarget(); }
    /// The target's.
    Version getVersion() const override;
    void setVersion(const Version& version, bool propagate, bool updateFileVersion) override;
};

// clang-format off

// General nodes
struct ZelFileInfoNode : Typed<"FileInfo", ZelMetaDataNode> {};
struct ZelRepresentationInfoNode : Typed<"RepresentationInfo", ZelMetaDataNode> {};
struct ZelProcessingInfoNode : Typed<"ProcessingInfo", ZelMetaDataNode> {};
struct ZelSpectrumArrayNode : Typed<"SpectrumArray", ZelRegularNode> {};
struct ZelPresetNode : Typed<"Preset", ZelRegularNode> {};
struct ZelPreviewImageParametersNode : Typed<"PreviewImageParameters", ZelRegularNode> {};
struct ZelMelidusToolNode : Abstract<Typed<"MelidusTool", ZelRegularNode>> {};
struct ZelMelidusEditNode : Typed<"MelidusEdit", ZelMelidusToolNode> {};
struct ZelSpectralSpecNode : Typed<"SpectralSpec", ZelRegularNode> {};
struct ZelHemisphereLUTNode : Typed<"HemisphereLUT", ZelRegularNode> {};
struct ZelAbstractSamplerNode : Abstract<ZelRegularNode> {};
struct ZelFactorizedSamplerNode : Typed<"FactorizedSampler", ZelAbstractSamplerNode> {};
struct ZelWardSamplerNode : Typed<"WardSampler", ZelAbstractSamplerNode> {};
struct ZelSparseMatrixNode : Typed<"SparseMatrix", ZelRegularNode> {};
struct ZelSparseChannelNode : Typed<"SparseChannel", ZelRegularNode> {};
struct ZelResponseCurveNode : Typed<"ResponseCurve", ZelRegularNode> {};
struct ZelCameraNode : Typed<"Camera", ZelRegularNode> {};
struct ZelProjectorNode : Typed<"Projector", ZelRegularNode> {};
struct ZelPerspectiveProjectionNode : Typed<"PerspectiveProjection", ZelRegularNode> {};
struct ZelTurnTableNode : Typed<"TurnTable", ZelRegularNode> {};
struct ZelRoiNode : Typed<"Roi", ZelRegularNode> {};
struct ZelLampNode : Abstract<ZelRegularNode> {};
struct ZelLEDNode : Typed<"LED", ZelLampNode> {};
struct ZelLinearLightNode : Typed<"LinearLight", ZelLampNode> {};

// Colour specifications, measurements, their geometries and devices
struct ZelColorSpecNode : Typed<"ColorSpec", ZelVersionedNode> {};
struct ZelMeasurementNode : Typed<"Measurement", ZelVersionedNode> {};
struct ZelMeasurementGeometryNode : Typed<"MeasurementGeometry", ZelVersionedNode> {};
struct ZelMeasurementSampleNode : Abstract<Typed<"MeasurementSample", ZelVersionedNode>> {};
struct ZelReflectanceSampleNode : Typed<"ReflectanceSample", ZelMeasurementSampleNode> {};
struct ZelTransmittanceSampleNode : Typed<"TransmittanceSample", ZelMeasurementSampleNode> {};
struct ZelEmitterGeometryNode : Abstract<ZelVersionedNode> {};
struct ZelDirectionalLightNode : Typed<"DirectionalLight", ZelEmitterGeometryNode> {};
struct ZelAnnularLightNode : Typed<"AnnularLight", ZelEmitterGeometryNode> {};
struct ZelSphereGeometryNode : Typed<"SphereGeometry", ZelEmitterGeometryNode> {};
struct ZelPickupGeometryNode : Abstract<ZelVersionedNode> {};
struct ZelOrthographicViewNode : Typed<"OrthographicView", ZelPickupGeometryNode> {};
struct ZelMeasurementApertureNode : Abstract<ZelVersionedNode> {};
struct ZelDiscApertureNode : Typed<"DiscAperture", ZelMeasurementApertureNode> {};
struct ZelRectangularApertureNode : Typed<"RectangularAperture", ZelMeasurementApertureNode> {};
struct ZelDeviceSpecNode : Abstract<Typed<"DeviceSpec", ZelVersionedNode>> {};
struct ZelFixedGeometryDeviceSpecNode : Abstract<ZelDeviceSpecNode> {};
struct ZelSingleAngleDeviceSpecNode : Typed<"SingleAngleDeviceSpec", ZelFixedGeometryDeviceSpecNode> {};
struct ZelMultiAngleDeviceSpecNode : Typed<"MultiAngleDeviceSpec", ZelFixedGeometryDeviceSpecNode> {};
struct ZelSphereGeometryDeviceSpecNode : Typed<"SphereGeometryDeviceSpec", ZelFixedGeometryDeviceSpecNode> {};
struct ZelVesDeviceSpecNode : Typed<"VesDeviceSpec", ZelDeviceSpecNode> {};

// Resources: textures, values, colours and spectra
struct ZelDataNode : Typed<"Data", ZelResourceNode> {};
struct ZelImageNode : Typed<"Image", ZelDataNode> {};
struct ZelPcaCompressedDataNode : Typed<"PcaCompressedData", ZelDataNode> {};
struct ZelJp2kCompressedDataNode : Typed<"Jp2kCompressedData", ZelDataNode> {};
struct ZelMipMapNode : Typed<"MipMap", ZelEnumerationNode<ZelDataNode, ZelResourceNode>> {};
struct ZelUniformNode : Typed<"Uniform", ZelResourceNode> {};
struct ZelColorNode : Abstract<ZelResourceNode> {};
struct ZelTrichromaticColorNode : Typed<"TrichromaticColor", ZelColorNode> {};
struct ZelSpectrumNode : Typed<"Spectrum", ZelColorNode> {};
struct ZelResourceCollectionNode : Typed<"ResourceCollection", ZelCollectionNode<ZelResourceNode, ZelResourceNode>> {};
struct ZelResourceEnumerationNode : Typed<"ResourceEnumeration", ZelEnumerationNode<ZelResourceNode, ZelResourceNode>> {};

// Operators: where a representation's parameters come from
struct ZelResourceOperatorNode : Abstract<Typed<"ResourceOperator", ZelRegularNode>> {};
struct ZelArithmeticResourceOperatorNode : Typed<"ArithmeticResourceOperator", ZelResourceOperatorNode> {};
struct ZelAbstractLookupOperatorNode : Abstract<ZelResourceOperatorNode> {};
struct ZelChunkLookupOperatorNode : Typed<"ChunkLookupOperator", ZelAbstractLookupOperatorNode> {};
struct ZelResourceLookupOperatorNode : Typed<"ResourceLookupOperator", ZelAbstractLookupOperatorNode> {};

// Representations
struct ZelRepresentationOperatorNode : Abstract<ZelRepresentationNode> {};
struct ZelSummationOperatorNode : Typed<"SummationOperator", ZelRepresentationOperatorNode> {};
struct ZelSvbrdfNode : Typed<"Svbrdf", ZelSummationOperatorNode> {};
struct ZelCarpaintNode : Typed<"Carpaint", ZelSummationOperatorNode> {};
struct ZelSubtractionOperatorNode : Typed<"ZelSubtractionOperator", ZelRepresentationOperatorNode> {};
struct ZelMultiplicationOperatorNode : Typed<"MultiplicationOperator", ZelRepresentationOperatorNode> {};
struct ZelDivisionOperatorNode : Typed<"DivisionOperator", ZelRepresentationOperatorNode> {};
struct ZelLayeringOperatorNode : Typed<"LayeringOperator", ZelRepresentationOperatorNode> {};
struct ZelRepresentationFilterNode : Abstract<ZelRepresentationNode> {};
struct ZelClearCoatFilterNode : Typed<"ClearCoatFilter", ZelRepresentationFilterNode> {};
struct ZelTransparencyFilterNode : Typed<"TransparencyFilter", ZelRepresentationFilterNode> {};
struct ZelDisplacementFilterNode : Typed<"DisplacementFilter", ZelRepresentationFilterNode> {};
struct ZelDiffuseModelNode : Abstract<ZelRepresentationNode> {};
struct ZelLambertDiffuseModelNode : Typed<"LambertDiffuseModel", ZelDiffuseModelNode> {};
struct ZelSpecularModelNode : Abstract<ZelRepresentationNode> {};
struct ZelGaussianSpecularModelNode : Typed<"GaussianSpecularModel", ZelSpecularModelNode> {};
struct ZelPhongSpecularModelNode : Typed<"PhongSpecularModel", ZelSpecularModelNode> {};
struct ZelBlinnPhongSpecularModelNode : Typed<"BlinnPhongSpecularModel", ZelSpecularModelNode> {};
struct ZelWardSpecularModelNode : Typed<"WardSpecularModel", ZelSpecularModelNode> {};
struct ZelCookTorranceSpecularModelNode : Typed<"CookTorranceSpecularModel", ZelSpecularModelNode> {};
struct ZelGGXSpecularModelNode : Typed<"GGXSpecularModel", ZelSpecularModelNode> {};
struct ZelSheenModelNode : Abstract<ZelRepresentationNode> {};
struct ZelCharlieSheenModelNode : Typed<"CharlieSheenModel", ZelSheenModelNode> {};
struct ZelTransmissionModelNode : Abstract<ZelRepresentationNode> {};
struct ZelRefractiveDiracTransmissionModelNode : Typed<"RefractiveDiracTransmissionModel", ZelTransmissionModelNode> {};
struct ZelNonRefractiveDiracTransmissionModelNode : Typed<"NonRefractiveDiracTransmissionModel", ZelTransmissionModelNode> {};
struct ZelGGXTransmissionModelNode : Typed<"GGXTransmissionModel", ZelTransmissionModelNode> {};
struct ZelCompensationModelNode : Abstract<ZelRepresentationNode> {};
struct ZelDiffuseCompensationModelNode : Typed<"DiffuseCompensationModel", ZelCompensationModelNode> {};
struct ZelSpecularCompensationModelNode : Typed<"SpecularCompensationModel", ZelCompensationModelNode> {};
struct ZelSheenCompensationModelNode : Typed<"SheenCompensationModel", ZelRepresentationNode> {};
struct ZelLayeredNode : Typed<"Layered", ZelRepresentationNode> {};
struct ZelVolumetricRepresentationNode : Typed<"Volumetric", ZelRepresentationNode> {};
struct ZelCarpaintFlakesNode : Typed<"CarpaintFlakes", ZelRepresentationNode> {};
struct ZelFlakesBtfNode : Typed<"FlakesBtf", ZelRepresentationNode> {};
struct ZelTabulatedBrdfNode : Typed<"TabulatedBrdf", ZelRepresentationNode> {};
struct ZelSparseRepresentationNode : Typed<"SparseRepresentation", ZelRepresentationNode> {};
struct ZelChunkedDataNode : Typed<"ChunkedData", ZelRepresentationNode> {};
struct ZelDfmfNode : Typed<"Dfmf", ZelChunkedDataNode> {};
struct ZelDpvfNode : Typed<"Dpvf", ZelChunkedDataNode> {};
struct ZelBdiNode : Typed<"Bdi", ZelChunkedDataNode> {};

// clang-format on

using ZelMelidusToolCollectionNode = ZelCollectionNode<ZelMelidusToolNode>;
using ZelPresetCollectionNode = ZelCollectionNode<ZelPresetNode>;
using ZelLEDEnumerationNode = ZelEnumerationNode<ZelLEDNode>;
using ZelLinearLightEnumerationNode = ZelEnumerationNode<ZelLinearLightNode>;
using ZelCameraEnumerationNode = ZelEnumerationNode<ZelCameraNode>;
using ZelProjectorEnumerationNode = ZelEnumerationNode<ZelProjectorNode>;
using ZelPerspectiveProjectionEnumerationNode = ZelEnumerationNode<ZelPerspectiveProjectionNode>;

} // namespace zel::container
