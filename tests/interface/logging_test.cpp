/*
 * Drives ZEL_LOG and guarded and checks what reaches the callback that zelEnableLogging has
 * installed. The two callbacks write into global vectors, which SetUp empties and the tests
 * compare with the expected records. insideCallback lets a test run code in the middle of a
 * delivery, to log, switch callbacks or throw from there. TearDown disables logging, so a test
 * starts with no callback installed.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include <zel/decoding/logging.h>

#include "interface/frame.h"

namespace zel::interface {
namespace {

using namespace decoding::v1_9;
using Records = std::vector<std::wstring>;

// What the callbacks received, as "level channel text".
Records received;
Records receivedByOther;
// Runs once, within the next call of callback, which empties it first.
std::function<void()> insideCallback;

void callback(int32_t level, int32_t channel, const wchar_t* text)
{
    received.push_back(std::to_wstring(level) + L' ' + std::to_wstring(channel) + L' ' + text);
    // Emptied before the call: an action that logs re-enters callback and would otherwise start
    // itself again without end.
    if (const auto action = std::exchange(insideCallback, nullptr))
        action();
}

void otherCallback(int32_t, int32_t, const wchar_t* text)
{
    receivedByOther.push_back(text);
}

// Channels are 0 for zelLogger, 1 for decodeLogger and 2 for engineLogger. Trace and Debug reach
// no callback even at LOGLEVEL_INFO, and Fatal arrives with the level of Error, 2.
void logEverySeverity()
{
    ZEL_LOG(base::zelLogger, Trace, "trace");
    ZEL_LOG(base::zelLogger, Debug, "debug");
    ZEL_LOG(base::zelLogger, Info, "info");
    ZEL_LOG(base::decodeLogger, Warning, "warning");
    ZEL_LOG(base::engineLogger, Error, "error");
    ZEL_LOG(base::zelLogger, Fatal, "fatal");
}

class Logging : public testing::Test
{
protected:
    void SetUp() override
    {
        received.clear();
        receivedByOther.clear();
    }
    void TearDown() override { zelDisableLogging(); }
};

TEST_F(Logging, DeliversFromTheChosenLevelOn)
{
    // Level numbers double as offsets: LOGLEVEL_WARNING, 1, starts the expected list at its second
    // record.
    const Records all = {L"0 0 info", L"1 1 warning", L"2 2 error", L"2 0 fatal"};
    for (int32_t level : {LOGLEVEL_INFO, LOGLEVEL_WARNING, LOGLEVEL_ERROR}) {
        received.clear();
        EXPECT_TRUE(zelEnableLogging(callback, level));
        logEverySeverity();
        EXPECT_EQ(received, Records(all.begin() + level, all.end())) << level;
    }
}

TEST_F(Logging, CorrectsAnUnknownLevelAndSaysSo)
{
    for (int32_t level : {7, -1}) {
        received.clear();
        EXPECT_TRUE(zelEnableLogging(callback, level));
        logEverySeverity();
        // The complaint about the level, then info, warning, error and fatal.
        ASSERT_EQ(received.size(), 5u) << level;
        EXPECT_EQ(received[0], L"1 0 zel::decoding::v1_9::zelEnableLogging(): "
                               L"Invalid value for iLogLevel; using LOGLEVEL_INFO instead");
    }
}

TEST_F(Logging, KnowsOneCallbackAtATime)
{
    zelEnableLogging(callback, LOGLEVEL_INFO);
    zelEnableLogging(otherCallback, LOGLEVEL_WARNING);
    logEverySeverity();
    EXPECT_EQ(received, Records());
    EXPECT_EQ(receivedByOther, (Records{L"warning", L"error", L"fatal"}));

    // A null callback switches logging off and returns false, so the count stays at three.
    EXPECT_FALSE(zelEnableLogging(nullptr, LOGLEVEL_INFO));
    logEverySeverity();
    EXPECT_EQ(receivedByOther.size(), 3u);
}

TEST_F(Logging, EvaluatesNothingThatIsNotDelivered)
{
    int evaluated = 0;
    // No callback is installed yet, so the increment must not run even for Fatal.
    ZEL_LOG(base::zelLogger, Fatal, ++evaluated);
    zelEnableLogging(callback, LOGLEVEL_ERROR);
    ZEL_LOG(base::zelLogger, Warning, ++evaluated);
    EXPECT_EQ(evaluated, 0);
    ZEL_LOG(base::zelLogger, Error, ++evaluated);
    EXPECT_EQ(received, Records{L"2 0 1"});
}

TEST_F(Logging, StreamsTextsAndNumbers)
{
    zelEnableLogging(callback, LOGLEVEL_INFO);
    // UTF-8 bytes are decoded, while a lone \xE4, which is not valid UTF-8, is taken as Latin-1;
    // both give U+00E4.
    ZEL_LOG(base::zelLogger, Info,
            "a" << L'b' << 'c' << std::string("\xC3\xA4\xE2\x82\xAC") << "\xE4" << L'\u20AC' << -1 << 0.25f
                << 1e9);
    EXPECT_EQ(received, Records{L"0 0 abc\u00E4\u20AC\u00E4\u20AC-10.251e+09"});
}

TEST_F(Logging, CallbacksMayLogAndSwitchLoggingThemselves)
{
    zelEnableLogging(callback, LOGLEVEL_INFO);
    // "outer" is stored before this runs, "nested" still reaches callback, "lost" meets no
    // callback, and "next" goes to otherCallback.
    insideCallback = [] {
        ZEL_LOG(base::zelLogger, Info, "nested");
        zelDisableLogging();
        ZEL_LOG(base::zelLogger, Info, "lost");
        zelEnableLogging(otherCallback, LOGLEVEL_INFO);
    };
    ZEL_LOG(base::zelLogger, Info, "outer");
    ZEL_LOG(base::zelLogger, Info, "next");
    EXPECT_EQ(received, (Records{L"0 0 outer", L"0 0 nested"}));
    EXPECT_EQ(receivedByOther, Records{L"next"});
}

// While a callback runs, another thread replaces it and has to wait; the callback then does the same.
TEST_F(Logging, ThreadsThatSwitchLoggingDoNotHang)
{
    zelEnableLogging(callback, LOGLEVEL_INFO);
    std::thread other;
    insideCallback = [&] {
        other = std::thread([] { zelEnableLogging(otherCallback, LOGLEVEL_INFO); });
        // Gives the other thread time to get into zelEnableLogging before this one switches too.
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        zelDisableLogging();
        zelEnableLogging(callback, LOGLEVEL_INFO);
    };
    ZEL_LOG(base::zelLogger, Info, "outer");
    // From here on the other thread's switch is complete, and it is expected to be the one that
    // lasts.
    other.join();
    ZEL_LOG(base::zelLogger, Info, "last");
    EXPECT_EQ(received, Records{L"0 0 outer"});
    EXPECT_EQ(receivedByOther, Records{L"last"});
}

// The callback appends to a plain vector: overlapping calls lose records, or worse.
TEST_F(Logging, ThreadsTakeTurns)
{
    constexpr size_t kRecords = 2000;
    zelEnableLogging(callback, LOGLEVEL_INFO);
    std::thread warning([] {
        for (size_t i = 0; i < kRecords; ++i)
            ZEL_LOG(base::zelLogger, Warning, "warning");
    });
    for (size_t i = 0; i < kRecords; ++i)
        ZEL_LOG(base::zelLogger, Error, "error");
    warning.join();
    // Counts, since the order between the two threads is open.
    EXPECT_EQ(std::ranges::count(received, L"1 0 warning"), kRecords);
    EXPECT_EQ(std::ranges::count(received, L"2 0 error"), kRecords);
}

TEST_F(Logging, FailuresOfExportedFunctionsBecomeRecordsAndNeutralResults)
{
    zelEnableLogging(callback, LOGLEVEL_INFO);
    EXPECT_EQ(guarded("zelF", 0, []() -> int { throw std::runtime_error("Invalid value for pF"); }), 0);
    // An int is no std::exception, so the record gets a fixed text instead of a message.
    EXPECT_EQ(guarded(base::decodeLogger, "C::f", -1, []() -> int { throw 5; }), -1);
    EXPECT_EQ(received, (Records{L"2 0 zel::decoding::v1_9::zelF(): Invalid value for pF",
                                 L"2 1 zel::decoding::v1_9::C::f(): Unknown internal error"}));

    // The callback throws while the error is being reported; guarded must still return its neutral
    // value.
    insideCallback = [] { throw std::runtime_error("thrown by the host"); };
    EXPECT_FALSE(guarded("zelF", false, []() -> bool { throw std::runtime_error("x"); }));
}

} // namespace
} // namespace zel::interface
