/*
 * Takes a representation apart into its coat and its base, for a conversion of the coat. findCoat
 * first works out whether the coat is a filter or a layer, then picks the models of each part by
 * role and kind, and last looks up the coat's IORs and normals, whose place depends on the coat
 * that was found. The result points into the given item, so it holds only while these models stay
 * where they are.
 */
#include "convert/coated_item.h"

#include "items/layers.h"
#include "items/model_words.h"
#include "items/parameter_resources.h"

namespace zel::convert {

using items::LayerRole;
using items::RepresentationKind;
using items::ResourcePointer;
using items::ZelRepresentationItem;
using P = items::RepresentationParameter;

CoatedItem findCoat(ZelRepresentationItem& item)
{
    const bool isLayered =
        getRepresentationClass(item, true) == items::RepresentationClass::TransmissiveLayered;
    // Without layers, the item itself is searched for the filter.
    ZelRepresentationItem* layer = isLayered ? getLayerItemByRole(&item, LayerRole::LowestCoat) : &item;
    ZelRepresentationItem* base = getLayerItemByRole(&item, LayerRole::Base);
    // Every type but this one counts as refractive.
    const bool isRefractive =
        items::getTransmissionModelTypeOfItem(&item) != base::TransmissionModelType::NonRefractiveDirac;
    // Solid angle compression depends on refraction first: a coat that doesn't bend light gets
    // false, whatever its variant says.
    CoatedItem found{.whole = item,
                     .isLayered = isLayered,
                     .isRefractive = isRefractive,
                     .compressesSolidAngle =
                         isRefractive && items::getTransmissionModelVariantOfItem(&item) !=
                                             base::TransmissionModelVariant::NoSolidAngleCompression,
                     .isEnergyPreserving = items::getBaseLayerRepresentationClass(&item) ==
                                           items::RepresentationClass::EnergyPreservingSvbrdf,
                     .coat = findSingleItemOfClass(layer, isLayered ? RepresentationKind::TransmissionModel
                                                                    : RepresentationKind::ClearCoatFilter),
                     .diffuse = findSingleItemOfClass(base, RepresentationKind::DiffuseModel),
                     .specular = findSingleItemOfClass(base, RepresentationKind::SpecularModel),
                     .transmission = findSingleItemOfClass(base, RepresentationKind::TransmissionModel),
                     .iors = nullptr,
                     .normals = nullptr};

    // A layer has them in both of its models, or in one.
    const auto find = [&](P inFilter, P inTransmission, P inSpecular) {
        // A filter keeps each parameter under one name, so the other two names matter only for
        // layers.
        if (!isLayered)
            return getParameterResource(found.coat, inFilter);
        const ZelRepresentationItem* specular =
            findSingleItemOfClass(layer, RepresentationKind::SpecularModel);
        // The layer may lack a single transmission model, hence the test for null before its child
        // is asked for.
        const items::ZelResourceItem* first =
            found.coat ? found.coat->getKeyedChild(inTransmission) : nullptr;
        // The transmission model goes first. The specular one is asked only where that has no
        // valid child.
        return first && first->isValid() ? first->getResource() : getParameterResource(specular, inSpecular);
    };
    found.iors = find(P::ClearCoatIor, P::TransmissionIor, P::SpecularIor);
    found.normals = find(P::ClearCoatNormal, P::TransmissionNormal, P::SpecularNormal);
    return found;
}

} // namespace zel::convert
