#pragma once

#include <memory>
#include <utility>

#include "base/progress_proxies.h"

namespace zel::base {

/// What the reflectance engine's working code reports to. Without a listener it is silent.
class TaskProgress
{
public:
    explicit TaskProgress(ProgressListener* listener = nullptr) : listener_(listener) {}

    bool isCancelled() const { return listener_ && listener_->isCancelled(); }
    void progress(double fraction) const
    {
        if (listener_)
            listener_->progress(fraction);
    }
    void statusFormat(const basic_format<wchar_t>& format) const
    {
        if (listener_)
            listener_->statusFormat(format);
    }
    void statusText(const std::wstring& text) const
    {
        if (listener_)
            listener_->statusText(text);
    }
    void log(const std::wstring& text) const
    {
        if (listener_)
            listener_->log(text);
    }
    ConcurrencySettings getConcurrency() const
    {
        return listener_ ? listener_->getConcurrency() : hardwareConcurrency();
    }

    ProgressListener* listener() const { return listener_; }

private:
    ProgressListener* listener_;
};

/// The same over a listener that takes increments.
class IncrementableProgressBase : public TaskProgress
{
public:
    explicit IncrementableProgressBase(IncrementableProgressListener* listener = nullptr)
        : TaskProgress(listener), listener_(listener)
    {
    }

    IncrementableProgressListener* listener() const { return listener_; }

private:
    IncrementableProgressListener* listener_;
};

/// A progress object over a listener proxy of its own, which it has only if there is a parent listener.
template <class Proxy, class Base>
class ProxyProgress : public Base
{
public:
    template <class... Arguments>
    explicit ProxyProgress(typename Proxy::Parent* parent, Arguments&&... arguments)
    {
        if (!parent)
            return;
        proxy_ = std::make_unique<Proxy>(*parent, std::forward<Arguments>(arguments)...);
        Base::operator=(Base(proxy_.get()));
    }
    ProxyProgress(const ProxyProgress&) = delete;
    ProxyProgress& operator=(const ProxyProgress&) = delete;

private:
    std::unique_ptr<Proxy> proxy_;
};

/// A step of a job: (listener, start, end, statusPrefix, logPrefix).
using SubProgress = ProxyProgress<SubProgressListenerProxy, TaskProgress>;
/// What the tasks of a job report to together: (listener).
using IncrementableProgress = ProxyProgress<IncrementableProgressListenerProxy, IncrementableProgressBase>;
/// One of these tasks: (listener of the IncrementableProgress, 0, width).
using IncrementingSubProgress =
    ProxyProgress<IncrementingSubProgressListenerProxy, IncrementableProgressBase>;

} // namespace zel::base
