#include "convert/representation_conversion.h"

#include <algorithm>
#include <vector>

#include "base/logging.h"
#include "base/task_progress.h"
#include "convert/car_paint_conversion.h"
#include "convert/clear_coat_conversion.h"
#include "convert/energy_preserving_ggx.h"
#include "convert/spatially_constant.h"
#include "items/conversion_planning.h"

namespace zel::convert {

using base::RepresentationConversion;
using base::SubProgress;
using items::RepresentationParameter;
using items::ZelRepresentationItem;

namespace {

/// Whether textures are left after the other conversions. Of a car paint, only those of its coat are.
bool willVarySpatially(const ZelRepresentationItem& item, bool becomesGgx)
{
    if (!becomesGgx)
        return isSpatiallyVarying(item);
    const auto varies = [&](RepresentationParameter parameter) {
        const items::ZelResourceItem* resource = item.getKeyedChild(parameter, true);
        return resource && isSpatiallyVarying(*resource);
    };
    return varies(RepresentationParameter::ClearCoatNormal) || varies(RepresentationParameter::ClearCoatIor);
}

/// Conversions lay textures over one another as the host does: each begins with the first row that the host
/// counts, and those without a size cover the whole material. That makes a difference where some repeat, and
/// for those that don't say where their rows begin: they reach every host as they are stored.
void placeTextures(ZelRepresentationItem& item, base::TextureOrigin ofHost)
{
    std::vector<items::Resource*> textures;
    for (items::ZelItem* part = &item; part; part = nextItemInPreOrder(part))
        if (const auto* child = dynamic_cast<items::ZelResourceItem*>(part);
            child && child->resource() && child->resource()->isTexture)
            textures.push_back(child->resource().get());
    const auto [width, height] = item.getSizeMM();
    const bool someRepeat = std::ranges::any_of(textures, [&](const items::Resource* texture) {
        return texture->heightMM > 0 && texture->heightMM != height;
    });
    for (items::Resource* texture : textures) {
        if (someRepeat || !texture->textureOrigin.isListed())
            texture->turnRows(ofHost);
        if (!(texture->widthMM > 0 && texture->heightMM > 0)) {
            texture->widthMM = width;
            texture->heightMM = height;
        }
    }
}

/// Parts that state no version have the one that could first hold them. For some models that is none which
/// the library supports, though it reads them in a representation that states a version of its own.
/// Conversions raise that version to those of its parts.
void setMissingVersions(ZelRepresentationItem& item)
{
    for (items::ZelItem* part = &item; part; part = nextItemInPreOrder(part))
        if (auto* model = dynamic_cast<ZelRepresentationItem*>(part);
            model && !container::isSupportedRepresentationVersion(model->version))
            model->version = item.version;
}

/// Runs the steps of a job one after another, each with its share of the progress.
class Steps
{
public:
    Steps(int32_t total, base::ProgressListener* listener) : total_(total), listener_(listener) {}

    /// `weight`: how many of the job's parts the step counts for.
    template <class Step>
    bool run(Step&& step, int32_t weight = 1)
    {
        const SubProgress progress(listener_, done_ / total_, (done_ + weight) / total_);
        if (!step(progress))
            return false;
        done_ += weight;
        progress.progress(1.0);
        return true;
    }

private:
    double total_;
    double done_ = 0.0;
    base::ProgressListener* listener_;
};

} // namespace

std::unique_ptr<ZelRepresentationItem> convertRepresentation(const ZelRepresentationItem* item,
                                                             base::ConversionSet allowed,
                                                             base::ProgressListener* listener,
                                                             const decode::TextureTarget& host)
{
    if (!item)
        return nullptr;
    auto converted = std::make_unique<ZelRepresentationItem>(*item, items::ResourceCopies::Own);
    const auto profile = getRepresentationItemInfo(*converted);
    std::optional<bool> spatiallyVarying;
    if (allowed.contains(RepresentationConversion::SvToUniform))
        spatiallyVarying =
            willVarySpatially(*item, allowed.contains(RepresentationConversion::Cpa2ToGgx) &&
                                         profile.profile == base::CompatibilityProfile::CarPaint2);
    const base::ConversionSet needed =
        computeNeededConversions(profile, allowed, spatiallyVarying).conversions;
    if (needed.empty())
        return converted;
    setMissingVersions(*converted);
    Steps steps(needed.size(), listener);
    const auto runIfNeeded = [&](RepresentationConversion conversion, const char* announcement, auto&& step) {
        if (!needed.contains(conversion))
            return true;
        ZEL_LOG(base::engineLogger, Info, announcement);
        return steps.run(step);
    };

    const auto convertPaint = [&](const SubProgress& progress) {
        converted = convertCarPaint2ToGgx(*converted, progress.listener(), host.colorSpec);
        return converted != nullptr;
    };
    const bool isReady =
        runIfNeeded(RepresentationConversion::Cpa2ToGgx,
                    "Converting from CarPaint2 representation to SVBRDF representation", convertPaint) &&
        runIfNeeded(RepresentationConversion::SvToUniform,
                    "Converting from spatially varying to spatially constant representation",
                    [&](const SubProgress& progress) {
                        return convertToSpatiallyConstant(*converted, progress.listener());
                    });
    if (!isReady)
        return nullptr;
    placeTextures(*converted, host.origin); // the tables of a paint have no place
    const bool hasModel =
        runIfNeeded(RepresentationConversion::GgxToEpGgx,
                    "Converting from SVBRDF representation to EnergyPreservingSVBRDF representation",
                    [&](const SubProgress& progress) {
                        return convertGgxToEpGgx(*converted, progress.listener());
                    }) &&
        runIfNeeded(
            RepresentationConversion::EpGgxToGgx,
            "Converting from EnergyPreservingSVBRDF representation to SVBRDF representation",
            [&](const SubProgress& progress) { return convertEpGgxToGgx(*converted, progress.listener()); });
    if (!hasModel)
        return nullptr;

    // One step leads from a refractive coat to the simple one.
    const bool losesRefraction = needed.contains(RepresentationConversion::CoatingRefractToNoRefract);
    const bool becomesSimple = needed.contains(RepresentationConversion::CoatingNoRefractToSimpleNoRefract);
    if (!losesRefraction && !becomesSimple)
        return converted;
    using Coat = base::ClearCoatCompatibilityProfile;
    const bool hasCoat = steps.run(
        [&](const SubProgress& progress) {
            return convertClearCoat(*converted, becomesSimple ? Coat::SimpleNoRefract : Coat::NoRefract,
                                    progress);
        },
        losesRefraction + becomesSimple);
    return hasCoat ? std::move(converted) : nullptr;
}

} // namespace zel::convert
