#pragma once

#include <functional>
#include <optional>

#include "convert/ggx_form_texels.h"
#include "items/compatibility_profiles.h"

namespace zel::convert {

// A GGX material has two forms: a plain one, and one that preserves energy. Both ways between them share what
// follows.

struct GgxForm
{
    base::CompatibilityProfile::Value profile;
    items::RepresentationClass::Value representationClass;
    const char* name;
    container::Version version;
};
inline constexpr GgxForm kGgx{
    base::CompatibilityProfile::SvbrdfGgx, items::RepresentationClass::Svbrdf, "GGX", {1, 5, 0}};
inline constexpr GgxForm kEnergyPreserving{base::CompatibilityProfile::EpSvbrdfGgx,
                                           items::RepresentationClass::EnergyPreservingSvbrdf,
                                           "EP-GGX",
                                           {1, 7, 0}};

/// False, with a record, when the representation has another form than the source of the conversion.
bool isOfForm(const items::CompatibilityProfileRecord& record, const GgxForm& source, const GgxForm& target);
/// Says what the representation is now. It stands for no stored one any more.
void relabel(items::ZelRepresentationItem& item, items::CompatibilityProfileRecord record,
             const GgxForm& form);

// The items of a material.

items::ZelRepresentationItem* parentOf(const items::ZelRepresentationItem& item);
std::unique_ptr<items::ZelRepresentationItem> copyOf(const items::ZelRepresentationItem& item);
void removeItem(const items::ZelRepresentationItem& item);

/// A parameter of the specular model that the transmission model has, too.
struct SharedParameter
{
    items::RepresentationParameter ofSpecular, ofTransmission;
};
inline constexpr SharedParameter kSpecularColor{items::RepresentationParameter::SpecularColor,
                                                items::RepresentationParameter::TransmissionSpecularColor};
inline constexpr SharedParameter kSpecularAmount{items::RepresentationParameter::SpecularAmount,
                                                 items::RepresentationParameter::TransmissionSpecularAmount};
inline constexpr SharedParameter kFresnel{items::RepresentationParameter::SpecularFresnel,
                                          items::RepresentationParameter::TransmissionFresnel};

/// The models of the base layer.
struct GgxModels
{
    items::ZelRepresentationItem* diffuse;
    items::ZelRepresentationItem* specular;
    items::ZelRepresentationItem* transmission; ///< may be null

    void set(const SharedParameter& parameter, const items::ResourcePointer& resource,
             const items::ResourcePointer& factor = nullptr) const;
    void remove(const SharedParameter& parameter) const;

    /// Nothing passes without one.
    bool hasTransmissionColor() const;
    items::FactoredResource getTransmissionColor() const;
    items::ResourcePointer getFresnel() const;
};
std::optional<GgxModels> findModels(items::ZelRepresentationItem& item);

/// Leaves the diffuse and the specular model beside each other.
void removeCompensations(items::ZelRepresentationItem& item, const GgxModels& models);
/// Files may name another variant beside the model's own. It is changed only to one that exists.
void changeFresnelVariants(const GgxModels& models, base::FresnelVariant (*change)(base::FresnelVariant));

struct CommonColorSpec
{
    color::ColorSpecPointer spec;
    bool isNew; ///< some colours had to be converted
};
CommonColorSpec unifyColorSpecs(const GgxModels& models);

// Their textures.

/// False, with a record, when the work throws.
bool convertTextures(const GgxForm& target, const std::function<void()>& work);

struct PlacedSpecular
{
    EnergyPreservingSpecular texels;
    items::CommonPlacement placement;
};
/// The specular part of an energy-preserving material, at a size that fits these other colours, too.
PlacedSpecular loadSpecular(items::ZelRepresentationItem& item, const GgxModels& models, float f0Scale,
                            const items::ResourcePointer& diffuse, const items::ResourcePointer& transmission,
                            uint64_t numChannels = 0);

/// Puts changed texels back. Constant ones become a single texel, which takes the factor in.
void storeTexels(items::FactoredResource& color, base::Texture<float> texels,
                 const items::CommonPlacement& placement);
void storeTransmission(const GgxModels& models, items::FactoredResource& color, base::Texture<float> texels,
                       const items::CommonPlacement& placement, const color::ColorSpecPointer& colorSpec);

} // namespace zel::convert
