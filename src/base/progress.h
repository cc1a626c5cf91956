#pragma once

#include "base/progress_listener.h"

namespace zel::base {

// What working code reports to, in chains: a job has a Progress over its listener, and each of its parts an
// object derived from that. Nothing is reported along a chain without a listener. Each object is used by one
// thread at a time and lives no longer than its parent.

class Logger
{
public:
    explicit Logger(LoggingListener* listener) : listener_(listener) {}

    bool isMuted() const { return !listener_; }
    virtual void log(const std::wstring& text) const;

private:
    LoggingListener* listener_;
};

class Progress : public Logger
{
public:
    explicit Progress(ProgressListener* listener) : Logger(listener), listener_(listener) {}

    bool isCancelled() const { return listener_ && listener_->isCancelled(); }
    virtual void progress(double fraction) const;
    virtual void statusFormat(const basic_format<wchar_t>& format) const;
    virtual void statusText(const std::wstring& text) const;

    ProgressListener* listener() const { return listener_; }

private:
    ProgressListener* listener_;
};

/// Reports through another progress object.
class DerivedProgress : public Progress
{
public:
    explicit DerivedProgress(const Progress* parent)
        : Progress(parent ? parent->listener() : nullptr), parent_(parent)
    {
    }

    void log(const std::wstring& text) const override;
    void progress(double fraction) const override;
    void statusFormat(const basic_format<wchar_t>& format) const override;
    void statusText(const std::wstring& text) const override;

    /// The parent if anybody listens to it.
    const Progress* activeParent() const { return isMuted() ? nullptr : parent_; }

private:
    const Progress* parent_;
};

/// Puts prefixes in front of texts.
class ProgressPrefixer : public DerivedProgress
{
public:
    ProgressPrefixer(const Progress* parent, std::wstring statusPrefix, std::wstring logPrefix)
        : DerivedProgress(parent), statusPrefix_(std::move(statusPrefix)), logPrefix_(std::move(logPrefix))
    {
    }

    /// One call of the parent for each line.
    void log(const std::wstring& text) const override;
    void statusFormat(const basic_format<wchar_t>& format) const override;
    void statusText(const std::wstring& text) const override;

private:
    std::wstring statusPrefix_;
    std::wstring logPrefix_;
};

/// Divides a job into equal parts: fractions reported are those of the current part.
class PartitionedProgress : public ProgressPrefixer
{
public:
    PartitionedProgress(const Progress* parent, uint64_t partCount, std::wstring statusPrefix = {},
                        std::wstring logPrefix = {})
        : ProgressPrefixer(parent, std::move(statusPrefix), std::move(logPrefix)),
          partCount_(partCount ? partCount : 1)
    {
    }

    void progress(double fraction) const override;
    /// Ends the current part and reports so. After the last part the job stays complete.
    void nextPart();

private:
    uint64_t partIndex_ = 0;
    uint64_t partCount_;
};

} // namespace zel::base
