#pragma once

#include <cstdint>

#include <zel/decoding/api.h>

namespace zel::decoding::v1_9 {

/// How many tasks a long job may be split into, in this process and from the next job on. At first it is the
/// machine's number of threads; 0 counts as 1.
ZEL_API void zelSetConcurrency(uint32_t iNumThreads);

} // namespace zel::decoding::v1_9
