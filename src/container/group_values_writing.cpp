#include "base/logging.h"
#include "container/group_values.h"

namespace zel::container {

bool GroupValues::mayWrite() const
{
    const bool writable = settings_ && !settings_->readOnly;
    if (!writable)
        ZEL_LOG(base::zelLogger, Warning, "File is read-only. No data written or removed.");
    return writable;
}

} // namespace zel::container
