#pragma once

#include "items/representation_item.h"

namespace zel::convert {

/// A representation with a clear coat, by the parts that a change of the coat touches.
struct CoatedItem
{
    items::ZelRepresentationItem& whole;
    bool isLayered;            ///< the coat is a layer of its own, and not a filter over the base
    bool isRefractive;         ///< the coat bends light
    bool compressesSolidAngle; ///< a refractive coat counts that its light fills a narrower cone
    bool isEnergyPreserving;   ///< the base is

    // Null where there is none, or several.
    items::ZelRepresentationItem* coat; ///< the filter, or the layer's transmission model
    items::ZelRepresentationItem* diffuse;
    items::ZelRepresentationItem* specular;
    items::ZelRepresentationItem* transmission; ///< of the base

    // Of the coat.
    items::ResourcePointer iors;
    items::ResourcePointer normals;
};

CoatedItem findCoat(items::ZelRepresentationItem& item);

} // namespace zel::convert
