/*
 * Checks the two ways of planning conversions on hand-made profile records, without files. One
 * starts from what a renderer accepts and looks for conversions that lead there; the other starts
 * from the conversions that are allowed and keeps those that have an effect. Both return the
 * conversions along with the record that would result, and the tests compare the two together, so
 * that a plan can't promise a result its conversions don't give.
 */
#include "items/conversion_planning.h"

#include <gtest/gtest.h>

#include "items/conversion_rules.h"

namespace zel::items {

namespace {

using Coat = base::ClearCoatCompatibilityProfile;
using Conversion = base::RepresentationConversion;
using Conversions = base::ConversionSet;
using Profile = base::CompatibilityProfile;
using Record = CompatibilityProfileRecord;
using Profiles = CompatibilityProfileSet;
using Coats = ClearCoatProfileSet;

constexpr auto kCarPaintToGgx = Conversion::Cpa2ToGgx;
constexpr auto kToUniform = Conversion::SvToUniform;
constexpr auto kToEpGgx = Conversion::GgxToEpGgx;
constexpr auto kToGgx = Conversion::EpGgxToGgx;
// Turns a refracting coat into a thin one, and the next constant a thin coat into a simple one.
// From refracting to simple therefore takes both.
constexpr auto kToThinCoat = Conversion::CoatingRefractToNoRefract;
constexpr auto kToSimpleCoat = Conversion::CoatingNoRefractToSimpleNoRefract;

// A record without layers; the empty list is what sets it apart from a layered one.
Record single(Profile profile, int32_t version, Coat coat)
{
    return {{profile, version}, coat, {}};
}

// The coat comes first and the base second, as in the operands of a layered representation. The
// record itself has no clear coat, since the upper layer takes that role.
Record layered(LayerProfile coat, LayerProfile base)
{
    return {{Profile::Layering, 1}, Coat::None, {coat, base}};
}

// Compares both halves of a plan; name tells which row of a table failed.
void expectPlan(const ConversionPlan& plan, Conversions conversions, const Record& result, const char* name)
{
    EXPECT_EQ(plan.conversions, conversions) << name;
    EXPECT_EQ(plan.result, result) << name;
}

// Nothing is converted when the record already fits, and the result has no profile when the target
// can't be reached. Car paint with a refracting coat shows that base and coat are judged together:
// CarPaint2 is accepted, but to get a thin coat the plan goes to GGX first. If GGX is not
// accepted, there is no plan.
TEST(ConversionPlanning, BringsARepresentationIntoWhatARendererTakes)
{
    const Record refractingCarPaint = single(Profile::CarPaint2, 1, Coat::Refract);
    const Record thinGgx = single(Profile::SvbrdfGgx, 1, Coat::NoRefract);
    const struct
    {
        const char* name;
        Record record;
        // What the renderer takes: baseProfiles applies to the representation or its lower layer,
        // coatings to the upper layer. In "layers" the base goes from SvbrdfGgx 2 to EpSvbrdfGgx
        // 2, keeping its version, while the coating loses its refraction.
        Profiles baseProfiles, coatings;
        Coats coats;
        Conversions conversions;
        Record result; ///< without a profile when no conversion helps
    } cases[] = {
        {"no profile", {}, {Profile::SvbrdfGgx}, {}, {Coat::None}, {}, {}},
        {"as it is", thinGgx, {Profile::SvbrdfGgx}, {}, {Coat::NoRefract}, {}, thinGgx},
        {"car paint",
         refractingCarPaint,
         {Profile::SvbrdfGgx},
         {},
         {Coat::NoRefract},
         {kCarPaintToGgx, kToThinCoat},
         thinGgx},
        {"car paint whose coat is in the way",
         refractingCarPaint,
         {Profile::CarPaint2, Profile::SvbrdfGgx},
         {},
         {Coat::NoRefract},
         {kCarPaintToGgx, kToThinCoat},
         thinGgx},
        {"car paint that must stay one",
         refractingCarPaint,
         {Profile::CarPaint2},
         {},
         {Coat::NoRefract},
         {},
         {}},
        {"the base keeps its version",
         single(Profile::SvbrdfGgx, 3, Coat::None),
         {Profile::EpSvbrdfGgx},
         {},
         {Coat::None},
         {kToEpGgx},
         single(Profile::EpSvbrdfGgx, 3, Coat::None)},
        {"Ward", single(Profile::SvbrdfWard, 1, Coat::None), {Profile::SvbrdfGgx}, {}, {Coat::None}, {}, {}},
        {"a thin coat",
         thinGgx,
         {Profile::SvbrdfGgx},
         {},
         {Coat::SimpleNoRefract},
         {kToSimpleCoat},
         single(Profile::SvbrdfGgx, 1, Coat::SimpleNoRefract)},
        {"a refracting coat all the way",
         single(Profile::SvbrdfGgx, 1, Coat::Refract),
         {Profile::SvbrdfGgx},
         {},
         {Coat::SimpleNoRefract},
         {kToThinCoat, kToSimpleCoat},
         single(Profile::SvbrdfGgx, 1, Coat::SimpleNoRefract)},
        {"a coat that can't come back", thinGgx, {Profile::SvbrdfGgx}, {}, {Coat::Refract}, {}, {}},
        {"layers",
         layered({Profile::SvbsdfGgxDirac, 1}, {Profile::SvbrdfGgx, 2}),
         {Profile::EpSvbrdfGgx},
         {Profile::SvbsdfGgxDiracNoRefract},
         {Coat::None},
         {kToEpGgx, kToThinCoat},
         layered({Profile::SvbsdfGgxDiracNoRefract, 1}, {Profile::EpSvbrdfGgx, 2})},
        {"layers that scatter",
         layered({Profile::SvbsdfGgx, 1}, {Profile::Volumetric, 1}),
         {Profile::Volumetric},
         {Profile::SvbsdfGgxDirac},
         {Coat::None},
         {},
         {}},
    };
    for (const auto& c : cases)
        expectPlan(findCompatibleConversions(c.record, c.baseProfiles, c.coatings, c.coats), c.conversions,
                   c.result, c.name);
}

// Here an allowed conversion that does not apply is dropped, and the record stays as it was
// instead of losing its profile. With both GGX directions allowed, only the one towards
// EpSvbrdfGgx is taken and not undone again.
TEST(ConversionPlanning, TakesTheAllowedConversionsThatChangeSomething)
{
    const Record refracting = single(Profile::SvbrdfGgx, 1, Coat::Refract);
    const struct
    {
        const char* name;
        Record record;
        // The needed conversions are a subset of the allowed ones. For a thin coat with both coat
        // conversions allowed, only the second remains.
        Conversions allowed, needed;
        Record result;
        // Whether the representation varies over its surface, or empty if unknown. False makes the
        // conversion to uniform needless; when unknown it is kept for car paint that becomes GGX.
        // Car paint that stays car paint does not get it, even with true.
        std::optional<bool> spatiallyVarying = false;
    } cases[] = {
        {"no profile", {}, {kToEpGgx, kToThinCoat}, {}, {}},
        {"both ways",
         refracting,
         {kToEpGgx, kToGgx},
         {kToEpGgx},
         single(Profile::EpSvbrdfGgx, 1, Coat::Refract)},
        {"only the second coat", refracting, {kToSimpleCoat}, {}, refracting},
        {"both coats",
         refracting,
         {kToThinCoat, kToSimpleCoat},
         {kToThinCoat, kToSimpleCoat},
         single(Profile::SvbrdfGgx, 1, Coat::SimpleNoRefract)},
        {"a thin coat",
         single(Profile::SvbrdfGgx, 1, Coat::NoRefract),
         {kToThinCoat, kToSimpleCoat},
         {kToSimpleCoat},
         single(Profile::SvbrdfGgx, 1, Coat::SimpleNoRefract)},
        {"car paint further on",
         single(Profile::CarPaint2, 1, Coat::None),
         {kCarPaintToGgx, kToUniform, kToEpGgx},
         {kCarPaintToGgx, kToUniform, kToEpGgx},
         single(Profile::EpSvbrdfGgx, 1, Coat::None),
         std::nullopt},
        {"car paint",
         single(Profile::CarPaint2, 1, Coat::None),
         {kToUniform},
         {},
         single(Profile::CarPaint2, 1, Coat::None),
         true},
        {"uniform already", refracting, {kToUniform}, {}, refracting},
        {"the base of layers",
         layered({Profile::SvbsdfGgxDirac, 1}, {Profile::EpSvbrdfGgx, 2}),
         {kToGgx, kToThinCoat},
         {kToGgx, kToThinCoat},
         layered({Profile::SvbsdfGgxDiracNoRefract, 1}, {Profile::SvbrdfGgx, 2})},
    };
    for (const auto& c : cases)
        expectPlan(computeNeededConversions(c.record, c.allowed, c.spatiallyVarying), c.needed, c.result,
                   c.name);
}

} // namespace

} // namespace zel::items
