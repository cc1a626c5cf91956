/*
 * Follows fractions and texts through the objects that stand between a task and its listener.
 * These map a fraction onto a part of the job, add up the shares of several tasks or put prefixes
 * before texts, and pass the outcome to their parent. At the end of each chain a RecordingListener
 * keeps what arrives, or there is none, and then the chain must stay silent. Most fractions are
 * compared exactly, as a finished job has to report 1.0 and not something close to it.
 */
#include "base/progress.h"

#include <atomic>
#include <cmath>
#include <limits>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "base/message_format.h"
#include "base/progress_counter.h"
#include "base/task_progress.h"

namespace zel::base {
namespace {

/// Keeps the last fraction and, line by line, which texts came by which call.
struct RecordingListener : ProgressListener
{
    // Each text is stored with the call it came by and a closing bar, so that order, line breaks
    // and the choice of call can be checked in one string.
    void log(const std::wstring& text) override { texts += L"log " + text + L'|'; }
    // True, and the 77 threads below, differ from what a chain without a listener answers, which
    // proves that the question was passed on.
    bool isCancelled() const override { return true; }
    void progress(double fraction) override { last = fraction; }
    void statusFormat(const basic_format<wchar_t>& format) override
    {
        texts += L"format " + format.str() + L'|';
    }
    void statusText(const std::wstring& text) override { texts += L"status " + text + L'|'; }
    ConcurrencySettings getConcurrency() const override { return {77}; }

