/*
 * Looks up which models and variants a representation names. Each getter supplies the item kind,
 * the key and the enumeration; the shared templates choose the layer by role, find the single item
 * of that kind in it and read the word. Null travels through these steps and ends as a default
 * value, so the getters need no checks of their own.
 */
#include "items/model_words.h"

namespace zel::items {

namespace {

// The call inside passes a reference, so it resolves to the readWord for items and not back to
// this overload.
template <class Word>
Word readWord(const ZelRepresentationItem* model, std::string_view key)
{
    return model ? readWord<Word>(*model, key) : Word();
}

template <class Word>
Word readWord(ZelRepresentationItem* item, LayerRole role, RepresentationKind kind, std::string_view key)
{
    return readWord<Word>(findSingleItemOfClass(getLayerItemByRole(item, role), kind), key);
}

template <class Word>
Word readTransmissionWord(ZelRepresentationItem* item, std::string_view key)
{
    // Several clear-coat filters count as none here, and the layers are asked instead.
    if (const auto* filter = findSingleItemOfClass(item, RepresentationKind::ClearCoatFilter))
        return readWord<Word>(filter, key);
    // The front role is Base for a single layer and LowestCoat when there are coats. With two
    // layers, this reads the child at index 0.
    const auto roles = listLayerRoles(item);
    return roles.empty() ? Word()
                         : readWord<Word>(item, roles.front(), RepresentationKind::TransmissionModel, key);
}

} // namespace

// Whole searches across the layers, so a diffuse model in each of two layers gives the default
// value.
base::DiffuseModelType getDiffuseModelType(ZelRepresentationItem* item)
{
    return readWord<base::DiffuseModelType>(item, LayerRole::Whole, RepresentationKind::DiffuseModel,
                                            "Model");
}

base::SpecularModelType getSpecularModelType(ZelRepresentationItem* item, LayerRole role)
{
    return readWord<base::SpecularModelType>(item, role, RepresentationKind::SpecularModel, "Model");
}

base::SpecularModelVariant getSpecularModelVariant(ZelRepresentationItem* item, LayerRole role)
{
    return readWord<base::SpecularModelVariant>(item, role, RepresentationKind::SpecularModel, "Variant");
}

base::FresnelVariant getSpecularFresnelVariant(ZelRepresentationItem* item, LayerRole role)
{
    return readWord<base::FresnelVariant>(item, role, RepresentationKind::SpecularModel, "FresnelVariant");
}

base::SheenModelType getSheenModelType(ZelRepresentationItem* item)
{
    return readWord<base::SheenModelType>(item, LayerRole::Whole, RepresentationKind::SheenModel, "Model");
}

base::SheenModelVariant getSheenModelVariant(ZelRepresentationItem* item)
{
    return readWord<base::SheenModelVariant>(item, LayerRole::Whole, RepresentationKind::SheenModel,
                                             "Variant");
}

base::TransmissionModelType getTransmissionModelType(ZelRepresentationItem* item, LayerRole role)
{
    return readWord<base::TransmissionModelType>(item, role, RepresentationKind::TransmissionModel,
                                                 "TransmissionModel");
}

base::TransmissionModelVariant getTransmissionModelVariant(ZelRepresentationItem* item, LayerRole role)
{
    return readWord<base::TransmissionModelVariant>(item, role, RepresentationKind::TransmissionModel,
                                                    "TransmissionVariant");
}

// The key is the same as for the specular model; the item kind decides which of them is read.
base::FresnelVariant getTransmissionFresnelVariant(ZelRepresentationItem* item, LayerRole role)
{
    return readWord<base::FresnelVariant>(item, role, RepresentationKind::TransmissionModel,
                                          "FresnelVariant");
}

base::TransmissionModelType getTransmissionModelTypeOfItem(ZelRepresentationItem* item)
{
    return readTransmissionWord<base::TransmissionModelType>(item, "TransmissionModel");
}

base::TransmissionModelVariant getTransmissionModelVariantOfItem(ZelRepresentationItem* item)
{
    return readTransmissionWord<base::TransmissionModelVariant>(item, "TransmissionVariant");
}

} // namespace zel::items
