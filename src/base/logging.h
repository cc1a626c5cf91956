#pragma once

#include <atomic>
#include <concepts>
#include <string>
#include <string_view>
#include <type_traits>

#include "base/smart_enum.h"

namespace zel::base {

struct LogSeverityWords
{
    enum Value { Trace, Debug, Info, Warning, Error, Fatal };
    static constexpr const char* words[] = {"trace", "debug", "info", "warning", "error", "fatal"};
};
using LogSeverity = SmartEnum<LogSeverityWords>;

struct LogChannelWords
{
    enum Value { Zel, Decode };
    static constexpr const char* words[] = {"Zel", "decode"};
};
using LogChannel = SmartEnum<LogChannelWords>;

/// A source of log records. Records leave the library only through the callback that the host installs.
struct ChannelLogger
{
    int32_t channel;
};
inline constexpr ChannelLogger zelLogger{LogChannelWords::Zel};       ///< interface, nodes, items, colour
inline constexpr ChannelLogger decodeLogger{LogChannelWords::Decode}; ///< decoders
inline constexpr ChannelLogger engineLogger{LogChannel::count};       ///< the engine below them: no channel

/// The host's function. `level` is 0 up to "info", 1 for warnings and 2 for errors; `channel` is that of the
/// logger; `text` is valid during the call.
using LogCallback = void (*)(int32_t level, int32_t channel, const wchar_t* text);

/// Delivers all records from `lowest` on to `callback` and to no other. Waits for a delivery in progress.
void installLogCallback(LogCallback callback, LogSeverityWords::Value lowest);
/// Doesn't wait: a delivery that another thread has begun may outlast the call.
void removeLogCallback();

/// The lowest severity that the installed callback takes; above every severity while there is none.
inline std::atomic<int32_t> lowestLoggedSeverity{LogSeverity::count};

inline bool isLogged(LogSeverityWords::Value severity)
{
    return severity >= lowestLoggedSeverity.load(std::memory_order_relaxed);
}

/// The text of a record, streamed piece by piece. Narrow text is widened: UTF-8, or Latin-1 if it isn't that.
class LogText
{
public:
    LogText& operator<<(std::wstring_view text);
    LogText& operator<<(std::string_view text);
    LogText& operator<<(const wchar_t* text) { return *this << std::wstring_view(text); }
    LogText& operator<<(const char* text) { return *this << std::string_view(text); }
    LogText& operator<<(const std::wstring& text) { return *this << std::wstring_view(text); }
    LogText& operator<<(const std::string& text) { return *this << std::string_view(text); }
    LogText& operator<<(wchar_t character) { return *this << std::wstring_view(&character, 1); }
    LogText& operator<<(char character) { return *this << std::string_view(&character, 1); }
    template <class Number>
    requires std::is_arithmetic_v<Number> LogText& operator<<(Number number) { return appendNumber(number); }

    const std::wstring& text() const { return text_; }

private:
    LogText& appendNumber(double number);
    template <std::integral Number>
    LogText& appendNumber(Number number)
    {
        text_ += std::to_wstring(number);
        return *this;
    }

    std::wstring text_;
};

/// Calls the host's callback on this thread, one call at a time. What the callback logs itself arrives in a
/// nested call; what it throws passes through.
void deliverLogRecord(ChannelLogger logger, LogSeverityWords::Value severity, const std::wstring& text);

/// ZEL_LOG(zelLogger, Warning, "Unknown word " << word). Nothing of `message` is evaluated unless the record
/// is delivered, and an exception thrown by `message` drops the record.
#define ZEL_LOG(logger, severity, message)                                                                   \
    do {                                                                                                     \
        if (::zel::base::isLogged(::zel::base::LogSeverityWords::severity)) {                                \
            ::zel::base::LogText zelLogText;                                                                 \
            zelLogText << message;                                                                           \
            ::zel::base::deliverLogRecord(logger, ::zel::base::LogSeverityWords::severity,                   \
                                          zelLogText.text());                                                \
        }                                                                                                    \
    } while (false)

/// Logs an error and answers false, for functions that fail with it.
bool refuse(ChannelLogger logger, const char* reason);

} // namespace zel::base
