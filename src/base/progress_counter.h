#pragma once

#include <algorithm>

#include "base/progress_listener.h"

namespace zel::base {

/// The steps of a job, told to a listener one by one. Without a listener it is silent.
class ProgressCounter
{
public:
    ProgressCounter(ProgressListener* listener, uint64_t total) : listener_(listener), total_(total) {}

    /// After the last step the job stays complete.
    void increment()
    {
        count_ = std::min(count_ + 1, total_);
        if (listener_)
            listener_->progress(total_ ? static_cast<double>(count_) / static_cast<double>(total_) : 1.0);
    }

private:
    ProgressListener* listener_;
    uint64_t total_;
    uint64_t count_ = 0;
};

} // namespace zel::base
