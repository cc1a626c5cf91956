#pragma once

#include "base/model_enumerations.h"
#include "items/layers.h"

namespace zel::items {

// The models that a representation names, each read from the one item that describes it in a layer. Empty
// when there is none, or several.

base::DiffuseModelType getDiffuseModelType(ZelRepresentationItem* item);
base::SpecularModelType getSpecularModelType(ZelRepresentationItem* item, LayerRole role);
base::SpecularModelVariant getSpecularModelVariant(ZelRepresentationItem* item, LayerRole role);
base::FresnelVariant getSpecularFresnelVariant(ZelRepresentationItem* item, LayerRole role);
base::SheenModelType getSheenModelType(ZelRepresentationItem* item);
base::SheenModelVariant getSheenModelVariant(ZelRepresentationItem* item);
base::TransmissionModelType getTransmissionModelType(ZelRepresentationItem* item, LayerRole role);
base::TransmissionModelVariant getTransmissionModelVariant(ZelRepresentationItem* item, LayerRole role);
base::FresnelVariant getTransmissionFresnelVariant(ZelRepresentationItem* item, LayerRole role);

// Of the clear-coat filter, or else of the first layer.
base::TransmissionModelType getTransmissionModelTypeOfItem(ZelRepresentationItem* item);
base::TransmissionModelVariant getTransmissionModelVariantOfItem(ZelRepresentationItem* item);

} // namespace zel::items
