/*
 * Answers which compatibility profile a representation has, and whether a renderer with given
 * profiles can show it, as it is or after conversions. The caller's arrays are checked and
 * gathered into one RendererProfiles, which either accepts the representation's record directly or
 * goes to the conversion planning. The choice of a material's best representation makes such a
 * plan for each candidate it considers and compares their costs. Each entry point runs inside
 * guarded, which gets the function's name and the result to fall back on, false or null.
 */
#include <zel/decoding/compatibility.h>

#include <algorithm>
#include <stdexcept>

#include <zel/decoding/representations.h>

#include "base/text.h"
#include "container/material_node.h"
#include "interface/handles.h"
#include "interface/text_output.h"
#include "items/conversion_planning.h"

namespace zel::decoding::v1_9 {
namespace {

using namespace interface;
using ClearCoat = base::ClearCoatCompatibilityProfile;
using items::getRepresentationNodeInfo;
using items::RendererProfiles;

[[noreturn]] void refuse(const std::string& argument)
{
    throw std::runtime_error("Invalid value for " + argument);
}

/// Adds what one entry names. Only coatings may name clear coats.
void readProfile(const VersionedCompatibilityProfile& entry, const std::string& name,
                 items::ProfileVersions& versions, items::ClearCoatProfileSet* clearCoats)
{
    // A null name is read as an empty one.
    const std::wstring word =
        base::narrowToWide(entry.sCompatibilityProfile ? entry.sCompatibilityProfile : "");
    // For base layers clearCoats is null, so a word that starts with "CC" is looked up among the
    // ordinary profiles there. Only one of the two objects below gets the word, and it is enough
    // that this one is listed.
    const bool isClearCoat = clearCoats && word.starts_with(L"CC");
    const ClearCoat clearCoat(isClearCoat ? word : L"");
    const base::CompatibilityProfile profile(isClearCoat ? L"" : word);
    if (!clearCoat.isListed() && !profile.isListed())
        refuse(name + ".sCompatibilityProfile");
    if (entry.iVersion < 1)
        refuse(name + ".iVersion");
    // The version of a clear coat is checked but not kept. An ordinary profile that is named
    // twice, with versions 3 and 1, stays at 3 in either order.
    if (isClearCoat)
        clearCoats->add(clearCoat);
    else
        versions[profile.value()] = std::max(versions[profile.value()], entry.iVersion);
}

RendererProfiles readProfiles(const VersionedCompatibilityProfile* baseLayers, int numBaseLayers,
                              const VersionedCompatibilityProfile* coatings, int numCoatings)
{
    // A null array is fine as long as its count is 0. A negative count is refused, as the loops
    // below would silently take it for an empty list.
    if (numBaseLayers > 0 && !baseLayers)
        refuse("arrBaseLayerProfiles");
    if (numBaseLayers < 0)
        refuse("iNumBaseLayerProfiles");
    if (numCoatings > 0 && !coatings)
        refuse("arrCoatingProfiles");
    if (numCoatings < 0)
        refuse("iNumCoatingProfiles");

    RendererProfiles renderer;
    for (int i = 0; i < numBaseLayers; ++i)
        readProfile(baseLayers[i], "arrBaseLayerProfiles[" + std::to_string(i) + "]", renderer.baseLayers,
                    nullptr);
    for (int i = 0; i < numCoatings; ++i)
        readProfile(coatings[i], "arrCoatingProfiles[" + std::to_string(i) + "]", renderer.coatings,
                    &renderer.clearCoats);
    return renderer;
}

/// How much a representation loses, and how long that takes.
int costOf(base::ConversionSet conversions)
{
    // The costs add up: conversions 2 and 4 together cost 2 + 4 = 6 and are still preferred to
    // conversion 0 alone, which costs 8. No conversion at all costs 0. The assertion makes a new
    // conversion fail to compile until it has a cost here.
    constexpr int kCosts[] = {8, 8, 2, 2, 4, 1}; // by the conversion's number
    static_assert(std::size(kCosts) == base::RepresentationConversion::count);
    int cost = 0;
    for (const auto conversion : conversions)
        cost += kCosts[conversion.value()];
    return cost;
}

} // namespace

bool zelGetRepresentationCompatibilityProfile(ZelRepresentationHandle* hZelRepresentation, char* sBuffer,
                                              int iBufferSize, int& iVersion, bool& bHasClearCoat)
{
    return guarded("zelGetRepresentationCompatibilityProfile", false, [&] {
        const auto* representation = nodeOf(hZelRepresentation);
        const auto record =
            representation ? getRepresentationNodeInfo(*representation) : items::CompatibilityProfileRecord();
        // The references are left as they were when there is no profile to tell.
        if (record.profile.empty())
            return false;
        // With a null buffer of size 0 the name is skipped, so a caller can ask for the version
        // and the clear coat alone.
        if (sBuffer || iBufferSize != 0)
            writeStringToBuffer(sBuffer, iBufferSize, record.profile.narrowName());
        iVersion = record.version;
        bHasClearCoat = record.clearCoatProfile != ClearCoat::None;
        return true;
    });
}

bool zelGetClearCoatCompatibilityProfile(ZelRepresentationHandle* hZelRepresentation, char* sBuffer,
                                         int iBufferSize, int& iVersion)
{
    return guarded("zelGetClearCoatCompatibilityProfile", false, [&] {
        const auto* representation = nodeOf(hZelRepresentation);
        const ClearCoat clearCoat =
            representation ? getRepresentationNodeInfo(*representation).clearCoatProfile : ClearCoat();
        // A clear coat profile of None also counts as having none, and leaves the buffer and the
        // version untouched.
        if (clearCoat.empty() || clearCoat == ClearCoat::None)
            return false;
        writeStringToBuffer(sBuffer, iBufferSize, clearCoat.narrowName());
        // Clear coat profiles carry no version in the record; readProfile drops the one a renderer
        // gives, too.
        iVersion = 1;
        return true;
    });
}

bool zelCheckRepresentationCompatibility(ZelRepresentationHandle* hZelRepresentation,
                                         const VersionedCompatibilityProfile* arrBaseLayerProfiles,
                                         int iNumBaseLayerProfiles,
                                         const VersionedCompatibilityProfile* arrCoatingProfiles,
                                         int iNumCoatingProfiles)
{
    return guarded("zelCheckRepresentationCompatibility", false, [&] {
        // The handle is checked before the profiles, so with both invalid it is the handle that
        // gets reported.
        const auto& representation = requireRepresentation(hZelRepresentation);
        return readProfiles(arrBaseLayerProfiles, iNumBaseLayerProfiles, arrCoatingProfiles,
                            iNumCoatingProfiles)
            .accept(getRepresentationNodeInfo(representation));
    });
}

bool zelCheckRepresentationCompatibilityAfterConversions(
    ZelRepresentationHandle* hZelRepresentation, const VersionedCompatibilityProfile* arrBaseLayerProfiles,
    int iNumBaseLayerProfiles, const VersionedCompatibilityProfile* arrCoatingProfiles,
    int iNumCoatingProfiles, int& iConversionFlags)
{
    return guarded("zelCheckRepresentationCompatibilityAfterConversions", false, [&] {
        const auto& representation = requireRepresentation(hZelRepresentation);
        const auto plan = items::planConversionsFor(readProfiles(arrBaseLayerProfiles, iNumBaseLayerProfiles,
                                                                 arrCoatingProfiles, iNumCoatingProfiles),
                                                    getRepresentationNodeInfo(representation));
        // The flags go both ways: they come in as the conversions the caller allows and leave as
        // those that are needed. If 0b0110 is allowed and 0b0010 needed, the result is true and
        // the flags become 0b0010. If 0b1010 is needed, 0b1000 remains after the mask, so the
        // result is false and the flags keep their value.
        const auto needed = static_cast<int>(base::conversionSetToFlags(plan.conversions));
        if (plan.result.profile.empty() || (needed & ~iConversionFlags) != 0)
            return false;
        iConversionFlags = needed;
        return true;
    });
}

ZelRepresentationHandle* zelGetBestCompatibleRepresentation(
    ZelMaterialHandle* hZelMaterial, const VersionedCompatibilityProfile* arrBaseLayerProfiles,
    int iNumBaseLayerProfiles, const VersionedCompatibilityProfile* arrCoatingProfiles,
    int iNumCoatingProfiles, int& iConversionFlags)
{
    return guarded<ZelRepresentationHandle*>("zelGetBestCompatibleRepresentation", nullptr, [&] {
        const auto* material = nodeOf(hZelMaterial);
        ZelRepresentationHandle* best = nullptr;
        if (!material)
            return best;
        // Belongs to best and has to change with it, since later candidates are measured against
        // its cost.
        base::ConversionSet needed;
        for (const size_t index : material->getPreferredRepresentationIndices()) {
            ZelRepresentationHandle* candidate = zelGetRepresentation(hZelMaterial, static_cast<int>(index));
            if (!zelIsRepresentationSupportedByTextureDecoder(candidate))
                continue;
            const auto plan =
                items::planConversionsFor(readProfiles(arrBaseLayerProfiles, iNumBaseLayerProfiles,
                                                       arrCoatingProfiles, iNumCoatingProfiles),
                                          getRepresentationNodeInfo(*nodeOf(candidate)));
            // An empty profile means that no conversions lead to the renderer. The first candidate
            // that gets there is taken at any cost. Later ones have to be strictly cheaper, so
            // that a tie goes to the one the material prefers: after costs of 4, 4 and 2 the third
            // is chosen, after 4 and 4 the first.
            if (plan.result.profile.empty() || (best && costOf(plan.conversions) >= costOf(needed)))
                continue;
            best = candidate;
            needed = plan.conversions;
            // Nothing can cost less than no conversion, so the rest needn't be planned.
            if (needed.empty())
                break;
        }
        // Here the flags are only a result: what the caller passes in doesn't restrict the choice,
        // and it stays when nothing is found.
        if (best)
            iConversionFlags = static_cast<int>(base::conversionSetToFlags(needed));
        return best;
    });
}

} // namespace zel::decoding::v1_9
