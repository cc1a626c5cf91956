#include "base/progress_proxies.h"

#include <algorithm>
#include <cmath>

#include "base/message_format.h"

namespace zel::base {

void SubProgressListenerProxy::log(const std::wstring& text)
{
    for (const std::wstring& line : prefixLines(logPrefix_, text))
        parent_.log(line);
}

void SubProgressListenerProxy::progress(double fraction)
{
    parent_.progress(start_ + (end_ - start_) * std::clamp(fraction, 0.0, 1.0));
}

void SubProgressListenerProxy::statusFormat(const basic_format<wchar_t>& format)
{
    parent_.statusFormat(prefixFormat(statusPrefix_, format));
}

void IncrementableProgressListenerProxy::progress(double fraction)
{
    accumulated_ = fraction;
    parent_.progress(accumulated_);
}

void IncrementableProgressListenerProxy::increment(double delta)
{
    accumulated_ += delta;
    parent_.progress(accumulated_);
}

void IncrementingSubProgressListenerProxy::progress(double fraction)
{
    const double clamped = std::clamp(fraction, 0.0, 1.0);
    report(reported_.exchange(clamped), clamped);
}

void IncrementingSubProgressListenerProxy::increment(double delta)
{
    const double before = reported_.fetch_add(delta);
    report(before, before + delta);
}

void IncrementingSubProgressListenerProxy::report(double from, double to)
{
    // Shares are whole multiples of a step that doubles up to 2 resolve. Their differences and sums are exact
    // then, so the total doesn't depend on how often and in which order the tasks report.
    const auto share = [&](double fraction) { return std::nearbyint(width_ * fraction * 0x1p52) * 0x1p-52; };
    incrementParent_.increment(share(to) - share(from));
}

} // namespace zel::base
