#pragma once

#include <cstdint>
#include <functional>
#include <random>

namespace zel::base {

/// Seeded from a source of random words, so that draws differ from one run to the next. They still do when
/// the source throws, as the system's does where it has no device.
std::mt19937 makeSeededEngine(const std::function<uint32_t()>& source);

// For drawing directions of light sources and points of measurement apertures. Each thread has its own two.
std::mt19937& sampleSourceEngine();
std::mt19937& apertureEngine();

/// At least 0 and below 1. The same numbers as std::generate_canonical up to rounding, in a fraction of its
/// time.
inline double drawUniform(std::mt19937& engine)
{
    const uint64_t low = engine();
    return static_cast<double>((uint64_t{engine()} << 32 | low) >> 11) * 0x1p-53;
}

} // namespace zel::base
