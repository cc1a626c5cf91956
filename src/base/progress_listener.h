#pragma once

#include <cstdint>
#include <string>

#include "base/concurrency.h"

namespace zel::base {

template <class Char>
class basic_format;

class LoggingListener
{
public:
    virtual ~LoggingListener() = default;
    virtual void log(const std::wstring& text) = 0;
};

/// Hears how far a job has come and answers whether it should go on. The host's callback is at the top of
/// every chain of listeners; what works for a part of a job reports through one that maps the part onto the
/// whole.
class ProgressListener : public LoggingListener
{
public:
    virtual bool isCancelled() const = 0;
    virtual void progress(double fraction) = 0;
    virtual void statusFormat(const basic_format<wchar_t>& format) = 0;
    virtual void statusText(const std::wstring& text) = 0;
    virtual ConcurrencySettings getConcurrency() const = 0;
};

/// A listener that several tasks of a job report to at once, each by what it has added.
class IncrementableProgressListener : public virtual ProgressListener
{
public:
    virtual void increment(double delta) = 0;
};

} // namespace zel::base
