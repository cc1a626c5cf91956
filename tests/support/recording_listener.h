/*
 * Provides a listener that never cancels, drops all messages and stores progress in the order in
 * which it arrives.
 */
#pragma once

#include <mutex>
#include <vector>

#include "base/progress_listener.h"

namespace zel::test {

/// Keeps the fractions that a job reports, from any of its threads.
struct RecordingListener : base::ProgressListener
{
    void log(const std::wstring&) override {}
    bool isCancelled() const override { return false; }
    void progress(double fraction) override
    {
        const std::lock_guard lock(mutex);
        fractions.push_back(fraction);
    }
    void statusFormat(const base::basic_format<wchar_t>&) override {}
    void statusText(const std::wstring&) override {}
    base::ConcurrencySettings getConcurrency() const override { return {numThreads}; }

    uint32_t numThreads = 1;
    // Read it only when the job's threads are done, as reading takes no lock.
    std::vector<double> fractions;

private:
    std::mutex mutex;
};

} // namespace zel::test
