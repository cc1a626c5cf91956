/*
 * Turns a car paint into a GGX material by simulating what an instrument would measure of it and
 * fitting a new material to that. The normals of the coat bypass the fit: they are taken off a
 * copy before the decoder sees it, and at the end the built item gets the coat's normals and IORs
 * from the original. A wrong profile, a decoder that can't be created and a failed fit each end in
 * a log entry and null.
 */
#include "convert/car_paint_conversion.h"

#include "base/logging.h"
#include "base/task_progress.h"
#include "fitting/car_paint_fit.h"
#include "items/compatibility_profiles.h"

namespace zel::convert {

using base::SubProgress;
using items::RepresentationKind;
using items::RepresentationParameter;
using items::ZelRepresentationItem;
using items::ZelResourceItem;

namespace {

// Looked up one by one, so a paint may have both, one or none of them.
constexpr RepresentationParameter kClearCoatParameters[] = {RepresentationParameter::ClearCoatNormal,
                                                            RepresentationParameter::ClearCoatIor};

/// The fit knows neither the paint's coat where it reflects nothing, nor its textures.
void carryOverClearCoat(const ZelRepresentationItem& paint, decode::Svbrdf& svbrdf)
{
    // Only for a paint with a coat where the fit returned none. A coat that the fit did find stays
    // as it is.
    if (paint.kind != RepresentationKind::ClearCoatFilter || svbrdf.hasClearcoat())
        return;
    for (const RepresentationParameter parameter : kClearCoatParameters)
        if (const ZelResourceItem* resource = paint.getKeyedChild(parameter))
            svbrdf.setParameterResourceFromItem(parameter, resource->getResource());
    svbrdf.readClearcoatFilter(paint);
}

// The built item shares the resources with the paint. Nothing happens unless both items are
// clear-coat filters themselves; a filter further down isn't searched for.
void copyClearcoatResources(ZelRepresentationItem& target, const ZelRepresentationItem& source)
{
    if (target.kind != RepresentationKind::ClearCoatFilter ||
        source.kind != RepresentationKind::ClearCoatFilter)
        return;
    for (const RepresentationParameter parameter : kClearCoatParameters)
        if (const ZelResourceItem* resource = source.getKeyedChild(parameter))
            target.setKeyedChild(parameter,
                                 std::make_unique<ZelResourceItem>(*resource, items::ResourceCopies::Shared));
}

} // namespace

std::unique_ptr<ZelRepresentationItem> convertCarPaint2ToGgx(ZelRepresentationItem& item,
                                                             base::ProgressListener* listener,
                                                             const color::ColorSpecPointer& ofHost)
{
    if (getRepresentationItemInfo(item).profile != base::CompatibilityProfile::CarPaint2) {
        ZEL_LOG(base::engineLogger, Warning, "Representation cannot be converted to GGX.");
        return nullptr;
    }
    // An instrument sees a coat as flat, and so does the fit. The simulated one looks at a single point.
    ZelRepresentationItem belowFlatCoat(item, items::ResourceCopies::Shared);
    // Only the copy loses its normals. The item keeps them, as they are read from it again after
    // the fit.
    belowFlatCoat.removeKeyedChild(RepresentationParameter::ClearCoatNormal);
    const bool hasThreeColors = ofHost && !ofHost->isSpectral() && ofHost->getNumChannels() == 3;
    const color::ColorSpecPointer& target = hasThreeColors ? ofHost : color::defaultSrgbColorSpec();
    const SubProgress loading(listener, 0.0, 0.25);
    decode::Cpa2CPU decoder;
    if (!decoder.createFromItem(&belowFlatCoat, target, base::TextureOrigin::BottomLeft,
                                loading.listener())) {
        ZEL_LOG(base::engineLogger, Warning, "Failed to create CPU decoder for CPA2 representation.");
        return nullptr;
    }
    loading.progress(1.0);

    // Nearly all of the time goes into what an instrument would see of the paint.
    const SubProgress simulating(listener, 0.25, 0.5);
    decode::Svbrdf svbrdf;
    if (!fitting::fitSvbrdfToCarPaint(decoder, target, svbrdf, base::Progress(simulating.listener()))) {
        ZEL_LOG(base::engineLogger, Error, "Failed to simulate measurement.");
        return nullptr;
    }
    const base::TaskProgress progress(listener);
    progress.progress(0.75);

    // Must come before the item is built, since that is made from what svbrdf holds at this point.
    carryOverClearCoat(item, svbrdf);
    auto converted = svbrdf.buildItem();
    // Works on the finished item, so a coat that came from the fit gets the paint's own normals
    // and IORs, too.
    copyClearcoatResources(*converted, item);
    progress.progress(1.0);
    return converted;
}

} // namespace zel::convert
