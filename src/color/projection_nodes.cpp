/*
 * Converts between the nodes of a colour specification and a SpectralProjectionSpec. Reading goes
 * in stages: readDefinition collects words and spectra, a canonical projection is made from them,
 * and chromaticities and an XYZ matrix are added where they apply. Writing stores the canonical
 * definition and then the chromaticities, under the same names. The defaults that readDefinition
 * fills in must match the words that writeDefinition leaves out, or a specification changes when
 * it is written and read again.
 */
#include "color/projection_nodes.h"

#include "base/logging.h"
#include "color/spectrum_nodes.h"
#include "nodes/color_spec_datasets.h"

namespace zel::color {

namespace {

using container::kPrefixed;
using container::TypedChild;
using container::ZelBaseNode;
using container::ZelColorSpecNode;
using container::ZelRegularNode;
using container::ZelSpectralSpecNode;
using Definition = CanonicalSpectralProjectionSpec::Definition;

constexpr TypedChild<ZelRegularNode> kTristimulusSpec{kPrefixed<"TristimulusSpec">};
constexpr char kObserver[] = "Observer", kMethod[] = "Method", kIlluminant[] = "Illuminant";

constexpr TypedChild<ZelSpectralSpecNode> kSpectralSpec{kPrefixed<"SpectralSpec">};
// Looked for when the prefixed name is absent, but never used to create a node.
constexpr TypedChild<ZelSpectralSpecNode> kLegacySpectralSpec{"SpectralSpec"};
constexpr TypedChild<container::ZelSpectrumArrayNode> kSpectralResponse{kPrefixed<"SpectralResponse">};
constexpr TypedChild<container::ZelSpectrumNode> kLightSpectrum{kPrefixed<"LightSpectrum">};

constexpr TypedChild<ZelRegularNode> kChromaticities{kPrefixed<"Chromaticities">};
constexpr const char* kPrimaries[] = {"RedPrimary", "GreenPrimary", "BluePrimary"};
constexpr char kWhitePoint[] = "WhitePoint";

ZelSpectralSpecNode* findSpectralSpec(const ZelColorSpecNode& node)
{
    auto* spec = node.find(kSpectralSpec);
    return spec ? spec : node.find(kLegacySpectralSpec);
}

// An existing legacy node is written to as it is, so no prefixed one appears beside it. That one
// would take precedence in findSpectralSpec and hide what the legacy node holds.
ZelSpectralSpecNode* findOrCreateSpectralSpec(ZelColorSpecNode& node)
{
    auto* spec = findSpectralSpec(node);
    return spec ? spec : node.findOrCreate(kSpectralSpec);
}

// Gaps among the words are filled according to the spectra, so the spectra must be read first.
Definition readDefinition(const ZelColorSpecNode& node)
{
    Definition definition;
    if (const auto* spec = findSpectralSpec(node)) {
        definition.spectralResponse = readSpectrumArray(spec->find(kSpectralResponse));
        definition.lightSpectrum = readSpectrum(spec->find(kLightSpectrum));
    }
    const auto* words = node.find(kTristimulusSpec);
    const auto read = [&](const char* name) {
        return words ? words->readWideStringDatasetOr(name, {}) : std::wstring();
    };
    // A spectral response can take the observer's place, so CIE 1931 is assumed only when neither
    // is given.
    definition.observer = base::CieObserver(read(kObserver));
    if (definition.observer.empty() && definition.spectralResponse.empty())
        definition.observer = base::CieObserver::Cie1931;
    // A light spectrum without a method implies the default one; writeDefinition counts on this
    // when it leaves the word out.
    definition.method = base::TristimulusMethod(read(kMethod));
    if (definition.method.empty() && !definition.lightSpectrum.values.empty())
        definition.method = base::TristimulusMethod::Default;
    // Without a method the illuminant isn't even read, so a stray one has no effect.
    if (!definition.method.empty())
        definition.illuminant = base::CieIlluminant(read(kIlluminant));
    return definition;
}

// A null group counts as a missing value, so callers can pass on the result of find unchecked.
std::optional<Chromaticity> readChromaticity(const ZelBaseNode* group, const char* name)
{
    float xy[2];
    if (!group || !group->readFloatDataset(name, xy, 2))
        return std::nullopt;
    return Chromaticity{xy[0], xy[1]};
}

// All three or none: one missing primary discards the others.
std::optional<Primaries> readChromaticityPrimaries(const ZelBaseNode* group)
{
    Primaries primaries;
    for (int i = 0; i < 3; ++i) {
        const auto primary = readChromaticity(group, kPrimaries[i]);
        if (!primary)
            return std::nullopt;
        primaries[i] = *primary;
    }
    return primaries;
}

std::optional<ColorSpaceChromaticities> readChromaticities(const ZelColorSpecNode& node, uint64_t numChannels)
{
    const ZelBaseNode* group = node.find(kChromaticities);
    // Read for any number of channels, so that a white point in a specification that can't use it
    // still leads to the warning. Primaries are looked for only with three channels.
    const auto whitePoint = readChromaticity(group, kWhitePoint);
    const auto primaries = numChannels == 3 ? readChromaticityPrimaries(group) : std::nullopt;
    if (primaries && whitePoint)
        return ColorSpaceChromaticities{*primaries, *whitePoint};
    // Chromaticities are optional, so nothing is logged where neither part is found.
    if (primaries || whitePoint)
        ZEL_LOG(base::zelLogger, Warning,
                "Zel color spec '"
                    << node.name() << "': "
                    << (numChannels == 3
                            ? "Incomplete chromaticities specification encountered (both primaries and "
                              "white point must be given). Ignored."
                            : "Specification of chromaticities not supported for non-trichromatic color "
                              "spaces. Ignored."));
    return std::nullopt;
}

/// An empty value removes the word.
template <class Enum>
bool writeWord(ZelColorSpecNode& node, const char* name, Enum value)
{
    // Where the group of words doesn't exist there is nothing to remove. That is a success, and no
    // empty group is created for it.
    if (value.empty()) {
        auto* words = node.find(kTristimulusSpec);
        return !words || words->removeDataset(name);
    }
    auto* words = node.findOrCreate(kTristimulusSpec);
    return words && words->writeStringDataset(name, base::EncodedString::fromWide(value.orEmptyWideString()));
}

/// The normalisation has no place in a file.
bool writeDefinition(const Definition& definition, ZelColorSpecNode& node)
{
    if (!writeWord(node, kObserver, definition.observer))
        return false;
    if (!definition.spectralResponse.empty()) {
        auto* spec = findOrCreateSpectralSpec(node);
        auto* response = spec ? spec->findOrCreate(kSpectralResponse) : nullptr;
        if (!response || !writeSpectrumArray(*response, definition.spectralResponse))
            return false;
    }
    // Beside a light the default method goes without saying.
    const bool hasLight = !definition.lightSpectrum.values.empty();
    // A light with the Default method gets no Method word, and readDefinition puts Default back
    // because the light is there. Without a light, Default is written like any other method, since
    // reading would otherwise leave the method empty and skip the illuminant.
    const bool isImplied = hasLight && definition.method == base::TristimulusMethod::Default;
    if (!writeWord(node, kMethod, isImplied ? base::TristimulusMethod() : definition.method) ||
        !writeWord(node, kIlluminant, definition.illuminant))
        return false;
    if (hasLight) {
        auto* spec = findOrCreateSpectralSpec(node);
        auto* light = spec ? spec->findOrCreate(kLightSpectrum) : nullptr;
        return light && writeSpectrum(*light, definition.lightSpectrum);
    }
    return true;
}

} // namespace

ProjectionPointer readProjectionFromNode(const ZelColorSpecNode& node,
                                         const std::optional<base::Matrix3>& xyzMatrix)
{
    const auto warn = [&](const char* what) {
        ZEL_LOG(base::zelLogger, Warning,
                "Invalid or incompatible color spec '"
                    << node.name() << "' encountered in Zel file: Could not derive a " << what);
    };
    const auto canonical = std::make_shared<CanonicalSpectralProjectionSpec>(readDefinition(node));
    // An invalid definition is logged but still goes into the projection, so the caller gets an
    // object and not null.
    if (!canonical->isValid())
        warn("valid (canonical) spectral projection.");

    // The matrix leads to XYZ, so it is passed on only to a canonical projection that is based on
    // XYZ. For others it is dropped without a message.
    const auto matrix = xyzMatrix && canonical->isXyzBased()
                            ? std::make_shared<TrichromaticColorTransform>(*xyzMatrix)
                            : nullptr;
    auto projection = std::make_shared<SpectralProjectionSpec>(
        canonical, readChromaticities(node, canonical->getNumChannels()), matrix);
    // A missing inverse is the sign that the projection as a whole is invalid, whichever part
    // caused it.
    if (!projection->inverseMatrix())
        warn("valid spectral projection.");
    return projection;
}

bool writeProjectionToNode(const SpectralProjectionSpec& projection, ZelColorSpecNode& node)
{
    if (!writeDefinition(projection.canonical()->definition(), node))
        return false;
    // Chromaticities are optional here too, so the definition alone counts as a complete write.
    if (!projection.chromaticities())
        return true;
    auto* group = node.findOrCreate(kChromaticities);
    const auto write = [&](const char* name, Chromaticity point) {
        // Writes two floats starting at x, so the second coordinate has to follow x directly in
        // Chromaticity. If the group couldn't be created, each write is false.
        return group && nodes::writeUntaggedDataset(*group, name, &point.x, {2});
    };
    const auto& [primaries, whitePoint] = *projection.chromaticities();
    // Stops at the first failure, with the white point last. In a new group an interrupted write
    // therefore leaves an incomplete set, which readChromaticities doesn't accept.
    return write(kPrimaries[0], primaries[0]) && write(kPrimaries[1], primaries[1]) &&
           write(kPrimaries[2], primaries[2]) && write(kWhitePoint, whitePoint);
}

} // namespace zel::color
