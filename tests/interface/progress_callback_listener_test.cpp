/*
 * Checks that progress goes to the host's callback unaltered and that the listener answers with
 * the concurrency set for the library.
 */
#include "interface/progress_callback_listener.h"

#include <algorithm>
#include <thread>

#include <gtest/gtest.h>
#include <zel/decoding/concurrency.h>

namespace zel::interface {
namespace {

TEST(ZelProgressCallbackListener, HandsFractionsToTheHostAsTheyAre)
{
    float heard = 0;
    ZelProgressCallbackListener listener(
        [](float progress, void* userData) { *static_cast<float*>(userData) = progress; }, &heard);
    listener.progress(1.5);
    EXPECT_EQ(heard, 1.5f);
    // Without a callback the call does nothing, so the earlier value stays.
    ZelProgressCallbackListener(nullptr, &heard).progress(0.5);
    EXPECT_EQ(heard, 1.5f);
}

TEST(ZelProgressCallbackListener, AnswersWithTheHostsConcurrency)
{
    const ZelProgressCallbackListener listener(nullptr, nullptr);
    const uint32_t numThreads = listener.getConcurrency().numThreads;
    EXPECT_EQ(numThreads, std::max(1u, std::thread::hardware_concurrency()));
    // Zero is answered as 1. The last pair sets the starting value again, so tests that run later
    // find it unchanged.
    for (const auto& [set, answered] :
         {std::pair{0u, 1u}, {UINT32_MAX, UINT32_MAX}, {numThreads, numThreads}}) {
        decoding::v1_9::zelSetConcurrency(set);
        EXPECT_EQ(listener.getConcurrency().numThreads, answered) << set;
    }
}

} // namespace
} // namespace zel::interface
