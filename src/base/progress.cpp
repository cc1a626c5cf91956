/*
 * Passes log texts, status and fractions up a chain of progress objects until the root hands them
 * to the listener. Derived objects call their parent's virtual methods, not the listener, so each
 * ancestor can add its prefix or map the fraction onto its own part. With nested prefixers the
 * outermost prefix therefore comes first.
 */
#include "base/progress.h"

#include <algorithm>

#include "base/message_format.h"

namespace zel::base {

void Logger::log(const std::wstring& text) const
{
    if (listener_)
        listener_->log(text);
}

void Progress::progress(double fraction) const
{
    if (listener_)
        listener_->progress(std::clamp(fraction, 0.0, 1.0));
}

void Progress::statusFormat(const basic_format<wchar_t>& format) const
{
    if (listener_)
        listener_->statusFormat(format);
}

void Progress::statusText(const std::wstring& text) const
{
    if (listener_)
        listener_->statusText(text);
}

void DerivedProgress::log(const std::wstring& text) const
{
    if (const Progress* parent = activeParent())
        parent->log(text);
}

void DerivedProgress::progress(double fraction) const
{
    if (const Progress* parent = activeParent())
        parent->progress(fraction);
}

void DerivedProgress::statusFormat(const basic_format<wchar_t>& format) const
{
    if (const Progress* parent = activeParent())
        parent->statusFormat(format);
}

void DerivedProgress::statusText(const std::wstring& text) const
{
    if (const Progress* parent = activeParent())
        parent->statusText(text);
}

void ProgressPrefixer::log(const std::wstring& text) const
{
    // An empty text has no lines, so the parent isn't called for it.
    if (const Progress* parent = activeParent())
        for (const std::wstring& line : prefixLines(logPrefix_, text))
            parent->log(line);
}

void ProgressPrefixer::statusFormat(const basic_format<wchar_t>& format) const
{
    DerivedProgress::statusFormat(statusPrefix_.empty() ? format : prefixFormat(statusPrefix_, format));
}

void ProgressPrefixer::statusText(const std::wstring& text) const
{
    // With a prefix, the listener hears plain text through statusFormat instead of statusText. The
    // wrapped text has no arguments, so its percent signs stay literal.
    if (statusPrefix_.empty())
        DerivedProgress::statusText(text);
    else
        DerivedProgress::statusFormat(prefixFormat(statusPrefix_, basic_format<wchar_t>(text)));
}

void PartitionedProgress::progress(double fraction) const
{
    const auto count = static_cast<double>(partCount_);
    // The clamp keeps a part from running into its neighbours. In the second of 4 parts, 0.5 gives
    // 1.5 and is reported as 0.375.
    const double numDone = static_cast<double>(partIndex_) + std::clamp(fraction, 0.0, 1.0);
    DerivedProgress::progress(std::min(numDone, count) / count);
}

void PartitionedProgress::nextPart()
{
    if (!activeParent())
        return;
    // Must precede the report, which then gives the start of the new part. At partCount_ the index
    // stops and the report is 1.
    partIndex_ = std::min(partIndex_ + 1, partCount_);
    progress(0);
}

} // namespace zel::base
