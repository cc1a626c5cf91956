#include "interface/frame.h"

namespace zel::interface {

void logFailure(base::ChannelLogger logger, const char* function, const char* message) noexcept
{
    try {
        ZEL_LOG(logger, Error, "zel::decoding::v1_9::" << function << "(): " << message);
    } catch (...) {
        // Neither a full heap nor a callback that throws may keep the function from answering.
    }
}

} // namespace zel::interface
