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

} // namespace zel::base
