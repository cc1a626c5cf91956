/*
 * Turns comma-separated text into the chromaticities and the XYZ matrix of a three-channel colour
 * space. Each trimmed token is tried as a name of primaries and as a white point until both are
 * found, so their order is free. Comparing the number of tokens with what was found then reveals
 * words that weren't understood.
 */
#include "color/color_space_string.h"

#include <string>
#include <vector>

#include "base/logging.h"
#include "color/named_color_spaces.h"

namespace zel::color {

namespace {

std::string_view trim(std::string_view text)
{
    constexpr char kBlanks[] = " \t\n\v\f\r";
    const size_t first = std::min(text.find_first_not_of(kBlanks), text.size());
    // For blank text `first` is the size, where substr gives an empty view whatever the wrapped
    // count is; npos as the position would throw.
    return text.substr(first, text.find_last_not_of(kBlanks) + 1 - first);
}

/// The texts between commas, of which several count as one.
std::vector<std::string_view> splitColorSpaceString(std::string_view text)
{
    std::vector<std::string_view> tokens;
    // Runs of commas are skipped, so "a,,b" gives two tokens, while a blank between commas still
    // counts as an empty one.
    for (size_t first = 0; (first = text.find_first_not_of(',', first)) != text.npos;) {
        const size_t end = std::min(text.find(',', first), text.size());
        tokens.push_back(trim(text.substr(first, end - first)));
        first = end;
    }
    return tokens;
}

} // namespace

std::optional<TrichromaticDefinition> parseColorSpaceString(std::string_view text, bool strict)
{
    const std::vector<std::string_view> tokens = splitColorSpaceString(text);
    std::string_view name;
    std::optional<Primaries> primaries;
    std::optional<Chromaticity> whitePoint;
    for (std::string_view token : tokens) {
        if (!primaries) {
            // Stops changing once primaries are found, so it ends as the name whose default white
            // point is looked up below.
            name = token;
            primaries = findPrimariesByName(token);
        }
        if (!whitePoint)
            whitePoint = findWhitePointByName(token);
    }
    if (!primaries)
        return std::nullopt;
    // "sRGB,foo" has two tokens but no white point, so one was expected and the other is unknown.
    if (tokens.size() != (whitePoint ? 2 : 1)) {
        if (strict)
            return std::nullopt;
        ZEL_LOG(base::zelLogger, Warning,
                "Unknown/invalid sub-strings in color space string '" << text << "' ignored.");
    }
    const ColorSpaceChromaticities chromaticities = {
        *primaries, whitePoint ? *whitePoint : lookupColorSpace(name).whitePoint};
    return TrichromaticDefinition{rgbToXyzMatrix(chromaticities), chromaticities};
}

const TrichromaticDefinition& defaultSrgbProjection()
{
    static const TrichromaticDefinition definition = {rgbToXyzMatrix(kSrgbWithE), kSrgbWithE};
    return definition;
}

} // namespace zel::color
