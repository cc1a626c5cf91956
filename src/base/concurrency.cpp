/*
 * Keeps one process-wide thread count in an atomic, which starts at the machine's count and is
 * never below 1.
 */
#include "base/concurrency.h"

#include <algorithm>
#include <atomic>
#include <thread>

namespace zel::base {

namespace {

std::atomic<uint32_t>& numThreads()
{
    // Initialised on first use, so even static initialisers of other files may ask.
    static std::atomic<uint32_t> value{hardwareConcurrency().numThreads};
    return value;
}

} // namespace

ConcurrencySettings hardwareConcurrency()
{
    return {std::max(1u, std::thread::hardware_concurrency())};
}

ConcurrencySettings getConcurrencySettings()
{
    return {numThreads().load(std::memory_order_relaxed)};
}

void setConcurrency(uint32_t count)
{
    numThreads().store(std::max(1u, count), std::memory_order_relaxed);
}

} // namespace zel::base
