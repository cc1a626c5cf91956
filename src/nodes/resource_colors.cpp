// What the values of a resource stand for, and whether they are spectra.

#include "container/node_paths.h"
#include "nodes/color_spec_datasets.h"
#include "nodes/legacy_layouts.h"
#include "nodes/resource_nodes.h"
#include "nodes/stored_words.h"

namespace zel::nodes {
namespace {

using Kind = ResourceKind;

bool isSpectralSpec(const ZelColorSpecNode& spec)
{
    return readColorSpecNodeType(spec) == base::ColorSpecType::Spectral;
}

/// The only member of an enumeration answers for it.
const ZelResourceNode* findOnlyMember(const ZelResourceNode& enumeration)
{
    // An enumeration with no members or with several has no single answer and gives null.
    return enumeration.getNumChildren() == 1 ? getMember(enumeration, 0) : nullptr;
}

} // namespace

base::TextureChannel readImageNodeType(const ZelResourceNode& resource, base::TextureChannel otherwise,
                                       LegacyPlaces places)
{
    const container::ZelBaseNode* holder = findDatasetHolder(resource, "Type");
    // The metadata is consulted only if the resource has no type, the caller asks for old places
    // and the file has the old layout. If that fails too, the caller gets its own fallback back.
    if (!holder && places == LegacyPlaces::Search && hasLegacyLayout(*resource.file()))
        holder = findMetaDataWith(resource, "Type");
    return holder ? readWord<base::TextureChannel>(*holder, "Type") : otherwise;
}

bool writeType(ZelResourceNode& resource, base::TextureChannel channel)
{
    // An empty channel removes the dataset instead of storing an empty word, so the absence of a
    // type is what marks it as unset.
    return channel.empty() ? resource.removeDataset("Type") : writeWord(resource, "Type", channel);
}

ZelColorSpecNode* getColorSpecNode(const ZelResourceNode& resource)
{
    // Climbs from the resource through its parents and stops at the first one that is not a
    // resource. The nearest node with a color spec wins, and on the same node a link is preferred
    // to a reference by name.
    for (const auto* node = &resource; node; node = dynamic_cast<const ZelResourceNode*>(node->parent())) {
        if (auto* linked = dynamic_cast<ZelColorSpecNode*>(resolveLinkDataset(*node, "ColorSpec")))
            return linked;
        if (auto* named = getReferencedColorSpecNode(*node))
            return named;
    }
    return nullptr;
}

ZelColorSpecNode* findColorSpecOfColors(const ZelResourceNode& resource)
{
    // The empty fallback keeps a resource without a type from passing as a color, so its color
    // spec is not looked for.
    const bool isColor = readImageNodeType(resource, {}, LegacyPlaces::Ignore) == base::TextureChannel::Color;
    return isColor ? findColorSpecNode(resource) : nullptr;
}

std::vector<float> getWavelengths(const ZelResourceNode& resource)
{
    // A spectrum carries its own wavelengths, whereas colors take them from their color spec, and
    // only if that is spectral. Everything else gives an empty list.
    if (getResourceKind(resource) == Kind::Spectrum)
        return readFloatList(resource, "Wavelengths");
    const ZelColorSpecNode* spec = findColorSpecOfColors(resource);
    return spec && isSpectralSpec(*spec) ? readFloatList(*spec, "Wavelengths") : std::vector<float>();
}

bool isSpectral(const ZelResourceNode& resource)
{
    switch (getResourceKind(resource)) {
    case Kind::Spectrum:
        return true;
    case Kind::TrichromaticColor:
        return false;
    case Kind::Enumeration: {
        // Passes the question on to a sole member. Enumerations with none or several count as not
        // spectral.
        const ZelResourceNode* member = findOnlyMember(resource);
        return member && isSpectral(*member);
    }
    default: {
        const ZelColorSpecNode* spec = findColorSpecOfColors(resource);
        return spec && isSpectralSpec(*spec);
    }
    }
}

std::optional<StoredSpectrum> getSpectrum(const ZelResourceNode& resource)
{
    if (getResourceKind(resource) == Kind::Enumeration) {
        const ZelResourceNode* member = findOnlyMember(resource);
        return member ? getSpectrum(*member) : std::nullopt;
    }
    // These never yield a single spectrum, even when a texture's color spec is spectral.
    if (isTexture(resource) || getResourceKind(resource) == Kind::TrichromaticColor)
        return {};
    StoredSpectrum spectrum{getWavelengths(resource), getValues(resource)};
    // Values and wavelengths are paired by index, so their counts must match: 31 values with 30
    // wavelengths give no spectrum, and neither do two empty lists.
    const bool isSound = !spectrum.values.empty() && spectrum.values.size() == spectrum.wavelengths.size();
    return isSound ? std::optional(std::move(spectrum)) : std::nullopt;
}

bool canConvertToSpectra(const ZelResourceNode& resource, bool acceptNonSpectral)
{
    // Accepting non-spectral results leaves spec null, so the answer is true at once. It is also
    // true for resources without a color spec.
    const ZelColorSpecNode* spec = acceptNonSpectral ? nullptr : findColorSpecOfColors(resource);
    if (!spec || isSpectralSpec(*spec))
        return true;
    const auto* spectra = spec->find(kToSpectralMatrix);
    // A color spec that is not spectral needs a conversion matrix that lists at least one
    // wavelength.
    return spectra && spectra->getDatasetNumElements("Wavelengths") != 0;
}

} // namespace zel::nodes
