/*
 * Translates between pairs of light and view directions, the angles that describe them, and text.
 * formatAngles writes angles as text, splitGeometryName reads them, and directionsFromAngles and
 * anglesFromDirections convert between angles and vectors, so the sign rules of these four have to
 * stay in step. matchesName accepts a geometry's own name, or else text that describes it in a
 * form that depends on the kind of emitter.
 */
#include "measurement/geometry_names.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <optional>
#include <vector>

#include "base/string_stream.h"
#include "base/text.h"

namespace zel::measurement {

namespace {

/// Below this, an angle is one of rounding.
constexpr double kSmallAngle = 0.01;

/// Turns a direction about the normal, counter-clockwise as seen from above.
Direction turnAboutNormal(const Direction& d, double cosine, double sine)
{
    return {cosine * d.x() - sine * d.y(), sine * d.x() + cosine * d.y(), d.z()};
}

// Names are parsed as ASCII: no other character belongs to a number or a separator.

struct LeadingNumber
{
    double value;
    bool isWholeText;
};

/// White space and one "+" may stand before it. The decimal point is "." in every locale.
std::optional<LeadingNumber> parseLeadingNumber(std::string_view text)
{
    const auto skipSpace = [&] {
        text.remove_prefix(std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size()));
    };
    skipSpace();
    // std::from_chars takes neither leading space nor a plus sign, so both are removed beforehand.
    if (text.starts_with('+')) {
        text.remove_prefix(1);
        skipSpace();
    }
    double value = 0;
    const char* end = text.data() + text.size();
    const auto [rest, error] = std::from_chars(text.data(), end, value);
    if (error != std::errc())
        return std::nullopt;
    return LeadingNumber{value, rest == end};
}

std::optional<double> parseNumber(std::string_view text)
{
    const auto number = parseLeadingNumber(text);
    return number && number->isWholeText ? std::optional(number->value) : std::nullopt;
}

std::vector<std::string_view> splitText(std::string_view text, std::string_view separator)
{
    std::vector<std::string_view> pieces;
    for (;;) {
        const size_t end = text.find(separator);
        // There is at least one piece, though perhaps an empty one, so callers may read the first
        // without a check.
        pieces.push_back(text.substr(0, end));
        if (end == text.npos)
            return pieces;
        text.remove_prefix(end + separator.size());
    }
}

/// The same without empty pieces.
std::vector<std::string_view> splitTokens(std::string_view text, std::string_view separator)
{
    auto tokens = splitText(text, separator);
    std::erase(tokens, std::string_view());
    return tokens;
}

/// "45as15" or "45as15az90", behind an "r" with light and view exchanged.
std::optional<Directions> splitGeometryName(std::string_view text)
{
    auto pieces = splitText(text, "as");
    if (pieces.size() != 2)
        return std::nullopt;
    const bool isReversed = pieces[0].starts_with('r');
    pieces[0].remove_prefix(isReversed);
    const auto view = splitText(pieces[1], "az");
    const auto illumination = parseNumber(pieces[0]);
    const auto aspecular = parseNumber(view[0]);
    // Without "az" the azimuth is exactly 0, which selects the rule for signs within the plane in
    // directionsFromAngles.
    const auto azimuth = view.size() == 1 ? std::optional(0.0) : parseNumber(view[1]);
    if (view.size() > 2 || !illumination || !aspecular || !azimuth)
        return std::nullopt;
    const Directions directions = directionsFromAngles({*illumination, *aspecular, *azimuth});
    return isReversed ? Directions{directions.pickup, directions.emitter} : directions;
}

/// Polar angle and azimuth of the view, then of the light, in radians.
std::optional<Directions> directionsFromCommaText(std::string_view text)
{
    const auto tokens = splitTokens(text, ",");
    if (tokens.size() != 4)
        return std::nullopt;
    double angles[4];
    for (int i = 0; i < 4; ++i) {
        const auto number = parseNumber(tokens[i]);
        if (!number)
            return std::nullopt;
        angles[i] = toDegrees(*number);
    }
    // The text has the view first, Directions the light. "0,0,0.7854,0" is a view along the normal
    // with light from about 45 degrees towards x.
    return Directions{makeDirection(angles[2], angles[3]), makeDirection(angles[0], angles[1])};
}

bool isDescribedBy(const Geometry& geometry, const SingleDirection& emitter, std::wstring_view wide)
{
    const std::string text = base::wideToNarrow(wide, '?');
    auto directions = splitGeometryName(text);
    if (!directions)
        directions = directionsFromCommaText(text);
    if (directions && areAlmostParallel(emitter.direction, directions->emitter) &&
        areAlmostParallel(geometry.pickup, directions->pickup))
        return true;
    // A gloss geometry may also go by its polar angle alone, with other text behind the number,
    // such as "60 gloss".
    const auto polarAngle = geometry.isGloss() ? parseLeadingNumber(text) : std::nullopt;
    return polarAngle && std::abs(emitter.direction.z() - std::cos(toRadians(polarAngle->value))) <=
                             1 - std::cos(toRadians(0.1));
}

bool isDescribedBy(const Geometry& geometry, const IdealAnnularIllumination& emitter, std::wstring_view wide)
{
    const std::string text = base::wideToNarrow(wide, '?');
    const auto tokens = splitTokens(text, "/");
    if (tokens.size() != 2)
        return false;
    // Text behind either number is ignored: "45 deg/0 deg" means light at 45 degrees and a view
    // along the normal.
    const auto inclination = parseLeadingNumber(tokens[0]), polarAngle = parseLeadingNumber(tokens[1]);
    return inclination && polarAngle && std::abs(emitter.inclination - inclination->value) < 0.1 &&
           std::abs(getPolarAngle(geometry.pickup) - polarAngle->value) < 0.1;
}

/// The name without what says whether specular reflection was included.
bool isDescribedBy(const Geometry& geometry, const IdealDiffuseIllumination&, std::wstring_view text)
{
    const std::wstring_view name = geometry.name;
    // An equal name is already accepted in matchesName. Here the name has to be longer and start
    // with the text, as "D8/spin" does for "D8".
    if (geometry.isImage() || name.size() <= text.size() ||
        !base::equalsIgnoringCase(name.substr(0, text.size()), text))
        return false;
    return std::ranges::any_of(std::array{L"/spex", L"/spin", L"/sce", L"/sci"}, [&](const wchar_t* suffix) {
        return base::equalsIgnoringCase(name.substr(text.size()), suffix);
    });
}

} // namespace

