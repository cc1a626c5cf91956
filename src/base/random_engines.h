#pragma once

#include <random>

namespace zel::base {

/// Seeds from the system's random source, so that draws differ from one run to the next.
void seedRandomEngineFromDevice(std::mt19937& engine);

// The process-wide engines for drawing directions of light sources and points of measurement apertures. They
// have no lock: one thread draws at a time.
std::mt19937& sampleSourceEngine();
std::mt19937& apertureEngine();

} // namespace zel::base
