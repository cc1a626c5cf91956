/*
 * Works out which conversions bring a representation into profiles that a renderer draws, by
 * changing copies of its profile record and never the representation itself. `convertProfile`
 * knows the effect of single conversions; `convert` applies one to a plan and notes it only if the
 * record changed, so planners can offer conversions freely and chain them with `||` and `&&`.
 * `findCompatibleConversions` looks at profiles without their versions, which is why
 * `planConversionsFor` checks its results and calls it again with fewer profiles.
 */
#include "items/conversion_planning.h"

#include "items/conversion_rules.h"

namespace zel::items {

using Coat = base::ClearCoatCompatibilityProfile;
using Conversion = base::RepresentationConversion;
using Profile = base::CompatibilityProfile;

namespace {

/// The profile after the conversion: the same one where it doesn't apply.
CompatibilityProfileRecord convertProfile(CompatibilityProfileRecord record, Conversion conversion)
{
    // Refers into the by-value parameter, so a change through it shows up in the returned record
    // while the caller's stays as it was.
    LayerProfile& base = record.base();
    switch (conversion.value()) {
    case Conversion::Cpa2ToGgx:
        // Replaces profile and version but keeps the coat: a car paint with a `Refract` coat
        // becomes an SVBRDF with that same coat, which the coat conversions can then change.
        if (record.profile == Profile::CarPaint2)
            base = {Profile::SvbrdfGgx, 1};
        return record;
    case Conversion::GgxToEpGgx:
        if (base.profile == Profile::SvbrdfGgx)
            base.profile = Profile::EpSvbrdfGgx;
        return record;
    case Conversion::EpGgxToGgx:
        if (base.profile == Profile::EpSvbrdfGgx)
            base.profile = Profile::SvbrdfGgx;
        return record;
    case Conversion::CoatingRefractToNoRefract:
        return convertCoatingProfile(record, Coat::NoRefract);
    case Conversion::CoatingNoRefractToSimpleNoRefract:
        return convertCoatingProfile(record, Coat::SimpleNoRefract);
    default:
        return record;
    }
}

/// Adds the conversion to the plan when it changes something.
bool convert(ConversionPlan& plan, Conversion conversion)
{
    // Comparing whole records lets inapplicable conversions drop out: `EpGgxToGgx` on a Ward
    // SVBRDF yields an equal record, so the plan stays as it is and the caller gets false.
    CompatibilityProfileRecord converted = convertProfile(plan.result, conversion);
    if (converted == plan.result)
        return false;
    plan = {plan.conversions, std::move(converted)};
    plan.conversions.add(conversion);
    return true;
}

} // namespace

ConversionPlan findCompatibleConversions(const CompatibilityProfileRecord& record,
                                         CompatibilityProfileSet baseProfiles,
                                         CompatibilityProfileSet coatingProfiles,
                                         ClearCoatProfileSet clearCoatProfiles)
{
    ConversionPlan plan{{}, record};
    const auto isBaseAccepted = [&] { return baseProfiles.contains(plan.result.base().profile); };
    const auto isCoatingAccepted = [&] {
        return plan.result.layers.size() >= 2 ? coatingProfiles.contains(plan.result.layers.front().profile)
                                              : clearCoatProfiles.contains(plan.result.clearCoatProfile);
    };
    if (isBaseAccepted() && isCoatingAccepted())
        return plan;

    // Only SVBRDFs can change their coat, so a car paint becomes one even where it is accepted.
    convert(plan, Conversion::Cpa2ToGgx);
    // At most one of the two is taken. Without the short circuit, a GGX base turned into
    // `EpSvbrdfGgx` would be turned straight back.
    if (!isBaseAccepted())
        convert(plan, Conversion::GgxToEpGgx) || convert(plan, Conversion::EpGgxToGgx);
    // The coat is changed in steps, and only as far as needed. If it is `Refract` and just
    // `SimpleNoRefract` is accepted, the first step gives `NoRefract`, which is refused, and the
    // second gives `SimpleNoRefract`; the plan then lists both. A coat that is `NoRefract` already
    // fails the first step and goes on to the second.
    if (isBaseAccepted() &&
        (isCoatingAccepted() ||
         (convert(plan, Conversion::CoatingRefractToNoRefract) && isCoatingAccepted()) ||
         (convert(plan, Conversion::CoatingNoRefractToSimpleNoRefract) && isCoatingAccepted())))
        return plan;
    return {};
}

ConversionPlan computeNeededConversions(const CompatibilityProfileRecord& record, base::ConversionSet allowed,
                                        std::optional<bool> spatiallyVarying)
{
    ConversionPlan plan{{}, record};
    const auto convertIfAllowed = [&](Conversion conversion) {
        return allowed.contains(conversion) && convert(plan, conversion);
    };
    // Comes first because the later rules ask for SVBRDFs, and a car paint is one only after this.
    convertIfAllowed(Conversion::Cpa2ToGgx);
    // Added directly, since the profile record doesn't show uniformity: `convertProfile` leaves it
    // unchanged, and `convert` would therefore drop the conversion.
    if (allowed.contains(Conversion::SvToUniform) && isUniformConvertible(plan.result, spatiallyVarying))
        plan.conversions.add(Conversion::SvToUniform);
    convertIfAllowed(Conversion::GgxToEpGgx) || convertIfAllowed(Conversion::EpGgxToGgx);
    convertIfAllowed(Conversion::CoatingRefractToNoRefract);
    // True when making the coat `NoRefract` would change nothing. A `Refract` coat whose first
    // conversion isn't allowed thus stays as it is, although `convertCoatingProfile` could make it
    // simple in one go.
    if (convertCoatingProfile(plan.result, Coat::NoRefract) == plan.result) // it doesn't refract any more
        convertIfAllowed(Conversion::CoatingNoRefractToSimpleNoRefract);
    return plan;
}

namespace {

bool draws(const ProfileVersions& versions, const LayerProfile& layer)
{
    // The profile's value is an index into the array, so it has to be a listed one before it is
    // used.
    return layer.profile.isListed() && versions[layer.profile.value()] >= layer.version;
}

CompatibilityProfileSet listProfiles(const ProfileVersions& versions)
{
    CompatibilityProfileSet profiles;
    for (size_t i = 0; i < versions.size(); ++i)
        if (versions[i] > 0)
            profiles.add(Profile::fromValue(static_cast<int64_t>(i)));
    return profiles;
}

} // namespace

bool RendererProfiles::accept(const CompatibilityProfileRecord& record) const
{
    const bool isCoatingDrawn = record.layers.empty() ? clearCoats.contains(record.clearCoatProfile)
                                                      : draws(coatings, record.layers.front());
    return draws(baseLayers, record.base()) && isCoatingDrawn;
}

ConversionPlan planConversionsFor(RendererProfiles renderer, const CompatibilityProfileRecord& record)
{
    // Each round starts from the original record. If a renderer draws `SvbrdfGgx` up to version 1
    // and `EpSvbrdfGgx` up to 2, an `SvbrdfGgx` record of version 2 is first returned unconverted
    // and refused. With `SvbrdfGgx` struck out, the next round converts it to `EpSvbrdfGgx`, still
    // version 2, which is drawn.
    while (true) {
        const ConversionPlan plan = findCompatibleConversions(
            record, listProfiles(renderer.baseLayers), listProfiles(renderer.coatings), renderer.clearCoats);
        const CompatibilityProfileRecord& result = plan.result;
        if (result.profile.empty() || renderer.accept(result))
            return plan;
        // A profile of which the renderer draws too low a version must not keep others from being tried.
        int32_t& tooLow = draws(renderer.baseLayers, result.base())
                              ? renderer.coatings[result.layers.front().profile.value()]
                              : renderer.baseLayers[result.base().profile.value()];
        // Changes only this function's own copy of the renderer. A zero takes the profile out of
        // `listProfiles`, so the next round can't arrive at it again.
        tooLow = 0;
    }
}

} // namespace zel::items
