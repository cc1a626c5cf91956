#pragma once

#include <cstdint>

namespace zel::base {

/// How many worker tasks a job may be split into.
struct ConcurrencySettings
{
    uint32_t numThreads;
};

/// As many as the machine has threads.
ConcurrencySettings hardwareConcurrency();
/// A copy of the process-wide settings: at first the machine's number of threads.
ConcurrencySettings getConcurrencySettings();
/// 0 counts as 1.
void setConcurrency(uint32_t numThreads);

} // namespace zel::base
