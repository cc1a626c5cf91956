// How a coated material becomes a representation that files can hold.

#include <stdexcept>

#include "base/logging.h"
#include "brdf/layers/layered_representation.h"
#include "items/compatibility_profiles.h"

namespace zel::brdf {

using base::FresnelVariant;
using base::SpecularModelType;
using base::SpecularModelVariant;
using base::TransmissionModelType;
using base::TransmissionModelVariant;
using items::RepresentationClass;
using items::RepresentationKind;
using items::ResourceCopies;
using items::ResourcePointer;
using items::ZelRepresentationItem;
using items::ZelResourceItem;
using P = items::RepresentationParameter;

namespace {

using ItemPointer = std::unique_ptr<ZelRepresentationItem>;

std::unique_ptr<ZelResourceItem> copyItem(const ZelResourceItem* item)
{
    return item ? std::make_unique<ZelResourceItem>(*item, ResourceCopies::Shared) : nullptr;
}

bool bendsNoLight(const CoatingSpec& coat)
{
    return coat.transmissionModel == TransmissionModelType::NonRefractiveDirac &&
           (coat.transmissionVariant.empty() ||
            coat.transmissionVariant == TransmissionModelVariant::DSPBR2020x);
}

// A layer needs GGX reflection in the Ross2005 variant. What may transmit then depends on the
// base: a volume takes plain GGX, the two SVBRDF classes take a Dirac model, and other classes are
// refused. For example, RefractiveDirac with an empty variant fits over Svbrdf but not over
// Volumetric.
bool canBeLayer(const CoatingSpec& coat, RepresentationClass base)
{
    if (coat.reflectionModel != SpecularModelType::GGX ||
        coat.reflectionVariant != SpecularModelVariant::Ross2005)
        return false;
    const bool isPlain = coat.transmissionVariant.empty();
    if (base == RepresentationClass::Volumetric)
        return isPlain && coat.transmissionModel == TransmissionModelType::GGX;
    return (base == RepresentationClass::Svbrdf || base == RepresentationClass::EnergyPreservingSvbrdf) &&
           (bendsNoLight(coat) ||
            (isPlain && coat.transmissionModel == TransmissionModelType::RefractiveDirac));
}

// Refuses a coat that names a reflection model or a Fresnel variant other than SimpleFresnel, and
// a normal map over a volume, for which addCoatAsFilter writes no normal.
bool canBeFilter(const CoatingLayer& layer, RepresentationClass base)
{
    const CoatingSpec& coat = layer.spec();
    const bool isVolume = base == RepresentationClass::Volumetric;
    if (!coat.reflectionModel.empty() ||
        !(coat.fresnelVariant.empty() || coat.fresnelVariant == FresnelVariant::SimpleFresnel) ||
        (isVolume && layer.hasNormalMap()))
        return false;
    if (isVolume || base == RepresentationClass::CarPaint2) {
        // Asking for Null rather than the default lets a coat without an IOR pass. Over these two
        // classes a uniform IOR passes as well, and a textured one does not.
        const ResourcePointer ior = layer.getIorTexture(MissingCoatTexture::Null);
        if (ior && ior->isTexture)
            return false;
    }
    const bool refracts = coat.transmissionModel == TransmissionModelType::RefractiveDirac;
    const bool isUncompressed = coat.transmissionVariant == TransmissionModelVariant::NoSolidAngleCompression;
    // Volumes and CarPaint need a refracting coat, whereas the remaining classes take a refracting
    // one just when it is uncompressed. Plain RefractiveDirac thus passes over CarPaint and fails
    // over Svbrdf.
    if (isVolume || base == RepresentationClass::CarPaint)
        return refracts && (coat.transmissionVariant.empty() || isUncompressed);
    return bendsNoLight(coat) || (refracts && isUncompressed);
}

/// Around what is there, and of its class.
ZelRepresentationItem& wrap(ItemPointer& inner, RepresentationKind kind, const container::Version& version)
{
    auto outer = std::make_unique<ZelRepresentationItem>(kind, version);
    // The class moves outwards and leaves the inner item without one, so after repeated wrapping
    // it stands on the outermost item.
    outer->representationClass = std::exchange(inner->representationClass, {});
    outer->appendChild(std::move(inner));
    inner = std::move(outer);
    return *inner;
}

void addFilterMap(ItemPointer& item, RepresentationKind kind, P parameter, const ResourcePointer& map)
{
    // A filter inside the base layer was read into the stack too.
    if (map && findItemsOfKind(*item, kind).empty())
        wrap(item, kind, {1, 4, 0}).setKeyedChild(parameter, std::make_unique<ZelResourceItem>(map));
}

void addCoatAsFilter(ItemPointer& item, const CoatingLayer& coat)
{
    const bool isVolume = item->representationClass == RepresentationClass::Volumetric;
    // This has to come before wrap, after which item points to the filter and no longer to the
    // volume. The coat's IOR goes onto the filter instead.
    if (isVolume)
        item->removeKeyedChild(P::VolumeIor);
    ZelRepresentationItem& filter = wrap(item, RepresentationKind::ClearCoatFilter, {});
    coat.writeClearCoatFilterSpec(filter);
    // No map is lost for a volume, because canBeFilter has already refused one whose coat has a
    // normal map.
    if (!isVolume)
        filter.setKeyedChild(P::ClearCoatNormal, copyItem(coat.findNormalResource()));
    filter.setKeyedChild(P::ClearCoatIor, copyItem(coat.findIorResource()));
}

/// A volume is refracted at the coat.
void carryIorInto(ZelRepresentationItem& volume, const ZelRepresentationItem& coat)
{
    const ZelResourceItem* reflecting = coat.getKeyedChild(P::SpecularIor, true);
    const ZelResourceItem* transmitting = coat.getKeyedChild(P::TransmissionIor, true);
    if (reflecting && transmitting && !equals(reflecting, transmitting))
        throw std::runtime_error("Differing IORs in coating layer not supported!");
    const ZelResourceItem* ior = reflecting ? reflecting : transmitting;
    // The coat's IOR replaces the volume's own, so a coat without one also clears what the base
    // brought along.
    if (!ior) {
        volume.removeKeyedChild(P::VolumeIor);
        return;
    }
    const items::PixelSize pixels = ior->getPixelSize();
    const items::SizeMM size = ior->getSizeMM();
    // An IOR counts as varying when it has more than one pixel and a real extent: 1 x 1 passes,
    // 512 x 512 over 10 x 10 mm is refused. The product is taken in 64 bits, since 65536 x 65536
    // is 2^32 and would wrap to 0 in 32.
    if (pixels.width * uint64_t{pixels.height} > 1 && size.width > 0 && size.height > 0)
        throw std::runtime_error("Spatially varying IOR not supported!");
    volume.setKeyedChild(P::VolumeIor, copyItem(ior));
}

void addCoatAsLayer(ItemPointer& item, const CoatingLayer& layer)
{
    auto coat = std::make_unique<ZelRepresentationItem>(*layer.item(), ResourceCopies::Shared);
    if (auto* transmission = coat->findChildOfKind(RepresentationKind::TransmissionModel))
        layer.writeTransmissionModelSpec(*transmission);
    // The volume has to be altered while item still owns it, since appending it below leaves item
    // null until the operator takes its place.
    if (item->representationClass == RepresentationClass::Volumetric)
        carryIorInto(*item, *coat);
    auto layering = std::make_unique<ZelRepresentationItem>(RepresentationKind::LayeringOperator,
                                                            container::Version{1, 8, 0});
    layering->representationClass = RepresentationClass::TransmissiveLayered;
    layering->appendChild(std::move(coat));
    layering->appendChild(std::move(item));
    item = std::move(layering);
}

void addCoat(ItemPointer& item, const CoatingLayer& coat)
{
    // The two tests exclude each other, since a layer needs a GGX reflection model and a filter an
    // empty one. A coat that fails the layer test on its transmission alone is therefore refused,
    // not turned into a filter.
    if (canBeLayer(coat.spec(), item->representationClass))
        addCoatAsLayer(item, coat);
    else if (canBeFilter(coat, item->representationClass))
        addCoatAsFilter(item, coat);
    else
        throw std::runtime_error("Coating cannot be stored!");
}

} // namespace

ItemPointer writeLayeredRepresentation(const LayeredRepresentation& stack)
{
    // A stack read from an empty clear-coat filter has no base and ends here.
    if (!stack.baseItem)
        throw std::runtime_error("Base layer is missing!");
    auto item = std::make_unique<ZelRepresentationItem>(*stack.baseItem, ResourceCopies::Shared);
    if (stack.coat && stack.coat->item())
        addCoat(item, *stack.coat);
    // Height goes on first, so the transparency filter ends up around the displacement filter when
    // both are added.
    addFilterMap(item, RepresentationKind::DisplacementFilter, P::DisplacementHeight, stack.height);
    addFilterMap(item, RepresentationKind::TransparencyFilter, P::TransparencyAlpha, stack.alpha);
    // This applies when neither map has wrapped the operator. wrap takes the class away from it,
    // so the class is saved and given back, and both items then carry it.
    if (item->kind == RepresentationKind::LayeringOperator) {
        const RepresentationClass whole = item->representationClass;
        wrap(item, RepresentationKind::AdditionOperator, item->version);
        item->children().front()->representationClass = whole;
    }

    // Storing gives the resources new places.
    for (items::ZelItem* below = item.get(); below; below = nextItemInPreOrder(below))
        if (auto* resource = dynamic_cast<ZelResourceItem*>(below))
            resource->locations.clear();
    getHighestVersion(*item);
    item->description = getRepresentationDescription(getRepresentationItemInfo(*item));
    if (item->description.empty())
        ZEL_LOG(base::engineLogger, Warning,
                "LayeredRepresentation: non-profile-compliant representation item created");
    return item;
}

} // namespace zel::brdf
