/*
 * Checks a store that hands out one shared object per value without keeping it alive, first on one
 * thread and then with several adding the same values at once.
 */
#include "base/shared_values.h"

#include <array>
#include <barrier>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

namespace zel::base {
namespace {

using Values = SharedValues<int>;

// Finds the value or adds the new object, which is created in either case.
Values::Pointer share(Values& values, int value)
{
    return values.find([value](int other) { return other == value; }, std::make_shared<const int>(value));
}

TEST(SharedValues, AreKnownAsLongAsSomebodyOwnsThem)
{
    Values values;
    const Values::Pointer one = share(values, 1);
    Values::Pointer two = share(values, 2);
    EXPECT_EQ(share(values, 1), one);
    EXPECT_EQ(share(values, 2), two);

    const auto isTwo = [](int value) { return value == 2; };
    EXPECT_EQ(values.find(isTwo), two);
    // A weak pointer does not own the value, so it expires only if the store does not own it
    // either.
    const std::weak_ptr<const int> gone = two;
    two.reset();
    EXPECT_TRUE(gone.expired());
    EXPECT_EQ(values.find(isTwo), nullptr);
    EXPECT_EQ(*share(values, 2), 2);
}

TEST(SharedValues, AreOneForThreadsThatAddThemAtOnce)
{
    constexpr int kNumThreads = 4, kNumValues = 20;
    for (int round = 0; round < 50; ++round) {
        Values values;
        std::array<std::vector<Values::Pointer>, kNumThreads> found;
        // Lets the threads start together, so that they compete for the same values.
        std::barrier start(kNumThreads);
        std::vector<std::thread> threads;
        for (auto& ofThread : found)
            threads.emplace_back([&] {
                start.arrive_and_wait();
                for (int value = 0; value < kNumValues; ++value)
                    ofThread.push_back(share(values, value));
            });
        for (std::thread& thread : threads)
            thread.join();
        // Pointers are compared, so equal numbers in separate objects would fail.
        for (const auto& ofThread : found)
            ASSERT_EQ(ofThread, found.front());
    }
}

} // namespace
} // namespace zel::base