    // Atomic because several threads report to one listener in ThreadsShareOneTotal. The texts
    // have no such protection and are for one thread only.
    std::atomic<double> last = -1;
    std::wstring texts;
};

const basic_format<wchar_t> kMessage = basic_format<wchar_t>(L"%1% of 2") % L"1";

TEST(MessageFormat, TextIsPutTogetherFromItsArguments)
{
    using Format = basic_format<wchar_t>;
    EXPECT_EQ(Format(L"%n of %n words", nullptr, -3).str(), L"-3 of -3 words");
    EXPECT_EQ(Format(L"100%% %1%").str(), L"100%% %1%") << "without arguments nothing is a placeholder";
    // With arguments, "%%" becomes "%" and placeholders go by number, not by order. The "a%n" that
    // was put in is not expanded again.
    EXPECT_EQ((Format(L"100%% %2%: %1%") % L"a%n" % kMessage).str(), L"100% 1 of 2: a%n");

    // Answers the first letter of the key, the count and the text: "k", 5 and " %1%" make "k5
    // %1%". A text with a key but no count would throw here.
    const auto translate = [](const char* key, const std::wstring& text, std::optional<int32_t> count) {
        return std::wstring(key, key + 1) + std::to_wstring(count.value()) + text;
    };
    EXPECT_EQ((Format(L" %1%", "k", 5) % Format(L"%n", nullptr, 6)).str(translate), L"k5 %n")
        << "a translator counts itself, and sees only texts with a key";
}

TEST(ProgressCounter, TellsEachStepAndStaysComplete)
{
    RecordingListener listener;
    ProgressCounter counter(&listener, 3);
    // Four increments for three steps: the surplus one must stay at 1.0. The exact comparison
    // holds if the fraction is divided afresh instead of summed up from thirds.
    for (const double fraction : {1.0 / 3, 2.0 / 3, 1.0, 1.0}) {
        counter.increment();
        EXPECT_EQ(listener.last, fraction);
    }
    // A counter of no steps reports completion, and one without a listener does nothing.
    ProgressCounter(&listener, 0).increment();
    EXPECT_EQ(listener.last, 1.0);
    ProgressCounter(nullptr, 3).increment();
}

TEST(SubProgress, MapsAStepOntoItsRangeOfTheJob)
{
    RecordingListener listener;
    SubProgress step(&listener, 0.25, 0.75, L"step: ", L"> ");
    // 0.5 becomes 0.25 + 0.5 * (0.75 - 0.25) = 0.5; fractions outside 0 to 1 are clamped to the
    // ends of the range.
    const double cases[][2] = {{0, 0.25}, {0.5, 0.5}, {1, 0.75}, {3, 0.75}, {-1, 0.25}};
    for (const auto& [fraction, reported] : cases) {
        step.progress(fraction);
        EXPECT_EQ(listener.last, reported) << fraction;
    }
    // A NaN passes through instead of being clamped to some believable fraction.
    step.progress(std::numeric_limits<double>::quiet_NaN());
    EXPECT_TRUE(std::isnan(listener.last));

    // Ranges nest: 0.5 of the inner one is 0.75 of the step. Status prefixes nest as well, the
    // outer one first.
    SubProgress inner(step.listener(), 0.5, 1.0, L"inner ");
    inner.progress(0.5);
    EXPECT_EQ(listener.last, 0.625) << "0.25 + 0.5 * 0.75";
    inner.statusText(L"a");
    inner.statusFormat(kMessage);
    inner.log(L"");
    // The log prefix goes before each line, the empty one included, while an empty text logs
    // nothing.
    inner.log(L"a\n\nb\n");
    EXPECT_EQ(listener.texts,
              L"status step: inner a|format step: inner 1 of 2|log > a\n|log > \n|log > b\n|");
    EXPECT_TRUE(inner.isCancelled());
    EXPECT_EQ(inner.getConcurrency().numThreads, 77u);
}

TEST(SubProgress, IsSilentWithoutAListener)
{
    const SubProgress step(nullptr, 0.0, 0.5);
    const IncrementableProgress total(nullptr);
    const IncrementingSubProgress task(total.listener(), 0, 0.5);
    EXPECT_EQ(step.listener(), nullptr);
    task.progress(1);
    task.log(L"a");
    EXPECT_FALSE(task.isCancelled());
    // hardware_concurrency may answer 0 where the number is unknown, hence the lower bound of 1.
    EXPECT_EQ(task.getConcurrency().numThreads, std::max(1u, std::thread::hardware_concurrency()));
}

TEST(IncrementableProgress, HalvesEndAtExactlyOneInAnyOrder)
{
    // Tenths, sevenths and thirds have no exact double, so plain differences would leave dust in the sum.
    for (int firstSteps : {1, 3, 7, 10, 100}) {
        RecordingListener listener;
        const IncrementableProgress total(&listener);
        const IncrementingSubProgress first(total.listener(), 0, 0.5);
        const IncrementingSubProgress second(total.listener(), 0, 0.5);
        // Goes ahead to 0.5, after which the loops report smaller fractions again, such as 0.01
        // with 100 steps. No part of this half may be counted twice because of that.
        first.progress(0.5);
        EXPECT_EQ(listener.last, 0.25);
        for (int i = 1; i <= 21; ++i) {
            second.progress(i / 21.0);
            first.progress(std::min(i, firstSteps) / static_cast<double>(firstSteps));
        }
        // With 100 steps the loop above gets to 21 of them only, so the first half is completed
        // here.
        for (int i = 1; i <= firstSteps; ++i)
            first.progress(i / static_cast<double>(firstSteps));
        EXPECT_EQ(listener.last, 1.0) << firstSteps;
    }
}

TEST(IncrementableProgress, ThreadsShareOneTotal)
{
    RecordingListener listener;
    const IncrementableProgress total(&listener);
    constexpr int numTasks = 8;
    std::vector<std::thread> threads;
    for (int i = 0; i < numTasks; ++i)
        threads.emplace_back([&] {
            // Each thread has a task of its own; what they share is the total, to which each adds
            // an eighth.
            const IncrementingSubProgress task(total.listener(), 0, 1.0 / numTasks);
            for (int step = 1; step <= 3000; ++step)
                task.progress(step / 3000.0);
        });
    for (std::thread& thread : threads)
        thread.join();
    // Reports of different threads may reach the listener out of order, so the last one stored
    // need not be the largest. An increment of nothing after the joins reports the final total
    // once more.
    total.listener()->increment(0);
    EXPECT_EQ(listener.last, 1.0);
}

TEST(PartitionedProgress, MapsThePartsInTurn)
{
    RecordingListener listener;
    const Progress job(&listener);
    PartitionedProgress parts(&job, 4);
    // Moving on reports at once: one of four parts is done.
    parts.nextPart();
    EXPECT_EQ(listener.last, 0.25);
    parts.progress(0.5);
    EXPECT_EQ(listener.last, 0.375) << "(1 + 0.5) / 4";

    PartitionedProgress inner(&parts, 0);
    inner.progress(0.5);
    EXPECT_EQ(listener.last, 0.375) << "no parts are one part";
    // Ends the single part of the inner job, which completes the second part of the outer one: (1
    // + 1) / 4 = 0.5.
    inner.nextPart();
    inner.progress(0);
    EXPECT_EQ(listener.last, 0.5);

    // With the call above these are five moves over four parts; the surplus must not lead beyond
    // 1.0.
    for (int i = 0; i < 4; ++i)
        parts.nextPart();
    parts.progress(0);
    EXPECT_EQ(listener.last, 1.0);
}

TEST(ProgressPrefixer, PrefixesEveryTextAndLine)
{
    RecordingListener listener;
    const Progress job(&listener);
    // The percent sign in the prefix must come out unchanged although plain status texts are
    // passed on as formats.
    const ProgressPrefixer part(&job, L"100%: ", L"> ");
    const ProgressPrefixer plain(&part, L"", L"");
    plain.statusText(L"a");
    plain.statusFormat(kMessage);
    plain.log(L"a\nb");
    EXPECT_EQ(listener.texts, L"format 100%: a|format 100%: 1 of 2|log > a\n|log > b|");
    plain.progress(1.5);
    EXPECT_EQ(listener.last, 1.0);
}

TEST(DerivedProgress, IsMutedWithoutAListenerAtItsRoot)
{
    // The listener is missing two levels above the derived object, which has to find that out
    // through its parents.
    const Progress job(nullptr);
    PartitionedProgress parts(&job, 2, L"status", L"log");
    const DerivedProgress derived(&parts);
    parts.nextPart();
    derived.progress(1);
    derived.statusText(L"a");
    derived.log(L"a");
    EXPECT_EQ(derived.activeParent(), nullptr);
    EXPECT_FALSE(derived.isCancelled());
}

} // namespace
} // namespace zel::base
