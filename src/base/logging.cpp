#include "base/logging.h"

#include <pthread.h>

#include <charconv>
#include <mutex>
#include <new>
#include <stdexcept>

#include "base/text.h"

namespace zel::base {

namespace {

// Hosts log and disable logging from their own static destructors: none of this may be destroyed before them.
static_assert(std::is_trivially_destructible_v<std::mutex> &&
              std::is_trivially_destructible_v<std::recursive_mutex>);

// Held while the host's callback runs. `settingsMutex` guards the callback and the lowest severity and is
// only ever the inner lock, so that a callback may enable and disable logging itself.
constinit std::recursive_mutex deliveryMutex;
constinit std::mutex settingsMutex;
constinit LogCallback installedCallback = nullptr;

// Another thread may hold them during a fork, and isn't there in the new process.
[[maybe_unused]] const int forkStatus = pthread_atfork(nullptr, nullptr, [] {
    ::new (&deliveryMutex) std::recursive_mutex;
    ::new (&settingsMutex) std::mutex;
});

void setCallback(LogCallback callback, int32_t lowest)
{
    std::lock_guard lock(settingsMutex);
    installedCallback = callback;
    lowestLoggedSeverity.store(lowest, std::memory_order_relaxed);
}

LogCallback callbackFor(LogSeverityWords::Value severity)
{
    std::lock_guard lock(settingsMutex);
    return isLogged(severity) ? installedCallback : nullptr;
}

constexpr int32_t kLevels[] = {0, 0, 0, 1, 2, 2};
static_assert(std::size(kLevels) == LogSeverity::count);

} // namespace

void installLogCallback(LogCallback callback, LogSeverityWords::Value lowest)
{
    std::lock_guard delivery(deliveryMutex);
    setCallback(callback, lowest);
}

void removeLogCallback()
{
    setCallback(nullptr, LogSeverity::count);
}

void deliverLogRecord(ChannelLogger logger, LogSeverityWords::Value severity, const std::wstring& text)
{
    std::lock_guard delivery(deliveryMutex);
    if (LogCallback callback = callbackFor(severity))
        callback(kLevels[severity], logger.channel, text.c_str());
}

bool refuse(ChannelLogger logger, const char* reason)
{
    ZEL_LOG(logger, Error, reason);
    return false;
}

LogText& LogText::operator<<(std::wstring_view text)
{
    text_ += text;
    return *this;
}

LogText& LogText::operator<<(std::string_view text)
{
    try {
        return *this << utf8ToWide(text);
    } catch (const std::range_error&) {
        return *this << narrowToWide(text);
    }
}

LogText& LogText::appendNumber(double number)
{
    char digits[32];
    const auto end = std::to_chars(digits, std::end(digits), number, std::chars_format::general, 6).ptr;
    return *this << std::string_view(digits, end - digits);
}

} // namespace zel::base
