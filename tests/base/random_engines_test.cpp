/*
 * Checks that engines differ even if no random device can seed them, and that a thread's draws
 * leave the engines of others alone.
 */
#include "base/random_engines.h"

#include <stdexcept>
#include <thread>

#include <gtest/gtest.h>

namespace zel::base {
namespace {

TEST(RandomEnginesTest, EnginesDifferEvenWithoutARandomDevice)
{
    const auto noDevice = []() -> uint32_t { throw std::runtime_error("no device"); };
    EXPECT_NE(makeSeededEngine(noDevice)(), makeSeededEngine(noDevice)());
}

TEST(RandomEnginesTest, ThreadsDrawFromEnginesOfTheirOwn)
{
    // This is a copy of the state, so a draw from a shared engine would show.
    const std::mt19937 before = apertureEngine();
    std::mt19937* others = nullptr;
    std::thread([&] {
        others = &apertureEngine();
        apertureEngine()();
        EXPECT_NE(others, &sampleSourceEngine());
    }).join();
    EXPECT_NE(others, &apertureEngine());
    EXPECT_EQ(before, apertureEngine());
}

} // namespace
} // namespace zel::base
