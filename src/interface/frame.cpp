#include "interface/frame.h"

#include <limits>
#include <stdexcept>

namespace zel::interface {

void logFailure(base::ChannelLogger logger, const char* function, const char* message) noexcept
{
    try {
        ZEL_LOG(logger, Error, "zel::decoding::v1_9::" << function << "(): " << message);
    } catch (...) {
        // Neither a full heap nor a callback that throws may keep the function from answering.
    }
}

int checkedCount(uint64_t count)
{
    if (count > static_cast<uint64_t>(std::numeric_limits<int>::max()))
        throw std::runtime_error("The result exceeds the range of int");
    return static_cast<int>(count);
}

} // namespace zel::interface
