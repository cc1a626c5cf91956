#pragma once

#include <atomic>

#include "base/progress_listener.h"

namespace zel::base {

/// Hears a part of a job and tells the whole job's listener: fractions from 0 to 1 become those from `start`
/// to `end`, and texts get prefixes.
class SubProgressListenerProxy : public virtual ProgressListener
{
public:
    using Parent = ProgressListener;

    SubProgressListenerProxy(ProgressListener& parent, double start, double end,
                             std::wstring statusPrefix = {}, std::wstring logPrefix = {})
        : parent_(parent), start_(start), end_(end), statusPrefix_(std::move(statusPrefix)),
          logPrefix_(std::move(logPrefix))
    {
    }

    /// One call of the parent for each line.
    void log(const std::wstring& text) override;
    bool isCancelled() const override { return parent_.isCancelled(); }
    void progress(double fraction) override;
    void statusFormat(const basic_format<wchar_t>& format) override;
    void statusText(const std::wstring& text) override { parent_.statusText(statusPrefix_ + text); }
    ConcurrencySettings getConcurrency() const override { return parent_.getConcurrency(); }

private:
    ProgressListener& parent_;
    double start_;
    double end_;
    std::wstring statusPrefix_;
    std::wstring logPrefix_;
};

/// The total that tasks which run at once share. The job's listener is called on the tasks' threads, without
/// a lock, so a smaller total may reach it after a larger one.
class IncrementableProgressListenerProxy final : public IncrementableProgressListener
{
public:
    using Parent = ProgressListener;

    explicit IncrementableProgressListenerProxy(ProgressListener& parent) : parent_(parent) {}

    void log(const std::wstring& text) override { parent_.log(text); }
    bool isCancelled() const override { return parent_.isCancelled(); }
    void progress(double fraction) override;
    void statusFormat(const basic_format<wchar_t>& format) override { parent_.statusFormat(format); }
    void statusText(const std::wstring& text) override { parent_.statusText(text); }
    ConcurrencySettings getConcurrency() const override { return parent_.getConcurrency(); }
    void increment(double delta) override;

private:
    ProgressListener& parent_;
    std::atomic<double> accumulated_ = 0;
};

/// Hears one of the tasks that share a total and adds its share of `end` - `start` to it.
class IncrementingSubProgressListenerProxy final : public SubProgressListenerProxy,
                                                   public IncrementableProgressListener
{
public:
    using Parent = IncrementableProgressListener;

    IncrementingSubProgressListenerProxy(IncrementableProgressListener& parent, double start, double end)
        : SubProgressListenerProxy(parent, start, end), incrementParent_(parent), width_(end - start)
    {
    }

    void progress(double fraction) override;
    void increment(double delta) override;

private:
    void report(double from, double to);

    IncrementableProgressListener& incrementParent_;
    double width_;
    std::atomic<double> reported_ = 0;
};

} // namespace zel::base
