#pragma once

#include <memory>
#include <optional>

#include "brdf/clear_coat.h"
#include "brdf/layers/texture_cache.h"
#include "items/representation_item.h"

namespace zel::brdf {

/// The resources of a coat, of which any may be null.
struct CoatResources
{
    items::ResourcePointer normal = {};
    items::ResourcePointer ior = {};
    items::ResourcePointer coatLobe = {}; ///< of a rough transmission
    items::ResourcePointer specularLobe = {};
    items::ResourcePointer transmissionColor = {};
    items::ResourcePointer internalReflection = {};
};

/// The four textures that a shader needs of a coat.
struct CoatTextureSet
{
    items::ResourcePointer normal, ior, transmissionColor, specularLobe;
};

/// Whether a parameter that a coat lacks is handed out as its default or as null.
enum class MissingCoatTexture { Null, Default };

/// One clear coat over a base. Files hold it as a filter over the base or as a layer with a specular and a
/// transmission model; here it always has the second form. Textures come as a decoder has configured them.
class CoatingLayer
{
public:
    CoatingLayer();

    /// From a filter or a layer; false when it is neither, or a coat that the library doesn't know.
    bool load(const std::shared_ptr<items::ZelRepresentationItem>& item,
              const color::ColorSpecPointer& colorSpec);
    /// From its parts. What is missing gets its default.
    void setUp(const CoatingSpec& spec, const CoatResources& resources,
               const color::ColorSpecPointer& colorSpec);
    void reset();

    const CoatingSpec& spec() const { return spec_; }
    /// Null before a coat is loaded.
    const std::shared_ptr<items::ZelRepresentationItem>& item() const { return item_; }

    /// Which targets the textures are adapted to. An empty origin means "BOTTOM_LEFT", and a size of 0 that
    /// of the coat itself.
    void configureTextureCache(TextureCacheSettings settings);

    // As they are stored; null for a coat without one.
    const items::ZelResourceItem* findNormalResource() const;
    const items::ZelResourceItem* findIorResource() const;

    items::ResourcePointer getNormalTexture(MissingCoatTexture missing) const;
    items::ResourcePointer getCoatLobeTexture() const;
    items::ResourcePointer getSpecularLobeTexture(MissingCoatTexture missing) const;
    items::ResourcePointer getIorTexture(MissingCoatTexture missing) const;
    items::ResourcePointer getTransmissionColorTexture(MissingCoatTexture missing) const;
    items::ResourcePointer getInternalReflectionAmountTexture(MissingCoatTexture missing) const;
    CoatTextureSet getTextures() const;

    /// The mean over the surface.
    float getIor() const;
    bool hasNormalMap() const;
    Vector3 sampleCoatNormal(double u, double v) const;

    // The decoder's target where there is one, or else the coat's own size.
    items::SizeMM getSizeMM() const;
    items::PixelSize getPixelSize() const;

    // What the coat's models are called, in the parameters of an item.
    void writeReflectionModelSpec(items::ZelRepresentationItem& specular) const;
    void writeTransmissionModelSpec(items::ZelRepresentationItem& transmission) const;
    void writeClearCoatFilterSpec(items::ZelRepresentationItem& filter) const;

private:
    bool loadLayer(const std::shared_ptr<items::ZelRepresentationItem>& layer);
    bool loadFilter(const items::ZelRepresentationItem& filter);
    const items::ZelResourceItem*
    findResource(items::RepresentationParameter inTransmission,
                 std::optional<items::RepresentationParameter> inSpecular = {}) const;

    std::shared_ptr<items::ZelRepresentationItem> item_;
    CoatingSpec spec_;
    color::ColorSpecPointer colorSpec_;
    TextureCache textureCache_;
};

/// Null for a layer without a coat.
std::shared_ptr<const ClearCoatTransmissionModel> createLayerTransmissionModel(const CoatingLayer& layer);

} // namespace zel::brdf
