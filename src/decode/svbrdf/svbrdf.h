#pragma once

#include <array>
#include <memory>
#include <optional>

#include "base/progress_listener.h"
#include "brdf/brdf_model.h"
#include "brdf/brdf_model_info.h"
#include "brdf/clear_coat.h"
#include "items/representation_item.h"

namespace zel::brdf {
class CoatingLayer;
struct LayeredRepresentation;
} // namespace zel::brdf

namespace zel::decode {

using items::RepresentationParameter;
using items::ResourcePointer;

/// Resources by the parameter that they feed.
class ParameterTable
{
public:
    const ResourcePointer& operator[](RepresentationParameter parameter) const
    {
        return resources_.at(static_cast<size_t>(parameter));
    }
    ResourcePointer& operator[](RepresentationParameter parameter)
    {
        return resources_.at(static_cast<size_t>(parameter));
    }
    auto begin() const { return resources_.begin(); }
    auto end() const { return resources_.end(); }

private:
    std::array<ResourcePointer, static_cast<size_t>(RepresentationParameter::None) + 1> resources_;
};

/// A spatially varying BRDF in memory: a reflectance model, the resources that feed it texel by texel, maybe
/// a clear coat, and the colour specification in which colours are wanted. CPU and texture decoders share it.
class Svbrdf
{
public:
    Svbrdf();

    // Loading throws std::runtime_error with the reason for a refusal.

    void loadFromNode(const container::ZelRepresentationNode& node, const color::ColorSpecPointer& target,
                      base::ProgressListener* listener);
    void loadFromItem(items::ZelRepresentationItem& item, const color::ColorSpecPointer& target,
                      base::ProgressListener* listener);
    /// A coat over an SVBRDF. A clear coat that the SVBRDF has of its own is left out then.
    void loadTransmissiveLayered(const brdf::LayeredRepresentation& stack,
                                 const color::ColorSpecPointer& target, base::ProgressListener* listener);
    void clear() { *this = Svbrdf(); }
    /// Lets go of the item and of the smaller mip levels, gives normals unit length, and converts colours for
    /// good. What others hold too stays as it is, and so do colours that would take more memory then.
    void prepareForEvaluation();

    const brdf::BrdfModelInfo& modelInfo() const { return modelInfo_; }
    /// Null before a model was described.
    const brdf::LambertBasedBrdfModel* model() const { return model_.get(); }
    /// Makes the model anew when the description is another one.
    void setBrdfModelInfo(const brdf::BrdfModelInfo& info);

    /// The material's own resources, those of a clear-coat filter included.
    ParameterTable parameters;
    /// Those of a coating layer.
    ParameterTable coatParameters;
    // A constant tint beside a colour's texture.
    ResourcePointer diffuseColorFactor;
    ResourcePointer specularColorFactor;

    /// What feeds the model's Fresnel factor: F0, or the refractive index where no variant is named. May be
    /// null.
    ResourcePointer getFresnelResource() const;

    const brdf::CoatingSpec& coatingSpec() const { return coatingSpec_; }
    const brdf::ClearCoatReflectionModel& coatReflection() const { return *coatReflection_; }
    const brdf::ClearCoatTransmissionModel& coatTransmission() const { return *coatTransmission_; }
    /// Without `keepsItem`, the item is rebuilt to show the coat.
    void setClearcoatFilter(const brdf::CoatingSpec& spec, bool keepsItem = true);
    /// From a clear-coat filter. Throws std::runtime_error for an item of another kind.
    void readClearcoatFilter(const items::ZelRepresentationItem& filter, bool keepsItem = true);
    void loadCoatingLayer(const brdf::CoatingLayer& layer, base::ProgressListener* listener);

