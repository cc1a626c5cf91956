/*
 * Passes the host's thread count unchanged to the base library's setting.
 */
#include <zel/decoding/concurrency.h>

#include "base/concurrency.h"

namespace zel::decoding::v1_9 {

void zelSetConcurrency(uint32_t iNumThreads)
{
    base::setConcurrency(iNumThreads);
}

} // namespace zel::decoding::v1_9
