/*
 * Translates between the host's flag word and a ConversionSet. Both directions walk the same
 * table, so a new row serves both.
 */
#include "base/conversion_flags.h"

#include <stdexcept>

namespace zel::base {

namespace {

constexpr struct
{
    uint32_t flag;
    RepresentationConversion::Value conversion;
} kFlags[] = {
    {0x0001, RepresentationConversion::Cpa2ToGgx},
    {0x0010, RepresentationConversion::GgxToEpGgx},
    {0x0020, RepresentationConversion::EpGgxToGgx},
    {0x1000, RepresentationConversion::CoatingRefractToNoRefract},
    {0x2000, RepresentationConversion::CoatingNoRefractToSimpleNoRefract},
};

} // namespace

ConversionSet conversionFlagsToSet(uint32_t flags)
{
    ConversionSet conversions;
    uint32_t unknown = flags;
    for (const auto& [flag, conversion] : kFlags) {
        if (flags & flag)
            conversions.add(conversion);
        // Clears the flag whether it was set or not. What remains has no row: 0x0003 leaves 0x0002
        // and throws.
        unknown &= ~flag;
    }
    if (unknown)
        throw std::runtime_error("Invalid value for iConversionFlags");
    // 0x0030 passes the check above, but asks for both directions between the same two models.
    if (conversions.contains(RepresentationConversion::GgxToEpGgx) &&
        conversions.contains(RepresentationConversion::EpGgxToGgx))
        throw std::runtime_error("Invalid combination of conversion flags");
    return conversions;
}

uint32_t conversionSetToFlags(ConversionSet conversions)
{
    uint32_t flags = 0;
    // A conversion without a row adds no bit and raises no error.
    for (const auto& [flag, conversion] : kFlags)
        flags |= conversions.contains(conversion) ? flag : 0;
    return flags;
}

} // namespace zel::base
