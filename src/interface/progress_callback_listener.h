#pragma once

#include <zel/decoding/progress.h>

#include "base/progress_listener.h"
#include "container/hdf5_turns.h"

namespace zel::interface {

/// The top of every chain of listeners: hands fractions to the host's callback. Exported functions keep it on
/// their stack for as long as they run. Hosts hear no texts and can't cancel.
class ZelProgressCallbackListener final : public base::ProgressListener
{
public:
    ZelProgressCallbackListener(decoding::v1_9::ProgressCallback callback, void* userData)
        : callback_(callback), userData_(userData)
    {
    }

    void log(const std::wstring&) override {}
    bool isCancelled() const override { return false; }
    void progress(double fraction) override
    {
        if (!callback_)
            return;
        container::returnErrorHandler();
        callback_(static_cast<float>(fraction), userData_);
    }
    void statusFormat(const base::basic_format<wchar_t>&) override {}
    void statusText(const std::wstring&) override {}
    base::ConcurrencySettings getConcurrency() const override { return base::getConcurrencySettings(); }

private:
    decoding::v1_9::ProgressCallback callback_;
    void* userData_;
};

} // namespace zel::interface
