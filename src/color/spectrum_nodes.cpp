/*
 * Moves spectra between memory and the two datasets of a node. A single spectrum is read
 * completely or not at all, while an array keeps its size and has zeros for what couldn't be read.
 */
#include "color/spectrum_nodes.h"

#include "nodes/color_spec_datasets.h"

namespace zel::color {

namespace {

constexpr char kWavelengths[] = "Wavelengths";
constexpr char kData[] = "Data";

} // namespace

SampledSpectrum readSpectrum(const container::ZelSpectrumNode* node)
{
    // The number of values decides how many wavelengths are asked for. A null node gives 0, and
    // the checks below then stop before using it.
    const uint64_t n = node ? node->getDatasetNumElements(kData) : 0;
    SampledSpectrum spectrum{std::vector<float>(n), std::vector<float>(n)};
    const bool isRead = n > 0 && node->readFloatDataset(kWavelengths, spectrum.wavelengths.data(), n) &&
                        node->readFloatDataset(kData, spectrum.values.data(), n);
    return isRead ? spectrum : SampledSpectrum();
}

SpectrumArray readSpectrumArray(const container::ZelSpectrumArrayNode* node)
{
    uint64_t extents[2];
    if (!node || !node->getDatasetExtents(kData, extents))
        return {};
    const auto [numSpectra, n] = extents;
    SpectrumArray spectra;
    spectra.resize(n, numSpectra);
    // What can't be read stays 0, so that the number of spectra doesn't depend on it.
    node->readFloatDataset(kWavelengths, spectra.wavelengths.data(), n);
    // The matrix is stored row by row, so one read fills all spectra in the dataset's own order.
    node->readFloatDataset(kData, spectra.values.data(), numSpectra * n);
    return spectra;
}

bool writeSpectrum(container::ZelSpectrumNode& node, const SampledSpectrum& spectrum)
{
    // The count comes from the wavelengths, so `values` must hold at least as many.
    const uint64_t n = spectrum.wavelengths.size();
    return nodes::writeUntaggedDataset(node, kWavelengths, spectrum.wavelengths.data(), {n}) &&
           nodes::writeUntaggedDataset(node, kData, spectrum.values.data(), {n});
}

bool writeSpectrumArray(container::ZelSpectrumArrayNode& node, const SpectrumArray& spectra)
{
    const uint64_t n = spectra.wavelengths.size();
    // The extents are spectra first, then wavelengths, as readSpectrumArray() takes them apart.
    return nodes::writeUntaggedDataset(node, kWavelengths, spectra.wavelengths.data(), {n}) &&
           nodes::writeUntaggedDataset(node, kData, spectra.values.data(), {spectra.numSpectra(), n});
}

} // namespace zel::color
