#pragma once

#include "base/model_enumerations.h"
#include "base/progress_listener.h"
#include "base/target_system.h"
#include "brdf/layers/texture_cache.h"
#include "decode/target/decoder_base.h"
#include "decode/texture/texture_entry.h"
#include "items/material_item.h"
#include "items/uniform_color.h"

namespace zel::decode {

using base::TargetSystem;
using items::RepresentationClass;

/// What a host wants textures as.
struct TextureTarget
{
    color::ColorSpecPointer colorSpec;
    base::TextureOrigin origin;
    TargetSystem system = TargetSystem::SeparateTextures;
};

/// How a coat's textures come for a shader. Those that it finds packed are all of one size.
brdf::TextureCacheSettings getCoatTextureSettings(const TextureTarget& target);

/// What a shader has to do with the textures. A model that the material lacks is empty.
struct ShaderDescription
{
    bool hasAlphaTransparency = false;
    bool hasTransmissionModel = false;
    bool hasDisplacement = false;
    bool hasFlakes = false;
    bool hasClearCoat = false;
    bool hasSheen = false;

    base::DiffuseModelType diffuseModel = {};
    base::SpecularModelType specularModel = {};
    base::SpecularModelVariant specularVariant = {};
    bool isAnisotropic = false;
    bool hasFresnel = false;
    base::FresnelVariant fresnelVariant = {};
    base::SheenModelType sheenModel = {};
    base::SheenModelVariant sheenVariant = {};
    base::EnergyCompensationVariant energyCompensation = {};

    // Of the clear coat, or of a layer that is one.
    base::TransmissionModelType transmissionModel = {};
    base::TransmissionModelVariant transmissionVariant = {};

    std::string btfType = {}; ///< the TypeKey of a BTF
    base::BtfRepresentationVariant btfVariant = {};
};

/// Turns the representations of one class into textures, properties and a description for shaders. A decoder
/// is made empty and loads one representation; nothing changes any more after that, and the file may be
/// closed. A new kind of decoder fills the members below when it loads, and has a line in
/// decoder_registry.cpp.
class TextureDecoder : public DecoderBase
{
public:
    explicit TextureDecoder(RepresentationClass representationClass)
        : representationClass_(representationClass)
    {
    }
    TextureDecoder(const TextureDecoder&) = delete;
    TextureDecoder& operator=(const TextureDecoder&) = delete;
    virtual ~TextureDecoder() = default;

    RepresentationClass getRepresentationClass() const { return representationClass_; }
    TargetSystem getTargetSystem() const { return targetSystem_; }
    const ShaderDescription& description() const { return description_; }
    const std::vector<TextureEntry>& textures() const { return textures_; }
    const PropertyMap& properties() const { return properties_; }

    /// From a texture's values to the target's colours, where the shader has to do that. Null otherwise.
    virtual color::ColorTransformPointer getTextureDataColorTransform(size_t /*texture*/) const
    {
        return nullptr;
    }

    /// Layers have decoders of their own, which may outlive this one. Null for an index that no layer has.
    virtual int getNumLayers() const { return 0; }
    virtual std::unique_ptr<TextureDecoder> createLayerDecoder(int /*index*/,
                                                               base::ProgressListener* /*listener*/) const
    {
        return nullptr;
    }

    // A decoder loads from an item or from a node, never from both. It answers false after a refusal, with
    // the reason in the log. The listener may be null.

    /// Whether it loads from an item, which may have been converted before.
    virtual bool canCreateFromItem() const { return false; }
    /// Takes the material with its one representation: textures that nobody else holds are changed in place.
    bool createFromItem(std::unique_ptr<items::ZelMaterialItem> material, const TextureTarget& target,
                        base::ProgressListener* listener);
    virtual bool loadFromNode(container::ZelRepresentationNode& /*representation*/,
                              const TextureTarget& /*target*/, base::ProgressListener* /*listener*/)
    {
        return false;
    }

protected:
    /// What createFromItem does with a representation of the decoder's class and a version that the library
    /// knows. Exceptions count as refusals.
    virtual bool loadMaterial(std::unique_ptr<items::ZelMaterialItem> /*material*/,
                              const TextureTarget& /*target*/, base::ProgressListener* /*listener*/)
    {
        return false;
    }

    void logCreation() const;
    /// Loading from a node begins with this: it settles the target, and the sizes that the node states.
    bool beginLoading(const container::ZelRepresentationNode& representation, const TextureTarget& target);

    void addResourceTexture(const items::ResourcePointer& resource, std::string name);

    // Each begins with a fresh entry and throws std::runtime_error when there is no way to the target.

    /// Keeps halves if all of the resource is stored in halves.
    void fillTextureFromResource(TextureEntry& entry, const items::ResourcePointer& resource,
                                 std::string name) const;
    void fillTextureFromUniformColor(TextureEntry& entry, const items::UniformColor& color,
                                     std::string name) const;

    TargetSystem targetSystem_ = TargetSystem::SeparateTextures;
    ShaderDescription description_;
    std::vector<TextureEntry> textures_;
    PropertyMap properties_;

private:
    const RepresentationClass representationClass_;
};

} // namespace zel::decode
