#pragma once

#include <string>
#include <vector>

#include "base/logging.h"
#include "base/text.h"

namespace zel::test {

/// Receives the library's records while it lives, each as "warning: text", "error: text" or "info: text".
class CapturedLog
{
public:
    explicit CapturedLog(base::LogSeverityWords::Value lowest = base::LogSeverityWords::Warning)
    {
        records().clear();
        base::installLogCallback(add, lowest);
    }
    ~CapturedLog() { base::removeLogCallback(); }
    CapturedLog(const CapturedLog&) = delete;
    CapturedLog& operator=(const CapturedLog&) = delete;

    /// What came since the last call.
    std::vector<std::string> take() { return std::exchange(records(), {}); }

private:
    static std::vector<std::string>& records()
    {
        static std::vector<std::string> records;
        return records;
    }
    static void add(int32_t level, int32_t, const wchar_t* text)
    {
        constexpr const char* levels[] = {"info: ", "warning: ", "error: "};
        records().push_back(levels[level] + base::wideToUtf8(text));
    }
};

} // namespace zel::test
