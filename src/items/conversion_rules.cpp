/*
 * Decides from a profile record alone whether a representation can become uniform or get a thinner
 * coat, and what its record is afterwards. A coat is described either by the first of two layers
 * or by `clearCoatProfile`, and the functions here treat both forms alike.
 */
#include "items/conversion_rules.h"

namespace zel::items {

using Coat = base::ClearCoatCompatibilityProfile;
using Profile = base::CompatibilityProfile;

namespace {

bool isSvbrdf(Profile profile)
{
    return profile == Profile::SvbrdfWard || profile == Profile::SvbrdfGgx || profile == Profile::EpSvbrdfGgx;
}

} // namespace

bool isUniformConvertible(const CompatibilityProfileRecord& record, std::optional<bool> spatiallyVarying)
{
    // Unknown counts as spatially varying, so the conversion is ruled out only when textures are
    // known to be absent.
    return (isSvbrdf(record.profile) || record.profile == Profile::Layering) &&
           spatiallyVarying.value_or(true);
}

bool isCoatingConvertible(const CompatibilityProfileRecord& record)
{
    if (!isSvbrdf(record.base().profile))
        return false;
    if (record.layers.size() != 2)
        return record.clearCoatProfile == Coat::Refract || record.clearCoatProfile == Coat::NoRefract;
    const Profile coat = record.layers.front().profile;
    return coat == Profile::SvbsdfGgxDirac || coat == Profile::SvbsdfGgxDiracNoRefract;
}

CompatibilityProfileRecord convertCoatingProfile(const CompatibilityProfileRecord& record, Coat target)
{
    CompatibilityProfileRecord converted = record;
    const bool isSimple = target == Coat::SimpleNoRefract;
    // A coat that is already simple isn't convertible, so asking for `NoRefract` never turns it
    // back.
    if (!isCoatingConvertible(record) || !(isSimple || target == Coat::NoRefract))
        return converted;
    if (record.layers.size() == 2)
        converted.layers.front() = {
            isSimple ? Profile::SvbsdfGgxDiracSimpleNoRefract : Profile::SvbsdfGgxDiracNoRefract, 1};
    else
        converted.clearCoatProfile = target;
    return converted;
}

} // namespace zel::items
