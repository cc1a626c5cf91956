/*
 * Decides whether the data of a representation can be had as spectra, and finds one evenly spaced
 * range of wavelengths for them. Both answers go over the resources that its look-up yields, and
 * need either example spectra of the material or resources that all convert on their own. The
 * range is the overlap of the wavelengths of the resources, and its count follows from the finest
 * and the coarsest of their steps.
 */
#include "nodes/spectral_range.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "container/material_node.h"
#include "nodes/color_spec_datasets.h"
#include "nodes/resource_listing.h"
#include "nodes/resource_nodes.h"

namespace zel::nodes {
namespace {

/// Reflectances that are typical of the material, by which its colours become spectra. Null without any.
const container::ZelSpectrumArrayNode*
findExampleSpectra(const container::ZelRepresentationNode& representation)
{
    const auto* material = representation.findAncestor<container::ZelMaterialNode>();
    const auto* spectra = material ? material->find(container::kExampleReflectanceSpectra) : nullptr;
    return spectra && spectra->getDatasetNumElements("Data") > 0 ? spectra : nullptr;
}

// True for an empty list as well. The callers still answer no then: one also asks for a spectral
// resource, the other finds no finite range.
bool canAllConvertToSpectra(const std::vector<ZelResourceNode*>& resources)
{
    return std::ranges::all_of(resources,
                               [](const auto* resource) { return canConvertToSpectra(*resource, false); });
}

/// The wavelengths at which the values of a resource are known, or can be had.
std::vector<float> findWavelengths(const ZelResourceNode& resource, const std::vector<float>& ofExamples)
{
    if (isSpectral(resource))
        return getWavelengths(resource);
    const ZelColorSpecNode* spec = findColorSpecOfColors(resource);
    // An empty list makes the caller pass over the resource, so it doesn't narrow the range.
    if (!spec)
        return {};
    const auto* spectra = spec->find(kToSpectralMatrix);
    // Wavelengths stored with the matrix go before those of the examples.
    const auto own = spectra ? readFloatList(*spectra, "Wavelengths") : std::vector<float>();
    return own.empty() ? ofExamples : own;
}

} // namespace

bool hasSpectralRepresentationData(const container::ZelRepresentationNode& representation)
{
    if (representation.getVersion() < container::Version{1, 6, 0})
        return false;
    const auto& resources = resolveResourceLookup(representation);
    return std::ranges::any_of(resources, [](const auto* resource) { return isSpectral(*resource); }) &&
           (findExampleSpectra(representation) || canAllConvertToSpectra(resources));
}

std::optional<SpectralRange>
readRepresentationSpectralData(const container::ZelRepresentationNode& representation, bool useExampleSpectra)
{
    const auto& resources = resolveResourceLookup(representation);
    const auto* examples = useExampleSpectra ? findExampleSpectra(representation) : nullptr;
    if (!examples && !canAllConvertToSpectra(resources))
        return {};
    const auto ofExamples = examples ? readFloatList(*examples, "Wavelengths") : std::vector<float>();

    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    // The bounds start infinite so that the first resource sets them. If none has two wavelengths,
    // the width stays infinite and is rejected below.
    SpectralRange range{-kInfinity, kInfinity, 0};
    float smallestStep = kInfinity, largestStep = 0;
    for (const ZelResourceNode* resource : resources) {
        const std::vector<float> wavelengths = findWavelengths(*resource, ofExamples);
        if (wavelengths.size() < 2)
            continue;
        // Some instruments scan from long to short wavelengths.
        const auto [shortest, longest] = std::ranges::minmax(wavelengths);
        // The mean step, as the wavelengths may be unevenly spaced: 31 values from 400 to 700 give
        // 300 / 30 = 10.
        const float step = (longest - shortest) / (wavelengths.size() - 1);
        range.minimum = std::max(range.minimum, shortest);
        range.maximum = std::min(range.maximum, longest);
        smallestStep = std::min(smallestStep, step);
        largestStep = std::max(largestStep, step);
    }
    // Finer data than this are no use when others are coarse.
    constexpr float kCoarseStep = 10;
    // Steps of 1 and 5 give 5, the coarser one. Steps of 5 and 20 give 10, and steps of 12 and 20
    // give 12.
    const float step = largestStep < kCoarseStep ? largestStep : std::max(smallestStep, kCoarseStep);
    const float width = range.maximum - range.minimum;
    // Resources that don't overlap leave a width of zero or less. Written as a negation, the test
    // rejects NaN too.
    if (!(width > 0 && step > 0 && std::isfinite(width)))
        return {};
    // Rounded to whole steps, plus one for the far end: a width of 300 at a step of 10 gives 31. A
    // width of 4 would give 1, and is raised to 2 to keep both ends.
    range.count = std::max(static_cast<uint32_t>(width / step + 0.5f) + 1, 2u);
    return range;
}

} // namespace zel::nodes
