/*
 * Creates and seeds the random engines. Each accessor builds its engine on a thread's first call
 * and returns that same one afterwards, so the two sequences advance independently and need no
 * lock.
 */
#include "base/random_engines.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <exception>
#include <optional>

namespace zel::base {

namespace {

std::mt19937 makeThreadsEngine()
{
    std::optional<std::random_device> device; // not opened before a failure is caught
    // The first call also constructs the device, inside the try block of makeSeededEngine, so a
    // failure to open it leads to the clock fallback.
    return makeSeededEngine([&] { return device ? (*device)() : device.emplace()(); });
}

} // namespace

std::mt19937 makeSeededEngine(const std::function<uint32_t()>& source)
{
    static std::atomic<uint32_t> numEngines = 0;

    std::array<uint32_t, std::mt19937::state_size> words{};
    try {
        std::ranges::generate(words, source);
    } catch (const std::exception&) {
        const auto now = static_cast<uint64_t>(std::chrono::system_clock::now().time_since_epoch().count());
        words[0] = static_cast<uint32_t>(now);
        words[1] = static_cast<uint32_t>(now >> 32);
        // Keeps engines apart that are seeded within the same clock tick.
        words[2] = ++numEngines;
    }
    std::seed_seq seed(words.begin(), words.end());
    return std::mt19937(seed);
}

std::mt19937& sampleSourceEngine()
{
    static thread_local std::mt19937 engine = makeThreadsEngine();
    return engine;
}

std::mt19937& apertureEngine()
{
    static thread_local std::mt19937 engine = makeThreadsEngine();
    return engine;
}

} // namespace zel::base
