/*
 * Simulates an instrument on a material: a CPU decoder is loaded for the wavelengths and evaluated
 * at 50 random places, and each result becomes one row of the array. The geometries of a built-in
 * device take turns over the places.
 */
#include "measurement/example_spectra.h"

#include <random>

#include "decode/cpu/decoder_registry.h"
#include "measurement/instrument_family.h"

namespace zel::measurement {

namespace {

constexpr uint64_t kNumSpectra = 50;

float drawCoordinate(std::mt19937& engine)
{
    // Scales 32 random bits to the range from 0 to 1; the largest ones round up to exactly 1 as
    // float.
    return static_cast<float>(engine()) * 0x1p-32f;
}

} // namespace

std::optional<color::SpectrumArray> computeExampleSpectra(container::ZelRepresentationNode& representation,
                                                          std::span<const float> wavelengths)
{
    const auto decoder = decode::createAndLoadCPUDecoder(
        &representation, color::makeSpectralColorSpec(wavelengths, "spectral"), base::TextureOrigin::TopLeft,
        nullptr);
    if (!decoder)
        return {};
    const DeviceDescription device = makeQD58UnofficialGeometriesDeviceDescription(L"Simulated");
    std::mt19937 engine; // not seeded, so that all calls draw the same places
    color::SpectrumArray spectra(wavelengths, kNumSpectra);
    for (uint64_t i = 0; i < kNumSpectra; ++i) {
        const Geometry& geometry = *device.geometries[i % device.geometries.size()];
        // The order of the draws matters: with u first, the places would be different ones.
        const float v = drawCoordinate(engine), u = drawCoordinate(engine);
        // std::get throws unless the light of the geometry is a single direction.
        decoder->eval({u, v}, toVector3(std::get<SingleDirection>(geometry.emitter).direction),
                      toVector3(geometry.pickup), spectra.values.row(i).data(), nullptr);
    }
    return spectra;
}

} // namespace zel::measurement
