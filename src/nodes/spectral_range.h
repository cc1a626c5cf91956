#pragma once

#include <cstdint>
#include <optional>

#include "container/node_classes.h"

namespace zel::nodes {

/// Whether the representation's data can be had as spectra, and some of them are stored as such.
bool hasSpectralRepresentationData(const container::ZelRepresentationNode& representation);

/// Evenly spaced wavelengths in nanometres, both ends included.
struct SpectralRange
{
    float minimum = 0, maximum = 0;
    uint32_t count = 0;
};
/// The range that all spectral data of the representation cover; none when they have no range in common. With
/// `useExampleSpectra`, colours count by the example spectra of the material.
std::optional<SpectralRange>
readRepresentationSpectralData(const container::ZelRepresentationNode& representation,
                               bool useExampleSpectra);

} // namespace zel::nodes
