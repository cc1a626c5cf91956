/*
 * Translates between texts such as "sRGB,D65" and numeric chromaticities by means of two constant
 * tables, one for primaries and one for white points. Reading looks the names up without regard to
 * case and takes a missing white point from the row of the primaries. Writing searches the same
 * tables by value, with a tolerance, and joins the names that it finds.
 */
#include "color/named_color_spaces.h"

#include <algorithm>
#include <stdexcept>

#include "base/text.h"

namespace zel::color {

namespace {

struct NamedWhitePoint
{
    std::string_view name;
    Chromaticity whitePoint;
};

constexpr Chromaticity kD65 = {0.3127f, 0.3290f};
constexpr Chromaticity kD50 = {0.3457f, 0.3585f};
constexpr Chromaticity kAces = {0.32168f, 0.33767f};

// CIE 15, four decimals. Of several names for a point the first is the one that is written.
constexpr NamedWhitePoint kWhitePoints[] = {
    {"E", kEqualEnergyWhitePoint},
    {"EE", kEqualEnergyWhitePoint},
    {"EqualEnergy", kEqualEnergyWhitePoint},
    {"D65", kD65},
    {"D55", {0.3324f, 0.3474f}},
    {"D50", kD50},
    {"D75", {0.2990f, 0.3149f}},
    {"A", {0.4476f, 0.4074f}},
    {"FL1", {0.3131f, 0.3373f}},
    {"F1", {0.3131f, 0.3373f}},
    {"FL2", {0.3721f, 0.3753f}},
    {"F2", {0.3721f, 0.3753f}},
    {"FL4", {0.4402f, 0.4033f}},
    {"F4", {0.4402f, 0.4033f}},
    {"FL7", {0.3129f, 0.3293f}},
    {"F7", {0.3129f, 0.3293f}},
    {"FL8", {0.3459f, 0.3588f}},
    {"F8", {0.3459f, 0.3588f}},
    {"FL11", {0.3805f, 0.3771f}},
    {"F11", {0.3805f, 0.3771f}},
    {"FL12", {0.4370f, 0.4044f}},
    {"F12", {0.4370f, 0.4044f}},
    {"DCI", {0.314f, 0.351f}},
    {"ACES", kAces},
};

struct NamedPrimaries
{
    std::string_view name;
    Primaries primaries;
    // Used by lookupColorSpace for a text without a comma: "ProPhotoRGB" alone means D50.
    Chromaticity defaultWhitePoint;
};

// sRGB and Rec709 share their primaries, so the order of the rows matters: "Rec709,D65" is read,
// but comes back from colorSpaceToString as "sRGB,D65".
constexpr NamedPrimaries kColorSpacePrimaries[] = {
    {"XYZ", kXyzPrimaries, kEqualEnergyWhitePoint},
    {"sRGB", kSrgbPrimaries, kD65},
    {"Rec709", kSrgbPrimaries, kD65},
    {"AdobeRGB", {{{0.64f, 0.33f}, {0.21f, 0.71f}, {0.15f, 0.06f}}}, kD65},
    {"WideGamutRGB", {{{0.7347f, 0.2653f}, {0.1152f, 0.8264f}, {0.1566f, 0.0177f}}}, kD50},
    {"ProPhotoRGB", {{{0.7347f, 0.2653f}, {0.1596f, 0.8404f}, {0.0366f, 0.0001f}}}, kD50},
    {"P3", {{{0.68f, 0.32f}, {0.265f, 0.69f}, {0.15f, 0.06f}}}, kD65},
    {"Rec2020", {{{0.708f, 0.292f}, {0.170f, 0.797f}, {0.131f, 0.046f}}}, kD65},
    {"ACEScg", {{{0.713f, 0.293f}, {0.165f, 0.830f}, {0.128f, 0.044f}}}, kAces},
};

// The pointer leads into the table, which lives as long as the program, so callers needn't copy
// the row. Null if no name matches.
template <class Row, size_t n>
const Row* findByName(const Row (&table)[n], std::string_view name)
{
    const auto row = std::ranges::find_if(
        table, [&](const Row& candidate) { return base::equalsIgnoringCase(candidate.name, name); });
    return row == std::end(table) ? nullptr : row;
}

[[noreturn]] void throwUnknown(const char* what, std::string_view name)
{
    throw std::runtime_error("Unknown " + std::string(what) + " \"" + std::string(name) + "\"");
}

} // namespace

// Gives the primaries alone; lookupColorSpace also needs the default white point and so looks up
// the row itself.
std::optional<Primaries> findPrimariesByName(std::string_view name)
{
    const NamedPrimaries* row = findByName(kColorSpacePrimaries, name);
    return row ? std::optional(row->primaries) : std::nullopt;
}

std::optional<Chromaticity> findWhitePointByName(std::string_view name)
{
    const NamedWhitePoint* row = findByName(kWhitePoints, name);
    return row ? std::optional(row->whitePoint) : std::nullopt;
}

ColorSpaceChromaticities lookupColorSpace(std::string_view text)
{
    if (text.empty())
        throw std::invalid_argument("Empty color space string");
    // Without a comma, min turns npos into the length of the text, and the whole text is the name.
    const size_t comma = std::min(text.find(','), text.size());
    const NamedPrimaries* space = findByName(kColorSpacePrimaries, text.substr(0, comma));
    if (!space)
        throwUnknown("color space", text.substr(0, comma));
    if (comma == text.size())
        return {space->primaries, space->defaultWhitePoint};

    // Several commas separate as one does.
    text.remove_prefix(std::min(text.find_first_not_of(',', comma), text.size()));
    // For "sRGB,,D50" the comma is at 4 and the next other character at 6, so "D50" remains. A
    // further comma ends the name, and what follows it is ignored. After "sRGB," nothing remains,
    // and the empty name is reported as an unknown white point.
    const std::string_view name = text.substr(0, text.find(','));
    const auto whitePoint = findWhitePointByName(name);
    if (!whitePoint)
        throwUnknown("white point", name);
    return {space->primaries, *whitePoint};
}

std::optional<std::string> colorSpaceToString(const ColorSpaceChromaticities& space)
{
    // Both parts are searched independently, so the white point is written even where it is the
    // default of the primaries. If the tolerance lets close rows such as D65 and FL7 both match,
    // the earlier one wins.
    const auto primaries = std::ranges::find_if(
        kColorSpacePrimaries, [&](const auto& row) { return approxEqual(row.primaries, space.primaries); });
    const auto whitePoint = std::ranges::find_if(
        kWhitePoints, [&](const auto& row) { return approxEqual(row.whitePoint, space.whitePoint); });
    if (primaries == std::end(kColorSpacePrimaries) || whitePoint == std::end(kWhitePoints))
        return std::nullopt;
    return std::string(primaries->name) + "," + std::string(whitePoint->name);
}

} // namespace zel::color