    bool hasClearcoat() const;
    /// Whether the coat is rough.
    bool hasSpecularLobe() const;
    /// Whether the coat is coloured.
    bool hasTransmissionColor() const;
    /// Whether the coat has a share of light that it reflects back onto what it covers.
    bool hasInternalReflection() const;
    // May be null, for a coat with its default.
    ResourcePointer getCoatNormalResource() const;
    ResourcePointer getCoatIorResource() const;
    /// Whether the coat reflects like a mirror.
    bool hasCoatingWithDiracReflection() const;
    bool hasHeight() const { return parameters[RepresentationParameter::DisplacementHeight] != nullptr; }

    /// The transmission through the material itself.
    base::TransmissionModelType transmissionModel = base::TransmissionModelType::NonRefractiveDirac;
    base::TransmissionModelVariant transmissionVariant;
    /// 0 leaves normals as they are; towards 1 they turn away from the surface's own.
    float normalExaggeration = 0.0f;

    const color::ColorSpecPointer& colorSpec() const { return colorSpec_; }
    /// With `adapt`, the reconstruction of spectra is taken from a stored specification that means the same.
    void setTargetColorSpec(const color::ColorSpecPointer& target, bool adapt);
    /// The same specification, which can reconstruct spectra. Fitted when it is first asked for.
    color::ColorSpecPointer getReconstructingColorSpec() const;

    /// Values a texel. 0 where only a model decides and there is none.
    uint64_t getParameterChannelCount(RepresentationParameter parameter) const;
    items::PixelSize getPixelSize() const;
    items::SizeMM getSizeMM(bool withCoat = true) const;

    /// The lowest format version that can hold all this; a minor of 100 stands for what no version can.
    container::Version requiredItemVersion(const brdf::BrdfModelInfo& info) const;
    container::Version requiredItemVersion() const { return requiredItemVersion(modelInfo_); }
    /// What the transmission model alone needs.
    container::Version transmissionVersion() const;

    // Storing: svbrdf_storing.cpp. Conversions and fits compute textures and hand them over.

    struct ResourceDescription
    {
        base::TextureChannel channel;
        color::ColorSpecPointer colorSpec; ///< may be null
        std::optional<items::SizeMM> sizeMM;
        base::TextureOrigin origin;
    };
    /// Adds the levels to the parameter's resource as a plane, or makes them its only one with `replace`.
    void setParameterResource(RepresentationParameter parameter, const ResourceDescription& description,
                              std::shared_ptr<const items::MipChain> levels, bool replace);
    /// The same with every plane of a resource. Null or an empty one changes nothing.
    void setParameterResourceFromItem(RepresentationParameter parameter, ResourcePointer resource);

    // The way back to what files hold. Throws std::runtime_error with the reason when no representation can
    // hold the material.

    /// The representation that this was loaded from or rebuilt as. Null after loading from an item, and once
    /// a parameter was stored.
    const std::shared_ptr<items::ZelRepresentationItem>& item() const { return item_; }
    void rebuildItem();
    std::unique_ptr<items::ZelRepresentationItem> buildItem() const;
    brdf::LayeredRepresentation makeLayeredRepresentation() const;
    /// Null without a clear coat.
    std::shared_ptr<brdf::CoatingLayer> makeCoatingLayer() const;

private:
    /// False, with a record, for what is no SVBRDF.
    bool loadModelAndResources(items::ZelRepresentationItem& item, base::ProgressListener* listener);
    void loadResource(RepresentationParameter parameter, const items::ZelResourceItem& item);
    void prepareOwnTexels();
    void convertColors();

    brdf::BrdfModelInfo modelInfo_;
    std::shared_ptr<const brdf::LambertBasedBrdfModel> model_;
    brdf::CoatingSpec coatingSpec_;
    std::shared_ptr<const brdf::ClearCoatReflectionModel> coatReflection_;
    std::shared_ptr<const brdf::ClearCoatTransmissionModel> coatTransmission_;
    bool hasClearcoatFilter_ = false;
    color::ColorSpecPointer colorSpec_;
    std::shared_ptr<items::ZelRepresentationItem> item_;

    /// What the reconstruction of spectra is fitted to, and the result.
    struct Reconstruction;
    std::shared_ptr<Reconstruction> reconstruction_;
};

} // namespace zel::decode