Directions directionsFromAngles(const BidirectionalAngles& angles)
{
    const double illumination = toRadians(std::abs(angles.illumination));
    const double azimuth = toRadians(angles.azimuth);
    // Without an azimuth a positive angle leads to the light, with one it leads away from there.
    const double aspecular = toRadians(angles.azimuth == 0 ? -angles.aspecular : angles.aspecular);

    // The light is first placed in the plane of x and z towards positive x. For a negative angle,
    // both directions make a half turn about the normal at the end.
    const Direction emitter(std::sin(illumination), 0, std::cos(illumination));
    const Direction specular = mirrorAboutNormal(emitter);
    const Direction inPlane(-std::cos(illumination), 0, -std::sin(illumination));
    const Direction outOfPlane(0, 1, 0);
    // Tilts the mirror direction by the aspecular angle. For 45, 15 and no azimuth the tilt is -15
    // degrees, and the pickup becomes (-0.5, 0, 0.866), 30 degrees from the normal on the side
    // away from the light.
    const Direction pickup =
        std::cos(aspecular) * specular +
        std::sin(aspecular) * (std::cos(azimuth) * inPlane + std::sin(azimuth) * outOfPlane);
    if (angles.illumination < 0)
        return {mirrorAboutNormal(emitter), mirrorAboutNormal(pickup)};
    return {emitter, pickup};
}

BidirectionalAngles anglesFromDirections(const Directions& directions)
{
    static const double kSmall = std::sin(toRadians(kSmallAngle));
    const Direction& light = directions.emitter;
    double sine = std::hypot(light.x(), light.y());
    double cosine = light.z();
    Direction pickup = directions.pickup;
    bool isOnOtherSide = false;
    if (sine < kSmall) {
        sine = 0; // the light lies in every plane
        cosine = std::copysign(1.0, cosine);
    } else {
        // Undoes the azimuth of the light, so that it lies towards positive x, where
        // directionsFromAngles places it. The pickup turns along, which keeps the two in the same
        // relation.
        pickup = turnAboutNormal(pickup, light.x() / sine, -light.y() / sine);
        isOnOtherSide = light.x() < -kSmall;
    }
    BidirectionalAngles angles{toDegrees(std::atan2(sine, cosine)), 0, 0};
    if (isOnOtherSide)
        angles.illumination = -angles.illumination;

    // How far the view is from the mirror direction: along the plane of the light, across it, and in all.
    const double along = -cosine * pickup.x() - sine * pickup.z();
    const double across = pickup.y();
    // For a unit vector this is the sine of the angle to the mirror direction. It is near 0 for
    // the opposite direction too, so the next condition also asks for a positive cosine.
    const double distance = std::hypot(along, across);
    if (distance < kSmall && cosine * pickup.z() - sine * pickup.x() > 0)
        return angles; // a mirror pair
    angles.aspecular = toDegrees(std::atan2(distance, cosine * pickup.z() - sine * pickup.x()));

    double azimuth = toDegrees(std::atan2(across, along)); // of the view, from -180 to 180
    // Half a turn more in azimuth together with a negated aspecular angle is the same direction,
    // so the azimuth can be kept between 0 and 180.
    if (azimuth < 0) {
        azimuth += 180;
        angles.aspecular = -angles.aspecular;
    }
    if (azimuth < kSmallAngle || azimuth > 180 - kSmallAngle) {
        // Within the plane the sign alone tells the side, and positive is towards the light. Light
        // at 45 degrees towards x and the pickup (-0.5, 0, 0.866) have along = -0.259 and an
        // azimuth of 180, which yields 45, 15 and no azimuth.
        angles.aspecular = std::copysign(angles.aspecular, -along);
        return angles;
    }
    angles.azimuth = azimuth;
    return angles;
}

bool matchesName(const Geometry& geometry, std::wstring_view text)
{
    return base::equalsIgnoringCase(geometry.name, text) ||
           std::visit([&](const auto& emitter) { return isDescribedBy(geometry, emitter, text); },
                      geometry.emitter);
}

std::wstring formatAngles(const BidirectionalAngles& angles)
{
    base::UOStringStream name;
    name << angles.illumination << L"as" << angles.aspecular;
    // A name without an azimuth is read by the rule for signs within the plane. That fits
    // anglesFromDirections, which sets the azimuth to exactly 0 there.
    if (std::abs(angles.azimuth) > 1e-6)
        name << L"az" << angles.azimuth;
    return name.str();
}

} // namespace zel::measurement
